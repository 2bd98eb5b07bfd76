// The pointer arrays that a task owns: for each function, where its values or coefficients lie.
#pragma once
#include "data_fitting/task/record.h"

inline namespace fitting {

// The array's length stands ahead of it, so that the array can grow with the number of functions. It takes a whole unit
// of alignment.
inline constexpr i64 array_header_bytes = 128;

template <class T> void* array_block(T** array) { return reinterpret_cast<char*>(array) - array_header_bytes; }
template <class T> i64 array_length(T** array) { return array ? *static_cast<i64*>(array_block(array)) : 0; }
template <class T> void free_array(T** array) {
  if (array) qor_serv_deallocate(array_block(array));
}

// The functions lie `stride` elements apart, or with `separate` anywhere, and the caller tells where.
inline constexpr i64 separate = -1;

template <class T> T** new_array(i64 length, T* first, i64 stride) {
  constexpr i64 max_length = i64(1) << 56;  // more than any memory holds, and its bytes can still be counted
  if (length > max_length) return nullptr;
  void* const block = qor_serv_allocate(array_header_bytes + length * sizeof(T*), 128);
  if (!block) return nullptr;
  *static_cast<i64*>(block) = length;
  T** const array = reinterpret_cast<T**>(static_cast<char*>(block) + array_header_bytes);
  for (i64 j = 1; j < length; ++j) array[j] = stride == separate ? nullptr : first + j * stride;
  array[0] = first;
  return array;
}

template <class T> i32 replace_array(T**& array, i64 length, T* first, i64 stride) {
  free_array(array);
  array = new_array(length, first, stride);
  return array ? ZQ_OK : ZQ_ERR_NO_MEMORY;
}

// Keeps what the array tells already.
template <class T> i32 extend_array(T**& array, i64 length, i64 stride) {
  const i64 known = array_length(array);
  if (!array || known >= length) return ZQ_OK;
  T** const longer = new_array(length, array[0], stride);
  if (!longer) return ZQ_ERR_NO_MEMORY;
  std::copy(array, array + known, longer);
  free_array(array);
  array = longer;
  return ZQ_OK;
}

// How far apart the functions lie in the two arrays.
template <class T> i64 y_stride(const SplineTask<T>& task) {
  return task.y_hint == ZQ_LAYOUT_SEPARATE ? separate : task.nx;
}
template <class T> i64 coeff_stride(const SplineTask<T>& task, i64 coeff_hint) {
  if (coeff_hint & ZQ_LAYOUT_SEPARATE) return separate;
  return (task.type == ZQ_TYPE_SUBBOTIN ? task.nx : task.nx - 1) * task.order;
}

}  // namespace fitting
