// Edits of a task: each stores a pointer of the caller's.
#include <utility>

#include "statistics/task/task.h"

namespace {

// One row of a table that leads from a parameter's number to a field of the task. Field is the
// same for a whole table, so that all its rows have one type and a single loop in edit can go
// through them.
template <class Field> struct Parameter {
  // Must be unique within its table: edit stops at the first row that matches, so a second one
  // with the same number would never be reached. Rows may stand in any order, and the numbers may
  // have gaps.
  SSParameter number;
  // A pointer to a member, not an address, so it belongs to no task. That lets the tables be
  // constants that all tasks share; edit applies it to the task at hand.
  Field SSTask::*field;
  // What edit returns when this parameter is given a null pointer. Rows may share a status: those
  // of the storage codes have SS_ERR_STORAGE_POINTER, which doesn't tell which code was meant.
  SSStatus if_null;
};

// The parameters that __kiviSSEditTask knows; a number without a row here gets SS_ERR_PARAM_ID
// from it. Single integers, such as the dimension, are also stored as pointers, so the caller's
// variable must outlive its use by the task, and a value changed there later is what the next
// computation reads. As null is refused, a variable selection once set can be replaced but not
// taken away by an edit.
constexpr Parameter<SSIntegers> integer_parameters[] = {
    {SS_PARAM_DIMENSION, &SSTask::dimension, SS_ERR_DIMENSION},
    {SS_PARAM_OBSERVATION_COUNT, &SSTask::observation_count, SS_ERR_OBSERVATION_COUNT},
    {SS_PARAM_OBSERVATION_STORAGE, &SSTask::observation_storage, SS_ERR_STORAGE_POINTER},
    {SS_PARAM_VARIABLE_SELECTION, &SSTask::variable_selection, SS_ERR_VARIABLE_SELECTION},
    {SS_PARAM_COVARIANCE_STORAGE, &SSTask::covariance_storage, SS_ERR_STORAGE_POINTER},
    {SS_PARAM_CORRELATION_STORAGE, &SSTask::correlation_storage, SS_ERR_STORAGE_POINTER},
    {SS_PARAM_QUANTILE_ORDER_COUNT, &SSTask::quantile_order_count, SS_ERR_QUANTILE_ORDER_COUNT},
    {SS_PARAM_GROUP_INDICES, &SSTask::group_indices, SS_ERR_GROUP_INDEX_VALUE},
    {SS_PARAM_POOLED_STORAGE, &SSTask::pooled_storage, SS_ERR_STORAGE_POINTER},
    {SS_PARAM_GROUP_SELECTION, &SSTask::group_selection, SS_ERR_GROUP_INDEX_VALUE},
    {SS_PARAM_GROUP_STORAGE, &SSTask::group_storage, SS_ERR_STORAGE_POINTER},
    {SS_PARAM_ROBUST_STORAGE, &SSTask::robust_storage, SS_ERR_STORAGE_POINTER},
    {SS_PARAM_ROBUST_PARAM_COUNT, &SSTask::robust_param_count, SS_ERR_ROBUST_PARAM_COUNT},
    {SS_PARAM_OUTLIER_PARAM_COUNT, &SSTask::outlier_param_count, SS_ERR_OUTLIER_PARAM_COUNT},
    {SS_PARAM_ORDER_STATISTICS_STORAGE, &SSTask::order_statistics_storage, SS_ERR_STORAGE_POINTER},
    {SS_PARAM_PARTIAL_INDICES, &SSTask::partial_indices, SS_ERR_PARTIAL_INDICES},
    {SS_PARAM_PARTIAL_COVARIANCE_STORAGE, &SSTask::partial_covariance_storage, SS_ERR_STORAGE_POINTER},
    {SS_PARAM_PARTIAL_CORRELATION_STORAGE, &SSTask::partial_correlation_storage, SS_ERR_STORAGE_POINTER},
    {SS_PARAM_IMPUTATION_PARAM_COUNT, &SSTask::imputation_param_count, SS_ERR_IMPUTATION_PARAM_COUNT},
    {SS_PARAM_INITIAL_ESTIMATES_COUNT, &SSTask::initial_estimates_count, SS_ERR_INITIAL_ESTIMATES_COUNT},
    {SS_PARAM_SIMULATED_VALUES_COUNT, &SSTask::simulated_values_count, SS_ERR_SIMULATED_VALUES_COUNT},
    {SS_PARAM_ESTIMATES_COUNT, &SSTask::estimates_count, SS_ERR_ESTIMATES_COUNT},
    {SS_PARAM_PRIOR_COUNT, &SSTask::prior_count, SS_ERR_PRIOR_COUNT},
    {SS_PARAM_PARAMETRIZED_CORRELATION_STORAGE, &SSTask::parametrized_correlation_storage, SS_ERR_STORAGE_POINTER},
    {SS_PARAM_STREAM_PARAM_COUNT, &SSTask::stream_param_count, SS_ERR_STREAM_PARAM_COUNT_VALUE},
    {SS_PARAM_STREAM_ORDER_COUNT, &SSTask::stream_order_count, SS_ERR_STREAM_ORDER_COUNT},
    {SS_PARAM_CROSS_PRODUCT_STORAGE, &SSTask::cross_product_storage, SS_ERR_STORAGE_POINTER},
    {SS_PARAM_SORTED_STORAGE, &SSTask::sorted_storage, SS_ERR_STORAGE_POINTER},
};

// The arrays of both precisions, inputs such as the observations and results such as the mean
// alike. A row says nothing of the element type: floats and doubles go into the same field, and a
// compute entry reads them as its own T. So the editors and the compute entry used on one task
// must be of the same precision. Results too arrive here as pointers to const and are written
// through later, as the stream's quantiles are.
constexpr Parameter<SSArray> array_parameters[] = {
    {SS_PARAM_OBSERVATIONS, &SSTask::observations, SS_ERR_OBSERVATIONS},
    {SS_PARAM_WEIGHTS, &SSTask::weights, SS_ERR_WEIGHTS},
    {SS_PARAM_MEAN, &SSTask::mean, SS_ERR_MEAN},
    {SS_PARAM_RAW_MOMENT_2, &SSTask::raw_moment_2, SS_ERR_RAW_MOMENT_2},
    {SS_PARAM_RAW_MOMENT_3, &SSTask::raw_moment_3, SS_ERR_RAW_MOMENT_3},
    {SS_PARAM_RAW_MOMENT_4, &SSTask::raw_moment_4, SS_ERR_RAW_MOMENT_4},
    {SS_PARAM_CENTRAL_MOMENT_2, &SSTask::central_moment_2, SS_ERR_CENTRAL_MOMENT_2},
    {SS_PARAM_CENTRAL_MOMENT_3, &SSTask::central_moment_3, SS_ERR_CENTRAL_MOMENT_3},
    {SS_PARAM_CENTRAL_MOMENT_4, &SSTask::central_moment_4, SS_ERR_CENTRAL_MOMENT_4},
    {SS_PARAM_KURTOSIS, &SSTask::kurtosis, SS_ERR_KURTOSIS},
    {SS_PARAM_SKEWNESS, &SSTask::skewness, SS_ERR_SKEWNESS},
    {SS_PARAM_MINIMUM, &SSTask::minimum, SS_ERR_MINIMUM},
    {SS_PARAM_MAXIMUM, &SSTask::maximum, SS_ERR_MAXIMUM},
    {SS_PARAM_VARIATION, &SSTask::variation, SS_ERR_VARIATION},
    {SS_PARAM_COVARIANCE, &SSTask::covariance, SS_ERR_COVARIANCE},
    {SS_PARAM_CORRELATION, &SSTask::correlation, SS_ERR_CORRELATION},
    {SS_PARAM_ACCUMULATED_WEIGHTS, &SSTask::accumulated_weights, SS_ERR_ACCUMULATED_WEIGHTS},
    {SS_PARAM_QUANTILE_ORDERS, &SSTask::quantile_orders, SS_ERR_QUANTILE_ORDERS},
    {SS_PARAM_QUANTILES, &SSTask::quantiles, SS_ERR_QUANTILES},
    {SS_PARAM_ORDER_STATISTICS, &SSTask::order_statistics, SS_ERR_ORDER_STATISTICS},
    {SS_PARAM_POOLED_MEAN, &SSTask::pooled_mean, SS_ERR_POOLED_MEAN},
    {SS_PARAM_POOLED_COVARIANCE, &SSTask::pooled_covariance, SS_ERR_POOLED_COVARIANCE},
    {SS_PARAM_GROUP_MEANS, &SSTask::group_means, SS_ERR_GROUP_MEANS},
    {SS_PARAM_GROUP_COVARIANCES, &SSTask::group_covariances, SS_ERR_GROUP_COVARIANCES},
    {SS_PARAM_ROBUST_PARAMS, &SSTask::robust_params, SS_ERR_ROBUST_PARAMS},
    {SS_PARAM_ROBUST_MEAN, &SSTask::robust_mean, SS_ERR_ROBUST_MEAN},
    {SS_PARAM_ROBUST_COVARIANCE, &SSTask::robust_covariance, SS_ERR_ROBUST_COVARIANCE},
    {SS_PARAM_OUTLIER_PARAMS, &SSTask::outlier_params, SS_ERR_OUTLIER_PARAMS},
    {SS_PARAM_OUTLIER_WEIGHTS, &SSTask::outlier_weights, SS_ERR_OUTLIER_WEIGHTS},
    {SS_PARAM_PARTIAL_COVARIANCE, &SSTask::partial_covariance, SS_ERR_PARTIAL_COVARIANCE},
    {SS_PARAM_PARTIAL_CORRELATION, &SSTask::partial_correlation, SS_ERR_PARTIAL_CORRELATION},
    {SS_PARAM_IMPUTATION_PARAMS, &SSTask::imputation_params, SS_ERR_IMPUTATION_PARAMS},
    {SS_PARAM_INITIAL_ESTIMATES, &SSTask::initial_estimates, SS_ERR_INITIAL_ESTIMATES},
    {SS_PARAM_SIMULATED_VALUES, &SSTask::simulated_values, SS_ERR_SIMULATED_VALUES},
    {SS_PARAM_ESTIMATES, &SSTask::estimates, SS_ERR_ESTIMATES},
    {SS_PARAM_PRIOR, &SSTask::prior, SS_ERR_PRIOR},
    {SS_PARAM_PARAMETRIZED_CORRELATION, &SSTask::parametrized_correlation, SS_ERR_PARAMETRIZED_CORRELATION},
    {SS_PARAM_STREAM_PARAMS, &SSTask::stream_params, SS_ERR_STREAM_PARAMS},
    {SS_PARAM_STREAM_ORDERS, &SSTask::stream_orders, SS_ERR_STREAM_ORDERS},
    {SS_PARAM_STREAM_QUANTILES, &SSTask::stream_quantiles, SS_ERR_STREAM_QUANTILES},
    {SS_PARAM_SUM, &SSTask::sum, SS_ERR_SUM},
    {SS_PARAM_RAW_SUM_2, &SSTask::raw_sum_2, SS_ERR_RAW_SUM_2},
    {SS_PARAM_RAW_SUM_3, &SSTask::raw_sum_3, SS_ERR_RAW_SUM_3},
    {SS_PARAM_RAW_SUM_4, &SSTask::raw_sum_4, SS_ERR_RAW_SUM_4},
    {SS_PARAM_CENTRAL_SUM_2, &SSTask::central_sum_2, SS_ERR_CENTRAL_SUM_2},
    {SS_PARAM_CENTRAL_SUM_3, &SSTask::central_sum_3, SS_ERR_CENTRAL_SUM_3},
    {SS_PARAM_CENTRAL_SUM_4, &SSTask::central_sum_4, SS_ERR_CENTRAL_SUM_4},
    {SS_PARAM_CROSS_PRODUCT, &SSTask::cross_product, SS_ERR_CROSS_PRODUCT},
    {SS_PARAM_MEDIAN_ABS_DEVIATION, &SSTask::median_abs_deviation, SS_ERR_MEDIAN_ABS_DEVIATION},
    {SS_PARAM_MEAN_ABS_DEVIATION, &SSTask::mean_abs_deviation, SS_ERR_MEAN_ABS_DEVIATION},
    {SS_PARAM_SORTED_OBSERVATIONS, &SSTask::sorted_observations, SS_ERR_SORTED_OBSERVATIONS},
};

// Looks the number up row by row and stores the pointer in the field of the row found. The table
// comes by reference, so that it stays an array whose length the loop knows. Errors have a fixed
// precedence: first a null task, then an unknown number, then a null pointer. So an unknown number
// with a null pointer gives SS_ERR_PARAM_ID. After any error the task is as it was.
i32 edit(SSTask* task, const auto& parameters, i64 number, const void* pointer) {
  if (!task) return SS_ERR_NULL_TASK;
  for (const auto& parameter : parameters) {
    // The caller's number is compared at its full width, not first narrowed to the type of the
    // row's. A large number thus can't be taken for a small one that shares its low bits.
    if (parameter.number != number) continue;
    // This can't be tested before the search, since the status to return stands in the row. The
    // field keeps its former pointer.
    if (!pointer) return parameter.if_null;
    // Nothing behind the pointer is read here. A dimension of 0, for example, is accepted, and
    // shows up only as SS_ERR_DIMENSION when a computation checks it. That allows a caller to set
    // pointers first and fill in the values afterwards.
    task->*parameter.field = pointer;
    return SS_OK;
  }
  // No row had the number. This is also the answer when an array's number is given to the editor
  // of integers and its table has no such row.
  return SS_ERR_PARAM_ID;
}

// Takes pairs of a field and its pointer. A null pointer leaves the field as it is.
i32 edit_group(SSTask* task, auto... edits) {
  // Must come before the edits, as store goes through the task without looking.
  if (!task) return SS_ERR_NULL_TASK;
  // Generic, because the pairs differ in type: the field may be one of integers or an array, and
  // the pointer may be to const or not. The copy that it captures is of the task's pointer, so it
  // still writes to the caller's task.
  auto store = [=](auto edit) {
    // Unlike in edit, null is no error but means that the caller has nothing to say of this field.
    // Given only a covariance and its storage code, SSEditCovCor stores these two and leaves the
    // mean and the correlation with whatever an earlier call gave them. It follows that a group
    // editor can't clear a field either.
    if (edit.second) task->*edit.first = edit.second;
  };
  (store(edits), ...);
  // Success says only that there was a task. Even a call whose pointers were all null ends here,
  // and an array that is still missing is noticed by the computation that needs it.
  return SS_OK;
}

}  // namespace

// There is one such function for both precisions, with i in the place of their letter, since the
// integers don't depend on T.
i32 __kiviSSEditTask(SSTask* task, i64 parameter, SSIntegers integers) {
  return edit(task, integer_parameters, parameter, integers);
}

// Uses the name twice: as a field of SSTask and as the parameter of the function around it. So an
// editor's parameters must be called exactly like the fields. SS_FIELD(mean) becomes
// std::pair(&SSTask::mean, mean), and the pair's types are deduced from both.
#define SS_FIELD(name) std::pair(&SSTask::name, name)
// Defines the editors of one precision, P being pasted into their names: with d, SSEditCP becomes
// __kivdSSEditCP. Callers depend on the order of the parameters, while that of the SS_FIELD
// entries has no effect, as each names its own field. An entry left out would make the editor
// ignore that argument. Some fields belong to several groups: the covariance that SSEditCovCor
// takes as a result is the same field that SSEditPartialCovCor takes as an input, so a matrix
// computed first can serve the second computation without being set again.
#define SS_DEFINE(P, T)                                                                                                \
  i32 __kiv##P##SSEditTask(SSTask* task, i64 parameter, const T* array) {                                              \
    return edit(task, array_parameters, parameter, array);                                                             \
  }                                                                                                                    \
  i32 __kiv##P##SSEditMoments(SSTask* task, T* mean, T* raw_moment_2, T* raw_moment_3, T* raw_moment_4,                \
                              T* central_moment_2, T* central_moment_3, T* central_moment_4) {                         \
    return edit_group(task, SS_FIELD(mean), SS_FIELD(raw_moment_2), SS_FIELD(raw_moment_3), SS_FIELD(raw_moment_4),    \
                      SS_FIELD(central_moment_2), SS_FIELD(central_moment_3), SS_FIELD(central_moment_4));             \
  }                                                                                                                    \
  i32 __kiv##P##SSEditSums(SSTask* task, T* sum, T* raw_sum_2, T* raw_sum_3, T* raw_sum_4, T* central_sum_2,           \
                           T* central_sum_3, T* central_sum_4) {                                                       \
    return edit_group(task, SS_FIELD(sum), SS_FIELD(raw_sum_2), SS_FIELD(raw_sum_3), SS_FIELD(raw_sum_4),              \
                      SS_FIELD(central_sum_2), SS_FIELD(central_sum_3), SS_FIELD(central_sum_4));                      \
  }                                                                                                                    \
  i32 __kiv##P##SSEditCovCor(SSTask* task, T* mean, T* covariance, SSIntegers covariance_storage, T* correlation,      \
                             SSIntegers correlation_storage) {                                                         \
    return edit_group(task, SS_FIELD(mean), SS_FIELD(covariance), SS_FIELD(covariance_storage), SS_FIELD(correlation), \
                      SS_FIELD(correlation_storage));                                                                  \
  }                                                                                                                    \
  i32 __kiv##P##SSEditCP(SSTask* task, T* mean, T* sum, T* cross_product, SSIntegers cross_product_storage) {          \
    return edit_group(task, SS_FIELD(mean), SS_FIELD(sum), SS_FIELD(cross_product), SS_FIELD(cross_product_storage));  \
  }                                                                                                                    \
  i32 __kiv##P##SSEditPartialCovCor(                                                                                   \
      SSTask* task, SSIntegers partial_indices, const T* covariance, SSIntegers covariance_storage,                    \
      const T* correlation, SSIntegers correlation_storage, T* partial_covariance,                                     \
      SSIntegers partial_covariance_storage, T* partial_correlation, SSIntegers partial_correlation_storage) {         \
    return edit_group(task, SS_FIELD(partial_indices), SS_FIELD(covariance), SS_FIELD(covariance_storage),             \
                      SS_FIELD(correlation), SS_FIELD(correlation_storage), SS_FIELD(partial_covariance),              \
                      SS_FIELD(partial_covariance_storage), SS_FIELD(partial_correlation),                             \
                      SS_FIELD(partial_correlation_storage));                                                          \
  }                                                                                                                    \
  i32 __kiv##P##SSEditQuantiles(SSTask* task, SSIntegers quantile_order_count, const T* quantile_orders, T* quantiles, \
                                T* order_statistics, SSIntegers order_statistics_storage) {                            \
    return edit_group(task, SS_FIELD(quantile_order_count), SS_FIELD(quantile_orders), SS_FIELD(quantiles),            \
                      SS_FIELD(order_statistics), SS_FIELD(order_statistics_storage));                                 \
  }                                                                                                                    \
  i32 __kiv##P##SSEditStreamQuantiles(SSTask* task, SSIntegers stream_order_count, const T* stream_orders,             \
                                      T* stream_quantiles, SSIntegers stream_param_count, const T* stream_params) {    \
    return edit_group(task, SS_FIELD(stream_order_count), SS_FIELD(stream_orders), SS_FIELD(stream_quantiles),         \
                      SS_FIELD(stream_param_count), SS_FIELD(stream_params));                                          \
  }                                                                                                                    \
  i32 __kiv##P##SSEditPooledCovariance(SSTask* task, SSIntegers group_indices, T* pooled_mean, T* pooled_covariance,   \
                                       SSIntegers group_selection, T* group_means, T* group_covariances) {             \
    return edit_group(task, SS_FIELD(group_indices), SS_FIELD(pooled_mean), SS_FIELD(pooled_covariance),               \
                      SS_FIELD(group_selection), SS_FIELD(group_means), SS_FIELD(group_covariances));                  \
  }                                                                                                                    \
  i32 __kiv##P##SSEditRCov(SSTask* task, SSIntegers robust_storage, SSIntegers robust_param_count,                     \
                           const T* robust_params, T* robust_mean, T* robust_covariance) {                             \
    return edit_group(task, SS_FIELD(robust_storage), SS_FIELD(robust_param_count), SS_FIELD(robust_params),           \
                      SS_FIELD(robust_mean), SS_FIELD(robust_covariance));                                             \
  }                                                                                                                    \
  i32 __kiv##P##SSEditOutDetect(SSTask* task, SSIntegers outlier_param_count, const T* outlier_params,                 \
                                T* outlier_weights) {                                                                  \
    return edit_group(task, SS_FIELD(outlier_param_count), SS_FIELD(outlier_params), SS_FIELD(outlier_weights));       \
  }                                                                                                                    \
  i32 __kiv##P##SSEditMissingVals(SSTask* task, SSIntegers imputation_param_count, const T* imputation_params,         \
                                  SSIntegers initial_estimates_count, const T* initial_estimates,                      \
                                  SSIntegers prior_count, const T* prior, SSIntegers simulated_values_count,           \
                                  T* simulated_values, SSIntegers estimates_count, T* estimates) {                     \
    return edit_group(task, SS_FIELD(imputation_param_count), SS_FIELD(imputation_params),                             \
                      SS_FIELD(initial_estimates_count), SS_FIELD(initial_estimates), SS_FIELD(prior_count),           \
                      SS_FIELD(prior), SS_FIELD(simulated_values_count), SS_FIELD(simulated_values),                   \
                      SS_FIELD(estimates_count), SS_FIELD(estimates));                                                 \
  }                                                                                                                    \
  i32 __kiv##P##SSEditMtxParametrz(SSTask* task, const T* correlation, SSIntegers correlation_storage,                 \
                                   T* parametrized_correlation, SSIntegers parametrized_correlation_storage) {         \
    return edit_group(task, SS_FIELD(correlation), SS_FIELD(correlation_storage), SS_FIELD(parametrized_correlation),  \
                      SS_FIELD(parametrized_correlation_storage));                                                     \
  }
// Makes 13 functions for float and as many for double: the editor of single arrays and those of
// the twelve groups. Both sets use the same array_parameters and differ only in the pointer types
// that they accept.
SS_PRECISIONS(SS_DEFINE)
