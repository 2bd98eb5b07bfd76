// Poisson numbers, all of one mean.
#include "random/distributions/poisson.h"

#include <cstddef>

#include "random/distributions/regions.h"

namespace {

// Kachitvichyanukul and Schmeiser's PTPE, for means from 27 on: rejection with a hat over the mode.
struct Ptpe {
  float mean = 0;
  float mode, inverse_mode, inverse_cube, ln_ratio;  // the last of the mode to the mean
  float p1, p2, p3, p4;                              // the areas of the hat's regions, summed up
  float c, inverse_c, inverse_p1;
  float middle, left, right;      // of the triangle
  float left_slope, right_slope;  // of the tails' logarithms
  float inverse_left_slope, inverse_right_slope;
  float ln_mode;  // the part of ln f(x) / f(mode) that the mode gives
  Neighbours<float, 32> next_to_mode;

  Ptpe() = default;
  explicit Ptpe(double lambda) : mean(float(lambda)), mode(float(i32(lambda))) {
    inverse_mode = 1 / mode;
    inverse_cube = inverse_mode * inverse_mode * inverse_mode;
    ln_ratio = float(__kivdLn(mode * (1 / lambda)));
    p1 = std::trunc(float(2.195f * __kivdSqrt(mode) - 2.2f)) + 0.5f;
    middle = mode + 0.5f;
    left = middle - p1;
    right = middle + p1;
    const float to_left = float((lambda - left) * (1 / lambda)), to_right = float((right - lambda) / right);
    left_slope = to_left * (1 + 0.5f * to_left);
    right_slope = float(to_right * (1 + 0.5 * to_right));
    inverse_left_slope = 1 / left_slope;
    inverse_right_slope = 1 / right_slope;
    c = float(0.133f + 8.56f / (lambda + 6.83f));
    inverse_c = 1 / c;
    inverse_p1 = 1 / p1;
    p2 = p1 * (1 + 2 * c);
    p3 = float(p2 + (0.109f + 8.25f / (lambda + 10.86f)) / left_slope);
    p4 = p3 + c / right_slope;
    ln_mode = (mode + 0.5f) * ln_ratio - mode + inverse_mode * (1 / 12.f) - inverse_cube * (1 / 360.f);
    next_to_mode.set(*this);
  }

  double up(double f, int j) const { return f * mean / (mode + float(j)); }
  double down(double f, int j) const { return f * (mode - float(j - 1)) / mean; }
};

int from_hat(StreamState* stream, int n, i32* r, const Ptpe& hat, double mean) {
  const Peak peak(hat.next_to_mode, hat.mode, Law<1>{__kivdLn(mean), {{0, 1, -1}}});
  return accept_some<most_candidates>(stream, n, r, [&](int pairs, const float* numbers, i32* accepted) {
    Regions<4> regions(pairs, numbers, hat.p4, {hat.p1, hat.p2, hat.p3});
    place_candidates(hat, regions);
    truncate(regions.from(0));
    peak.test(regions.from(1));
    return regions.gather(accepted);
  });
}

// What a stream keeps: the hat for the last large mean, and the distribution function for the last small one.
struct Record {
  Ptpe ptpe;
  double mean = 0;
  double cdf[44];
};
static_assert(sizeof(Record) == 696 && offsetof(Record, mean) == 336);

int poisson_exact(StreamState* stream, int n, i32* r, double mean) {
  OwnCallback callback(finite_ln_zero<float>);
  Record* record = kept_record<Record>(stream, CHUNK_POISSON);
  if (!record) return KIV_ERR_NO_MEMORY;
  if (mean >= 27) {
    if (record->ptpe.mean != mean) record->ptpe = Ptpe(mean);
    return from_hat(stream, n, r, record->ptpe, mean);
  }
  const int size = int(mean) + 16;
  auto next = [mean](double f, int k) { return f * mean / k; };
  if (record->mean != mean || mean == 0) {  // a new record has a zero there
    record->mean = mean;
    double f = -mean;
    pux::Exp<pux::HA>(1, &f, &f);
    accumulate(f, size, record->cdf, next);
  }
  return invert<2048>(stream, n, r, record->cdf, size, next);
}

}  // namespace

int _kiviRngPoisson(int method, StreamState* stream, int n, i32* r, double lambda) {
  static constexpr decltype(&poisson_exact) methods[] = {poisson_exact, poisson_normal};
  if (!(0 <= lambda && lambda < 0x1p31)) return KIV_ERR_BAD_ARGUMENT;
  MaskedExceptions masked;
  return dispatch(methods, method, stream, n, r, lambda);
}
