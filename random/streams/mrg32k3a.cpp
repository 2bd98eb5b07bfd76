// L'Ecuyer's combined generator MRG32k3a: the difference of two recurrences of order three.
#include <algorithm>
#include <bit>

#include "random/streams/engine_frame.h"

namespace {
struct Recurrence {
  u32 m;
  i64 c[3];  // of the last member, the one before, and the one before that
};
constexpr Recurrence first = {4294967087, {0, 1403580, -810728}}, second = {4294944443, {527612, 0, -1370589}};

// The product of a row, and of a column whose elements are `step` apart.
constexpr u32 dot(const u32* row, const u32* column, int step, u32 m) {
  u64 sum = 0;
  for (int k = 0; k < 3; ++k) sum += u64(row[k]) * column[k * step] % m;
  return u32(sum % m);
}

constexpr Matrix3 multiply(const Matrix3& a, const Matrix3& b, u32 m) {
  Matrix3 product{};
  for (int i = 0; i < 9; ++i) product[i] = dot(&a[i / 3 * 3], &b[i % 3], 3, m);
  return product;
}

void apply(const u32* matrix, u32* v, u32 m) {
  u32 moved[3];
  for (int i = 0; i < 3; ++i) moved[i] = dot(matrix + 3 * i, v, 1, m);
  std::copy_n(moved, 3, v);
}

constexpr Matrix3 companion(u32 c0, u32 c1, u32 c2) { return {0, 1, 0, 0, 0, 1, c2, c1, c0}; }
constexpr Matrix3 companion(const Recurrence& r) {
  auto reduced = [&](i64 c) { return u32(c < 0 ? c + r.m : c); };
  return companion(reduced(r.c[0]), reduced(r.c[1]), reduced(r.c[2]));
}
}  // namespace

constexpr std::array<Matrix3, 2 * MRG32K3A_POWERS> _kiv_mrg32k3a_skipahead_table = [] {
  std::array<Matrix3, 2 * MRG32K3A_POWERS> table{};
  auto* power = table.data();
  for (const Recurrence& r : {first, second}) {
    *power = companion(r);
    for (int k = 1; k < MRG32K3A_POWERS; ++k) power[k] = multiply(power[k - 1], power[k - 1], r.m);
    power += MRG32K3A_POWERS;
  }
  return table;
}();
static constexpr const Matrix3 *powers1 = &_kiv_mrg32k3a_skipahead_table[0], *powers2 = powers1 + MRG32K3A_POWERS;

int __kiviVect3PowArrayMod(u32* v, const u32* c, u32 m, int nwords, const u64* words) {
  while (nwords > 0 && words[nwords - 1] == 0) --nwords;
  i64 bits = nwords > 0 ? 64 * i64(nwords) - std::countl_zero(words[nwords - 1]) : 0;
  Matrix3 power = companion(c[0], c[1], c[2]);
  for (i64 k = 0; k < bits; ++k, power = multiply(power, power, m)) {
    if (words[k / 64] >> k % 64 & 1) apply(power.data(), v, m);
  }
  return KIV_OK;
}

void __kiviVect3PowMod(u32* v, const u32* c, u32 m, u64 count) { __kiviVect3PowArrayMod(v, c, m, 1, &count); }

static void jump(u32* v, int nwords, const u32a* words, const u32* table, u32 m) {
  for (int i = 0; i < 2 * nwords; ++i) {
    for (u32 bits = words[i]; bits != 0; bits &= bits - 1) apply(table + 9 * (32 * i + std::countr_zero(bits)), v, m);
  }
}
void __kiviVect3PowArrayMod_M1(u32* v, int nwords, const u32* words, const u32* table) {
  jump(v, nwords, words, table, first.m);
}
void __kiviVect3PowArrayMod_M2(u32* v, int nwords, const u32* words, const u32* table) {
  jump(v, nwords, words, table, second.m);
}

namespace {
// The recurrence that every second member follows, with coefficients of least magnitude. By Graeffe's method: the
// squares of the characteristic polynomial's roots are the roots of the new one.
constexpr Recurrence every_second(const Recurrence& r) {
  auto least = [&](__int128 x) {
    i64 c = i64(x % r.m), half = r.m / 2;
    return c > half ? c - r.m : c < -half ? c + r.m : c;
  };
  __int128 c0 = r.c[0], c1 = r.c[1], c2 = r.c[2];
  return {r.m, {least(c0 * c0 + 2 * c1), least(2 * c0 * c2 - c1 * c1), least(c2 * c2)}};
}
constexpr Recurrence every_eighth(const Recurrence& r) { return every_second(every_second(every_second(r))); }

// Eight consecutive members at a time, each from those 8, 16 and 24 before.
template <Recurrence r> class Octets {
 public:
  explicit Octets(const u32* last24) {
    for (int age = 0; age < 3; ++age) {
      __m256i words = _mm256_loadu_si256(reinterpret_cast<const __m256i_u*>(last24 + 8 * (2 - age)));
      even[age] = low(words);
      odd[age] = _mm256_srli_epi64(words, 32);
    }
  }
  __m256i next() {
    step(even);
    step(odd);
    return _mm256_blend_epi32(even[0], _mm256_slli_epi64(odd[0], 32), 0b10101010);
  }

 private:
  __m256i even[3], odd[3];  // by age, in the lower halves of the lanes

  static __m256i low(__m256i x) { return _mm256_blend_epi32(x, _mm256_setzero_si256(), 0b10101010); }

  static void step(__m256i* x) {
    // What negative terms can take away is added before, so that the sum stays between 0 and 2^64.
    constexpr u64 taken = -(std::min<i64>(r.c[0], 0) + std::min<i64>(r.c[1], 0) + std::min<i64>(r.c[2], 0));
    constexpr u64 added = std::max<i64>(r.c[0], 0) + std::max<i64>(r.c[1], 0) + std::max<i64>(r.c[2], 0);
    static_assert(taken + added < u64(1) << 32);
    __m256i sum = _mm256_set1_epi64x(i64(taken * r.m));
    for (int age = 0; age < 3; ++age) {
      __m256i term = _mm256_mul_epu32(x[age], _mm256_set1_epi64x(std::abs(r.c[age])));
      sum = r.c[age] < 0 ? _mm256_sub_epi64(sum, term) : _mm256_add_epi64(sum, term);
    }
    x[2] = x[1];
    x[1] = x[0];
    x[0] = reduce(sum);
  }

  // Twice the upper half gives way to its share of the remainder, which leaves less than 2 m.
  static __m256i reduce(__m256i x) {
    const __m256i m = _mm256_set1_epi64x(r.m), share = _mm256_set1_epi64x((i64(1) << 32) - r.m);
    for (int fold = 0; fold < 2; ++fold) {
      x = _mm256_add_epi64(_mm256_mul_epu32(_mm256_srli_epi64(x, 32), share), low(x));
    }
    __m256d less = _mm256_castsi256_pd(_mm256_sub_epi64(x, m));
    return _mm256_castpd_si256(_mm256_blendv_pd(less, _mm256_castsi256_pd(x), less));
  }
};

struct Mrg32k3aState : StreamState {
  u32 x1[3], x2[3];  // the last members, oldest first
};

struct MRG32K3A {
  using State = Mrg32k3aState;

  // Words go from 1 to first.m. So no number is 0, and the last word's double is the upper end; floats stay below it.
  template <class T> struct Map : UnsignedMap<T, double> {
    Map(T a, T b) : UnsignedMap<T, double>(a, b, 1.0 / first.m) {}
  };

  static int seed(State& s, int n, const u32* params) {
    auto word = [&](int k) { return k < n ? params[k] : 1; };
    for (int k = 0; k < 3; ++k) {
      s.x1[k] = word(k) % first.m;
      s.x2[k] = word(k + 3) % second.m;
    }
    if (is_zero(s.x1)) s.x1[0] = 1;
    if (is_zero(s.x2)) s.x2[0] = 1;
    return KIV_OK;
  }

  static int skip(State& s, u64 count) { return skip_ex(s, 1, &count); }

  static int skip_ex(State& s, int n, const u64* words) {
    constexpr int in_table = 3;
    if (n <= in_table || std::all_of(words + in_table, words + n, [](u64 word) { return word == 0; })) {
      n = std::min(n, in_table);
      auto halves = reinterpret_cast<const u32*>(words);
      __kiviVect3PowArrayMod_M1(s.x1, n, halves, powers1->data());
      __kiviVect3PowArrayMod_M2(s.x2, n, halves, powers2->data());
      return KIV_OK;
    }
    auto coefficients = [](const Matrix3& a) { return std::array{a[8], a[7], a[6]}; };
    __kiviVect3PowArrayMod(s.x1, coefficients(*powers1).data(), first.m, n, words);
    return __kiviVect3PowArrayMod(s.x2, coefficients(*powers2).data(), second.m, n, words);
  }

  template <class Out> static int deliver(State& s, Out out) {
    constexpr int worth_octets = 48;  // they start from 24 members that are made one by one
    int i = 0;
    if (out.n >= worth_octets) i = deliver_octets(s, out);
    for (; i < out.n; ++i) out.finish(i, next(s));
    return KIV_OK;
  }

  static bool valid(const State& s, int) {
    auto below = [](const u32* x, u32 m) { return x[0] < m && x[1] < m && x[2] < m; };
    return below(s.x1, first.m) && below(s.x2, second.m) && !is_zero(s.x1) && !is_zero(s.x2);
  }

 private:
  static bool is_zero(const u32* x) { return (x[0] | x[1] | x[2]) == 0; }

  template <Recurrence r> static u32 step(u32* x) {
    u64 sum = 0;
    for (int k = 0; k < 3; ++k) sum += r.c[k] < 0 ? -r.c[k] * u64(r.m - x[2 - k]) : r.c[k] * u64(x[2 - k]);
    x[0] = x[1];
    x[1] = x[2];
    x[2] = u32(sum % r.m);
    return x[2];
  }

  static u32 next(State& s) {
    u32 y1 = step<first>(s.x1), y2 = step<second>(s.x2);
    return y1 > y2 ? y1 - y2 : y1 - y2 + first.m;
  }

  template <class Out> static int deliver_octets(State& s, Out out) {
    u32 x1[24], x2[24];
    int i = 0;
    for (; i < 24; ++i) {
      out.finish(i, next(s));
      x1[i] = s.x1[2];
      x2[i] = s.x2[2];
    }
    Octets<every_eighth(first)> octets1(x1);
    Octets<every_eighth(second)> octets2(x2);
    __m256i y1, y2;
    do {
      y1 = octets1.next();
      y2 = octets2.next();
      __m256i not_above = _mm256_cmpeq_epi32(_mm256_min_epu32(y1, y2), y1);
      __m256i wrap = _mm256_and_si256(not_above, _mm256_set1_epi32(i32(first.m)));
      out.finish(i, _mm256_add_epi32(_mm256_sub_epi32(y1, y2), wrap));
      i += 8;
    } while (i + 8 <= out.n);
    _mm256_storeu_si256(reinterpret_cast<__m256i_u*>(x1), y1);
    _mm256_storeu_si256(reinterpret_cast<__m256i_u*>(x2), y2);
    std::copy_n(x1 + 5, 3, s.x1);
    std::copy_n(x2 + 5, 3, s.x2);
    return i;
  }
};
}  // namespace

EXPORT_ENGINE(MRG32K3A, MRG32K3A);
