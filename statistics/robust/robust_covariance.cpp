// Rocke's translated biweight S-estimator (TBS): the mean and covariance of observations that are weighted by their
// Mahalanobis distances under this very estimate. It is found by iterated reweighting, from the OGK estimate.
#include <algorithm>
#include <cmath>

#include "qor/ss_primitives.h"
#include "statistics/register_sum.h"
#include "statistics/robust/biweight.h"
#include "statistics/robust/constant_variables.h"
#include "statistics/robust/mahalanobis.h"
#include "statistics/robust/ogk.h"
#include "statistics/symmetric_matrix.h"
#include "statistics/task/checks.h"
#include "statistics/workspace.h"

namespace {

// The defaults, or what the task gives in their place if that is in range.
template <class T> struct Parameters {
  T breakdown, alpha = T(0.001), accuracy = T(0.001);
  i64 iterations = 100;

  explicit Parameters(const SSTask& task) {
    const T p = T(variable_count(task)), n = T(observation_count(task));
    breakdown = (n - p) * T(0.5) / n;
    const T* const given = task.robust_params;
    if (!given || !task.robust_param_count || integer(task, task.robust_param_count) != 4) return;
    if (!(given[0] >= breakdown)) breakdown = given[0];
    if (!(given[1] >= 1 || given[1] <= 0)) alpha = given[1];
    if (!(given[2] <= 0)) accuracy = given[2];
    if (given[3] > -1 && given[3] < T(INT64_MAX)) iterations = i64(given[3]);
  }
};

i32 check(const SSTask* task, u64 method) {
  using enum Check;
  if (const i32 status = check_observations(task, {dimension, count})) return status;
  if ((observation_count(*task) - 1) / 2 < variable_count(*task)) return SS_ERR_OBSERVATION_COUNT;
  if (const i32 status = check_observations(task, {storage_pointer, storage_code})) return status;
  if (!task->robust_mean) return SS_ERR_ROBUST_MEAN;
  if (!task->robust_covariance) return SS_ERR_ROBUST_COVARIANCE;
  if (!task->robust_storage) return SS_ERR_STORAGE_POINTER;
  if (u64(integer(*task, task->robust_storage)) > SS_MATRIX_PACKED_U) return SS_ERR_STORAGE;
  if (!(method & SS_METHOD_TBS)) return SS_ERR_METHOD;
  return check_observations(task, {values});
}

template <class T> T chi_square_quantile(i64 p, T order) { return T(__kivdChi2ICDF(double(p), double(order))); }

template <class T> class Tbs {
  const Observations<T> x_;
  const Parameters<T> parameters_;
  const SSServices* const services_;
  T* const mean_;
  const i64 p_ = x_.p, n_ = x_.n;
  const Biweight biweight_ = find_biweight(double(p_), parameters_.breakdown, parameters_.alpha);

  const Threads threads_ = distance_threads(x_, services_);
  T *rooms_, *distances_, *sorted_, *weights_, *covariance_;
  bool* is_constant_;  // each variable, in the observations of the last estimate
  const Workspace workspace_;

  // Finds the weighted mean, and `factor` times the weighted sum of the products of distances from it.
  i32 estimate(T factor) {
    T weight[2];
    const Observations<T> weighted = x_.with_weights(weights_);
    find_constants(weighted, is_constant_);
    if (const i32 status = find_covariance(weighted, SS_METHOD_FAST, mean_, covariance_, weight, services_)) {
      return status;
    }
    factor *= weight[0] - weight[1] / weight[0];
    for (i64 i = 0; i < p_ * p_; ++i) covariance_[i] *= factor;
    return SS_OK;
  }

  // From the observations whose OGK distances, scaled by their median, are within those of 90 % of normal ones.
  i32 start() {
    T median = 0;
    if (const i32 status = _vSSComputeOGKMethod(x_, distances_, services_)) return status;
    std::transform(distances_, distances_ + n_, distances_, infinite_if_nan<T>);
    if (const i32 status = find_medians<T>(one_variable<T>(distances_, n_), &median, services_)) return status;
    const T limit = chi_square_quantile(p_, T(0.9)) * median / chi_square_quantile(p_, T(0.5));
    i64 count = 0;
    for (i64 i = 0; i < n_; ++i) {
      weights_[i] = distances_[i] < limit;
      count += distances_[i] < limit;
    }
    return count > 0 ? estimate(1 / T(count)) : i32(SS_ERR_TOO_FEW_INLIERS);
  }

  // Sets new weights and estimates again. `change` is the sum of the squares of the weights' changes.
  i32 reweight(T& change) {
    if (const i32 status = invert_covariance(p_, is_constant_, covariance_)) return status;
    find_distances<T>(x_, {mean_, covariance_}, threads_, rooms_, distances_);
    for (i64 i = 0; i < p_; ++i) {
      if (is_constant_[i]) put_others_beyond(x_, i, mean_[i], distances_);
    }

    // The distances are scaled so that the one of rank (n + p + 1) / 2 is what it would be for normal observations.
    const T rank = std::floor((T(n_) + T(p_) + 1) / 2);
    const T expected = T(std::sqrt(double(chi_square_quantile(p_, rank / (T(n_) + 1)))));
    std::transform(distances_, distances_ + n_, sorted_, infinite_if_nan<T>);
    const T middle = by_precision<T>(__kivsQSortSelect, __kivdQSortSelect)(n_, sorted_, i64(rank) - 1);
    if (std::isinf(middle)) return SS_ERR_TOO_FEW_INLIERS;  // most are beyond the others
    const Register<T> scale = all(expected * (1 / middle));
    RegisterSum<T> sum, squares, changes;
    for_elements<T>(n_, [&](auto at) {
      const Register<T> d = at.load(distances_) * scale, weight = biweight_.weights<T>(d);
      const Register<T> difference = weight - at.load(weights_);
      at.store(weights_, weight);
      sum.add(at, weight);
      const Register<T> counted = if_weighted(weight, d);
      squares.add(at, weight * counted * counted);
      changes.add(at, difference * difference);
    });
    if (!(sum.total() > 0)) return SS_ERR_TOO_FEW_INLIERS;
    change = changes.total();
    // covariance = p (sum of w (x - mean) (x - mean)') / (sum of w d^2)
    return estimate(T(p_) / squares.total());
  }

 public:
  Tbs(const SSTask& task, const SSServices* services)
      : x_(observations_of<T>(task, nullptr)),
        parameters_(task),
        services_(services),
        mean_(task.robust_mean),
        workspace_(Array(rooms_, threads_.count() * good_room<T>(p_)), Array(distances_, n_), Array(sorted_, n_),
                   Array(weights_, n_), Array(covariance_, p_ * p_), Array(is_constant_, p_)) {}

  i32 find(SymmetricMatrix<T> result) {
    if (!workspace_) return SS_ERR_NO_MEMORY;
    if (const i32 status = start()) return status;
    std::fill_n(weights_, n_, T(1));
    const T least_change = parameters_.accuracy * parameters_.accuracy;
    T change = 2 * least_change;
    for (i64 i = 0; i < parameters_.iterations && change > least_change; ++i) {
      if (const i32 status = reweight(change)) return status;
    }
    for_lower_triangle(p_, [&](i64 i, i64 j) { result.set(i, j, covariance_[i * p_ + j]); });
    return SS_OK;
  }
};

template <class T> i32 _vSSTBSMethod(const SSTask* task, u64 method, const SSServices* services) {
  if (const i32 status = check(task, method)) return status;
  const SymmetricMatrix<T> result(task->robust_covariance, variable_count(*task), integer(*task, task->robust_storage));
  return Tbs<T>(*task, services).find(result);
}

}  // namespace

#define SS_DEFINE(P, T)                                                                        \
  i32 _kiv##P##SSRobustCovariance(SSTask* task, u64, u64 method, const SSServices* services) { \
    return _vSSTBSMethod<T>(task, method, services);                                           \
  }
SS_PRECISIONS(SS_DEFINE)
