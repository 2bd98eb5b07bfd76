// Problems of basic statistics, and their results by plain sums.
#pragma once
#include <cmath>
#include <random>
#include <vector>

#include "statistics/fixture.h"

// What each result shall be, from plain sums in two passes.
struct Sums {
  // `raw` and `central` are indexed by the power, so raw[3] sums w * v^3. raw[0], central[0] and
  // central[1] stay 0.
  long double w = 0, w2 = 0, raw[5] = {}, central[5] = {};

  long double mean() const { return raw[1] / w; }
  // The unbiased divisor for weighted data: n weights of 1 give n - n / n = n - 1.
  long double variance() const { return central[2] / (w - w2 / w); }
};
struct Vector {
  const char* name;
  u64 estimate;
  SSArray SSTask::*array;
  long double (*value)(const Sums&);
};
// Central moment 2 is divided by w - w2 / w, moments 3 and 4 by w alone. Kurtosis mixes the two:
// 1, 2, 3, 4 with weights of 1 have variance 5 / 3 and fourth moment 2.5625, so it is 2.5625 /
// 2.7778 - 3, about -2.08.
inline const Vector vectors[] = {
    {"mean", SS_EST_MEAN, &SSTask::mean, [](const Sums& s) { return s.mean(); }},
    {"raw moment 2", SS_EST_RAW_MOMENT_2, &SSTask::raw_moment_2, [](const Sums& s) { return s.raw[2] / s.w; }},
    {"raw moment 3", SS_EST_RAW_MOMENT_3, &SSTask::raw_moment_3, [](const Sums& s) { return s.raw[3] / s.w; }},
    {"raw moment 4", SS_EST_RAW_MOMENT_4, &SSTask::raw_moment_4, [](const Sums& s) { return s.raw[4] / s.w; }},
    {"central moment 2", SS_EST_CENTRAL_MOMENT_2, &SSTask::central_moment_2,
     [](const Sums& s) { return s.variance(); }},
    {"central moment 3", SS_EST_CENTRAL_MOMENT_3, &SSTask::central_moment_3,
     [](const Sums& s) { return s.central[3] / s.w; }},
    {"central moment 4", SS_EST_CENTRAL_MOMENT_4, &SSTask::central_moment_4,
     [](const Sums& s) { return s.central[4] / s.w; }},
    {"kurtosis", SS_EST_KURTOSIS, &SSTask::kurtosis,
     [](const Sums& s) { return s.central[4] / s.w / (s.variance() * s.variance()) - 3; }},
    {"skewness", SS_EST_SKEWNESS, &SSTask::skewness,
     [](const Sums& s) { return s.central[3] / s.w / std::pow(s.variance(), 1.5L); }},
    {"variation", SS_EST_VARIATION, &SSTask::variation,
     [](const Sums& s) { return std::sqrt(s.variance()) / s.mean(); }},
    {"sum", SS_EST_SUM, &SSTask::sum, [](const Sums& s) { return s.raw[1]; }},
    {"raw sum 2", SS_EST_RAW_SUM_2, &SSTask::raw_sum_2, [](const Sums& s) { return s.raw[2]; }},
    {"raw sum 3", SS_EST_RAW_SUM_3, &SSTask::raw_sum_3, [](const Sums& s) { return s.raw[3]; }},
    {"raw sum 4", SS_EST_RAW_SUM_4, &SSTask::raw_sum_4, [](const Sums& s) { return s.raw[4]; }},
    {"central sum 2", SS_EST_CENTRAL_SUM_2, &SSTask::central_sum_2, [](const Sums& s) { return s.central[2]; }},
    {"central sum 3", SS_EST_CENTRAL_SUM_3, &SSTask::central_sum_3, [](const Sums& s) { return s.central[3]; }},
    {"central sum 4", SS_EST_CENTRAL_SUM_4, &SSTask::central_sum_4, [](const Sums& s) { return s.central[4]; }},
};
struct Matrix {
  const char* name;
  u64 estimate;
  SSArray SSTask::*array;
  const void* SSTask::*storage;
};
inline const Matrix matrices[] = {
    {"covariance", SS_EST_COVARIANCE, &SSTask::covariance, &SSTask::covariance_storage},
    {"correlation", SS_EST_CORRELATION, &SSTask::correlation, &SSTask::correlation_storage},
    {"cross-product", SS_EST_CROSS_PRODUCT, &SSTask::cross_product, &SSTask::cross_product_storage},
};

constexpr u64 all_sums = SS_EST_SUM | SS_EST_RAW_SUM_2 | SS_EST_RAW_SUM_3 | SS_EST_RAW_SUM_4 | SS_EST_CENTRAL_SUM_2 |
                         SS_EST_CENTRAL_SUM_3 | SS_EST_CENTRAL_SUM_4 | SS_EST_CROSS_PRODUCT;
// This has the bit of every row in `vectors` and `matrices`. A new row needs its bit here as well,
// or expect_results skips it when given this mask.
constexpr u64 all_estimates = all_sums | SS_EST_MEAN | SS_EST_RAW_MOMENT_2 | SS_EST_RAW_MOMENT_3 | SS_EST_RAW_MOMENT_4 |
                              SS_EST_CENTRAL_MOMENT_2 | SS_EST_CENTRAL_MOMENT_3 | SS_EST_CENTRAL_MOMENT_4 |
                              SS_EST_KURTOSIS | SS_EST_SKEWNESS | SS_EST_VARIATION | SS_EST_COVARIANCE |
                              SS_EST_CORRELATION;
constexpr u64 methods[] = {SS_METHOD_FAST, SS_METHOD_ONE_PASS, SS_METHOD_TWO_PASS};

// Observations, and a task with all results.
template <class T> struct Problem {
  // Fills all result arrays at first, so that a place the routine did not write can be told.
  static constexpr T untouched = T(-12345);
  i64 p, n, layout, form = SS_MATRIX_FULL;
  std::vector<T> x, weights, arrays, accumulated{0, 0};
  std::vector<i64> selection;
  SSTask task{};

  Problem(i64 p, i64 n, i64 layout, bool weighted, T offset = 2)
      : p(p), n(n), layout(layout), x(p * n), arrays(std::size(vectors) * p + std::size(matrices) * p * p, untouched) {
    std::mt19937 engine(42);
    std::exponential_distribution<T> spread(1);
    for (T& v : x) v = offset + spread(engine);
    // Correlated with the variable before, if that lies before.
    for (i64 i = 1; i < p; ++i) {
      for (i64 j = 0; j < n; ++j) x[place(i, j)] += (x[place(i - 1, j)] - offset) / 2;
    }
    if (weighted) {
      // The first three weights are 0, then come quarters from 0.25 to 1.75, with -0.25 at j = 9,
      // 59 and so on. For example, j = 13 gives (1 + 6) / 4 = 1.75. All are exact even in float.
      for (i64 j = 0; j < n; ++j) weights.push_back(j < 3 ? 0 : j % 50 == 9 ? T(-0.25) : T(1 + j % 7) / 4);
    }
    // `this->` matters: the task keeps addresses of its sizes, and the parameters of the same
    // names end with the constructor.
    set_data(task, this->p, this->n, this->layout, x.data());
    if (weighted) task.weights = weights.data();
    T* next = arrays.data();
    for (const Vector& v : vectors) {
      task.*v.array = next;
      next += p;
    }
    for (const Matrix& m : matrices) {
      task.*m.array = next;
      // All matrices share `form`, so changing it before a run changes the storage of all three.
      // Each has room for p * p values, and the packed forms use fewer.
      task.*m.storage = &form;
      next += p * p;
    }
  }
  // The task points into this object's own members, so a copy would work on the arrays of the
  // first.
  Problem(const Problem&) = delete;
  ~Problem() { forget(); }

  void select(std::vector<i64> variables) {
    selection = std::move(variables);
    task.variable_selection = selection.data();
  }
  // An entry of 0x100000000 therefore leaves its variable out, although it is not 0.
  bool selects(i64 i) const { return selection.empty() || i32(selection[i]) != 0; }  // the low 32 bits count

  // For p = 3 and n = 100, observation 5 of variable 2 lies at 205 by rows and at 17 by columns.
  i64 place(i64 i, i64 j) const { return layout & rows ? i * n + j : j * p + i; }
  T weight(i64 j) const { return weights.empty() ? 1 : weights[j]; }
  T* array(SSArray SSTask::*which) { return task.*which; }

  Sums sums(i64 i) const { return sums(i, n); }
  // Of the observations before `end`.
  Sums sums(i64 i, i64 end) const {
    Sums s;
    for (i64 j = 0; j < end; ++j) {
      const long double w = weight(j), v = x[place(i, j)];
      s.w += w;
      s.w2 += w * w;
      // `term` starts as the weight and gains a factor v before each sum: w = 0.5 and v = 3 add
      // 1.5, 4.5, 13.5 and 40.5.
      for (long double term = w, k = 1; k < 5; ++k) {
        term *= v;
        s.raw[int(k)] += term;
      }
    }
    for (i64 j = 0; j < end; ++j) {
      // The mean needs the whole first loop, hence the second pass. With weights, `end` must be
      // above 3, since the first three are 0 and the mean would be 0 / 0.
      const long double d = x[place(i, j)] - s.mean();
      for (long double term = weight(j) * d, k = 2; k < 5; ++k) {
        term *= d;
        s.central[int(k)] += term;
      }
    }
    return s;
  }
  long double cross_product(i64 i, i64 k, const Sums& a, const Sums& b) const {
    long double sum = 0;
    for (i64 j = 0; j < n; ++j) sum += weight(j) * (x[place(i, j)] - a.mean()) * (x[place(k, j)] - b.mean());
    return sum;
  }
  void give_means() { give_means(n); }
  void give_means(i64 end) {
    for (i64 i = 0; i < p; ++i) array(&SSTask::mean)[i] = T(sums(i, end).mean());
  }
  i32 run(u64 estimates, u64 method) { return Routines<T>::basic(&task, estimates, method, core_services()); }

  // Adds the observations from `first` to before `end` to the results.
  i32 run_portion(i64 first, i64 end, u64 estimates, u64 method) {
    const i64 count = end - first;
    // The portion is packed anew with `count` as its own number of observations, because by rows
    // the distance between variables depends on it.
    std::vector<T> portion(p * count);
    for (i64 i = 0; i < p; ++i) {
      for (i64 j = 0; j < count; ++j) portion[layout == rows ? i * count + j : j * p + i] = x[place(i, first + j)];
    }
    // The observations and their count are locals, so these two pointers hold for this call only.
    // `accumulated` is a member and carries the weights over from one portion to the next.
    task.observations = portion.data();
    task.observation_count = &count;
    task.accumulated_weights = accumulated.data();
    if (!weights.empty()) task.weights = weights.data() + first;
    return run(estimates, method);
  }
  // The task is like a new one with the same arrays.
  void forget() {
    // The saved mean belongs to the library's allocator. Setting it to null lets the destructor
    // call this again.
    if (task.saved_mean) qor_serv_deallocate(task.saved_mean);
    task.saved_mean = nullptr;
  }
};

// Each of these results is right for the selected variables, but for an error in units of the precision.
template <class T> void expect_results(Problem<T>& q, u64 estimates, long double error) {
  std::vector<Sums> sums;
  for (i64 i = 0; i < q.p; ++i) sums.push_back(q.sums(i));
  // With an error of 2000, a double may be off by about 4.4e-13 of `size`, a float by about
  // 2.4e-4.
  auto expect_near = [=](T got, long double expected, long double size) {
    EXPECT_NEAR(got, expected, error * std::numeric_limits<T>::epsilon() * size);
  };
  for (const Vector& v : vectors) {
    if (!(estimates & v.estimate)) continue;
    SCOPED_TRACE(v.name);
    for (i64 i = 0; i < q.p; ++i) {
      if (!q.selects(i)) continue;
      // Results near 0, such as a small skewness, are measured against 1 rather than against
      // themselves. If the weights add up to only 1e-6, that floor sinks to 1e-6 too.
      const long double expected = v.value(sums[i]), least_size = std::min(sums[i].w, 1.0L);  // weights may be tiny
      expect_near(q.array(v.array)[i], expected, std::max(std::abs(expected), least_size));
    }
  }
  for (const Matrix& m : matrices) {
    if (!(estimates & m.estimate)) continue;
    SCOPED_TRACE(m.name);
    const T* next = q.array(m.array);
    const i64 form = *static_cast<const i64*>(q.task.*m.storage);
    for (i64 i = 0; i < q.p; ++i) {
      // For p = 3 the rows hold 3, 2, 1 values when packed upper, 1, 2, 3 when packed lower, and 3
      // each when full.
      const i64 first = form == SS_MATRIX_PACKED_U ? i : 0, end = form == SS_MATRIX_PACKED_L ? i + 1 : q.p;
      for (i64 k = first; k < end; ++k) {
        // `next` moves on before unselected variables are skipped, since they keep their places in
        // the matrix.
        const T got = *next++;
        if (!q.selects(i) || !q.selects(k)) continue;
        const Sums &a = sums[i], &b = sums[k];
        const long double size = std::sqrt(a.central[2] * b.central[2]);
        // On its diagonal the correlation matrix is expected to hold the variances, not 1, so
        // there the divisor is that of the covariance.
        const bool correlation = m.estimate == SS_EST_CORRELATION && i != k;
        const long double divisor = correlation ? size : m.estimate == SS_EST_CROSS_PRODUCT ? 1 : a.w - a.w2 / a.w;
        expect_near(got, q.cross_product(i, k, a, b) / divisor, size / divisor);
      }
    }
  }
}

// The fast method finds central results from raw ones, which costs digits.
inline long double error_of(u64 method) { return method == SS_METHOD_FAST ? 20000 : 2000; }

// Calls f for the layouts, with and without weights, by each method on one thread and on several.
template <class F> void for_all_ways(F f) {
  // Makes 24 calls of f: 2 numbers of threads, 2 layouts, with and without weights, 3 methods. A
  // failed ASSERT in f leaves only f, so the settings changed here are still put back at the end.
  core_shuffle_items(1);
  for (i64 threads : {1, 4}) {
    for (i64 layout : {rows, columns}) {
      for (bool weighted : {false, true}) {
        for (u64 method : methods) {
          SCOPED_TRACE(testing::Message() << "method " << method << ", layout " << layout << ", weighted " << weighted
                                          << ", threads " << threads);
          core_set_threads(threads);
          f(layout, weighted, method);
        }
      }
    }
  }
  core_shuffle_items(0);
  core_set_threads(0);
}
