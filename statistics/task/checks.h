// The checks of a task's observations. Tasks can be made without them, and p and n can change at any time.
#pragma once
#include <initializer_list>

#include "statistics/task/task.h"

enum class Check {
  dimension,        // p >= 1
  count,            // n >= 1
  count_or_zero,    // n >= 0
  values,           // there are observations
  storage_pointer,  // there is a storage code for them
  storage_bit,      // it has the bit of rows, or that of columns
  storage_code,     // it is that of rows, or that of columns
};

inline bool has_layout_bit(i64 storage) { return storage & (SS_STORAGE_ROWS | SS_STORAGE_COLUMNS); }

inline i32 check_one(const SSTask& task, Check check) {
  const i64 storage = integer_or_zero(task, task.observation_storage);
  switch (check) {
    case Check::dimension:
      return variable_count(task) >= 1 ? SS_OK : SS_ERR_DIMENSION;
    case Check::count:
      return observation_count(task) >= 1 ? SS_OK : SS_ERR_OBSERVATION_COUNT;
    case Check::count_or_zero:
      return task.observation_count && observation_count(task) >= 0 ? SS_OK : SS_ERR_OBSERVATION_COUNT;
    case Check::values:
      return task.observations ? SS_OK : SS_ERR_OBSERVATIONS;
    case Check::storage_pointer:
      return task.observation_storage ? SS_OK : SS_ERR_STORAGE_POINTER;
    case Check::storage_bit:
      return has_layout_bit(storage) ? SS_OK : SS_ERR_STORAGE;
    case Check::storage_code:
      return storage == SS_STORAGE_ROWS || storage == SS_STORAGE_COLUMNS ? SS_OK : SS_ERR_STORAGE;
  }
  return SS_OK;
}

// The status of the first check that fails. Each entry has its own order of them, after that of the task itself.
inline i32 check_observations(const SSTask* task, std::initializer_list<Check> checks) {
  if (!task) return SS_ERR_NULL_TASK;
  for (Check check : checks) {
    if (const i32 status = check_one(*task, check)) return status;
  }
  return SS_OK;
}
