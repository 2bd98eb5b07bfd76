// The modified Bessel functions of the first kind of orders 0 and 1.
#include "vector_math/exports.h"
#include "vector_math/kernels/bessel/modified_series.h"

namespace {

template <class V> Pair<V> squared(V x) { return {x * x, fma(x, x, -(x * x))}; }

// A series of n terms, c(i) being their coefficients. The first `plain` need no more than their heads.
template <int n, int plain = 0, class V, class C> Pair<V> series(Pair<V> x, C c) {
  Pair<V> p = c(0);
  if (plain) p.rest = V{};
  for (int i = 1; i < plain; ++i) p.head = fma(p.head, x.head, c(i).head);
  for (int i = std::max(plain, 1); i < n; ++i) p = unnormalized_sum(p * x, c(i));
  return p;
}
template <int plain = 0, class V, class T, std::size_t n> Pair<V> series(Pair<V> x, const Pair<T> (&c)[n]) {
  return series<n, plain>(x, [&](int i) { return Pair<V>{all(c[i].head), all(c[i].rest)}; });
}

template <class T> struct Exponential;
template <> struct Exponential<float> {
  static constexpr float to_exponent = 0x1.80007ep+23f, log2_e = 0x1.715476p+0f, ln2 = 0x1.62e43p-1f;
  static constexpr float ln2_excess = 0x1.05c61p-29f, rest = -0x1.63cdcp-35f;
  static constexpr float series[] = {
      0x1.a1d714p-13f, 0x1.6da756p-10f, 0x1.11105cp-7f, 0x1.555464p-5f, 0x1.555556p-3f, 0.5f, 1.0f};
};
template <> struct Exponential<double> {
  static constexpr double to_exponent = 0x1.80000000003bfp+52, log2_e = 0x1.71547652b82fep+0;
  static constexpr double ln2 = 0x1.62e42fefa39efp-1, ln2_excess = -0x1.abc9e3b39803fp-56, rest = 0;
  static constexpr double series[] = {0x1.ae6449e62ecf6p-26,
                                      0x1.28a27e303b465p-22,
                                      0x1.71de8e64711a9p-19,
                                      0x1.a019a6b2470acp-16,
                                      0x1.a01a01710652fp-13,
                                      0x1.6c16c17f29c89p-10,
                                      0x1.111111111a24ep-7,
                                      0x1.555555555211dp-5,
                                      0x1.555555555553p-3,
                                      0x1.0000000000005p-1,
                                      1.0};
};

// The same with other coefficients where the mask is on.
template <class V, class M, class T, std::size_t n>
Pair<V> series(Pair<V> x, M mask, const Pair<T> (&on)[n], const Pair<T> (&off)[n]) {
  return series<n>(x, [&](int i) {
    return Pair<V>{mask ? all(on[i].head) : all(off[i].head), mask ? all(on[i].rest) : all(off[i].rest)};
  });
}

// A function at x from 2^64 e^-x times it.
template <class V> V grown(V x, Pair<V> scaled) {
  using T = std::decay_t<decltype(x[0])>;
  using E = Exponential<T>;
  V shifted = fma(x, all(E::log2_e), all(E::to_exponent)), n = shifted - E::to_exponent;
  V power = V(Mask<T>(shifted) << (std::numeric_limits<T>::digits - 1));  // 2^(n - 64)
  V reduced = fma(-n, all(E::ln2), x), more = n * E::ln2_excess, r = reduced + more, r_rest = more - (r - reduced);
  V p = polynomial(r, E::series), step = r * power, head = fma(p, step, power);
  V rest = fma(fma(p, r_rest, all(E::rest)), power, fma(p, step, -(head - power)));
  return fma(head, scaled.head, fma(rest, scaled.head, scaled.rest * head));
}

// A function whose lanes() leaves what is too large, infinite or not a number.
template <class T> struct Modified : Unary<T> {
  static auto rare_lanes(Mask<T> too_large, Register<T> y) { return too_large | (abs(y) == T(INFINITY)); }
  static int rare_status(T x) { return std::isfinite(x) ? PUX_STATUS_OVERFLOW : PUX_STATUS_OK; }
};

// Largest error found: 0.82 ulp.
struct I0 : Modified<double> {
  static constexpr char name[] = "vdI0";

  L4 lanes(D4 x, D4& y) const {
    constexpr double to_2[] = {0x1.6502454112921p-47, 0x1.519f65c1be795p-39, 0x1.02ea7f633659p-31,
                               0x1.23455dc769179p-24, 0x1.c71c71fb137afp-18, 0x1.c71c71c6824ccp-12,
                               0x1.0000000000e2ap-6,  0x1.fffffffffffc1p-3,  1.0};
    auto too_large = beyond(x, 714.0);
    x = only(~too_large, x);
    D4 a = abs(x);
    auto above_2 = a > 2, above_12 = a > 12;
    if (bits(~above_2)) y = polynomial(a * a, to_2);
    if (bits(above_2 & ~above_12)) {
      auto [head, rest] = series(squared(only(above_2, min(a, all(12.0)))), i0_series);
      y = above_2 ? head + rest : y;
    }
    if (bits(above_12)) {
      D4 large = max(a, all(12.0));
      y = above_12 ? grown(large, curve(bessel_i0, eighth(large) - 36, large)) : y;
    }
    return rare_lanes(too_large, y);
  }
  int rare(double x, double& y) const { return y = std::abs(x) + INFINITY, rare_status(x); }
};

// Largest error found: 1.9 ulp up to 3, 0.6 ulp beyond.
struct I1 : Modified<double> {
  static constexpr char name[] = "vdI1";

  L4 lanes(D4 x, D4& y) const {
    constexpr double to_3[] = {0x1.d84d70562f7dep-60, 0x1.2aefd0b413632p-51,
                               0x1.523b6341517a3p-43, 0x1.27e4912cc9e6bp-35,
                               0x1.845c8d3823cd1p-28, 0x1.6c16c15d78f6p-21,
                               0x1.c71c71c769399p-15, 0x1.55555555548abp-9,
                               0x1.000000000001ap-4,  0.5};
    auto too_large = beyond(x, 714.0);
    x = only(~too_large, x);
    D4 a = abs(x);
    auto above_3 = a > 3;
    if (bits(~above_3)) y = x * polynomial(a * a, to_3);
    if (bits(above_3)) {
      D4 large = max(a, all(3.0));
      y = above_3 ? with_sign(grown(large, curve(bessel_i1, eighth(large) - 20, large)), x) : y;
    }
    return rare_lanes(too_large, y);
  }
  int rare(double x, double& y) const { return y = x + std::copysign(INFINITY, x), rare_status(x); }
};

// Largest error found: 0.74 ulp.
struct FloatI0 : Modified<float> {
  static constexpr char name[] = "vsI0";

  I8 lanes(F8 x, F8& y) const {
    auto too_large = beyond(x, 92.0f);
    x = only(~too_large, x);
    F8 a = abs(x);
    auto above_1 = a > 1.25f, above_14 = a > 14;
    Pair<F8> square = squared(min(a, all(14.0f)));
    if (bits(~above_1)) y = series<14>(square, i0f_series).head;
    if (bits(above_1 & ~above_14)) {
      auto [head, rest] = series<6>(select(above_1, square, Pair<F8>{}), i0f_series);
      y = above_1 ? rest + head : y;
    }
    if (bits(above_14)) {
      F8 large = max(a, all(14.0f));
      y = above_14 ? grown(large, series(Pair<F8>{large, F8{}}, a <= 36, i0f_from_14, i0f_from_36)) : y;
    }
    return rare_lanes(too_large, y);
  }
  int rare(float x, float& y) const { return y = std::abs(x) + INFINITY, rare_status(x); }
};

// Largest error found: 0.76 ulp.
struct FloatI1 : Modified<float> {
  static constexpr char name[] = "vsI1";

  I8 lanes(F8 x, F8& y) const {
    auto too_large = beyond(x, 92.0f);
    x = only(~too_large, x);
    F8 a = abs(x);
    auto above_8 = a > 8, above_16 = a > 16;
    Pair<F8> square = squared(min(a, all(16.0f)));
    if (bits(~above_8)) {
      auto [head, rest] = series<9>(square, i1f_series);
      y = fma(x, head, x * rest);
    }
    if (bits(above_8 & ~above_16)) {
      auto [head, rest] = series(select(above_8, square, Pair<F8>{}), i1f_series);
      y = above_8 ? fma(x, head, x * rest) : y;
    }
    if (bits(above_16)) {
      F8 large = max(a, all(16.0f));
      Pair<F8> scaled = series(Pair<F8>{large, F8{}}, a <= 40, i1f_from_16, i1f_from_40);
      y = above_16 ? with_sign(grown(large, scaled), x) : y;
    }
    return rare_lanes(too_large, y);
  }
  int rare(float x, float& y) const { return y = x + std::copysign(INFINITY, x), rare_status(x); }
};

}  // namespace

PUX_UNARY(sI0, EXHAynn, FloatI0)
PUX_RECORD(s, I0, EXHAynn, EXHAynn, EXHAynn, 1.0, 1.0, 1.0)
PUX_UNARY(sI1, EXHAynn, FloatI1)
PUX_RECORD(s, I1, EXHAynn, EXHAynn, EXHAynn, 1.0, 1.0, 1.0)
PUX_UNARY(dI0, EXHAynn, I0)
PUX_RECORD(d, I0, EXHAynn, EXHAynn, EXHAynn, 1.0, 1.0, 1.0)
PUX_UNARY(dI1, EXHAynn, I1)
PUX_RECORD(d, I1, EXHAynn, EXHAynn, EXHAynn, 1.0, 1.0, 1.0)
