// Poisson numbers, all of one mean: by inversion, or by Kachitvichyanukul and Schmeiser's rejection method PTPE.
#include "random/distributions/poisson.h"

#include "random/distributions/acceptance.h"

namespace {

constexpr double least_ptpe_mean = 27;       // below it, the hat doesn't cover the law
constexpr float largest_product_mean = 100;  // up to it, hardly a candidate lies beyond the table of ratios
// Above it, the terms of PTPE's bound are too large for single precision: each is about as large as the mean.
constexpr double largest_stirling_mean = 0x1p16;

constexpr float stirling_1 = 1 / 12.f, stirling_3 = 1 / 360.f;  // ln k! = ... + 1 / (12 k) - 1 / (360 k^3)

// f(k) / f(k - 1) = lambda / k
void set_up(RatioTable<float, 32>& ratios, double mode, double mean) {
  double below = 1, above = 1;
  for (int j = 0; j < ratios.reach; ++j) {
    below = below * (mode - j) / mean;
    above = above * mean / (mode + j + 1);
    ratios[-(j + 1)] = float(below);
    ratios[j + 1] = float(above);
  }
}

// The numerical constants are the method's published ones.
void set_up(PtpeHat& hat, double lambda) {
  const float mean = float(lambda), mode = float(i32(lambda));
  // The table takes most of the time, and depends on these two alone.
  if (hat.key != mean || hat.mode != mode) set_up(hat.ratios, mode, mean);
  hat.key = mean;
  hat.mode = mode;

  hat.p1 = std::trunc(float(2.195f * __kivdSqrt(mode) - 2.2f)) + 0.5f;
  hat.inverse_p1 = 1 / hat.p1;
  hat.xm = mode + 0.5f;
  hat.xl = hat.xm - hat.p1;
  hat.xr = hat.xm + hat.p1;

  hat.c = float(0.133f + 8.56f / (lambda + 6.83f));
  hat.inverse_c = 1 / hat.c;
  hat.p2 = hat.p1 * (1 + 2 * hat.c);

  // A tail's rate is a (1 + a / 2), where 1 - a is the ratio of neighbouring probabilities at its start.
  const float al = float((lambda - hat.xl) * (1 / lambda)), ar = float((hat.xr - lambda) / hat.xr);
  hat.lambda_l = al * (1 + 0.5f * al);
  hat.lambda_r = float(ar * (1 + 0.5 * ar));
  hat.inverse_lambda_l = 1 / hat.lambda_l;
  hat.inverse_lambda_r = 1 / hat.lambda_r;
  const double left_height = 0.109f + 8.25f / (lambda + 10.86f);
  hat.p3 = float(hat.p2 + left_height / hat.lambda_l);
  hat.p4 = hat.p3 + hat.c / hat.lambda_r;

  // g0 = (M + 1/2) ln(M / lambda) - M + 1 / (12 M) - 1 / (360 M^3)
  hat.inverse_mode = 1 / mode;
  hat.inverse_mode_cubed = hat.inverse_mode * hat.inverse_mode * hat.inverse_mode;
  hat.ln_mode_by_mean = float(__kivdLn(mode * (1 / lambda)));
  hat.g0 = hat.xm * hat.ln_mode_by_mean - mode + hat.inverse_mode * stirling_1 - hat.inverse_mode_cubed * stirling_3;
}

// Beyond the table, its products are carried on to y. They only fall, so that they can end once they are below v.
bool is_below_product(const PtpeHat& hat, float y, float v) {
  constexpr int reach = decltype(hat.ratios)::reach;
  float ratio = hat.ratios[y > hat.mode ? reach : -reach];
  const float inverse_mean = 1 / hat.key;
  for (float i = hat.mode + reach; i < y && v <= ratio; ++i) ratio = ratio * hat.key / (i + 1);
  for (float i = hat.mode - reach; i > y && v <= ratio; --i) ratio = ratio * inverse_mean * i;
  return v <= ratio;
}

// By Stirling's series, ln(f(y) / f(mode)) = y + g0 + (y + 1/2) ln(lambda / y) - 1 / (12 y) + 1 / (360 y^3). A
// candidate 0 is judged as if it were 1: for these means, either has a chance below 10^-41.
void test_by_stirling(const PtpeHat& hat, Candidates list) {
  if (list.count <= 0) return;
  float y[max_candidates], inverse[max_candidates], ln_quotient[max_candidates];
  const float mean = hat.key, g0 = hat.g0;
  for (int i = 0; i < list.count; ++i) y[i] = std::max(list.x[i], 1.f);
  pux::Ln(list.count, list.v, list.v);
  pux::Inv(list.count, y, inverse);
  for (int i = 0; i < list.count; ++i) ln_quotient[i] = mean * inverse[i];
  pux::Ln(list.count, ln_quotient, ln_quotient);
  for (int i = 0; i < list.count; ++i) {
    const float t = inverse[i];
    const float ln_ratio = y[i] + g0 + (y[i] + 0.5f) * ln_quotient[i] - t * stirling_1 + t * t * t * stirling_3;
    list.alive[i] &= !(list.v[i] > ln_ratio);
  }
}

// test(list) judges the candidates outside the triangle.
template <class Test> int draw_ptpe(StreamState* stream, int n, i32* r, const PtpeHat& hat, const Test& test) {
  using namespace triangle_hat;
  return draw_by_rejection<max_candidates>(stream, n, r, [&](int pairs, const float* numbers, i32* accepted) {
    Regions<regions> batch(pairs, numbers, hat.p4, {hat.p1, hat.p2, hat.p3});
    const Candidates triangle = batch[Triangle];
    const float xm = hat.xm, p1 = hat.p1;
    for (int i = 0; i < triangle.count; ++i) triangle.x[i] = (xm + triangle.u[i]) - p1 * triangle.v[i];
    place_sides(hat, batch);
    truncate(batch.all());
    test(batch.from(Parallelograms));
    return batch.gather(accepted);
  });
}

int by_rejection(StreamState* stream, int n, i32* r, double lambda, PtpeHat& hat) {
  if (hat.key != lambda) set_up(hat, lambda);
  if (hat.key <= largest_product_mean) {
    return draw_ptpe(stream, n, r, hat, [&](Candidates list) {
      Undecided undecided(list);
      undecided.test_by_table(hat.ratios, hat.mode);
      undecided.test_each([&](float y, float v) { return is_below_product(hat, y, v); });
    });
  }
  if (lambda <= largest_stirling_mean)
    return draw_ptpe(stream, n, r, hat, [&](Candidates list) { test_by_stirling(hat, list); });

  const ExactLaw<1> law(hat.mode, lambda, {{1, 1, -1}});  // lambda^x / Gamma(1 + x)
  return draw_ptpe(stream, n, r, hat, [&](Candidates list) { Undecided(list).test_by_law(law); });
}

int by_inversion(StreamState* stream, int n, i32* r, double lambda, PoissonSetup& setup) {
  constexpr int entries_from_mode = 16;
  const int size = int(lambda) + entries_from_mode;
  auto next = [lambda](double f, int k) { return f * lambda / k; };
  if (setup.cdf_key != lambda || lambda == 0) {  // a new set-up has the key 0
    setup.cdf_key = lambda;
    double f0 = -lambda;
    pux::Exp<pux::HA>(1, &f0, &f0);
    accumulate(f0, size, setup.cdf, next);
  }
  return invert<inversion_batch>(stream, n, r, setup.cdf, size, next);
}

int _viRngPoissonPtpe(StreamState* stream, int n, i32* r, double lambda) {
  OwnCallback callback(finite_ln_zero<float>);
  auto* setup = kept_record<PoissonSetup>(stream, CHUNK_POISSON);
  if (!setup) return KIV_ERR_NO_MEMORY;
  if (lambda >= least_ptpe_mean) return by_rejection(stream, n, r, lambda, setup->hat);
  return by_inversion(stream, n, r, lambda, *setup);
}

}  // namespace

int _kiviRngPoisson(int method, StreamState* stream, int n, i32* r, double lambda) {
  static constexpr decltype(&_viRngPoissonPtpe) Dispatch[] = {_viRngPoissonPtpe, _viRngPoissonPoisNorm};
  if (!(0 <= lambda && lambda < 0x1p31)) return KIV_ERR_BAD_ARGUMENT;
  MaskedExceptions masked;
  return dispatch(Dispatch, method, stream, n, r, lambda);
}
