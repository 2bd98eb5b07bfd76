// Basic statistics of data in portions: they are those of all data at once, or the call is refused.
#include <utility>

#include "statistics/basic_problem.h"

namespace {

template <class T> struct Portions : StatisticsTest<T> {};
TYPED_TEST_SUITE(Portions, Precisions);

// Runs the portions that end at `ends`, and returns the first error.
template <class T> i32 run_portions(Problem<T>& q, std::initializer_list<i64> ends, u64 estimates, u64 method) {
  std::fill(q.arrays.begin(), q.arrays.end(), q.untouched);
  q.accumulated = {0, 0};
  if (method == SS_METHOD_TWO_PASS) q.give_means();
  i64 first = 0;
  for (i64 end : ends) {
    if (const i32 status = q.run_portion(first, end, estimates, method)) return status;
    first = end;
  }
  return SS_OK;
}

// All estimates together, and each alone. The first portions are one observation and some more like it; with weights,
// the very first has no weight.
TYPED_TEST(Portions, GiveWhatOneCallGives) {
  using T = TypeParam;
  std::vector<u64> requests = {all_estimates, SS_EST_CORRELATION | SS_EST_KURTOSIS};
  for (u64 bits = all_estimates; bits; bits &= bits - 1) requests.push_back(bits & -bits);
  for_all_ways([&](i64 layout, bool weighted, u64 method) {
    Problem<T> q(3, 2000, layout, weighted);
    if (weighted) q.weights[3] = T(0.1);
    for (i64 j = 0; j < 8; ++j) q.x[q.place(1, j)] = 4;
    for (u64 estimates : requests) {
      SCOPED_TRACE(testing::Message() << "estimates " << estimates);
      ASSERT_EQ(run_portions(q, {1, 4, 5, 8, 700, 2000}, estimates, method), SS_OK);
      expect_results(q, estimates, error_of(method));
    }
  });
}

// The correlation of the first three observations is 4/3, and that of all is 1/14.
TYPED_TEST(Portions, GoOnFromCorrelationsOfNegativeWeights) {
  using T = TypeParam;
  for (u64 method : methods) {
    Problem<T> q(2, 5, columns, true);
    q.x = {0, 0, 1, 1, 1, 0, 0, 1, 1, 0};
    q.weights = {1, 1, T(-0.25), 1, 1};
    ASSERT_EQ(run_portions(q, {3, 5}, SS_EST_CORRELATION, method), SS_OK);
    expect_results(q, SS_EST_CORRELATION, 20);
  }
}

// A central sum goes on from the lower ones, and the task keeps those that no array holds. What isn't selected doesn't
// count, though 1 of 16 variables in rows isn't computed alone, as it would be without portions.
TYPED_TEST(Portions, StandLargeMeansWithAnyArrays) {
  using T = TypeParam;
  const T offset = sizeof(T) == 4 ? 300 : 1e6;
  SSArray SSTask::*const lower[] = {&SSTask::central_sum_2, &SSTask::central_sum_3, &SSTask::central_moment_2,
                                    &SSTask::central_moment_3};
  for (unsigned missing = 0; missing < 16; ++missing) {
    for (u64 estimate : {SS_EST_KURTOSIS, SS_EST_CENTRAL_MOMENT_4, SS_EST_CENTRAL_SUM_3, SS_EST_CENTRAL_SUM_4}) {
      for (auto [p, selected] : {std::pair{3, 3}, {3, 2}, {16, 1}}) {
        SCOPED_TRACE(testing::Message() << "estimate " << estimate << ", missing arrays " << missing << ", selected "
                                        << selected << " of " << p);
        Problem<T> q(p, 2000, p == 3 ? columns : rows, false, offset);
        if (selected < p) q.select({1, 0, selected == 2, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0});
        for (int k = 0; k < 4; ++k) {
          if (missing >> k & 1) q.task.*lower[k] = nullptr;
        }
        i32 expected = SS_OK;
        if (estimate == SS_EST_KURTOSIS && !q.task.central_moment_2) expected = SS_ERR_CENTRAL_MOMENT_2;
        if (estimate == SS_EST_CENTRAL_SUM_3 && !q.task.central_sum_3) expected = SS_ERR_CENTRAL_SUM_3;
        ASSERT_EQ(run_portions(q, {1, 3, 700, 2000}, estimate, SS_METHOD_ONE_PASS), expected);
        if (expected == SS_OK) expect_results(q, estimate, 100 * offset);
      }
    }
  }
}

// What is constant, or was so far, harms no other variable: here 3.7, normal numbers, and years in their order. With
// weights, the second portion has a weight of 0, and -5 for 3.7.
TYPED_TEST(Portions, StandConstants) {
  using T = TypeParam;
  for_all_ways([](i64 layout, bool weighted, u64 method) {
    Problem<T> q(3, 2000, layout, weighted);
    q.task.central_sum_2 = q.task.central_sum_3 = q.task.central_moment_3 = nullptr;
    if (weighted) std::fill_n(&q.weights[500], 500, T(0));
    for (i64 j = 0; j < q.n; ++j) {
      q.x[q.place(0, j)] = q.weight(j) == 0 ? T(-5) : T(3.7);
      q.x[q.place(2, j)] = T(j < 1100 ? 2023 : 2024);
    }
    const u64 estimates = SS_EST_KURTOSIS | SS_EST_CORRELATION | SS_EST_SUM;
    ASSERT_EQ(run_portions(q, {500, 1000, 1500, 2000}, estimates, method), SS_OK);
    const T *const kurtosis = q.array(&SSTask::kurtosis), *const correlation = q.array(&SSTask::correlation);
    const Sums normal = q.sums(1), year = q.sums(2);
    EXPECT_TRUE(std::isnan(kurtosis[0]) && std::isnan(correlation[1]) && std::isnan(correlation[2]));
    EXPECT_NEAR(kurtosis[1], normal.central[4] / normal.w / std::pow(normal.variance(), 2) - 3, 0.02);
    EXPECT_NEAR(correlation[8] / year.variance(), 1, 0.01);
    if (method != SS_METHOD_FAST) {
      EXPECT_NEAR(kurtosis[2], year.central[4] / year.w / std::pow(year.variance(), 2) - 3, 0.02);
    }
  });
}

// An array that joins later, here for the second time, lacks an earlier portion. Either the call can do without it, or
// it is refused.
TYPED_TEST(Portions, DontGoOnFromWhatJoinsLater) {
  using T = TypeParam;
  const struct {
    u64 first, then, method;
    i32 status;
  } cases[] = {
      {SS_EST_KURTOSIS, SS_EST_KURTOSIS, SS_METHOD_ONE_PASS, SS_OK},
      {SS_EST_MEAN, SS_EST_MEAN | SS_EST_SUM, SS_METHOD_FAST, SS_OK},
      {SS_EST_MEAN, SS_EST_CENTRAL_MOMENT_2, SS_METHOD_FAST, SS_ERR_RAW_MOMENT_2},
      {SS_EST_MEAN, SS_EST_CENTRAL_SUM_2, SS_METHOD_ONE_PASS, SS_ERR_CENTRAL_SUM_2},
      {SS_EST_MEAN, SS_EST_COVARIANCE, SS_METHOD_ONE_PASS, SS_ERR_COVARIANCE},
      {SS_EST_CENTRAL_SUM_2, SS_EST_CENTRAL_SUM_4, SS_METHOD_TWO_PASS, SS_ERR_CENTRAL_SUM_4},
      {SS_EST_MEAN, SS_EST_RAW_MOMENT_3, SS_METHOD_FAST, SS_ERR_RAW_MOMENT_3},
      {SS_EST_MEAN, SS_EST_RAW_MOMENT_4, SS_METHOD_ONE_PASS, SS_ERR_RAW_MOMENT_4},
      {SS_EST_MEAN, SS_EST_RAW_SUM_4, SS_METHOD_TWO_PASS, SS_ERR_RAW_SUM_4},
      {SS_EST_RAW_MOMENT_2, SS_EST_MEAN, SS_METHOD_FAST, SS_ERR_MEAN},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    Problem<T> q(2, 200, columns, false);
    const SSArray sum = q.task.central_sum_3, moment = q.task.central_moment_3;
    q.task.central_sum_3 = q.task.central_moment_3 = nullptr;
    ASSERT_EQ(run_portions(q, {50}, c.first | c.then, c.method), SS_OK);
    ASSERT_EQ(q.run_portion(50, 100, c.first, c.method), SS_OK);
    q.task.central_sum_3 = sum;
    q.task.central_moment_3 = moment;
    const std::vector<T> before = q.arrays;
    ASSERT_EQ(q.run_portion(100, 200, c.then, c.method), c.status);
    if (c.status == SS_OK) {
      expect_results(q, c.then, 2000);
    } else {
      EXPECT_EQ(q.arrays, before);
    }
  }
}

// Nor does a variable that is selected later.
TYPED_TEST(Portions, DontGoOnWithAnotherVariable) {
  Problem<TypeParam> q(2, 200, columns, false);
  q.task.central_sum_3 = q.task.central_moment_3 = nullptr;
  q.select({1, 0});
  ASSERT_EQ(run_portions(q, {100}, SS_EST_KURTOSIS, SS_METHOD_ONE_PASS), SS_OK);
  q.select({1, 1});
  EXPECT_EQ(q.run_portion(100, 200, SS_EST_KURTOSIS, SS_METHOD_ONE_PASS), SS_ERR_CENTRAL_SUM_3);
}

// By the fast method a variance may join: its raw moments tell the spread, even if the next values equal the mean.
TYPED_TEST(Portions, MayAskForAVarianceLater) {
  Problem<TypeParam> q(1, 3, rows, false);
  q.x = {1, 3, 2};
  ASSERT_EQ(run_portions(q, {2}, SS_EST_MEAN | SS_EST_RAW_MOMENT_2, SS_METHOD_FAST), SS_OK);
  ASSERT_EQ(q.run_portion(2, 3, SS_EST_CENTRAL_MOMENT_2, SS_METHOD_FAST), SS_OK);
  EXPECT_NEAR(*q.array(&SSTask::central_moment_2), 1, 1e-5);
}

// A single observation has no variance, but the task remembers it.
TYPED_TEST(Portions, AfterOneObservationMayAskForOtherResults) {
  using T = TypeParam;
  const struct {
    u64 first, then, method;
  } cases[] = {
      {SS_EST_MEAN, SS_EST_CENTRAL_SUM_2 | SS_EST_COVARIANCE, SS_METHOD_ONE_PASS},
      {SS_EST_CROSS_PRODUCT | SS_EST_RAW_MOMENT_2, SS_EST_CROSS_PRODUCT | SS_EST_CENTRAL_MOMENT_2, SS_METHOD_TWO_PASS},
      {SS_EST_CROSS_PRODUCT | SS_EST_CENTRAL_MOMENT_2, SS_EST_CROSS_PRODUCT, SS_METHOD_TWO_PASS},
      {SS_EST_CROSS_PRODUCT | SS_EST_COVARIANCE, SS_EST_COVARIANCE, SS_METHOD_TWO_PASS},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    Problem<T> q(2, 200, rows, false);
    ASSERT_EQ(run_portions(q, {1}, c.first, c.method), SS_OK);
    ASSERT_EQ(q.run_portion(1, q.n, c.then, c.method), SS_OK);
    expect_results(q, c.then, 2000);
  }
}

// A new task with the same arrays knows only what these tell: no central sum that has none, and nothing of a single
// observation's distance from a given mean.
TYPED_TEST(Portions, InANewTaskNeedAllThatTheyAreBuiltOn) {
  using T = TypeParam;
  const struct {
    i64 first;
    bool has_sum_3;
    u64 estimate, method;
    i32 status;
  } cases[] = {
      {50, true, SS_EST_KURTOSIS, SS_METHOD_ONE_PASS, SS_OK},
      {50, false, SS_EST_KURTOSIS, SS_METHOD_ONE_PASS, SS_ERR_CENTRAL_SUM_3},
      {50, false, SS_EST_KURTOSIS, SS_METHOD_FAST, SS_OK},
      {50, false, SS_EST_SKEWNESS, SS_METHOD_ONE_PASS, SS_OK},
      {1, false, SS_EST_KURTOSIS | SS_EST_CORRELATION, SS_METHOD_ONE_PASS, SS_OK},
      {50, false, SS_EST_COVARIANCE | SS_EST_VARIATION, SS_METHOD_TWO_PASS, SS_OK},
      {1, false, SS_EST_CROSS_PRODUCT, SS_METHOD_TWO_PASS, SS_OK},
      {1, false, SS_EST_COVARIANCE | SS_EST_CORRELATION, SS_METHOD_TWO_PASS, SS_ERR_CROSS_PRODUCT},
      {1, false, SS_EST_VARIATION, SS_METHOD_TWO_PASS, SS_ERR_CENTRAL_SUM_2},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    Problem<T> q(2, 200, rows, false);
    if (!c.has_sum_3) q.task.central_sum_3 = nullptr;
    if (c.estimate & SS_EST_KURTOSIS) q.task.central_moment_3 = nullptr;
    ASSERT_EQ(run_portions(q, {c.first}, c.estimate, c.method), SS_OK);
    q.forget();
    ASSERT_EQ(q.run_portion(c.first, q.n, c.estimate, c.method), c.status);
    if (c.status == SS_OK) expect_results(q, c.estimate, error_of(c.method));
  }
}

// It doesn't learn the earlier portions' lower orders by going on either.
TYPED_TEST(Portions, InANewTaskRememberOnlyWhatItWasTold) {
  for (u64 method : {SS_METHOD_ONE_PASS, SS_METHOD_TWO_PASS}) {
    const u64 first = method == SS_METHOD_ONE_PASS ? SS_EST_RAW_MOMENT_3 | SS_EST_MEAN : SS_EST_CENTRAL_SUM_4;
    Problem<TypeParam> q(2, 200, columns, false);
    ASSERT_EQ(run_portions(q, {100}, first, method), SS_OK);
    q.forget();
    ASSERT_EQ(q.run_portion(100, 150, first, method), SS_OK);
    EXPECT_EQ(q.run_portion(150, 200, first | SS_EST_CENTRAL_SUM_2, method), SS_ERR_CENTRAL_SUM_2);
  }
}

// Its raw moments, which are rounded, would give it some spread.
TYPED_TEST(Portions, InANewTaskKnowAConstant) {
  using T = TypeParam;
  for (T value : {T(0.1), T(3.3), T(273.15)}) {
    Problem<T> q(2, 200, rows, true);
    q.weights[3] = T(0.7);
    std::fill_n(q.x.begin(), q.n, value);
    auto run = [&](u64 estimates, u64 method) {
      ASSERT_EQ(run_portions(q, {7}, estimates, method), SS_OK);
      q.forget();
      for (i64 first = 7; first < q.n; ++first) ASSERT_EQ(q.run_portion(first, first + 1, estimates, method), SS_OK);
    };
    run(SS_EST_KURTOSIS, SS_METHOD_ONE_PASS);
    EXPECT_TRUE(std::isnan(q.array(&SSTask::kurtosis)[0])) << value;
    run(SS_EST_CORRELATION | SS_EST_RAW_MOMENT_2, SS_METHOD_FAST);
    EXPECT_EQ(q.array(&SSTask::correlation)[0], 0) << value;
    run(SS_EST_CENTRAL_MOMENT_4, SS_METHOD_ONE_PASS);
    EXPECT_EQ(q.array(&SSTask::central_moment_4)[0], 0) << value;
  }
}

// The raw moments of a constant cancel altogether, and do no harm.
TYPED_TEST(Portions, InANewTaskGoOnFromAConstant) {
  using T = TypeParam;
  const T offset = sizeof(T) == 4 ? 300 : 1e6;
  for (u64 estimate : {SS_EST_KURTOSIS, SS_EST_CENTRAL_MOMENT_4}) {
    Problem<T> q(1, 200, rows, false, offset);
    std::fill_n(q.x.begin(), 7, offset + T(0.3));
    ASSERT_EQ(run_portions(q, {7}, estimate, SS_METHOD_ONE_PASS), SS_OK);
    q.forget();
    ASSERT_EQ(q.run_portion(7, q.n, estimate, SS_METHOD_ONE_PASS), SS_OK);
    expect_results(q, estimate, 100 * offset);
  }
}

// For a matrix each two-pass call may be given the mean so far, which may be rounded.
TYPED_TEST(Portions, OfAConstantHaveNoCorrelationWhereItsMeanMoves) {
  using T = TypeParam;
  for (bool in_new_task : {false, true}) {
    Problem<T> q(2, 200, rows, false);
    std::fill_n(q.x.begin(), 200, T(3.7));
    for (i64 first : {0, 100}) {
      q.give_means();
      q.array(&SSTask::mean)[0] = std::nextafter(T(3.7), T(first));
      if (in_new_task) q.forget();
      ASSERT_EQ(q.run_portion(first, first + 100, SS_EST_CORRELATION, SS_METHOD_TWO_PASS), SS_OK);
    }
    EXPECT_TRUE(std::isnan(q.array(&SSTask::correlation)[1])) << in_new_task;
  }
}

// Here the same task finds it in between. A variable is dropped on the way.
TYPED_TEST(Portions, FollowAMeanThatMoves) {
  using T = TypeParam;
  const u64 estimates = SS_EST_COVARIANCE;
  Problem<T> q(3, 200, columns, false);
  for (auto [first, end] : {std::pair{0, 1}, {1, 20}, {20, 100}, {100, 200}}) {
    if (first == 20) q.select({1, 0, 1});
    std::vector<T> so_far = std::exchange(q.accumulated, {0, 0});
    ASSERT_EQ(q.run_portion(0, end, SS_EST_CENTRAL_MOMENT_2, SS_METHOD_FAST), SS_OK);
    q.accumulated = std::move(so_far);
    if (first == 100) {  // these join later
      EXPECT_EQ(q.run_portion(first, end, SS_EST_CROSS_PRODUCT, SS_METHOD_TWO_PASS), SS_ERR_CROSS_PRODUCT);
      EXPECT_EQ(q.run_portion(first, end, estimates | SS_EST_RAW_SUM_2, SS_METHOD_TWO_PASS), SS_ERR_RAW_SUM_2);
    }
    ASSERT_EQ(q.run_portion(first, end, estimates, SS_METHOD_TWO_PASS), SS_OK);
  }
  expect_results(q, estimates, 2000);

  q.accumulated = {0, 0};
  ASSERT_EQ(q.run_portion(0, 100, SS_EST_RAW_MOMENT_2, SS_METHOD_TWO_PASS), SS_OK);
  q.give_means();
  EXPECT_EQ(q.run_portion(100, 200, SS_EST_CENTRAL_SUM_2, SS_METHOD_TWO_PASS), SS_ERR_CENTRAL_SUM_2);
}

// So do those of one series after another: days, each with arrays of its own. The first row's mean may be rounded, and
// the others may have but four decimals. The third variable is balanced, so that its mean is but roundings.
TYPED_TEST(Portions, OfOneSeriesAfterAnotherFollowTheirMeans) {
  using T = TypeParam;
  const u64 estimates = SS_EST_COVARIANCE | SS_EST_CROSS_PRODUCT | SS_EST_RAW_SUM_2;
  for (bool weighted : {false, true}) {
    SSArray memory;
    for (auto [begin, has_decimals] : {std::pair{1, false}, {7, false}, {1, true}, {7, true}, {1, false}}) {
      SCOPED_TRACE(testing::Message() << "weighted " << weighted << ", first portion of " << begin << ", decimals "
                                      << has_decimals);
      Problem<T> day(3, 2000, rows, weighted, T(begin));
      for (i64 j = 0; j < day.n; ++j) day.x[day.place(2, j)] = j == 0 || j == 5 ? T(0) : T(j % 2 ? 1 : -1);
      if (weighted) std::fill_n(day.weights.begin(), 3, T(0.7));
      day.task.saved_mean = std::exchange(memory, {});
      T* const mean = day.array(&SSTask::mean);
      i64 first = 0;
      for (i64 end : {i64(begin), i64(10), i64(500), i64(510), day.n}) {
        day.give_means(end);
        if (end == 1) *mean = std::nextafter(*mean, T(0));
        mean[2] += T(end) * T(1e-18);
        for (i64 i = 0; has_decimals && end > 1 && i < day.p; ++i) mean[i] = std::round(mean[i] * 10000) / 10000;
        ASSERT_EQ(day.run_portion(first, end, estimates, SS_METHOD_TWO_PASS), SS_OK);
        first = end;
      }
      expect_results(day, estimates, has_decimals ? 1e-4 / std::numeric_limits<T>::epsilon() : 2000);
      memory = std::exchange(day.task.saved_mean, {});
    }
    qor_serv_deallocate(memory);
  }
}

// They do so whatever the data are: kelvins beside a signal that is silent and then holds a wave, minutes beside a rare
// alarm, 20 followed by 20.5, an event of four, whose rounded mean goes to and fro between 0.2 and 0.3, a meter that
// goes from 100,000 to 100,002, where floats are 1/128 apart, and a level whose rounded mean stays 0 before it is 1.
TYPED_TEST(Portions, FollowTheMeansOfAnyData) {
  using T = TypeParam;
  const struct {
    i64 first_portion, portion, n;
    double unit;  // of the means, or 0 if they are exact
    double (*value)(i64 j), (*beside)(i64 j);
  } cases[] = {
      {60, 60, 240, 0, [](i64 j) { return 293 + j / 60.0; },
       [](i64 j) { return j < 180 ? 0 : std::sin(double(j - 180) * 2 * M_PI / 59); }},
      {20, 20, 60, 0.1, [](i64 j) { return j + 1.0; }, [](i64 j) { return j % 25 == 12 ? 1.0 : 0.0; }},
      {1, 100, 101, 0.01, [](i64 j) { return j == 0 ? 20 : 20.5; }, [](i64) { return 0.0; }},
      {1, 1, 400, 0.1, [](i64 j) { return j % 4 == 3 ? 1.0 : 0.0; }, [](i64 j) { return double(j); }},
      {100, 100, 300, 0, [](i64 j) { return 1e5 + double(j / 100); }, [](i64) { return 0.0; }},
      {100, 100, 300, 1, [](i64 j) { return (j < 200 ? 0.4 : 2.2) + (j % 2 ? 0.1 : -0.1); }, [](i64) { return 0.0; }},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    Problem<T> q(2, c.n, rows, false);
    for (i64 j = 0; j < q.n; ++j) {
      q.x[q.place(0, j)] = T(c.value(j));
      q.x[q.place(1, j)] = T(c.beside(j));
    }
    for (i64 first = 0, end = c.first_portion; first < q.n; first = end, end += c.portion) {
      q.give_means(end);
      T* const mean = q.array(&SSTask::mean);
      for (i64 i = 0; c.unit > 0 && i < q.p; ++i) mean[i] = T(std::round(mean[i] / c.unit) * c.unit);
      ASSERT_EQ(q.run_portion(first, end, SS_EST_COVARIANCE, SS_METHOD_TWO_PASS), SS_OK);
    }
    EXPECT_NEAR(*q.array(&SSTask::covariance) / q.sums(0).variance(), 1, 0.02);
  }
}

// Each series has arrays of its own, and ACCUMULATED_WEIGHTS that move. What another has left in the task doesn't reach
// it, even if that has the same observations, or their negatives.
TYPED_TEST(Portions, OfSeveralSeriesMayTakeTurnsOnOneTask) {
  using T = TypeParam;
  const std::pair<u64, u64> requests[] = {{SS_EST_KURTOSIS, SS_EST_CENTRAL_SUM_2},
                                          {SS_EST_CENTRAL_MOMENT_2, SS_EST_MEAN},
                                          {SS_EST_COVARIANCE, SS_EST_COVARIANCE | SS_EST_CENTRAL_SUM_2},
                                          {SS_EST_CENTRAL_SUM_4, SS_EST_CENTRAL_MOMENT_3}};
  for (u64 method : methods) {
    for (const auto& [first, second] : requests) {
      SCOPED_TRACE(testing::Message() << "method " << method << ", estimates " << first << ", " << second);
      Problem<T> a(2, 300, rows, false), b(2, 300, rows, false, 3), same(2, 300, rows, false),
          mirrored(2, 300, rows, false);
      for (T& value : mirrored.x) value = -value;
      const std::pair<Problem<T>*, u64> series[] = {{&a, first}, {&same, second}, {&b, second}, {&mirrored, second}};
      for (auto [q, estimates] : series) q->give_means();
      SSArray memory;
      for (i64 start : {0, 100, 200}) {
        for (auto [q, estimates] : series) {
          const std::vector<T> last_place = std::exchange(q->accumulated, std::vector<T>(q->accumulated));
          q->task.saved_mean = std::exchange(memory, {});
          ASSERT_EQ(q->run_portion(start, start + 100, estimates, method), SS_OK);
          memory = std::exchange(q->task.saved_mean, {});
        }
      }
      a.task.saved_mean = memory;
      for (auto [q, estimates] : series) expect_results(*q, estimates, error_of(method));
    }
  }
}

// Nor if both go through the same arrays: here two steady sensors in kelvins.
TYPED_TEST(Portions, OfSteadySeriesMayTakeTurnsOnTheSameArrays) {
  using T = TypeParam;
  Problem<T> q(1, 2000, rows, false);
  struct {
    T value;
    std::vector<T> arrays, accumulated{0, 0};
  } sensors[] = {{293, q.arrays}, {T(293.5), q.arrays}};
  for (auto [first, end] : {std::pair{0, 2}, {2, 1900}, {1900, 2000}}) {
    for (auto& sensor : sensors) {
      std::fill_n(q.x.begin(), q.n, sensor.value);
      std::copy(sensor.arrays.begin(), sensor.arrays.end(), q.arrays.begin());
      std::copy(sensor.accumulated.begin(), sensor.accumulated.end(), q.accumulated.begin());
      *q.array(&SSTask::mean) = sensor.value;
      ASSERT_EQ(q.run_portion(first, end, SS_EST_COVARIANCE | SS_EST_VARIATION, SS_METHOD_TWO_PASS), SS_OK);
      EXPECT_EQ(*q.array(&SSTask::covariance), 0) << sensor.value;
      sensor.arrays = q.arrays;
      sensor.accumulated = q.accumulated;
    }
  }
}

// Nor is a series known by its mean and weight alone where it goes on from lower central sums: here 48 and 6.
TYPED_TEST(Portions, OfTwoSeriesMayHaveTheSameMean) {
  for (u64 others : {SS_EST_KURTOSIS, SS_EST_CENTRAL_SUM_4}) {
    Problem<TypeParam> a(1, 4, rows, false), b(1, 4, rows, false);
    a.x = {0, 0, 6, 5};
    b.x = {1, 1, 4, 5};
    for (auto* q : {&a, &b}) q->task.central_sum_2 = q->task.central_sum_3 = q->task.central_moment_3 = nullptr;
    ASSERT_EQ(a.run_portion(0, 3, SS_EST_CENTRAL_SUM_4, SS_METHOD_ONE_PASS), SS_OK);
    ASSERT_EQ(b.run_portion(0, 3, others, SS_METHOD_ONE_PASS), SS_OK);
    std::swap(a.task.saved_mean, b.task.saved_mean);
    EXPECT_EQ(a.run_portion(3, 4, SS_EST_CENTRAL_SUM_4, SS_METHOD_ONE_PASS), SS_ERR_CENTRAL_SUM_3) << others;
  }
}

// Nor does it hide that the other has a constant, whose mean may be rounded.
TYPED_TEST(Portions, OfTwoSeriesKeepTheirConstants) {
  using T = TypeParam;
  Problem<T> a(1, 200, rows, false), b(1, 200, rows, false);
  std::fill(a.x.begin(), a.x.end(), T(3.7));
  *a.array(&SSTask::mean) = std::nextafter(T(3.7), T(0));
  b.give_means();
  ASSERT_EQ(a.run_portion(0, 100, SS_EST_KURTOSIS, SS_METHOD_TWO_PASS), SS_OK);
  ASSERT_EQ(b.run_portion(0, 100, SS_EST_KURTOSIS, SS_METHOD_TWO_PASS), SS_OK);
  std::swap(a.task.saved_mean, b.task.saved_mean);
  ASSERT_EQ(a.run_portion(100, 200, SS_EST_KURTOSIS, SS_METHOD_TWO_PASS), SS_OK);
  EXPECT_TRUE(std::isnan(*a.array(&SSTask::kurtosis)));
}

// Two-pass matrices without central moments may be about a mean that has moved. So the task doesn't go on from those of
// another series.
TYPED_TEST(Portions, OfTwoPassMatricesNeedATaskForEachSeries) {
  const u64 estimates = SS_EST_COVARIANCE, method = SS_METHOD_TWO_PASS;
  for (i64 p : {2, 3}) {
    Problem<TypeParam> a(2, 200, rows, false), b(p, 200, rows, false);
    for (auto& value : b.x) value *= 3;
    ASSERT_EQ(run_portions(a, {100}, estimates, method), SS_OK);
    ASSERT_EQ(run_portions(b, {100}, estimates, method), SS_OK);
    std::swap(a.task.saved_mean, b.task.saved_mean);
    const auto before = a.arrays;
    EXPECT_EQ(a.run_portion(100, 200, estimates, method), SS_ERR_ACCUMULATED_WEIGHTS) << p;
    EXPECT_EQ(a.arrays, before);
    a.forget();
    EXPECT_EQ(a.run_portion(100, 200, estimates, method), SS_OK);
    expect_results(a, estimates, 2000);
  }
}

// Only the one-pass method has a use for lower orders that nobody asked for.
TYPED_TEST(Portions, LeaveOtherArraysAlone) {
  using T = TypeParam;
  for (u64 method : methods) {
    Problem<T> q(1, 20, rows, false);
    ASSERT_EQ(run_portions(q, {10, 20}, SS_EST_KURTOSIS, method), SS_OK);
    EXPECT_EQ(*q.array(&SSTask::central_sum_3) == q.untouched, method != SS_METHOD_ONE_PASS);
    EXPECT_EQ(*q.array(&SSTask::central_moment_3), q.untouched);
  }
}

// The fast method leaves the lower orders' arrays alone, so the one-pass method must not go on from those.
TYPED_TEST(Portions, MayChangeTheMethod) {
  for (u64 estimate : {SS_EST_KURTOSIS, SS_EST_CENTRAL_MOMENT_3, SS_EST_CENTRAL_MOMENT_4}) {
    SCOPED_TRACE(testing::Message() << "estimate " << estimate);
    Problem<TypeParam> q(2, 40, columns, false);
    ASSERT_EQ(run_portions(q, {10}, estimate, SS_METHOD_FAST), SS_OK);
    ASSERT_EQ(q.run_portion(10, 40, estimate, SS_METHOD_ONE_PASS), SS_OK);
    expect_results(q, estimate, error_of(SS_METHOD_FAST));
  }
}

TYPED_TEST(Portions, OfACorrelationAtAnyScale) {
  using T = TypeParam;
  for (int exponent : {std::numeric_limits<T>::min_exponent / 3, std::numeric_limits<T>::max_exponent / 3}) {
    Problem<T> q(3, 200, rows, false);
    for (T& value : q.x) value = std::ldexp(value, exponent);
    ASSERT_EQ(run_portions(q, {100, 200}, SS_EST_CORRELATION, SS_METHOD_FAST), SS_OK);
    expect_results(q, SS_EST_CORRELATION, 2000);
  }
}

TYPED_TEST(Portions, NeedWeightsThatAreNumbers) {
  using T = TypeParam;
  const T huge = std::sqrt(std::numeric_limits<T>::max()) * 2;
  for (T weight : {T(-1), not_a_number<T>, huge, 1 / huge / huge}) {
    Problem<T> q(1, 20, rows, true);
    std::fill_n(q.weights.begin(), 10, weight);
    for (u64 estimates : {u64(SS_EST_COVARIANCE), SS_EST_COVARIANCE | SS_EST_CROSS_PRODUCT}) {
      EXPECT_EQ(run_portions(q, {10, 20}, estimates, SS_METHOD_FAST), SS_ERR_ACCUMULATED_WEIGHTS) << weight;
    }
  }
}

// Sums go on even where the squares of the weights have left the range. The task remembers those of order 3.
TYPED_TEST(Portions, OfTinyAndHugeWeightsHaveSums) {
  using T = TypeParam;
  const int size = std::numeric_limits<T>::max_exponent * 3 / 4;
  for (auto [first, second] : {std::pair{-size, -size}, {size, size}, {size, 0}, {0, size}}) {
    for (u64 method : methods) {
      for (u64 estimates : {u64(SS_EST_CROSS_PRODUCT), all_sums & ~SS_EST_CENTRAL_SUM_3}) {
        SCOPED_TRACE(testing::Message() << "weights of 2^" << first << " and 2^" << second << ", method " << method);
        Problem<T> q(3, 200, rows, true);
        q.task.central_sum_3 = q.task.central_moment_3 = nullptr;
        for (i64 j = 0; j < q.n; ++j) q.weights[j] = std::ldexp(q.weights[j], j < 100 ? first : second);
        ASSERT_EQ(run_portions(q, {10, 100, 200}, estimates, method), SS_OK);
        expect_results(q, SS_EST_CROSS_PRODUCT, 2000);
        expect_results(q, estimates, error_of(method));
      }
    }
  }
}

// One task, and one array for both.
TYPED_TEST(Portions, OfTwoSeriesMayHaveOtherDimensions) {
  using T = TypeParam;
  const i64 p = 100'000, one = 1;
  std::vector<T> x(p, 3), mean(p, 1), sums(p), accumulated(2);
  SSTask* task;
  ASSERT_EQ(this->create(&task, &one, &one, &rows, x.data(), nullptr, nullptr, 1), SS_OK);
  task->mean = mean.data();
  task->central_sum_2 = sums.data();
  task->accumulated_weights = accumulated.data();
  auto run = [&] { return this->basic(task, SS_EST_CENTRAL_SUM_2, SS_METHOD_TWO_PASS, core_services()); };
  EXPECT_EQ(run(), SS_OK);
  task->dimension = &p;
  sums.back() = 5;
  EXPECT_EQ(run(), SS_OK);
  EXPECT_EQ(sums.back(), 9);
  __kivSSDeleteTask(&task);
}

}  // namespace
