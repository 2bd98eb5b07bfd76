// Finds the parameters of the 6,024 members of MT2203 and writes them to the standard output, one row a, b, c a member:
//   cmake --build build/release --target find_mt2203
//   build/release/bin/find_mt2203 THREADS > random/streams/mt2203_members.inc
// The method is Matsumoto and Nishimura's dynamic creation. The table is always the same; it takes about half an hour
// of one processor.
//
// A member's generator is x[t+69] = x[t+34] ^ twist(x[t], x[t+1]) on 32-bit words, with 27 bits of the first and 5 of
// the second word. Every bit of every word is a linear function of the state, and equals a polynomial in the one-word
// step applied to bit 0. These polynomials are short enough to be written down, and the last one is the
// characteristic polynomial, of degree 2203.
#include <immintrin.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <bit>
#include <bitset>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <thread>
#include <vector>

#include "support/integers.h"

namespace {

constexpr int degree = 2203;
constexpr int words = degree / 64 + 1;
using Polynomial = std::bitset<64 * words>;  // over GF(2)

struct Member {
  u32 a, b, c;
};
constexpr Member first_members[] = {
    {0xaf81055f, 0xdd7eef80, 0xefd78000}, {0x832604e1, 0x66ad7f80, 0xebd58000}, {0x92f70739, 0x656d7780, 0xefc50000}};
constexpr Member last_member = {0xe8761d4b, 0x72967680, 0xefeb0000};
constexpr int members = 6024;
constexpr int to_find = members - std::size(first_members) - 1;  // those between the given ones

// Elements 0..31: the word's bits as polynomials in the step, applied to bit 0. Element 32: the characteristic
// polynomial.
std::array<Polynomial, 33> bit_polynomials(u32 a) {
  std::array<Polynomial, 33> p;
  p[0][0] = 1;
  for (int j = 0; j < 32; ++j) {
    int late = j >= 4 && j < 31;  // the low five bits are taken from the next word
    p[j + 1] = (p[j] << (68 + late)) ^ (p[j] << (33 + late));
    if (a >> j & 1) p[j + 1].flip(late);
  }
  return p;
}

Polynomial characteristic(u32 a) { return bit_polynomials(a)[32]; }

// Rabin's test: is x^(2^2203) = x modulo f? As 2203 is prime, only an irreducible f of that degree without linear
// factors says yes. The second-highest term of every f lies more than 64 below the highest, so whole words can be
// divided out.
bool is_irreducible(const Polynomial& f) {
  constexpr int top = degree % 64;
  auto word_of = [](const Polynomial& p, int w) { return ((p >> (64 * w)) & Polynomial(~0ull)).to_ullong(); };
  u64 low[words], x[words] = {2};
  for (int w = 0; w < words; ++w) low[w] = word_of(f, w);
  low[words - 1] ^= 1ull << top;
  for (int step = 0; step < degree; ++step) {
    // r = even ^ odd; products of 128 bits that start at an odd word go to `odd`, so that no two overlap in part
    alignas(16) u64 even[2 * words + 2], odd_block[2 * words + 4] = {};
    u64* odd = odd_block + 1;
    for (int w = 0; w < words; ++w) {
      __m128i word = _mm_cvtsi64_si128(x[w]);
      _mm_store_si128((__m128i*)(even + 2 * w), _mm_clmulepi64_si128(word, word, 0));
    }
    even[2 * words] = even[2 * words + 1] = 0;
    auto r = [&](int w) { return even[w] ^ odd[w]; };
    for (int w = words - 1; w >= 0; --w) {
      u64 quotient = r(w + words - 1) >> top | r(w + words) << (64 - top);
      __m128i q = _mm_cvtsi64_si128(quotient);
      auto subtract = [&](u64* to, int i) {
        __m128i product = _mm_clmulepi64_si128(q, _mm_cvtsi64_si128(low[i]), 0);
        _mm_store_si128((__m128i*)(to + w + i), _mm_xor_si128(_mm_load_si128((__m128i*)(to + w + i)), product));
      };
      for (int i = w & 1; i < words; i += 2) subtract(even, i);
      for (int i = ~w & 1; i < words; i += 2) subtract(odd, i);
      even[w + words - 1] ^= quotient << top;
      even[w + words] ^= quotient >> (64 - top);
    }
    for (int w = 0; w < words; ++w) x[w] = r(w);
  }
  return x[0] == 2 && std::all_of(x + 1, x + words, [](u64 w) { return w == 0; });
}

// The remainders of characteristic polynomials modulo all irreducible polynomials of degree 2 to 16. They depend
// linearly on the bits of a.
class SmallFactors {
 public:
  using Remainders = std::vector<std::uint16_t>;

  SmallFactors() {
    for (u32 p = 2; p < 1u << 17; ++p) {
      bool prime = std::none_of(primes_.begin(), primes_.end(), [&](u32 q) {
        return 2 * std::bit_width(q) <= std::bit_width(p) + 1 && remainder(p, q) == 0;
      });
      if (prime) primes_.push_back(p);
    }
    primes_.erase(primes_.begin(), primes_.begin() + 2);  // x and x+1 never divide
    constant_ = remainders(characteristic(0));
    for (int bit = 0; bit < 32; ++bit) of_bit_[bit] = remainders(characteristic(0) ^ characteristic(1u << bit));
  }

  Remainders of(u32 a) const {
    Remainders r = constant_;
    for (int bit = 0; bit < 32; ++bit)
      if (a >> bit & 1) flip(r, bit);
    return r;
  }

  // Goes from a to a ^ 1 << bit; true when no small polynomial divides the new one.
  bool flip(Remainders& r, int bit) const {
    std::uint16_t divides = 0;
    const std::uint16_t* change = of_bit_[bit].data();
    for (std::size_t i = 0; i < r.size(); ++i) {
      r[i] ^= change[i];
      divides |= r[i] == 0;
    }
    return !divides;
  }

 private:
  static u32 remainder(u32 p, u32 q) {
    while (std::bit_width(p) >= std::bit_width(q)) p ^= q << (std::bit_width(p) - std::bit_width(q));
    return p;
  }

  Remainders remainders(const Polynomial& f) const {
    Remainders result;
    for (u32 prime : primes_) {
      u32 r = 0, overflow = std::bit_floor(prime);
      for (int i = degree; i >= 0; --i) {
        r = r << 1 | f[i];
        if (r & overflow) r ^= prime;
      }
      result.push_back(r);
    }
    return result;
  }

  std::vector<u32> primes_;
  Remainders constant_, of_bit_[32];
};

// A vector of up to 32 polynomials, h[d] holding their coefficients of degree d, without leading zeros. It stands for
// the sum of h_i(step) applied to the i-th highest output bit.
struct Vector {
  std::vector<u32> h;

  int degree() const { return int(h.size()) - 1; }
  int pivot() const { return std::bit_width(h.back()) - 1; }
  void add(const Vector& other, int steps = 0) {  // `other`, that many steps later
    h.resize(std::max(h.size(), other.h.size() + steps));
    for (std::size_t d = 0; d < other.h.size(); ++d) h[d + steps] ^= other.h[d];
    while (!h.empty() && h.back() == 0) h.pop_back();
  }
};

// The linear relations among the v highest output bits, as a reduced basis: all pivots differ, so no combination is
// shorter than the shortest row. Its degree is the number of consecutive words whose v highest bits are independent.
struct Relations {
  std::array<Vector, 32> rows;  // by pivot

  void insert(Vector v) {
    for (;;) {
      Vector& row = rows[v.pivot()];
      if (row.h.empty()) {
        row = std::move(v);
        return;
      }
      if (row.degree() > v.degree()) std::swap(row, v);
      v.add(row, v.degree() - row.degree());
    }
  }
  void shorten(Vector& v) const {
    while (!v.h.empty()) {
      const Vector& row = rows[v.pivot()];
      if (row.h.empty() || row.degree() > v.degree()) return;
      v.add(row, v.degree() - row.degree());
    }
  }
  int shortest() const {
    int least = INT_MAX;
    for (const Vector& row : rows)
      if (!row.h.empty()) least = std::min(least, row.degree());
    return least;
  }
};

// While the first output bit is found, functions of the state are written with bit 0 of the state word as a further
// coordinate, of so high a degree that reduction removes it first.
constexpr int state_coordinate = 31, state_degree = degree + 1;
Vector of_state_bit(const Polynomial& p) {
  Vector v;
  for (int d = 0; d <= degree; ++d)
    if (p[d]) {
      v.h.resize(state_degree + d + 1);
      v.h.back() = 1u << state_coordinate;
    }
  return v;
}

// The bits of b and c that make the highest output bits, down to some bit; and by how much the numbers of independent
// words fall short of the greatest possible ones, in all.
struct Masks {
  u32 b = 0, b_known = 0x7f, c = 0;
  int defect = 0;
};

struct Node {
  Masks masks;
  Relations relations;
  std::array<Vector, 32> bits;  // of y ^ y >> 12, y being the state's word, as short functions of the output bits

  // With these masks for output bit i too. The tempering's last step adds higher output bits, which changes no number.
  Relations relations_with(const Masks& m, int i) const {
    Vector v = bits[i];
    if (m.b >> i & 1) v.add(bits[i - 7]);
    if (m.c >> i & 1) {
      v.add(bits[i - 15]);
      if (m.b >> (i - 15) & 1) v.add(bits[i - 22]);
    }
    v.add({{1u << (31 - i)}});
    Relations result = relations;
    result.insert(std::move(v));
    return result;
  }
};

struct Choice {
  const Node* from;
  Masks masks;
};

// All ways to choose the bits of b and c that output bit i depends on.
void add_choices(std::vector<Choice>& choices, const Node& from, int i) {
  const Masks& m = from.masks;
  u32 bit = 1u << i, lower = i >= 15 ? bit >> 15 : 0;
  for (u32 b : {bit, 0u}) {
    if (m.b_known & bit && b != (m.b & bit)) continue;
    for (u32 c : {bit, 0u}) {
      if (c && i < 15) continue;
      u32 free = c ? lower & ~m.b_known : 0;
      choices.push_back({&from, {m.b | b | free, m.b_known | bit | free, m.c | c, m.defect}});
      if (free) choices.push_back({&from, {m.b | b, m.b_known | bit | free, m.c | c, m.defect}});
    }
  }
}

// Chooses the masks from the highest output bit down, keeping the `width` best choices at each bit. What the four
// highest bits of the masks lead to shows late, so no value of theirs may take more than a sixteenth of the places.
Masks find_masks(u32 a, int width) {
  auto polynomials = bit_polynomials(a);
  std::vector<Node> kept(1);
  kept[0].relations.insert(of_state_bit(polynomials[32]));
  for (int i = 0; i < 32; ++i)
    kept[0].bits[i] = of_state_bit(i + 12 < 32 ? polynomials[i] ^ polynomials[i + 12] : polynomials[i]);

  for (int i = 31; i > 0; --i) {  // with all 32 bits the number is always the greatest possible
    std::vector<Choice> choices;
    for (const Node& node : kept) add_choices(choices, node, i);
    for (auto& [from, masks] : choices)
      if (i < 31) masks.defect += degree / (32 - i) - from->relations_with(masks, i).shortest();
    std::stable_sort(choices.begin(), choices.end(), [](auto& x, auto& y) { return x.masks.defect < y.masks.defect; });

    std::vector<Node> next;
    std::array<int, 256> places = {};
    for (const auto& [from, masks] : choices) {
      if (int(next.size()) == width) break;
      if (places[masks.b >> 28 << 4 | masks.c >> 28]++ >= width / 16) continue;
      Node& node = next.emplace_back(masks, from->relations_with(masks, i));
      for (int j = 0; j < i; ++j) {
        node.bits[j] = from->bits[j];
        node.relations.shorten(node.bits[j]);
      }
      if (i == 31) node.relations.rows[state_coordinate] = {};
    }
    kept = std::move(next);
  }
  return kept[0].masks;
}

// The first member whose twist word ends with these 16 bits, and whose masks are as good as they usually get.
Member find_member(const SmallFactors& factors, u32 low) {
  constexpr int width = 64, usual_defect = 740;
  // The highest bit is always set. The 15 below it start from a value that an odd multiplier scatters.
  u32 a = 0x80000000 | (low * 0x9e37u & 0x7fff) << 16 | low;
  auto remainders = factors.of(a);
  for (u32 k = 1; k < 1u << 15; ++k) {  // in the order of a Gray code
    int bit = 16 + std::countr_zero(k);
    a ^= 1u << bit;
    if (!factors.flip(remainders, bit) || !is_irreducible(characteristic(a))) continue;
    Masks masks = find_masks(a, width);
    if (masks.defect <= usual_defect) return {a, masks.b, masks.c};
  }
  std::fprintf(stderr, "no member for %x\n", low);
  std::abort();
}

template <class Work> void in_parallel(int threads, int items, Work work) {
  std::atomic<int> next = 0;
  std::vector<std::thread> pool;
  for (int t = 0; t < threads; ++t)
    pool.emplace_back([&] {
      for (int i = next++; i < items; i = next++) {
        work(i);
        if (i % 100 == 0) std::fprintf(stderr, "%d of %d\n", i, items);
      }
    });
  for (std::thread& thread : pool) thread.join();
}

}  // namespace

int main(int argc, char** argv) {
  int threads = argc == 2 ? std::atoi(argv[1]) : 0;
  if (threads < 1) {
    std::fprintf(stderr, "usage: find_mt2203 THREADS\n");
    return 2;
  }
  std::vector<Member> table(std::begin(first_members), std::end(first_members));
  table.resize(members - 1);
  table.push_back(last_member);

  std::vector<u32> low_halves;  // no two twist words share theirs
  for (u32 low = 0; low_halves.size() < to_find; ++low)
    if (std::none_of(table.begin(), table.end(), [&](const Member& m) { return m.a && (m.a & 0xffff) == low; }))
      low_halves.push_back(low);

  SmallFactors factors;
  in_parallel(threads, to_find,
              [&](int i) { table[std::size(first_members) + i] = find_member(factors, low_halves[i]); });

  std::printf("// Written by tools/find_mt2203.cpp: a, b, c of every member.\n");
  for (int i = 0; i < members; ++i)
    std::printf("{0x%x,0x%x,0x%x},%s", table[i].a, table[i].b, table[i].c, i % 4 == 3 ? "\n" : " ");
  return 0;
}
