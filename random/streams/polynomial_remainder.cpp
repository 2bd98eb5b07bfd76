// x^n modulo a polynomial over GF(2). Polynomials are bit vectors: the coefficient of x^i is bit i % 64 of word i / 64.
#include <immintrin.h>

#include <algorithm>
#include <cstring>

#include "random/streams/skip_ahead.h"
#include "support/resources.h"

#define CARRY_LESS __attribute__((target("pclmul")))

namespace {
// c = a * b, for n words each.
CARRY_LESS void multiply_by_columns(const u64* a, const u64* b, int n, u64* c) {
  u64 carry = 0;
  for (int k = 0; k < 2 * n - 1; ++k) {
    __m128i column = _mm_cvtsi64_si128(carry);
    for (int i = std::max(0, k - n + 1); i <= std::min(k, n - 1); ++i)
      column = _mm_xor_si128(column, _mm_clmulepi64_si128(_mm_cvtsi64_si128(a[i]), _mm_cvtsi64_si128(b[k - i]), 0));
    c[k] = _mm_cvtsi128_si64(column);
    carry = _mm_extract_epi64(column, 1);
  }
  c[2 * n - 1] = carry;
}

CARRY_LESS void square(const u64* a, int n, u64* r) {
  for (int i = 0; i < n; ++i) {
    __m128i word = _mm_cvtsi64_si128(a[i]);
    _mm_storeu_si128(reinterpret_cast<__m128i_u*>(r + 2 * i), _mm_clmulepi64_si128(word, word, 0));
  }
}

void add(u64* to, const u64* from, int n) {
  for (int i = 0; i < n; ++i) to[i] ^= from[i];
}

constexpr i64 karatsuba_words(int n) { return 4 * i64(n) + 64; }  // 4 ceil(n / 2) on each level

// Karatsuba's multiplication, which halves the operands. `work` has room for karatsuba_words(n).
void poly_mul_kar(const u64* a, const u64* b, int n, u64* c, u64* work) {
  constexpr int largest_by_columns = 10;
  if (n <= largest_by_columns) return multiply_by_columns(a, b, n, c);
  int low = (n + 1) / 2, high = n - low;
  u64 *sum_a = work, *sum_b = work + low, *middle = work + 2 * low, *rest = work + 4 * low;
  std::copy_n(a, low, sum_a);
  std::copy_n(b, low, sum_b);
  add(sum_a, a + low, high);
  add(sum_b, b + low, high);
  poly_mul_kar(sum_a, sum_b, low, middle, rest);
  poly_mul_kar(a, b, low, c, rest);
  poly_mul_kar(a + low, b + low, high, c + 2 * low, rest);
  add(middle, c, 2 * low);
  add(middle, c + 2 * low, 2 * high);
  add(c + low, middle, 2 * low);
}

bool bit(const u64* a, i64 i) { return a[i / 64] >> (i % 64) & 1; }
void flip(u64* a, i64 i) { a[i / 64] ^= u64(1) << (i % 64); }

// r = floor(a / x^first), n words of it; a has at least one more.
void divide_by_power(const u64* a, i64 first, int n, u64* r) {
  a += first / 64;
  int shift = first % 64;
  for (int i = 0; i < n; ++i) r[i] = a[i] >> shift | (shift ? a[i + 1] << (64 - shift) : 0);
}

// Arithmetic modulo p, by Barrett's reduction. Over GF(2) its quotient is exact.
class Modulus {
 public:
  static i64 words_needed(int n) { return 8 * i64(n) + 1 + karatsuba_words(n); }  // as the constructor deals them out

  // `memory` holds words_needed(n) zeros.
  Modulus(i64 degree, int terms, const u32* exponents, int n, u64* memory) : degree_(degree), n_(n) {
    p_ = memory;
    reciprocal_ = p_ + n;
    quotient_ = reciprocal_ + n;
    square_ = quotient_ + n;
    product_ = square_ + 2 * n + 1;
    work_ = product_ + 2 * n;
    u64* reversed = work_ + karatsuba_words(n);  // x^degree * p(1/x)
    for (int i = 0; i < terms; ++i) {
      flip(p_, exponents[i]);
      flip(reversed, degree - exponents[i]);
    }
    // Newton's iteration for 1 / reversed, which doubles the known coefficients. It is the reversal of the reciprocal
    // floor(x^(2 * degree) / p).
    u64* inverse = quotient_;
    inverse[0] = 1;
    for (i64 known = 1; known <= degree; known *= 2) {
      int words = int(std::min<i64>(n, known / 32 + 1));
      square(inverse, (words + 1) / 2, square_);
      poly_mul_kar(reversed, square_, words, product_, work_);
      std::copy_n(product_, words, inverse);
    }
    for (i64 i = 0; i <= degree; ++i)
      if (bit(inverse, degree - i)) flip(reciprocal_, i);
  }

  // r^2 - p floor(floor(r^2 / x^degree) reciprocal / x^degree)
  void poly_squared(u64* r) const {
    square(r, n_, square_);
    divide_by_power(square_, degree_, n_, quotient_);
    poly_mul_kar(quotient_, reciprocal_, n_, product_, work_);
    divide_by_power(product_, degree_, n_, quotient_);
    poly_mul_kar(quotient_, p_, n_, product_, work_);
    std::copy_n(square_, n_, r);
    add(r, product_, n_);
  }

  void multiply_by_x(u64* r) const {
    for (int i = n_ - 1; i > 0; --i) r[i] = r[i] << 1 | r[i - 1] >> 63;
    r[0] <<= 1;
    if (bit(r, degree_)) add(r, p_, n_);
  }

 private:
  i64 degree_;
  int n_;  // words of a polynomial
  u64 *p_, *reciprocal_, *quotient_, *square_, *product_, *work_;
};
}  // namespace

int __kivPolyRem(u64 nskip, i64 degree, int poly_terms, const u32* poly, int rem_words, u32* result) {
  int squarings = 0;
  u64 start = nskip;  // x^start needs no remainder
  for (; start >= u64(degree); start /= 2) ++squarings;
  std::fill_n(result, rem_words, 0);
  if (squarings == 0) {
    result[start / 32] = 1u << (start % 32);
    return KIV_OK;
  }
  const int n = int((degree + 64) / 64);
  const i64 words = n + Modulus::words_needed(n);
  const Scratch scratch(words * sizeof(u64));
  if (!scratch) return KIV_ERR_NO_MEMORY;
  u64* const r = scratch.as<u64>();
  std::fill_n(r, words, 0);
  const Modulus modulus(degree, poly_terms, poly, n, r + n);
  flip(r, start);
  while (squarings-- > 0) {
    modulus.poly_squared(r);
    if (nskip >> squarings & 1) modulus.multiply_by_x(r);
  }
  std::memcpy(result, r, sizeof(u32) * std::min(rem_words, 2 * n));
  return KIV_OK;
}
