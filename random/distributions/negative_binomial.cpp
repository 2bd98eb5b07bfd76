// The number of failures before success number a, for any positive a, where each trial has the chance p:
// f(k) = Gamma(k + a) / (Gamma(a) k!) p^a q^k. By inversion, or by rejection from a hat of five regions.
//
// With g(k) = f(k) / f(mode), the hat is a rectangle of height 1 between the law's points of inflection, xL and xR.
// From each of these a line falls to zero as steeply as g does there, and a parallelogram lies on it. Geometric tails
// start where the lines end. These lines and two more, from the mode's top to the points of inflection, lie under g:
// they are the squeeze.
#include <functional>
#include <numeric>
#include <optional>

#include "random/distributions/acceptance.h"

namespace {

struct NegativeBinomial {
  double a, p, q = 1 - p;

  double mean() const { return q * a / p; }
  double real_mode() const { return (a - 1) * q / p; }  // its whole part is the mode

  // q^x Gamma(a + x) / Gamma(1 + x)
  ExactLaw<2> exact(double mode) const { return {mode, q, {{a, 1, 1}, {1, 1, -1}}}; }
};

constexpr double least_rejection_mode = 100;
constexpr double least_double_mean = 0x1p30 / 100;  // from it on, the hat is kept in double precision
constexpr double least_inversion_p = 0x1p-20;       // below it, inversion would take too many steps beyond its table

// Does the method's own test, StirlingTerm, fail these parameters? It subtracts terms of the size a ln a and, in single
// precision, rounds q, whose error grows with the candidate. In double precision it judges all candidates beyond the
// range of the results as the largest result, which matters once the law comes near that.
template <class T> bool needs_exact_test(const NegativeBinomial& law) {
  if constexpr (std::is_same_v<T, float>) return law.a >= 0x1p13 || law.mean() >= 0x1p16;
  const double deviation = __kivdSqrt(law.mean() / law.p);
  return law.a >= 0x1p40 || law.mean() + 5 * deviation >= largest_result<float>;
}

// E(k): ln f(k), but for a constant, by Stirling's series. The signs of its corrections are the method's, and part of
// the sequence: they put it off by about 1 / (6 k).
struct StirlingTerm {
  double a_less_1, q;

  double operator()(double k) const {
    if (k == 0) return (*this)(1) - __kivdLn((a_less_1 + 1) * q);  // f(1) / f(0) = a q
    constexpr double c1 = 1. / 12, c3 = 1. / 360, c5 = 1. / 1260;
    const double s = 1 / k, t = 1 / (k + a_less_1);
    // (k + 1/2) ln(q (k + a - 1) / k) + (a - 1) ln(k + a - 1), and the corrections for k and for k + a - 1
    return (k + 0.5) * __kivdLn(std::fma(q * a_less_1, s, q)) + a_less_1 * __kivdLn(k + a_less_1) +
           s * (c1 - s * s * (c3 - s * s * c5)) - t * (c1 + t * t * (c3 + t * t * c5));
  }
};

// g(k), for the set-up of a hat whose mode, table and log_mode_term are there already.
template <class T> double ratio_to_mode(const NegativeBinomial& law, const NegbinomialHat<T>& hat, double k) {
  if (std::abs(k - hat.mode) <= hat.ratios.reach) return hat.ratios[int(k - hat.mode)];
  double ratio;
  if (needs_exact_test<T>(law)) {
    law.exact(hat.mode).ln_ratios(1, &k, &ratio);
  } else {
    const StirlingTerm log_term{law.a - 1, law.q};
    ratio = log_term(k) - hat.log_mode_term;
  }
  pux::Exp<pux::HA>(1, &ratio, &ratio);
  return ratio;
}

double power(double base, double exponent) {
  pux::Pow<pux::HA>(1, &base, &exponent, &exponent);
  return exponent;
}

// What lies on one side of the rectangle.
struct Side {
  double g;       // at the point of inflection, where the line starts
  double c;       // from there to where the line reaches zero; negative on the left
  double foot;    // that place
  double gap;     // between the line and the parallelogram's top
  double h;       // the tail's height at the foot
  double ln_rho;  // the logarithm of the tail's growth from k to k + 1

  double parallelogram_area() const { return (0.5 * g + gap) * std::abs(c); }
  double tail_area() const { return h / std::abs(ln_rho); }
};

template <class T> Side right_side(const NegativeBinomial& law, const NegbinomialHat<T>& hat, double xr) {
  const double a = law.a, q = law.q;
  // c = 1 / (1 - f(xr + 1) / f(xr))
  const double c = (xr + 1) / ((xr + 1) - (xr + a) * q), foot = xr + c;
  const double t = std::trunc(foot), g_t = ratio_to_mode(law, hat, t);
  const double rho = (a + t) * q / (t + 1);  // f(t + 1) / f(t)
  return {.g = ratio_to_mode(law, hat, xr),
          .c = c,
          .foot = foot,
          .gap = g_t * t / ((a - 1 + t) * q),  // g(t - 1)
          .h = g_t * power(rho, (foot - 1) - t),
          .ln_rho = __kivdLn(rho)};
}

// Empty if the line doesn't reach zero at 1 or above, as for every a <= 2: then there is no such hat.
template <class T> std::optional<Side> left_side(const NegativeBinomial& law, const NegbinomialHat<T>& hat, double xl) {
  const double a = law.a, q = law.q;
  // c = 1 / (f(xl - 1) / f(xl) - 1)
  const double c = (xl + a - 1) * q / (xl - (xl + a - 1) * q), foot = xl + 1 + c;
  if (!(xl >= 1 && foot >= 1)) return {};
  const double t = std::trunc(foot), g_t = ratio_to_mode(law, hat, t);
  const double rho = (a - 1 + t) * q / t;  // f(t) / f(t - 1)
  return Side{.g = ratio_to_mode(law, hat, xl),
              .c = c,
              .foot = foot,
              .gap = g_t * (a + t) * q / (t + 1),  // g(t + 1)
              .h = g_t * power(rho, foot - t),
              .ln_rho = __kivdLn(rho)};
}

// For the first uniform numbers from `start` to `end`.
template <class T> typename NegbinomialHat<T>::Parallelogram parallelogram(const Side& side, T start, T end) {
  const double b = side.gap / side.g, scale = (2 * b + 1) / (end - start), slope = side.g / -side.c;
  return {.scale = T(scale),
          .shift = T(b * b - scale * start),
          .origin = T(side.foot + side.c * b),
          .c = T(side.c),
          .g = T(side.g),
          .squeeze = {T(slope), T(slope * -side.foot)}};
}
template <class T> typename NegbinomialHat<T>::Tail tail(const Side& side, T start, T end) {
  return {.rate = T(1 / side.ln_rho), .start = T(side.foot), .height = T(side.h / (end - start))};
}

enum Region { Centre, RightParallelogram, LeftParallelogram, RightTail, LeftTail, regions };

// All zero where the law has no such hat.
template <class T> NegbinomialHat<T> make_hat(const NegativeBinomial& law) {
  NegbinomialHat<T> hat{};
  const double a = law.a, q = law.q;
  const double real_mode = T(T(q) * T(a - 1) / law.p), m = std::trunc(real_mode);
  if (m <= hat.ratios.reach) return {};
  hat.mode = T(m);
  hat.log_mode_term = T(StirlingTerm{a - 1, q}(m));

  // f(k) / f(k - 1) = (k + a - 1) q / k
  double below = 1, above = 1;
  for (int j = 0; j < hat.ratios.reach; ++j) {
    const double left = m - j, right = m + 1 + j;
    below = below * left / ((left + a - 1) * q);
    above = (a - 1 + right) * q * above / right;
    hat.ratios[-(j + 1)] = T(below);
    hat.ratios[j + 1] = T(above);
  }

  // The points of inflection: real_mode - 1/2 -+ sqrt(real_mode / p + 1/4)
  const double spread = __kivdSqrt(real_mode / law.p + 0.25);
  const double xl = std::trunc((real_mode - 0.5) - spread), xr = std::ceil(spread + (real_mode - 0.5));
  const std::optional<Side> left = left_side(law, hat, xl);
  if (!left) return {};
  const Side right = right_side(law, hat, xr);

  const double width = xr - (xl + 1);
  const T areas[regions] = {T(width), T(right.parallelogram_area()), T(left->parallelogram_area()),
                            T(right.tail_area()), T(left->tail_area())};
  double sums[regions];
  std::inclusive_scan(areas, areas + regions, sums, std::plus(), 0.);
  T* const cum = hat.region_cum;
  for (int i = 0; i < regions; ++i) cum[i] = T(T(sums[i]) * (1 / sums[regions - 1]));

  hat.centre_width = T(width / cum[Centre]);
  hat.centre_start = T(xl + 1);
  // The lines through (m, 1) and (xr, g(xr)), and through (m + 1, 1) and (xl + 1, g(xl)).
  const double slope_right = (1 - right.g) / (m - xr), slope_left = (1 - left->g) / (m - xl);
  hat.squeeze_right = {T(slope_right), T(1 - slope_right * m)};
  hat.squeeze_left = {T(slope_left), T(1 - slope_left * (m + 1))};
  hat.par_right = parallelogram(right, cum[Centre], cum[RightParallelogram]);
  hat.par_left = parallelogram(*left, cum[RightParallelogram], cum[LeftParallelogram]);
  hat.tail_right = tail(right, cum[LeftParallelogram], cum[RightTail]);
  hat.tail_left = tail(*left, cum[RightTail], cum[LeftTail]);
  return hat;
}

// slope x + offset as a float: fused in single precision, and not in double.
float affine(float slope, float x, float offset) { return std::fma(slope, x, offset); }
float affine(double slope, float x, double offset) { return float(slope * x + offset); }

// Each turns the pairs of a region into points. The first two also write the squeeze's height at each.
template <class T> void place_centre(Candidates list, const NegbinomialHat<T>& hat, float* squeeze) {
  const T width = hat.centre_width, start = hat.centre_start, middle = hat.mode + T(0.5);
  const auto left = hat.squeeze_left, right = hat.squeeze_right;
  for (int i = 0; i < list.count; ++i) {
    const float x = affine(width, list.u[i], start);
    list.x[i] = x;
    squeeze[i] = x > middle ? affine(right.slope, x, right.offset) : affine(left.slope, x, left.offset);
  }
}
template <class T>
void place_parallelogram(Candidates list, const typename NegbinomialHat<T>::Parallelogram shape, float* squeeze) {
  if (list.count == 0) return;
  for (int i = 0; i < list.count; ++i) list.u[i] = affine(shape.scale, list.u[i], shape.shift);
  pux::Sqrt(list.count, list.u, list.u);
  for (int i = 0; i < list.count; ++i) {
    const float w = list.u[i], x = affine(-shape.c, w, shape.origin);
    list.x[i] = x;
    list.v[i] = float(T(list.v[i]) * w * shape.g);
    squeeze[i] = affine(shape.squeeze.slope, x, shape.squeeze.offset);
  }
}
template <class T> void place_tail(Candidates list, const typename NegbinomialHat<T>::Tail shape, T first_u) {
  take_ln_v(list);
  for (int i = 0; i < list.count; ++i) {
    list.x[i] = affine(shape.rate, list.x[i], shape.start);
    list.v[i] = float((list.u[i] - first_u) * list.v[i] * shape.height);
  }
}

// test(undecided) judges the candidates above the squeeze and beyond the table.
template <class T, class Test>
int draw_from_hat(StreamState* stream, int n, i32* r, const NegbinomialHat<T>& hat, const Test& test) {
  const T* const cum = hat.region_cum;
  return draw_by_rejection<max_candidates>(stream, n, r, [&](int pairs, const float* numbers, i32* accepted) {
    Regions<regions> batch(pairs, numbers, 1, {cum[0], cum[1], cum[2], cum[3]});
    const Candidates all = batch.all();
    float squeeze[max_candidates];
    auto squeeze_of = [&](Region region) { return squeeze + batch.from(0, region).count; };
    place_centre(batch[Centre], hat, squeeze_of(Centre));
    place_parallelogram<T>(batch[RightParallelogram], hat.par_right, squeeze_of(RightParallelogram));
    place_parallelogram<T>(batch[LeftParallelogram], hat.par_left, squeeze_of(LeftParallelogram));
    place_tail<T>(batch[RightTail], hat.tail_right, cum[LeftParallelogram]);
    place_tail<T>(batch[LeftTail], hat.tail_left, cum[RightTail]);
    std::fill(squeeze_of(RightTail), squeeze + pairs, -INFINITY);  // the tails have none
    truncate(all);

    Undecided undecided(all, [&](int i) { return all.v[i] > squeeze[i]; });
    undecided.test_by_table(hat.ratios, hat.mode);
    test(undecided);
    return batch.gather(accepted);
  });
}

// The law is that of Poisson numbers whose means follow a gamma law. They are drawn one by one, so that the sequence
// doesn't depend on how it is cut into calls.
int by_gamma_mixture(StreamState* stream, int n, i32* r, const NegativeBinomial& law) {
  int status = KIV_OK;
  for (int i = 0; i < n && status >= 0; ++i) {
    double mean;
    status = _kivdRngGamma(KIV_METHOD_DEFAULT, stream, 1, &mean, law.a, 0, law.q / law.p);
    if (status >= 0) status = _kiviRngPoissonV(KIV_METHOD_DEFAULT, stream, 1, r + i, &mean);
  }
  return status;
}

template <class T>
int by_rejection(StreamState* stream, int n, i32* r, const NegativeBinomial& law, NegbinomialHat<T>& hat,
                 bool is_set_up) {
  OwnCallback callback(finite_ln_zero<float>);
  if (!is_set_up) hat = make_hat<T>(law);
  if (hat.mode == 0) return by_gamma_mixture(stream, n, r, law);
  if (needs_exact_test<T>(law)) {
    const ExactLaw<2> exact = law.exact(hat.mode);
    return draw_from_hat(stream, n, r, hat, [&](Undecided& undecided) { undecided.test_by_law(exact); });
  }
  const StirlingTerm term = {T(law.a - 1), T(law.q)};
  return draw_from_hat(stream, n, r, hat, [&](Undecided& undecided) {
    undecided.test_each([&](float k, float v) {
      return !(__kivsLn(v) > term(std::min(k, largest_result<float>)) - hat.log_mode_term);
    });
  });
}

int by_inversion(StreamState* stream, int n, i32* r, const NegativeBinomial& law, NegbinomialSetup& setup,
                 bool is_set_up) {
  constexpr int entries_from_mode = 64;
  const int mode = int(std::max(law.real_mode(), 0.)), size = mode + entries_from_mode;
  auto next = [law](double f, int k) { return (law.a + (k - 1)) * law.q * f / k; };
  if (!is_set_up) {
    double f0;
    pux::Powx<pux::HA>(1, &law.p, law.a, &f0);
    accumulate(f0, size, setup.cdf, next);
  }
  // Below the mode, a number equal to an entry belongs to it: there the limits are the next doubles.
  double limits[std::extent_v<decltype(setup.cdf)>];
  std::copy_n(setup.cdf, size, limits);
  for (int k = 0; k < mode; ++k) limits[k] = std::bit_cast<double>(std::bit_cast<u64>(limits[k]) + 1);
  return invert<inversion_batch>(stream, n, r, limits, size, next);
}

}  // namespace

int _kiviRngNegbinomial(int, StreamState* stream, int n, i32* r, double a, double p) {
  if (!(a > 0 && p > 0 && p <= 1)) return KIV_ERR_BAD_ARGUMENT;
  auto* setup = kept_record<NegbinomialSetup>(stream, CHUNK_NEGBINOMIAL);
  if (!setup) return KIV_ERR_NO_MEMORY;
  MaskedExceptions masked;
  const NegativeBinomial law = {a, p};
  if (!(law.real_mode() < 0x1p31)) return KIV_ERR_BAD_ARGUMENT;  // hardly a result would fit
  const bool is_set_up = setup->key_a == a && setup->key_p == p;
  setup->key_a = a;
  setup->key_p = p;
  if (law.mean() >= least_double_mean) return by_rejection(stream, n, r, law, setup->double_hat, is_set_up);
  if (law.real_mode() >= least_rejection_mode) return by_rejection(stream, n, r, law, setup->single_hat, is_set_up);
  if (p < least_inversion_p) return by_gamma_mixture(stream, n, r, law);
  return by_inversion(stream, n, r, law, *setup, is_set_up);
}
