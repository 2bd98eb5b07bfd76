// The block of the ARS generators: AES rounds on a counter, with the key moving on by a constant from round to round.
#pragma once
#include <immintrin.h>

#include "support/integers.h"

#define AES_INSTRUCTIONS __attribute__((target("aes")))

template <int rounds> AES_INSTRUCTIONS inline __m128i ars_block(__m128i key, __m128i counter) {
  // The key's Weyl steps: the fractions of sqrt(3) and of the golden ratio.
  const __m128i increment = _mm_set_epi64x(i64(0xBB67AE8584CAA73B), i64(0x9E3779B97F4A7C15));
  __m128i x = counter ^ key;
#pragma GCC unroll 16
  for (int i = 1; i < rounds; ++i) {
    key = _mm_add_epi64(key, increment);
    x = _mm_aesenc_si128(x, key);
  }
  return _mm_aesenclast_si128(x, _mm_add_epi64(key, increment));
}
