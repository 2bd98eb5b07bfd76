/*
 * Checks robust statistics routines, with most tests run once per floating-point precision. Data
 * and RobustData build a task with seeded random observations, whose pointers lead into the
 * object's own members, so a test can change values, weights or parameters in place and call
 * again. Expected results come from plain double loops over the definitions, from known constants,
 * or from a second run on scaled, reordered or partly replaced data. The refusal tests repair a
 * faulty task step by step and so also pin down the order in which the arguments are checked.
 */
#include <algorithm>
#include <cfenv>
#include <cmath>
#include <functional>
#include <numeric>
#include <random>
#include <vector>

#include "qor/pux_service.h"
#include "statistics/fixture.h"

namespace {

template <class T> struct Robust : StatisticsTest<T> {
  // Float results get 2e-4 and double results 1e-11. Most tests use it as an absolute error, so
  // where results grow with a variable's scale they widen it or compare ratios instead.
  static constexpr double tolerance = sizeof(T) == 4 ? 2e-4 : 1e-11;
};
TYPED_TEST_SUITE(Robust, Precisions);

// A task and its observations: normal ones, each variable correlated with the one before, and the first `outliers`
// moved away.
template <class T> struct Data : SSTask {
  // The task refers to these members. The refusal tests rely on that when they set p, n or storage
  // after construction and expect the next call to see the new value.
  i64 p, n, storage;
  std::vector<T> x, weights;

  // The seed is fixed and the numbers are drawn observation by observation, whatever the storage.
  // Equal p therefore gives the same observations in both layouts and precisions, and a larger n
  // only appends further ones.
  Data(i64 p, i64 n, i64 storage, i64 outliers = 0) : SSTask{}, p(p), n(n), storage(storage), x(p * n) {
    std::mt19937 engine(7);
    std::normal_distribution<double> normal;
    for (i64 j = 0; j < n; ++j) {
      double last = 0;
      for (i64 i = 0; i < p; ++i) {
        // Without outliers the variance follows v = 1 + 0.36 v, starting from 0, and so runs 1,
        // 1.36, 1.4896. CovarianceInItsForms uses the same recurrence for its expectation.
        last = 0.6 * last + normal(engine);
        // Variable i is stretched by i + 1 and centred on 3. An outlier lies near 12 (i + 1) + 3,
        // which is 15 for the first variable and 27 for the second, and its own spread shrinks to
        // a tenth.
        x[place(i, j)] = T((j < outliers ? 12 + 0.1 * last : last) * double(i + 1) + 3);
      }
    }
    // The parameters hide the members of the same names. Without this-> the task would be tied to
    // parameters that are gone once the constructor returns.
    set_data(*this, this->p, this->n, this->storage, x.data());
  }
  // A copy would still point to the observations and sizes of the object it was made from.
  Data(const Data&) = delete;

  // With p = 2 and n = 3, variable 1 of observation 0 is at 1 * 3 + 0 = 3 in rows and at 0 * 2 + 1
  // = 1 otherwise. A storage of 0, as the refusal tests use, counts as columns here.
  i64 place(i64 i, i64 j) const { return storage == rows ? i * n + j : j * p + i; }
  double operator()(i64 i, i64 j) const { return x[place(i, j)]; }
  // Gives the weights 1, 2, 3, 1, 2, 3 and so on. Call it once per object, as it appends. Tests
  // that later replace weights must keep their number, so that the pointer in the task stays
  // valid.
  void weigh() {
    for (i64 j = 0; j < n; ++j) weights.push_back(T(1 + j % 3));
    // The vector hides the pointer of the same name in the base, hence the qualification.
    SSTask::weights = weights.data();
  }
};

// Calls it with one allocation after the other failing, until it succeeds.
void expect_no_memory(const std::function<i32()>& call) {
  int failures = 0;
  for (;; ++failures) {
    // The first round makes the first allocation fail, the next round the second, and so on. A
    // call with three allocations thus fails three times and succeeds in the fourth round.
    core_fail_allocation(failures + 1);
    const i32 status = call();
    // Switched off before the status is looked at, since a failed assertion leaves the function at
    // once and would otherwise carry the pending failure into later tests.
    core_fail_allocation(0);
    if (status == SS_OK) break;
    ASSERT_EQ(status, SS_ERR_NO_MEMORY);
    // Ends the loop if the call reports a lack of memory however late the failure comes.
    ASSERT_LT(failures, 10'000);
  }
  // A call that succeeds at the first try has shown nothing about its handling of failures.
  EXPECT_GT(failures, 0);
}

TEST(ChiSquare, HasItsValues) {
  for (double x : {0.01, 0.7, 2.0, 5.5, 30.0, 200.0}) {
    // For nu = 2 m the upper tail is the sum of exp(-x/2) (x/2)^k / k! over k < m. With x = 2 the
    // sum is 0.3679 for nu = 2 and 0.7358 for nu = 4, so the distribution function is 0.6321 and
    // then 0.2642.
    double sum = 0, term = std::exp(-x / 2);  // for an even number of degrees, that of a Poisson process
    for (int nu = 2; nu < 60; nu += 2) {
      sum += term;
      term *= x / nu;
      EXPECT_NEAR(__kivdChi2CDF(nu, x), 1 - sum, 1e-14) << nu << ' ' << x;
    }
    // With one degree of freedom it is the distribution of a squared standard normal variable,
    // which erf gives directly. With two it is an exponential distribution of mean 2.
    EXPECT_NEAR(__kivdChi2CDF(1, x), std::erf(std::sqrt(x / 2)), 1e-14);
    EXPECT_NEAR(__kivdChi2PDF(2, x), std::exp(-x / 2) / 2, 1e-10);
  }
  for (double nu : {1.0, 2.0, 5.0, 10.0, 99.0, 1000.0}) {
    for (double p : {1e-6, 0.05, 0.5, 0.9, 0.999, 1 - 1e-9}) {
      // The inverse is checked by going back through the distribution function, so an error shared
      // by both could slip through. The constant below and the closed forms above guard against
      // that.
      EXPECT_NEAR(__kivdChi2CDF(nu, __kivdChi2ICDF(nu, p)), p, 1e-12) << nu << ' ' << p;
    }
  }
  EXPECT_NEAR(__kivdChi2ICDF(10, 0.999), 29.5882984450744, 1e-12);
  EXPECT_EQ(__kivdChi2CDF(3, 0), 0);
  EXPECT_EQ(__kivdChi2CDF(3, INFINITY), 1);
  // The ends of the range have limits as answers, while a probability outside 0 to 1, NaN, or zero
  // degrees of freedom gives NaN.
  EXPECT_EQ(__kivdChi2ICDF(3, 1), INFINITY);
  for (double p : {-0.5, 1.5, double(NAN)}) EXPECT_TRUE(std::isnan(__kivdChi2ICDF(3, p)));
  EXPECT_TRUE(std::isnan(__kivdChi2ICDF(0, 0.5)));
}

TEST(StatisticsLogGamma, ReportsNothing) {
  // Clears what earlier calls may have left, so that the status at the end speaks for the calls in
  // this test.
  qor_pux_kernel_ClearErrStatus();
  for (double x : {0.5, 1.0, 2.0, 17.25, 1e5, -0.5, -2.75, -20.25}) {
    // The error is relative for large results but absolute below 1, because log gamma is 0 at 1
    // and 2, where a relative bound would allow nothing.
    EXPECT_NEAR(__kivdLGamma(x), std::lgamma(x), 1e-14 * std::max(1.0, std::abs(std::lgamma(x)))) << x;
  }
  // Zero and the negative integers are poles, and -2^60 is an integer too. For 2^1015 the result
  // is about 2^1015 * 702, or 2^1024.5, which is beyond the largest double. All must give infinity
  // without setting the error status.
  for (double x : {0.0, -0.0, -1.0, -0x1p60, 0x1p1015, double(INFINITY), -double(INFINITY)}) {
    EXPECT_EQ(__kivdLGamma(x), INFINITY);
  }
  EXPECT_TRUE(std::isnan(__kivdLGamma(NAN)));
  EXPECT_EQ(qor_pux_kernel_GetErrStatus(), PUX_STATUS_OK);
}

TYPED_TEST(Robust, InverseTimesCovarianceIsOne) {
  using T = TypeParam;
  for (i64 p : {1, 2, 3, 4, 9}) {
    std::vector<T> matrix(p * p);
    for (i64 i = 0; i < p; ++i) {
      // Each diagonal element exceeds the sum of the others in its row: for p = 9 the first row
      // has 2 against 1/2 + ... + 1/9 = 1.83. The matrix is therefore positive definite and far
      // from singular.
      for (i64 k = 0; k < p; ++k) matrix[i * p + k] = i == k ? T(i + 2) : T(1) / T(1 + i + k);
    }
    // Copied before the rank test, so the product below also shows that the test left a sound
    // matrix as it was, within the tolerance.
    const std::vector<T> before = matrix;
    ASSERT_EQ(this->test_rank(p, matrix.data()), SS_OK);
    ASSERT_EQ(this->invert(p, matrix.data()), SS_OK);
    for (i64 i = 0; i < p; ++i) {
      for (i64 k = 0; k < p; ++k) {
        double sum = 0;
        // Just the upper triangle of the inverse is read, and mirrored for elements below the
        // diagonal. What invert leaves in the lower one is not checked.
        for (i64 l = 0; l < p; ++l) sum += double(before[i * p + l]) * matrix[std::min(l, k) * p + std::max(l, k)];
        EXPECT_NEAR(sum, i == k, this->tolerance) << p;
      }
    }
  }
}

// Columns that differ by a share d from a shared one of variance 3 have the covariance 3 (J + d^2 I), where J is all
// ones. Its inverse is (I - J / (p + d^2)) / (3 d^2).
TYPED_TEST(Robust, InvertsCovariancesOfColumnsThatHardlyDiffer) {
  using T = TypeParam;
  for (i64 p : {2, 3, 4}) {
    // Runs to 2^-17 for float and 2^-46 for double. In this range 3 + 3 * 2^-digits is still
    // exact, so the error measured is that of the inversion and not of the input.
    for (int digits = 4; digits < std::numeric_limits<T>::digits - 6; ++digits) {
      const T square = std::ldexp(T(1), -digits);
      std::vector<T> matrix(p * p, T(3));
      for (i64 i = 0; i < p; ++i) matrix[i * (p + 1)] += 3 * square;
      ASSERT_EQ(this->test_rank(p, matrix.data()), SS_OK);
      ASSERT_EQ(this->invert(p, matrix.data()), SS_OK);
      for (i64 i = 0; i < p; ++i) {
        for (i64 k = i; k < p; ++k) {
          // The inverse multiplied by 3 d^2, which keeps the expectation near 1 however small d
          // is. For p = 2 and d^2 = 1/16 it is 0.515 on the diagonal and -0.485 beside it.
          const double expected = (i == k) - 1 / (p + double(square));
          // Rounding errors grow as the smallest eigenvalue, 3 d^2, shrinks. At the last step the
          // bound reaches 8 * 2^-23 * 2^17 = 0.125 for float, and the same for double.
          const double error = std::max<double>(1e-4, 8 * std::numeric_limits<T>::epsilon() / square);
          EXPECT_NEAR(matrix[i * p + k] * 3 * square, expected, error) << p << " columns, 2^-" << digits;
        }
      }
    }
  }
}

TYPED_TEST(Robust, RankTestMendsOrRefuses) {
  using T = TypeParam;
  T one[] = {1, 1, 1, 1}, zero[4] = {}, negative = -1, nothing = 0;
  // A matrix of ones has the eigenvalues 2 and 0. It is accepted, but its diagonal is raised to
  // 1.02 so that it can be inverted.
  EXPECT_EQ(this->test_rank(2, one), SS_OK);
  EXPECT_NEAR(one[0], 1.02, 1e-6);
  EXPECT_NEAR(one[3], 1.02, 1e-6);
  const T nearly_one = 1 - std::numeric_limits<T>::epsilon();
  // Two of three variables agree but for one rounding unit, the third is independent. The diagonal
  // then rises by 0.01.
  T nearly[] = {1, nearly_one, 0, nearly_one, 1, 0, 0, 0, 1};
  EXPECT_EQ(this->test_rank(3, nearly), SS_OK);
  EXPECT_NEAR(nearly[0], 1.01, 1e-6);
  const T unit = T(0x1p-20);
  // The first matrix is the one of ones with its first variable in units of 2^-20, so it must be
  // mended by the same factors, exactly. The second is tiny but well conditioned and must stay as
  // it is, which rules out an absolute threshold.
  T in_units[] = {unit * unit, unit, unit, 1}, small[] = {unit * unit, 0, 0, unit * unit};
  EXPECT_EQ(this->test_rank(2, in_units), SS_OK);
  EXPECT_EQ(in_units[0], one[0] * unit * unit);
  EXPECT_EQ(in_units[3], one[3]);
  EXPECT_EQ(this->test_rank(2, small), SS_OK);
  EXPECT_EQ(small[0], unit * unit);
  for (i64 p : {4, 8, 12, 20}) {  // of equal variables, so that all eigenvalues but one are 0
    std::vector<T> ones(p * p, T(1));
    EXPECT_EQ(this->test_rank(p, ones.data()), SS_OK) << p;
    // The inversion has to succeed on what the rank test returns, so the mending must be large
    // enough for up to 20 variables.
    EXPECT_EQ(this->invert(p, ones.data()), SS_OK) << p;
  }
  EXPECT_EQ(this->test_rank(2, zero), SS_ERR_COVARIANCE_RANK);
  EXPECT_EQ(this->test_rank(1, &negative), SS_ERR_COVARIANCE_RANK);
  // A single variable of variance 0 is accepted and gets a positive variance, unlike the 2 by 2
  // zero matrix and the negative variance above.
  EXPECT_EQ(this->test_rank(1, &nothing), SS_OK);
  EXPECT_GT(nothing, 0);
  // A negative eigenvalue among positive ones passes the rank test with four variables. It is the
  // inversion that refuses it, so callers have to check both statuses.
  T indefinite[16] = {-1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 2, 0, 0, 0, 0, 3};
  EXPECT_EQ(this->test_rank(4, indefinite), SS_OK);
  EXPECT_EQ(this->invert(4, indefinite), SS_ERR_INVCOV_POTRF);
}

// Sorts its own copy. Of 10 values it averages those at 4 and 5, of 501 it takes the one at 250
// twice. The vector must not be empty, or size() - 1 wraps around.
double median(std::vector<double> v) {
  std::sort(v.begin(), v.end());
  return (v[(v.size() - 1) / 2] + v[v.size() / 2]) / 2;
}

TYPED_TEST(Robust, AbsoluteDeviations) {
  using T = TypeParam;
  constexpr u64 both = SS_EST_MEDIAN_ABS_DEVIATION | SS_EST_MEAN_ABS_DEVIATION;
  core_shuffle_items(1);
  core_set_threads(2);  // each takes up to three variables at a time
  for (i64 p : {1, 5}) {
    for (i64 n : {1, 10, 501}) {
      for (i64 storage : {rows, columns}) {
        for (bool given : {false, true}) {
          Data<T> task(p, n, storage);
          // A single observation goes without weights, which covers the case of a null pointer.
          // weight_of then counts it as 1.
          if (n > 1) task.weigh();
          // Away from the true means of the data, so that a mean used in the wrong mode shows in
          // the result.
          const std::vector<T> means = {T(2.5), 7, -1, 0, 12};
          // Without given means all variables are selected. With them the second is left out, and
          // its results have to keep the -1 they start with.
          const std::vector<i64> selection = {1, !given, 1, 1, 1};
          std::vector<T> of_median(p, T(-1)), of_mean(p, T(-1));
          task.mean = means.data();
          task.variable_selection = selection.data();
          task.median_abs_deviation = of_median.data();
          task.mean_abs_deviation = of_mean.data();
          // With the two-pass flag the means are taken from the task, otherwise they are computed
          // from the weighted observations.
          const u64 method = SS_METHOD_FAST | (given ? u64(SS_METHOD_TWO_PASS) : 0);
          ASSERT_EQ(this->deviations(&task, both, method, core_services()), SS_OK);
          for (i64 i = 0; i < p; ++i) {
            if (!selection[i]) {
              EXPECT_EQ(of_median[i], -1);
              EXPECT_EQ(of_mean[i], -1);
              continue;
            }
            std::vector<double> v(n), distances(n);
            double sum = 0, weight = 0, sum_of_distances = 0;
            auto weight_of = [&](i64 j) { return n > 1 ? double(task.weights[j]) : 1.0; };
            for (i64 j = 0; j < n; ++j) {
              v[j] = task(i, j);
              sum += weight_of(j) * v[j];
              weight += weight_of(j);
            }
            // The median ignores the weights, the mean uses them. For the values 1, 2, 4 with
            // weights 1, 2, 3 the median is 2 and the median deviation 1, while the mean is 17/6
            // and the mean deviation 7/6.
            const double middle = median(v), mean = given ? double(means[i]) : sum / weight;
            for (i64 j = 0; j < n; ++j) {
              distances[j] = std::abs(v[j] - middle);
              sum_of_distances += weight_of(j) * std::abs(v[j] - mean);
            }
            EXPECT_NEAR(of_median[i], median(distances), this->tolerance);
            EXPECT_NEAR(of_mean[i], sum_of_distances / weight, this->tolerance);
          }
        }
      }
    }
  }
}

TYPED_TEST(Robust, AbsoluteDeviationsRefuseWhatIsMissing) {
  using T = TypeParam;
  const i32 zero = 0, one = 1, layout = rows;
  const T x = 3;
  T of_median = 5, of_mean = 5;
  SSTask task{};
  u64 estimates = SS_EST_MEDIAN_ABS_DEVIATION | SS_EST_MEAN_ABS_DEVIATION, method = SS_METHOD_TWO_PASS;
  // Captures by reference, so each call sees the task, the estimates and the method as they are at
  // that moment.
  auto expect = [&](i32 status) { EXPECT_EQ(this->deviations(&task, estimates, method, core_services()), status); };
  task.dimension = &zero;
  task.observation_count = &zero;
  // Each step mends just what the last status complained of. Reordering the checks in the routine
  // changes which status comes first and breaks this sequence.
  expect(SS_ERR_DIMENSION);
  task.dimension = &one;
  expect(SS_ERR_OBSERVATION_COUNT);
  task.observation_count = &one;
  expect(SS_ERR_STORAGE_POINTER);
  task.observation_storage = &one;
  expect(SS_ERR_STORAGE);
  task.observation_storage = &layout;
  expect(SS_ERR_OBSERVATIONS);
  task.observations = &x;
  expect(SS_ERR_MEDIAN_ABS_DEVIATION);
  task.median_abs_deviation = &of_median;
  // The two-pass flag says where the mean comes from but names no algorithm, so alone it is not a
  // method.
  expect(SS_ERR_METHOD);
  method = SS_METHOD_FAST;
  EXPECT_EQ(of_median, 5);
  // The median deviation is already computed when the missing result for the mean deviation is
  // noticed. Its value, 0 for a single observation, is therefore written although the call fails.
  expect(SS_ERR_MEAN_ABS_DEVIATION);
  task.mean_abs_deviation = &of_mean;
  EXPECT_EQ(of_median, 0);
  method |= SS_METHOD_TWO_PASS;
  expect(SS_ERR_MEAN);
  method = SS_METHOD_FAST;
  // Reset, so that the 0 expected below must come from the call that finally succeeds.
  of_median = 5;
  expect_no_memory([&] { return this->deviations(&task, estimates, method, core_services()); });
  EXPECT_EQ(of_median, 0);
  EXPECT_EQ(of_mean, 0);
}

// A range of observations, in both layouts and with many variables.
TYPED_TEST(Robust, MahalanobisDistances) {
  using T = TypeParam;
  for (i64 p : {1, 3, 150}) {
    for (i64 storage : {rows, columns}) {
      Data<T> task(p, 200, storage);
      const i64 first = 3, end = 190;
      // The lower triangle holds 1e30, so reading it would spoil the result visibly. There is one
      // distance more than needed, to catch a write past the end.
      std::vector<T> centre(p), inverse(p * p, T(1e30)), distances(end - first + 1, T(-1));
      for (i64 i = 0; i < p; ++i) {
        centre[i] = T(i % 3);
        for (i64 k = i; k < p; ++k) inverse[i * p + k] = i == k ? T(p) : T(1) / T(1 + i + k);
      }
      // The range is half open: 3 to 190 covers the observations 3 to 189, which gives 187
      // distances, stored from index 0 on.
      task.mahalanobis = {&first, &end, centre.data(), inverse.data(), distances.data(), nullptr, {}, nullptr};
      ASSERT_EQ(this->distances(&task, 0, 0, nullptr), SS_OK);
      for (i64 j = first; j < end; ++j) {
        double square = 0;
        for (i64 i = 0; i < p; ++i) {
          for (i64 k = 0; k < p; ++k) {
            square += double(inverse[std::min(i, k) * p + std::max(i, k)]) * (task(i, j) - centre[i]) *
                      (task(k, j) - centre[k]);
          }
        }
        // A ratio, because the distances grow with the number of variables and an absolute error
        // would mean something different for 1 and for 150.
        ASSERT_NEAR(distances[j - first] / std::sqrt(square), 1, this->tolerance) << p << ' ' << j;
      }
      EXPECT_EQ(distances.back(), -1);
    }
  }
}

TYPED_TEST(Robust, FindsOutliers) {
  using T = TypeParam;
  for (i64 p : {1, 4, 12}) {
    for (i64 storage : {rows, columns}) {
      for (T start : {T(1.7), T(2)}) {
        // One observation in a hundred is an outlier for the first start and one in five for the
        // second.
        const i64 n = 3000, outliers = start < 2 ? 30 : 600;
        Data<T> task(p, n, storage, outliers);
        if (p == 4) task.weigh();
        const T parameters[] = {start, T(0.001), T(0.001)};
        const i64 count = 3;
        std::vector<T> weights(n, T(-1));
        task.outlier_params = parameters;
        task.outlier_param_count = &count;
        task.outlier_weights = weights.data();
        ASSERT_EQ(this->outliers(&task, 0, SS_METHOD_BACON | SS_METHOD_FAST, core_services()), SS_OK);
        i64 lost = 0;
        for (i64 j = 0; j < n; ++j) {
          if (j < outliers) {
            ASSERT_EQ(weights[j], 0) << j;
          } else if (weights[j] == 0) {
            ++lost;
          } else {
            // What is kept returns its own weight, or 1 if the task has no weights.
            ASSERT_EQ(weights[j], p == 4 ? task.weights[j] : T(1));
          }
        }
        // An alpha of 0.001 should cost about 3 of 2970 good observations, so 20 leaves ample
        // room.
        EXPECT_LT(lost, 20) << p;
        const std::vector<T> on_threads = weights;
        core_set_threads(1);
        ASSERT_EQ(this->outliers(&task, 0, SS_METHOD_BACON, core_services()), SS_OK);
        // Exact equality: neither the number of threads nor the fast flag may change a single
        // weight.
        EXPECT_EQ(weights, on_threads);
        core_set_threads(0);
      }
    }
  }
}

// The weights that BACON gives, from a start or, when a parameter is missing, by its defaults.
template <class T> std::vector<T> bacon(Data<T>& task, int start = 0, T alpha = T(0.05), T least_change = T(0.005)) {
  const T parameters[] = {T(start), alpha, least_change};
  // With start 0 the count is 2, so the defaults apply and neither alpha nor least_change has any
  // effect.
  const i64 count = start ? 3 : 2;
  std::vector<T> weights(task.n, T(-1));
  // These point to locals. After the return the task needs new parameters before outliers is
  // called on it again other than through this function.
  task.outlier_params = parameters;
  task.outlier_param_count = &count;
  task.outlier_weights = weights.data();
  EXPECT_EQ(Routines<T>::outliers(&task, 0, SS_METHOD_BACON, core_services()), SS_OK);
  return weights;
}

// Ten observations of mean 0 and variance 10/9, and one more, which is an outlier from
// (1 + (p + 1) / (n - p) + 2 / (n - 1 - 3 p)) chi on: chi is 1.96 for the default alpha.
TYPED_TEST(Robust, OutliersBeginAtTheirLimit) {
  using T = TypeParam;
  // With p = 1 and n = 11 the factor is 1 + 2/10 + 2/7 = 1.486, and the limit comes to about 3.07.
  const double limit = (1 + 2.0 / 10 + 2.0 / 7) * 1.959964 * std::sqrt(10.0 / 9);
  for (double factor : {0.999, 1.001}) {
    Data<T> task(1, 11, rows);
    // Four values of -sqrt(1.25), four of sqrt(1.25) and two of 0 have the sum 0 and the sum of
    // squares 10, hence the variance 10/9.
    for (i64 j = 0; j < 10; ++j) task.x[j] = T(j < 4 ? -1 : j < 8 ? 1 : 0) * T(std::sqrt(1.25));
    task.x[10] = T(factor * limit);
    // The comparison yields 1 just below the limit, which is the weight of a kept observation, and
    // 0 just above it.
    EXPECT_EQ(bacon(task)[10], factor < 1) << factor;
  }
}

// The search comes from the 11 observations between 8 and 12 to the 13 between 7 and 13. If 2 in 11 are hardly a
// change, it ends there.
TYPED_TEST(Robust, OutliersLieBeyondASubsetThatHardlyGrows) {
  using T = TypeParam;
  Data<T> task(1, 16, rows);
  // As many values as before, so they go into the buffer that the task already points to.
  task.x = {6, 7, 8, 8, 9, 10, 10, 10, 10, 10, 11, 12, 12, 13, 14, 30};
  // The growth is 2/11 = 0.182. A least change of 0.17 lets the search go on until just 30 is out,
  // while 0.19 stops it at the 13 and leaves out 6, 14 and 30.
  for (auto [least_change, outliers] : {std::pair{0.17, 1}, {0.19, 3}}) {
    const std::vector<T> weights = bacon(task, SS_BACON_INIT_MEDIAN, T(0.05), T(least_change));
    EXPECT_EQ(std::count(weights.begin(), weights.end(), 0), outliers) << least_change;
  }
}

// The defaults also stand in for what is out of range.
TYPED_TEST(Robust, OutliersByDefaultParameters) {
  using T = TypeParam;
  Data<T> task(2, 1000, rows, 50);
  // The values 0.3 and 1 are not passed on, as start 0 shortens the parameter list. This run is
  // therefore the one with pure defaults.
  const std::vector<T> expected = bacon(task, 0, T(0.3), T(1));
  EXPECT_EQ(bacon(task, SS_BACON_INIT_MEDIAN), expected);
  EXPECT_EQ(bacon(task, SS_BACON_INIT_MEDIAN, T(5), T(0)), expected);
  EXPECT_EQ(bacon(task, SS_BACON_INIT_MEDIAN, T(-0.1), T(-1)), expected);
}

// With Kelvin beside Celsius, only rounding errors keep the covariance from being singular.
TYPED_TEST(Robust, OutliersAreTheSameInAnyOrderOfColumns) {
  using T = TypeParam;
  for (i64 n = 180; n < 240; ++n) {
    Data<T> task(3, n, rows, 10);
    for (i64 j = 0; j < n; ++j) task.x[j] = task.x[n + j] + T(273.15);
    const std::vector<T> expected = bacon(task);
    // In row storage a variable is a block of n values, so rotating by n moves the first column to
    // the end. The weights belong to observations and need no reordering.
    std::rotate(task.x.begin(), task.x.begin() + n, task.x.end());
    EXPECT_EQ(bacon(task), expected) << n;
  }
}

TYPED_TEST(Robust, OutliersAreTheSameAtAnyScale) {
  using T = TypeParam;
  for (i64 p : {1, 2, 3, 4}) {
    Data<T> task(p, 200, columns, 30);
    const std::vector<T> x = task.x, expected = bacon(task);
    // The exponents are 42 and -41 for float, 341 and -340 for double. Squares stay within range,
    // but fixed thresholds would fail.
    for (int exponent : {std::numeric_limits<T>::max_exponent / 3, std::numeric_limits<T>::min_exponent / 3}) {
      // Starts from the saved values, so that the second exponent is not applied on top of the
      // first.
      std::transform(x.begin(), x.end(), task.x.begin(), [=](T v) { return std::ldexp(v, exponent); });
      const std::vector<T> weights = bacon(task);
      EXPECT_EQ(std::count(weights.begin(), weights.begin() + 30, 0), 30) << p << " variables of 2^" << exponent;
      EXPECT_NEAR(std::count(weights.begin(), weights.end(), 0), std::count(expected.begin(), expected.end(), 0), 5);
    }
  }
}

// The first value is finite but its square overflows. NaN comes with both signs, which the test
// tells apart by signbit, since a comparison with 0 cannot.
template <class T>
constexpr T wild_values[] = {std::numeric_limits<T>::max() / 4, infinity<T>, -infinity<T>, not_a_number<T>,
                             -not_a_number<T>};

TYPED_TEST(Robust, WildValuesAreOutliers) {
  using T = TypeParam;
  for (i64 p : {1, 3, 5}) {
    for (int start : {SS_BACON_INIT_MAHALANOBIS, SS_BACON_INIT_MEDIAN}) {
      for (T wild : wild_values<T>) {
        Data<T> task(p, p == 5 ? 2000 : 200, rows);
        if (p == 3) task.weigh();
        // The reference run puts an ordinary large value of the same sign in the same two places:
        // the first variable of the first observation and the last variable of the last.
        task.x[0] = task.x.back() = T(1e4) * (std::signbit(wild) ? -1 : 1);
        const std::vector<T> expected = bacon(task);
        task.x[0] = task.x.back() = wild;
        const std::vector<T> weights = bacon(task, start);
        // Weights are not negative, so a sum of 0 means that both are outliers.
        EXPECT_EQ(weights[0] + weights.back(), 0) << wild;
        EXPECT_NEAR(std::count(weights.begin(), weights.end(), 0), std::count(expected.begin(), expected.end(), 0), 3)
            << wild;
      }
    }
  }
}

// Many of the observations in the middle are the same.
TYPED_TEST(Robust, OutliersAmongWholeNumbers) {
  using T = TypeParam;
  for (i64 p : {1, 2}) {
    Data<T> task(p, 3000, columns, 100);
    for (T& value : task.x) value = std::round(value);
    const std::vector<T> weights = bacon(task);
    EXPECT_EQ(std::count(weights.begin(), weights.begin() + 100, 0), 100);
    // That is 100 outliers and about 580 of the other 2900, with some margin.
    EXPECT_LT(std::count(weights.begin(), weights.end(), 0), 750);  // a fifth of the others goes too
  }
}

// Data as people note them down. The first twentieth of most are outliers, and few of the others may go with them.
TYPED_TEST(Robust, OutliersAmongEverydayData) {
  using T = TypeParam;
  // Shared by all cases and not seeded again, so the two starts see different tables. Adding or
  // moving a case changes the numbers of those after it.
  std::mt19937 engine(7);
  std::normal_distribution<double> normal;
  std::uniform_real_distribution<double> uniform;
  auto shifted = [&](bool is_outlier) { return normal(engine) + (is_outlier ? 12 : 0); };
  const struct {
    const char* name;
    i64 p, n;
    std::function<void(bool is_outlier, double* values)> observe;
  } cases[] = {
      {"normal numbers and an age in whole years", 3, 30'000,
       [&](bool is_outlier, double* v) {
         v[0] = shifted(is_outlier);
         v[1] = shifted(is_outlier);
         v[2] = std::floor(20 + 60 * uniform(engine));
       }},
      {"a constant", 2, 30'000,
       [&](bool is_outlier, double* v) {
         v[0] = shifted(is_outlier);
         v[1] = 273.15;
       }},
      {"a constant with outliers", 2, 60,
       [&](bool is_outlier, double* v) {
         v[0] = normal(engine);
         v[1] = is_outlier ? 400 : 273.15;
       }},
      {"a count that is mostly 0", 1, 1000,
       [&](bool is_outlier, double* v) { v[0] = is_outlier ? 50 : uniform(engine) < 0.1; }},
      {"yes or no", 2, 1000,
       [&](bool is_outlier, double* v) {
         v[0] = shifted(is_outlier);
         v[1] = uniform(engine) < 0.3;
       }},
      {"seconds of a day when jobs came, began and ended", 3, 1000,
       [&](bool is_outlier, double* v) {
         v[0] = std::floor(86400 * uniform(engine));
         // Start and end follow from the time before them, so the columns are strongly correlated.
         // An outlier began 720 seconds later than usual, which is little compared with the range
         // of a day.
         v[1] = v[0] + 300 + 60 * shifted(is_outlier);
         v[2] = v[1] + 30 + 5 * normal(engine);
       }},
      {"the same three times", 3, 1000, [&](bool is_outlier, double* v) { v[0] = v[1] = v[2] = shifted(is_outlier); }},
  };
  for (const auto& [name, p, n, observe] : cases) {
    for (int start : {SS_BACON_INIT_MAHALANOBIS, SS_BACON_INIT_MEDIAN}) {
      // Each start is paired with one layout, which covers both layouts without doubling the runs.
      Data<T> task(p, n, start == SS_BACON_INIT_MEDIAN ? rows : columns);
      const i64 outliers = n / 20;
      for (i64 j = 0; j < n; ++j) {
        double values[3];
        observe(j < outliers, values);
        for (i64 i = 0; i < p; ++i) task.x[task.place(i, j)] = T(values[i]);
      }
      const std::vector<T> weights = bacon(task, start);
      EXPECT_EQ(std::count(weights.begin(), weights.begin() + outliers, 0), outliers) << name;
      EXPECT_LT(std::count(weights.begin() + outliers, weights.end(), 0), n / 5) << name << ' ' << start;
    }
  }
}

// The first observation alone has another value of a variable that hardly varies: one of twelve sensors, and whole
// degrees beside a switch.
TYPED_TEST(Robust, OutliersInSteadyColumns) {
  using T = TypeParam;
  std::mt19937 engine(7);
  std::normal_distribution<double> normal;
  for (int table = 0; table < 20; ++table) {
    Data<T> sensors(12, 1000, columns), room(2, 20, rows);
    for (T& value : sensors.x) value = T(normal(engine));
    // The other values of this sensor are identical, so its variance among the good observations
    // is 0 and any scale by it would have to cope with that.
    for (i64 j = 0; j < sensors.n; ++j) sensors.x[sensors.place(5, j)] = T(j == 0 ? 40 : 12.6);
    for (i64 j = 0; j < room.n; ++j) {
      room.x[j] = T(j == 0 ? 350 : std::round(20 + normal(engine)));
      room.x[room.n + j] = engine() % 2;
    }
    // Dividing 0.05 by the number of observations keeps the expected number of false outliers in a
    // whole table at about 0.05. Only the first weight is checked, though.
    EXPECT_EQ(bacon(sensors, SS_BACON_INIT_MEDIAN, T(0.05 / 1000))[0], 0) << table;
    EXPECT_EQ(bacon(room)[0], 0) << table;
  }
}

// Their covariance is nearly singular. The first observations break the relation of the columns, but no value alone is
// unusual.
TYPED_TEST(Robust, OutliersAmongRelatedColumns) {
  using T = TypeParam;
  std::mt19937 engine(7);
  std::normal_distribution<double> normal;
  auto observe_invoice = [&](bool is_outlier, double* v) {
    for (i64 i = 0; i < 3; ++i) v[i] = 100 + 20 * normal(engine);
    // The total is off by 5 while it varies by about 35 by itself, so it stands out only against
    // the sum of the other three.
    v[3] = v[0] + v[1] + v[2] + (is_outlier ? 5 : 0);
  };
  auto observe_thermometers = [&](bool is_outlier, double* v) {
    v[0] = 20 + 5 * normal(engine);
    // The thermometers differ by about 0.01, so an offset of 0.1 is ten times the usual difference
    // but a fiftieth of the spread of either column.
    v[1] = v[0] + 0.01 * normal(engine) + (is_outlier ? 0.1 : 0);
  };
  const struct {
    const char* name;
    i64 p, outliers;
    std::function<void(bool is_outlier, double* values)> observe;
  } cases[] = {{"many wrong totals", 4, 20, observe_invoice},
               {"a wrong total", 4, 1, observe_invoice},
               {"thermometers", 2, 20, observe_thermometers}};
  for (const auto& [name, p, outliers, observe] : cases) {
    for (int table = 0; table < 20; ++table) {
      Data<T> task(p, 1000, columns);
      for (i64 j = 0; j < task.n; ++j) {
        double values[4];
        observe(j < outliers, values);
        // In column storage the p values of an observation lie next to each other, starting at j *
        // p.
        std::copy_n(values, p, task.x.begin() + j * p);
      }
      for (int start : {SS_BACON_INIT_MAHALANOBIS, SS_BACON_INIT_MEDIAN}) {
        for (T alpha : {T(0.05), T(0.001)}) {
          const std::vector<T> weights = bacon(task, start, alpha);
          EXPECT_EQ(std::count(weights.begin(), weights.begin() + outliers, 0), outliers) << name << ' ' << table;
          EXPECT_LT(std::count(weights.begin(), weights.end(), 0), task.n / 3) << name;
        }
      }
    }
  }
}

// Of 170 students, to the half centimetre: how many have a hand span of 13, 13.5, and so on. The nearest to the median
// are all the same.
TYPED_TEST(Robust, MostHandSpansAreNoOutliers) {
  const int counts[] = {2, 0, 1, 0, 1, 3, 5, 6, 14, 22, 20, 20, 15, 13, 12, 8, 6, 5, 7, 4, 6};
  Data<TypeParam> spans(1, 170, rows);
  // Clearing keeps the capacity and the counts add up to exactly 170, so the inserted values fill
  // the buffer that the task points to. Other counts must keep that sum.
  spans.x.clear();
  for (double span = 13; int count : counts) {
    spans.x.insert(spans.x.end(), count, TypeParam(span));
    span += 0.5;
  }
  const std::vector<TypeParam> weights = bacon(spans);
  // The 85th and 86th value are both 18.5, among 20 equal ones. A spread taken from those nearest
  // to the median would be 0 and would drop everything else, yet more than half has to stay.
  EXPECT_GT(std::count(weights.begin(), weights.end(), 1), 85);
}

// Steady temperatures and air pressures with one decimal.
TYPED_TEST(Robust, OutliersInTenthsAreThoseInWholeNumbers) {
  using T = TypeParam;
  std::mt19937 engine(7);
  std::normal_distribution<double> normal;
  for (double middle : {212.7, 10131.7}) {
    Data<T> tenths(1, 300, rows), whole(1, 300, rows);
    for (i64 j = 0; j < whole.n; ++j) {
      whole.x[j] = T(std::round(middle + 0.4 * normal(engine)));
      // Tenths such as 21.3 are not exact in binary, so equal steps come out slightly unequal.
      // Ties must be recognised all the same, as the weights have to match exactly.
      tenths.x[j] = whole.x[j] / 10;
    }
    const T alpha = T(0.05 / 300);
    EXPECT_EQ(bacon(tenths, SS_BACON_INIT_MEDIAN, alpha), bacon(whole, SS_BACON_INIT_MEDIAN, alpha)) << middle;
  }
}

// If those are most of all, any other is an outlier. A variance out of range gives no answer at all.
TYPED_TEST(Robust, OutliersAreNotHiddenByTiesOrOverflow) {
  using T = TypeParam;
  Data<T> ties(2, 100, columns, 5);
  // In column storage the first ten values are the five outliers. The other 95 observations are
  // all identical and have no variance at all.
  std::fill(ties.x.begin() + 10, ties.x.end(), T(5));
  const std::vector<T> weights = bacon(ties);
  EXPECT_EQ(std::count(weights.begin(), weights.begin() + 5, 0), 5);

  Data<T> alike(2, 24, rows);  // outliers that nearly agree, beside a date
  for (i64 j = 0; j < 24; ++j) {
    alike.x[j] = j < 3 ? T(540 + j) : T(0);
    alike.x[24 + j] = 20261228;
  }
  EXPECT_EQ(std::ranges::count(bacon(alike), 0), 3);

  Data<T> huge(1, 1000, rows, 10);
  // The spread is then several times the square root of the largest number, so the variance
  // overflows.
  for (T& value : huge.x) value *= 4 * std::sqrt(std::numeric_limits<T>::max());
  std::vector<T> results(1000);
  huge.outlier_weights = results.data();
  EXPECT_EQ(this->outliers(&huge, 0, SS_METHOD_BACON, core_services()), SS_ERR_COVARIANCE_RANK);
}

// Be they in the middle of the others or nowhere.
TYPED_TEST(Robust, OutliersIgnoreWhatHasNoWeight) {
  using T = TypeParam;
  for (int start : {SS_BACON_INIT_MAHALANOBIS, SS_BACON_INIT_MEDIAN}) {
    // For equal p and the same outliers, the first 60 observations of both are identical, which
    // makes the results comparable.
    Data<T> some(2, 60, columns, 3), more(2, 120, columns, 3);
    some.weigh();
    more.weigh();
    std::fill(more.weights.begin() + 60, more.weights.end(), T(0));
    std::fill(more.x.begin() + 120, more.x.end(), T(3));
    // A value without weight may even be NaN, and must not reach any sum.
    more.x.back() = not_a_number<T>;
    std::vector<T> expected = bacon(some, start);
    // The added entries are 0, as an observation that had no weight gets none.
    expected.resize(120);
    EXPECT_EQ(bacon(more, start), expected);
  }
  Data<T> few(1, 5, rows);
  few.weigh();
  few.x.assign({1, 2, 3, 4, 2.5});
  few.weights.assign({1, 1, 1, 1, 0});
  // Nothing is an outlier here, so the weights come back unchanged, including the 0 of the value
  // in the middle.
  EXPECT_EQ(bacon(few), few.weights);
}

// As for later calls that shall do without the outliers. If there is no answer, the weights stay.
TYPED_TEST(Robust, OutliersLoseTheirWeightInPlace) {
  using T = TypeParam;
  Data<T> apart(2, 200, columns, 10), task(2, 200, columns, 10);
  apart.weigh();
  task.weigh();
  const std::vector<T> expected = bacon(apart);
  EXPECT_EQ(std::count(expected.begin(), expected.begin() + 10, 0), 10);
  // Input and output are the same array. The routine must not overwrite a weight that it still
  // needs, which the comparison with the separate run shows.
  task.outlier_weights = task.weights.data();
  EXPECT_EQ(this->outliers(&task, 0, SS_METHOD_BACON, core_services()), SS_OK);
  EXPECT_EQ(task.weights, expected);
  // Equal observations have no spread, so the call fails, and it must do so without having touched
  // the shared array.
  std::fill(task.x.begin(), task.x.end(), T(5));
  EXPECT_EQ(this->outliers(&task, 0, SS_METHOD_BACON, core_services()), SS_ERR_COVARIANCE_RANK);
  EXPECT_EQ(task.weights, expected);
}

TYPED_TEST(Robust, OutliersRefuseWhatIsMissing) {
  using T = TypeParam;
  Data<T> task(3, 14, 0);
  const void* const x = task.observations;
  std::vector<T> weights(100, T(-1));
  u64 method = SS_METHOD_FAST;
  auto expect = [&](i32 status) { EXPECT_EQ(this->outliers(&task, 0, method, core_services()), status); };
  task.p = 0;
  expect(SS_ERR_DIMENSION);
  task.p = 3;
  // For three variables 14 observations are too few and 15 are enough to pass this check.
  expect(SS_ERR_OBSERVATION_COUNT);
  // More than x holds, so the calls that follow must be refused before they read the observations.
  task.n = 15;
  task.observation_storage = nullptr;
  // A missing storage pointer has the same status here as a bad value. The deviations and the
  // robust covariance report it as a status of its own.
  expect(SS_ERR_STORAGE);
  task.observation_storage = &task.storage;
  // Exactly one layout has to be named, so both flags together are refused like none.
  task.storage = rows | columns;
  expect(SS_ERR_STORAGE);
  task.storage = rows;
  expect(SS_ERR_OUTLIER_WEIGHTS);
  task.outlier_weights = weights.data();
  expect(SS_ERR_METHOD);
  method = SS_METHOD_BACON;
  task.observations = nullptr;
  expect(SS_ERR_OBSERVATIONS);
  task.observations = x;
  EXPECT_EQ(weights[0], -1);

  Data<T> all(3, 100, rows);
  all.outlier_weights = weights.data();
  expect_no_memory([&] { return this->outliers(&all, 0, SS_METHOD_BACON, core_services()); });
  std::fill(all.x.begin(), all.x.end(), T(0));
  EXPECT_EQ(this->outliers(&all, 0, SS_METHOD_BACON, core_services()), SS_ERR_COVARIANCE_RANK);
}

template <class T> struct RobustData : Data<T> {
  i64 form = SS_MATRIX_FULL, count = 4;
  // In order: the breakdown point, alpha, the change at which the iteration ends, and the largest
  // number of steps. The vector mean hides the pointer of that name in the task.
  std::vector<T> mean, covariance, parameters = {T(0.5), T(0.001), T(1e-4), T(200)};

  // The results start at -7, so that a test can tell whether a refused call wrote to them.
  RobustData(i64 p, i64 n, i64 storage, i64 outliers)
      : Data<T>(p, n, storage, outliers), mean(p, T(-7)), covariance(p * p, T(-7)) {
    this->robust_mean = mean.data();
    this->robust_covariance = covariance.data();
    this->robust_storage = &form;
    this->robust_params = parameters.data();
    this->robust_param_count = &count;
  }
};

// The result is the mean and covariance of observations weighted by its own distances. The constants of the weights are
// for these numbers of variables and observations.
TYPED_TEST(Robust, CovarianceSolvesItsEquations) {
  using T = TypeParam;
  const i64 p = 5, n = 1000;
  const struct {
    i64 storage;
    // An observation has the full weight up to the translation and none beyond translation plus
    // width, which is 4.5294 in the first case and 3.8841 in the second.
    double breakdown, alpha, translation, width;
  } cases[] = {{rows, 0.5, 0.001, 0.5841, 3.9453}, {columns, 0.4, 0.01, 3.0613, 0.8228}};
  for (const auto& [storage, breakdown, alpha, translation, width] : cases) {
    RobustData<T> task(p, n, storage, 200);
    task.parameters[0] = T(breakdown);
    task.parameters[1] = T(alpha);
    ASSERT_EQ(this->robust(&task, 0, SS_METHOD_TBS, core_services()), SS_OK);
    std::vector<T> inverse = task.covariance;
    ASSERT_EQ(this->invert(p, inverse.data()), SS_OK);
    std::vector<double> distances(n), weights(n), mean(p), covariance(p * p);
    for (i64 j = 0; j < n; ++j) {
      double square = 0;
      for (i64 i = 0; i < p; ++i) {
        for (i64 k = 0; k < p; ++k) {
          square +=
              (task(i, j) - task.mean[i]) * inverse[std::min(i, k) * p + std::max(i, k)] * (task(k, j) - task.mean[k]);
        }
      }
      distances[j] = std::sqrt(square);
    }
    std::vector<double> sorted = distances;
    std::sort(sorted.begin(), sorted.end());
    // For these numbers it is 503. The scale makes the 503rd smallest distance equal to the chi
    // quantile at 503/1001, so that the distances fit the constants above.
    const i64 rank = (n + p + 1) / 2;
    const double scale = std::sqrt(__kivdChi2ICDF(p, double(rank) / (n + 1))) / sorted[rank - 1];
    double sum = 0, squares = 0;
    for (i64 j = 0; j < n; ++j) {
      // In the first case a distance of 2.5 gives u = 0.486 and the weight (1 - 0.236)^2 = 0.58.
      const double d = distances[j] * scale, u = std::clamp((d - translation) / width, 0.0, 1.0);
      weights[j] = (1 - u * u) * (1 - u * u);
      sum += weights[j];
      squares += weights[j] * d * d;
    }
    // A fifth of the observations are outliers, and each must have a weight of exactly 0 and not
    // just a small one.
    EXPECT_EQ(std::accumulate(weights.begin(), weights.begin() + 200, 0.0), 0);
    for (i64 i = 0; i < p; ++i) {
      for (i64 j = 0; j < n; ++j) mean[i] += weights[j] * task(i, j) / sum;
      EXPECT_NEAR(task.mean[i], mean[i], 2e-3 * (i + 1));
    }
    // Needs the finished means, hence a loop of its own after that over the means.
    for (i64 i = 0; i < p; ++i) {
      for (i64 k = 0; k < p; ++k) {
        double expected = 0;
        for (i64 j = 0; j < n; ++j) {
          expected += p / squares * weights[j] * (task(i, j) - mean[i]) * (task(k, j) - mean[k]);
        }
        EXPECT_NEAR(task.covariance[i * p + k], expected, 2e-3 * (i + 1) * (k + 1));
      }
    }
  }
}

// Each variable in units of its own. The last one is constant, in most cases but for an outlier.
TYPED_TEST(Robust, UnitsDontMatter) {
  using T = TypeParam;
  for (i64 p : {2, 3, 5}) {
    const i64 n = 400;
    RobustData<T> plain(p, n, rows, 60), scaled(p, n, rows, 60);
    std::fill(plain.x.end() - n, plain.x.end(), T(273.15));
    if (p > 2) plain.x.back() = 400;
    // The exponents are 0, -18, 18, -20 and 36. Powers of two scale without rounding, so the
    // results can be compared for equality.
    auto exponent = [](i64 i) { return int(i % 2 ? -17 - i : 9 * i); };
    for (i64 k = 0; k < p * n; ++k) scaled.x[k] = std::ldexp(plain.x[k], exponent(k / n));
    EXPECT_EQ(bacon(scaled, SS_BACON_INIT_MAHALANOBIS), bacon(plain, SS_BACON_INIT_MAHALANOBIS)) << p;

    ASSERT_EQ(this->robust(&plain, 0, SS_METHOD_TBS, core_services()), SS_OK);
    ASSERT_EQ(this->robust(&scaled, 0, SS_METHOD_TBS, core_services()), SS_OK);
    EXPECT_EQ(plain.mean[p - 1], T(273.15));
    // The variance is exactly 0 even when the column has its one outlier, which must therefore
    // have no influence at all.
    EXPECT_EQ(plain.covariance.back(), 0);
    for (i64 i = 0; i < p; ++i) {
      EXPECT_EQ(std::ldexp(plain.mean[i], exponent(i)), scaled.mean[i]);
      for (i64 k = 0; k < p; ++k) {
        // A covariance scales with both variables, so the exponents add up: for the variables 1
        // and 2 they cancel.
        EXPECT_EQ(std::ldexp(plain.covariance[i * p + k], exponent(i) + exponent(k)), scaled.covariance[i * p + k]);
      }
    }
  }
}

// The difference of Kelvin and Celsius is but a rounding error, and says nothing about an observation.
TYPED_TEST(Robust, CovarianceIsTheSameInAnyOrderOfColumns) {
  using T = TypeParam;
  for (i64 n = 20; n < 40; ++n) {
    RobustData<T> task(3, n, rows, 2), rotated(3, n, rows, 2);
    for (i64 j = 0; j < n; ++j) task.x[j] = task.x[n + j] + T(273.15);
    std::rotate_copy(task.x.begin(), task.x.begin() + n, task.x.end(), rotated.x.begin());
    ASSERT_EQ(this->robust(&task, 0, SS_METHOD_TBS, core_services()), SS_OK);
    ASSERT_EQ(this->robust(&rotated, 0, SS_METHOD_TBS, core_services()), SS_OK);
    // Rotation makes variable 1 the first one, and its variance in the unrotated 3 by 3 matrix is
    // element 4.
    EXPECT_NEAR(rotated.covariance[0] / task.covariance[4], 1, this->tolerance) << n;
  }
}

TYPED_TEST(Robust, CovarianceByDefaultParameters) {
  using T = TypeParam;
  RobustData<T> task(5, 500, columns, 50);
  auto covariance_with = [&](std::vector<T> parameters) {
    task.parameters = parameters;
    // The assignment may have moved the buffer, so the pointer has to be renewed along with the
    // count.
    task.robust_params = task.parameters.data();
    task.count = i64(parameters.size());
    EXPECT_EQ(this->robust(&task, 0, SS_METHOD_TBS, core_services()), SS_OK);
    return task.covariance;
  };
  // These are the defaults written out. Too short a list, or values out of range, must lead to
  // exactly the same matrix.
  const std::vector<T> expected = covariance_with({T(0.495), T(0.001), T(0.001), 100});
  EXPECT_EQ(covariance_with({}), expected);
  EXPECT_EQ(covariance_with({T(0.1), T(0.1), 100}), expected);  // one too few
  EXPECT_EQ(covariance_with({T(0.6), 1, 0, -1}), expected);
  EXPECT_EQ(covariance_with({T(0.6), 0, 0, -1}), expected);

  // Who accepts any change gets a single step.
  const std::vector<T> after_one = covariance_with({T(0.495), T(0.001), T(0.001), 1});
  EXPECT_NE(after_one, expected);
  EXPECT_EQ(covariance_with({T(0.495), T(0.001), 100, 100}), after_one);
}

TYPED_TEST(Robust, CovarianceInItsForms) {
  using T = TypeParam;
  for (i64 p : {1, 2, 7}) {  // two variables get weights of 1 and 0
    RobustData<T> task(p, 2000, rows, 60);
    // Cleared first, so that the check after the call sees what the call itself raised.
    std::feclearexcept(FE_DIVBYZERO | FE_INVALID);
    ASSERT_EQ(this->robust(&task, 0, SS_METHOD_TBS, core_services()), SS_OK);
    EXPECT_FALSE(std::fetestexcept(FE_DIVBYZERO | FE_INVALID)) << "some programs trap them";
    double variance = 0;
    for (i64 i = 0; i < p; ++i) {
      // Follows the generator: before scaling the variances are 1, 1.36, 1.4896 and so on, and the
      // factor (i + 1)^2 makes the second one 5.44.
      variance = 1 + 0.36 * variance;
      EXPECT_NEAR(task.mean[i], 3, 0.2 * (i + 1)) << p;
      EXPECT_NEAR(task.covariance[i * (p + 1)] / (variance * (i + 1) * (i + 1)), 1, 0.25) << p;
    }
    const std::vector<T> full = task.covariance;
    core_set_threads(1);
    for (i64 form : {SS_MATRIX_PACKED_L, SS_MATRIX_PACKED_U}) {
      task.form = form;
      ASSERT_EQ(this->robust(&task, 0, SS_METHOD_TBS, core_services()), SS_OK);
      const T* packed = task.covariance.data();
      for (i64 i = 0; i < p; ++i) {
        // The packed forms go row by row, the lower from column 0 to the diagonal and the upper
        // from the diagonal to the end. For two variables that is c00, c10, c11 or c00, c01, c11.
        for (i64 k = form == SS_MATRIX_PACKED_L ? 0 : i; k < (form == SS_MATRIX_PACKED_L ? i + 1 : p); ++k) {
          EXPECT_NEAR(*packed++, full[i * p + k], 10 * this->tolerance * (i + 1) * (k + 1));
        }
      }
    }
    core_set_threads(0);
  }
}

// How far away an outlier lies makes no difference.
TYPED_TEST(Robust, CovarianceStandsWildValues) {
  using T = TypeParam;
  for (i64 p : {1, 3, 5}) {
    auto covariance_with = [&](T outlier) {
      RobustData<T> task(p, 300, columns, 0);
      // Puts one bad value into each of ten observations and goes through the variables in turn,
      // so that no column is spared.
      for (i64 j = 0; j < 300; j += 30) task.x[task.place(j / 30 % p, j)] = outlier;
      EXPECT_EQ(this->robust(&task, 0, SS_METHOD_TBS, core_services()), SS_OK) << outlier;
      return task.covariance;
    };
    const std::vector<T> expected = covariance_with(1000);
    for (T wild : wild_values<T>) {
      const std::vector<T> found = covariance_with(wild);
      for (i64 i = 0; i < p * p; ++i) EXPECT_NEAR(found[i], expected[i], 0.02 * expected.back()) << p << ' ' << wild;
    }
  }
}

// The same observations as floats and as doubles.
TEST(Robust, ManyFloatsGiveWhatDoublesGive) {
  const i64 n = 2'000'000;
  RobustData<float> floats(1, n, rows, 0);
  RobustData<double> doubles(1, n, rows, 0);
  // The assignment runs from right to left, so the doubles take the rounded floats. The sum comes
  // to about 2e8, where neighbouring floats are 16 apart and plain float addition would lose most
  // digits.
  for (i64 j = 0; j < n; ++j) doubles.x[j] = floats.x[j] += 100;
  core_set_threads(1);
  auto find = []<class T>(RobustData<T>& task) {
    T deviation = 0;
    task.mean_abs_deviation = &deviation;
    task.parameters[3] = 2;
    EXPECT_EQ(Routines<T>::deviations(&task, SS_EST_MEAN_ABS_DEVIATION, SS_METHOD_FAST, core_services()), SS_OK);
    EXPECT_EQ(Routines<T>::robust(&task, 0, SS_METHOD_TBS, core_services()), SS_OK);
    const std::vector<T> weights = bacon(task);
    const double outliers = double(std::count(weights.begin(), weights.end(), 0)) / n;
    return std::vector<double>{deviation, task.mean[0], task.covariance[0], outliers};
  };
  const std::vector<double> found = find(floats), expected = find(doubles);
  // The bounds in order are for the mean deviation, the mean, the variance and the share of
  // outliers.
  for (int k = 0; k < 4; ++k) EXPECT_NEAR(found[k], expected[k], k == 1 ? 1e-4 : k == 3 ? 1e-3 : 2e-5) << k;
  core_set_threads(0);
}

TYPED_TEST(Robust, CovarianceRefusesWhatIsMissing) {
  using T = TypeParam;
  RobustData<T> task(2, 40, 0, 0);
  const void* const x = task.observations;
  u64 method = SS_METHOD_FAST;
  auto expect = [&](i32 status) { EXPECT_EQ(this->robust(&task, 0, method, core_services()), status); };
  task.robust_mean = task.robust_covariance = nullptr;
  task.p = 0;
  expect(SS_ERR_DIMENSION);
  task.p = 2;
  // Two variables need more than 4 observations.
  task.n = 4;
  expect(SS_ERR_OBSERVATION_COUNT);
  task.n = 40;
  task.observation_storage = nullptr;
  expect(SS_ERR_STORAGE_POINTER);
  task.observation_storage = &task.storage;
  expect(SS_ERR_STORAGE);
  task.storage = rows;
  expect(SS_ERR_ROBUST_MEAN);
  task.robust_mean = task.mean.data();
  expect(SS_ERR_ROBUST_COVARIANCE);
  task.robust_covariance = task.covariance.data();
  task.robust_storage = nullptr;
  expect(SS_ERR_STORAGE_POINTER);
  task.robust_storage = &task.form;
  task.form = -1;
  expect(SS_ERR_STORAGE);
  task.form = SS_MATRIX_FULL;
  expect(SS_ERR_METHOD);
  method = SS_METHOD_TBS;
  task.observations = nullptr;
  expect(SS_ERR_OBSERVATIONS);
  task.observations = x;
  // None of the refused calls may have written a result.
  EXPECT_EQ(task.mean[0], -7);
  core_set_threads(1);
  expect_no_memory([&] { return this->robust(&task, 0, method, core_services()); });
  // Zero steps is a valid setting, whereas a negative number is replaced by the default.
  task.parameters[3] = 0;  // only the start, which also has nothing to go by if all observations are the same
  std::fill(task.x.begin(), task.x.end(), T(1));
  expect(SS_ERR_TOO_FEW_INLIERS);
}

}  // namespace
