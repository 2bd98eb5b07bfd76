// Vectors of k counts: how many of so many trials gave each outcome, which have the chances p.
#include "random/distributions/whole_numbers.h"

namespace {

bool are_chances(int k, const double* p) {
  double sum = 0;
  for (int i = 0; i < k; ++i) {
    if (!(p[i] >= 0)) return false;
    sum += p[i];
  }
  return k > 0 && 0.999 <= sum && sum <= 1.001;
}

// Draws the outcomes of single trials. One has the first outcome up to which the chances, summed up, reach its uniform
// number. What lies outside goes to the first or the last outcome with any chance.
class Trials {
  const double* cdf_;
  Guide guide_;
  i64 last_;

 public:
  Trials(const double* cdf, int k) : cdf_(cdf), guide_(cdf, k), last_(std::bit_cast<i64>(cdf[k - 1])) {}

  int add(StreamState* stream, int trials, i32* counts) const {
    return draw_uniform<double, 1024>(stream, trials, [this, counts](int count, const double* u) {
      for (int i = 0; i < count; ++i) {
        const i64 bits = std::min(std::max<i64>(std::bit_cast<i64>(u[i]), 1), last_);
        ++counts[guide_.find(std::bit_cast<double>(bits - 1))];  // the table's entry may be equal to the number
      }
    });
  }
};

// Independent Poisson counts, anew if they are too many, and single trials for what is missing.
int from_poisson(StreamState* stream, i32 trials, i32* counts, int k, const double* means, const Trials& single) {
  constexpr int patience = 1 << 20;  // at worst they succeed once in 32,000 times
  for (int i = 0; i < patience; ++i) {
    const int status = _kiviRngPoissonV(0, stream, k, counts, means);
    if (status < 0) return status;
    i64 missing = trials;
    for (int j = 0; j < k; ++j) missing -= counts[j];
    if (missing >= 0) return single.add(stream, int(missing), counts);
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
  constexpr double most_deviations = 4;  // by which the total's mean may exceed the trials
  const double root = square_root(trials);
  const double lambda = root >= k ? trials - k : trials - (root + square_root(k - root));
  return lambda * sum > trials + most_deviations * root ? lambda / sum : lambda;
}

}  // namespace

int _kiviRngMultinomial(int, StreamState* stream, int n, i32* r, i32 ntrial, i32 k, const double* p) {
  const i64 size = i64(std::max(n, 0)) * k;
  if (ntrial == 0) {
    std::fill_n(r, size, 0);
    return KIV_OK;
  }
  if (!are_chances(k, p)) return KIV_ERR_MULTINOMIAL_P;
  if (ntrial < 0) return KIV_ERR_BAD_ARGUMENT;
  if (k == 1) {
    std::fill_n(r, size, ntrial);
    return KIV_OK;
  }
  auto* means = static_cast<double*>(qor_serv_allocate(2 * sizeof(double) * k, 128));
  if (!means) return KIV_ERR_NO_MEMORY;
  double* cdf = means + k;
  double sum = 0;
  for (int i = 0; i < k; ++i) cdf[i] = sum += p[i];
  const double lambda = poisson_factor(ntrial, k, sum);
  for (int i = 0; i < k; ++i) means[i] = lambda * p[i];
  const Trials single(cdf, k);
  const bool few_trials = ntrial < 17 && k >= 16 * ntrial;
  int status = KIV_OK;
  for (i32* row = r; row < r + size && status >= 0; row += k) {
    if (few_trials)
      status = single.add(stream, ntrial, std::fill_n(row, k, 0) - k);
    else
      status = from_poisson(stream, ntrial, row, k, means, single);
  }
  qor_serv_deallocate(means);
  return status;
}
