// Matsumoto and Nishimura's Mersenne Twister MT19937.
#include "random/streams/engine_frame.h"
#include "random/streams/skip_ahead.h"
#include "random/streams/twister.h"

namespace {
// Seeds, delivers and skips over a block of 624 words, where idx counts the words already used.
// Seeding, delivery and short skips go to Twister. From 2^21 words on, skip passes the table
// `generator` to __kiv_SkipAheadSWin, which gets the recurrence from it as callbacks and a
// polynomial.
struct MT19937 {
  struct State : StreamState {
    u32 state_vector[624];
    i32 idx;
    static constexpr int middle = 397, lower_bits = 31, first_shift = 11;
    static constexpr TwisterParameters parameters = {
        .matrix_a = 0x9908B0DF, .mask_b = 0x9D2C5680, .mask_c = 0xEFC60000};
  };
  using Sequence = Twister<State>;
  template <class T> using Map = UnsignedMap<T>;

  static int seed(State& s, int n, const u32* params) {
    Sequence::_InitStateVector(s, n, params);
    return KIV_OK;
  }
  template <class Out> static int deliver(State& s, Out out) { return Sequence::deliver(s, out); }
  static int skip(State& s, u64 count) {
    constexpr u64 worth_a_jump = 1 << 21;  // a jump takes about as long whatever the count
    return count < worth_a_jump ? Sequence::drop(s, count) : __kiv_SkipAheadSWin(&s, &generator, count);
  }
  // idx may equal the block's length, which means that each word is used up.
  static bool valid(const State& s, int) { return s.idx >= 0 && s.idx <= Sequence::words; }

 private:
  // Uses up what the block still holds. From idx 600, a skip of 10 moves to 610 and returns 0; a
  // skip of 30 takes the last 24 words, leaves 6 in nskip and returns 1.
  static int _ProcessIdx(StreamState* stream, u64* nskip, u32*) {
    auto& s = static_cast<State&>(*stream);
    u64 left = Sequence::words - s.idx;
    if (*nskip <= left) {
      s.idx += int(*nskip);
      return 0;
    }
    *nskip -= left;
    s.idx = Sequence::words;
    return 1;
  }

  static void _UpdateS(StreamState* work) {
    constexpr int words = Sequence::words;
    auto& s = static_cast<State&>(*work);
    u32* w = s.state_vector;
    // The remainder lets a used-up block, with idx 624, start again at word 0.
    int i = s.idx % words, next = (i + 1) % words;
    // The new word overwrites the oldest, so the array is a ring: at i = 623 the word after it is
    // w[0] and the middle one w[396].
    w[i] = w[(i + State::middle) % words] ^ Sequence::twist(s.parameters, w[i], w[next]);
    s.idx = next;
  }

  using Ring = ::Ring<State>;
  static constexpr LinearGenerator generator = {
      .process_idx = _ProcessIdx,
      .zero_state = Ring::_ZeroState,
      .copy_state1 = Ring::_CopyState1,
      .add_state = Ring::_AddState,
      .update_s = _UpdateS,
      .copy_state2 = Ring::_CopyState2,
      .rem_words = Ring::words,
      .degree = 19937,
      .state_size = sizeof(State),
      .poly_terms = std::size(_kiv_mt19937_poly),
      .poly = _kiv_mt19937_poly,
  };
};
}  // namespace

EXPORT_ENGINE(MT19937, MT19937);
