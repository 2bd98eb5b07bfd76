// Saito and Matsumoto's SIMD-oriented Fast Mersenne Twister, of the exponent 19937.
#include <algorithm>
#include <bit>

#include "random/streams/engine_frame.h"
#include "random/streams/skip_ahead.h"

namespace {
// The sequence consists of elements of four words. What is left of an element that a request cut goes to the tail.
struct SFMT19937 {
  struct State : StreamState {
    u32 state_vector[624];
    i32 idx;  // a multiple of 4
    u32 tail[3];
    i32 tail_pos, tail_len;
  };
  template <class T> using Map = SignedMap<T, double>;

  static int seed(State& s, int n, const u32* params) {
    const u32 one = 1;
    if (n <= 0) return seed(s, 1, &one);
    _InitStateVector(s, n, params);
    s.tail_pos = s.tail_len = 0;
    return KIV_OK;
  }

  template <class Out> static int deliver(State& s, Out out) {
    int done = 0;
    for (; done < out.n && s.tail_pos < s.tail_len; ++done) out.finish(done, s.tail[s.tail_pos++]);
    if (out.n - done > words) {
      deliver_in_place(s, out, done);
      return KIV_OK;
    }
    while (done < out.n) {
      if (s.idx == words) {
        refill(s, words);
        s.idx = 0;
      }
      int count = std::min(out.n - done, words - s.idx);
      finish(out, done, s.state_vector + s.idx, count);
      move_to(s, s.idx + count);
      done += count;
    }
    return KIV_OK;
  }

  static int skip(State& s, u64 count) {
    constexpr u64 worth_a_jump = 1 << 21;  // a jump takes at least as long as drawing so many
    return count < worth_a_jump ? skip_by_blocks(s, count) : __kiv_SkipAheadSWin(&s, &generator, count);
  }

  static bool valid(const State& s, int) {
    return s.idx >= 4 && s.idx <= words && s.idx % 4 == 0 && 0 <= s.tail_pos && s.tail_pos <= s.tail_len &&
           s.tail_len <= 3;
  }

 private:
  using Ring = ::Ring<State>;
  static constexpr int words = Ring::words, middle = 4 * 122, degree = 32 * words;

  static __m128i load(const u32a* x) { return _mm_loadu_si128(reinterpret_cast<const __m128i_u*>(x)); }
  static void store(u32a* x, __m128i element) { _mm_storeu_si128(reinterpret_cast<__m128i_u*>(x), element); }

  // The element after c and d, from a and b, which lie 156 and 34 places back:
  // a ^ (a << 8) ^ (b >> 11 & mask) ^ (c >> 8) ^ (d << 18), with a and c shifted as a whole, b and d word by word.
  static __m128i next(__m128i a, __m128i b, __m128i c, __m128i d) {
    const __m128i mask = _mm_setr_epi32(i32(0xdfffffef), i32(0xddfecb7f), i32(0xbffaffff), i32(0xbffffff6));
    __m128i far = a ^ _mm_slli_si128(a, 1) ^ (_mm_srli_epi32(b, 11) & mask);
    return far ^ _mm_srli_si128(c, 1) ^ _mm_slli_epi32(d, 18);
  }

  // Computes `count` words at `to`, from the sequence 156 and 34 elements back and the two elements before `latest`.
  // Calls serve(i, n) when the recurrence is done with the n oldest words from i on.
  template <class Serve>
  static void generate(u32a* to, const u32a* oldest, const u32a* middle, const u32a* latest, int count, Serve serve) {
    __m128i c = load(latest - 8), d = load(latest - 4);
    int i = 0;
    for (; i + 8 <= count; i += 8) {
      c = next(load(oldest + i), load(middle + i), c, d);
      d = next(load(oldest + i + 4), load(middle + i + 4), d, c);
      store(to + i, c);
      store(to + i + 4, d);
      serve(i, 8);
    }
    if (i < count) {
      store(to + i, next(load(oldest + i), load(middle + i), c, d));
      serve(i, 4);
    }
  }

  // Replaces the block's first `count` words by those of the next block.
  static void refill(State& s, int count) {
    constexpr int wrap = words - middle;
    u32a* w = s.state_vector;
    auto ignore = [](int, int) {};
    generate(w, w, w + middle, w + words, std::min(count, wrap), ignore);
    if (count > wrap) generate(w + wrap, w + wrap, w, w + wrap, count - wrap, ignore);
  }

  template <class Out> static void finish(Out out, int first, const u32a* x, int count) {
    int i = 0;
    for (; i + 8 <= count; i += 8) out.finish(first + i, _mm256_loadu_si256(reinterpret_cast<const __m256i_u*>(x + i)));
    for (; i < count; ++i) out.finish(first + i, x[i]);
  }

  // For more than a block after the first `done` words: the sequence runs through the caller's array.
  template <class Out> static void deliver_in_place(State& s, Out out, int done) {
    const int count = out.n - done, cut = count % 4, whole = count - cut;
    u32a* x = out.words() + done;
    std::copy(s.state_vector + s.idx, s.state_vector + words, x);
    refill(s, s.idx);
    std::copy_n(s.state_vector, s.idx, x + words - s.idx);

    auto serve = [&](int i, int n) { finish(out, done + i, x + i, n); };
    generate(x + words, x, x + middle, x + words, whole - words, serve);
    u32a* last_block = x + whole - words;
    if (cut == 0) {
      std::copy_n(last_block, words, s.state_vector);
    } else {  // the request ends within an element, which the caller's array can't take
      u32a element[4];
      generate(element, last_block, last_block + middle, last_block + words, 4,
               [&](int i, int n) { serve(whole - words + i, n); });
      std::copy_n(last_block + 4, words - 4, s.state_vector);
      std::copy_n(element, 4, s.state_vector + words - 4);
    }
    int position = cut ? words - 4 + cut : words;
    finish(out, out.n - position, s.state_vector, position);
    move_to(s, position);
  }

  static void move_to(State& s, int position) {
    s.idx = (position + 3) / 4 * 4;
    if (s.idx == position) return;
    s.tail_pos = 0;
    s.tail_len = s.idx - position;
    std::copy(s.state_vector + position, s.state_vector + s.idx, s.tail);
  }

  // The published array seeding, which mixes the key's length in first, and the certification of the period.
  static void _InitStateVector(State& s, int len, const u32* key) {
    constexpr int lag = 11, mid = (words - lag) / 2;
    constexpr u32 filler = 0x8b8b8b8b, key_factor = 1664525, final_factor = 1566083941;
    constexpr u32 parity_0 = 1, parity_3 = 0x13c9e684;  // of the first and the fourth word; the others have none
    u32* w = s.state_vector;
    auto at = [&](int i) -> u32& { return w[i % words]; };
    auto mix = [](u32 x, u32 factor) { return (x ^ x >> 27) * factor; };
    std::fill_n(w, words, filler);
    int i = 0;
    for (int j = -1; j < std::max(len, words - 1); ++j, i = (i + 1) % words) {
      u32 r = mix(at(i) ^ at(i + mid) ^ at(i + words - 1), key_factor);
      at(i + mid) += r;
      r += i + (j < 0 ? len : j < len ? key[j] : 0);
      at(i + mid + lag) += r;
      at(i) = r;
    }
    for (int k = 0; k < words; ++k, i = (i + 1) % words) {
      u32 r = mix(at(i) + at(i + mid) + at(i + words - 1), final_factor);
      at(i + mid) ^= r;
      r -= i;
      at(i + mid + lag) ^= r;
      at(i) = r;
    }
    s.idx = words;
    bool certified = std::popcount((w[0] & parity_0) ^ (w[3] & parity_3)) & 1;
    if (!certified) w[0] ^= parity_0;
  }

  // Skips words within the block, and returns how many are left to skip beyond it.
  static u64 skip_within_block(State& s, u64 count) {
    const u64 in_tail = s.tail_len - s.tail_pos, in_block = words - s.idx;
    if (count <= in_tail) {
      s.tail_pos += int(count);
      return 0;
    }
    s.tail_pos = s.tail_len;
    if (count - in_tail <= in_block) {
      move_to(s, s.idx + int(count - in_tail));
      return 0;
    }
    s.idx = words;
    return count - in_tail - in_block;
  }

  // A step gives an element. The last one may be needed only in part.
  static int _ProcessIdx(StreamState* stream, u64* nskip, u32* residual) {
    const u64 left = skip_within_block(static_cast<State&>(*stream), *nskip);
    *residual = left % 4;
    *nskip = left / 4 + (*residual != 0);
    return left != 0;
  }

  static void _UpdateS(StreamState* work) {
    auto& s = static_cast<State&>(*work);
    auto element = [&](int words_on) { return s.state_vector + (s.idx + words_on) % words; };
    store(element(0),
          next(load(element(0)), load(element(middle)), load(element(words - 8)), load(element(words - 4))));
    s.idx = s.idx % words + 4;
  }

  // The stream ends `residual` words into the newest element, or behind it.
  static void _CopyState2(StreamState* stream, const StreamState* work, u32 residual) {
    Ring::_CopyState2(stream, work);
    if (residual != 0) move_to(static_cast<State&>(*stream), words - 4 + int(residual));
  }

  // To the same state as a jump, in every byte.
  static int skip_by_blocks(State& s, u64 count) {
    const int beyond = int(skip_within_block(s, count));
    if (beyond == 0) return KIV_OK;
    State work = s;
    int left = (beyond + 3) / 4 * 4;  // in whole elements
    for (; left > words; left -= words) refill(work, words);
    refill(work, left);
    work.idx = left;  // where the oldest word is
    _CopyState2(&s, &work, beyond % 4);
    return KIV_OK;
  }

  static constexpr LinearGenerator generator = {
      .process_idx = _ProcessIdx,
      .zero_state = Ring::_ZeroState,
      .copy_state1 = Ring::_CopyState1,
      .add_state = Ring::_AddState,
      .update_s = _UpdateS,
      .copy_state2 = _CopyState2,
      .rem_words = words,
      .degree = degree,
      .state_size = sizeof(State),
      .poly_terms = std::size(_kiv_sfmt19937_poly),
      .poly = _kiv_sfmt19937_poly,
  };
};
}  // namespace

EXPORT_ENGINE(SFMT19937, SFMT19937);
