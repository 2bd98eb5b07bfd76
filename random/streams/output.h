// Where an engine's words go: as raw words, or mapped to floats or doubles between a and b.
//
// An engine writes its delivery once, for any output `out`:
//   out.n                how many values
//   out.words()          room for n raw 32-bit words in the caller's own array, to be finished from the front
//   out.finish(i, w)     value i from the word w, or values i to i + 7 from eight words in a vector
#pragma once
#include <immintrin.h>

#include <cmath>

#include "qor/kiv_types.h"
#include "support/integers.h"

// Raw words inside arrays of floats and doubles. Write the type out: `auto` and template arguments drop the attribute.
using u32a = u32 __attribute__((may_alias));

template <class Word = u32> struct RawOut {
  Word* r;
  int n;
  u32a* words() const { return reinterpret_cast<u32a*>(r); }
  void finish(int i, Word w) const { r[i] = w; }
  void finish(int i, __m256i w) const { _mm256_storeu_si256(reinterpret_cast<__m256i_u*>(r + i), w); }
};

// Map: a value from one word by call, and eight values from eight words by `store`.
template <class T, class Map> struct RealOut {
  T* r;
  int n;
  Map map;
  u32a* words() const { return reinterpret_cast<u32a*>(sizeof(T) == 4 ? r : r + n / 2); }
  template <class Word> void finish(int i, Word w) const {
    if constexpr (sizeof(Word) == sizeof(__m256i)) {
      map.store(r + i, w);
    } else {
      r[i] = map(w);
    }
  }
};

inline __m256d unsigned_to_double(__m128i w) {  // as the low bits of 2^52 + w
  __m256d biased =
      _mm256_castsi256_pd(_mm256_or_si256(_mm256_cvtepu32_epi64(w), _mm256_castpd_si256(_mm256_set1_pd(0x1p52))));
  return _mm256_sub_pd(biased, _mm256_set1_pd(0x1p52));
}

// Four results that were computed in double precision.
inline void store_as(double* r, __m256d x) { _mm256_storeu_pd(r, x); }
inline void store_as(float* r, __m256d x) { _mm_storeu_ps(r, _mm256_cvtpd_ps(x)); }

// The word times `scale` plus `base`, with one rounding.
template <class T> struct Affine {
  T scale, base;

 protected:
  static void put(float* r, const Affine& m, __m256 x) {
    _mm256_storeu_ps(r, _mm256_fmadd_ps(x, _mm256_set1_ps(m.scale), _mm256_set1_ps(m.base)));
  }
  static void put(double* r, const Affine& m, __m256d x, __m256d y) {
    __m256d scale = _mm256_set1_pd(m.scale), base = _mm256_set1_pd(m.base);
    _mm256_storeu_pd(r, _mm256_fmadd_pd(x, scale, base));
    _mm256_storeu_pd(r + 4, _mm256_fmadd_pd(y, scale, base));
  }
};

// Words read as 0 to 2^32 - 1, `unit` apart on the unit interval. The scale is formed in the precision F.
//
// From 0 to 1, the word 0 alone gives 0. Doubles stay below 1, and the last 128 words give floats that round to it.
template <class T, class F = T> struct UnsignedMap : Affine<T> {
  UnsignedMap(T a, T b, F unit = F(0x1p-32)) : Affine<T>{T((F(b) - F(a)) * unit), a} {}
  T operator()(u32 w) const { return std::fma(T(w), this->scale, this->base); }
  void store(T* r, __m256i w) const {
    if constexpr (sizeof(T) == 4) {
      // The halves sit in the floats 2^39 + 2^16 high and 2^23 + low, so that only the last addition rounds.
      __m256i high = _mm256_or_si256(_mm256_srli_epi32(w, 16), _mm256_castps_si256(_mm256_set1_ps(0x1p39f)));
      __m256i low = _mm256_blend_epi16(w, _mm256_castps_si256(_mm256_set1_ps(0x1p23f)), 0b10101010);
      __m256 rest = _mm256_sub_ps(_mm256_castsi256_ps(high), _mm256_set1_ps(0x1p39f + 0x1p23f));
      this->put(r, *this, _mm256_add_ps(rest, _mm256_castsi256_ps(low)));
    } else {
      this->put(r, *this, unsigned_to_double(_mm256_castsi256_si128(w)),
                unsigned_to_double(_mm256_extracti128_si256(w, 1)));
    }
  }
};

// Words read as -2^31 to 2^31 - 1 around the middle of the range.
//
// From 0 to 1, the first word gives 0, and doubles stay below 1. Of the floats, 65 are 0 and 191 are 1.
template <class T, class F = T> struct SignedMap : Affine<T> {
  SignedMap(T a, T b) : Affine<T>{T((F(b) - F(a)) * F(0x1p-32)), T((F(a) + F(b)) * F(0.5))} {}
  T operator()(u32 w) const { return std::fma(T(i32(w)), this->scale, this->base); }
  void store(T* r, __m256i w) const {
    if constexpr (sizeof(T) == 4) {
      this->put(r, *this, _mm256_cvtepi32_ps(w));
    } else {
      this->put(r, *this, _mm256_cvtepi32_pd(_mm256_castsi256_si128(w)),
                _mm256_cvtepi32_pd(_mm256_extracti128_si256(w, 1)));
    }
  }
};
