// A family of Mersenne twisters of the period 2^2203 - 1, whose members differ in their parameters.
#include "random/streams/engine_frame.h"
#include "random/streams/twister.h"

const TwisterParameters _kiv_mt2203_table[BRNG_MT2203_MEMBERS] = {
#include "random/streams/mt2203_members.inc"
};

namespace {
struct MT2203 {
  struct State : StreamState {
    u32 state_vector[69];
    i32 idx;
    TwisterParameters parameters;  // kept here, so that a loaded stream stays the member it was
    static constexpr int middle = 34, lower_bits = 5, first_shift = 12;
  };
  using Sequence = Twister<State>;
  template <class T> using Map = UnsignedMap<T>;

  static int seed(State& s, int n, const u32* params) {
    Sequence::_InitStateVector(s, n, params);
    s.parameters = _kiv_mt2203_table[member_of(s)];
    return KIV_OK;
  }
  template <class Out> static int deliver(State& s, Out out) { return Sequence::deliver(s, out); }
  static int skip(State& s, u64 count) { return Sequence::drop(s, count); }
  static bool valid(const State& s, int) { return s.idx >= 0 && s.idx <= Sequence::words; }
};
}  // namespace

EXPORT_ENGINE(MT2203, MT2203);
