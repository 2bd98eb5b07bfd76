// Writes the exponents of the characteristic polynomials of MT19937's and SFMT19937's steps. The Berlekamp-Massey
// algorithm finds them from one bit of the sequence.
#include <bitset>
#include <cstdio>

#include "support/integers.h"

namespace {
constexpr int max_degree = 19968;
using Polynomial = std::bitset<max_degree + 1>;

template <class NextBit> void print_polynomial(const char* name, int degree, NextBit next_bit) {
  // bit t = sum of connection[i] * bit (t-i)
  Polynomial connection(1), previous(1), latest;
  int length = 0;
  for (int t = 0; t < 2 * degree; ++t) {
    latest = latest << 1 | Polynomial(next_bit());
    previous <<= 1;
    if (((connection & latest).count() & 1) == 0) continue;
    Polynomial corrected = connection ^ previous;
    if (2 * length <= t) {
      length = t + 1 - length;
      previous = connection;
    }
    connection = corrected;
  }
  std::printf("const u32 %s[%zu] = {", name, connection.count());
  for (int exponent = 0; exponent <= degree; ++exponent)
    if (connection[length - exponent]) std::printf("%d,", exponent);
  std::printf("};\n");
}

// x[t+624] = x[t+397] ^ twist(x[t], x[t+1])
struct Mt19937 {
  u32 x[624] = {0x80000000};
  int t = 0;
  bool operator()() {
    u32 y = (x[t] & 0x80000000) | (x[(t + 1) % 624] & 0x7fffffff);
    u32 next = x[t] = x[(t + 397) % 624] ^ y >> 1 ^ (y & 1 ? 0x9908B0DF : 0);
    t = (t + 1) % 624;
    return next & 1;
  }
};

// The same for elements of 128 bits. Its polynomial has factors, and only a state of no special form meets them all.
struct Sfmt19937 {
  using Element = unsigned __int128;
  Element x[156];
  int t = 0;

  Sfmt19937() {
    Element word = 1;
    for (Element& element : x) element = word = word * 0x5851f42d4c957f2d + 1;
  }

  static Element words(u32 w0, u32 w1, u32 w2, u32 w3) {
    return Element(u64(w3) << 32 | w2) << 64 | (u64(w1) << 32 | w0);
  }
  bool operator()() {
    const Element right_mask =
        words(0xdfffffef, 0xddfecb7f, 0xbffaffff, 0xbffffff6) & words(~0u >> 11, ~0u >> 11, ~0u >> 11, ~0u >> 11);
    const Element left_mask = words(~0u << 18, ~0u << 18, ~0u << 18, ~0u << 18);
    Element oldest = x[t], c = x[(t + 154) % 156], d = x[(t + 155) % 156];
    x[t] = oldest ^ oldest << 8 ^ (x[(t + 122) % 156] >> 11 & right_mask) ^ c >> 8 ^ (d << 18 & left_mask);
    bool bit = x[t] & 1;
    t = (t + 1) % 156;
    return bit;
  }
};
}  // namespace

int main() {
  std::printf("// Written by jump_tables.cpp.\n");
  print_polynomial("_kiv_mt19937_poly", 19937, Mt19937());
  print_polynomial("_kiv_sfmt19937_poly", 19968, Sfmt19937());
}
