// Summary statistics: the task, its parameters and its codes. The routines are in ss_entries.h.
#pragma once
#include <cstdint>
#include <limits>

// What a routine returns: 0, a warning above 0, or an error below. An error that is named after a parameter says that
// the task lacks it, or that its value is out of range.
enum SSStatus : std::int32_t {
  SS_OK = 0,
  SS_WARN_CORRELATION_UNCHANGED = 4029,  // a success: the matrix needed no repair
  SS_ERR_PARAM_ID = -3,                  // not a parameter of this editor
  SS_ERR_NO_MEMORY = -4000,
  SS_ERR_DIMENSION = -4001,
  SS_ERR_OBSERVATION_COUNT = -4002,
  SS_ERR_STORAGE = -4003,  // not a storage code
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
  SS_ERR_TOO_FEW_INLIERS = -4026,  // a robust method has too few observations left
  SS_ERR_ROBUST_COVARIANCE = -4027,
  SS_ERR_ROBUST_MEAN = -4028,
  SS_ERR_METHOD = -4029,  // not a method of this entry
  SS_ERR_GROUP_INDICES = -4030,
  SS_ERR_NULL_TASK = -4031,
  SS_ERR_OBSERVATIONS = -4032,
  SS_ERR_COVARIANCE_RANK = -4033,  // a covariance can't be inverted
  SS_ERR_POOLED_COVARIANCE = -4034,
  SS_ERR_POOLED_MEAN = -4035,
  SS_ERR_GROUP_COVARIANCES = -4036,
  SS_ERR_GROUP_MEANS = -4037,
  SS_ERR_GROUP_INDEX_VALUE = -4038,  // a negative group, or a selection other than 0 and 1
  SS_ERR_OUTLIER_PARAMS = -4039,
  SS_ERR_OUTLIER_PARAM_COUNT = -4040,
  SS_ERR_OUTLIER_WEIGHTS = -4041,
  SS_ERR_ROBUST_PARAMS = -4042,
  SS_ERR_ROBUST_PARAM_COUNT = -4043,
  SS_ERR_STORAGE_POINTER = -4044,  // a storage code is missing
  SS_ERR_PARTIAL_INDICES = -4045,
  SS_ERR_PARTIAL_COVARIANCE = -4046,
  SS_ERR_PARTIAL_CORRELATION = -4047,
  SS_ERR_IMPUTATION_PARAMS = -4048,
  SS_ERR_IMPUTATION_PARAM_COUNT = -4049,
  SS_ERR_IMPUTATION_PARAM_COUNT_VALUE = -4050,
  SS_ERR_IMPUTATION_COUNT = -4051,  // no imputation asked for, or no value missing
  SS_ERR_INITIAL_ESTIMATES_COUNT = -4052,
  SS_ERR_INITIAL_ESTIMATES = -4053,
  SS_ERR_SIMULATED_VALUES = -4054,
  SS_ERR_SIMULATED_VALUES_COUNT = -4055,
  SS_ERR_ESTIMATES_COUNT = -4056,
  SS_ERR_ESTIMATES = -4057,
  SS_ERR_SIMULATED_VALUES_LENGTH = -4058,
  SS_ERR_ESTIMATES_LENGTH = -4059,
  SS_ERR_NO_IMPUTATION_OUTPUT = -4060,  // no result asked for, or only 0 simulated values
  SS_ERR_PRIOR_COUNT = -4061,
  SS_ERR_PRIOR = -4062,
  SS_ERR_MISSING_COUNT = -4063,  // not as many missing values as announced
  SS_ERR_STREAM_PARAM_COUNT = -4064,
  SS_ERR_STREAM_PARAMS = -4065,
  SS_ERR_STREAM_PARAM_COUNT_VALUE = -4066,
  SS_ERR_STREAM_EPSILON = -4067,
  SS_ERR_STREAM_ORDERS = -4068,
  SS_ERR_STREAM_ORDER_COUNT = -4069,
  SS_ERR_STREAM_QUANTILES = -4070,
  SS_ERR_PARAMETRIZED_CORRELATION = -4071,
  SS_ERR_CORRELATION_REPAIR = -4072,  // no eigenvalue is positive
  SS_ERR_PARTIAL_DIMENSION = -4073,   // no variable is kept, or none held fixed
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

  // A step of linear algebra failed: eigenvalues, a Cholesky factor (POTRF) or the inverse from it (POTRI).
  SS_ERR_EIGEN_OGK = -5000,
  SS_ERR_PARTIAL_POTRF = -5010,
  SS_ERR_PARTIAL_POTRI = -5011,
  SS_ERR_IMPUTATION_LAPACK = -5021,  // the Cholesky factor of a residual covariance
  SS_ERR_IMPUTATION_DRAW = -5022,    // random numbers for missing values
  SS_ERR_POSTERIOR_DRAW = -5023,     // and for a mean and covariance
  SS_ERR_POSTERIOR_SCALE = -5024,    // the Cholesky factor of the posterior's scale matrix
  SS_ERR_POSTERIOR_INVERSE = -5025,  // the inverse of its Bartlett factor
  SS_ERR_EIGEN_PARAMETRIZATION = -5030,
  SS_ERR_EIGEN_RANK = -5040,
  SS_ERR_INVCOV_POTRF = -5041,
  SS_ERR_INVCOV_POTRI = -5042,
};

// What a compute entry shall find: any of these bits together. An entry ignores those of other entries.
enum SSEstimate : std::uint64_t {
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
  SS_EST_CENTRAL_SUM_4 = std::uint64_t(1) << 31,
  SS_EST_CROSS_PRODUCT = std::uint64_t(1) << 32,
  SS_EST_MEDIAN_ABS_DEVIATION = std::uint64_t(1) << 33,
  SS_EST_MEAN_ABS_DEVIATION = std::uint64_t(1) << 34,
  SS_EST_POOLED_MEAN = std::uint64_t(1) << 35,
  SS_EST_GROUP_MEANS = std::uint64_t(1) << 36,
};

// How it shall find them. An entry ignores the bits of other entries' methods.
enum SSMethod : std::uint64_t {
  SS_METHOD_FAST = 0x1,      // from raw moments; for several entries simply their one method
  SS_METHOD_ONE_PASS = 0x2,  // by updates of the mean and the central sums
  SS_METHOD_CORRELATION_SPECTRAL = 0x4,
  SS_METHOD_TBS = 0x8,  // the translated biweight S-estimator
  SS_METHOD_MULTIPLE_IMPUTATION = 0x10,
  SS_METHOD_BACON = 0x20,
  SS_METHOD_STREAM_COMPUTE = 0x40,  // add observations to a stream, and find its quantiles
  SS_METHOD_STREAM_ADD = 0x80,      // only add them
  SS_METHOD_TWO_PASS = 0x100,       // about means that the task holds already
  SS_METHOD_SUMS = 0x600,           // either bit: from sums that the task holds already
  SS_METHOD_RADIX = 0x100000,
};

// Where variable i of observation j lies, among p variables and n observations.
inline constexpr std::int64_t SS_STORAGE_ROWS = 0x10000;     // at i n + j
inline constexpr std::int64_t SS_STORAGE_COLUMNS = 0x20000;  // at j p + i

// How a symmetric matrix lies, row by row.
inline constexpr std::int64_t SS_MATRIX_FULL = 0;      // all p p elements
inline constexpr std::int64_t SS_MATRIX_PACKED_L = 1;  // the p (p + 1) / 2 of its lower triangle
inline constexpr std::int64_t SS_MATRIX_PACKED_U = 2;  // or of its upper triangle

// Where outlier detection starts: with the observations nearest to the mean, or to the medians.
inline constexpr int SS_BACON_INIT_MAHALANOBIS = 1, SS_BACON_INIT_MEDIAN = 2;

// What stands for a missing float or double among the observations of an imputation. Any negative quiet NaN does,
// but neither NAN nor std::nan(""), which are positive.
template <class T> inline constexpr T SS_MISSING_VALUE = -std::numeric_limits<T>::quiet_NaN();

// The parameters of a task, for its editors. Each is an array of floats or doubles unless it is said to be an integer.
enum SSParameter : std::int64_t {
  // The data.
  SS_PARAM_DIMENSION = 1,             // integer: p, the number of variables
  SS_PARAM_OBSERVATION_COUNT = 2,     // integer: n
  SS_PARAM_OBSERVATIONS = 3,          // p n values
  SS_PARAM_OBSERVATION_STORAGE = 4,   // integer: SS_STORAGE_ROWS or SS_STORAGE_COLUMNS
  SS_PARAM_VARIABLE_SELECTION = 5,    // p integers, 0 for a variable to be left out; without them, all count
  SS_PARAM_WEIGHTS = 6,               // n values; without them, each is 1
  SS_PARAM_ACCUMULATED_WEIGHTS = 23,  // 2 values: the sum of the weights so far, and that of their squares

  // Results of p values.
  SS_PARAM_MEAN = 7,
  SS_PARAM_RAW_MOMENT_2 = 8,
  SS_PARAM_RAW_MOMENT_3 = 9,
  SS_PARAM_RAW_MOMENT_4 = 10,
  SS_PARAM_CENTRAL_MOMENT_2 = 11,
  SS_PARAM_CENTRAL_MOMENT_3 = 12,
  SS_PARAM_CENTRAL_MOMENT_4 = 13,
  SS_PARAM_KURTOSIS = 14,
  SS_PARAM_SKEWNESS = 15,
  SS_PARAM_MINIMUM = 16,
  SS_PARAM_MAXIMUM = 17,
  SS_PARAM_VARIATION = 18,
  SS_PARAM_SUM = 67,
  SS_PARAM_RAW_SUM_2 = 68,
  SS_PARAM_RAW_SUM_3 = 69,
  SS_PARAM_RAW_SUM_4 = 70,
  SS_PARAM_CENTRAL_SUM_2 = 71,
  SS_PARAM_CENTRAL_SUM_3 = 72,
  SS_PARAM_CENTRAL_SUM_4 = 73,
  SS_PARAM_MEDIAN_ABS_DEVIATION = 76,
  SS_PARAM_MEAN_ABS_DEVIATION = 77,

  // Symmetric matrices, each with an integer that is one of SS_MATRIX_*.
  SS_PARAM_COVARIANCE = 19,
  SS_PARAM_COVARIANCE_STORAGE = 20,
  SS_PARAM_CORRELATION = 21,
  SS_PARAM_CORRELATION_STORAGE = 22,
  SS_PARAM_CROSS_PRODUCT = 74,
  SS_PARAM_CROSS_PRODUCT_STORAGE = 75,
  SS_PARAM_PARAMETRIZED_CORRELATION = 60,
  SS_PARAM_PARAMETRIZED_CORRELATION_STORAGE = 61,

  // The others belong to one entry each, which describes them. Those that end in COUNT, STORAGE, INDICES or
  // SELECTION are integers.
  SS_PARAM_QUANTILE_ORDER_COUNT = 24,
  SS_PARAM_QUANTILE_ORDERS = 25,
  SS_PARAM_QUANTILES = 26,
  SS_PARAM_ORDER_STATISTICS = 27,
  SS_PARAM_ORDER_STATISTICS_STORAGE = 44,

  SS_PARAM_SORTED_OBSERVATIONS = 78,
  SS_PARAM_SORTED_STORAGE = 79,

  SS_PARAM_STREAM_PARAM_COUNT = 62,
  SS_PARAM_STREAM_PARAMS = 63,
  SS_PARAM_STREAM_ORDER_COUNT = 64,
  SS_PARAM_STREAM_ORDERS = 65,
  SS_PARAM_STREAM_QUANTILES = 66,

  SS_PARAM_GROUP_INDICES = 28,
  SS_PARAM_POOLED_STORAGE = 29,
  SS_PARAM_POOLED_MEAN = 30,
  SS_PARAM_POOLED_COVARIANCE = 31,
  SS_PARAM_GROUP_SELECTION = 32,
  SS_PARAM_GROUP_MEANS = 33,
  SS_PARAM_GROUP_STORAGE = 34,
  SS_PARAM_GROUP_COVARIANCES = 35,

  SS_PARAM_PARTIAL_INDICES = 45,
  SS_PARAM_PARTIAL_COVARIANCE = 46,
  SS_PARAM_PARTIAL_COVARIANCE_STORAGE = 47,
  SS_PARAM_PARTIAL_CORRELATION = 48,
  SS_PARAM_PARTIAL_CORRELATION_STORAGE = 49,

  SS_PARAM_ROBUST_STORAGE = 36,
  SS_PARAM_ROBUST_PARAM_COUNT = 37,
  SS_PARAM_ROBUST_PARAMS = 38,
  SS_PARAM_ROBUST_MEAN = 39,
  SS_PARAM_ROBUST_COVARIANCE = 40,

  SS_PARAM_OUTLIER_PARAM_COUNT = 41,
  SS_PARAM_OUTLIER_PARAMS = 42,
  SS_PARAM_OUTLIER_WEIGHTS = 43,

  SS_PARAM_IMPUTATION_PARAM_COUNT = 50,
  SS_PARAM_IMPUTATION_PARAMS = 51,
  SS_PARAM_INITIAL_ESTIMATES_COUNT = 52,
  SS_PARAM_INITIAL_ESTIMATES = 53,
  SS_PARAM_SIMULATED_VALUES_COUNT = 54,
  SS_PARAM_SIMULATED_VALUES = 55,
  SS_PARAM_ESTIMATES_COUNT = 56,
  SS_PARAM_ESTIMATES = 57,
  SS_PARAM_PRIOR_COUNT = 58,
  SS_PARAM_PRIOR = 59,
};

// The address of an integer, or of an array of them: std::int32_t or std::int64_t, as the task's `integer_width` says.
using SSIntegers = const void*;

// The address of an array of floats or doubles, as the task's `precision` says. It converts from and to their pointers.
class SSArray {
  void* data_ = nullptr;

 public:
  SSArray() = default;
  SSArray(const void* data) : data_(const_cast<void*>(data)) {}
  explicit operator bool() const { return data_; }
  template <class T> operator T*() const { return static_cast<T*>(data_); }
};

// The request of SSMahDistance. No editor sets it.
struct SSMahalanobisFields {
  SSIntegers first_observation, end_observation;
  SSArray centre, inverse_covariance, distances;
  void* unused;
  SSArray work;  // this and its length aren't read
  SSIntegers work_length;
};

struct SSTask;
struct SSStreamQuantilesState;

// What is called when a task is deleted, to free the state that a method keeps in it.
using SSCleanupList = void (*[1])(SSTask*);

// One problem of summary statistics: where its data, parameters and results lie. A field holds the parameter of the
// same name. All that it points to is the caller's, but for what is marked as owned.
struct SSTask {
  std::int32_t integer_width;  // integers are 32 bits wide if this is 0, else 64
  unsigned char kind;          // always 2
  std::int32_t precision;      // of the arrays: 0 float, 1 double
  SSIntegers dimension, observation_count, variable_selection;
  SSArray observations, weights, accumulated_weights;
  SSIntegers observation_storage;
  SSArray parametrized_correlation;
  SSIntegers parametrized_correlation_storage;
  SSArray mean, raw_moment_2, raw_moment_3, raw_moment_4, central_moment_2, central_moment_3, central_moment_4;
  SSArray sum, raw_sum_2, raw_sum_3, raw_sum_4, central_sum_2, central_sum_3, central_sum_4;
  SSArray kurtosis, skewness, variation, minimum, maximum;
  SSIntegers covariance_storage;
  SSArray covariance;
  SSIntegers correlation_storage;
  SSArray correlation;
  SSIntegers cross_product_storage;
  SSArray cross_product;
  SSIntegers group_indices, group_selection;
  SSArray group_means, group_covariances;
  SSIntegers group_storage;
  SSArray pooled_mean, pooled_covariance;
  SSIntegers pooled_storage;
  SSIntegers quantile_order_count;
  SSArray quantile_orders, quantiles, order_statistics;
  SSIntegers order_statistics_storage;
  SSIntegers stream_order_count;
  SSArray stream_orders, stream_quantiles;
  SSStreamQuantilesState* stream_state;  // owned
  SSIntegers stream_param_count;
  SSArray stream_params;
  SSArray mean_abs_deviation, median_abs_deviation;
  SSIntegers robust_param_count;
  SSArray robust_params, robust_mean, robust_covariance;
  SSIntegers robust_storage;
  SSIntegers outlier_param_count;
  SSArray outlier_params, outlier_weights;
  SSIntegers partial_indices;
  SSArray partial_covariance;
  SSIntegers partial_covariance_storage;
  SSArray partial_correlation;
  SSIntegers partial_correlation_storage;
  SSIntegers imputation_param_count;
  SSArray imputation_params;
  SSIntegers initial_estimates_count;
  SSArray initial_estimates;
  SSIntegers prior_count;
  SSArray prior;
  SSIntegers simulated_values_count;
  SSArray simulated_values;
  SSIntegers estimates_count;
  SSArray estimates;
  SSMahalanobisFields mahalanobis;
  std::int32_t cleanup_count;
  SSCleanupList cleanup_routines;
  SSArray sorted_observations;
  SSIntegers sorted_storage;
  SSArray saved_mean;  // owned: what basic statistics of data in portions remember beside their results
};
static_assert(sizeof(SSTask) == 744);
