// Finds outliers by the BACON method: a subset of the observations that is taken to be free of them grows until its
// size no longer changes. The results are the weights of its members, and 0 for the others.
#include <algorithm>
#include <bit>
#include <cmath>

#include "qor/ss_primitives.h"
#include "statistics/registers.h"
#include "statistics/robust/mahalanobis.h"
#include "statistics/robust/requests.h"
#include "statistics/task/task.h"

namespace {

template <class T> struct Parameters {
  bool starts_from_mean = false;  // or from the medians
  T alpha = T(0.05), least_change = T(0.005);

  explicit Parameters(const SSTask& task) {
    const T* const given = task.outlier_params;
    if (!given || !task.outlier_param_count || integer(task, task.outlier_param_count) != 3) return;
    starts_from_mean = given[0] >= 1 && given[0] < 2;
    if (!(given[1] > 1 || given[1] < 0)) alpha = given[1];
    if (!(given[2] <= 0)) least_change = given[2];
  }
};

i32 check(const SSTask* task, u64 method) {
  if (!task) return SS_ERR_NULL_TASK;
  const i64 p = integer(*task, task->dimension);
  if (p < 1) return SS_ERR_DIMENSION;
  if (integer(*task, task->observation_count) / 5 < p) return SS_ERR_OBSERVATION_COUNT;
  const i64 storage = task->observation_storage ? integer(*task, task->observation_storage) : 0;
  if (storage != SS_STORAGE_ROWS && storage != SS_STORAGE_COLUMNS) return SS_ERR_STORAGE;
  if (!task->outlier_weights) return SS_ERR_OUTLIER_WEIGHTS;
  if (!(method & SS_METHOD_BACON)) return SS_ERR_METHOD;
  return task->observations ? SS_OK : SS_ERR_OBSERVATIONS;
}

template <class T> struct Candidate {
  i64 observation;
  T distance;

  bool operator<(const Candidate& other) const { return distance < other.distance; }
};

// Lists the `count` observations that have the least distances.
template <class T> void list_nearest(const T* distances, i64 n, Candidate<T>* list, i64 count) {
  Candidate<T>* farthest = list;
  T limit = 0;
  for (i64 i = 0; i < count; ++i) {
    list[i] = {i, distances[i]};
    if (distances[i] > limit) farthest = list + i, limit = distances[i];
  }
  for (i64 i = count; i < n; ++i) {
    if (!(distances[i] < limit)) continue;
    *farthest = {i, distances[i]};
    farthest = std::max_element(list, list + count);
    limit = farthest->distance;
  }
}

template <class T> void find_euclidean_distances(const Observations<T>& x, const T* centre, T* distances) {
  for_elements<T>(x.n, [&](auto at) {
    Register<T> sum{};
    for (i64 i = 0; i < x.p; ++i) {
      const Register<T> d = (x.rows ? at.load(x.x + i * x.n) : at.load(x.x + i, x.p)) - all(centre[i]);
      sum = fma(d, d, sum);
    }
    at.store(distances, square_root(sum));
  });
}

template <class T> class Bacon {
  const Observations<T> x_;
  const Parameters<T> parameters_;
  const SSServices* const services_;
  T* const weights_;  // the results, and meanwhile distances

  const i64 first_size_ = 5 * x_.p;
  const Threads threads_ = distance_threads(x_, services_);
  const Scratch scratch_{threads_.count() * good_room<T>(x_.p) * sizeof(T) + first_size_ * sizeof(Candidate<T>) +
                         (x_.p + 1) * x_.p * sizeof(T)};
  T* const rooms_ = scratch_.template as<T>();
  Candidate<T>* const list_ = reinterpret_cast<Candidate<T>*>(rooms_ + threads_.count() * good_room<T>(x_.p));
  T* const centre_ = reinterpret_cast<T*>(list_ + first_size_);
  T* const matrix_ = centre_ + x_.p;

  T weight(i64 i) const { return x_.weights ? x_.weights[i] : T(1); }

  // Finds the distances of all observations from the mean of those that have weights.
  i32 find_distances_from_mean(const T* weights) {
    const Observations<T> members{x_.x, x_.p, x_.n, x_.rows, weights};
    i32 status = find_covariance<T>(members, SS_METHOD_ONE_PASS, centre_, matrix_, nullptr, services_);
    if (status >= 0) status = by_precision<T>(__kivsTestCovRank, __kivdTestCovRank)(x_.p, matrix_);
    if (status >= 0) status = by_precision<T>(__kivsInvCov, __kivdInvCov)(x_.p, matrix_);
    if (status >= 0) find_distances<T>(x_, {centre_, matrix_}, threads_, rooms_, weights_);
    return status;
  }

  i32 choose_first() {
    std::fill_n(weights_, x_.n, T(0));
    if (parameters_.starts_from_mean) {
      if (const i32 status = find_distances_from_mean(x_.weights); status < 0) return status;
    } else {
      if (const i32 status = find_medians(x_, centre_, services_); status < 0) return status;
      find_euclidean_distances(x_, centre_, weights_);
    }
    list_nearest(weights_, x_.n, list_, first_size_);
    std::fill_n(weights_, x_.n, T(0));
    for (i64 k = 0; k < first_size_; ++k) weights_[list_[k].observation] = weight(list_[k].observation);
    return SS_OK;
  }

  // Makes members of all that are near enough, and returns how many that are.
  i64 choose(T limit) {
    i64 size = 0;
    for_elements<T>(x_.n, [&](auto at) {
      const auto near = at.load(weights_) < limit;
      at.store(weights_, near ? x_.weights ? at.load(x_.weights) : all(T(1)) : Register<T>{});
      size += std::popcount(bits(near) & ((1u << at.live) - 1));
    });
    return size;
  }

 public:
  Bacon(const SSTask& task, const SSServices* services)
      : x_{task.observations, integer(task, task.dimension), integer(task, task.observation_count),
           integer(task, task.observation_storage) == SS_STORAGE_ROWS, task.weights},
        parameters_(task),
        services_(services),
        weights_(task.outlier_weights) {}

  i32 find() {
    if (!scratch_) return SS_ERR_NO_MEMORY;
    if (const i32 status = choose_first(); status < 0) return status;
    const T p = T(x_.p), n = T(x_.n);
    const T quantile = T(__kivdChi2ICDF(double(p), 1 - double(parameters_.alpha)));
    const T chi = T(std::sqrt(double(quantile)));
    const T half = std::fma(T(0.5), n + p, T(0.5));
    const T correction = ((p + 1) / (n - p) + 1) + 2 / std::fma(p, T(-3), n - 1);

    i64 size = first_size_;
    for (int round = 0; round < 1000; ++round) {  // sizes might take turns for ever
      if (const i32 status = find_distances_from_mean(weights_); status < 0) return status;
      const T before = T(size);
      size = choose((std::max((half - before) / (half + before), T(0)) + correction) * chi);
      if (size >= x_.n || !(std::abs(T(size) - before) / before >= parameters_.least_change)) break;
    }
    return size > 4 * x_.p ? SS_OK : SS_ERR_TOO_FEW_INLIERS;
  }
};

}  // namespace

#define SS_DEFINE(P, T)                                                                         \
  i32 _kiv##P##SSOutliersDetection(SSTask* task, u64, u64 method, const SSServices* services) { \
    if (const i32 status = check(task, method)) return status;                                  \
    return Bacon<T>(*task, services).find();                                                    \
  }
SS_PRECISIONS(SS_DEFINE)
