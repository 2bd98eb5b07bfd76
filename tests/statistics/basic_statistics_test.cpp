/*
 * Checks a statistics library by running small made-up data sets through it and comparing what it
 * writes with reference sums, exact values or a step-by-step model. A Problem holds the
 * observations, the weights, the task with its pointers and the output arrays. A test changes the
 * data or the pointers, calls run with a set of estimate bits and a method, and then reads the
 * arrays, often through expect_results. The two-pass method reads the means from the output array,
 * so they have to be put there before the run and after any change to the data or refill of the
 * arrays. for_all_ways hands a test body the layout, the weighting and the method.
 */
#include "statistics/basic_problem.h"

namespace {

// Adds nothing to its base: the suite needs a template of its own name to be run for the types in
// Precisions. The plain TESTs under this name work on float alone and don't use it.
template <class T> struct BasicStatistics : StatisticsTest<T> {};
TYPED_TEST_SUITE(BasicStatistics, Precisions);

TYPED_TEST(BasicStatistics, AreRightTogether) {
  using T = TypeParam;
  for_all_ways([](i64 layout, bool weighted, u64 method) {
    for (i64 form : {SS_MATRIX_FULL, SS_MATRIX_PACKED_L, SS_MATRIX_PACKED_U}) {
      Problem<T> q(form == SS_MATRIX_FULL ? 9 : 3, 2000, layout, weighted);
      // Takes the three forms to be numbered 0 to 2. For form 1 the others are 2 and 0, so the
      // matrices are stored differently within one request, and a mix-up of their storage pointers
      // shows.
      const i64 others[] = {(form + 1) % 3, (form + 2) % 3};
      q.form = form;
      q.task.correlation_storage = &others[0];
      q.task.cross_product_storage = &others[1];
      if (method == SS_METHOD_TWO_PASS) q.give_means();
      ASSERT_EQ(q.run(all_estimates, method), SS_OK);
      expect_results(q, all_estimates, error_of(method));
    }
  });
}

// Whatever a request writes besides what it asks for is right too.
TYPED_TEST(BasicStatistics, AreRightAlone) {
  using T = TypeParam;
  for_all_ways([](i64 layout, bool weighted, u64 method) {
    Problem<T> q(5, 3300, layout, weighted);
    // Goes through the set bits from the lowest up: bits & -bits singles one out and bits &= bits
    // - 1 clears it. From 1100 the first estimate is 0100 and the next 1000.
    for (u64 bits = all_estimates; bits; bits &= bits - 1) {
      const u64 estimate = bits & -bits;
      // Wipes the results of the estimate before, and the means with them, which is why the
      // two-pass means are given after this and not once before the loop.
      std::fill(q.arrays.begin(), q.arrays.end(), q.untouched);
      if (method == SS_METHOD_TWO_PASS) q.give_means();
      ASSERT_EQ(q.run(estimate, method), SS_OK);
      u64 written = estimate;
      // An array counts as written if its first element has changed. Means given to the two-pass
      // method count too, and are checked along with the rest.
      for (const Vector& v : vectors) written |= *q.array(v.array) != q.untouched ? v.estimate : 0;
      for (const Matrix& m : matrices) written |= *q.array(m.array) != q.untouched ? m.estimate : 0;
      SCOPED_TRACE(testing::Message() << "estimate " << estimate);
      expect_results(q, written, error_of(method));
    }
  });
}

// The mean's size costs the accurate methods no digits, and no method the covariance's.
TYPED_TEST(BasicStatistics, StandLargeMeans) {
  using T = TypeParam;
  for_all_ways([](i64 layout, bool weighted, u64 method) {
    for (i64 p : {4, 17}) {  // no more than 16 variables are added up at once
      Problem<T> q(p, 2000, layout, weighted, 1000);
      if (method == SS_METHOD_TWO_PASS) q.give_means();
      // The fast method isn't asked for the central moment, since the tolerance below would not
      // hold for it with so large a mean.
      const u64 accurate = method == SS_METHOD_FAST ? 0 : u64(SS_EST_CENTRAL_MOMENT_2);
      ASSERT_EQ(q.run(SS_EST_COVARIANCE | accurate, method), SS_OK);
      expect_results(q, SS_EST_COVARIANCE | accurate, 20000);
    }
  });
}

// Not even the bits depend on what an observation without weight holds.
TYPED_TEST(BasicStatistics, LeaveOutWhatHasNoWeight) {
  using T = TypeParam;
  for_all_ways([](i64 layout, bool weighted, u64 method) {
    if (!weighted) return;
    for (auto [p, estimates] :
         {std::pair{9, all_estimates}, {9, SS_EST_MEAN}, {9, SS_EST_CENTRAL_SUM_2}, {1, SS_EST_MEAN}}) {
      // Both are made with the same arguments and must hold the same data, or the comparison of
      // bits below would say nothing.
      Problem<T> plain(p, 4000, layout, true), spoilt(p, 4000, layout, true);
      const T values[] = {infinity<T>, -infinity<T>, not_a_number<T>, std::numeric_limits<T>::max()};
      // Steps of 11 share no factor with the 4 values or the 9 variables, so each variable meets
      // each value within 36 steps. Observation 5 spoils variable 5 with minus infinity,
      // observation 16 variable 7 with infinity.
      for (i64 j = 5; j < 4000; j += 11) {
        plain.weights[j] = spoilt.weights[j] = 0;
        spoilt.x[spoilt.place(j % p, j)] = values[j % 4];
      }
      plain.give_means();
      // Hands over the very same means and the same untouched elements, so that the arrays can be
      // compared whole.
      spoilt.arrays = plain.arrays;
      ASSERT_EQ(plain.run(estimates, method), SS_OK);
      ASSERT_EQ(spoilt.run(estimates, method), SS_OK);
      // A NaN differs from itself, so this also fails if one gets into the results of either.
      EXPECT_TRUE(spoilt.arrays == plain.arrays) << p << " variables, estimates " << estimates;
    }
  });
}

// Weights whose squares or third powers are out of range: all of them, or only those of the first threads.
TYPED_TEST(BasicStatistics, StandHugeAndTinyWeights) {
  using T = TypeParam;
  constexpr int end = std::numeric_limits<T>::max_exponent;
  for_all_ways([](i64 layout, bool weighted, u64 method) {
    if (!weighted) return;
    // For float, end is 128. Weights of 2^42 have cubes near the upper limit, whose sum passes it;
    // those of 2^96 and 2^-96 have squares out of range; those of 2^-132 are themselves subnormal;
    // and those of 2^-51 have squares in range but not cubes.
    for (auto [exponent, count] : {std::pair{end / 3, 4000},
                                   {end * 3 / 4, 4000},
                                   {-end * 3 / 4, 4000},
                                   {-end * 3 / 4, 2500},
                                   {-end - 4, 2500},
                                   {-end * 2 / 5, 4000}}) {
      SCOPED_TRACE(testing::Message() << count << " weights of 2^" << exponent);
      Problem<T> q(3, 4000, layout, true);
      // With a count of 2500 the last 1500 weights keep their ordinary size and outweigh the tiny
      // ones before them, so parts of the data with very different totals have to be joined.
      for (i64 j = 0; j < count; ++j) q.weights[j] = std::ldexp(q.weights[j], exponent);
      q.give_means();
      ASSERT_EQ(q.run(all_estimates, method), SS_OK);
      expect_results(q, all_estimates, error_of(method));
    }
  });
}

// A shape is right wherever its moments are in range, and no number where they aren't.
TYPED_TEST(BasicStatistics, HaveTheirShapeAtAnyScale) {
  using T = TypeParam;
  using Limits = std::numeric_limits<T>;
  for (int exponent = Limits::min_exponent; exponent < Limits::max_exponent; ++exponent) {
    Problem<T> q(1, 4, rows, false);
    // In units of the last value the mean is 1/4 and the variance, divided by n - 1, is (3/16 +
    // 9/16) / 3 = 1/4. The third moment is 3/32 and the fourth 21/256, which gives a skewness of
    // (3/32) / (1/8) = 0.75 and a kurtosis of (21/256) / (1/16) - 3 = -1.6875.
    q.x = {0, 0, 0, std::ldexp(T(1), exponent)};
    ASSERT_EQ(q.run(SS_EST_SKEWNESS | SS_EST_KURTOSIS, SS_METHOD_ONE_PASS), SS_OK);
    const T skewness = *q.array(&SSTask::skewness), kurtosis = *q.array(&SSTask::kurtosis);
    // A finite result has to be right at any scale. One that isn't finite is let pass only near
    // the ends of the range: for float, from an exponent of 40 up or -40 down, and for the
    // kurtosis below from 30 and -30.
    if (std::isfinite(skewness) || 3 * std::abs(exponent) < Limits::max_exponent - 8) {
      EXPECT_NEAR(skewness, 0.75, 1e-5) << exponent;
    }
    if (std::isfinite(kurtosis) || 4 * std::abs(exponent) < Limits::max_exponent - 8) {
      EXPECT_NEAR(kurtosis, -1.6875, 1e-5) << exponent;
    }
  }
}

// So is one of values whose powers are out of range, but not those of their distances from the mean.
TYPED_TEST(BasicStatistics, HaveTheirShapeFarFromZero) {
  using T = TypeParam;
  for (auto [order, estimate] : {std::pair{2, SS_EST_VARIATION}, {3, SS_EST_SKEWNESS}, {4, SS_EST_KURTOSIS}}) {
    Problem<T> q(1, 5, rows, false);
    q.x = {5000, 5001, 5002, 5003, 5009};
    // For float and order 2 the factor is 2^52, so 5000 becomes about 2^64.3 and its square is
    // beyond 2^128. The mean is 5003 and the largest distance 6, or about 2^54.6 when scaled,
    // whose square fits easily.
    for (T& value : q.x) value = std::ldexp(value, std::numeric_limits<T>::max_exponent / order - 12);
    ASSERT_EQ(q.run(estimate, SS_METHOD_ONE_PASS), SS_OK);
    expect_results(q, estimate, 2000);
  }
}

// Of temperatures in Kelvin and in Celsius, also with a third variable held fixed. Rounding alone would give up to
// 1.000001.
TYPED_TEST(BasicStatistics, CorrelationsDontExceedOne) {
  using T = TypeParam;
  // The first two variables are correlated with each other while the third, marked -1, is held
  // fixed. That leaves a matrix of 2 by 2, so element 1 is the one off the diagonal.
  const i64 roles[] = {1, 1, -1};
  T partial[4];
  // Many lengths are tried because the rounding, which could push a result past one, differs with
  // each.
  for (i64 n = 4; n < 200; ++n) {
    Problem<T> q(3, n, rows, false);
    for (i64 j = 0; j < n; ++j) q.x[q.place(1, j)] = q.x[q.place(0, j)] + T(273.15);
    q.task.partial_indices = roles;
    q.task.partial_correlation = partial;
    q.task.partial_correlation_storage = &q.form;
    ASSERT_EQ(q.run(SS_EST_COVARIANCE | SS_EST_CORRELATION, SS_METHOD_ONE_PASS), SS_OK);
    // Works on the same task as the run above, so it has to come after it.
    ASSERT_EQ(this->partial(&q.task, SS_EST_PARTIAL_CORRELATION, SS_METHOD_FAST, nullptr), SS_OK);
    for (T r : {q.array(&SSTask::correlation)[1], partial[1]}) {
      EXPECT_GT(r, 0.999);
      EXPECT_LE(r, 1);
    }
  }
}

// A million floats lose no more digits than a few thousand do, in one call or in many, with a matrix or without.
TEST(BasicStatistics, OfManyFloatsDontDrift) {
  const u64 sums = SS_EST_MEAN | SS_EST_RAW_MOMENT_2 | SS_EST_SUM;
  for_all_ways([=](i64 layout, bool weighted, u64 method) {
    const i64 n = 1'000'003;
    Problem<float> q(2, n, layout, weighted, 100);
    // A tenth has no exact binary value, so the sums of the weights are rounded too. Without
    // weights the vector is empty and nothing happens.
    for (float& w : q.weights) w *= 0.1f;
    const u64 accurate = method == SS_METHOD_FAST ? 0 : u64(SS_EST_CENTRAL_MOMENT_2);
    // The whole in one call, then 201 calls of up to 5000 observations, then 5001 calls of up to
    // 200 without a matrix. The last portion of the split ones holds just 3 observations.
    for (auto [portion, matrix] : {std::pair{n, SS_EST_COVARIANCE}, {5000, SS_EST_COVARIANCE}, {200, SSEstimate()}}) {
      const u64 estimates = sums | matrix | accurate;
      // The total weights are carried from portion to portion. Set to zero, they make the first
      // portion start anew instead of continuing the split before.
      q.accumulated = {0, 0};
      q.give_means();
      for (i64 first = 0; first < n; first += portion) {
        ASSERT_EQ(q.run_portion(first, std::min(first + portion, n), estimates, method), SS_OK);
      }
      expect_results(q, estimates, 1000);
    }
  });
}

// A constant has its value for its mean, no spread, and so no shape and no correlation. Its mean isn't exact in a plain
// sum, by which the two-pass method is given it here. What has no weight doesn't count, and the weights may be small.
TYPED_TEST(BasicStatistics, OfAConstantAreExact) {
  using T = TypeParam;
  for_all_ways([](i64 layout, bool weighted, u64 method) {
    for (auto [p, n] : {std::pair{3, 8}, {3, 49}, {3, 5000}, {10, 5000}}) {
      // 1 is exact in binary, while 0.1 and -273.15 are rounded. The square of the smallest normal
      // number underflows to zero.
      for (T value : {T(1), T(0.1), T(-273.15), std::numeric_limits<T>::min()}) {
        SCOPED_TRACE(testing::Message() << n << " times " << value << " of " << p << " variables");
        Problem<T> q(p, n, layout, weighted);
        // Dividing by a power of two makes the weights small without rounding them.
        for (T& weight : q.weights) weight /= 1024;
        if (weighted && n != 49) q.weights.back() = 0;  // the first three have none either
        // Variable 1 keeps its varying data between two constants, so that a constant has to be
        // recognized by itself and not for the whole set.
        for (i64 i : {0, 2}) {
          double sum = 0, total_weight = 0;
          for (i64 j = 0; j < n; ++j) {
            // An observation without weight gets another value, which would spoil the constant if
            // it were counted.
            q.x[q.place(i, j)] = q.weight(j) == 0 ? T(-5) : value;
            sum += double(q.weight(j)) * q.x[q.place(i, j)];
            total_weight += q.weight(j);
          }
          q.array(&SSTask::mean)[i] = T(sum / total_weight);
        }
        ASSERT_EQ(q.run(all_estimates, method), SS_OK);
        for (i64 i : {0, 2}) {
          // The two-pass method works from the mean it was given, which may be off in its last
          // digits, so equality isn't asked of it. The spread below must be exactly zero all the
          // same.
          if (method != SS_METHOD_TWO_PASS) {
            EXPECT_EQ(q.array(&SSTask::mean)[i], value);
          }
          EXPECT_EQ(q.array(&SSTask::central_moment_2)[i], 0);
          EXPECT_EQ(q.array(&SSTask::central_sum_4)[i], 0);
          EXPECT_TRUE(std::isnan(q.array(&SSTask::kurtosis)[i]) && std::isnan(q.array(&SSTask::skewness)[i]));
          for (i64 k = 0; k < p; ++k) {
            EXPECT_EQ(q.array(&SSTask::covariance)[p * i + k], 0);
            // A constant has no correlation with others, but its own element on the diagonal must
            // still be a number.
            EXPECT_EQ(std::isnan(q.array(&SSTask::correlation)[p * i + k]), k != i);
          }
        }
        // Element p + 1 is the variance of variable 1. It would be zero if the constants beside it
        // made the whole matrix count as constant.
        EXPECT_GT(q.array(&SSTask::covariance)[p + 1], 0);
      }
    }
  });
}

// Whatever it weighs, though the square of its weight is rounded, and also beside others without weight.
TYPED_TEST(BasicStatistics, OfASingleObservationHaveNoVariance) {
  using T = TypeParam;
  for_all_ways([](i64 layout, bool, u64 method) {
    for (i64 n : {1, 20, 600, 9000}) {
      for (T weight : {T(0.1), T(0.3), T(0.7), T(1), T(5.3)}) {
        Problem<T> q(2, n, layout, false);
        // The single weight stands in the middle, at 10 of 20 or 4500 of 9000, with zeros on both
        // sides. The problem was made without weights, so the task is pointed at them by hand,
        // after assign, which may move the vector's memory.
        q.weights.assign(n, T(0));
        q.weights[n / 2] = weight;
        q.task.weights = q.weights.data();
        q.give_means();
        ASSERT_EQ(q.run(all_estimates, method), SS_OK);
        // An unbiased variance divides by W - W2 / W, which is w - w * w / w for one weight. That
        // is zero in exact arithmetic, but a rounded square can leave a tiny remainder and so a
        // number where there should be none.
        for (auto result : {&SSTask::central_moment_2, &SSTask::variation, &SSTask::covariance}) {
          EXPECT_TRUE(std::isnan(*q.array(result))) << n << ' ' << weight;
        }
        // The sum isn't divided by anything, so it is a plain zero and not NaN.
        EXPECT_EQ(*q.array(&SSTask::central_sum_2), 0);
      }
    }
  });
}

// Where columns stand side by side, one reading that is a little off is seen wherever it lies, but not without weight.
TYPED_TEST(BasicStatistics, TellConstantsFromNearlyConstant) {
  using T = TypeParam;
  for_all_ways([](i64 layout, bool weighted, u64 method) {
    // Each variable has its one odd reading at another observation, from the first, 0, to the
    // last, 2999.
    const i64 p = 11, n = 3000, off[p] = {5, 0, 4, 15, 16, 743, 744, 2047, 2048, 2998, 2999};
    Problem<T> q(p, n, layout, weighted);
    for (i64 i = 0; i < p; ++i) {
      for (i64 j = 0; j < n; ++j) q.x[q.place(i, j)] = T(7.3);
      // The reading is off by 4096 epsilons, which for float is a factor of 1 + 2^-11: 7.3 becomes
      // about 7.3036.
      q.x[q.place(i, off[i])] *= 1 + 0x1p12f * std::numeric_limits<T>::epsilon();
    }
    if (weighted) q.weights[5] = 0;
    q.give_means();
    ASSERT_EQ(q.run(SS_EST_COVARIANCE, method), SS_OK);
    for (i64 i = 0; i < p; ++i) {
      // Element i * (p + 1) is the variance of variable i. It must be positive just where the odd
      // reading has weight: variable 0 has its own at observation 5, whose weight was set to zero
      // above, and so must come out constant in the weighted case.
      EXPECT_EQ(q.array(&SSTask::covariance)[i * (p + 1)] > 0, q.weight(off[i]) != 0) << i;
    }
  });
}

// Steady readings, and a flat image of bytes, whose squares are always rounded the same way. One variable or several.
TEST(BasicStatistics, OfSteadyFloatsDontDrift) {
  for_all_ways([](i64 layout, bool weighted, u64 method) {
    for (i64 p : {1, 3}) {
      for (i64 n : {1100, 8000, 20'000}) {
        SCOPED_TRACE(testing::Message() << p << " variables, " << n << " observations");
        Problem<float> readings(p, n, layout, weighted), image(p, n, layout, weighted);
        // The fixed seed makes the same readings in each run, so the tolerances can be tight
        // without failing by chance.
        std::mt19937 engine(1);
        std::normal_distribution<float> normal;
        for (float& v : readings.x) v = 1000.4f + 0.05f * normal(engine);
        for (float& v : image.x) v = std::round(230 + 1.5f * normal(engine));
        readings.give_means();
        image.give_means();
        ASSERT_EQ(readings.run(SS_EST_COVARIANCE, method), SS_OK);
        ASSERT_EQ(image.run(SS_EST_CENTRAL_MOMENT_2, method), SS_OK);
        for (i64 i = 0; i < p; ++i) {
          // The reference is taken from the floats as stored, after their rounding, so only the
          // errors of the computation count.
          const Sums reading = readings.sums(i), pixel = image.sums(i);
          EXPECT_NEAR(readings.array(&SSTask::mean)[i], reading.mean(), 0.005);
          EXPECT_NEAR(readings.array(&SSTask::covariance)[i * (p + 1)] / reading.variance(), 1, 0.01);
          EXPECT_NEAR(image.array(&SSTask::central_moment_2)[i] / pixel.variance(), 1, 0.01);
        }
        if (method == SS_METHOD_FAST) {
          // Floats near 48 lie 2^-18, or about 3.8e-6, apart, so the whole spread is only some 47
          // steps. That is why a tenth is allowed here instead of a hundredth.
          for (float& v : readings.x) v = 48.1372f + 1.8e-4f * normal(engine);  // latitudes within some 20 metres
          ASSERT_EQ(readings.run(SS_EST_COVARIANCE, method), SS_OK);
          for (i64 i = 0; i < p; ++i) {
            EXPECT_NEAR(readings.array(&SSTask::covariance)[i * (p + 1)] / readings.sums(i).variance(), 1, 0.1);
          }
        }
        if (method != SS_METHOD_TWO_PASS) continue;
        // About one value in 50 is 1 and the others are 0, so the mean is near 0.02 and the
        // distances near -0.02 and 0.98.
        for (float& v : image.x) v = engine() % 50 == 0;  // two distances from the mean, with two errors
        // The data are new, and the means given before belong to the old image.
        image.give_means();
        ASSERT_EQ(image.run(SS_EST_CENTRAL_SUM_2, method), SS_OK);
        for (i64 i = 0; i < p; ++i) {
          EXPECT_NEAR(image.array(&SSTask::central_sum_2)[i] / image.sums(i).central[2], 1, 1e-5);
        }
      }
    }
  });
}

// Nor do the many roundings of a large mean add up in their variance.
TEST(BasicStatistics, OfManySteadyFloatsAreUnbiased) {
  for (bool weighted : {false, true}) {
    Problem<float> q(1, 1'000'000, rows, weighted);
    std::mt19937 engine(1);
    // Floats near 20,000 are about 0.002 apart. Rounding the running mean to such steps a million
    // times would show in a variance of 1 if the errors leaned one way.
    std::normal_distribution<float> normal(20'000, 1);
    for (float& v : q.x) v = normal(engine);
    // Drawn after the observations, so that these are the same with and without weights.
    for (float& w : q.weights) w = std::uniform_real_distribution<float>(1, 2.8f)(engine);
    ASSERT_EQ(q.run(SS_EST_CENTRAL_MOMENT_2, SS_METHOD_ONE_PASS), SS_OK);
    EXPECT_NEAR(*q.array(&SSTask::central_moment_2) / q.sums(0).variance(), 1, 0.001) << weighted;
  }
}

// Only rows go through the lanes in parts, side by side. Weights that are all positive take another way than others.
TEST(BasicStatistics, OfLongFloatsAreTheSameInRowsAndColumns) {
  for (u64 method : methods) {
    for (auto [weighted, positive] : {std::pair{false, false}, {true, false}, {true, true}}) {
      Problem<float> a(3, 4003, rows, weighted), b(3, 4003, columns, weighted);
      // Replaces the weights, with their leading zeros, by 0.25 up to 1.75 in steps of a quarter,
      // all exact in binary.
      for (i64 j = 0; positive && j < a.n; ++j) a.weights[j] = b.weights[j] = float(1 + j % 7) / 4;
      // Copies by variable and observation, as the places differ between the layouts: k = 4003 is
      // observation 0 of variable 1.
      for (i64 k = 0; k < a.p * a.n; ++k) b.x[b.place(k / a.n, k % a.n)] = a.x[k];
      for (Problem<float>* q : {&a, &b}) {
        if (method == SS_METHOD_TWO_PASS) q->give_means();
        ASSERT_EQ(q->run(SS_EST_KURTOSIS | SS_EST_SKEWNESS, method), SS_OK);
      }
      // Equality to the last bit, so both layouts have to add in the same order and with the same
      // roundings.
      EXPECT_EQ(a.arrays, b.arrays) << method << weighted << positive;
    }
  }
}

TYPED_TEST(BasicStatistics, LeaveOtherVariablesAlone) {
  using T = TypeParam;
  for_all_ways([](i64 layout, bool weighted, u64 method) {
    for (i64 p : {5, 14}) {  // 3 of 5 are computed with the others, 3 of 14 without them
      Problem<T> q(p, 12'000, layout, weighted);
      // i64(1) << 32 has a lower half of zeros and would be lost if a mark were cut to 32 bits.
      // With 5 variables just the first five marks count.
      q.select({1, 0, i64(1) << 32, -1, 2, 0, 0, 0, 0, 0, 0, 0, 0, 0});
      if (method == SS_METHOD_TWO_PASS) q.give_means();
      ASSERT_EQ(q.run(all_estimates, method), SS_OK);
      expect_results(q, all_estimates, error_of(method));
      for (const Vector& v : vectors) {
        // The means were given for the other variables too, so they no longer hold the untouched
        // value.
        if (method == SS_METHOD_TWO_PASS && v.array == &SSTask::mean) continue;
        for (i64 i = 0; i < p; ++i) EXPECT_TRUE(q.selects(i) || q.array(v.array)[i] == q.untouched) << v.name << i;
      }
      for (const Matrix& m : matrices) {
        for (i64 i = 0; i < p * p; ++i) {
          // An element of a matrix belongs to two variables and may be written only if both are
          // selected.
          const bool both = q.selects(i / p) && q.selects(i % p);
          EXPECT_TRUE(both || q.array(m.array)[i] == q.untouched) << m.name << i;
        }
      }
    }
    Problem<T> none(14, 100, layout, weighted);
    // With no variable selected the call still succeeds and writes nothing. No means are given,
    // not even for the two-pass method, as there is nothing to compute from them.
    none.select(std::vector<i64>(14));
    const std::vector<T> before = none.arrays;
    ASSERT_EQ(none.run(all_estimates, method), SS_OK);
    EXPECT_EQ(none.arrays, before);
  });
}

TYPED_TEST(BasicStatistics, OfSelectedVariablesNeedNoMemoryForACopy) {
  Problem<TypeParam> q(14, 100, rows, false);
  q.select({1, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1});
  // Makes the first allocation fail, so the run can succeed only if it gets by without one. Zero
  // turns this off again.
  core_fail_allocation(1);
  ASSERT_EQ(q.run(all_estimates, SS_METHOD_ONE_PASS), SS_OK);
  core_fail_allocation(0);
  expect_results(q, all_estimates, error_of(SS_METHOD_ONE_PASS));
}

TYPED_TEST(BasicStatistics, FollowFromSums) {
  using T = TypeParam;
  const u64 rest = all_estimates & ~all_sums;
  for (i64 form : {SS_MATRIX_FULL, SS_MATRIX_PACKED_L, SS_MATRIX_PACKED_U}) {
    for (bool weighted : {false, true}) {
      for (u64 method : {0x200, 0x400, 0x600}) {  // either bit of SS_METHOD_SUMS, or both
        Problem<T> q(5, 500, rows, weighted);
        const i64 other = (form + 1) % 3;
        q.form = form;
        q.task.covariance_storage = &other;
        if (weighted) q.task.accumulated_weights = q.accumulated.data();
        ASSERT_EQ(q.run(all_sums, SS_METHOD_ONE_PASS), SS_OK);
        // Without observations, the remaining estimates can come only from the sums that the run
        // above left in the arrays.
        q.task.observations = nullptr;
        ASSERT_EQ(q.run(rest, method), SS_OK);
        expect_results(q, all_estimates, 2000);
        // Without the sums, what is there of moments stays, and serves.
        q.task.central_sum_2 = q.task.central_sum_4 = nullptr;
        // Clears the kurtosis found above, so that a call which computes nothing can't pass with
        // the old value.
        std::fill_n(q.array(&SSTask::kurtosis), 5, T(0));
        ASSERT_EQ(q.run(SS_EST_KURTOSIS, method), SS_OK);
        expect_results(q, all_estimates & ~(SS_EST_CENTRAL_SUM_2 | SS_EST_CENTRAL_SUM_4), 2000);
        // A matrix may take the place of the cross-products.
        q.task.covariance_storage = &form;
        // The correlation now overwrites the cross-products it is computed from. This has to be
        // the last step, since they are gone afterwards.
        q.task.correlation = q.task.cross_product;
        ASSERT_EQ(q.run(SS_EST_COVARIANCE | SS_EST_CORRELATION, method), SS_OK);
        expect_results(q, SS_EST_COVARIANCE | SS_EST_CORRELATION, 2000);
      }
    }
  }
}

// Sums grow by one observation after the other, the highest order's with one rounding.
TYPED_TEST(BasicStatistics, AddUpInOrder) {
  using T = TypeParam;
  // With several threads the sums would be split and joined, and their last bits would depend on
  // the split.
  core_set_threads(1);
  for (i64 p : {1, 2, 3, 4, 5, 7, 8, 9, 16, 17, 33}) {
    for (i64 layout : {rows, columns}) {
      for (bool weighted : {false, true}) {
        SCOPED_TRACE(testing::Message() << "p " << p << ", layout " << layout << ", weighted " << weighted);
        Problem<T> q(p, 207, layout, weighted);
        if (weighted) q.x[q.place(p - 1, 2)] = not_a_number<T>;  // its weight is a leading zero
        // The mean needn't be the true one: the two-pass method takes distances from whatever it
        // is given, and the model below uses the same 2.5.
        std::vector<T> central(p), third(p), mean(p, T(2.5));
        T w = 0;
        for (i64 j = weighted ? 3 : 0; j < q.n; ++j) w += q.weight(j);
        for (i64 i = 0; i < p; ++i) {
          for (i64 j = weighted ? 3 : 0; j < q.n; ++j) {
            const T v = q.x[q.place(i, j)], d = v - mean[i], wv = q.weight(j) * v, wd = q.weight(j) * d;
            // The weighted distance is rounded first, then its product with the distance and the
            // sum are rounded once together. Another grouping would give other bits.
            central[i] = std::fma(wd, d, central[i]);
            third[i] = std::fma(wv * v, v, third[i]);
          }
          // Multiplies by the rounded reciprocal instead of dividing, as the two can differ in the
          // last bit.
          third[i] *= 1 / w;
        }
        std::copy(mean.begin(), mean.end(), q.array(&SSTask::mean));
        ASSERT_EQ(q.run(SS_EST_CENTRAL_SUM_2, SS_METHOD_TWO_PASS), SS_OK);
        ASSERT_EQ(q.run(SS_EST_RAW_MOMENT_3 | SS_EST_COVARIANCE, SS_METHOD_FAST), SS_OK);
        for (i64 i = 0; i < p; ++i) {
          EXPECT_EQ(q.array(&SSTask::central_sum_2)[i], central[i]) << i;
          EXPECT_EQ(q.array(&SSTask::raw_moment_3)[i], third[i]) << i;
          // The covariance is asked for in the same call to see that it doesn't disturb the raw
          // moment. A NaN from the leading observation would fail here too.
          EXPECT_GT(q.array(&SSTask::covariance)[i * p + i], 0) << i;
        }
      }
    }
  }
}

// What the one-pass method keeps, and the steps by which an observation changes it.
template <class T> struct Running {
  const Problem<T>& q;
  // Set when the fourth central sum is asked for. It changes no formula, only the order of the
  // roundings in f2 and W2.
  bool all_orders;
  // The sum of the weights and that of their squares, which are compared with the task's
  // accumulated weights.
  T W = 0, W2 = 0;
  // Indexed by the order of the moment, so that element 0 stays empty, and raw[1] is the running
  // mean. Of cross only the lower triangle is kept up to date.
  std::vector<T> raw[5], central[5], cross;

  Running(const Problem<T>& q, bool all_orders) : q(q), all_orders(all_orders), cross(q.p * q.p) {
    for (int k = 1; k < 5; ++k) raw[k] = central[k] = std::vector<T>(q.p);
  }
  // Adds observation j. Everything is computed from the state before it, so the mean and W change
  // last. Without weights, 1 and then 3 give W = 1, r = a = b = f2 = 1/2 and a distance of 2: the
  // central sum grows by 1/2 * 4 to 2 and the mean becomes 1/2 * 1 + 1/2 * 3 = 2. W + w must not
  // be zero, so leading observations without weight have to be skipped by the caller.
  void add(i64 j) {
    const bool weighted = !q.weights.empty();
    // a and b are the shares of the old data and the new observation in the mean. f2 is W * w / (W
    // + w) either way, but b * W and a * w are rounded differently.
    const T w = q.weight(j), r = 1 / (W + w), a = r * W, b = r * w, f2 = weighted && all_orders ? b * W : a * w;
    const T f3 = weighted ? a * (W - w) * b : r * r * (W * (W - 1));
    // For the values 0, 0, 0, 4 the last step has W = 3 and w = 1, so f3 = 6/16 and f4 = 21/64.
    // With a distance of 4 the sums become 6/16 * 64 = 24 and 21/64 * 256 = 84, as the distances
    // -1, -1, -1 and 3 from the mean confirm.
    const T f4 = weighted ? r * r * (W * std::fma(W, W - w, w * w)) * b : a * std::fma(W, W, 1 - W) * (r * r);
    auto distance = [&](i64 i) { return q.x[q.place(i, j)] - raw[1][i]; };
    for (i64 i = 0; i < q.p; ++i) {
      // The factor goes to the distance of the column first, which fixes the rounding. Swapping k
      // and i could change the last bit.
      for (i64 k = 0; k <= i; ++k) cross[i * q.p + k] = std::fma(f2 * distance(k), distance(i), cross[i * q.p + k]);
    }
    for (i64 i = 0; i < q.p; ++i) {
      const T v = q.x[q.place(i, j)], d = distance(i), d2 = d * d;
      T &c2 = central[2][i], &c3 = central[3][i], &c4 = central[4][i], power = w * v;
      // From the highest order down, since the fourth sum needs the old third and second, and the
      // third the old second.
      c4 = std::fma(b * -4, d * c3, std::fma(b * b * 6, d2 * c2, std::fma(f4, d2 * d2, c4)));
      c3 = std::fma(b * -3, d * c2, std::fma(f3, d2 * d, c3));
      c2 = std::fma(f2, d2, c2);
      // power is w * v to the order k. Here raw[1] takes its new value, so the distances had to be
      // taken before.
      for (int k = 1; k < 5; ++k, power *= v) raw[k][i] = std::fma(power, r, a * raw[k][i]);
    }
    W2 = all_orders ? W2 + w * w : std::fma(w, w, W2);
    W += w;
  }
};

// To the last bit, whatever variables are beside, and also when a call continues from another.
TYPED_TEST(BasicStatistics, ChangeWithEachObservation) {
  using T = TypeParam;
  core_set_threads(1);
  const u64 requests[] = {SS_EST_MEAN, SS_EST_CENTRAL_SUM_2, SS_EST_RAW_MOMENT_2 | SS_EST_CENTRAL_SUM_2,
                          SS_EST_RAW_MOMENT_2 | SS_EST_RAW_MOMENT_3 | SS_EST_RAW_MOMENT_4 | SS_EST_CENTRAL_SUM_2 |
                              SS_EST_CENTRAL_SUM_3 | SS_EST_CENTRAL_SUM_4};
  for (i64 p : {1, 2, 3, 5, 8, 11, 21, 43}) {
    for (i64 layout : {rows, columns}) {
      for (bool weighted : {false, true}) {
        for (u64 moments : requests) {
          const u64 estimates = SS_EST_MEAN | SS_EST_CROSS_PRODUCT | moments;
          SCOPED_TRACE(testing::Message()
                       << "p " << p << ", layout " << layout << ", weighted " << weighted << ", moments " << moments);
          Problem<T> q(p, 141, layout, weighted);
          q.task.accumulated_weights = q.accumulated.data();
          if (weighted) q.x[q.place(p - 1, 2)] = not_a_number<T>;  // its weight is a leading zero
          Running<T> expected(q, moments & SS_EST_CENTRAL_SUM_4);
          // The second call goes over the same observations again and continues from the arrays
          // and accumulated weights of the first, so the model adds them twice as well.
          for (int call = 0; call < 2; ++call) {
            ASSERT_EQ(q.run(estimates, SS_METHOD_ONE_PASS), SS_OK);
            for (i64 j = weighted ? 3 : 0; j < q.n; ++j) expected.add(j);
          }
          EXPECT_EQ(q.accumulated, std::vector<T>({expected.W, expected.W2}));
          const struct {
            u64 estimate;
            SSArray SSTask::*array;
            const std::vector<T>& values;
          } results[] = {{SS_EST_MEAN, &SSTask::mean, expected.raw[1]},
                         {SS_EST_RAW_MOMENT_2, &SSTask::raw_moment_2, expected.raw[2]},
                         {SS_EST_RAW_MOMENT_3, &SSTask::raw_moment_3, expected.raw[3]},
                         {SS_EST_RAW_MOMENT_4, &SSTask::raw_moment_4, expected.raw[4]},
                         {SS_EST_CENTRAL_SUM_2, &SSTask::central_sum_2, expected.central[2]},
                         {SS_EST_CENTRAL_SUM_3, &SSTask::central_sum_3, expected.central[3]},
                         {SS_EST_CENTRAL_SUM_4, &SSTask::central_sum_4, expected.central[4]}};
          for (const auto& result : results) {
            if (!(estimates & result.estimate)) continue;
            const T* const got = q.array(result.array);
            EXPECT_EQ(std::vector<T>(got, got + p), result.values) << result.estimate;
          }
          for (i64 i = 0; i < p * p; ++i) {
            // The full matrix is symmetric and the model has only its lower half, so both halves
            // are looked up there: with 3 variables, element 1 is compared with element 3.
            const i64 row = std::max(i / p, i % p), column = std::min(i / p, i % p);
            EXPECT_EQ(q.array(&SSTask::cross_product)[i], expected.cross[row * p + column]) << i;
          }
        }
      }
    }
  }
}

TYPED_TEST(BasicStatistics, RefuseWhatIsMissing) {
  using T = TypeParam;
  using Change = void (*)(Problem<T>&);
  // Several things are wrong at once, so the status also shows which check comes first.
  auto spoilt = [](Problem<T>& q) {  // whatever is checked after the arrays
    q.n = 0;
    q.layout = 0;
    q.task.observations = nullptr;
    q.task.covariance_storage = nullptr;
  };
  const struct {
    const char* name;
    Change change;
    u64 estimates, method;
    i32 status;
  } cases[] = {
      {"no method", spoilt, SS_EST_MEAN, 0, SS_ERR_METHOD},
      {"two methods", spoilt, SS_EST_MEAN, SS_METHOD_FAST | SS_METHOD_ONE_PASS, SS_ERR_METHOD},
      {"mean first", [](auto& q) { q.task.mean = q.task.kurtosis = nullptr; }, SS_EST_KURTOSIS, SS_METHOD_FAST,
       SS_ERR_MEAN},
      {"raw moments", [](auto& q) { q.task.raw_moment_4 = nullptr; }, SS_EST_KURTOSIS, SS_METHOD_ONE_PASS,
       SS_ERR_RAW_MOMENT_4},
      {"not by sums", [](auto& q) { q.task.raw_moment_4 = nullptr; }, SS_EST_KURTOSIS, SS_METHOD_SUMS, SS_OK},
      {"fast sums", [](auto& q) { q.task.raw_moment_2 = nullptr; }, SS_EST_CENTRAL_SUM_2, SS_METHOD_FAST,
       SS_ERR_RAW_MOMENT_2},
      {"other sums", [](auto& q) { q.task.raw_moment_2 = nullptr; }, SS_EST_CENTRAL_SUM_2, SS_METHOD_ONE_PASS, SS_OK},
      {"a sum of sums", spoilt, SS_EST_SUM, SS_METHOD_SUMS, SS_ERR_METHOD},
      {"cross-product", [](auto& q) { q.task.cross_product = nullptr; }, SS_EST_COVARIANCE, SS_METHOD_SUMS,
       SS_ERR_CROSS_PRODUCT},
      {"weights of sums", [](auto& q) { q.task.weights = q.x.data(); }, SS_EST_MEAN, SS_METHOD_SUMS,
       SS_ERR_ACCUMULATED_WEIGHTS},
      {"count of sums", [](auto& q) { q.task.observation_count = nullptr; }, SS_EST_MEAN, SS_METHOD_SUMS,
       SS_ERR_ACCUMULATED_WEIGHTS},
      {"no count of sums", [](auto& q) { q.n = 0; }, SS_EST_MEAN, SS_METHOD_SUMS, SS_ERR_OBSERVATION_COUNT},
      {"count", spoilt, SS_EST_COVARIANCE, SS_METHOD_FAST, SS_ERR_OBSERVATION_COUNT},
      {"observations",
       [](auto& q) {
         q.task.observations = nullptr;
         // Spoils the layout too, as the missing observations are to be reported before it.
         q.layout = 0;
       },
       0, SS_METHOD_FAST, SS_ERR_OBSERVATIONS},
      {"no layout", [](auto& q) { q.task.observation_storage = nullptr; }, 0, SS_METHOD_FAST, SS_ERR_STORAGE_POINTER},
      {"bad layout",
       [](auto& q) {
         q.layout = 1;
         // The mean is missing as well, but the bad layout is to be reported first.
         q.task.mean = nullptr;
       },
       SS_EST_SUM, SS_METHOD_TWO_PASS, SS_ERR_STORAGE},
      {"given mean", [](auto& q) { q.task.mean = nullptr; }, SS_EST_SUM, SS_METHOD_TWO_PASS, SS_ERR_MEAN},
      {"form", [](auto& q) { q.task.correlation_storage = nullptr; }, SS_EST_CORRELATION, SS_METHOD_FAST,
       SS_ERR_STORAGE_POINTER},
      {"other form", [](auto& q) { q.task.correlation_storage = nullptr; }, SS_EST_COVARIANCE, SS_METHOD_FAST, SS_OK},
      {"variables", [](auto& q) { q.p = 0; }, SS_EST_COVARIANCE, SS_METHOD_FAST, SS_ERR_DIMENSION},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Problem<T> q(2, 10, rows, false);
    const std::vector<T> before = q.arrays;
    c.change(q);
    EXPECT_EQ(q.run(c.estimates, c.method), c.status);
    // Works both ways: a refused call must leave the arrays as they were, and an accepted one must
    // have written something.
    EXPECT_EQ(q.arrays == before, c.status != SS_OK);
  }
  EXPECT_EQ(this->basic(nullptr, SS_EST_MEAN, SS_METHOD_FAST, core_services()), SS_ERR_NULL_TASK);
}

// A call without memory changes nothing, so that it may be repeated.
TYPED_TEST(BasicStatistics, ChangeNothingWithoutMemory) {
  using T = TypeParam;
  core_set_threads(4);
  for (u64 method : {SS_METHOD_FAST, SS_METHOD_ONE_PASS, SS_METHOD_TWO_PASS, SS_METHOD_SUMS}) {
    Problem<T> q(9, 2000, columns, true);
    q.task.accumulated_weights = q.accumulated.data();
    q.give_means();
    // Fills the arrays and accumulated weights with proper results, which are the input of the
    // method by sums and the state that failing calls have to preserve.
    ASSERT_EQ(q.run(all_estimates, SS_METHOD_ONE_PASS), SS_OK);
    const u64 estimates = method == SS_METHOD_SUMS ? SS_EST_CORRELATION | SS_EST_MEAN : all_estimates;
    const std::vector<T> arrays = q.arrays, accumulated = q.accumulated;
    i32 status = SS_ERR_NO_MEMORY;
    // Fails the first allocation, then the second and so on, until a call gets through. If a call
    // makes three, k = 1 to 3 must be refused and k = 4 succeeds.
    for (i64 k = 1; status; ++k) {
      core_fail_allocation(k);
      status = q.run(estimates, method);
      if (!status) break;
      EXPECT_EQ(status, SS_ERR_NO_MEMORY);
      EXPECT_TRUE(q.arrays == arrays && q.accumulated == accumulated);
    }
    // The last k is still set and would make an allocation fail in whatever runs next.
    core_fail_allocation(0);
  }
}

}  // namespace
