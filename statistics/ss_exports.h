// Every routine that summary statistics exports for tasks, and the compute entries.
#pragma once
#include "qor/ss_types.h"

// Calls M(P, T) for each precision T and its letter P in the names.
#define SS_PRECISIONS(M) M(s, float) M(d, double)

// Computes some estimates of a task by some method.
using SSComputeEntry = i32(SSTask* task, u64 estimates, u64 method, const SSServices* services);

// The editors of a group of parameters, SSEdit<group>, and the fields that their pointers go to.
// clang-format off
#define SS_GROUPS(M, P, T) \
  M(P, T, Moments) M(P, T, Sums) M(P, T, CovCor) M(P, T, CP) M(P, T, PartialCovCor) M(P, T, Quantiles) \
  M(P, T, StreamQuantiles) M(P, T, PooledCovariance) M(P, T, RCov) M(P, T, OutDetect) M(P, T, MissingVals) \
  M(P, T, MtxParametrz)

// The order of the fields is the order of the arguments, since SS_DECLARE_GROUP expands the list
// right inside the parameter list. All are declared const void*, so a compiler can't tell callers
// that two of them have changed places.
#define SS_GROUP_Moments(F) \
  F(mean) F(raw_moment_2) F(raw_moment_3) F(raw_moment_4) F(central_moment_2) F(central_moment_3) F(central_moment_4)
#define SS_GROUP_Sums(F) \
  F(sum) F(raw_sum_2) F(raw_sum_3) F(raw_sum_4) F(central_sum_2) F(central_sum_3) F(central_sum_4)
// A storage code follows the matrix that it describes. The mean is the same field as in the groups
// Moments and CP, so the pointer stored last holds for all three.
#define SS_GROUP_CovCor(F) F(mean) F(covariance) F(covariance_storage) F(correlation) F(correlation_storage)
#define SS_GROUP_CP(F) F(mean) F(sum) F(cross_product) F(cross_product_storage)
#define SS_GROUP_PartialCovCor(F) \
  F(partial_indices) F(covariance) F(covariance_storage) F(correlation) F(correlation_storage) \
  F(partial_covariance) F(partial_covariance_storage) F(partial_correlation) F(partial_correlation_storage)
#define SS_GROUP_Quantiles(F) \
  F(quantile_order_count) F(quantile_orders) F(quantiles) F(order_statistics) F(order_statistics_storage)
// The stream's only parameter is epsilon: its compute entry wants a parameter count of 1 and 0 <
// epsilon <= 1.
#define SS_GROUP_StreamQuantiles(F) \
  F(stream_order_count) F(stream_orders) F(stream_quantiles) F(stream_param_count) F(stream_params)
// No storage codes are here. Those of the pooled and the group matrices are parameters of their
// own, for __kiviSSEditTask.
#define SS_GROUP_PooledCovariance(F) \
  F(group_indices) F(pooled_mean) F(pooled_covariance) F(group_selection) F(group_means) F(group_covariances)
#define SS_GROUP_RCov(F) F(robust_storage) F(robust_param_count) F(robust_params) F(robust_mean) F(robust_covariance)
#define SS_GROUP_OutDetect(F) F(outlier_param_count) F(outlier_params) F(outlier_weights)
// Five pairs, each a count and then the array that it belongs to.
#define SS_GROUP_MissingVals(F) \
  F(imputation_param_count) F(imputation_params) F(initial_estimates_count) F(initial_estimates) F(prior_count) \
  F(prior) F(simulated_values_count) F(simulated_values) F(estimates_count) F(estimates)
#define SS_GROUP_MtxParametrz(F) \
  F(correlation) F(correlation_storage) F(parametrized_correlation) F(parametrized_correlation_storage)
// clang-format on

// One more parameter of such an editor. Integers and arrays alike come as pointers.
#define SS_POINTER(field) , const void* field

#pragma GCC visibility push(default)
extern "C" {

i32 __kivSSDeleteTask(SSTask** task);
i32 __kiviSSEditTask(SSTask* task, i64 parameter, const void* integers);
// It has the form of a cleanup routine because the stream's state enters it in the task as one. It
// does nothing without a task or a state, and clears the pointer to the state, so a second call is
// harmless.
void __kivSQuantilesFreeBuffers(SSTask* task);

// No comma stands after task, since SS_POINTER brings one before each field: CP gives "SSTask*
// task , const void* mean , const void* sum" and so on.
#define SS_DECLARE_GROUP(P, T, group) i32 __kiv##P##SSEdit##group(SSTask* task SS_GROUP_##group(SS_POINTER));
// SSComputeEntry is a function type, not a pointer to one, so the last lines declare functions.
// With P = d the first of them is _kivdSSBasic.
#define SS_DECLARE(P, T)                                                                                           \
  i32 __kiv##P##SSNewTask(SSTask** task, const void* p, const void* n, const void* x_storage, const T* x,          \
                          const T* weights, const void* variable_selection, i32 integer_width);                    \
  i32 __kiv##P##SSEditTask(SSTask* task, i64 parameter, const T* array);                                           \
  SS_GROUPS(SS_DECLARE_GROUP, P, T)                                                                                \
  SSComputeEntry _kiv##P##SSBasic, _kiv##P##SSMinmax, _kiv##P##SSCorParametrization, _kiv##P##SSPartialCovariance, \
      _kiv##P##SSPooledCovariance, _kiv##P##SSQuantiles, _kiv##P##SSSort, _kiv##P##SSStreamQuantiles,              \
      _kiv##P##SSWMedian, _kiv##P##SSMAD, _kiv##P##SSMahDistance, _kiv##P##SSOutliersDetection,                    \
      _kiv##P##SSRobustCovariance, _kiv##P##SSMissingValues;
SS_PRECISIONS(SS_DECLARE)
#undef SS_DECLARE
#undef SS_DECLARE_GROUP
}
#pragma GCC visibility pop
