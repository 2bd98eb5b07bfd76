// Hoare's quicksort and selection, for what the radix sorts can't do: values with a stride or with companions, no
// room for a buffer, or only one value wanted.
#pragma once
#include <algorithm>
#include <utility>

#include "statistics/order/series.h"
#include "statistics/task/task.h"

// The arrays below are pointers or series.

inline constexpr int exchanged_block = 64;

// Begins the exchanges of a partition, while whole blocks lie between i and j. Returns how far they have come. Which
// items are to move can't be foreseen, so their places are noted first, without a branch, as Edelkamp and Weiß do it.
// Sorted and constant arrays gain nothing by that, and leave it after one round.
template <class Array> [[gnu::noinline]] std::pair<i64, i64> exchange_blocks(Array a, i64 i, i64 j) {
  const auto pivot = a[i];
  std::uint8_t left[exchanged_block], right[exchanged_block];  // distances from i and j
  int left_at = 0, left_end = 0, right_at = 0, right_end = 0;
  while (j - i > 2 * exchanged_block) {
    if (left_at == left_end) {
      left_at = left_end = 0;
      for (int k = 1; k <= exchanged_block; ++k) {
        left[left_end] = std::uint8_t(k);
        left_end += !(a[i + k] < pivot);
      }
    }
    if (right_at == right_end) {
      right_at = right_end = 0;
      for (int k = 1; k <= exchanged_block; ++k) {
        right[right_end] = std::uint8_t(k);
        right_end += !(a[j - k] > pivot);
      }
    }
    const bool gains_nothing = left_end % exchanged_block == 0 && right_end % exchanged_block == 0;
    for (int count = std::min(left_end - left_at, right_end - right_at); count > 0; --count) {
      std::swap(a[i + left[left_at++]], a[j - right[right_at++]]);
    }
    if (left_at == left_end) i += exchanged_block;
    if (right_at == right_end) j -= exchanged_block;
    if (gains_nothing) break;
  }
  // One of the blocks may have been exchanged only in part. Up to its last exchange it is done, so i or j moves there.
  if (left_at > 0 && left_at < left_end) i += left[left_at - 1];
  if (right_at > 0 && right_at < right_end) j -= right[right_at - 1];
  return {i, j};
}

// Partitions a range of three items or more about the median of three: then none before the result's first is greater
// than it, none from its second on is less, and those between them, if any, equal it.
template <class Array> std::pair<i64, i64> partition(Array a, i64 first, i64 last) {
  using std::swap;
  swap(a[first + (last - first) / 2], a[first + 1]);
  if (a[first] > a[last]) swap(a[first], a[last]);
  if (a[first + 1] > a[last]) swap(a[first + 1], a[last]);
  if (a[first] > a[first + 1]) swap(a[first], a[first + 1]);
  const auto pivot = a[first + 1];  // the items around it stop the scans, even where some are NaNs
  i64 i = first + 1, j = last;
  if (j - i > 2 * exchanged_block) {
    const auto [left, right] = exchange_blocks(a, i, j);
    i = left;
    j = right;
  }
  for (;;) {
    do ++i;
    while (a[i] < pivot);
    do --j;
    while (a[j] > pivot);
    if (j < i) break;
    swap(a[i], a[j]);
  }
  a[first + 1] = a[j];
  a[j] = pivot;
  return {j, i};
}

template <class Array> void insertion_sort(Array a, i64 first, i64 last) {
  for (i64 next = first + 1; next <= last; ++next) {
    const auto item = a[next];
    i64 i = next;
    for (; i > first && a[i - 1] > item; --i) a[i] = a[i - 1];
    a[i] = item;
  }
}

template <class Array> void quick_sort(Array a, i64 first, i64 last) {
  constexpr i64 longest_insertion = 7;
  while (last - first >= longest_insertion) {
    const auto [j, i] = partition(a, first, last);
    // The smaller part first, so that no more than log2(n) calls are ever open.
    if (last - i + 1 < j - first) {
      quick_sort(a, i, last);
      last = j - 1;
    } else {
      quick_sort(a, first, j - 1);
      first = i;
    }
  }
  insertion_sort(a, first, last);
}
