/*
 * Sorts values in place, also with a stride, through the header's quick_sort, and finds the value
 * of rank k, counted from 0, by partitioning only the part that holds it.
 */
#include "statistics/order/quick_sort.h"

namespace {

template <class T> T select(i64 n, T* a, i64 k) {
  i64 first = 0, last = n - 1;
  while (last > first + 1) {
    const auto [j, i] = partition(a, first, last);
    // If j == k, both bounds move and cross: the loop ends with the pivot at a[k].
    if (j >= k) last = j - 1;
    if (j <= k) first = i;
  }
  // A partition needs three items, so a remaining pair is put in order here.
  if (last == first + 1 && a[last] < a[first]) std::swap(a[first], a[last]);
  return a[k];
}

}  // namespace

#define SS_DEFINE(P, T)                                                             \
  T __kiv##P##QSortSelect(i64 n, T* values, i64 k) { return select(n, values, k); } \
  i32 __kiv##P##QSort(i64 n, T* values) {                                           \
    quick_sort(values, 0, n - 1);                                                   \
    return SS_OK;                                                                   \
  }                                                                                 \
  i32 __kiv##P##QSortStep(i64 n, T* values, i64 stride) {                           \
    quick_sort(Series<T>(values, stride), 0, n - 1);                                \
    return SS_OK;                                                                   \
  }
SS_PRECISIONS(SS_DEFINE)
