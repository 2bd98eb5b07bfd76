// |x|^(2/3).
#include "vector_math/kernels/cube_root/cube_root.h"

namespace {

// ((1 + r)^(2/3) - 1)/r, by the binomial series.
template <class T>
constexpr T series[] = {T(2. / 3),    T(-1. / 9),     T(4. / 81),      T(-7. / 243),
                        T(14. / 729), T(-91. / 6561), T(208. / 19683), T(-494. / 59049)};

// The rare elements in single precision have a table with the centres' reciprocals cut instead of rounded.
template <class T> constexpr auto& rare_centres = pow2o3_centre;
template <> constexpr auto& rare_centres<float> = pow2o3f_rare_centre;

template <class T> struct Pow2o3 : Unary<T> {
  void rare(T x, T& y) const {
    if (x == 0 || !std::isfinite(x)) {
      y = x * x;
      return;
    }
    // A subnormal number, which 8^33 makes normal.
    constexpr int terms = sizeof(T) == 4 ? 4 : 8;
    auto [r, head, rest, e] = reduced(all(x * T(0x1p99)), rare_centres<T>);
    Register<T> power = fma(r * partial_sum<terms>(r, series<T>), head, rest) + head;
    y = scaled<2>(power, e)[0] * T(0x1p-66);
  }
};

// 4^k (head + rest)(1 + r p(r)). Largest error found: 0.53 ulp at 0x1.408158p-122.
struct FloatHA : Pow2o3<float> {
  I8 lanes(F8 x, F8& y) const {
    auto [r, head, rest, e] = reduced(x, pow2o3f_centre);
    F8 p = polynomial(r, 0x1.949ec6p-5f, -0x1.c72292p-4f, 0x1.555556p-1f);
    y = scaled<2>(fma(r * head, p, rest) + head, e);
    return not_normal<float>(x);
  }
};

// 4^k 2^(2 octave/3) m^(2/3), the last by one polynomial for all m.
template <F8 power_of_significand(F8 m)> struct FloatWithoutTable : Pow2o3<float> {
  I8 lanes(F8 x, F8& y) const {
    alignas(16) static constexpr float powers_of_octave[4] = {1, 0x1.965feap+0f, 0x1.428a3p+1f};
    Thirds<float> e = exponent_in_thirds<float>(x);
    y = scaled<2>(power_of_significand(one_plus_fraction<float>(x)) * shuffled<4>(powers_of_octave, I8(e.octave)), e);
    return not_normal<float>(x);
  }
};
F8 power_la(F8 m) {
  return polynomial(m - 1, 0x1.07e984p-10f, -0x1.5f1cdap-8f, 0x1.cc6c82p-7f, -0x1.b80f0ap-6f, 0x1.9114dap-5f,
                    -0x1.c6ec12p-4f, 0x1.555514p-1f, 1.0f);
}
F8 power_ep(F8 m) { return polynomial(m, 0x1.5790ccp-6f, -0x1.49c99cp-3f, 0x1.d8f2c8p-1f, 0x1.bb2768p-3f); }
using FloatLA = FloatWithoutTable<power_la>;  // largest error found: 2.03 ulp at 0x1.4bd58cp-122
using FloatEP = FloatWithoutTable<power_ep>;  // largest relative error found: 5.2e-5 at 0x1.1e5428p-2

// Largest error found: 0.54 ulp at -0x1.27fb39a787e5fp+1021.
struct DoubleHA : Pow2o3<double> {
  L4 lanes(D4 x, D4& y) const {
    auto [r, head, rest, e] = reduced(x, pow2o3_centre);
    D4 p = polynomial(r, 0x1.5a6eaa3effaf7p-7, -0x1.c69d9bf1d426fp-7, 0x1.3aa50b1954e55p-6, -0x1.d7f791d664b46p-6,
                      0x1.948b0fcd71f02p-5, -0x1.c71c71c71cd7p-4, 0x1.5555555555555p-1);
    y = scaled<2>(r * head * p + rest + head, e);
    return not_normal<double>(x);
  }
};

// Without the table's second part.
template <double... coefficients> struct DoubleFromHead : Pow2o3<double> {
  L4 lanes(D4 x, D4& y) const {
    auto [r, head, rest, e] = reduced(x, pow2o3_centre);
    y = scaled<2>(r * head * polynomial(r, coefficients...) + head, e);
    return not_normal<double>(x);
  }
};
// Largest error found: 1.55 ulp at -0x1.d809970de11b4p+1019.
using DoubleLA = DoubleFromHead<-0x1.c6a85e62359abp-7, 0x1.3ab53150873bcp-6, -0x1.d7f79165bafafp-6,
                                0x1.948b0fa0ac59dp-5, -0x1.c71c71c71d521p-4, 0x1.5555555555555p-1>;
using DoubleEP = DoubleFromHead<4. / 81, -1. / 9, 2. / 3>;  // largest relative error found: 1.7e-9 at -0x1p+1017

}  // namespace

PUX_UNARY(sPow2o3, L9LAynn, FloatLA)
PUX_UNARY(sPow2o3, L9HAynn, FloatHA)
PUX_UNARY(sPow2o3, L9EPnnn, FloatEP)
PUX_RECORD(s, Pow2o3, L9LAynn, L9HAynn, L9EPnnn, 3.648, 5.652, 3.321)

PUX_UNARY(dPow2o3, L9LAynn, DoubleLA)
PUX_UNARY(dPow2o3, L9HAynn, DoubleHA)
PUX_UNARY(dPow2o3, L9EPnnn, DoubleEP)
PUX_RECORD(d, Pow2o3, L9LAynn, L9HAynn, L9EPnnn, 7.498, 8.119, 6.994)
