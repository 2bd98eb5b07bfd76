// x^b with one exponent b for all elements, by the rules of pow.
#include "vector_math/kernels/power/out_of_range.h"
#include "vector_math/kernels/power/power.h"
#include "vector_math/kernels/power/special_exponents.h"

namespace {

template <class T, Slot slot> struct Powx : WithScalar<T> {
  static constexpr const char* name = sizeof(T) == 4 ? "vsPowx" : "vdPowx";
  static constexpr std::optional<double> fill = {};  // for some b, any fixed number but 1 overflows
  using WithScalar<T>::b;

  static constexpr bool has_shortcut = true;
  template <template <class> class Array> bool shortcut(int n, Array<const T> a, Array<T> r) const {
    return special_exponent<slot>(b, n, a, r);
  }

  // Both precisions compute in double, and neither reports an overflow.
  static T power(double x, double y) { return T(scalar_power(x, y).sum_scaled()); }
  static constexpr bool has_slow_lanes = true, has_marks = true;
  Mask<T> slow_lanes(Mask<T> rare, Register<T> x, Register<T>& result) const {
    return without_vanishing(rare & everyday(x, result), x, all(b), result);
  }
  Mask<T> everyday(Register<T> x, Register<T>& result) const {
    auto powers = [&](D4 x, D4& y) { return everyday_powers<product_of_halves<D4>>(x, all(double(b)), y); };
    if constexpr (sizeof(T) == 8) {
      return powers(x, result);
    } else {
      D4 low, high;
      L4 rare_low = powers(lower(x), low), rare_high = powers(upper(x), high);
      result = narrowed(low, high);
      return low_words(rare_low, rare_high);
    }
  }
  int rare(T x, T& result) const {
    int status = rare_pow(x, b, result, power);
    return status == PUX_STATUS_OVERFLOW ? PUX_STATUS_OK : status;
  }
};

constexpr double exponent_limit = 0x1.feffeffffffffp+9;  // of |b log2 x|, below 1022: the result is normal

// Largest error found: 1.11 ulp at (0x1.001edbe92e47ap+0, 0x1.66c08e39614d3p+20).
struct DoubleHA : Powx<double, high_accuracy> {
  L4 lanes(D4 x, D4& result) const {
    auto [head, f, steps] = accurate_exponent(x, all(b));
    result = accurate_exp2(steps, f);
    return rare_base(x) | beyond(head, exponent_limit);
  }
};

// Largest errors found: 1.4 ulp, and 6.1 at (0x1.00d246fe1a2f5p-256, -4), which is multiplied out.
struct DoubleLA : Powx<double, low_accuracy> {
  L4 lanes(D4 x, D4& result) const {
    auto [head, f, steps] = accurate_exponent(x, all(b));
    // 2^(steps/128 + f) = power (1 + f series(f))
    D4 power = pick(exp2_128, steps & 127);
    result = scale<7>(fma(polynomial(f, exp2_series), f * power, power), steps);
    return rare_base(x) | beyond(head, exponent_limit);
  }
};

// Largest relative error found: 1.5e-8 at (0x1.ff6fff1ae4b9p-1, 0x1.36f7ad6e2e00bp+19).
struct DoubleEP : Powx<double, enhanced_performance> {
  L4 lanes(D4 x, D4& result) const { return plain_power(x, all(b), result); }
};

// Largest error found: 1.10 ulp at (0x1.ff701ep-1, 0x1.3425ccp+16).
struct FloatHA : Powx<float, high_accuracy> {
  I8 lanes(F8 x, F8& result) const { return plain_power(x, all(b), result); }
};

// ln x as two floats, the first of 12 bits.
[[gnu::always_inline]] inline Pair<F8> ln_in_halves(F8 x) {
  // x = 2^exponent m, and m is nearest to 1 + row/64. The row's reciprocal of 8 bits gives m reciprocal = 1 + r.
  constexpr int half_rows = 23 - 7;  // the bit of a pattern that stands for 1/128
  EightRows row = ((I8(x) & 127 << half_rows) + (1 << half_rows)) >> (half_rows + 1);
  auto [log_head, log_rest, reciprocal, unused] = rows(power_lnf, row);
  F8 exponent = to_floating((I8(x) >> 23) - Format<float>::max_exponent);
  F8 m = significand(x), m_head = without_last_bits<14>(m);
  F8 r_head = reciprocal * m_head - 1, r_rest = reciprocal * (m - m_head), r = r_rest + r_head;

  // ln x = exponent ln 2 - ln reciprocal + r + r^2 p(r), where the sum of the heads is exact.
  constexpr Pair<float> ln2_parts = {0x1.62ep-1f, 0x1.0bfbe8p-15f};
  F8 p = polynomial(r, -0.25f, 0x1.555556p-2f, -0.5f);
  F8 head = r_head + log_head + exponent * ln2_parts.head, rest = exponent * ln2_parts.rest + log_rest + r * r * p;
  I8 near_one = (x > 1 - 0x1p-7f) & (x < 1 + 0x1p-6f);  // there the head has room for all of r
  head += only(near_one, r_rest);
  rest += only(~near_one, r_rest);

  F8 log = rest + head, shift = log * (0x1p12f + 1), upper = (log + shift) - shift;
  return {upper, rest + (head - upper)};
}

// Largest error found: 8.97 ulp at (0x1.fbf9dap-1, 0x1.e60fa4p+12).
struct FloatLA : Powx<float, low_accuracy> {
  static constexpr float limit = 0x1.033ep+6f;  // of |b ln x|, some 93 ln 2: the result's last bits are normal too

  I8 lanes(F8 x, F8& result) const {
    // b ln x = z + z_rest, where z, the product of the upper halves, is exact.
    auto [log, log_rest] = ln_in_halves(x);
    auto [b_head, b_rest] = veltkamp_split(b);
    F8 z = b_head * log, z_rest = fma(all(b_head), log_rest, fma(all(b_rest), log, b_rest * log_rest));

    auto [n, steps] = nearest_exp_steps(z, log2_e<float>);
    result = scale<0>(reduced_sexp_la(cody_waite_rest(z, n, ln2_by_1) + z_rest), steps);
    return rare_base(x) | beyond(z, limit);
  }
};

F8 ln_series_of_degree_5(F8 f) {
  return polynomial(f, 0x1.566a18p-3f, -0x1.84968cp-3f, 0x1.96c58p-3f, -0x1.fe1e1ep-3f, 0x1.555a06p-2f, -0.5f);
}

// Largest relative error found: 3.8e-4 at (0x1.555dfp+0, -0x1.2e4728p+8).
struct FloatEP : Powx<float, enhanced_performance> {
  I8 lanes(F8 x, F8& result) const { return polynomial_power<ln_series_of_degree_5>(x, all(b), result); }
};

}  // namespace

PUX_SCALAR(sPowx, L9LAynn, FloatLA)
PUX_SCALAR(sPowx, L9HAynn, FloatHA)
PUX_SCALAR(sPowx, L9EPnnn, FloatEP)
PUX_RECORD(s, Powx, L9LAynn, L9HAynn, L9EPnnn, 4.01, 9.75, 2.9)

PUX_SCALAR(dPowx, L9LAynn, DoubleLA)
PUX_SCALAR(dPowx, L9HAynn, DoubleHA)
PUX_SCALAR(dPowx, L9EPnnn, DoubleEP)
PUX_RECORD(d, Powx, L9LAynn, L9HAynn, L9EPnnn, 11.01, 18.01, 9.45)
