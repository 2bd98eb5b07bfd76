// Salmon, Moraes, Dror and Shaw's counter-based generator Philox: four words of 32 bits, in ten rounds.
#include "random/streams/counter.h"
#include "random/streams/engine_frame.h"

namespace {
using Philox4x32x10State = CounterState<2>;

struct Philox {
  using State = Philox4x32x10State;
  static constexpr bool looks_ahead = false;
  static constexpr int group = 4;

  static void block(const u32* key, u128 counter, u32* block) {
    u32 x0 = u32(counter), x1 = u32(counter >> 32), x2 = u32(counter >> 64), x3 = u32(counter >> 96);
    for (u32 round = 0; round < rounds; ++round) {
      u64 p0 = u64(m0) * x0, p1 = u64(m1) * x2;
      x0 = u32(p1 >> 32) ^ x1 ^ (key[0] + round * w0);
      x2 = u32(p0 >> 32) ^ x3 ^ (key[1] + round * w1);
      x1 = u32(p1);
      x3 = u32(p0);
    }
    block[0] = x0;
    block[1] = x1;
    block[2] = x2;
    block[3] = x3;
  }

  // Four blocks side by side: a register holds the same word of each in the lower halves of its lanes, and in the upper
  // halves what no product reads. The lanes hold blocks 0, 2, 1, 3, so that unpacking puts them in order.
  template <class Out> static void deliver_groups(const u32* key, u128 counter, int groups, const Out& out, int i) {
    __m256i key0[rounds], key1[rounds];
    for (u32 round = 0; round < rounds; ++round) {
      key0[round] = _mm256_set1_epi64x(key[0] + round * w0);
      key1[round] = _mm256_set1_epi64x(key[1] + round * w1);
    }
    const __m256i high = _mm256_set1_epi64x(i64(counter >> 64));
    __m256i low = _mm256_add_epi64(_mm256_set1_epi64x(i64(counter)), _mm256_setr_epi64x(0, 2, 1, 3));
    for (; groups > 0; --groups, i += 16, low = _mm256_add_epi64(low, _mm256_set1_epi64x(4))) {
      __m256i x0 = low, x1 = _mm256_srli_epi64(low, 32), x2 = high, x3 = _mm256_srli_epi64(high, 32);
#pragma GCC unroll 10
      for (int round = 0; round < rounds; ++round) {
        __m256i p0 = _mm256_mul_epu32(x0, _mm256_set1_epi64x(m0)), p1 = _mm256_mul_epu32(x2, _mm256_set1_epi64x(m1));
        x0 = _mm256_srli_epi64(p1, 32) ^ (x1 ^ key0[round]);
        x2 = _mm256_srli_epi64(p0, 32) ^ (x3 ^ key1[round]);
        x1 = p1;
        x3 = p0;
      }
      __m256i front = interleave(x0, x1), back = interleave(x2, x3);
      out.finish(i, _mm256_unpacklo_epi64(front, back));
      out.finish(i + 8, _mm256_unpackhi_epi64(front, back));
    }
  }

 private:
  static constexpr int rounds = 10;
  static constexpr u32 m0 = 0xD2511F53, m1 = 0xCD9E8D57;  // the multipliers
  static constexpr u32 w0 = 0x9E3779B9,
                       w1 = 0xBB67AE85;  // the key's Weyl steps: fractions of the golden ratio and sqrt(3)

  static __m256i interleave(__m256i even, __m256i odd) {
    return _mm256_blend_epi32(even, _mm256_slli_epi64(odd, 32), 0b10101010);
  }
};

struct PHILOX4X32X10 : CounterEngine<Philox> {
  template <class T> using Map = SignedMap<T>;
};
}  // namespace

EXPORT_ENGINE(PHILOX4X32X10, PHILOX4X32X10);
