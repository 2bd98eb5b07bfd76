// What the robust methods ask the other entries for, by tasks of their own. Each returns an SSStatus.
#pragma once
#include <algorithm>

#include "statistics/order/medians.h"
#include "statistics/task/observations.h"
#include "support/by_precision.h"
#include "support/qor_core.h"

template <class T> struct OwnTask : SSTask {
  const i64 p, n, storage, full = SS_MATRIX_FULL;

  explicit OwnTask(const Observations<T>& x)
      : SSTask{}, p(x.p), n(x.n), storage(x.rows ? SS_STORAGE_ROWS : SS_STORAGE_COLUMNS) {
    integer_width = 1;
    dimension = &p;
    observation_count = &n;
    observations = x.x;
    observation_storage = &storage;
    weights = x.weights;
  }
  OwnTask(const OwnTask&) = delete;
  ~OwnTask() {
    if (saved_mean) qor_serv_deallocate(saved_mean);
  }
};

// The median of each variable, also of one that holds NaNs. Weights count.
template <class T> i32 find_medians(const Observations<T>& x, T* medians, const SSServices* services) {
  const OwnTask<T> task(x);
  return x.weights ? ranked_weighted_medians(task, medians) : ranked_medians(task, medians, services);
}

template <class T> i32 find_means(const Observations<T>& x, T* means, const SSServices* services) {
  OwnTask<T> task(x);
  task.mean = means;
  return by_precision<T>(_kivsSSBasic, _kivdSSBasic)(&task, SS_EST_MEAN, SS_METHOD_FAST, services);
}

// Means and the full covariance. `weight` gets the sum of the weights and that of their squares, if it isn't null.
template <class T>
i32 find_covariance(const Observations<T>& x, SSMethod method, T* means, T* covariance, T* weight,
                    const SSServices* services) {
  OwnTask<T> task(x);
  task.mean = means;
  task.covariance = covariance;
  task.covariance_storage = &task.full;
  if (weight) std::fill_n(weight, 2, T(0));
  task.accumulated_weights = weight;
  return by_precision<T>(_kivsSSBasic, _kivdSSBasic)(&task, SS_EST_COVARIANCE, method, services);
}
