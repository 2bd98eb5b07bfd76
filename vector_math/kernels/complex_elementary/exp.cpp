// e^z = e^x (cos y + i sin y) of complex numbers z = x + iy.
#include "vector_math/kernels/complex_elementary/pairs.h"
#include "vector_math/kernels/exponential/dexp.h"
#include "vector_math/kernels/trigonometric/dsine.h"

PuxComplex16 qor_pux_kernel_cexp_scalar(PuxComplex16 z) {
  const auto [x, y] = extended(z);
  if (!std::isfinite(y)) {
    if (std::isnan(x)) return rounded(x, x);
    if (x == infinity) return rounded(x, qor_pux_kernel_sinl_scalar(y));
    if (x == -infinity) return rounded(0, std::isnan(y) ? 0 : std::copysign(0, y));
    const double nan = z.im * 0;  // an invalid operation for an infinity
    return {nan, nan};
  }

  const long double size = qor_pux_kernel_expl_scalar(saturated(x));
  if (y == 0) return rounded(size, y);
  if (x == 0) return rounded(qor_pux_kernel_cosl_scalar(y), qor_pux_kernel_sinl_scalar(y));
  long double sine, cosine;
  qor_pux_kernel_sincosl_scalar(y, &sine, &cosine);
  return rounded(size * cosine, size * sine);
}

namespace {

template <class T> struct Exp : Unary<T> {
  static constexpr const char* name = sizeof(T) == 8 ? "vcExp" : "vzExp";
  using Environment = MixedEnvironment;

  int rare(T z, T& y) const {
    y = narrowed_to<T>(qor_pux_kernel_cexp_scalar(widened(z)));
    if (z.re == INFINITY && std::isinf(z.im)) y.im = raise_invalid<decltype(y.im)>();  // the routine raises no flag
    return overflow_status(y, z);
  }
};

struct CExp : Exp<PuxComplex8> {
  static constexpr float most_im = 10000;

  int rare(PuxComplex8 z, PuxComplex8& y) const { return Exp::rare(as_read(z), y); }

  // e^iy in double precision, taken to its result by `power` together with x, and rounded.
  template <class Power> static Complex<F8> of_angle(Complex<F8> z, Power power) {
    F8 a = abs(z.im), half_turns = fma(a, all(0x1.45f306p-2f), all(to_integer_f)), n = half_turns - to_integer_f;
    Complex<D4> low = power(direction(lower(a), lower(n)), lower(z.re));
    Complex<D4> high = power(direction(upper(a), upper(n)), upper(z.re));
    I8 turned = odd(half_turns);
    return {F8(I8(narrowed(low.re, high.re)) ^ turned), F8(I8(narrowed(low.im, high.im)) ^ turned ^ sign_bit(z.im))};
  }

 private:
  static Complex<D4> direction(D4 a, D4 half_turns) {
    D4 r = fma(-half_turns, all(0x1.68c234c4c6629p-38), fma(-half_turns, all(0x1.921fb5444p+1), a));
    auto sine = [](D4 v) {
      D4 square = v * v;
      D4 p = polynomial(square, 0x1.5dbdf0e4c7deep-19, -0x1.9f6ffeea73463p-13, 0x1.110ed3804ca96p-7,
                        -0x1.55554bc836587p-3);
      return fma(square * p, v, v);
    };
    return {sine(0x1.921fb54442d18p+0 - abs(r)), sine(r)};
  }
};

// Largest error found: 0.61 ulp.
struct CExpHA : CExp {
  static constexpr float most_re = 0x1.6232aep+9f;  // up to here e^x is a normal double
  I8 lanes(Complex<F8> z, Complex<F8>& y) const {
    I8 rare = beyond(z.re, most_re) | beyond(z.im, most_im);
    y = of_angle(harmless(z, rare), [](Complex<D4> unit, D4 x) -> Complex<D4> {
      D4 size;
      DExpLA().lanes(x, size);
      return {size * unit.re, size * unit.im};
    });
    return rare | (I8(z.re) > I8(all(0x1.62e42ep+6f)));  // where overflow begins
  }
  // What the doubles of lanes() can hold is right already.
  int rare(PuxComplex8 z, PuxComplex8& y) const {
    if (std::islessequal(std::fabs(z.re), most_re) && std::islessequal(std::fabs(z.im), most_im))
      return overflow_status(y, as_read(z));
    return CExp::rare(z, y);
  }
};

// Largest error found: 1.7 ulp.
struct CExpLA : CExp {
  I8 lanes(Complex<F8> z, Complex<F8>& y) const {
    I8 rare = beyond(z.re, 0x1.5d589ep+6f) | beyond(z.im, most_im);
    z = harmless(z, rare);
    F8 t = fma(z.re, all(0x1.715476p+7f), all(to_integer_f)), n = t - to_integer_f;
    F8 r = fma(-n, all(-0x1.bd0106p-20f), fma(-n, all(0x1.63p-8f), z.re));
    auto [head, rest] = rows(exp2f_128, I8(t) & 127);
    F8 size = scale<7>(head + fma(head, fma(r * r, all(0.5f), r), rest), I8(t));
    Complex<F8> unit = of_angle(z, [](Complex<D4> unit, D4) { return unit; });
    y = {size * unit.re, size * unit.im};
    return rare;
  }
};

// Largest error found: 0.51 ulp. e^x, cos y and sin y are carried in two parts, of which the first are so short that
// their products are exact. No operation is fused.
struct ZExpHA : Exp<PuxComplex16> {
  L4 lanes(Complex<D4> z, Complex<D4>& y) const {
    constexpr double most = 0x1.fffffffffffffp+8;
    L4 rare = beyond(z.re, most) | beyond(z.im, most);
    z = harmless(z, rare);
    D4 t = z.re * 0x1.71547652b82fep+6 + to_integer, n = t - to_integer;
    D4 r = (z.re - n * 0x1.62e42fefap-7) - n * 0x1.cf79abc9e3b3ap-46;
    D4 growth = 0x1.5555555558fccp-5 + r * (0x1.111123aaf20d3p-7 + r * 0x1.6c16a1c2a3ffdp-10);
    growth = r + r * (r * (0.5 + r * (0x1.55555555548f8p-3 + r * growth)));
    auto [power, relative] = rows(exp2_64_relative, L4(t) & 63);
    D4 octaves = D4(((U4(t) >> 6) + 0x3ff) << 52 & 0x7ff0000000000000);

    // The sine is taken times 2^100, so that both its parts are normal numbers.
    Angle<D4> angle = steps_of(abs(z.im));
    auto [cosine, cosine_rest] = sine(angle, 1);
    auto [sine, sine_rest] = ZExpHA::sine(angle, 0);
    Pair<D4> e = parts(power, power * (relative + growth)), c = parts(cosine, cosine_rest);
    Pair<D4> s = parts(sine * 0x1p100, sine_rest * 0x1p100);

    // A subnormal imaginary part is rounded only once: the head's product with any power of two is exact.
    D4 product = e.head * s.head, head = D4(L4(product) >> 32 << 32);
    D4 rest = (e.head * s.rest + (e.rest * s.head + e.rest * s.rest)) - (head - product), scale = octaves * 0x1p-100;
    D4 im = scale * head + scale * rest;
    // But flushing may take the second term from a normal sum.
    if (bits(scale * rest == 0) && ExtendedEnvironment::flushes()) im = scale * (head + rest);
    y = {octaves * (((e.rest * c.head + e.rest * c.rest) + e.head * c.rest) + e.head * c.head), times_sign(im, z.im)};
    return rare;
  }

 private:
  static Angle<D4> steps_of(D4 x) {
    D4 steps = x * 0x1.45f306dc9c883p+3 + to_integer, n = steps - to_integer;
    D4 first = x - n * 0x1.921fb544p-4, part = n * 0x1.0b4611a6p-38, r = first - part;
    return {steps, r, ((first - r) - part) - n * 0x1.3198a2e037073p-73};
  }

  // The sine some quarter turns after an angle, as a large and a small number.
  static Pair<D4> sine(const Angle<D4>& angle, int quarters) {
    auto [steps, r, rest] = angle;
    auto [slope_rest, slope_power, value, value_rest] = rows(sine_512 + 128 * quarters, L4(steps) << 3 & 511);
    D4 square = r * r, slope = slope_rest + slope_power;
    D4 s =
        square * (-0x1.5555555555555p-3 +
                  square * (0x1.1111111111111p-7 + square * (-0x1.a01a01a01a01ap-13 + square * 0x1.71de3a556c734p-19)));
    D4 c =
        square *
        (-0.5 + square * (0x1.5555555555555p-5 + square * (-0x1.6c16c16c16c17p-10 + square * 0x1.a01a01a01a01ap-16)));
    D4 line = r * slope_power, first = value + line, bend = r * slope_rest, sum = bend + first;
    D4 small = value_rest + rest * (slope - r * value);
    small = ((small + (line + (value - first))) + (bend + (first - sum))) + r * s * slope;
    return {sum, small + value * c};
  }

  static Pair<D4> parts(D4 large, D4 small) {
    D4 sum = large + small, head = D4(L4(sum) >> 27 << 27);
    return {head, (small - (sum - large)) + (sum - head)};
  }
};

// The dense kernel leaves the NaN of an infinite argument as the routine gives it.
struct DenseZExpHA : ZExpHA {
  int rare(PuxComplex16 z, PuxComplex16& y) const {
    y = qor_pux_kernel_cexp_scalar(z);
    return overflow_status(y, z);
  }
};

// Alone among all kernels, its strided form reports under a name of its own.
struct ZExpIHA : ZExpHA {
  static constexpr char name[] = "vzExpI";
};

// Largest error found: 1.9 ulp.
struct ZExpLA : Exp<PuxComplex16> {
  L4 lanes(Complex<D4> z, Complex<D4>& y) const {
    L4 rare = beyond(z.re, most_re) | beyond(z.im, few_steps);
    z = harmless(z, rare);
    y = of_angle(z, near_steps(abs(z.im)));
    return rare;
  }
  static constexpr bool has_slow_lanes = true;
  L4 slow_lanes(Complex<D4> z, Complex<D4>& y) const {
    L4 rare = beyond(z.re, most_re) | beyond(z.im, std::numeric_limits<double>::max());
    z = harmless(z, rare);
    y = of_angle(z, reduced(abs(z.im)));
    return rare;
  }

 private:
  static constexpr double most_re = 0x1.6232affffffffp+9;  // up to here e^x is a normal number

  static Complex<D4> of_angle(Complex<D4> z, const Angle<D4>& angle) {
    D4 size;
    DExpHA().lanes(z.re, size);
    D4 sine = sine_near<Order::unfused>(angle, 0), cosine = sine_near<Order::both>(angle, 1);
    return {size * cosine, size * times_sign(sine, z.im)};
  }
};

}  // namespace

PUX_UNARY(cExp, L9LAynn, CExpLA)
PUX_UNARY(cExp, L9HAynn, CExpHA)
PUX_RECORD(c, Exp, L9LAynn, L9HAynn, L9LAynn, 6.0, 8.0, 6.0)

PUX_UNARY(zExp, L9LAynn, ZExpLA)
PUX_UNARY_FORMS(zExp, L9HAynn, Extended<DenseZExpHA>, ZExpIHA)
PUX_RECORD(z, Exp, L9LAynn, L9HAynn, L9LAynn, 12.0, 24.0, 12.0)
