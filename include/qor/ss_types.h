// The summary-statistics task, its parameters and its codes.
#pragma once
#include "qor/threading.h"

// Status of every routine: 0, a warning, or one of the errors.
enum SSStatus : i32 {
  SS_OK = 0,
  SS_WARN_CORRELATION_UNCHANGED = 4029,
  SS_ERR_PARAM_ID = -3,
  SS_ERR_NO_MEMORY = -4000,
  SS_ERR_DIMENSION = -4001,
  SS_ERR_OBSERVATION_COUNT = -4002,
  SS_ERR_STORAGE = -4003,
  SS_ERR_VARIABLE_SELECTION = -4004,
  SS_ERR_WEIGHTS = -4005,
  SS_ERR_MEAN = -4006,
  SS_ERR_RAW_MOMENT_2 = -4007,
  SS_ERR_RAW_MOMENT_3 = -4008,
  SS_ERR_RAW_MOMENT_4 = -4009,
  SS_ERR_CENTRAL_MOMENT_2 = -4010,
  SS_ERR_CENTRAL_MOMENT_3 = -4011,
  SS_ERR_CENTRAL_MOMENT_4 = -4012,
  SS_ERR_KURTOSIS = -4013,
  SS_ERR_SKEWNESS = -4014,
  SS_ERR_MINIMUM = -4015,
  SS_ERR_MAXIMUM = -4016,
  SS_ERR_VARIATION = -4017,
  SS_ERR_COVARIANCE = -4018,
  SS_ERR_CORRELATION = -4019,
  SS_ERR_ACCUMULATED_WEIGHTS = -4020,
  SS_ERR_QUANTILE_ORDERS = -4021,
  SS_ERR_QUANTILE_ORDER_COUNT = -4022,
  SS_ERR_QUANTILES = -4023,
  SS_ERR_ORDER_STATISTICS = -4024,
  SS_ERR_TOO_FEW_INLIERS = -4026,
  SS_ERR_ROBUST_COVARIANCE = -4027,
  SS_ERR_ROBUST_MEAN = -4028,
  SS_ERR_METHOD = -4029,
  SS_ERR_GROUP_INDICES = -4030,
  SS_ERR_NULL_TASK = -4031,
  SS_ERR_OBSERVATIONS = -4032,
  SS_ERR_COVARIANCE_RANK = -4033,
  SS_ERR_POOLED_COVARIANCE = -4034,
  SS_ERR_POOLED_MEAN = -4035,
  SS_ERR_GROUP_COVARIANCES = -4036,
  SS_ERR_GROUP_MEANS = -4037,
  SS_ERR_GROUP_INDEX_VALUE = -4038,
  SS_ERR_OUTLIER_PARAMS = -4039,
  SS_ERR_OUTLIER_PARAM_COUNT = -4040,
  SS_ERR_OUTLIER_WEIGHTS = -4041,
  SS_ERR_ROBUST_PARAMS = -4042,
  SS_ERR_ROBUST_PARAM_COUNT = -4043,
  SS_ERR_STORAGE_POINTER = -4044,
  SS_ERR_PARTIAL_INDICES = -4045,
  SS_ERR_PARTIAL_COVARIANCE = -4046,
  SS_ERR_PARTIAL_CORRELATION = -4047,
  SS_ERR_IMPUTATION_PARAMS = -4048,
  SS_ERR_IMPUTATION_PARAM_COUNT = -4049,
  SS_ERR_IMPUTATION_PARAM_COUNT_VALUE = -4050,
  SS_ERR_IMPUTATION_COUNT = -4051,
  SS_ERR_INITIAL_ESTIMATES_COUNT = -4052,
  SS_ERR_INITIAL_ESTIMATES = -4053,
  SS_ERR_SIMULATED_VALUES = -4054,
  SS_ERR_SIMULATED_VALUES_COUNT = -4055,
  SS_ERR_ESTIMATES_COUNT = -4056,
  SS_ERR_ESTIMATES = -4057,
  SS_ERR_SIMULATED_VALUES_LENGTH = -4058,
  SS_ERR_ESTIMATES_LENGTH = -4059,
  SS_ERR_NO_IMPUTATION_OUTPUT = -4060,
  SS_ERR_PRIOR_COUNT = -4061,
  SS_ERR_PRIOR = -4062,
  SS_ERR_MISSING_COUNT = -4063,
  SS_ERR_STREAM_PARAM_COUNT = -4064,
  SS_ERR_STREAM_PARAMS = -4065,
  SS_ERR_STREAM_PARAM_COUNT_VALUE = -4066,
  SS_ERR_STREAM_EPSILON = -4067,
  SS_ERR_STREAM_ORDERS = -4068,
  SS_ERR_STREAM_ORDER_COUNT = -4069,
  SS_ERR_STREAM_QUANTILES = -4070,
  SS_ERR_PARAMETRIZED_CORRELATION = -4071,
  SS_ERR_CORRELATION_REPAIR = -4072,
  SS_ERR_PARTIAL_DIMENSION = -4073,
  SS_ERR_SUM = -4074,
  SS_ERR_RAW_SUM_2 = -4075,
  SS_ERR_RAW_SUM_3 = -4076,
  SS_ERR_RAW_SUM_4 = -4077,
  SS_ERR_CENTRAL_SUM_2 = -4078,
  SS_ERR_CENTRAL_SUM_3 = -4079,
  SS_ERR_CENTRAL_SUM_4 = -4080,
  SS_ERR_CROSS_PRODUCT = -4081,
  SS_ERR_MEDIAN_ABS_DEVIATION = -4082,
  SS_ERR_MEAN_ABS_DEVIATION = -4083,
  SS_ERR_SORTED_OBSERVATIONS = -4084,
  SS_ERR_SORT_IN_PLACE_SELECTION = -4085,
  SS_ERR_EIGEN_OGK = -5000,
  SS_ERR_PARTIAL_POTRF = -5010,
  SS_ERR_PARTIAL_POTRI = -5011,
  SS_ERR_IMPUTATION_LAPACK = -5021,  // to -5025, by the step that failed
  SS_ERR_EIGEN_PARAMETRIZATION = -5030,
  SS_ERR_EIGEN_RANK = -5040,
  SS_ERR_INVCOV_POTRF = -5041,
  SS_ERR_INVCOV_POTRI = -5042,
};

// What a compute entry shall find.
enum SSEstimate : u64 {
  SS_EST_MEAN = 1 << 0,
  SS_EST_RAW_MOMENT_2 = 1 << 1,
  SS_EST_RAW_MOMENT_3 = 1 << 2,
  SS_EST_RAW_MOMENT_4 = 1 << 3,
  SS_EST_CENTRAL_MOMENT_2 = 1 << 4,
  SS_EST_CENTRAL_MOMENT_3 = 1 << 5,
  SS_EST_CENTRAL_MOMENT_4 = 1 << 6,
  SS_EST_KURTOSIS = 1 << 7,
  SS_EST_SKEWNESS = 1 << 8,
  SS_EST_VARIATION = 1 << 9,
  SS_EST_MINIMUM = 1 << 10,
  SS_EST_MAXIMUM = 1 << 11,
  SS_EST_COVARIANCE = 1 << 12,
  SS_EST_CORRELATION = 1 << 13,
  SS_EST_POOLED_COVARIANCE = 1 << 14,
  SS_EST_GROUP_COVARIANCE = 1 << 15,
  SS_EST_QUANTILES = 1 << 16,
  SS_EST_ORDER_STATISTICS = 1 << 17,
  SS_EST_PARTIAL_COVARIANCE = 1 << 20,
  SS_EST_PARTIAL_CORRELATION = 1 << 21,
  SS_EST_SUM = 1 << 25,
  SS_EST_RAW_SUM_2 = 1 << 26,
  SS_EST_RAW_SUM_3 = 1 << 27,
  SS_EST_RAW_SUM_4 = 1 << 28,
  SS_EST_CENTRAL_SUM_2 = 1 << 29,
  SS_EST_CENTRAL_SUM_3 = 1 << 30,
  SS_EST_CENTRAL_SUM_4 = u64(1) << 31,
  SS_EST_CROSS_PRODUCT = u64(1) << 32,
  SS_EST_MEDIAN_ABS_DEVIATION = u64(1) << 33,
  SS_EST_MEAN_ABS_DEVIATION = u64(1) << 34,
  SS_EST_POOLED_MEAN = u64(1) << 35,
  SS_EST_GROUP_MEANS = u64(1) << 36,
};

// How. An entry ignores the bits of other entries' methods.
enum SSMethod : u64 {
  SS_METHOD_FAST = 0x1,  // for most entries simply their one method
  SS_METHOD_ONE_PASS = 0x2,
  SS_METHOD_CORRELATION_SPECTRAL = 0x4,
  SS_METHOD_TBS = 0x8,
  SS_METHOD_MULTIPLE_IMPUTATION = 0x10,
  SS_METHOD_BACON = 0x20,
  SS_METHOD_STREAM_COMPUTE = 0x40,
  SS_METHOD_STREAM_ADD = 0x80,
  SS_METHOD_TWO_PASS = 0x100,  // about means that the task holds already
  SS_METHOD_SUMS = 0x600,      // either bit: from sums that the task holds already
  SS_METHOD_RADIX = 0x100000,
};

// How observations lie: variable after variable, or observation after observation.
inline constexpr i64 SS_STORAGE_ROWS = 0x10000, SS_STORAGE_COLUMNS = 0x20000;

// How a symmetric matrix lies, by the two low bits: whole, or row by row of its lower or upper triangle.
inline constexpr i64 SS_MATRIX_FULL = 0, SS_MATRIX_PACKED_L = 1, SS_MATRIX_PACKED_U = 2;

// An array of floats or doubles, as the task's precision says: it converts to the pointer that its reader works with.
class SSArray {
  void* data_ = nullptr;

 public:
  SSArray() = default;
  SSArray(const void* data) : data_(const_cast<void*>(data)) {}
  explicit operator bool() const { return data_; }
  template <class T> operator T*() const { return static_cast<T*>(data_); }
};

// The fields of a task after its head, in order. A parameter is an INTEGER (or an array of them) or an ARRAY; with it
// stand its name and number for the editors, and what they return for a null pointer. OWN fields belong to the task.
// clang-format off
#define SS_FIELDS(INTEGER, ARRAY, OWN)                                                                          \
  INTEGER(dimension, DIMENSION, 1, SS_ERR_DIMENSION)                                                            \
  INTEGER(observation_count, OBSERVATION_COUNT, 2, SS_ERR_OBSERVATION_COUNT)                                    \
  INTEGER(variable_selection, VARIABLE_SELECTION, 5, SS_ERR_VARIABLE_SELECTION)                                 \
  ARRAY(observations, OBSERVATIONS, 3, SS_ERR_OBSERVATIONS)                                                     \
  ARRAY(weights, WEIGHTS, 6, SS_ERR_WEIGHTS)                                                                    \
  ARRAY(accumulated_weights, ACCUMULATED_WEIGHTS, 23, SS_ERR_ACCUMULATED_WEIGHTS)                               \
  INTEGER(observation_storage, OBSERVATION_STORAGE, 4, SS_ERR_STORAGE_POINTER)                                  \
  ARRAY(parametrized_correlation, PARAMETRIZED_CORRELATION, 60, SS_ERR_PARAMETRIZED_CORRELATION)                \
  INTEGER(parametrized_correlation_storage, PARAMETRIZED_CORRELATION_STORAGE, 61, SS_ERR_STORAGE_POINTER)       \
  ARRAY(mean, MEAN, 7, SS_ERR_MEAN)                                                                             \
  ARRAY(raw_moment_2, RAW_MOMENT_2, 8, SS_ERR_RAW_MOMENT_2)                                                     \
  ARRAY(raw_moment_3, RAW_MOMENT_3, 9, SS_ERR_RAW_MOMENT_3)                                                     \
  ARRAY(raw_moment_4, RAW_MOMENT_4, 10, SS_ERR_RAW_MOMENT_4)                                                    \
  ARRAY(central_moment_2, CENTRAL_MOMENT_2, 11, SS_ERR_CENTRAL_MOMENT_2)                                        \
  ARRAY(central_moment_3, CENTRAL_MOMENT_3, 12, SS_ERR_CENTRAL_MOMENT_3)                                        \
  ARRAY(central_moment_4, CENTRAL_MOMENT_4, 13, SS_ERR_CENTRAL_MOMENT_4)                                        \
  ARRAY(sum, SUM, 67, SS_ERR_SUM)                                                                               \
  ARRAY(raw_sum_2, RAW_SUM_2, 68, SS_ERR_RAW_SUM_2)                                                             \
  ARRAY(raw_sum_3, RAW_SUM_3, 69, SS_ERR_RAW_SUM_3)                                                             \
  ARRAY(raw_sum_4, RAW_SUM_4, 70, SS_ERR_RAW_SUM_4)                                                             \
  ARRAY(central_sum_2, CENTRAL_SUM_2, 71, SS_ERR_CENTRAL_SUM_2)                                                 \
  ARRAY(central_sum_3, CENTRAL_SUM_3, 72, SS_ERR_CENTRAL_SUM_3)                                                 \
  ARRAY(central_sum_4, CENTRAL_SUM_4, 73, SS_ERR_CENTRAL_SUM_4)                                                 \
  ARRAY(kurtosis, KURTOSIS, 14, SS_ERR_KURTOSIS)                                                                \
  ARRAY(skewness, SKEWNESS, 15, SS_ERR_SKEWNESS)                                                                \
  ARRAY(variation, VARIATION, 18, SS_ERR_VARIATION)                                                             \
  ARRAY(minimum, MINIMUM, 16, SS_ERR_MINIMUM)                                                                   \
  ARRAY(maximum, MAXIMUM, 17, SS_ERR_MAXIMUM)                                                                   \
  INTEGER(covariance_storage, COVARIANCE_STORAGE, 20, SS_ERR_STORAGE_POINTER)                                   \
  ARRAY(covariance, COVARIANCE, 19, SS_ERR_COVARIANCE)                                                          \
  INTEGER(correlation_storage, CORRELATION_STORAGE, 22, SS_ERR_STORAGE_POINTER)                                 \
  ARRAY(correlation, CORRELATION, 21, SS_ERR_CORRELATION)                                                       \
  INTEGER(cross_product_storage, CROSS_PRODUCT_STORAGE, 75, SS_ERR_STORAGE_POINTER)                             \
  ARRAY(cross_product, CROSS_PRODUCT, 74, SS_ERR_CROSS_PRODUCT)                                                 \
  INTEGER(group_indices, GROUP_INDICES, 28, SS_ERR_GROUP_INDEX_VALUE)                                           \
  INTEGER(group_selection, GROUP_SELECTION, 32, SS_ERR_GROUP_INDEX_VALUE)                                       \
  ARRAY(group_means, GROUP_MEANS, 33, SS_ERR_GROUP_MEANS)                                                       \
  ARRAY(group_covariances, GROUP_COVARIANCES, 35, SS_ERR_GROUP_COVARIANCES)                                     \
  INTEGER(group_storage, GROUP_STORAGE, 34, SS_ERR_STORAGE_POINTER)                                             \
  ARRAY(pooled_mean, POOLED_MEAN, 30, SS_ERR_POOLED_MEAN)                                                       \
  ARRAY(pooled_covariance, POOLED_COVARIANCE, 31, SS_ERR_POOLED_COVARIANCE)                                     \
  INTEGER(pooled_storage, POOLED_STORAGE, 29, SS_ERR_STORAGE_POINTER)                                           \
  INTEGER(quantile_order_count, QUANTILE_ORDER_COUNT, 24, SS_ERR_QUANTILE_ORDER_COUNT)                          \
  ARRAY(quantile_orders, QUANTILE_ORDERS, 25, SS_ERR_QUANTILE_ORDERS)                                           \
  ARRAY(quantiles, QUANTILES, 26, SS_ERR_QUANTILES)                                                             \
  ARRAY(order_statistics, ORDER_STATISTICS, 27, SS_ERR_ORDER_STATISTICS)                                        \
  INTEGER(order_statistics_storage, ORDER_STATISTICS_STORAGE, 44, SS_ERR_STORAGE_POINTER)                       \
  INTEGER(stream_order_count, STREAM_ORDER_COUNT, 64, SS_ERR_STREAM_ORDER_COUNT)                                \
  ARRAY(stream_orders, STREAM_ORDERS, 65, SS_ERR_STREAM_ORDERS)                                                 \
  ARRAY(stream_quantiles, STREAM_QUANTILES, 66, SS_ERR_STREAM_QUANTILES)                                        \
  OWN(SSStreamQuantilesState*, stream_state)                                                                    \
  INTEGER(stream_param_count, STREAM_PARAM_COUNT, 62, SS_ERR_STREAM_PARAM_COUNT_VALUE)                          \
  ARRAY(stream_params, STREAM_PARAMS, 63, SS_ERR_STREAM_PARAMS)                                                 \
  ARRAY(mean_abs_deviation, MEAN_ABS_DEVIATION, 77, SS_ERR_MEAN_ABS_DEVIATION)                                  \
  ARRAY(median_abs_deviation, MEDIAN_ABS_DEVIATION, 76, SS_ERR_MEDIAN_ABS_DEVIATION)                            \
  INTEGER(robust_param_count, ROBUST_PARAM_COUNT, 37, SS_ERR_ROBUST_PARAM_COUNT)                                \
  ARRAY(robust_params, ROBUST_PARAMS, 38, SS_ERR_ROBUST_PARAMS)                                                 \
  ARRAY(robust_mean, ROBUST_MEAN, 39, SS_ERR_ROBUST_MEAN)                                                       \
  ARRAY(robust_covariance, ROBUST_COVARIANCE, 40, SS_ERR_ROBUST_COVARIANCE)                                     \
  INTEGER(robust_storage, ROBUST_STORAGE, 36, SS_ERR_STORAGE_POINTER)                                           \
  INTEGER(outlier_param_count, OUTLIER_PARAM_COUNT, 41, SS_ERR_OUTLIER_PARAM_COUNT)                             \
  ARRAY(outlier_params, OUTLIER_PARAMS, 42, SS_ERR_OUTLIER_PARAMS)                                              \
  ARRAY(outlier_weights, OUTLIER_WEIGHTS, 43, SS_ERR_OUTLIER_WEIGHTS)                                           \
  INTEGER(partial_indices, PARTIAL_INDICES, 45, SS_ERR_PARTIAL_INDICES)                                         \
  ARRAY(partial_covariance, PARTIAL_COVARIANCE, 46, SS_ERR_PARTIAL_COVARIANCE)                                  \
  INTEGER(partial_covariance_storage, PARTIAL_COVARIANCE_STORAGE, 47, SS_ERR_STORAGE_POINTER)                   \
  ARRAY(partial_correlation, PARTIAL_CORRELATION, 48, SS_ERR_PARTIAL_CORRELATION)                               \
  INTEGER(partial_correlation_storage, PARTIAL_CORRELATION_STORAGE, 49, SS_ERR_STORAGE_POINTER)                 \
  INTEGER(imputation_param_count, IMPUTATION_PARAM_COUNT, 50, SS_ERR_IMPUTATION_PARAM_COUNT)                    \
  ARRAY(imputation_params, IMPUTATION_PARAMS, 51, SS_ERR_IMPUTATION_PARAMS)                                     \
  INTEGER(initial_estimates_count, INITIAL_ESTIMATES_COUNT, 52, SS_ERR_INITIAL_ESTIMATES_COUNT)                 \
  ARRAY(initial_estimates, INITIAL_ESTIMATES, 53, SS_ERR_INITIAL_ESTIMATES)                                     \
  INTEGER(prior_count, PRIOR_COUNT, 58, SS_ERR_PRIOR_COUNT)                                                     \
  ARRAY(prior, PRIOR, 59, SS_ERR_PRIOR)                                                                         \
  INTEGER(simulated_values_count, SIMULATED_VALUES_COUNT, 54, SS_ERR_SIMULATED_VALUES_COUNT)                    \
  ARRAY(simulated_values, SIMULATED_VALUES, 55, SS_ERR_SIMULATED_VALUES)                                        \
  INTEGER(estimates_count, ESTIMATES_COUNT, 56, SS_ERR_ESTIMATES_COUNT)                                         \
  ARRAY(estimates, ESTIMATES, 57, SS_ERR_ESTIMATES)                                                             \
  OWN(SSMahalanobisFields, mahalanobis)                                                                         \
  OWN(i32, cleanup_count)                                                                                       \
  OWN(SSCleanupRoutine*, cleanup_routine)                                                                       \
  ARRAY(sorted_observations, SORTED_OBSERVATIONS, 78, SS_ERR_SORTED_OBSERVATIONS)                               \
  INTEGER(sorted_storage, SORTED_STORAGE, 79, SS_ERR_STORAGE_POINTER)                                           \
  OWN(SSArray, saved_mean)
// clang-format on

#define SS_NO_FIELD(...)

// Numbers of the parameters, for the editors.
enum SSParameter : i64 {
#define SS_NUMBER(field, name, number, null_status) SS_PARAM_##name = number,
  SS_FIELDS(SS_NUMBER, SS_NUMBER, SS_NO_FIELD)
#undef SS_NUMBER
};

struct SSTask;
struct SSStreamQuantilesState;
using SSCleanupRoutine = void(SSTask*);

// The request of a Mahalanobis distance. Only the robust methods make one, on tasks of their own.
struct SSMahalanobisFields {
  const void *first_observation, *end_observation;  // integers
  SSArray centre, inverse_covariance, distances;
  void* unused;
  SSArray work;
  const void* work_length;  // an integer
};

// One problem of summary statistics: where its data, parameters and results lie. All of that is the caller's, but for
// the state that some methods keep between calls.
struct SSTask {
  i32 integer_width;  // integers are 64 bits wide, or 32 if this is 0
  unsigned char kind;
  i32 precision;  // of the arrays: 0 float, 1 double
#define SS_INTEGER(field, ...) const void* field;
#define SS_ARRAY(field, ...) SSArray field;
#define SS_OWN(type, field) type field;
  SS_FIELDS(SS_INTEGER, SS_ARRAY, SS_OWN)
#undef SS_INTEGER
#undef SS_ARRAY
#undef SS_OWN

  // An integer parameter, or element i of an array of them.
  i64 integer(const void* parameter, i64 i = 0) const {
    return integer_width ? static_cast<const i64*>(parameter)[i] : static_cast<const i32*>(parameter)[i];
  }

  // Is variable i to be processed? Of its entry only the low 32 bits count.
  bool selects(i64 i) const { return !variable_selection || i32(integer(variable_selection, i)) != 0; }
};
static_assert(sizeof(SSTask) == 744);
