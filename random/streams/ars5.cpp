// Salmon, Moraes, Dror and Shaw's counter-based generator ARS, in five rounds.
#include "random/streams/ars5.h"

#include "random/streams/counter.h"
#include "random/streams/engine_frame.h"

namespace {
using Ars5State = CounterState<4>;

struct Ars {
  using State = Ars5State;
  static constexpr bool looks_ahead = true;
  static constexpr int group = 2, rounds = 5;

  // The engine computes the last block of a delivery here, so that its unread words stay in the
  // state.
  AES_INSTRUCTIONS static void block(const u32* key, u128 counter, u32* block) {
    store(block, ars_block<rounds>(load(key), wide(counter)));
  }

  template <class Out>
  AES_INSTRUCTIONS static void deliver_groups(const u32* key, u128 counter, int groups, const Out& out, int i) {
    const __m128i k = load(key), one = _mm_set_epi64x(0, 1);
    __m128i c = wide(counter);
    for (; groups > 0; --groups, i += 8) {
      __m128i first = ars_block<rounds>(k, c), second = ars_block<rounds>(k, _mm_add_epi64(c, one));
      // These additions don't carry into the upper half. The engine comes here only if the lower
      // half can't overflow, and otherwise counts in 128 bits, block by block.
      c = _mm_add_epi64(c, _mm_set_epi64x(0, 2));
      // The first block fills the low lane, for values i to i + 3.
      out.finish(i, _mm256_set_m128i(second, first));
    }
  }

 private:
  static __m128i wide(u128 x) { return _mm_set_epi64x(i64(x >> 64), i64(x)); }
  static __m128i load(const u32* x) { return _mm_loadu_si128(reinterpret_cast<const __m128i_u*>(x)); }
  static void store(u32* to, __m128i x) { _mm_storeu_si128(reinterpret_cast<__m128i_u*>(to), x); }
};

// Refuses what needs blocks on processors without AES instructions.
struct ARS5 : CounterEngine<Ars> {
  template <class T> using Map = SignedMap<T>;
  // The test precedes all work, so a refused call leaves the stream as it was.
  template <class Out> static int deliver(State& s, Out out) {
    return __kivCPUisAES() ? CounterEngine::deliver(s, out) : KIV_ERR_NO_AES;
  }
  // A move past the unread words computes the block where it lands. Seeding only stores key and
  // counter, so it has no test.
  static int skip(State& s, u64 count) { return __kivCPUisAES() ? CounterEngine::skip(s, count) : KIV_ERR_NO_AES; }
  static int skip_ex(State& s, int n, const u64* words) {
    return __kivCPUisAES() ? CounterEngine::skip_ex(s, n, words) : KIV_ERR_NO_AES;
  }
};
}  // namespace

EXPORT_ENGINE(ARS5, ARS5);
