// Numbers from the processor's random-number instruction.
#include "random/streams/engine_frame.h"

namespace {
struct TRNG {
  struct State : StreamState {
    u32 reserved;
    u32 retry_limit;  // so often the instruction may be tried for one value
  };

  // The word 0 alone gives 0. One float in 2^25 rounds to the upper end, and one double in 2^54.
  template <class T> struct Map : Affine<T> {
    static constexpr bool wide = sizeof(T) == 8;  // doubles take 64 random bits each, floats and raw words 32
    Map(T a, T b) : Affine<T>{(b - a) * T(wide ? 0x1p-64 : 0x1p-32), a} {}
    template <class Word> T operator()(Word w) const { return std::fma(T(w), this->scale, this->base); }
  };

  static int seed(State& s, int n, const u32* params) {
    constexpr u32 default_retry_limit = 10;
    s.reserved = 0;
    s.retry_limit = n >= 2 && params[1] != 0 ? params[1] : default_retry_limit;
    return KIV_OK;
  }

  template <class Out> static int deliver(State& s, Out out) {
    constexpr bool wide = std::is_same_v<Out, RealOut<double, Map<double>>>;
    if (!__kivCPUisRDRAND()) return KIV_ERR_NO_RDRAND;
    for (int i = 0; i < out.n; ++i) {
      unsigned long long bits;
      if (!draw(&bits, s.retry_limit)) return KIV_ERR_RDRAND_RETRIES;
      if constexpr (wide) {
        out.finish(i, u64(bits));
      } else {
        out.finish(i, u32(bits));
        if (++i < out.n) out.finish(i, u32(bits >> 32));
      }
    }
    return KIV_OK;
  }

 private:
  __attribute__((target("rdrnd"))) static bool draw(unsigned long long* bits, u32 attempts) {
    while (attempts-- > 0) {
      if (_rdrand64_step(bits)) return true;
    }
    return false;
  }
};
}  // namespace

EXPORT_ENGINE(TRNG, TRNG);
