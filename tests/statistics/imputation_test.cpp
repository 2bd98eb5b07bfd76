#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <functional>
#include <random>
#include <vector>

#include "qor/kiv_types.h"
#include "statistics/fixture.h"

namespace {

// Any negative quiet NaN marks a missing value.
template <class T> T marker(u32 payload) {
  using Bits = std::conditional_t<sizeof(T) == 4, u32, u64>;
  return std::bit_cast<T>(Bits(std::bit_cast<Bits>(SS_MISSING_VALUE<T>) + payload));
}

template <class T> i32 call(SSTask* task, u64 method = SS_METHOD_MULTIPLE_IMPUTATION) {
  return Routines<T>::impute(task, 0, method, nullptr);
}

// A task with room for all results. Observations are given as rows of doubles, and each says whether it is missing.
template <class T> struct Problem {
  using Gaps = std::function<bool(i64 variable, i64 observation)>;
  i64 p, n, storage, param_count = 5, simulated_count = 0, estimates_count = 0, prior_count = 0;
  std::vector<T> x, params, simulated, estimates, prior, start;
  i64 missing = 0;

  Problem(i64 p, const std::vector<double>& table, Gaps gaps, i64 imputations, i64 draws, i64 storage = rows)
      : p(p), n(i64(table.size()) / p), storage(storage), x(table.size()) {
    for (i64 j = 0; j < n; ++j) {
      for (i64 i = 0; i < p; ++i) {
        const bool gap = gaps(i, j);
        missing += gap;
        x[place(i, j)] = gap ? marker<T>(missing % 3) : T(table[j * p + i]);
      }
    }
    params = {0, T(draws), 0, T(imputations), T(missing)};
    simulated.resize(simulated_count = imputations * missing);
    estimates.resize(estimates_count = imputations * draws * record());
  }

  i64 record() const { return p * (p + 3) / 2; }
  i64 place(i64 i, i64 j) const { return storage == rows ? i * n + j : j * p + i; }
  const T* estimate(i64 k) const { return &estimates[k * record()]; }

  i32 run() {
    prior_count = i64(prior.size());
    SSTask task{};
    set_data(task, p, n, storage, x.data());
    task.imputation_param_count = &param_count;
    task.imputation_params = params.data();
    if (simulated_count) {
      task.simulated_values_count = &simulated_count;
      task.simulated_values = simulated.data();
    }
    if (estimates_count) {
      task.estimates_count = &estimates_count;
      task.estimates = estimates.data();
    }
    if (prior_count) {
      task.prior_count = &prior_count;
      task.prior = prior.data();
    }
    if (!start.empty()) task.initial_estimates = start.data();
    return call<T>(&task);
  }
};

// Square matrices by rows.
using Matrix = std::vector<double>;

Matrix inverse(Matrix a, i64 n) {
  for (i64 k = 0; k < n; ++k) {
    const double pivot = a[k * n + k];
    a[k * n + k] = 1;
    for (i64 j = 0; j < n; ++j) a[k * n + j] /= pivot;
    for (i64 i = 0; i < n; ++i) {
      const double factor = i == k ? 0 : a[i * n + k];
      if (i != k) a[i * n + k] = 0;
      for (i64 j = 0; j < n && i != k; ++j) a[i * n + j] -= factor * a[k * n + j];
    }
  }
  return a;
}

template <class T> Matrix unpacked(const T* packed, i64 p) {
  Matrix a(p * p);
  for (i64 i = 0; i < p; ++i) {
    for (i64 j = i; j < p; ++j) a[i * p + j] = a[j * p + i] = *packed++;
  }
  return a;
}

double form(const Matrix& a, const std::vector<double>& d) {
  double sum = 0;
  for (std::size_t i = 0; i < d.size(); ++i) {
    for (std::size_t j = 0; j < d.size(); ++j) sum += d[i] * a[i * d.size() + j] * d[j];
  }
  return sum;
}

// Correlated variables, far from 0.
std::vector<double> correlated(i64 p, i64 n) {
  std::mt19937 engine;
  std::normal_distribution<double> normal;
  std::vector<double> table(n * p);
  for (i64 j = 0; j < n; ++j) {
    const double common = normal(engine);
    for (i64 i = 0; i < p; ++i) table[j * p + i] = float(1000 * (i % 3) + common + (1 + i % 2) * normal(engine));
  }
  return table;
}

template <class T> struct Imputation : StatisticsTest<T> {};
TYPED_TEST_SUITE(Imputation, Precisions);

// When whoever misses a variable misses all later ones, too, each is regressed on the earlier ones. The many
// observations are added up block by block.
TYPED_TEST(Imputation, StartsFromTheLikeliestMeanAndCovariance) {
  using T = TypeParam;
  for (const auto& [p, n] : {std::pair<i64, i64>{1, 210}, {4, 240}, {70, 900}, {4, 100'000}}) {
    const std::vector<double> table = correlated(p, n);
    auto has = [=](i64 i, i64 j) { return j * 7 % n < n - (i + 1) * n / (3 * p); };

    std::vector<double> mean(p);
    Matrix covariance(p * p);
    for (i64 v = 0; v < p; ++v) {
      std::vector<double> centre(v + 1), slopes(v);
      Matrix among(v * v), with(v + 1);
      double count = 0;
      for (i64 j = 0; j < n; ++j) count += has(v, j);
      for (i64 j = 0; j < n; ++j) {
        for (i64 i = 0; i <= v && has(v, j); ++i) centre[i] += table[j * p + i] / count;
      }
      for (i64 j = 0; j < n; ++j) {
        if (!has(v, j)) continue;
        const double d = (table[j * p + v] - centre[v]) / count;
        for (i64 i = 0; i <= v; ++i) with[i] += d * (table[j * p + i] - centre[i]);
        for (i64 i = 0; i < v * v; ++i) {
          among[i] += (table[j * p + i / v] - centre[i / v]) * (table[j * p + i % v] - centre[i % v]) / count;
        }
      }
      among = inverse(among, v);
      mean[v] = centre[v];
      covariance[v * p + v] = with[v];
      for (i64 i = 0; i < v; ++i) {
        for (i64 k = 0; k < v; ++k) slopes[i] += among[i * v + k] * with[k];
      }
      for (i64 i = 0; i < v; ++i) {
        mean[v] += slopes[i] * (mean[i] - centre[i]);
        covariance[v * p + v] -= slopes[i] * with[i];
        for (i64 k = 0; k < v; ++k) covariance[v * p + i] += slopes[k] * covariance[i * p + k];
        covariance[i * p + v] = covariance[v * p + i];
      }
      for (i64 i = 0; i < v; ++i) covariance[v * p + v] += slopes[i] * covariance[v * p + i];
    }

    for (const i64 storage : {rows, columns}) {
      Problem<T> problem(
          p, table, [=](i64 i, i64 j) { return !has(i, j); }, 1, 1, storage);
      problem.params[2] = sizeof(T) == 4 ? T(1e-5) : T(1e-11);
      // An impossible prior stops the call before it draws anything in place of its first estimate.
      problem.prior.assign(problem.record() + 2, 0);
      for (i64 i = 0, at = p + 2; i < p; at += p - i++) problem.prior[at] = T(-1e9);
      for (int iterations : {1000, 1}) {
        problem.params[0] = T(iterations);
        ASSERT_EQ(problem.run(), SS_ERR_POSTERIOR_SCALE);
        const Matrix found = unpacked(problem.estimate(0) + p, p);
        const double tolerance = sizeof(T) == 4 ? 2e-3 : 1e-8;
        for (i64 i = 0; i < p; ++i) EXPECT_NEAR(problem.estimates[i], mean[i], tolerance) << i;
        for (i64 i = 0; i < p * p; ++i) ASSERT_NEAR(found[i], covariance[i], tolerance) << p << ' ' << i;
        problem.start = problem.estimates;  // from where a step leads nowhere else
      }
    }
  }
}

// Nine of ten values are missing, so each step takes the mean by a tenth of the way from 10 to 0, that of the others.
// The last step changes it by less than the accuracy, and by less than a hundredth of the deviation, which is 20.
TYPED_TEST(Imputation, TakesAsManyStepsAsAsked) {
  using T = TypeParam;
  const struct {
    double iterations, accuracy;
    int steps;
  } cases[] = {{1, 0, 1}, {7.9, 0, 7}, {0, 0, 50}, {-5, 0, 50}, {1000, 0, 67}, {1000, 0.01, 45}, {1000, 1e6, 17}};
  for (const auto& [iterations, accuracy, steps] : cases) {
    Problem<T> problem(
        1, correlated(1, 20), [](i64, i64 j) { return j > 1; }, 1, 1);
    problem.x[0] = -20;
    problem.x[1] = 20;
    problem.params[0] = T(iterations);
    problem.params[2] = T(accuracy);
    problem.start = {10, 300};
    problem.simulated_count = 0;
    problem.prior = {0, 0, 0, T(-1e9)};  // stops the call after its first estimate, as above
    ASSERT_EQ(problem.run(), SS_ERR_POSTERIOR_SCALE);
    EXPECT_NEAR(problem.estimates[0] / (10 * std::pow(0.9, steps)), 1, 0.01) << iterations << ' ' << accuracy;
  }
}

// Is this a sum of as many squares of standard normal numbers?
void expect_chi_square(double sum, double degrees) { EXPECT_NEAR(sum, degrees, 4 * std::sqrt(2 * degrees)); }

// Each draw is judged by what it was drawn from: missing values by the estimate before them, an estimate by the values
// before it and by all that was known earlier.
TYPED_TEST(Imputation, DrawsFollowTheirDistributions) {
  using T = TypeParam;
  const i64 draws = 300;
  auto misses = [](i64 i, i64 j) { return j % 5 == 4 || (j % 5 == 1 && i == 1) || (j % 5 == 2 && i != 1); };
  const struct {
    i64 p, n;
    double prior_degrees;
  } cases[] = {{3, 50, 0}, {3, 50, 30.9}, {3, 50, 65'530.9}, {20, 5, 0.5}};  // the third soon takes gamma numbers
  for (const auto& [p, n, prior_degrees] : cases) {
    const std::vector<double> table = correlated(p, n);
    Problem<T> problem(p, table, misses, draws, 1, columns);
    if (prior_degrees > 0) {
      for (i64 i = 0; i < p; ++i) problem.prior.push_back(T(1000 * (i % 3) + 1));
      problem.prior.insert(problem.prior.end(), {20.5, T(prior_degrees)});
      for (i64 i = 0; i < p; ++i) {
        for (i64 k = i; k < p; ++k) problem.prior.push_back(T(i == k ? 60 + 30 * (i % 2) : k == i + 1 ? 10 : 0));
      }
    }
    ASSERT_EQ(problem.run(), SS_OK);

    std::vector<double> known_mean(p);
    double weight = 0, degrees = p;
    Matrix scale(p * p);
    if (prior_degrees > 0) {
      known_mean.assign(problem.prior.begin(), problem.prior.begin() + p);
      weight = 20.5;
      degrees = std::max(degrees, std::trunc(prior_degrees));
      scale = unpacked(&problem.prior[p + 2], p);
    }
    std::vector<double> values = table;
    double imputation_squares = 0, imputation_degrees = 0, mean_squares = 0, scale_excess = 0;
    const T* simulated = problem.simulated.data();
    for (i64 k = 0; k < draws; ++k) {
      for (i64 j = 0; j < n; ++j) {
        std::vector<i64> gaps;
        for (i64 i = 0; i < p; ++i) {
          if (misses(i, j)) {
            gaps.push_back(i);
            values[j * p + i] = *simulated++;
          }
        }
        const i64 q = i64(gaps.size());
        if (k == 0 || q == 0) continue;
        const T* before = problem.estimate(k - 1);
        const Matrix precision = inverse(unpacked(before + p, p), p);
        Matrix among(q * q);
        std::vector<double> pull(q);
        for (i64 a = 0; a < q; ++a) {
          for (i64 i = 0; i < p; ++i) pull[a] += precision[gaps[a] * p + i] * (values[j * p + i] - before[i]);
          for (i64 b = 0; b < q; ++b) among[a * q + b] = precision[gaps[a] * p + gaps[b]];
        }
        imputation_squares += form(inverse(among, q), pull);
        imputation_degrees += double(q);
      }

      std::vector<double> mean(p), distance(p);
      for (i64 i = 0; i < n * p; ++i) mean[i % p] += values[i] / n;
      for (i64 i = 0; i < p * p; ++i) {
        const i64 a = i / p, b = i % p;
        for (i64 j = 0; j < n; ++j) scale[i] += (values[j * p + a] - mean[a]) * (values[j * p + b] - mean[b]);
        scale[i] += weight * n / (weight + n) * (mean[a] - known_mean[a]) * (mean[b] - known_mean[b]);
      }
      for (i64 i = 0; i < p; ++i) known_mean[i] = (weight * known_mean[i] + n * mean[i]) / (weight + n);
      weight += n;
      degrees += n;

      const T* drawn = problem.estimate(k);
      const Matrix precision = inverse(unpacked(drawn + p, p), p);
      for (i64 i = 0; i < p; ++i) distance[i] = drawn[i] - known_mean[i];
      mean_squares += weight * form(precision, distance);
      double trace = 0;
      for (i64 i = 0; i < p * p; ++i) trace += precision[i] * scale[i];
      scale_excess += (trace - degrees * p) / std::sqrt(2 * degrees * p);
    }
    expect_chi_square(imputation_squares, imputation_degrees);
    expect_chi_square(mean_squares, double(p * draws));
    EXPECT_LT(std::abs(scale_excess), 4 * std::sqrt(draws));
  }
}

// How far imputed values lie from the true ones, in units of the data. The other variables leave two of them a variance
// of 13/3 and 13/9, and noise as large is added. Long data are imputed block by block.
TYPED_TEST(Imputation, SuitsNumbersOfAnySize) {
  using T = TypeParam;
  const i64 p = 3;
  auto miss = [=](double unit, i64 n) {
    std::vector<double> table = correlated(p, n);
    for (double& value : table) value *= unit;
    auto misses = [](i64 i, i64 j) { return i > 0 && (j + i) % 5 == 0; };
    Problem<T> problem(p, table, misses, 1, 1);
    problem.estimates_count = 0;
    EXPECT_EQ(problem.run(), SS_OK);
    double squares = 0;
    const T* simulated = problem.simulated.data();
    for (i64 k = 0; k < p * n; ++k) {
      if (misses(k % p, k / p)) squares += std::pow((*simulated++ - table[k]) / unit, 2);
    }
    return std::sqrt(squares / double(problem.missing));
  };
  const double expected = miss(1, 300);
  for (double unit : {1e-16, 1e-12, 1e-5, 1e-4, 1e12}) EXPECT_NEAR(miss(unit, 300), expected, 0.1 * expected) << unit;
  EXPECT_NEAR(miss(1, 100'000), std::sqrt(13 / 3.0 + 13 / 9.0), 0.04);
}

// Sixteen people: the height of eight, the blood pressure of the others, the age of all. The prior stops the call after
// its first estimate, as above.
TYPED_TEST(Imputation, BeginsAmongWhatIsObserved) {
  using T = TypeParam;
  const i64 p = 3, n = 16;
  std::mt19937 engine;
  for (const double unit : {1e-9, 1.0, 1e9}) {
    std::vector<double> table;
    for (i64 j = 0; j < n; ++j) {
      const double age = 20 + 3 * double(j);
      for (double x : {180 - age / 5 + engine() % 15, 100 + age / 2 + engine() % 20, age}) table.push_back(x * unit);
    }
    Problem<T> problem(
        p, table, [](i64 i, i64 j) { return i == j % 2; }, 1, 1, columns);
    problem.prior = {0, 0, 0, 0, 0, T(-1e30), 0, 0, T(-1e30), 0, T(-1e30)};
    ASSERT_EQ(problem.run(), SS_ERR_POSTERIOR_SCALE);
    EXPECT_NEAR(problem.estimates[0] / unit, 178, 5);
    EXPECT_NEAR(problem.estimates[1] / unit, 131, 5);
  }
}

// A column for each of four quarters, two numbers and their difference, and columns for yes and no. Thousands of
// patterns, and thousands of draws, add up many roundings.
TYPED_TEST(Imputation, KnowsColumnsThatDetermineEachOther) {
  using T = TypeParam;
  struct Case {
    i64 answers, n, draws;
    u32 gap_distance;
  };
  for (const auto [answers, n, draws, gap_distance] : {Case{20, 5000, 1, 10}, Case{1, 1000, 10'000, 1000}}) {
    const i64 p = 7 + 2 * answers;
    std::mt19937 engine;
    std::vector<double> table(n * p);
    std::vector<bool> gaps(n * p);
    for (i64 j = 0; j < n; ++j) {
      double* const x = &table[j * p];
      x[engine() % 4] = 1;
      x[4] = engine() % 50;
      x[5] = engine() % 50;
      x[6] = x[4] - x[5];
      for (i64 i = 7; i < p; i += 2) x[i + (engine() % i == 0)] = 1;
      for (i64 i = 0; i < p; ++i) gaps[j * p + i] = engine() % gap_distance == 0;
    }
    Problem<T> problem(
        p, table, [&](i64 i, i64 j) { return gaps[j * p + i]; }, 1, draws);
    problem.params[0] = 8;
    ASSERT_EQ(problem.run(), SS_OK) << n;
    const T* simulated = problem.simulated.data();
    for (i64 k = 0; k < n * p; ++k) {
      if (!gaps[k]) continue;
      const T value = *simulated++;
      if (k % p == 6 && !gaps[k - 1] && !gaps[k - 2]) {
        ASSERT_NEAR(value, table[k], 1) << k;
      }
    }
  }
}

// Columns of 0 and 1 for the five groups of each of three factors, three amounts and their total. The sums over so many
// rows add up more roundings than those of a short table.
TYPED_TEST(Imputation, KnowsColumnsThatDetermineEachOtherInLongTables) {
  using T = TypeParam;
  const i64 p = 19, n = 20'000;
  std::mt19937 engine(2);
  std::vector<double> table(n * p);
  std::vector<bool> gaps(n * p);
  for (i64 j = 0; j < n; ++j) {
    double* const x = &table[j * p];
    for (i64 i = 0; i < 15; i += 5) x[i + engine() % 5] = 1;
    for (i64 i = 15; i < 18; ++i) x[18] += x[i] = engine() % 10'000;
    for (i64 i = 0; i < p; ++i) gaps[j * p + i] = engine() % 10 == 0;
  }
  Problem<T> problem(
      p, table, [&](i64 i, i64 j) { return gaps[j * p + i]; }, 1, 1);
  ASSERT_EQ(problem.run(), SS_OK);
  const T* simulated = problem.simulated.data();
  for (i64 k = 0; k < n * p; ++k) {
    if (!gaps[k]) continue;
    const T value = *simulated++;
    ASSERT_NEAR(value, table[k], k % p < 15 ? 5 : 50'000) << k;
  }
}

// A constant has no variance if it is complete. Otherwise that shrinks with every step of the EM algorithm.
TYPED_TEST(Imputation, ConstantsStayWhatTheyAre) {
  using T = TypeParam;
  std::vector<double> table = correlated(2, 100);
  for (std::size_t k = 1; k < table.size(); k += 2) table[k] = 273.15;
  for (i64 incomplete : {1, 2}) {
    Problem<T> problem(
        2, table, [=](i64 i, i64 j) { return j % 10 == i && i < incomplete; }, 1, 5);
    problem.params[0] = 1000;
    problem.params[2] = std::numeric_limits<T>::min();
    if (incomplete == 1) problem.simulated_count = 0;
    ASSERT_EQ(problem.run(), SS_OK);
    for (i64 k = 0; k < 5; ++k) EXPECT_NEAR(problem.estimate(k)[1], 273.15, 1e-4);
    for (std::size_t k = 1; incomplete == 2 && k < problem.simulated.size(); k += 2) {
      EXPECT_NEAR(problem.simulated[k], 273.15, 1e-4);
    }
  }
}

// Two values, so that roundings don't cancel. The prior stops the call after its first estimate, as above.
TEST(Imputation, SumsOfManyFloatsDontDrift) {
  std::vector<double> table(6'000'000);
  for (std::size_t j = 0; j < table.size(); ++j) table[j] = j % 2 ? 1.1f : -1.1f;
  Problem<float> problem(
      1, table, [](i64, i64 j) { return j < 2; }, 1, 1);
  problem.prior = {0, 0, 0, -1e9};
  ASSERT_EQ(problem.run(), SS_ERR_POSTERIOR_SCALE);
  EXPECT_NEAR(problem.estimates[1], 1.21, 1e-5);
}

template <class T> bool same_bits(const std::vector<T>& a, const std::vector<T>& b) {
  return a.size() == b.size() && std::memcmp(a.data(), b.data(), a.size() * sizeof(T)) == 0;
}

// Every call draws the same numbers, and one chain passes through all imputations.
TYPED_TEST(Imputation, ContinuesFromOneImputationToTheNext) {
  using T = TypeParam;
  const i64 p = 5, n = 400;
  auto misses = [](i64 i, i64 j) { return (i + j * j) % 7 == 0; };
  Problem<T> two(p, correlated(p, n), misses, 2, 3), six(p, correlated(p, n), misses, 6, 1);
  const std::vector<T> x = two.x;
  six.prior.assign(six.record() + 1, T(9));  // too short for one
  ASSERT_EQ(two.run(), SS_OK);
  ASSERT_EQ(six.run(), SS_OK);
  EXPECT_TRUE(same_bits(two.estimates, six.estimates));
  for (i64 k = 0; k < two.missing; ++k) {
    ASSERT_EQ(two.simulated[k], six.simulated[2 * two.missing + k]);
    ASSERT_EQ(two.simulated[two.missing + k], six.simulated[5 * two.missing + k]);
  }

  // Single-precision observations are completed, too.
  std::vector<T> completed = x;
  const T* last = &two.simulated[two.missing];
  for (i64 j = 0; j < n && sizeof(T) == 4; ++j) {
    for (i64 i = 0; i < p; ++i) {
      if (misses(i, j)) completed[two.place(i, j)] = *last++;
    }
  }
  EXPECT_TRUE(same_bits(two.x, completed));
}

TYPED_TEST(Imputation, WithoutMemoryLeavesTheObservationsAlone) {
  using T = TypeParam;
  Problem<T> problem(
      2, correlated(2, 20), [](i64 i, i64 j) { return i == j % 4; }, 1, 1);
  const std::vector<T> x = problem.x;
  for (i64 k = 1;; ++k) {
    core_fail_allocation(k);
    const i32 status = problem.run();
    core_fail_allocation(0);
    if (status == SS_OK) break;
    EXPECT_TRUE(status == SS_ERR_NO_MEMORY || status == KIV_ERR_NO_MEMORY) << status;
    EXPECT_TRUE(same_bits(problem.x, x));
    ASSERT_LT(k, 100);
  }
}

TYPED_TEST(Imputation, RefusesWhatIsMissingOrDoesNotFit) {
  using T = TypeParam;
  const T gap = SS_MISSING_VALUE<T>, nan = not_a_number<T>;
  T x[] = {1, 2, gap, 5, 3, nan}, simulated[2], estimates[60];
  T params[] = {0, T(0.5), 0, T(0.9), 2};
  i32 p = 0, n = 6, storage = 3, param_count = 4, simulated_count = 0, estimates_count = 0;
  u64 method = SS_METHOD_FAST;
  SSTask task{};
  task.dimension = &p;
  auto expect = [&](i32 status) { EXPECT_EQ(call<T>(&task, method), status); };
  expect(SS_ERR_DIMENSION);
  p = 1;
  expect(SS_ERR_STORAGE);
  task.observation_storage = &storage;
  expect(SS_ERR_STORAGE);
  storage = rows;
  expect(SS_ERR_IMPUTATION_PARAMS);
  task.imputation_params = params;
  expect(SS_ERR_IMPUTATION_PARAM_COUNT);
  task.imputation_param_count = &param_count;
  expect(SS_ERR_IMPUTATION_PARAM_COUNT_VALUE);
  param_count = 5;
  task.simulated_values = simulated;
  expect(SS_ERR_SIMULATED_VALUES_COUNT);
  task.simulated_values_count = &simulated_count;
  task.simulated_values = {};
  expect(SS_ERR_SIMULATED_VALUES);
  task.simulated_values = simulated;
  task.estimates = estimates;
  expect(SS_ERR_NO_IMPUTATION_OUTPUT);
  task.estimates_count = &estimates_count;
  expect(SS_ERR_METHOD);
  method = SS_METHOD_MULTIPLE_IMPUTATION | SS_METHOD_FAST;
  expect(SS_ERR_OBSERVATION_COUNT);
  task.observation_count = &n;
  expect(SS_ERR_OBSERVATIONS);
  task.observations = x;
  expect(SS_ERR_MISSING_COUNT);
  params[4] = nan;  // the positive NaN is a value
  expect(SS_ERR_MISSING_COUNT);
  params[4] = 1;
  expect(SS_ERR_IMPUTATION_COUNT);
  params[3] = T(0x1p62);
  expect(SS_ERR_SIMULATED_VALUES_LENGTH);
  params[3] = 1;
  simulated_count = 1;
  estimates_count = 58;
  expect(SS_ERR_ESTIMATES_LENGTH);
  estimates_count = 60;  // half a draw asks for 30
  expect(SS_OK);
  x[2] = 1;
  params[4] = 0;
  expect(SS_ERR_IMPUTATION_COUNT);
}

// The nearest float announces 2^24 + 1 missing values.
TEST(Imputation, CountsMoreThanFloatsCan) {
  const i64 p = 1, n = (1 << 24) + 1, storage = rows, param_count = 5, estimates_count = 1;
  std::vector<float> x(n, SS_MISSING_VALUE<float>);
  float params[] = {0, 0, 0, 1, float(n)}, result;
  i64 simulated_count = n - 1;
  SSTask task{};
  set_data(task, p, n, storage, x.data());
  task.imputation_param_count = &param_count;
  task.imputation_params = params;
  task.simulated_values_count = &simulated_count;
  task.simulated_values = task.estimates = &result;
  task.estimates_count = &estimates_count;
  EXPECT_EQ(call<float>(&task), SS_ERR_SIMULATED_VALUES_LENGTH);
  simulated_count = n;
  EXPECT_EQ(call<float>(&task), SS_ERR_ESTIMATES_LENGTH);
}

TYPED_TEST(Imputation, DrawsNothingFromAnImpossibleCovariance) {
  using T = TypeParam;
  Problem<T> problem(
      2, correlated(2, 20), [](i64, i64 j) { return j > 1; }, 1, 1);
  problem.start = {0, 1000, 1, 9, 1};
  problem.params[0] = 1;
  EXPECT_EQ(problem.run(), SS_ERR_IMPUTATION_LAPACK);
}

}  // namespace
