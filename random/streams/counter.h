// Generators that encrypt a counter: each of its values gives a block of four words.
//
// A Cipher has:
//   State                         a CounterState
//   group                         how many blocks `deliver_groups` takes at a time
//   looks_ahead                   is the next block computed as soon as the last one is used up, or only when needed?
//   void block(const u32* key, u128 counter, u32* block)
//   void deliver_groups(const u32* key, u128 counter, int groups, const Out& out, int i)
//                                 the groups of blocks from `counter` on, whose lower half doesn't overflow, as the
//                                 values from i on
#pragma once
#include <algorithm>
#include <iterator>

#include "qor/kiv_types.h"
#include "support/integers.h"

using u128 = unsigned __int128;

template <int key_words> struct CounterState : StreamState {
  typedef u128 Counter __attribute__((aligned(4)));
  u32 key[key_words];
  Counter counter;  // of the next block to compute
  u32 unread;       // so many words of `block` are still to be delivered
  u32 block[4];
  u32 reserved;
};

template <class Cipher> struct CounterEngine {
  using State = typename Cipher::State;

  static int seed(State& s, int n, const u32* params) {
    constexpr int key_words = std::size(State().key);
    auto word = [&](int k) { return k < n ? params[k] : 0; };
    for (int k = 0; k < key_words; ++k) s.key[k] = word(k);
    for (int k = 3; k >= 0; --k) s.counter = s.counter << 32 | word(key_words + k);
    s.unread = 0;
    std::fill_n(s.block, 4, 0);
    return KIV_OK;
  }

  template <class Out> static int deliver(State& s, Out out) {
    int i = 0;
    auto take = [&] {
      for (; i < out.n && s.unread > 0; --s.unread) out.finish(i++, s.block[4 - s.unread]);
    };
    take();
    if (i >= out.n) return KIV_OK;

    int groups = (out.n - i - 1) / (4 * Cipher::group), blocks = groups * Cipher::group;
    u64 until_overflow = ~u64(s.counter);
    if (until_overflow >= u64(blocks)) {
      Cipher::deliver_groups(s.key, s.counter, groups, out, i);
      s.counter += blocks;
      i += 4 * blocks;
    }
    do {  // the last block stays in the state
      Cipher::block(s.key, s.counter++, s.block);
      s.unread = 4;
      take();
    } while (i < out.n || (Cipher::looks_ahead && s.unread == 0));
    return KIV_OK;
  }

  static int skip(State& s, u64 count) {
    const u64 words[3] = {count};
    move(s, words, true);
    return KIV_OK;
  }

  // Counts modulo 2^192, as the sequence repeats after 2^130 words.
  static int skip_ex(State& s, int n, const u64* words) {
    u64 count[3] = {};
    std::copy_n(words, std::clamp(n, 0, 3), count);
    move(s, count, false);
    return KIV_OK;
  }

  static bool valid(const State& s, int) { return s.unread <= (Cipher::looks_ahead ? 4 : 3); }

 private:
  // A block that the move uses up to its end is computed if asked for: nothing reads it, but saved images show it.
  static void move(State& s, const u64* count, bool keep_used_block) {
    if (count[2] == 0 && count[1] == 0 && count[0] <= s.unread) {
      s.unread -= u32(count[0]);
      return;
    }
    // The block to hold is that of the next word or, without looking ahead, that of the last one before.
    constexpr int behind = Cipher::looks_ahead ? 0 : 1;
    u128 blocks = u128(count[2]) << 126 | u128(count[1]) << 62 | count[0] >> 2;
    int words = int(count[0] % 4) - int(s.unread) - behind;
    s.counter += blocks + (words >> 2) + 1;
    s.unread = 4 - behind - (words & 3);
    if (s.unread > 0 || keep_used_block) Cipher::block(s.key, s.counter - 1, s.block);
  }
};
