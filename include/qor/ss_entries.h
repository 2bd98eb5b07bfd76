// Summary statistics: create a task, point its parameters at your arrays, call compute entries, delete the task.
//
// The letter after `kiv` is the precision of all of a task's arrays: s for float, d for double. A task keeps pointers
// and copies nothing, so what they point to must outlive their use, and may change between calls. One task serves one
// call at a time. Every routine returns an SSStatus: SS_ERR_NULL_TASK if it is given no task.
//
// Below, p is the number of variables and n that of observations, and parameters go without their prefix SS_PARAM_.
#pragma once
#include "qor/ss_types.h"
#include "qor/threading.h"

// A compute entry. `estimates` holds bits of SSEstimate and `method` those of SSMethod; `services` lends it threads;
// with null it uses the caller's alone.
// Beside the statuses that it lists, each entry may return
//  - for a parameter that it needs and the task lacks, the error of that name; SS_ERR_STORAGE_POINTER for a storage;
//  - SS_ERR_DIMENSION for p < 1, SS_ERR_OBSERVATION_COUNT for n < 1; SS_ERR_STORAGE for an unknown storage code, though
//    several entries take it for another one;
//  - SS_ERR_METHOD and SS_ERR_NO_MEMORY.
// "The data" are DIMENSION, OBSERVATION_COUNT, OBSERVATIONS and OBSERVATION_STORAGE. WEIGHTS and VARIABLE_SELECTION
// count only where they are named. An observation of weight 0 is left out, whatever it holds. Unless an entry says
// otherwise, the results of a variable that isn't selected keep their place, and stay as they are.
using SSComputeEntry = std::int32_t(SSTask* task, std::uint64_t estimates, std::uint64_t method,
                                    const SSServices* services);

#pragma GCC visibility push(default)
extern "C" {

// ---- Tasks

// Creates a task and stores it in *task. The arguments become the parameters DIMENSION, OBSERVATION_COUNT,
// OBSERVATION_STORAGE, OBSERVATIONS, WEIGHTS and VARIABLE_SELECTION; all but p may be null, but x needs n and
// x_storage. With an integer_width of 0 all integers of the task are std::int32_t, with 1 they are std::int64_t.
// Statuses: SS_ERR_DIMENSION, SS_ERR_STORAGE_POINTER, SS_ERR_STORAGE, SS_ERR_OBSERVATION_COUNT, SS_ERR_NO_MEMORY.
std::int32_t __kivsSSNewTask(SSTask** task, SSIntegers p, SSIntegers n, SSIntegers x_storage, const float* x,
                             const float* weights, SSIntegers variable_selection, std::int32_t integer_width);
std::int32_t __kivdSSNewTask(SSTask** task, SSIntegers p, SSIntegers n, SSIntegers x_storage, const double* x,
                             const double* weights, SSIntegers variable_selection, std::int32_t integer_width);

// Frees a task with all that it owns, and sets *task to null.
std::int32_t __kivSSDeleteTask(SSTask** task);

// Frees what SSStreamQuantiles keeps in a task, as the task's deletion does. The next call starts a new stream.
void __kivSQuantilesFreeBuffers(SSTask* task);

// ---- Editors

// Set one SSParameter: an integer or an array of them, or an array of floats or doubles, be it read or written.
// Statuses: SS_ERR_PARAM_ID for a parameter of the other kind or of none. For a null pointer, the parameter's error;
// but SS_ERR_STORAGE_POINTER for a storage, SS_ERR_GROUP_INDEX_VALUE for GROUP_INDICES and GROUP_SELECTION, and
// SS_ERR_STREAM_PARAM_COUNT_VALUE for STREAM_PARAM_COUNT.
std::int32_t __kiviSSEditTask(SSTask* task, std::int64_t parameter, SSIntegers integers);
std::int32_t __kivsSSEditTask(SSTask* task, std::int64_t parameter, const float* array);
std::int32_t __kivdSSEditTask(SSTask* task, std::int64_t parameter, const double* array);

// Set the parameters that their arguments are named after. A null pointer leaves its parameter as it is.
std::int32_t __kivsSSEditMoments(SSTask* task, float* mean, float* raw_moment_2, float* raw_moment_3,
                                 float* raw_moment_4, float* central_moment_2, float* central_moment_3,
                                 float* central_moment_4);
std::int32_t __kivdSSEditMoments(SSTask* task, double* mean, double* raw_moment_2, double* raw_moment_3,
                                 double* raw_moment_4, double* central_moment_2, double* central_moment_3,
                                 double* central_moment_4);
std::int32_t __kivsSSEditSums(SSTask* task, float* sum, float* raw_sum_2, float* raw_sum_3, float* raw_sum_4,
                              float* central_sum_2, float* central_sum_3, float* central_sum_4);
std::int32_t __kivdSSEditSums(SSTask* task, double* sum, double* raw_sum_2, double* raw_sum_3, double* raw_sum_4,
                              double* central_sum_2, double* central_sum_3, double* central_sum_4);
std::int32_t __kivsSSEditCovCor(SSTask* task, float* mean, float* covariance, SSIntegers covariance_storage,
                                float* correlation, SSIntegers correlation_storage);
std::int32_t __kivdSSEditCovCor(SSTask* task, double* mean, double* covariance, SSIntegers covariance_storage,
                                double* correlation, SSIntegers correlation_storage);
std::int32_t __kivsSSEditCP(SSTask* task, float* mean, float* sum, float* cross_product,
                            SSIntegers cross_product_storage);
std::int32_t __kivdSSEditCP(SSTask* task, double* mean, double* sum, double* cross_product,
                            SSIntegers cross_product_storage);
std::int32_t __kivsSSEditPartialCovCor(SSTask* task, SSIntegers partial_indices, const float* covariance,
                                       SSIntegers covariance_storage, const float* correlation,
                                       SSIntegers correlation_storage, float* partial_covariance,
                                       SSIntegers partial_covariance_storage, float* partial_correlation,
                                       SSIntegers partial_correlation_storage);
std::int32_t __kivdSSEditPartialCovCor(SSTask* task, SSIntegers partial_indices, const double* covariance,
                                       SSIntegers covariance_storage, const double* correlation,
                                       SSIntegers correlation_storage, double* partial_covariance,
                                       SSIntegers partial_covariance_storage, double* partial_correlation,
                                       SSIntegers partial_correlation_storage);
std::int32_t __kivsSSEditQuantiles(SSTask* task, SSIntegers quantile_order_count, const float* quantile_orders,
                                   float* quantiles, float* order_statistics, SSIntegers order_statistics_storage);
std::int32_t __kivdSSEditQuantiles(SSTask* task, SSIntegers quantile_order_count, const double* quantile_orders,
                                   double* quantiles, double* order_statistics, SSIntegers order_statistics_storage);
std::int32_t __kivsSSEditStreamQuantiles(SSTask* task, SSIntegers stream_order_count, const float* stream_orders,
                                         float* stream_quantiles, SSIntegers stream_param_count,
                                         const float* stream_params);
std::int32_t __kivdSSEditStreamQuantiles(SSTask* task, SSIntegers stream_order_count, const double* stream_orders,
                                         double* stream_quantiles, SSIntegers stream_param_count,
                                         const double* stream_params);
std::int32_t __kivsSSEditPooledCovariance(SSTask* task, SSIntegers group_indices, float* pooled_mean,
                                          float* pooled_covariance, SSIntegers group_selection, float* group_means,
                                          float* group_covariances);
std::int32_t __kivdSSEditPooledCovariance(SSTask* task, SSIntegers group_indices, double* pooled_mean,
                                          double* pooled_covariance, SSIntegers group_selection, double* group_means,
                                          double* group_covariances);
std::int32_t __kivsSSEditRCov(SSTask* task, SSIntegers robust_storage, SSIntegers robust_param_count,
                              const float* robust_params, float* robust_mean, float* robust_covariance);
std::int32_t __kivdSSEditRCov(SSTask* task, SSIntegers robust_storage, SSIntegers robust_param_count,
                              const double* robust_params, double* robust_mean, double* robust_covariance);
std::int32_t __kivsSSEditOutDetect(SSTask* task, SSIntegers outlier_param_count, const float* outlier_params,
                                   float* outlier_weights);
std::int32_t __kivdSSEditOutDetect(SSTask* task, SSIntegers outlier_param_count, const double* outlier_params,
                                   double* outlier_weights);
std::int32_t __kivsSSEditMissingVals(SSTask* task, SSIntegers imputation_param_count, const float* imputation_params,
                                     SSIntegers initial_estimates_count, const float* initial_estimates,
                                     SSIntegers prior_count, const float* prior, SSIntegers simulated_values_count,
                                     float* simulated_values, SSIntegers estimates_count, float* estimates);
std::int32_t __kivdSSEditMissingVals(SSTask* task, SSIntegers imputation_param_count, const double* imputation_params,
                                     SSIntegers initial_estimates_count, const double* initial_estimates,
                                     SSIntegers prior_count, const double* prior, SSIntegers simulated_values_count,
                                     double* simulated_values, SSIntegers estimates_count, double* estimates);
std::int32_t __kivsSSEditMtxParametrz(SSTask* task, const float* correlation, SSIntegers correlation_storage,
                                      float* parametrized_correlation, SSIntegers parametrized_correlation_storage);
std::int32_t __kivdSSEditMtxParametrz(SSTask* task, const double* correlation, SSIntegers correlation_storage,
                                      double* parametrized_correlation, SSIntegers parametrized_correlation_storage);

// ---- Basic statistics

// Moments, sums and matrices of the data, with WEIGHTS and VARIABLE_SELECTION. Each estimate goes to the parameter of
// its name. With W the sum of the weights w, W2 that of their squares, and D = W - W2 / W (without weights, n - 1):
//   SUM, RAW_SUM_k        the sum of w x^k; MEAN and RAW_MOMENT_k are that over W
//   CENTRAL_SUM_k         the sum of w (x - mean)^k; CENTRAL_MOMENT_k, m_k, is that over D for k = 2, else over W
//   CROSS_PRODUCT         the sum of w (x - mean) (y - mean) for each two variables; COVARIANCE is that over D
//   CORRELATION           has the variances on its diagonal, not 1
//   SKEWNESS, KURTOSIS    m_3 / m_2^1.5 and m_4 / m_2^2 - 3
//   VARIATION             sqrt(m_2) / mean
//
// The method is one of these, where r is |mean| / deviation:
//   SS_METHOD_ONE_PASS    loses at most as many digits as r has: the one to take unless time matters
//   SS_METHOD_FAST        finds central moments from raw ones. A variance loses twice the digits of r, a skewness three
//                         times, a kurtosis four times, and long series of doubles up to the digits of n, too; the
//                         result may be negative. Floats can miss a variance by a tenth from r = 100 on, and a kurtosis
//                         from 7; a million doubles a kurtosis from 200. Means and matrices lose hardly more than by
//                         SS_METHOD_ONE_PASS, those of floats up to r = 50,000
//   SS_METHOD_TWO_PASS    takes the means from MEAN, where the caller or an earlier call has put them. SUM is W MEAN
//   SS_METHOD_SUMS        reads no observations: it finds moments from the sums of their names, covariance and
//                         correlation from CROSS_PRODUCT, and W and W2 in ACCUMULATED_WEIGHTS; if the task has neither
//                         these nor WEIGHTS, W is n. Variations take MEAN as it stands: ask for it too if SUM is newer
//
// An estimate also needs, and writes, the arrays that it is built on. From observations: all that is central, and by
// the two-pass method everything, needs MEAN; a central moment (by the fast method also a central sum) needs the raw
// moments up to its order. Skewness, kurtosis and variation need MEAN and the central moments of their formulas. A
// matrix needs its storage code. Each result needs an array of its own, also an unwanted one that others are built on.
//
// Data that need care:
//   counts as weights  weights are importances: find the central sums and CROSS_PRODUCT, then set ACCUMULATED_WEIGHTS
//                      to {W, W}, and find the rest by SS_METHOD_SUMS. For a median, repeat the values
//   negative weights   results are lost where they cancel on the way, as 1, -1 and 3 do
//   only weights of 0  means and covariances are 0, and variances NaN
//   whole numbers      round SUM: {0, 0, 7} have 6.999999999999999. Above a million, floats can miss by 1
//   floats, r > 1e5    such as months written 202611: subtract a constant first, or take doubles
//   floats, any r      scale deviations to 1e-9 .. 1e8 for a kurtosis, 1e-12 .. 1e11 for a skewness, 1e-21 .. 1e17 for
//                      a variation. For a kurtosis, the sum of w (x - mean)^4 must fit, too: 5e9 cents are too many
//
// Data in portions: with ACCUMULATED_WEIGHTS, each call adds its observations to the results of the calls before it; if
// these weights are {0, 0}, it begins anew. Here OBSERVATION_COUNT points to n, and read() puts the next values where
// OBSERVATIONS points and returns their number:
//
//   double weights[] = {0, 0}, mean, square, variance;
//   __kivdSSEditTask(task, SS_PARAM_ACCUMULATED_WEIGHTS, weights);
//   __kivdSSEditMoments(task, &mean, &square, nullptr, nullptr, &variance, nullptr, nullptr);
//   while ((n = read()) > 0) _kivdSSBasic(task, SS_EST_CENTRAL_MOMENT_2, SS_METHOD_ONE_PASS, nullptr);
//
// After each call, `mean` and `variance` are those of all values so far. Four rules:
//  - Ask for the same estimates of the same variables by the same method with each portion.
//  - Take doubles for many calls, for each rounds the results to their type: floats around 30,000 can miss a tenth of
//    their variance after 100. By SS_METHOD_FAST, take doubles from r = 20 on.
//  - If the past is to count less, by a factor f, multiply ACCUMULATED_WEIGHTS by f and f^2 between the calls, and the
//    task's sums and cross-products by f. The series then needs what one in a new task does, as told below.
//  - By SS_METHOD_TWO_PASS, give the mean of all portions in each call. If you ask for matrices, but for no central
//    moments or sums, the mean so far, with this portion, will do. But if you then change ACCUMULATED_WEIGHTS between
//    calls, you get SS_ERR_ACCUMULATED_WEIGHTS: ask for the variance, too, and give the same mean in each call.
//
// One task may serve several series. Give each its own arrays for the results and ACCUMULATED_WEIGHTS; they may move
// between calls. The task remembers what the arrays don't hold, but only of the series that it served last. So series
// that take turns, or that go on from saved arrays in a new task, need more:
//  - By SS_METHOD_ONE_PASS, a kurtosis needs an array for CENTRAL_SUM_3 or CENTRAL_MOMENT_3, too; other central results
//    of order 3 or 4 need one for each lower order. Give it from the first portion on, or else begin again: an array
//    that comes later holds nothing. You needn't ask for its result.
//  - By SS_METHOD_TWO_PASS, series that take turns need a task each if they want matrices, but no central moments or
//    sums. For other results, and to go on in a new task, give the mean of all portions in each call, and at least two
//    observations in the first.
//
// A call that can't go on changes nothing, and returns
//   the error of a result's name  if an earlier portion wasn't asked for it, or if the call needs it to go on
//   SS_ERR_ACCUMULATED_WEIGHTS    if W is negative or no number, or W2 has left the range; or if a task that has served
//                                 two-pass matrices, but no central moments or sums, is given other matrices than it
//                                 left, such as another series' or an earlier copy. That tells most such mistakes, not
//                                 all: two series of one observation each, or steady ones, can pass for one another
SSComputeEntry _kivsSSBasic, _kivdSSBasic;

// SS_EST_MINIMUM and SS_EST_MAXIMUM of the data, with VARIABLE_SELECTION, by SS_METHOD_FAST or SS_METHOD_ONE_PASS. It
// goes on from what MINIMUM and MAXIMUM hold: fill them first, with infinities or with an observation that isn't a NaN.
// NaNs among the observations are passed over. With p < 1 or n < 1 it does nothing, and succeeds.
SSComputeEntry _kivsSSMinmax, _kivdSSMinmax;

// ---- Order statistics

// Of the data, with VARIABLE_SELECTION, by SS_METHOD_FAST. The results of the selected variables come first.
//   SS_EST_QUANTILES         for each variable, QUANTILES gets a value for each of the QUANTILE_ORDER_COUNT
//                            QUANTILE_ORDERS q: that at position q (n - 1) of the sorted values, interpolated linearly;
//                            NaNs for a variable that holds a NaN
//   SS_EST_ORDER_STATISTICS  ORDER_STATISTICS gets the sorted values, in the layout of ORDER_STATISTICS_STORAGE for all
//                            p variables: it needs room for p n values. NaNs stand before or behind the others, by
//                            their sign
// Statuses: SS_ERR_QUANTILE_ORDER_COUNT also for an order outside [0, 1].
SSComputeEntry _kivsSSQuantiles, _kivdSSQuantiles;

// Sorts each variable of the data, with VARIABLE_SELECTION, by SS_METHOD_RADIX. The selected ones go to
// SORTED_OBSERVATIONS as the first of p variables, in the layout of SORTED_STORAGE: it needs room for p n values. That
// array may be OBSERVATIONS itself.
// Statuses, in place: SS_ERR_STORAGE_POINTER if the layouts differ, SS_ERR_SORT_IN_PLACE_SELECTION with a selection.
SSComputeEntry _kivsSSSort, _kivdSSSort;

// For each variable of the data, QUANTILES gets the value at which WEIGHTS, which it needs, reach the share
// QUANTILE_ORDERS[0] of their sum, mostly interpolated from the value before. With 0.5 this is the weighted median:
// 13.3 for 10 and 20 with weights of 1 and 3, and the plain median if all weights are equal. An observation of weight 0
// doesn't count; a NaN that has weight makes the result one. Reads neither `estimates` nor `method`.
SSComputeEntry _kivsSSWMedian, _kivdSSWMedian;

// Approximate quantiles of data that come in portions, by Zhang and Wang's method, with the first call's
// VARIABLE_SELECTION. SS_METHOD_STREAM_ADD adds a portion, where n may be 0, to a summary that the task keeps.
// SS_METHOD_STREAM_COMPUTE then also writes to STREAM_QUANTILES, for one selected variable after the other, a value for
// each of the STREAM_ORDER_COUNT STREAM_ORDERS. STREAM_PARAM_COUNT is 1, and STREAM_PARAMS[0] is epsilon in (0, 1]: the
// error allowed in a rank, as a share of all observations. Both methods need all of these parameters. In a short
// stream, of up to some 15 / epsilon observations, it may be 3.8 epsilon, or 2 ranks if that is more. A variable that
// ever held a NaN has NaNs for its quantiles.
// Statuses: SS_ERR_STREAM_PARAM_COUNT_VALUE, SS_ERR_STREAM_EPSILON, SS_ERR_STREAM_ORDER_COUNT also for an order outside
// [0, 1]; SS_ERR_DIMENSION or SS_ERR_STREAM_EPSILON for a change since the first call; SS_ERR_VARIABLE_SELECTION if a
// variable is selected that wasn't then.
SSComputeEntry _kivsSSStreamQuantiles, _kivdSSStreamQuantiles;

// ---- Covariances

// Of the data in groups, with WEIGHTS and VARIABLE_SELECTION, by SS_METHOD_ONE_PASS. GROUP_INDICES holds each
// observation's group, from 0 on; a number may stay unused. With n = 0 the pooled results are NaNs.
//   SS_EST_POOLED_MEAN        POOLED_MEAN
//   SS_EST_POOLED_COVARIANCE  that and POOLED_COVARIANCE, the covariance within the groups, by POOLED_STORAGE
//   SS_EST_GROUP_MEANS        GROUP_MEANS: p values for each group whose integer in GROUP_SELECTION is 1, not 0
//   SS_EST_GROUP_COVARIANCE   those and GROUP_COVARIANCES: a matrix for each of them, by GROUP_STORAGE
// A packed matrix holds the selected variables alone, but the next group's lies p (p + 1) / 2 values behind it. The
// results of a group without weight are NaNs; those of groups beyond the greatest number that occurs stay as they are.
// Statuses: SS_ERR_GROUP_INDICES also without GROUP_SELECTION; SS_ERR_GROUP_INDEX_VALUE.
SSComputeEntry _kivsSSPooledCovariance, _kivdSSPooledCovariance;

// SS_EST_PARTIAL_COVARIANCE and SS_EST_PARTIAL_CORRELATION, by SS_METHOD_FAST: of the variables whose integer in
// PARTIAL_INDICES is 1, with those held fixed whose integer is -1. Reads DIMENSION and COVARIANCE, or else CORRELATION.
// The results are matrices of the chosen variables alone. Both correlations have the variances on their diagonal. Each
// matrix needs its storage code. If the fixed variables determine another, as amounts do their total, its variance is a
// rounding error, and its correlations mean nothing.
// Statuses: SS_ERR_PARTIAL_DIMENSION, also for p < 1; SS_ERR_PARTIAL_POTRF, also where variables held fixed determine
// each other, unless rounding hides it; SS_ERR_PARTIAL_POTRI.
SSComputeEntry _kivsSSPartialCovariance, _kivdSSPartialCovariance;

// Makes CORRELATION positive definite, by SS_METHOD_CORRELATION_SPECTRAL: it raises the eigenvalues that are too small.
// Reads DIMENSION. The result has a diagonal of 1 and goes to PARAMETRIZED_CORRELATION, which may be the same array:
// then a matrix that needs no repair keeps its own diagonal, unless its storage changes. Each matrix needs its storage
// code.
// Statuses: SS_WARN_CORRELATION_UNCHANGED, SS_ERR_CORRELATION_REPAIR, SS_ERR_EIGEN_PARAMETRIZATION.
SSComputeEntry _kivsSSCorParametrization, _kivdSSCorParametrization;

// ---- Robust methods

// Of the data, with VARIABLE_SELECTION, and without a scale factor:
//   SS_EST_MEDIAN_ABS_DEVIATION  the median of |x - median|, by SS_METHOD_FAST; a NaN if the variable holds one
//   SS_EST_MEAN_ABS_DEVIATION    the mean of |x - mean|, with WEIGHTS, by SS_METHOD_FAST; or by SS_METHOD_TWO_PASS,
//                                about MEAN
SSComputeEntry _kivsSSMAD, _kivdSSMAD;

// Finds outliers among the data, with WEIGHTS, by SS_METHOD_BACON. OUTLIER_WEIGHTS gets 0 for each outlier, and its
// weight for each other observation. It may be WEIGHTS itself, which stays as it is if the call fails. If
// OUTLIER_PARAM_COUNT is 3, OUTLIER_PARAMS are:
//   the start, one of SS_BACON_INIT_* (by default, and if the data hold an infinity or a NaN, the medians). From the
//     mean, the units of the variables make no difference; distances from the medians are measured in the units of the
//     data, so scale the variables first;
//   alpha, the share of normal observations that one round takes for outliers (0.05). Later rounds take more, up to a
//     fifth of 10,000 clean ones and half of 100. With 0.05 / n the search finds what the published method finds;
//   the relative change in the number of the others below which the search ends (0.005).
// Infinities and NaNs are outliers. Data that need care:
//   few observations  5 p must remain beside the outliers: of {10, 11, 12, 13, 1e9}, none is found
//   NaNs              give their observations the weight 0: else other outliers can stay, or the call is refused
//   mostly one value  as amounts are 0: all others can count as outliers. Leave the variable out
//   rounding errors   as in differences between meter readings: equal numbers count as different. Round them again
//   alike floats      where eight or more variables agree to a thousandth of their deviation, take doubles
// Statuses: SS_ERR_OBSERVATION_COUNT for n < 5 p; SS_ERR_STORAGE also without the code; SS_ERR_TOO_FEW_INLIERS;
// SS_ERR_COVARIANCE_RANK, SS_ERR_EIGEN_RANK, SS_ERR_INVCOV_POTRF, SS_ERR_INVCOV_POTRI.
SSComputeEntry _kivsSSOutliersDetection, _kivdSSOutliersDetection;

// ROBUST_MEAN and ROBUST_COVARIANCE of the data, by SS_METHOD_TBS. The matrix needs ROBUST_STORAGE. If
// ROBUST_PARAM_COUNT is 4, ROBUST_PARAMS are:
//   the breakdown point, which shapes the weights (by default, and at most, (n - p) / 2 n). Whatever it is, 40 % of
//     scattered outliers hardly move the mean, but a cluster can: 20 % five deviations away, or 40 % thirty away;
//   the probability that a normal observation gets no weight (0.001);
//   the change of the weights at which the iteration ends (0.001), and the most iterations (100).
// It reads neither WEIGHTS nor VARIABLE_SELECTION. So copy the data without
//   NaNs              10 % make a single variance 1.3 times as large, and 40 % 4 times, as other outliers do
//   constants         and what others determine. One makes the variance of a single other variable a third too small
//   mostly one value  as rain is 0, 40 % of the time: three can make all other variances 3 to 20 times too large
// Statuses: SS_ERR_OBSERVATION_COUNT for n <= 2 p; SS_ERR_TOO_FEW_INLIERS; SS_ERR_EIGEN_OGK, SS_ERR_COVARIANCE_RANK,
// SS_ERR_EIGEN_RANK, SS_ERR_INVCOV_POTRF, SS_ERR_INVCOV_POTRI.
SSComputeEntry _kivsSSRobustCovariance, _kivdSSRobustCovariance;

// Mahalanobis distances, as the task's field `mahalanobis` asks: of the data's observations x from `first_observation`
// to before `end_observation`, `distances` gets from its start the root of (x - centre)' S (x - centre). S is
// `inverse_covariance`, a full matrix of which the upper triangle is read. Reads neither `estimates` nor `method`.
// Statuses: SS_ERR_OBSERVATION_COUNT for the range, SS_ERR_MEAN for the centre, SS_ERR_COVARIANCE for S,
// SS_ERR_OUTLIER_WEIGHTS for the distances.
SSComputeEntry _kivsSSMahDistance, _kivdSSMahDistance;

// Imputes the observations that are SS_MISSING_VALUE under a normal model, by SS_METHOD_MULTIPLE_IMPUTATION: the EM
// algorithm, then data augmentation. Every call draws the same random numbers. IMPUTATION_PARAM_COUNT is 5, and
// IMPUTATION_PARAMS are:
//   the most iterations of EM (0 for 50), the iterations D of each imputation (0 for 30), EM's accuracy (0 for 0.001),
//   the number m of imputations, and the number M of missing values, or the float nearest to it.
// EM stops when no mean or covariance changes by as much as its accuracy, nor by more than a hundredth of the
// deviations. Data that need care:
//   much is missing  allow 1,000 iterations, with an accuracy of 1e-4 of the least deviation. Leave out constants
//   floats           need deviations from 1e-17 to 1e16
// A record is a mean and the upper triangle of a covariance by rows, p (p + 3) / 2 values. One result at least is
// needed:
//   SIMULATED_VALUES   M values for each imputation, by observation, then by variable; SIMULATED_VALUES_COUNT is M m
//   ESTIMATES          a record for each of the m D iterations; ESTIMATES_COUNT is their length
// Optional is PRIOR: a mean, its weight, the degrees of freedom and the upper triangle of a scale matrix. PRIOR_COUNT
// is its length; if it is missing or too small, the prior is ignored. Also optional is INITIAL_ESTIMATES, the record
// that EM starts from, whatever its count says. Without it, EM starts from the mean and variance of what is observed of
// each variable (1 if it doesn't vary), and no correlation.
//
// Two things that a caller must know:
//  - Each iteration takes its posterior as the next one's prior, as if the data had been seen once more. So the means
//    and covariances drawn settle down, and the imputations scatter less than their uncertainty would have it.
//  - The float entry writes the last imputation into OBSERVATIONS, although they were passed as const. They must be
//    writable, and no value is missing afterwards. The double entry only reads them.
//
// Statuses: SS_ERR_STORAGE also without the code; SS_ERR_IMPUTATION_PARAM_COUNT_VALUE, SS_ERR_NO_IMPUTATION_OUTPUT,
// SS_ERR_MISSING_COUNT, SS_ERR_IMPUTATION_COUNT, SS_ERR_SIMULATED_VALUES_LENGTH, SS_ERR_ESTIMATES_LENGTH;
// SS_ERR_IMPUTATION_LAPACK to SS_ERR_POSTERIOR_INVERSE; the status of a random stream that couldn't be created.
SSComputeEntry _kivsSSMissingValues, _kivdSSMissingValues;
}
#pragma GCC visibility pop
