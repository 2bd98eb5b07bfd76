// The gamma function in both precisions.
#include "vector_math/exports.h"
#include "vector_math/kernels/gamma/extended_gamma.h"

namespace {

// Where no result is computed: near 0, at poles, and where it's too large or too small.
template <class T> int special_gamma(T x, T& y) {
  if (std::isnan(x)) return y = x + x, PUX_STATUS_OK;
  if (std::abs(x) < 1) return y = 1 / x, x == 0 ? PUX_STATUS_SINGULARITY : PUX_STATUS_OVERFLOW;
  if (x > 0) return y = INFINITY, std::isfinite(x) ? PUX_STATUS_OVERFLOW : PUX_STATUS_OK;
  T below = std::floor(x);
  if (x == below) return y = NAN, PUX_STATUS_DOMAIN;
  y = i64(below) % 2 ? -raise_underflow<T>() : raise_underflow<T>();
  return sizeof(T) == 4 ? PUX_STATUS_UNDERFLOW : PUX_STATUS_OK;
}

// Computed in double precision. Largest error found: 0.5 ulp.
struct Float : Unary<float> {
  static constexpr char name[] = "vsTGamma";

  I8 lanes(F8 x, F8& y) const {
    auto rare = left_out(finite_or_0(x));
    if (bits(rare)) [[unlikely]]
      x = rare ? all(1.0f) : x;
    F8 size = abs(x), whole = rounded<downward | silently>(size);
    F8 sign = F8(I8(all(1.0f)) | ~I8(whole + 0x1p23f) << 31);  // of the results for negative x
    y = in_double(signed_gamma, x, size, whole, sign);
    return rare;
  }
  int rare(float x, float& y) const { return special_gamma(x, y); }

 private:
  static I8 left_out(F8 x) {
    auto pole = (x < 0) & (x == rounded<downward | silently>(x));
    return (abs(x) <= 0x1p-128f) | (x >= 0x1.18522p+5f) | (x < -43) | pole;
  }

  // Below 1, gamma(a) = gamma(1 + a)/a. For x < 0 it's -pi/(a sin(pi a) gamma(a)).
  static D4 signed_gamma(D4 x, D4 a, D4 whole, D4 sign) {
    D4 f = a - whole, divisor = a < 1 ? a : all(1.0);
    D4 result = a < 2 ? gamma_from_1_to_2(a < 1 ? a + 1 : a) : gamma_from_2(a, f);
    if (auto negative = x < 0; bits(negative)) {
      divisor = negative ? sine(min(f, 1 - f)) * (a < 1 ? all(1.0) : a) * result : divisor;
      result = negative ? sign : result;
    }
    return result / divisor;
  }

  // From the lower end of y's quarter of the octave, but in the second quarter from the least gamma.
  static D4 gamma_from_1_to_2(D4 y) {
    alignas(32) static constexpr double origins[4] = {1, 0x1.762d86356be4p+0, 1, 1};
    alignas(32) static constexpr double curves[8][4] = {
        {-0x1.9909648921868p-2, -0x1.421236426936cp-4, -0x1.4730b51795867p-6, -0x1.746a85137617ep-8},
        {0x1.96ffeeea8520fp-1, 0x1.f237514f36691p-5, 0x1.f4203e3816c7bp-4, 0x1.96e37d09735f3p-5},
        {-0x1.e3720f7720b4dp-1, -0x1.7e7f83a546ebep-4, -0x1.59d31be3ab42ap-2, -0x1.6f0e707560916p-3},
        {0x1.f4857a010ca3bp-1, 0x1.496a01a545163p-3, 0x1.3c90cc8f09147p-1, 0x1.b262d949175bep-2},
        {-0x1.d0800d93449b8p-1, -0x1.0bade710a10b9p-3, -0x1.85b427dbd23e4p-1, -0x1.3c24ac40ac0bbp-1},
        {0x1.fa648d144911cp-1, 0x1.b6c5465bbef1fp-2, 0x1.e65557ab26771p-1, 0x1.c56a80a977ca5p-1},
        {-0x1.2788ccd545aa4p-1, -0x1.e86a39d8452ebp-33, -0x1.245971df735b8p-1, -0x1.1c1aedfb25495p-1},
        {0x1.fffffffe9209ep-1, 0x1.c56dc82a39aa2p-1, 0x1.ffc613ae7fbc8p-1, 0x1.fee1e644b2022p-1},
    };
    L4 quarter = L4(U4(y) >> 50);
    D4 z = y - shuffled(origins, quarter), p = shuffled(curves[0], quarter);
    for (int k = 1; k < 8; ++k) p = fma(p, z, shuffled(curves[k], quarter));
    return p;
  }

  // For a = n + f: at the multiple of 8 below, or 2, plus f; from there in steps of 1.
  static D4 gamma_from_2(D4 a, D4 f) {
    I4 octet = I4(_mm256_cvttpd_epi32(a)) >> 3;
    FourRows row(octet, 0);
    D4 p{}, start = max(to_floating(octet << 3), all(2.0));
    for (int column = 0; column < 12; column += 4) {
      auto [c3, c2, c1, c0] = rows(gammaf_octets, row, column);
      p = fma(fma(fma(fma(p, f, c3), f, c2), f, c1), f, c0);
    }
    p = fma(p, f, rows(gammaf_octets, row, 12).first);
    for (int i = 1; i < 8; ++i) {
      D4 factor = a - i;
      p *= factor >= start ? factor : all(1.0);
    }
    return p;
  }

  // sin(pi f)/pi for f from 0 to 1/2.
  static D4 sine(D4 f) {
    D4 z = f * f;
    D4 p = z * fma(all(0x1.0fc992ff39e13p-22), z, all(-0x1.144b2760626e2p-19));
    p *= fma(z - 0x1.6fb0d377656ccp+3, z, all(0x1.541d7abecefcap+6));
    p *= fma(z + 0x1.fb15f95a22324p+0, z, all(0x1.ce58f4a41c6e7p+7));
    p *= fma(z - 0x1.3d59a47dbfcd3p+3, z, all(0x1.453786302c61ep+5));
    return fma(p, f, f);
  }
};

// In double precision with a rest. Where that leaves rounding in doubt, extended precision decides: its errors of up to
// 2^-59 count. Largest error found: 0.51 ulp.
struct Double : Unary<double> {
  static constexpr char name[] = "vdTGamma";
  using Environment = MixedEnvironment;

  L4 lanes(D4 x, D4& y) const {
    x = finite_or_0(x);
    auto rare = ~(x > tiny) | ~(x < 0x1.573fae561f648p+7);
    if (bits(rare) == 15) return rare;  // slow_lanes does what's negative
    auto [head, rest] = positive(rare ? all(1.0) : x);
    y = head + rest;
    return rare | ((x < 16) & doubtful(y, (head - y) + rest, 0x1.6p-60));
  }

  // For x < 0 it's -pi/(a sin(pi a) gamma(a)).
  static constexpr bool has_slow_lanes = true;
  L4 slow_lanes(D4 x, D4& y) const {
    x = finite_or_0(x);
    D4 whole = rounded<downward | silently>(-x);
    auto rare = ~(x < -tiny) | ~(x > -170) | (-x == whole);
    D4 a = rare ? all(1.5) : -x;
    auto [gamma, gamma_rest] = positive(a);
    auto [sine, sine_rest] = sine_factor(a);
    gamma *= tiny;  // the result is so much larger at first, lest its rest underflow
    gamma_rest *= tiny;
    D4 product = sine * gamma, lost = fma(sine, gamma, -product) + (sine * gamma_rest + sine_rest * gamma);
    D4 inverse = 1 / product, rest = inverse * (fma(-inverse, product, all(1.0)) - inverse * lost);
    y = inverse + rest;
    rare |= (x > -16) & doubtful(y, (inverse - y) + rest, 0x1.6p-59);
    y = D4(L4(y * tiny) ^ (~L4(whole + 0x1p52) << 63));
    return rare;
  }

  int rare(double x, double& y) const {
    if (std::isnan(x)) return special_gamma(x, y);
    const bool near_zero = !(std::abs(x) > 0x1p-1024), large = !(x < 0x1.573fae561f648p+7);
    if (near_zero || large || (x < 0 && (x < -185 || x == std::floor(x)))) return special_gamma(x, y);
    return y = double(extended::gamma(x)), PUX_STATUS_OK;
  }

 private:
  // Would y be another number if the rest were a bit larger or smaller?
  static L4 doubtful(D4 y, D4 rest, double relative) {
    D4 error = y * relative;
    return (y + (rest + error) != y) | (y + (rest - error) != y);
  }

  // For x = n + f: at the multiple of 16 below, or 1, plus f; from there in steps of 1. Below 1, gamma(x) = gamma(1 +
  // x)/x.
  static Pair<D4> positive(D4 x) {
    D4 f = x - rounded<downward | silently>(x), nearest = f + 0x1p48;
    I4 step = I4(_mm256_cvttpd_epi32(x)) >> 4;
    D4 start = max(to_floating(step << 4), all(1.0));
    L4 row = L4(U4(nearest) & 31) + L4(_mm256_cvtepi32_epi64(__m128i(step * 17)));
    auto [head, rest] = curve(gamma_curves, row, f - (nearest - 0x1p48));
    for (int i = 1; i < 16; ++i) {
      D4 factor = x - i;
      factor = factor >= start ? factor : all(1.0);
      D4 product = head * factor;
      rest = fma(rest, factor, fma(head, factor, -product)), head = product;
    }
    if (auto below = x < 1; bits(below)) {
      D4 inverse = 1 / x, quotient = head * inverse;
      rest = below ? (fma(-quotient, x, head) + rest) * inverse : rest;
      head = below ? quotient : head;
    }
    return {head, rest};
  }
};

}  // namespace

PUX_ONE_KERNEL(PUX_UNARY, s, TGamma, Float, 67.728)
PUX_UNARY(dTGamma, L9LAynn, Double)
PUX_UNARY(dTGamma, L9HAynn, Double)
PUX_RECORD(d, TGamma, L9LAynn, L9HAynn, L9LAynn, 189.418, 189.719, 189.418)
