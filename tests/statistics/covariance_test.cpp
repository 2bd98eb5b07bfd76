/*
 * Checks the routines that repair correlation matrices, derive partial covariances and pool
 * covariances over groups, in float and in double. A typical test points a zeroed SSTask at its
 * arrays, calls a routine through the fixture and compares the output with known values or with a
 * plain computation in double. Inputs and references are both laid out by `stored`, which asks
 * `place` for positions, and `expect_near` compares them along with the filler around them. The
 * tests of refusals complete a single task step by step, so they also pin down the order in which
 * arguments are checked.
 */
#include <cmath>
#include <functional>
#include <random>
#include <vector>

#include "statistics/fixture.h"
#include "support/qor_blas.h"

namespace {

template <class T> struct Covariance : StatisticsTest<T> {
  // `expect_near` multiplies this by 1 + |expected|, so it is relative for large values and
  // absolute near zero.
  static constexpr double tolerance = sizeof(T) == 4 ? 2e-5 : 1e-12;
};
TYPED_TEST_SUITE(Covariance, Precisions);

// Each storage's place of element (i, j), or -1 for one that it doesn't hold.
i64 place(i64 form, i64 p, i64 i, i64 j) {
  // Row i of the lower triangle follows 1 + 2 + ... + i elements, so (2, 1) lies at 3 + 1 = 4. In
  // the upper one, earlier rows hold p, p - 1, ... elements: for p = 3, (1, 2) lies at 3 - 0 + 1 =
  // 4 and (2, 2) at 6 - 1 + 0 = 5.
  if (form == SS_MATRIX_FULL) return i * p + j;
  if (form == SS_MATRIX_PACKED_L) return j <= i ? i * (i + 1) / 2 + j : -1;
  return j >= i ? i * p - i * (i - 1) / 2 + (j - i) : -1;
}
// Tests reach a different form by (form + 1) % 3, which needs these constants to be 0, 1 and 2.
constexpr i64 forms[] = {SS_MATRIX_FULL, SS_MATRIX_PACKED_L, SS_MATRIX_PACKED_U};

using Element = std::function<double(i64, i64)>;
template <class T> std::vector<T> stored(i64 form, i64 p, const Element& element) {
  // The array has p * p elements in every form. What a packed form doesn't use keeps -7, so a
  // routine that writes past its triangle is noticed when whole arrays are compared.
  std::vector<T> matrix(p * p, T(-7));
  for (i64 i = 0; i < p; ++i) {
    for (i64 j = 0; j < p; ++j) {
      if (const i64 at = place(form, p, i, j); at >= 0) matrix[at] = T(element(i, j));
    }
  }
  return matrix;
}
// `b` is the expected side: it sets the allowed error and decides where a NaN is demanded.
template <class T> void expect_near(const std::vector<T>& a, const std::vector<T>& b, double tolerance) {
  // The loop indexes `b` by the size of `a`, so a mismatch has to end the function here. It ends
  // this helper, not the test that called it.
  ASSERT_EQ(a.size(), b.size());
  for (std::size_t i = 0; i < a.size(); ++i) {
    // A NaN is near nothing, not even another NaN, so EXPECT_NEAR would fail where an empty group
    // rightly gives one.
    if (std::isnan(b[i])) {
      EXPECT_TRUE(std::isnan(a[i])) << i;
    } else {
      EXPECT_NEAR(a[i], b[i], tolerance * (1 + std::abs(b[i]))) << i;
    }
  }
}

// Among three variables, correlations of 0.9, one of them negative, can't be: the nearest that can are 0.5. There are
// twenty such groups.
TYPED_TEST(Covariance, ParametrizationRepairsCorrelations) {
  using T = TypeParam;
  const i64 p = 60;
  // The inner lambda copies `size`, so it stays valid after this one returns.
  auto element = [](double size) {
    return [=](i64 i, i64 j) {
      if (i / 3 != j / 3) return 0.0;
      // Off the diagonal, the remainders add up to 3 only for the second and third variable of a
      // group, which gives one negative pair. A group's eigenvalues are 1 + size twice and 1 - 2 *
      // size: -0.8 for 0.9, which needs repair, but 0.5 for 0.25, which doesn't.
      return i == j ? 1 : i % 3 + j % 3 == 3 ? -size : size;
    };
  };
  for (i64 from : forms) {
    for (i64 to : forms) {
      for (double size : {0.9, 0.25}) {
        for (bool in_place : {false, true}) {
          std::vector<T> in = stored<T>(from, p, element(size)), separate(p * p, T(-7));
          // These are the first row and the last column without their diagonal elements, all in
          // the upper triangle. A full matrix is thus read from its lower one, unlike in the
          // partial routine's test below.
          for (i64 i = 1; i < p && from == SS_MATRIX_FULL; ++i) in[i] = in[i * p - 1] = 99;  // aren't read
          // The output's diagonal is still expected to be 1, except where the input is left as it
          // is.
          in[0] = 99;  // a variance, as basic statistics leave it
          std::vector<T>& out = in_place ? in : separate;
          // Taken after the 99s are written, so that an untouched array can be recognized by them.
          const std::vector<T> before = in;
          SSTask task{};
          task.integer_width = 1;
          task.dimension = &p;
          task.correlation = in.data();
          task.correlation_storage = &from;
          task.parametrized_correlation = out.data();
          task.parametrized_correlation_storage = &to;
          const i32 status = this->parametrize(&task, 0, SS_METHOD_CORRELATION_SPECTRAL, nullptr);
          // A packed triangle can't be spread into a full matrix within the same array: that is
          // refused. The other changes of form are accepted in place.
          if (in_place && to == SS_MATRIX_FULL && from != to) {
            EXPECT_EQ(status, SS_ERR_STORAGE);
            continue;
          }
          const bool repaired = size > 0.5;
          EXPECT_EQ(status, repaired ? SS_OK : SS_WARN_CORRELATION_UNCHANGED);
          std::vector<T> expected = stored<T>(to, p, element(repaired ? 0.5 : size));
          // With nothing to repair and nothing to move, the call leaves the array alone, so the
          // 99s are still there, on the diagonal as well.
          if (in_place && !repaired && from == to) expected = before;
          // For packed output, the rest of the array is cut off before comparing: in place, it
          // still holds parts of the input. With p = 60, 1830 of 3600 elements remain.
          expected.resize(to == SS_MATRIX_FULL ? p * p : p * (p + 1) / 2);
          out.resize(expected.size());
          expect_near(out, expected, this->tolerance);
        }
      }
    }
  }
}

// Variables that share a part, and their mean: one eigenvalue is 0, and the largest is near p. Variable i correlates
// with the shared part by load(i).
TYPED_TEST(Covariance, ParametrizationRepairsCorrelationsWithTheMean) {
  using T = TypeParam;
  for (i64 p = 5; p < 120; p += 3) {
    const i64 full = SS_MATRIX_FULL, last = p - 1;
    // The loads rise from 0.99 to less than 0.999, so the variables are nearly alike and all
    // eigenvalues but the largest are small.
    auto load = [=](i64 i) { return 0.99 + 0.009 * double(i) / double(p); };
    double loads = 0, variance = 0;
    for (i64 i = 0; i < last; ++i) loads += load(i);
    // The covariance of variable i with the sum of all. The product counts load(i) squared for the
    // variable with itself, where 1 is right, hence the correction.
    auto with_sum = [&](i64 i) { return load(i) * loads + 1 - load(i) * load(i); };
    // The variance of a sum is the sum of its parts' covariances with it.
    for (i64 i = 0; i < last; ++i) variance += with_sum(i);
    std::vector<T> matrix = stored<T>(full, p, [&](i64 i, i64 j) {
      if (i == j) return 1.0;
      // The last variable is the mean. Correlations don't depend on scale, so those of the sum
      // serve for it.
      return std::max(i, j) < last ? load(i) * load(j) : with_sum(std::min(i, j)) / std::sqrt(variance);
    });
    SSTask task{};
    task.integer_width = 1;
    task.dimension = &p;
    task.correlation = task.parametrized_correlation = matrix.data();
    task.correlation_storage = task.parametrized_correlation_storage = &full;
    // SS_OK rather than the warning: the matrix has to count as repaired, although its smallest
    // eigenvalue is zero but for rounding.
    EXPECT_EQ(this->parametrize(&task, 0, SS_METHOD_CORRELATION_SPECTRAL, nullptr), SS_OK) << p;
    i64 info = 0;
    // The factorization fails with a positive `info` if a pivot isn't positive, so the repaired
    // matrix has to be positive definite even after it was rounded to T. LAPACK counts by columns,
    // so "U" reads what is the lower triangle by rows.
    by_precision<T>(qor_lapack_spotrf, qor_lapack_dpotrf)("U", &p, matrix.data(), &p, &info);
    EXPECT_EQ(info, 0) << p << " variables have no Cholesky factor";
  }
}

// A constant series has no correlation.
TYPED_TEST(Covariance, ParametrizationRefusesWhatIsNoNumber) {
  using T = TypeParam;
  const i64 full = SS_MATRIX_FULL;
  for (i64 p = 2; p < 8; ++p) {
    // The NaNs fill one row and column off the diagonal. Each position is tried, so that finding
    // them can't depend on where an eigenvalue solver meets them first.
    for (i64 constant = 0; constant < p; ++constant) {
      const std::vector<T> in = stored<T>(full, p, [=](i64 i, i64 j) {
        if (i == j) return 1.0;
        return i == constant || j == constant ? not_a_number<double> : 0.5;
      });
      std::vector<T> out(p * p);
      SSTask task{};
      task.integer_width = 1;
      task.dimension = &p;
      task.correlation = in.data();
      task.parametrized_correlation = out.data();
      task.correlation_storage = task.parametrized_correlation_storage = &full;
      EXPECT_EQ(this->parametrize(&task, 0, SS_METHOD_CORRELATION_SPECTRAL, nullptr), SS_ERR_EIGEN_PARAMETRIZATION);
    }
  }
}

TYPED_TEST(Covariance, ParametrizationRefusesWhatIsMissing) {
  using T = TypeParam;
  const i32 zero = 0, one = 1, three = 3, negative = -1, upper = 2;
  T in = 0, out = 5;
  // The integer width stays 0 here, so the task's integers are 32-bit ones.
  SSTask task{};
  task.dimension = &zero;
  u64 method = SS_METHOD_FAST;
  // Captures by reference, so every call sees the task and the method as they are by then. Each
  // step below mends one argument and expects the next complaint.
  auto expect = [&](i32 status) { EXPECT_EQ(this->parametrize(&task, 0, method, nullptr), status); };
  expect(SS_ERR_DIMENSION);
  task.dimension = &one;
  expect(SS_ERR_CORRELATION);
  task.correlation = &in;
  expect(SS_ERR_STORAGE_POINTER);
  task.correlation_storage = &three;
  expect(SS_ERR_STORAGE);
  task.correlation_storage = &upper;
  expect(SS_ERR_PARAMETRIZED_CORRELATION);
  task.parametrized_correlation = &out;
  expect(SS_ERR_STORAGE_POINTER);
  task.parametrized_correlation_storage = &negative;
  expect(SS_ERR_STORAGE);
  task.parametrized_correlation_storage = &upper;
  expect(SS_ERR_METHOD);
  method = SS_METHOD_CORRELATION_SPECTRAL;
  // Makes the next call's first allocation fail. The call after it gets past that point, so the
  // failure doesn't last.
  core_fail_allocation(1);
  expect(SS_ERR_NO_MEMORY);
  expect(SS_ERR_CORRELATION_REPAIR);  // no eigenvalue is left
  // None of the refused calls has written to the output.
  EXPECT_EQ(out, 5);
}

// Against one elimination after the other.
TYPED_TEST(Covariance, PartialIsWhatEliminationLeaves) {
  using T = TypeParam;
  const i64 p = 7, kept[] = {1, 4, 6}, k = 3;
  // 1 keeps a variable, -1 holds it fixed and 0 leaves it out. `kept` must list the positions of
  // the ones, in order.
  const i64 roles[p] = {-1, 1, 0, -1, 1, -1, 1};
  std::mt19937 engine;
  std::normal_distribution<double> normal;
  double factor[p][p], covariance[p][p] = {}, rest[p][p];
  for (auto& row : factor) {
    for (double& value : row) value = normal(engine);
  }
  for (i64 i = 0; i < p; ++i) {
    for (i64 j = 0; j < p; ++j) {
      for (i64 l = 0; l < p; ++l) covariance[i][j] += factor[i][l] * factor[j][l];
      // A product of a matrix with its transpose may be nearly singular. Adding the identity keeps
      // every eigenvalue at 1 or more, so that the elimination below has good pivots.
      covariance[i][j] += i == j;
      rest[i][j] = covariance[i][j];
    }
  }
  // Each fixed variable l takes rest[i][l] * rest[l][j] / rest[l][l] from every other row. What
  // remains among the kept ones is their covariance given the fixed ones. Variable 2 is reduced
  // too, but isn't looked at.
  for (i64 l = 0; l < p; ++l) {
    for (i64 i = 0; i < p && roles[l] < 0; ++i) {
      // Has to be taken before the inner loop, which sets rest[i][l] to zero. Row l itself is
      // spared, as it is still needed for the rows after it.
      const double f = rest[i][l] / rest[l][l];
      for (i64 j = 0; j < p && i != l; ++j) rest[i][j] -= f * rest[l][j];
    }
  }
  const Element covariances = [&](i64 i, i64 j) { return covariance[i][j]; };
  // The diagonal holds variances instead of ones. Without them, covariances couldn't be recovered
  // from correlations.
  const Element correlations = [&](i64 i, i64 j) {
    return i == j ? covariance[i][i] : covariance[i][j] / std::sqrt(covariance[i][i] * covariance[j][j]);
  };
  const Element partial = [&](i64 a, i64 b) { return rest[kept[a]][kept[b]]; };
  // The results follow the same convention: variances on the diagonal, correlations beside it.
  const Element partial_correlations = [&](i64 a, i64 b) {
    return a == b ? partial(a, a) : partial(a, b) / std::sqrt(partial(a, a) * partial(b, b));
  };

  for (i64 from : forms) {
    for (i64 to : forms) {
      // The two outputs differ in form, so that mixing up their storage arguments shows.
      const i64 other_form = (to + 1) % 3;
      for (bool correlated : {false, true}) {
        std::vector<T> in = stored<T>(from, p, correlated ? correlations : covariances);
        // The first column below the diagonal: a full matrix is read from its upper triangle here.
        for (i64 i = 1; i < p && from == SS_MATRIX_FULL; ++i) in[i * p] = 99;  // isn't read
        std::vector<T> out(k * k, T(-7)), correlation = out;
        SSTask task{};
        task.integer_width = 1;
        task.dimension = &p;
        task.partial_indices = roles;
        (correlated ? task.correlation : task.covariance) = in.data();
        (correlated ? task.correlation_storage : task.covariance_storage) = &from;
        task.partial_covariance = out.data();
        task.partial_covariance_storage = &to;
        task.partial_correlation = correlation.data();
        task.partial_correlation_storage = &other_form;
        // One call for each estimate, into the same task. The second must leave the first one's
        // result alone, as both are compared afterwards.
        for (u64 estimate : {SS_EST_PARTIAL_COVARIANCE, SS_EST_PARTIAL_CORRELATION}) {
          ASSERT_EQ(this->partial(&task, estimate, SS_METHOD_FAST, nullptr), SS_OK);
        }
        expect_near(out, stored<T>(to, k, partial), this->tolerance);
        expect_near(correlation, stored<T>(other_form, k, partial_correlations), this->tolerance);
      }
    }
  }
}

// Price and demand, with a 0/1 column for each quarter held fixed: what is left are the distances from the quarters'
// means. The columns add up to 1, so that some of the calls are refused, as rounding has it.
TYPED_TEST(Covariance, PartialGivenColumnsThatAddUp) {
  using T = TypeParam;
  const i64 p = 6, roles[] = {1, 1, -1, -1, -1, -1};
  std::mt19937 engine;
  int found = 0;
  for (i64 n = 21; n < 121; ++n) {
    std::vector<double> x[p];
    for (i64 j = 0; j < n; ++j) {
      // The price rises by 10 from quarter to quarter, so a correlation that ignored the quarters
      // would differ from the expected one.
      x[0].push_back(double(engine() % 50 + 10 * (j % 4)));
      x[1].push_back(double(engine() % 20) - x[0][j] / 4);
      for (i64 i = 2; i < p; ++i) x[i].push_back(j % 4 == i - 2);
    }
    // The sum of the products of distances from the means of every `step`-th observation.
    auto product = [&](i64 i, i64 k, i64 step) {
      double sum = 0;
      for (i64 first = 0; first < step; ++first) {
        double count = 0, sum_i = 0, sum_k = 0;
        for (i64 j = first; j < n; j += step) {
          ++count;
          sum_i += x[i][j];
          sum_k += x[k][j];
          sum += x[i][j] * x[k][j];
        }
        // Products about the means, from plain sums: 1 and 3 with themselves give 10 - 4 * 4 / 2 =
        // 2.
        sum -= sum_i * sum_k / count;
      }
      return sum;
    };
    // The divisor n - 1 cancels out in a correlation, so the expected value below does without it.
    const std::vector<T> covariance =
        stored<T>(SS_MATRIX_FULL, p, [&](i64 i, i64 k) { return product(i, k, 1) / (n - 1); });
    T correlation[4];
    SSTask task{};
    task.integer_width = 1;
    task.dimension = &p;
    task.partial_indices = roles;
    task.covariance = covariance.data();
    task.partial_correlation = correlation;
    task.covariance_storage = task.partial_correlation_storage = &SS_MATRIX_FULL;
    const i32 status = this->partial(&task, SS_EST_PARTIAL_CORRELATION, SS_METHOD_FAST, nullptr);
    // The fixed columns' covariance is singular, so its last pivot is mere rounding: the
    // factorization may fail or pass. If it passes, the result has to be right.
    if (status == SS_ERR_PARTIAL_POTRF) continue;
    ASSERT_EQ(status, SS_OK);
    EXPECT_NEAR(correlation[1], product(0, 1, 4) / std::sqrt(product(0, 0, 4) * product(1, 1, 4)), this->tolerance);
    ++found;
  }
  // Otherwise the test would pass with every call refused.
  EXPECT_GT(found, 0);
}

// That of the first two of three variables, with the third one held fixed.
template <class T> T partial_correlation(const T (&covariance)[9]) {
  // These are 32-bit integers, as the width stays 0. That is why the storage constant is copied.
  const i32 p = 3, full = SS_MATRIX_FULL, roles[] = {1, 1, -1};
  T correlation[4] = {};
  SSTask task{};
  task.dimension = &p;
  task.partial_indices = roles;
  task.covariance = covariance;
  task.partial_correlation = correlation;
  task.covariance_storage = task.partial_correlation_storage = &full;
  EXPECT_EQ(Routines<T>::partial(&task, SS_EST_PARTIAL_CORRELATION, SS_METHOD_FAST, nullptr), SS_OK);
  return correlation[1];
}

TYPED_TEST(Covariance, PartialCorrelationAtAnyScale) {
  using T = TypeParam;
  // The elements themselves stay finite and normal, but a product of two variances overflows at
  // the first scale and vanishes at the second.
  for (T scale : {std::numeric_limits<T>::max() / 64, std::numeric_limits<T>::min() * 64}) {
    // Holding the third variable fixed takes 1 from each element of the others: 5 - 1 = 4 and 3 -
    // 1 = 2, so the correlation is 2 / 4 = 0.5.
    T covariance[] = {5, 3, 1, 3, 5, 1, 1, 1, 1};
    for (T& element : covariance) element *= scale;
    EXPECT_NEAR(partial_correlation(covariance), 0.5, this->tolerance) << scale;
  }
}

// The first variable follows from the third, but for rounding errors: its covariance with the second is one.
TYPED_TEST(Covariance, PartialCorrelationOfWhatIsFixedIsNotOne) {
  using T = TypeParam;
  const T slip = std::numeric_limits<T>::epsilon();
  // What is left of the first variance is 1 - 1 = 0, and of the covariance `slip`. A result
  // clamped to 1 would feign a perfect correlation, so a value that isn't finite is demanded.
  EXPECT_FALSE(std::isfinite(partial_correlation<T>({1, 1 + slip, 1, 1 + slip, 2, 1, 1, 1, 1})));
}

TYPED_TEST(Covariance, PartialRefusesWhatIsMissing) {
  using T = TypeParam;
  const i32 zero = 0, two = 2, full = 0, kept_only[] = {1, 0}, fixed_only[] = {-1, 2}, roles[] = {1, -1};
  // The last variance is 0, so the fixed part can't be factored until it is changed to 2 below.
  T covariance[] = {4, 1, 1, 0}, out = 5;
  SSTask task{};
  u64 method = SS_METHOD_ONE_PASS;
  auto expect = [&](i32 status) {
    EXPECT_EQ(this->partial(&task, SS_EST_PARTIAL_COVARIANCE | SS_EST_PARTIAL_CORRELATION, method, nullptr), status);
  };
  expect(SS_ERR_COVARIANCE);
  task.covariance = covariance;
  // The storage that counts is that of the matrix supplied: one for correlations doesn't help a
  // covariance.
  task.correlation_storage = &full;
  expect(SS_ERR_STORAGE_POINTER);
  task.covariance_storage = &full;
  expect(SS_ERR_PARTIAL_INDICES);
  task.partial_indices = kept_only;
  expect(SS_ERR_PARTIAL_COVARIANCE);
  task.partial_covariance = &out;
  expect(SS_ERR_STORAGE_POINTER);
  task.partial_covariance_storage = &full;
  expect(SS_ERR_PARTIAL_CORRELATION);
  task.partial_correlation = &out;
  expect(SS_ERR_STORAGE_POINTER);
  task.partial_correlation_storage = &full;
  // The dimension is zero, yet the method is complained about first.
  task.dimension = &zero;
  expect(SS_ERR_METHOD);
  method = SS_METHOD_FAST;
  expect(SS_ERR_PARTIAL_DIMENSION);
  task.dimension = &two;
  // With a valid dimension, the roles must still contain a variable to keep and one to fix: either
  // alone is refused.
  expect(SS_ERR_PARTIAL_DIMENSION);
  task.partial_indices = fixed_only;
  expect(SS_ERR_PARTIAL_DIMENSION);
  task.partial_indices = roles;
  core_fail_allocation(1);
  expect(SS_ERR_NO_MEMORY);
  expect(SS_ERR_PARTIAL_POTRF);
  EXPECT_EQ(out, 5);
  covariance[3] = 2;
  expect(SS_OK);
  // 4 - 1 * 1 / 2 = 3.5, exact in both precisions. Both results go to `out`, and they agree, since
  // a partial correlation matrix has the variance on its diagonal.
  EXPECT_EQ(out, 3.5);
}

// One group's weighted sums. `products` holds p * p products of distances from the group's mean,
// so `sum` and `weight` must be complete before it is filled.
struct Moments {
  double weight = 0, weight_2 = 0;
  std::vector<double> sum, products;

  // With unit weights this is the count less one: 3 - 3 / 3 = 2. Weights 2 and 1 give 3 - 5 / 3 =
  // 4 / 3. It is NaN for an empty group.
  double divisor() const { return weight - weight_2 / weight; }
};

constexpr u64 everything = SS_EST_POOLED_COVARIANCE | SS_EST_POOLED_MEAN | SS_EST_GROUP_COVARIANCE | SS_EST_GROUP_MEANS;

// Against plain sums. The values lie far from zero, and group 3 is empty where `gap` is true.
TYPED_TEST(Covariance, OfGroupsFollowsPlainSums) {
  using T = TypeParam;
  const i64 n = 3000, g = 6;
  // Groups 0, 3 and 4 are reported, one after the other without gaps, which is why the arrays
  // below have room for three.
  const i64 group_selection[g] = {1, 0, 0, 1, 1, 0};
  std::mt19937 engine;
  for (i64 p : {3, 12}) {
    for (i64 layout : {rows, columns}) {
      for (i64 form : forms) {
        for (bool weighted : {false, true}) {
          const bool gap = p == 3 && weighted, selective = form != SS_MATRIX_PACKED_L;
          std::vector<T> x(p * n), weights(n);
          std::vector<i64> groups(n), selection(p, 1);
          // Not 1, so the variable is left out, although the value isn't zero.
          selection[1] = selective ? i64(1) << 32 : 1;
          for (T& value : x) value = T(1000 + engine() % 64);
          for (i64 j = 0; j < n; ++j) {
            groups[j] = engine() % g;
            weights[j] = T(engine() % 3);
            // Group 3 is a selected one, so its results are expected to be NaN, while the pooled
            // ones must not suffer from it.
            if (gap && groups[j] == 3) groups[j] = 5;
          }
          auto at = [&](i64 i, i64 j) { return double(layout == rows ? x[i * n + j] : x[j * p + i]); };

          std::vector<Moments> moments(g);
          for (i64 k = 0; k < g; ++k) {
            Moments& m = moments[k];
            m.sum.resize(p);
            m.products.resize(p * p);
            auto for_members = [&](auto f) {
              for (i64 j = 0; j < n; ++j) {
                if (groups[j] == k) f(j, weighted ? double(weights[j]) : 1);
              }
            };
            for_members([&](i64 j, double w) {
              m.weight += w;
              m.weight_2 += w * w;
              for (i64 i = 0; i < p; ++i) m.sum[i] += w * at(i, j);
            });
            // A second pass, as the means are known only after the first.
            for_members([&](i64 j, double w) {
              for (i64 i = 0; i < p * p; ++i) {
                m.products[i] +=
                    w * (at(i / p, j) - m.sum[i / p] / m.weight) * (at(i % p, j) - m.sum[i % p] / m.weight);
              }
            });
          }

          // The selected variables' results, as they are to lie in the arrays.
          const i64 q = selective ? p - 1 : p, group_form = (form + 1) % 3;
          auto size = [=](i64 form) { return form == SS_MATRIX_FULL ? p * p : p * (p + 1) / 2; };
          std::vector<T> means(3 * p, T(-7)), covariances(3 * size(group_form), T(-7)), pooled_mean(p, T(-7)),
              pooled_covariance(size(form), T(-7));
          // The copies start with the filler, so the places of an unselected variable must keep
          // -7.
          std::vector<T> expected_means = means, expected_covariances = covariances, expected_pooled_mean = pooled_mean,
                         expected_pooled_covariance = pooled_covariance;
          // `i` and `j` are a variable's original numbers, `a` and `b` its ranks among the
          // selected. Means and full matrices keep the original places, but packed matrices close
          // up to order q. For p = 3 without variable 1, the last diagonal element goes to 8 in a
          // full matrix and to 2 in a packed one.
          auto expect = [&](T* mean, T* covariance, i64 form, auto mean_of, auto covariance_of) {
            for (i64 i = 0, a = 0; i < p; ++i) {
              if (selective && i == 1) continue;
              mean[i] = T(mean_of(i));
              for (i64 j = 0, b = 0; j < p; ++j) {
                if (selective && j == 1) continue;
                const i64 to = form == SS_MATRIX_FULL ? place(form, p, i, j) : place(form, q, a, b);
                if (to >= 0) covariance[to] = T(covariance_of(i * p + j));
                ++b;
              }
              ++a;
            }
          };
          double weight = 0, divisor = 0;
          for (i64 k = 0, order = 0; k < g; ++k) {
            const Moments& m = moments[k];
            weight += m.weight;
            // An empty group's divisor is NaN and would spoil the pooled one, so it counts as
            // zero.
            divisor += m.weight > 0 ? m.divisor() : 0;
            if (!group_selection[k]) continue;
            // Each group's matrix starts at a multiple of the size for all p variables, even if
            // fewer are selected.
            expect(
                &expected_means[order * p], &expected_covariances[order * size(group_form)], group_form,
                [&](i64 i) { return m.sum[i] / m.weight; }, [&](i64 i) { return m.products[i] / m.divisor(); });
            ++order;
          }
          auto total = [&](auto member, i64 i) {
            double sum = 0;
            for (const Moments& m : moments) sum += m.weight > 0 ? (m.*member)[i] : 0;
            return sum;
          };
          expect(
              expected_pooled_mean.data(), expected_pooled_covariance.data(), form,
              [&](i64 i) { return total(&Moments::sum, i) / weight; },
              [&](i64 i) { return total(&Moments::products, i) / divisor; });

          SSTask task{};
          set_data(task, p, n, layout, x.data());
          task.group_indices = groups.data();
          task.group_selection = group_selection;
          if (weighted) task.weights = weights.data();
          if (selective) task.variable_selection = selection.data();
          task.pooled_storage = &form;
          task.group_storage = &group_form;
          task.pooled_mean = pooled_mean.data();
          task.pooled_covariance = pooled_covariance.data();
          task.group_means = means.data();
          task.group_covariances = covariances.data();
          core_set_threads(4);
          core_shuffle_items(1);
          // The means have to be right when asked for alone, without covariances, and again along
          // with everything else.
          for (u64 estimates : {u64(SS_EST_POOLED_MEAN | SS_EST_GROUP_MEANS), everything}) {
            ASSERT_EQ(this->pooled(&task, estimates, SS_METHOD_ONE_PASS | SS_METHOD_FAST, core_services()), SS_OK);
            expect_near(means, expected_means, this->tolerance);
            expect_near(pooled_mean, expected_pooled_mean, this->tolerance);
          }
          // Covariances get a wider bound, since values above 1000 lose digits when their small
          // distances from the mean are taken.
          expect_near(covariances, expected_covariances, 50 * this->tolerance);
          expect_near(pooled_covariance, expected_pooled_covariance, 50 * this->tolerance);

          // The number of threads changes no bit.
          const std::vector<T> by_four = pooled_covariance;
          core_set_threads(1);
          ASSERT_EQ(this->pooled(&task, SS_EST_POOLED_COVARIANCE, SS_METHOD_ONE_PASS, core_services()), SS_OK);
          // Compares the filler, too, and shows that asking for fewer estimates doesn't alter this
          // one.
          ASSERT_EQ(memcmp(by_four.data(), pooled_covariance.data(), size(form) * sizeof(T)), 0);
        }
      }
    }
  }
}

// Each group is copies of {1, 3} or of {10, 14}, and of an infinity without weight. Even groups stay unused.
TYPED_TEST(Covariance, PooledOfManyObservationsAndAnyWeights) {
  using T = TypeParam;
  // The square of this weight overflows, and that of its tiny counterpart falls below the normal
  // range. Results depend on ratios of weights, so they must come out the same.
  const T huge = std::sqrt(std::numeric_limits<T>::max()) * 3;
  for (auto [group_count, copies] : {std::pair<i64, i64>{2, 1}, {2, 500'000}, {500'000, 1}}) {
    for (T weight : {T(0.1), huge, 1 / huge / 1e6f}) {
      std::vector<T> x, weights;
      std::vector<i64> groups;
      for (i64 k = 0; k < group_count * copies; ++k) {
        // The infinity has weight 0. Multiplied by it, it would give NaN, so such observations
        // have to be skipped.
        x.insert(x.end(), {T(k % 2 ? 1010.125 : 1001.125), infinity<T>, T(k % 2 ? 1014.125 : 1003.125)});
        weights.insert(weights.end(), {weight, 0, weight});
        // `group_count` is even, so k and its group agree on which pair of values is used.
        groups.insert(groups.end(), 3, 2 * (k % group_count) + 1);
      }
      const i64 p = 1, n = std::ssize(x);
      T mean, covariance;
      SSTask task{};
      set_data(task, p, n, rows, x.data());
      task.weights = weights.data();
      task.group_indices = groups.data();
      task.pooled_mean = &mean;
      task.pooled_covariance = &covariance;
      task.pooled_storage = &SS_MATRIX_FULL;
      ASSERT_EQ(this->pooled(&task, SS_EST_POOLED_COVARIANCE, SS_METHOD_ONE_PASS, core_services()), SS_OK);
      // Asking for the covariance alone also delivers the mean.
      EXPECT_NEAR(mean, 1007.125, 1e-3) << n << " weights of " << weight;
      // A copy of both pairs has squares of 2 + 8 = 10 about the groups' means, and each group's
      // divisor is 2 * copies - 1. One copy gives 10 / 2 = 5, and 500,000 give about 2.5.
      EXPECT_NEAR(covariance, 5.0 * copies / (2 * copies - 1), 1e-4) << n << " weights of " << weight;
    }
  }
}

// Group 0 holds one value, whose plain sum is rounded. Group 2 holds 2,000 of one, then as many of another.
TYPED_TEST(Covariance, OfAConstantGroupIsZero) {
  using T = TypeParam;
  const i64 p = 1, n = 7000, selection[] = {1, 1, 1};
  std::vector<T> x(n, T(0.1));
  std::vector<i64> groups(n);
  // Group 1 gets two observations, 3 and 0.1, with a variance of 2.9 * 2.9 / 2 = 4.205.
  x[2998] = 3;
  groups[2998] = groups[2999] = 1;
  std::fill_n(&x[3000], 2000, T(3));
  std::fill_n(&groups[3000], 4000, 2);
  T means[3], covariances[3];
  SSTask task{};
  set_data(task, p, n, columns, x.data());
  task.group_indices = groups.data();
  task.group_selection = selection;
  task.group_means = means;
  task.group_covariances = covariances;
  task.group_storage = &SS_MATRIX_FULL;
  const std::vector<T> ones(n, T(1));
  // Unit weights must give what no weights give, including the exact results for group 0.
  for (const T* weights : {static_cast<const T*>(nullptr), ones.data()}) {
    task.weights = weights;
    ASSERT_EQ(this->pooled(&task, SS_EST_GROUP_COVARIANCE, SS_METHOD_ONE_PASS, core_services()), SS_OK);
    EXPECT_EQ(means[0], T(0.1));
    EXPECT_EQ(covariances[0], 0);
    EXPECT_NEAR(covariances[1], 4.205, 1e-5);
    EXPECT_NEAR(means[2], 1.55, 1e-5);
    EXPECT_NEAR(covariances[2], 1.45 * 1.45 * 4000 / 3999, 1e-5);
  }
  // But a single observation has no variance, whatever it weighs.
  const i64 one = 1;
  // By the formula, the divisor is 0.1 - 0.01 / 0.1, where rounding may leave something other than
  // 0.
  const T weight = T(0.1);
  task.observation_count = &one;
  task.weights = &weight;
  ASSERT_EQ(this->pooled(&task, SS_EST_GROUP_COVARIANCE, SS_METHOD_ONE_PASS, core_services()), SS_OK);
  EXPECT_TRUE(std::isnan(covariances[0]));
}

// Readings whose sum has no digit left for their deviation in a float, and latitudes within some 20 metres.
TEST(Covariance, OfSteadyFloatsDoesntDrift) {
  const struct {
    i64 n;
    // The sum of the first case nears 8,000,000, where neighbouring floats are 0.5 apart, ten
    // times the deviation.
    float mean, deviation;
  } cases[] = {{8000, 1000.4f, 0.05f}, {3000, 48.1372f, 1.8e-4f}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.mean);
    const i64 p = 1;
    const std::vector<i64> groups(c.n);
    std::mt19937 engine;
    std::normal_distribution<float> normal;
    std::vector<float> x(c.n);
    for (float& value : x) value = c.mean + c.deviation * normal(engine);
    float mean, covariance;
    SSTask task{};
    set_data(task, p, c.n, rows, x.data());
    task.group_indices = groups.data();
    // Both routines write to the same two variables, so the pooled results are checked before the
    // robust call replaces them.
    task.pooled_mean = task.robust_mean = &mean;
    task.pooled_covariance = task.robust_covariance = &covariance;
    task.pooled_storage = task.robust_storage = &SS_MATRIX_FULL;
    ASSERT_EQ(_kivsSSPooledCovariance(&task, SS_EST_POOLED_COVARIANCE, SS_METHOD_ONE_PASS, core_services()), SS_OK);
    EXPECT_NEAR((mean - c.mean) / c.deviation, 0, 0.15);
    // With 3000 values, the estimated deviation itself varies by about 1.3 percent, so 4 percent
    // leaves room for chance but not for drift.
    EXPECT_NEAR(std::sqrt(covariance) / c.deviation, 1, 0.04);
    ASSERT_EQ(_kivsSSRobustCovariance(&task, 0, SS_METHOD_TBS, core_services()), SS_OK);
    EXPECT_NEAR((mean - c.mean) / c.deviation, 0, 0.15);
  }
}

TYPED_TEST(Covariance, OfGroupsRefusesWhatIsMissing) {
  using T = TypeParam;
  const i32 p = 1, n = 2, none = 1, full = 0, zero = 0;
  const i32 negative_group[] = {0, -1}, groups[] = {0, 0}, wrong_selection[] = {2}, selection[] = {1};
  const T x[] = {1, 3};
  T results[4] = {5, 5, 5, 5};
  SSTask task{};
  task.dimension = &p;
  task.observation_count = &n;
  task.observations = x;
  task.observation_storage = &none;
  u64 method = SS_METHOD_FAST;
  auto expect = [&](i32 status) { EXPECT_EQ(this->pooled(&task, everything, method, core_services()), status); };
  expect(SS_ERR_STORAGE);
  task.observation_storage = &rows;
  expect(SS_ERR_GROUP_INDICES);
  task.group_indices = negative_group;
  // The negative index isn't noticed yet: pointers are checked first, and group numbers after the
  // method.
  expect(SS_ERR_POOLED_MEAN);
  task.pooled_mean = results;
  expect(SS_ERR_STORAGE_POINTER);
  task.pooled_storage = &full;
  expect(SS_ERR_POOLED_COVARIANCE);
  task.pooled_covariance = results + 1;
  expect(SS_ERR_GROUP_INDICES);
  task.group_selection = wrong_selection;
  expect(SS_ERR_GROUP_MEANS);
  task.group_means = results + 2;
  expect(SS_ERR_STORAGE_POINTER);
  task.group_storage = &full;
  expect(SS_ERR_GROUP_COVARIANCES);
  task.group_covariances = results + 3;
  expect(SS_ERR_METHOD);
  method = SS_METHOD_ONE_PASS;
  task.group_selection = selection;
  // A negative group number and a selection flag of 2, tried further down, share this status.
  expect(SS_ERR_GROUP_INDEX_VALUE);
  task.group_indices = groups;
  task.group_selection = wrong_selection;
  expect(SS_ERR_GROUP_INDEX_VALUE);
  task.group_selection = selection;
  for (int k : {1, 2}) {
    core_fail_allocation(k);
    expect(SS_ERR_NO_MEMORY);
  }
  EXPECT_EQ(std::vector<T>(results, results + 4), std::vector<T>(4, 5));
  expect(SS_OK);
  // For 1 and 3, the mean is 2 and the variance is (1 + 1) / 1 = 2, so all four results agree.
  EXPECT_EQ(std::vector<T>(results, results + 4), std::vector<T>(4, 2));
  task.observation_count = &zero;
  // No observations are no error: the call succeeds and fills the results with NaN.
  expect(SS_OK);
  for (T result : results) EXPECT_TRUE(std::isnan(result));
}

}  // namespace
