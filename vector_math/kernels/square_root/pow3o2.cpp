// x^(3/2), in both precisions.
#include "square_root_tables.h"
#include "vector_math/kernels/square_root/square_root.h"

namespace {

template <class T> struct Constants;

template <> struct Constants<float> {
  static constexpr char name[] = "vsPow3o2";
  static constexpr float least = 0x1p-68f, most = 0x1p+84f;  // between them, the result and its last bit are normal
  static constexpr float vanishing = 0x1p-101f, largest = 0x1.428a2ep+85f;  // below it's 0, above it's infinite

  static constexpr auto& centres = pow3o2f_centres;
  // ((1 + r)^(3/2) - 1)/r
  static constexpr float series[] = {-0x1.8008cap+0f, 0x1.8006ccp-6f, -0x1p-4f, 0x1.8p-2f, 0x1.8p+0f};
};

template <> struct Constants<double> {
  static constexpr char name[] = "vdPow3o2";
  static constexpr double least = 0x1p-646, most = 0x1.00000ffffffffp+681;
  static constexpr double vanishing = 0x1.ffp-717, largest = 0x1.965fea53d6e3cp+682;

  static constexpr auto& centres = pow3o2_centres;
  static constexpr double series[] = {0x1.8c275dde58ddep-9,
                                      -0x1.20126fdb2336dp-8,
                                      0x1.bffffed69dbfdp-8,
                                      -0x1.7fffffa12d892p-7,
                                      0x1.80000000016f2p-6,
                                      -0x1.000000000024ep-4,
                                      0x1.8p-2,
                                      0x1.8p+0};
};

// For a positive x whose power is finite and not 0.
template <class T> T rare_power(T x) {
  // x = 4^k 2^octave m, and m = c (1 + r) for the centre c of one of 32 intervals.
  auto [m, exponent] = decompose(x);
  int k = exponent >> 1, octave = exponent & 1, interval = int(32 * (m - 1));
  T c = T(65 + 2 * interval) / 64, r = (m - c) * (1 / c);
  // x^(3/2) = 8^k (2^octave c)^(3/2) (1 + r series(r))
  auto [head, rest] = Constants<T>::centres[32 * octave + interval];
  return times_power_of_two(head + fma(r * polynomial(r, Constants<T>::series), head, rest), 3 * k);
}

template <class T> struct Pow3o2 : Unary<T> {
  using C = Constants<T>;
  static constexpr auto& name = C::name;
  static Mask<T> rare_lanes(Register<T> x) { return not_between(x, C::least, C::most); }

  int rare(T x, T& y) const {
    // A negative subnormal number has no power even where it's flushed.
    if (std::signbit(x) && !has_zero_pattern(x) && !std::isnan(x)) {
      y = NAN;
      return PUX_STATUS_DOMAIN;
    }
    bool in_range = std::isgreaterequal(x, C::vanishing) && x <= C::largest;
    y = in_range ? rare_power(x) : x * x;  // the square underflows or overflows as the power does
    return PUX_STATUS_OK;
  }
};

// x (g + (x - g^2) h), Newton's step for the root times x.
// Largest errors found: 0.76 ulp at 0x1.581a8cp-85 in float and at 0x1.8081c35bd387p-682 in double, both for subnormal
// results; up to 1 in the first binades where the correction is flushed, and just below `vanishing`.
template <class T> struct HA : Pow3o2<T> {
  Mask<T> lanes(Register<T> x, Register<T>& y) const {
    auto [g, h] = goldschmidt_step(goldschmidt_start(x));
    y = fma(x, g, fma(-g, g, x) * (x * h));
    return this->rare_lanes(x);
  }
};

// Largest errors found: 3.22 ulp at 0x1.35007ap-43 in float, 2.3 in double.
template <class T> struct LA : Pow3o2<T> {
  Mask<T> lanes(Register<T> x, Register<T>& y) const {
    y = x * goldschmidt_step(goldschmidt_start(x)).g;
    return this->rare_lanes(x);
  }
};

// Largest relative errors found: 3.3e-4 at 0x1.043ffep-43 in float, 8.7e-11 at 0x1.043ffffffcd1ep+665 in double.
template <class T> struct EP : Pow3o2<T> {
  Mask<T> lanes(Register<T> x, Register<T>& y) const {
    y = x * goldschmidt_start(x).g;
    return this->rare_lanes(x);
  }
};

}  // namespace

PUX_UNARY(sPow3o2, L9LAynn, LA<float>)
PUX_UNARY(sPow3o2, L9HAynn, HA<float>)
PUX_UNARY(sPow3o2, L9EPnnn, EP<float>)
PUX_RECORD(s, Pow3o2, L9LAynn, L9HAynn, L9EPnnn, 0.724, 1.088, 0.547)

PUX_UNARY(dPow3o2, L9LAynn, LA<double>)
PUX_UNARY(dPow3o2, L9HAynn, HA<double>)
PUX_UNARY(dPow3o2, L9EPnnn, EP<double>)
PUX_RECORD(d, Pow3o2, L9LAynn, L9HAynn, L9EPnnn, 3.765, 4.676, 3.234)
