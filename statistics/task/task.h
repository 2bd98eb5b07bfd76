// How the entries read a task.
#pragma once
#include "qor/ss_entries.h"
#include "qor/ss_primitives.h"
#include "support/integers.h"

// Calls M(P, T) for each precision T and its letter P in the names.
#define SS_PRECISIONS(M) M(s, float) M(d, double)

// An integer parameter, or element i of an array of them.
inline i64 integer(const SSTask& task, SSIntegers parameter, i64 i = 0) {
  return task.integer_width ? static_cast<const i64*>(parameter)[i] : static_cast<const i32*>(parameter)[i];
}

inline i64 integer_or_zero(const SSTask& task, SSIntegers parameter) {
  return parameter ? integer(task, parameter) : 0;
}
inline i64 variable_count(const SSTask& task) { return integer_or_zero(task, task.dimension); }
inline i64 observation_count(const SSTask& task) { return integer_or_zero(task, task.observation_count); }

// Is variable i to be processed? Of its entry only the low 32 bits count.
inline bool is_selected(const SSTask& task, i64 i) {
  return !task.variable_selection || i32(integer(task, task.variable_selection, i)) != 0;
}
inline i64 selected_count(const SSTask& task) {
  const i64 p = variable_count(task);
  i64 count = 0;
  for (i64 i = 0; i < p; ++i) count += is_selected(task, i);
  return count;
}

// Lists the selected variables, and returns their number.
inline i64 list_selected(const SSTask& task, i64* variables) {
  const i64 p = variable_count(task);
  i64 count = 0;
  for (i64 i = 0; i < p; ++i) {
    if (is_selected(task, i)) variables[count++] = i;
  }
  return count;
}
