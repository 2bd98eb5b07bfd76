// Sorted observations, apart or in place.
#include "statistics/order/variables.h"

namespace {

i32 check(const SSTask& task, u64 method) {
  if (!task.sorted_observations) return SS_ERR_SORTED_OBSERVATIONS;
  if (!task.sorted_storage) return SS_ERR_STORAGE_POINTER;
  const i64 from = integer(task, task.observation_storage), to = integer(task, task.sorted_storage);
  // In place, each variable's values are overwritten by its own sorted ones, so both layouts must
  // agree: otherwise a result would cover values of other variables.
  if (static_cast<const char*>(task.sorted_observations) == static_cast<const char*>(task.observations)) {
    if ((from ^ to) & SS_STORAGE_ROWS) return SS_ERR_STORAGE_POINTER;
    // Results are packed by their place among the selected variables: if only variable 2 were
    // selected, its sorted values would land on variable 0.
    if (task.variable_selection) return SS_ERR_SORT_IN_PLACE_SELECTION;
  }
  if (!has_layout_bit(from) || !has_layout_bit(to)) return SS_ERR_STORAGE;
  return method & SS_METHOD_RADIX ? SS_OK : SS_ERR_METHOD;
}

template <class T> i32 sort(const SSTask* task, u64 method, const SSServices* services) {
  using enum Check;
  if (const i32 status = check_observations(task, {count, dimension, values, storage_pointer})) return status;
  if (const i32 status = check(*task, method)) return status;
  const i64 n = observation_count(*task);
  // A dense result is sorted right where it belongs, while one in columns is sorted in a copy that
  // for_each_variable then writes back.
  return for_each_variable<T>(*task, task->sorted_observations, task->sorted_storage, Reads::once, services,
                              [=](const Variable<T>& variable) { variable.sort(n); });
}

}  // namespace

#define SS_DEFINE(P, T)                                                            \
  i32 _kiv##P##SSSort(SSTask* task, u64, u64 method, const SSServices* services) { \
    return sort<T>(task, method, services);                                        \
  }
SS_PRECISIONS(SS_DEFINE)
