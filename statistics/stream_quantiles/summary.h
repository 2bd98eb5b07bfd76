// Greenwald and Khanna's summaries: few values that stand for many, in ascending order.
#pragma once
#include <algorithm>

#include "support/integers.h"

// A value and the lowest and the highest rank that it may have among all, counted from 1.
template <class T> struct Ranked {
  T value;
  i64 rmin, rmax;
};

// Merges two summaries. Of equal values those of `a` come first. An item comes after all that the other summary's last
// item stood for, and before its next item.
template <class T> void merge(const Ranked<T>* a, i64 a_count, const Ranked<T>* b, i64 b_count, Ranked<T>* to) {
  const Ranked<T>*const a_end = a + a_count, *const b_end = b + b_count;
  i64 a_rmin = 0, b_rmin = 0;  // of the items taken last
  while (a < a_end && b < b_end) {
    // Which one it will be can't be foreseen, so there is no branch.
    const bool second = b->value < a->value;
    const i64 rmax = a->rmax + b->rmax - 1;
    a_rmin += (a->rmin - a_rmin) * !second;
    b_rmin += (b->rmin - b_rmin) * second;
    *to++ = {std::min(a->value, b->value), a_rmin + b_rmin, rmax};
    a += !second;
    b += second;
  }
  auto add_rest = [&](const Ranked<T>* rest, const Ranked<T>* end, i64 rmin, i64 rmax) {
    for (; rest < end; ++rest) *to++ = {rest->value, rest->rmin + rmin, rest->rmax + rmax};
  };
  add_rest(a, a_end, b_rmin, b_count > 0 ? b_end[-1].rmax : 0);
  add_rest(b, b_end, a_rmin, a_count > 0 ? a_end[-1].rmax : 0);
}

// Keeps every second item: `count` of them.
template <class T> void compress(const Ranked<T>* from, i64 count, Ranked<T>* to) {
  for (i64 i = 0; i < count; ++i) to[i] = from[2 * i];
}

// The summary that holds all of some sorted values.
template <class T> void rank_all(const T* values, i64 count, Ranked<T>* to) {
  for (i64 i = 0; i < count; ++i) to[i] = {values[i], i + 1, i + 1};
}
