// Which results a request of basic statistics needs, and whether the task has the arrays for them.
#pragma once
#include <algorithm>
#include <bit>

#include "statistics/task/task.h"

// A set of results, and its bits. A missing array is reported by its lowest bit.
using SSBasicNeedMask = u32;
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
  OBSERVATIONS = 1u << 31,  // can't be found from sums

  RAW_MOMENTS = MEAN | RAW_MOMENT_2 | RAW_MOMENT_3 | RAW_MOMENT_4,
  MATRICES = COVARIANCE | CORRELATION | CROSS_PRODUCT,
  CENTRAL_RESULTS =
      CENTRAL_MOMENT_2 | CENTRAL_MOMENT_3 | CENTRAL_MOMENT_4 | CENTRAL_SUM_2 | CENTRAL_SUM_3 | CENTRAL_SUM_4 | MATRICES,
};

// A moment and its sum, which a state holds as one array.
struct Moment {
  Need moment, sum;

  SSBasicNeedMask either() const { return moment | sum; }
  // The one to go on from, of those that are needed.
  Need held(SSBasicNeedMask needs) const { return needs & sum ? sum : moment; }
};
inline constexpr Moment raw_moments[] = {
    {MEAN, SUM}, {RAW_MOMENT_2, RAW_SUM_2}, {RAW_MOMENT_3, RAW_SUM_3}, {RAW_MOMENT_4, RAW_SUM_4}};
inline constexpr Moment central_moments[] = {
    {CENTRAL_MOMENT_2, CENTRAL_SUM_2}, {CENTRAL_MOMENT_3, CENTRAL_SUM_3}, {CENTRAL_MOMENT_4, CENTRAL_SUM_4}};
inline Moment raw_moment(int order) { return raw_moments[order - 1]; }
inline Moment central_moment(int order) { return central_moments[order - 2]; }

// The highest order of which a moment or a sum is needed, or 1.
template <Moment of_order(int)> int highest_order(SSBasicNeedMask needs) {
#pragma GCC unroll 3
  for (int order = 4; order > 1; --order) {
    if (needs & of_order(order).either()) return order;
  }
  return 1;
}
inline int highest_raw(SSBasicNeedMask needs) { return highest_order<raw_moment>(needs); }
inline int highest_central(SSBasicNeedMask needs) { return highest_order<central_moment>(needs); }

struct Result {
  Need bit;
  SSEstimate estimate;
  SSArray SSTask::*array;
  SSStatus if_missing;
  SSBasicNeedMask needs, needs_from_sums;  // found from observations, or from sums that the task holds
};

inline constexpr Result SSBasicNeedTable[] = {
    {MEAN, SS_EST_MEAN, &SSTask::mean, SS_ERR_MEAN, MEAN, MEAN | SUM},
    {RAW_MOMENT_2, SS_EST_RAW_MOMENT_2, &SSTask::raw_moment_2, SS_ERR_RAW_MOMENT_2, RAW_MOMENT_2,
     RAW_MOMENT_2 | RAW_SUM_2},
    {RAW_MOMENT_3, SS_EST_RAW_MOMENT_3, &SSTask::raw_moment_3, SS_ERR_RAW_MOMENT_3, RAW_MOMENT_3,
     RAW_MOMENT_3 | RAW_SUM_3},
    {RAW_MOMENT_4, SS_EST_RAW_MOMENT_4, &SSTask::raw_moment_4, SS_ERR_RAW_MOMENT_4, RAW_MOMENT_4,
     RAW_MOMENT_4 | RAW_SUM_4},
    {CENTRAL_MOMENT_2, SS_EST_CENTRAL_MOMENT_2, &SSTask::central_moment_2, SS_ERR_CENTRAL_MOMENT_2,
     MEAN | RAW_MOMENT_2 | CENTRAL_MOMENT_2, CENTRAL_MOMENT_2 | CENTRAL_SUM_2},
    {CENTRAL_MOMENT_3, SS_EST_CENTRAL_MOMENT_3, &SSTask::central_moment_3, SS_ERR_CENTRAL_MOMENT_3,
     MEAN | RAW_MOMENT_2 | RAW_MOMENT_3 | CENTRAL_MOMENT_3, CENTRAL_MOMENT_3 | CENTRAL_SUM_3},
    {CENTRAL_MOMENT_4, SS_EST_CENTRAL_MOMENT_4, &SSTask::central_moment_4, SS_ERR_CENTRAL_MOMENT_4,
     RAW_MOMENTS | CENTRAL_MOMENT_4, CENTRAL_MOMENT_4 | CENTRAL_SUM_4},
    {COVARIANCE, SS_EST_COVARIANCE, &SSTask::covariance, SS_ERR_COVARIANCE, MEAN | COVARIANCE,
     COVARIANCE | CROSS_PRODUCT},
    {CORRELATION, SS_EST_CORRELATION, &SSTask::correlation, SS_ERR_CORRELATION, MEAN | CORRELATION,
     CORRELATION | CROSS_PRODUCT},
    {KURTOSIS, SS_EST_KURTOSIS, &SSTask::kurtosis, SS_ERR_KURTOSIS,
     RAW_MOMENTS | CENTRAL_MOMENT_2 | CENTRAL_MOMENT_4 | KURTOSIS,
     MEAN | CENTRAL_MOMENT_2 | CENTRAL_MOMENT_4 | KURTOSIS},
    {SKEWNESS, SS_EST_SKEWNESS, &SSTask::skewness, SS_ERR_SKEWNESS,
     MEAN | RAW_MOMENT_2 | RAW_MOMENT_3 | CENTRAL_MOMENT_2 | CENTRAL_MOMENT_3 | SKEWNESS,
     MEAN | CENTRAL_MOMENT_2 | CENTRAL_MOMENT_3 | SKEWNESS},
    {VARIATION, SS_EST_VARIATION, &SSTask::variation, SS_ERR_VARIATION,
     MEAN | RAW_MOMENT_2 | CENTRAL_MOMENT_2 | VARIATION, MEAN | CENTRAL_MOMENT_2 | VARIATION},
    {SUM, SS_EST_SUM, &SSTask::sum, SS_ERR_SUM, SUM, OBSERVATIONS},
    {RAW_SUM_2, SS_EST_RAW_SUM_2, &SSTask::raw_sum_2, SS_ERR_RAW_SUM_2, RAW_SUM_2, OBSERVATIONS},
    {RAW_SUM_3, SS_EST_RAW_SUM_3, &SSTask::raw_sum_3, SS_ERR_RAW_SUM_3, RAW_SUM_3, OBSERVATIONS},
    {RAW_SUM_4, SS_EST_RAW_SUM_4, &SSTask::raw_sum_4, SS_ERR_RAW_SUM_4, RAW_SUM_4, OBSERVATIONS},
    {CENTRAL_SUM_2, SS_EST_CENTRAL_SUM_2, &SSTask::central_sum_2, SS_ERR_CENTRAL_SUM_2, MEAN | CENTRAL_SUM_2,
     OBSERVATIONS},
    {CENTRAL_SUM_3, SS_EST_CENTRAL_SUM_3, &SSTask::central_sum_3, SS_ERR_CENTRAL_SUM_3, MEAN | CENTRAL_SUM_3,
     OBSERVATIONS},
    {CENTRAL_SUM_4, SS_EST_CENTRAL_SUM_4, &SSTask::central_sum_4, SS_ERR_CENTRAL_SUM_4, MEAN | CENTRAL_SUM_4,
     OBSERVATIONS},
    {CROSS_PRODUCT, SS_EST_CROSS_PRODUCT, &SSTask::cross_product, SS_ERR_CROSS_PRODUCT, MEAN | CROSS_PRODUCT,
     OBSERVATIONS},
};

// The table is in the order of the bits.
constexpr const Result& result_of(SSBasicNeedMask bits) { return SSBasicNeedTable[std::countr_zero(bits)]; }
static_assert(std::ranges::all_of(SSBasicNeedTable,
                                  [](const Result& row) { return result_of(row.bit).bit == row.bit; }));

template <class T> T* array_of(const SSTask& task, Need result) { return task.*result_of(result).array; }

// The raw moments that a central one is found from. The fast method does that.
inline SSBasicNeedMask raw_needs(Need central_moment) { return result_of(central_moment).needs & RAW_MOMENTS; }

inline SSBasicNeedMask present_arrays(const SSTask& task) {
  SSBasicNeedMask present = 0;
#pragma GCC unroll 20
  for (const Result& result : SSBasicNeedTable) present |= result.bit * bool(task.*result.array);
  return present;
}

// All that the estimates need.
inline SSBasicNeedMask find_needs(u64 estimates, u64 method) {
  const bool from_sums = method & SS_METHOD_SUMS;
  SSBasicNeedMask needs = 0;
#pragma GCC unroll 20
  for (const Result& result : SSBasicNeedTable) {
    if (estimates & result.estimate) needs |= from_sums ? result.needs_from_sums : result.needs;
  }
  for (Moment central : central_moments) {
    if (method & SS_METHOD_FAST && estimates & result_of(central.sum).estimate) needs |= raw_needs(central.moment);
  }
  return needs;
}

// The one-pass method can continue a central sum only with the lower ones. These are the results that keep them for the
// next call.
inline SSBasicNeedMask lower_orders(const SSTask& task, SSBasicNeedMask needs) {
  if (highest_central(needs) < 3) return 0;
  const SSBasicNeedMask present = present_arrays(task);
  SSBasicNeedMask lower = needs & (CENTRAL_SUM_3 | CENTRAL_SUM_4) ? present & (CENTRAL_SUM_2 | CENTRAL_SUM_3) : 0;
  for (int order = 2; task.accumulated_weights && order < highest_central(needs); ++order) {
    const Moment central = central_moment(order);
    if (!(needs & central.either())) lower |= present & central.held(present);
  }
  return lower;
}

// The status of the first array that is missing. What needs observations is the wrong thing to ask of sums.
inline i32 _vSSBasicArraysCheck(const SSTask& task, SSBasicNeedMask needs) {
  const SSBasicNeedMask missing = needs & ~present_arrays(task);
  if (!missing) return SS_OK;
  return missing == OBSERVATIONS ? SS_ERR_METHOD : result_of(missing).if_missing;
}
