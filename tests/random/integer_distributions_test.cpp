// Distributions of whole numbers: their laws in every regime, and what a stream keeps for them.
#include <algorithm>
#include <cmath>
#include <cstring>
#include <functional>
#include <map>
#include <random>

#include "core_controls.h"
#include "kiv_distributions.h"
#include "pux_service.h"
#include "random/stream.h"

namespace {
using Draw = std::function<int(StreamState*, int, i32*)>;
using Probability = std::function<double(double k)>;

struct Case {
  std::string name;
  Draw draw;
  Probability f;
};

double ln_choose(double n, double k) { return std::lgamma(n + 1) - std::lgamma(k + 1) - std::lgamma(n - k + 1); }

Case uniform(i32 a, i32 b) {
  return {"uniform", [=](auto* s, int n, i32* r) { return _kiviRngUniform(0, s, n, r, a, b); },
          [=](double k) { return a <= k && k < b ? 1 / (double(b) - a) : 0; }};
}
Case bernoulli(double p) {
  return {"Bernoulli " + std::to_string(p), [=](auto* s, int n, i32* r) { return _kiviRngBernoulli(0, s, n, r, p); },
          [=](double k) { return k == 0   ? 1 - p
                                 : k == 1 ? p
                                          : 0; }};
}
Case geometric(double p) {
  return {"geometric " + std::to_string(p), [=](auto* s, int n, i32* r) { return _kiviRngGeometric(0, s, n, r, p); },
          [=](double k) { return k < 0 ? 0 : p * std::pow(1 - p, k); }};
}
Case binomial(i32 trials, double p) {
  return {"binomial " + std::to_string(trials) + " " + std::to_string(p),
          [=](auto* s, int n, i32* r) { return _kiviRngBinomial(0, s, n, r, trials, p); },
          [=](double k) {
            return k < 0 || k > trials
                       ? 0
                       : std::exp(ln_choose(trials, k) + k * std::log(p) + (trials - k) * std::log1p(-p));
          }};
}
Case hypergeometric(i32 l, i32 s, i32 m) {
  return {"hypergeometric " + std::to_string(l) + " " + std::to_string(s) + " " + std::to_string(m),
          [=](auto* stream, int n, i32* r) { return _kiviRngHypergeometric(0, stream, n, r, l, s, m); },
          [=](double k) {
            return k < std::max(0., double(s) + m - l) || k > std::min(s, m)
                       ? 0
                       : std::exp(ln_choose(m, k) + ln_choose(double(l) - m, s - k) - ln_choose(l, s));
          }};
}
Case negative_binomial(double a, double p) {
  return {"negative binomial " + std::to_string(a) + " " + std::to_string(p),
          [=](auto* s, int n, i32* r) { return _kiviRngNegbinomial(0, s, n, r, a, p); },
          [=](double k) {
            return k < 0 ? 0
                         : std::exp(std::lgamma(k + a) - std::lgamma(a) - std::lgamma(k + 1) + a * std::log(p) +
                                    k * std::log1p(-p));
          }};
}
double poisson_probability(double mean, double k) {
  return k < 0 ? 0 : std::exp(k * std::log(mean) - mean - std::lgamma(k + 1));
}
Case poisson(int method, double mean) {
  return {"Poisson " + std::to_string(method) + " " + std::to_string(mean),
          [=](auto* s, int n, i32* r) { return _kiviRngPoisson(method, s, n, r, mean); },
          [=](double k) { return poisson_probability(mean, k); }};
}
Case poisson_v(double mean) {
  return {"Poisson V " + std::to_string(mean),
          [=](auto* s, int n, i32* r) {
            return _kiviRngPoissonV(0, s, n, r, std::vector<double>(std::max(n, 0), mean).data());
          },
          [=](double k) { return poisson_probability(mean, k); }};
}

std::vector<Case> all_cases() {
  std::vector<Case> cases = {
      uniform(-5, 5),
      bernoulli(0.3),
      geometric(0.3),
      geometric(0.02),
  };
  for (auto [trials, p] : std::initializer_list<std::pair<i32, double>>{{1, 0.5},
                                                                        {10, 0.3},
                                                                        {50, 0.9},
                                                                        {1000000, 29.9e-6},
                                                                        {60, 0.5},
                                                                        {200, 0.8},
                                                                        {1000, 0.3},
                                                                        {100000, 0.4},
                                                                        {100000000, 1e-5},
                                                                        {2000000000, 1e-6}, {2000000000, 5e-3}, {10000000,0.5}})
    cases.push_back(binomial(trials, p));
  for (auto [l, s, m] : std::initializer_list<std::array<i32, 3>>{{20, 8, 7},
                                                                  {20, 12, 7},
                                                                  {20, 8, 13},
                                                                  {20, 12, 13},
                                                                  {1000000000, 1000000, 10000},
                                                                  {1000, 80, 500},
                                                                  {1000, 500, 500},
                                                                  {1000, 300, 800},
                                                                  {100000, 60000, 40000},
                                                                  {100000000, 1000000, 3000000}, {2000000000, 100000000, 300000000}})
    cases.push_back(hypergeometric(l, s, m));
  for (auto [a, p] : std::initializer_list<std::pair<double, double>>{{2, 0.5},
                                                                      {0.5, 0.01},
                                                                      {1, 0.002},
                                                                      {30.5, 0.3},
                                                                      {50, 0.3},
                                                                      {3, 0.01},
                                                                      {2.2, 0.002},
                                                                      {1.5, 0.004},
                                                                      {1000, 0.2},
                                                                      {1000000, 0.9},
                                                                      {100000000, 0.9},
                                                                      {3, 1e-7},
                                                                      {0.7, 5e-8}})
    cases.push_back(negative_binomial(a, p));
  for (double mean : {0.1, 0.5, 1.5, 3., 6., 12., 26.9, 27., 50., 99., 101., 300., 5000., 1e6, 1e7}) {
    cases.push_back(poisson(0, mean));
    cases.push_back(poisson(1, mean));
    cases.push_back(poisson_v(mean));
  }
  cases.push_back(poisson_v(0.05));
  return cases;
}

// The chance to be in [from, to). Wide ranges are integrated in parts, finer where f may rise steeply.
double chance(const Probability& f, i64 from, i64 to) {
  const i64 width = to - from, parts = std::min<i64>(width, 50);
  double sum = 0;
  for (i64 i = 0; i < parts; ++i) {
    auto at = [=](i64 i) { return from + (width > parts ? width * i * i / (parts * parts) : i); };
    const i64 start = at(i), end = at(i + 1);
    sum += f(double(start + end - 1) / 2) * double(end - start);
  }
  return sum;
}

TEST(Integer, FollowTheirLaws) {
  constexpr int n = 1000000;
  std::vector<i32> r(n);
  for (const Case& c : all_cases()) {
    Stream stream(BRNG_MT19937, {1});
    ASSERT_EQ(c.draw(stream.state, n, r.data()), 0) << c.name;
    std::sort(r.begin(), r.end());
    // Up to 60 bins between the outermost thousandths, and one for what lies outside.
    const i64 from = r[n / 1000], to = i64(r[n - n / 1000]) + 1, width = (to - from + 59) / 60;
    double chi_square = 0, seen_outside = n, expected_outside = n;
    int bins = 0;
    for (i64 start = from; start < to; start += width, ++bins) {
      auto position = [&](i64 k) { return std::lower_bound(r.begin(), r.end(), k); };
      const double seen = double(position(start + width) - position(start)),
                   expected = n * chance(c.f, start, start + width);
      chi_square += (seen - expected) * (seen - expected) / expected;
      seen_outside -= seen;
      expected_outside -= expected;
    }
    if (expected_outside > 10) chi_square += std::pow(seen_outside - expected_outside, 2) / expected_outside;
    EXPECT_LT(chi_square, bins + 5 * std::sqrt(2 * bins) + 5) << c.name;
    if (getenv("SHOW"))
      std::printf("%-45s %3d %8.1f  outside %g %g\n", c.name.c_str(), bins, chi_square, seen_outside, expected_outside);
  }
}
}  // namespace
