// The gamma function in both precisions. All comes down to a polynomial for gamma(b + f), with a whole base b and f
// from 0 to 1:
//   gamma(a) = gamma(b + f) (b + f) ... (a - 1)     for a = |x| from 1 on
//   gamma(a) = gamma(1 + a)/a                       below 1
//   gamma(-a) = -pi/(a sin(pi a) gamma(a))          by Euler's reflection formula
#include <cmath>

#include "vector_math/exports.h"
#include "vector_math/kernels/gamma/extended_gamma.h"

namespace {

// Where results are computed.
template <class T> struct Limits;
template <> struct Limits<float> {
  static constexpr float overflow_within = 0x1p-128f;    // up to this |x|, 1/x overflows
  static constexpr float overflow_from = 0x1.18522p+5f;  // 35.04, the least x beyond 1 whose result does
  static constexpr float zero_below = -43;               // there even the neighbours of the poles give 0
};
template <> struct Limits<double> {
  static constexpr double overflow_within = 0x1p-1024;
  static constexpr double overflow_from = 0x1.573fae561f648p+7;  // 171.62
  static constexpr double zero_below = -185;
};

// Elsewhere, and at the poles. Infinities and NaNs count as 0, which is a pole.
template <class T> Mask<T> is_special(Register<T> x) {
  x = finite_or_zero(x);
  auto pole = (x < 0) & (x == floor_of(x));
  return (abs(x) <= Limits<T>::overflow_within) | (x >= Limits<T>::overflow_from) | (x < Limits<T>::zero_below) | pole;
}

template <class T> int special_gamma(T x, T& y) {
  if (std::isnan(x) || x == T(INFINITY)) {
    y = x + x;
    return PUX_STATUS_OK;
  }
  if (std::abs(x) < 1) {
    y = 1 / x;
    return x == 0 ? PUX_STATUS_SINGULARITY : PUX_STATUS_OVERFLOW;
  }
  if (x > 0) {
    y = INFINITY;
    return PUX_STATUS_OVERFLOW;
  }
  T whole = std::floor(x);
  if (x == whole) {
    y = NAN;
    return PUX_STATUS_DOMAIN;
  }
  y = i64(whole) % 2 ? -raise_underflow<T>() : raise_underflow<T>();
  return sizeof(T) == 4 ? PUX_STATUS_UNDERFLOW : PUX_STATUS_OK;
}

// gamma(-a) is negative where a's whole part is even: y, or there -y.
template <class V> V with_reflected_sign(V y, V whole) {
  using T = ElementOf<V>;
  MaskOf<V> odd = MaskOf<V>(whole + power_of_two<T>(Format<T>::fraction_bits));  // in the last bit
  return V(MaskOf<V>(y) ^ ~odd << (8 * sizeof(T) - 1));
}

// The number of a's base, which is the multiple of 2^base_bits before it.
template <int base_bits> I4 base_number(D4 a) { return I4(_mm256_cvttpd_epi32(a)) >> base_bits; }

// The factor a - i of the product from the base on, or 1 where that has ended.
inline D4 factor(D4 a, int i, D4 base) { return a - i >= base ? a - i : all(1.0); }

// Computed in double precision. Largest error found: 0.503 ulp at 0x1.2bac2ep+0.
struct Float : Unary<float> {
  static constexpr char name[] = "vsTGamma";

  I8 lanes(F8 x, F8& y) const {
    I8 rare = is_special<float>(x);
    if (bits(rare)) [[unlikely]]
      x = rare ? all(1.0f) : x;
    F8 size = abs(x), whole = floor_of(size);
    y = via_double(signed_gamma, x, size, whole, with_reflected_sign(all(1.0f), whole));
    return rare;
  }
  int rare(float x, float& y) const { return special_gamma(x, y); }

 private:
  static D4 signed_gamma(D4 x, D4 a, D4 whole, D4 reflected_sign) {
    D4 f = a - whole, divisor = a < 1 ? a : all(1.0);
    D4 dividend = a < 2 ? gamma_from_1_to_2(a < 1 ? a + 1 : a) : gamma_from_2(a, f);
    if (auto negative = x < 0; bits(negative)) {
      divisor = negative ? sine_over_pi(min(f, 1 - f)) * (a < 1 ? all(1.0) : a) * dividend : divisor;
      dividend = negative ? reflected_sign : dividend;
    }
    return dividend / divisor;
  }

  // A polynomial for each quarter, in the distance from 1; but in the second quarter from where gamma is least.
  static D4 gamma_from_1_to_2(D4 z) {
    alignas(32) static constexpr double origins[4] = {1, 0x1.762d86356be4p+0, 1, 1};
    alignas(32) static constexpr double coefficients[8][4] = {
        {-0x1.9909648921868p-2, -0x1.421236426936cp-4, -0x1.4730b51795867p-6, -0x1.746a85137617ep-8},
        {0x1.96ffeeea8520fp-1, 0x1.f237514f36691p-5, 0x1.f4203e3816c7bp-4, 0x1.96e37d09735f3p-5},
        {-0x1.e3720f7720b4dp-1, -0x1.7e7f83a546ebep-4, -0x1.59d31be3ab42ap-2, -0x1.6f0e707560916p-3},
        {0x1.f4857a010ca3bp-1, 0x1.496a01a545163p-3, 0x1.3c90cc8f09147p-1, 0x1.b262d949175bep-2},
        {-0x1.d0800d93449b8p-1, -0x1.0bade710a10b9p-3, -0x1.85b427dbd23e4p-1, -0x1.3c24ac40ac0bbp-1},
        {0x1.fa648d144911cp-1, 0x1.b6c5465bbef1fp-2, 0x1.e65557ab26771p-1, 0x1.c56a80a977ca5p-1},
        {-0x1.2788ccd545aa4p-1, -0x1.e86a39d8452ebp-33, -0x1.245971df735b8p-1, -0x1.1c1aedfb25495p-1},
        {0x1.fffffffe9209ep-1, 0x1.c56dc82a39aa2p-1, 0x1.ffc613ae7fbc8p-1, 0x1.fee1e644b2022p-1},
    };
    L4 quarter = interval_of<Intervals{2, 0}>(z);  // only its last two bits count
    D4 t = z - shuffled(origins, quarter), p = shuffled(coefficients[0], quarter);
    for (int k = 1; k < 8; ++k) p = fma(p, t, shuffled(coefficients[k], quarter));
    return p;
  }

  static D4 gamma_from_2(D4 a, D4 f) {
    using Layout = FloatGammaLayout;
    I4 number = base_number<Layout::base_bits>(a);
    D4 base = max(to_floating(number << Layout::base_bits), all(2.0));
    D4 y = row_polynomial<0, Layout::degree>(gammaf_data, FourRows(number, 0), f);
    for (int i = 1; i < 1 << Layout::base_bits; ++i) y *= factor(a, i, base);
    return y;
  }

  // sin(pi f)/pi for f from 0 to 1/2, as f + f p(f^2) with p in factors.
  static D4 sine_over_pi(D4 f) {
    D4 z = f * f;
    D4 p = z * fma(all(0x1.0fc992ff39e13p-22), z, all(-0x1.144b2760626e2p-19));
    p *= fma(z - 0x1.6fb0d377656ccp+3, z, all(0x1.541d7abecefcap+6));
    p *= fma(z + 0x1.fb15f95a22324p+0, z, all(0x1.ce58f4a41c6e7p+7));
    p *= fma(z - 0x1.3d59a47dbfcd3p+3, z, all(0x1.453786302c61ep+5));
    return fma(p, f, f);
  }
};

// In two parts. Where that leaves the rounding in doubt, extended precision decides, as in Ziv's strategy.
// Largest error found: 0.535 ulp at 0x1.37f0b013b4486p+7.
struct Double : Unary<double> {
  static constexpr char name[] = "vdTGamma";
  using Environment = MixedEnvironment;

  // Up to this |x|, results shall be those of extended::gamma(). The doubts bound its relative distance from the two
  // parts, for positive and for negative x.
  static constexpr double like_extended_within = 16, positive_doubt = 0x1.6p-60, negative_doubt = 0x1.6p-59;
  static constexpr double normal_above = -170;  // of x: the results are normal numbers

  L4 lanes(D4 x, D4& y) const {
    x = finite_or_zero(x);
    auto rare = (x <= tiny) | (x >= Limits<double>::overflow_from);
    if (bits(rare) == all_four_lanes) return rare;  // slow_lanes does what's negative
    Pair<D4> gamma = normalized(of_positive(rare ? all(1.0) : x));
    y = gamma.head;
    return rare | ((x < like_extended_within) & doubtful(gamma, positive_doubt));
  }

  static constexpr bool has_slow_lanes = true;
  L4 slow_lanes(D4 x, D4& y) const {
    x = finite_or_zero(x);
    D4 whole = floor_of(-x);
    auto rare = (x >= -tiny) | (x <= normal_above) | (-x == whole);
    D4 a = rare ? all(1.5) : -x;

    // The divisor is scaled down, lest the rest of its inverse underflow.
    auto [gamma, gamma_rest] = of_positive(a);
    gamma *= tiny;
    gamma_rest *= tiny;
    auto [sine, sine_rest] = reflection_factor(a);
    auto [divisor, divisor_rest] = two_product(sine, gamma);
    divisor_rest += sine * gamma_rest + sine_rest * gamma;

    // 1/divisor = q + q (1 - q divisor)
    D4 q = 1 / divisor;
    Pair<D4> inverse = fast_two_sum(q, q * (fma(-q, divisor, all(1.0)) - q * divisor_rest));
    y = with_reflected_sign(inverse.head * tiny, whole);
    return rare | ((a < like_extended_within) & doubtful(inverse, negative_doubt));
  }

  int rare(double x, double& y) const {
    if (bits(is_special<double>(all(x)))) return special_gamma(x, y);
    y = double(extended::gamma(x));
    return PUX_STATUS_OK;
  }

 private:
  // Would y round to another number if it were larger or smaller by that share?
  static L4 doubtful(Pair<D4> y, double share) {
    D4 error = y.head * share;
    return (y.head + (y.rest + error) != y.head) | (y.head + (y.rest - error) != y.head);
  }

  static Pair<D4> of_positive(D4 x) {
    using Layout = GammaLayout;
    I4 number = base_number<Layout::base_bits>(x);
    D4 base = max(to_floating(number << Layout::base_bits), all(1.0));
    auto [j, t] = nearest_point<Layout::steps>(x - floor_of(x));
    L4 row = j + L4(_mm256_cvtepi32_epi64(__m128i(number * Layout::rows_per_base)));
    auto [head, rest] = precise_polynomial(gamma_data, row, t);

    for (int i = 1; i < 1 << Layout::base_bits; ++i) {
      D4 next = factor(x, i, base);
      auto [product, product_rest] = two_product(head, next);
      rest = fma(rest, next, product_rest);
      head = product;
    }
    if (auto below_1 = x < 1; bits(below_1)) {
      D4 inverse = 1 / x, quotient = head * inverse;
      rest = below_1 ? (fma(-quotient, x, head) + rest) * inverse : rest;
      head = below_1 ? quotient : head;
    }
    return {head, rest};
  }
};

}  // namespace

PUX_ONE_KERNEL(PUX_UNARY, s, TGamma, Float, 67.728)
PUX_UNARY(dTGamma, L9LAynn, Double)
PUX_UNARY(dTGamma, L9HAynn, Double)
PUX_RECORD(d, TGamma, L9LAynn, L9HAynn, L9LAynn, 189.418, 189.719, 189.418)
