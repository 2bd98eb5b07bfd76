// Multiplicative congruential generators x -> a x mod m in four lanes that hold consecutive members. With the powers
// of a^4 beside them, any number of values is a row of independent products.
#pragma once
#include <immintrin.h>

#include "qor/kiv_engines.h"
#include "random/streams/output.h"
static_assert(sizeof(VectorEngineChunk) == 352);  // it is saved as it is

inline __m256d biased_word(__m256i words, double bias) {  // the low halves of the lanes, added to 2^52 or 2^84
  return _mm256_castsi256_pd(_mm256_blend_epi32(words, _mm256_castpd_si256(_mm256_set1_pd(bias)), 0b10101010));
}

struct Mcg31m1 {  // m = 2^31 - 1
  using Word = u32;
  static constexpr u32 kind = 0;
  static constexpr u64 modulus = 0x7FFFFFFF, default_a = 1132489760;
  static constexpr double double_scale = 1.0 / modulus;
  static constexpr float float_scale = 0x1p-31f;

  static u64 reduce(u64 x) { return x % modulus; }
  static u64 multiply(u64 x, u64 y) { return x * y % modulus; }
  static u64 power(u64 a, u64 n) { return __kiviPowMod2P31M1(u32(a), n); }
  static __m256i multiply(__m256i x, __m256i y) { return fold(fold(_mm256_mul_epu32(x, y))); }
  static __m256d to_double(__m256i x) { return _mm256_sub_pd(biased_word(x, 0x1p52), _mm256_set1_pd(0x1p52)); }

 private:
  // 2^31 is 1 modulo m: p = 2^31 high + low becomes high + low.
  static __m256i fold(__m256i p) {
    return _mm256_add_epi64(_mm256_srli_epi64(p, 31), _mm256_and_si256(p, _mm256_set1_epi64x(modulus)));
  }
};

struct Mcg59 {  // m = 2^59
  using Word = u64;
  static constexpr u32 kind = 1;
  static constexpr u64 modulus = u64(1) << 59, default_a = 302875106592253;  // 13^13
  static constexpr double double_scale = 0x1p-59;
  static constexpr float float_scale = 0x1p-59f;

  static u64 reduce(u64 x) { return x & (modulus - 1); }
  static u64 multiply(u64 x, u64 y) { return x * y; }  // the bits from 59 on never reach the lower ones
  static u64 power(u64 a, u64 n) { return __kiviPowMod2P59(a, n); }
  static __m256i multiply(__m256i x, __m256i y) {
    __m256i cross =
        _mm256_add_epi64(_mm256_mul_epu32(_mm256_srli_epi64(x, 32), y), _mm256_mul_epu32(x, _mm256_srli_epi64(y, 32)));
    __m256i product = _mm256_add_epi64(_mm256_mul_epu32(x, y), _mm256_slli_epi64(cross, 32));
    return _mm256_and_si256(product, _mm256_set1_epi64x(modulus - 1));
  }
  static __m256d to_double(__m256i x) {  // two exact halves, one rounding
    __m256d high = _mm256_sub_pd(biased_word(_mm256_srli_epi64(x, 32), 0x1p84), _mm256_set1_pd(0x1p84 + 0x1p52));
    return _mm256_add_pd(high, biased_word(x, 0x1p52));
  }
};

// Members of the sequence to floats or doubles. None is 0, and so no number is. One float in 2^25 rounds to the upper
// end; so does one of MCG59's doubles in 2^54, and none of MCG31M1's.
template <class M, class T> struct LaneMap : Affine<T> {
  static constexpr T unit = sizeof(T) == 4 ? T(M::float_scale) : T(M::double_scale);
  LaneMap(T a, T b) : Affine<T>{(b - a) * unit, a} {}
  explicit LaneMap(Affine<T> m) : Affine<T>(m) {}
  T operator()(u64 x) const { return std::fma(this->scale, T(double(i64(x))), this->base); }
  void store(T* r, __m256i x) const {
    __m256d value = M::to_double(x);
    if constexpr (sizeof(T) == 4) {
      _mm_storeu_ps(r, _mm_fmadd_ps(_mm_set1_ps(this->scale), _mm256_cvtpd_ps(value), _mm_set1_ps(this->base)));
    } else {
      _mm256_storeu_pd(r, _mm256_fmadd_pd(_mm256_set1_pd(this->scale), value, _mm256_set1_pd(this->base)));
    }
  }
};

template <class Out> void put_lanes(const Out& out, int i, __m256i x) { out.finish(i, x); }
inline void put_lanes(const RawOut<u32>& out, int i, __m256i x) {
  __m256i packed = _mm256_permutevar8x32_epi32(x, _mm256_setr_epi32(0, 2, 4, 6, 0, 2, 4, 6));
  _mm_storeu_si128(reinterpret_cast<__m128i_u*>(out.r + i), _mm256_castsi256_si128(packed));
}

// Writes K members from `i` on and returns the lanes K members further on.
template <class M, int K, class Out> __m256i step(__m256i x, const __m256i* power, const Out& out, int i) {
  if constexpr (K >= 4) {
    put_lanes(out, i, x);
    for (int k = 4; k < K; k += 4) put_lanes(out, i + k, M::multiply(x, power[k / 4 - 1]));
    return M::multiply(x, power[K / 4 - 1]);
  } else {
    __m128i low = _mm256_castsi256_si128(x);
    __m256i next = M::multiply(x, power[0]);
    out.finish(i, _mm_cvtsi128_si64(low));
    if constexpr (K == 1) return _mm256_permute4x64_epi64(_mm256_blend_epi32(x, next, 0b11), 0b00111001);
    out.finish(i + 1, _mm_extract_epi64(low, 1));
    return _mm256_permute2x128_si256(x, next, 0x21);
  }
}
