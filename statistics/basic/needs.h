// Which results a request of basic statistics needs, and whether the task has the arrays for them.
#pragma once
#include <bit>
#include <iterator>

#include "statistics/task/task.h"

// The results, as bits of a set. A sum stands `sums_above` its moment.
enum Need : u32 {
  MEAN = 1 << 0,
  RAW_MOMENT_2 = 1 << 1,
  RAW_MOMENT_3 = 1 << 2,
  RAW_MOMENT_4 = 1 << 3,
  CENTRAL_MOMENT_2 = 1 << 4,
  CENTRAL_MOMENT_3 = 1 << 5,
  CENTRAL_MOMENT_4 = 1 << 6,
  COVARIANCE = 1 << 7,
  CORRELATION = 1 << 8,
  KURTOSIS = 1 << 9,
  SKEWNESS = 1 << 10,
  VARIATION = 1 << 11,
  SUM = 1 << 12,
  RAW_SUM_2 = 1 << 13,
  RAW_SUM_3 = 1 << 14,
  RAW_SUM_4 = 1 << 15,
  CENTRAL_SUM_2 = 1 << 16,
  CENTRAL_SUM_3 = 1 << 17,
  CENTRAL_SUM_4 = 1 << 18,
  CROSS_PRODUCT = 1 << 19,
  OBSERVATIONS = 1 << 20,  // can't be found from sums

  RAW_MOMENTS = MEAN | RAW_MOMENT_2 | RAW_MOMENT_3 | RAW_MOMENT_4,
  MOMENTS = RAW_MOMENTS | CENTRAL_MOMENT_2 | CENTRAL_MOMENT_3 | CENTRAL_MOMENT_4,
  MATRICES = COVARIANCE | CORRELATION | CROSS_PRODUCT,
};
inline constexpr int sums_above = 12;

// A moment and its sum, which a state holds as one array.
struct Moment {
  Need moment, sum;

  u32 either() const { return moment | sum; }
};
inline Moment raw_moment(int order) { return {Need(MEAN << (order - 1)), Need(SUM << (order - 1))}; }
inline Moment central_moment(int order) {
  return {Need(CENTRAL_MOMENT_2 << (order - 2)), Need(CENTRAL_SUM_2 << (order - 2))};
}

// The highest order of which a moment or a sum is needed, or 1.
inline int highest_order(u32 needs, Moment of_order(int)) {
  int order = 4;
  while (order > 1 && !(needs & of_order(order).either())) --order;
  return order;
}
inline int highest_raw(u32 needs) { return highest_order(needs, raw_moment); }
inline int highest_central(u32 needs) { return highest_order(needs, central_moment); }

struct Result {
  SSEstimate estimate;
  SSArray SSTask::*array;
  SSStatus if_missing;
  u32 needs, needs_from_sums;  // found from observations, or from sums that the task holds
};

// In the order of the bits.
inline constexpr Result results[] = {
    {SS_EST_MEAN, &SSTask::mean, SS_ERR_MEAN, MEAN, MEAN | SUM},
    {SS_EST_RAW_MOMENT_2, &SSTask::raw_moment_2, SS_ERR_RAW_MOMENT_2, RAW_MOMENT_2, RAW_MOMENT_2 | RAW_SUM_2},
    {SS_EST_RAW_MOMENT_3, &SSTask::raw_moment_3, SS_ERR_RAW_MOMENT_3, RAW_MOMENT_3, RAW_MOMENT_3 | RAW_SUM_3},
    {SS_EST_RAW_MOMENT_4, &SSTask::raw_moment_4, SS_ERR_RAW_MOMENT_4, RAW_MOMENT_4, RAW_MOMENT_4 | RAW_SUM_4},
    {SS_EST_CENTRAL_MOMENT_2, &SSTask::central_moment_2, SS_ERR_CENTRAL_MOMENT_2,
     MEAN | RAW_MOMENT_2 | CENTRAL_MOMENT_2, CENTRAL_MOMENT_2 | CENTRAL_SUM_2},
    {SS_EST_CENTRAL_MOMENT_3, &SSTask::central_moment_3, SS_ERR_CENTRAL_MOMENT_3,
     MEAN | RAW_MOMENT_2 | RAW_MOMENT_3 | CENTRAL_MOMENT_3, CENTRAL_MOMENT_3 | CENTRAL_SUM_3},
    {SS_EST_CENTRAL_MOMENT_4, &SSTask::central_moment_4, SS_ERR_CENTRAL_MOMENT_4, RAW_MOMENTS | CENTRAL_MOMENT_4,
     CENTRAL_MOMENT_4 | CENTRAL_SUM_4},
    {SS_EST_COVARIANCE, &SSTask::covariance, SS_ERR_COVARIANCE, MEAN | COVARIANCE, COVARIANCE | CROSS_PRODUCT},
    {SS_EST_CORRELATION, &SSTask::correlation, SS_ERR_CORRELATION, MEAN | CORRELATION, CORRELATION | CROSS_PRODUCT},
    {SS_EST_KURTOSIS, &SSTask::kurtosis, SS_ERR_KURTOSIS, RAW_MOMENTS | CENTRAL_MOMENT_2 | CENTRAL_MOMENT_4 | KURTOSIS,
     MEAN | CENTRAL_MOMENT_2 | CENTRAL_MOMENT_4 | KURTOSIS},
    {SS_EST_SKEWNESS, &SSTask::skewness, SS_ERR_SKEWNESS,
     MEAN | RAW_MOMENT_2 | RAW_MOMENT_3 | CENTRAL_MOMENT_2 | CENTRAL_MOMENT_3 | SKEWNESS,
     MEAN | CENTRAL_MOMENT_2 | CENTRAL_MOMENT_3 | SKEWNESS},
    {SS_EST_VARIATION, &SSTask::variation, SS_ERR_VARIATION, MEAN | RAW_MOMENT_2 | CENTRAL_MOMENT_2 | VARIATION,
     MEAN | CENTRAL_MOMENT_2 | VARIATION},
    {SS_EST_SUM, &SSTask::sum, SS_ERR_SUM, SUM, OBSERVATIONS},
    {SS_EST_RAW_SUM_2, &SSTask::raw_sum_2, SS_ERR_RAW_SUM_2, RAW_SUM_2, OBSERVATIONS},
    {SS_EST_RAW_SUM_3, &SSTask::raw_sum_3, SS_ERR_RAW_SUM_3, RAW_SUM_3, OBSERVATIONS},
    {SS_EST_RAW_SUM_4, &SSTask::raw_sum_4, SS_ERR_RAW_SUM_4, RAW_SUM_4, OBSERVATIONS},
    {SS_EST_CENTRAL_SUM_2, &SSTask::central_sum_2, SS_ERR_CENTRAL_SUM_2, MEAN | CENTRAL_SUM_2, OBSERVATIONS},
    {SS_EST_CENTRAL_SUM_3, &SSTask::central_sum_3, SS_ERR_CENTRAL_SUM_3, MEAN | CENTRAL_SUM_3, OBSERVATIONS},
    {SS_EST_CENTRAL_SUM_4, &SSTask::central_sum_4, SS_ERR_CENTRAL_SUM_4, MEAN | CENTRAL_SUM_4, OBSERVATIONS},
    {SS_EST_CROSS_PRODUCT, &SSTask::cross_product, SS_ERR_CROSS_PRODUCT, MEAN | CROSS_PRODUCT, OBSERVATIONS},
};

template <class T> T* array_of(const SSTask& task, Need result) {
  return task.*results[std::countr_zero(u32(result))].array;
}

// The raw moments that a central one of the same order is found from. The fast method does that.
inline u32 raw_needs(Need central_moment) { return results[std::countr_zero(u32(central_moment))].needs & RAW_MOMENTS; }

inline u32 present_arrays(const SSTask& task) {
  u32 present = 0;
  for (int i = 0; i < std::ssize(results); ++i) present |= u32(bool(task.*results[i].array)) << i;
  return present;
}

// All that the estimates need.
inline u32 find_needs(u64 estimates, u64 method) {
  u32 needs = 0;
  for (int i = 0; i < std::ssize(results); ++i) {
    const Result& result = results[i];
    if (!(estimates & result.estimate)) continue;
    needs |= method & SS_METHOD_SUMS ? result.needs_from_sums : result.needs;
    const u32 central_sum = 1u << i & (CENTRAL_SUM_2 | CENTRAL_SUM_3 | CENTRAL_SUM_4);
    if (central_sum && method & SS_METHOD_FAST) needs |= raw_needs(Need(central_sum >> sums_above));
  }
  return needs;
}

// A central sum can be continued only with the lower ones. These are the results that keep them for the next call.
inline u32 lower_orders(const SSTask& task, u32 needs, u64 method) {
  if (highest_central(needs) < 3) return 0;
  const u32 present = present_arrays(task);
  u32 lower = 0;
  if (method & SS_METHOD_ONE_PASS && needs & (CENTRAL_SUM_3 | CENTRAL_SUM_4))
    lower = present & (CENTRAL_SUM_2 | CENTRAL_SUM_3);
  for (int order = 2; task.accumulated_weights && order < highest_central(needs); ++order) {
    const Moment central = central_moment(order);
    if (!(needs & central.either())) lower |= present & central.sum ? central.sum : present & central.moment;
  }
  return lower;
}

inline i32 check_arrays(const SSTask& task, u32 needs) {
  const u32 missing = needs & ~present_arrays(task);
  if (!missing) return SS_OK;
  const int first = std::countr_zero(missing);
  return first < std::ssize(results) ? results[first].if_missing : SS_ERR_METHOD;
}
