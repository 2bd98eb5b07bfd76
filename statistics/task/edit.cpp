// Edits of a task: each stores a pointer of the caller's.
#include "statistics/ss_exports.h"

#define SS_CASE(field, name, number, null_status) \
  case number:                                    \
    if (!pointer) return null_status;             \
    task->field = pointer;                        \
    return SS_OK;

i32 __kiviSSEditTask(SSTask* task, i64 parameter, const void* pointer) {
  if (!task) return SS_ERR_NULL_TASK;
  switch (parameter) {
    SS_FIELDS(SS_CASE, SS_NO_FIELD, SS_NO_FIELD)
    default:
      return SS_ERR_PARAM_ID;
  }
}

static i32 edit_array(SSTask* task, i64 parameter, const void* pointer) {
  if (!task) return SS_ERR_NULL_TASK;
  switch (parameter) {
    SS_FIELDS(SS_NO_FIELD, SS_CASE, SS_NO_FIELD)
    default:
      return SS_ERR_PARAM_ID;
  }
}

// A group's editor leaves the fields as they are whose pointers are null.
#define SS_STORE(field) \
  if (field) task->field = field;
#define SS_DEFINE_GROUP(P, T, group)                                       \
  i32 __kiv##P##SSEdit##group(SSTask* task SS_GROUP_##group(SS_POINTER)) { \
    if (!task) return SS_ERR_NULL_TASK;                                    \
    SS_GROUP_##group(SS_STORE) return SS_OK;                               \
  }
#define SS_DEFINE(P, T)                                                                                                \
  i32 __kiv##P##SSEditTask(SSTask* task, i64 parameter, const T* array) { return edit_array(task, parameter, array); } \
  SS_GROUPS(SS_DEFINE_GROUP, P, T)
SS_PRECISIONS(SS_DEFINE)
