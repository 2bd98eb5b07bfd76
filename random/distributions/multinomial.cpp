// Vectors of k counts: how many of so many trials gave each outcome, which have the chances p.
#include <numeric>

#include "random/distributions/whole_numbers.h"
#include "support/resources.h"

namespace {

bool are_chances(int k, const double* p, double sum) {
  constexpr double least_sum = 0.999, largest_sum = 1.001;  // chances that were rounded to a few digits pass
  return least_sum <= sum && sum <= largest_sum && std::all_of(p, p + k, [](double chance) { return chance >= 0; });
}

// The outcome of a single trial: the first one up to which the chances, summed up, reach its uniform number. What lies
// outside goes to the first or the last outcome with any chance.
class Outcomes {
  GuideTable guide_;
  i64 sum_bits_;  // positive doubles are ordered as their bits are

 public:
  Outcomes(const double* cdf, int k, double trials)
      : guide_(cdf, k, trials), sum_bits_(std::bit_cast<i64>(cdf[k - 1])) {}

  // An entry reaches u if it is above the double before u.
  int of(double u) const {
    const i64 bits = std::min(std::max<i64>(std::bit_cast<i64>(u), 1), sum_bits_);
    return guide_.find(std::bit_cast<double>(bits - 1));
  }
};

// Adds single trials to the counts.
int viRngMultinomialNaiveAdd(StreamState* stream, i32* counts, int trials, const Outcomes& outcomes) {
  return draw_uniform<double>(stream, trials, [&outcomes, counts](int count, const double* u) {
    for (int i = 0; i < count; ++i) ++counts[outcomes.of(u[i])];
  });
}

// Brown and Bromberg's two stages: independent Poisson counts, anew if they are too many, and single trials for what is
// missing.
int from_poisson(StreamState* stream, i32 trials, i32* counts, int k, const double* means, const Outcomes& outcomes) {
  constexpr int max_draws = 1 << 20;  // at worst they succeed once in 32,000 times
  for (int i = 0; i < max_draws; ++i) {
    const int status = _kiviRngPoissonV(KIV_METHOD_DEFAULT, stream, k, counts, means);
    if (status < 0) return status;
    i64 missing = trials;
    for (int j = 0; j < k; ++j) missing -= counts[j];
    if (missing >= 0) return viRngMultinomialNaiveAdd(stream, counts, int(missing), outcomes);
  }
  return KIV_ERR_BAD_ARGUMENT;
}

double square_root(double x) {
  pux::Sqrt(1, &x, &x);
  return x;
}

// The counts' means are this factor times the chances. It keeps their total mostly below the number of trials, if the
// chances' sum is 1. A larger sum makes redraws frequent: where they would hardly end, it is divided out.
double poisson_factor(i32 trials, i32 k, double sum) {
  constexpr double max_deviations = 4;  // by which the total's mean may exceed the trials
  const double root = square_root(trials);
  const double lambda = root >= k ? trials - k : trials - (root + square_root(k - root));
  return lambda * sum > trials + max_deviations * root ? lambda / sum : lambda;
}

}  // namespace

int _kiviRngMultinomial(int, StreamState* stream, int n, i32* r, i32 ntrial, i32 k, const double* p) {
  const i64 size = i64(std::max(n, 0)) * k;
  if (ntrial == 0) {
    std::fill_n(r, size, 0);
    return KIV_OK;
  }
  if (k <= 0) return KIV_ERR_MULTINOMIAL_P;
  Buffer<double, 64> buffer(2 * i64(k));
  if (!buffer.data()) return KIV_ERR_NO_MEMORY;
  double *const means = buffer.data(), *const cdf = means + k;
  std::partial_sum(p, p + k, cdf);
  if (!are_chances(k, p, cdf[k - 1])) return KIV_ERR_MULTINOMIAL_P;
  if (ntrial < 0) return KIV_ERR_BAD_ARGUMENT;
  if (k == 1) {
    std::fill_n(r, size, ntrial);
    return KIV_OK;
  }

  // Where the outcomes far outnumber a few trials, a Poisson count for each would be wasted.
  constexpr int few_trials = 16, outcomes_per_trial = 16;
  const bool all_single = ntrial <= few_trials && k >= outcomes_per_trial * ntrial;
  const double lambda = all_single ? 0 : poisson_factor(ntrial, k, cdf[k - 1]);
  for (int i = 0; i < k; ++i) means[i] = lambda * p[i];
  // A vector takes about as many single trials as lambda leaves, but no fewer than the root of ntrial: by about that
  // the Poisson counts' total is off.
  const double single_trials = std::clamp<double>(ntrial - lambda, std::sqrt(ntrial), ntrial);
  const Outcomes outcomes(cdf, k, n * single_trials);
  int status = KIV_OK;
  for (i32* row = r; row < r + size && status >= 0; row += k) {
    if (lambda > 0) {
      status = from_poisson(stream, ntrial, row, k, means, outcomes);
      continue;
    }
    // Without a positive mean, all Poisson counts are 0. Their uniform numbers still belong to the sequence.
    if (!all_single) status = uniform(stream, k, reinterpret_cast<float*>(row));
    std::fill_n(row, k, 0);
    if (status >= 0) status = viRngMultinomialNaiveAdd(stream, row, ntrial, outcomes);
  }
  return status;
}
