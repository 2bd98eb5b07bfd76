// Mersenne twisters on 32-bit words: x[t+N] = x[t+middle] ^ twist(x[t], x[t+1]).
//
// A State holds `state_vector` (N words in sequence order), `idx` (how many of them are delivered) and `parameters`;
// its constants are `middle`, `lower_bits` (taken from the second word of a twist) and `first_shift` (of the
// tempering).
#pragma once
#include <algorithm>
#include <cstring>
#include <type_traits>

#include "qor/kiv_engines.h"
#include "random/streams/output.h"

template <class State> class Twister {
 public:
  static constexpr int words = std::extent_v<decltype(State::state_vector)>;

  // The published array seeding; without a key, the key {1}.
  static void _InitStateVector(State& s, int len, const u32* key) {
    const u32 one = 1;
    if (len <= 0) return _InitStateVector(s, 1, &one);
    constexpr u32 first_word = 19650218, fill_factor = 1812433253, key_factor = 1664525, final_factor = 1566083941;
    u32* w = s.state_vector;
    auto mixed = [&](int i, u32 factor) { return (w[i - 1] ^ w[i - 1] >> 30) * factor; };
    w[0] = first_word;
    for (int i = 1; i < words; ++i) w[i] = mixed(i, fill_factor) + i;

    int i = 1;
    auto next = [&] {
      if (++i < words) return;
      w[0] = w[words - 1];
      i = 1;
    };
    for (int k = 0, j = 0; k < std::max(words, len); ++k, next()) {
      w[i] = (w[i] ^ mixed(i, key_factor)) + key[j] + j;
      if (++j == len) j = 0;
    }
    for (int k = 1; k < words; ++k, next()) w[i] = (w[i] ^ mixed(i, final_factor)) - i;
    w[0] = 0x80000000;  // so that the state isn't zero
    s.idx = words;
  }

  template <class Out> static int deliver(State& s, Out out) {
    if (out.n > words) {
      deliver_in_place(s, out);
      return KIV_OK;
    }
    for (int done = 0; done < out.n;) {
      if (s.idx == words) {
        refill(s, words);
        s.idx = 0;
      }
      int count = std::min(out.n - done, words - s.idx);
      finish(s, s.state_vector + s.idx, out, done, count);
      s.idx += count;
      done += count;
    }
    return KIV_OK;
  }

  // Advances by generating.
  static int drop(State& s, u64 count) {
    u32 buffer[2048];
    while (count > 0) {
      int n = int(std::min<u64>(count, std::size(buffer)));
      deliver(s, Nowhere{buffer, n});
      count -= n;
    }
    return KIV_OK;
  }

  // The upper bits of u and the lower ones of v, times the matrix A: shifted right, and plus matrix_a if they are odd.
  template <class Word> static Word twist(const TwisterParameters& p, Word u, Word v) {
    constexpr u32 lower = (1u << State::lower_bits) - 1;
    return ((u & ~lower) | (v & lower)) >> 1 ^ (-(v & 1) & p.matrix_a);
  }

 private:
  using EightWords = u32 __attribute__((vector_size(32)));
  struct Nowhere {
    u32* buffer;
    int n;
    u32a* words() const { return buffer; }
    template <class Word> void finish(int, Word) const {}
  };

  // Through memcpy, since a type loses may_alias and aligned(4) as a template argument.
  template <class Word> static Word load(const u32a* x) {
    Word word;
    std::memcpy(&word, x, sizeof word);
    return word;
  }
  template <class Word> static void store(u32a* x, Word word) { std::memcpy(x, &word, sizeof word); }

  // Runs body(i, Word()) over [from, to), in groups of eight words and then word by word.
  template <class Body> static void for_words(int from, int to, Body body) {
    int i = from;
    for (; to - i >= 8; i += 8) body(i, EightWords());
    for (; i < to; ++i) body(i, u32());
  }

  template <class Out, class Word> static void temper(const TwisterParameters& p, Word y, Out out, int i) {
    y ^= y >> State::first_shift;
    y ^= y << 7 & p.mask_b;
    y ^= y << 15 & p.mask_c;
    y ^= y >> 18;
    if constexpr (sizeof(Word) == 32) {
      out.finish(i, __m256i(y));
    } else {
      out.finish(i, y);
    }
  }

  template <class Out> static void finish(const State& s, u32a* x, Out out, int first, int count) {
    const TwisterParameters p = s.parameters;
    for_words(first, first + count, [&](int i, auto word) { temper(p, load<decltype(word)>(x + i - first), out, i); });
  }

  // Replaces the block's first `count` words by those of the next block.
  static void refill(State& s, int count) {
    const TwisterParameters p = s.parameters;
    u32a* w = s.state_vector;
    auto run = [&](int from, int to, int distance) {
      for_words(from, to, [&](int k, auto word) {
        using Word = decltype(word);
        store(w + k, load<Word>(w + k + distance) ^ twist(p, load<Word>(w + k), load<Word>(w + k + 1)));
      });
    };
    constexpr int wrap = words - State::middle;
    run(0, std::min(count, wrap), State::middle);
    run(wrap, std::min(count, words - 1), -wrap);
    if (count == words) w[words - 1] = w[State::middle - 1] ^ twist(p, w[words - 1], w[0]);
  }

  // For more than a block: the sequence runs through the caller's array, and each word is finished as soon as the
  // recurrence is done with it.
  template <class Out> static void deliver_in_place(State& s, Out out) {
    if (s.idx == words) {
      refill(s, words);
      s.idx = 0;
    }
    u32a* x = out.words();
    std::memcpy(x, s.state_vector + s.idx, sizeof(u32) * (words - s.idx));
    refill(s, s.idx);
    std::memcpy(x + words - s.idx, s.state_vector, sizeof(u32) * s.idx);

    const TwisterParameters p = s.parameters;
    for_words(words, out.n, [&](int t, auto word) {
      using Word = decltype(word);
      u32a* oldest = x + t - words;
      Word served = load<Word>(oldest);
      store(x + t, load<Word>(oldest + State::middle) ^ twist(p, served, load<Word>(oldest + 1)));
      temper(p, served, out, t - words);
    });
    std::memcpy(s.state_vector, x + out.n - words, sizeof s.state_vector);
    s.idx = words;
    finish(s, s.state_vector, out, out.n - words, words);
  }
};
