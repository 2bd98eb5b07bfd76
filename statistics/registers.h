// Arrays taken register by register.
#pragma once
#include <algorithm>

#include "vector_math/lanes.h"

// The elements from i on that a register holds: all its lanes, or the first `live` of them.
template <class T, bool whole> struct Elements {
  i64 i;
  int live;

  Elements next(int registers) const { return {i + registers * Lanes<T>::count, live}; }
  Register<T> load(const T* array) const {
    if constexpr (whole) return Lanes<T>::load(array + i);
    return Lanes<T>::load(array + i, live, T(0));
  }
  // Elements that lie `stride` apart.
  Register<T> load(const T* array, i64 stride) const {
    return Lanes<T>::gather(
        [=, this](int lane) { return array[(i + (whole ? lane : std::min(lane, live - 1))) * stride]; });
  }
  void store(T* array, Register<T> value) const {
    if constexpr (whole) return Lanes<T>::store(array + i, value);
    Lanes<T>::store(array + i, live, value);
  }
};

// Calls f with each register's elements of arrays of n.
template <class T, class F> void for_elements(i64 n, F f) {
  constexpr int lanes = Lanes<T>::count;
  i64 i = 0;
  for (; i + lanes <= n; i += lanes) f(Elements<T, true>{i, lanes});
  if (i < n) f(Elements<T, false>{i, int(n - i)});
}

// x where the weight isn't zero, else 0: without weight even an infinity or a NaN doesn't count.
template <class V> V if_weighted(V weight, V x) { return only(weight != 0, x); }

// The first `live` elements, or a whole register if there are more.
template <class T> Register<T> load_some(const T* array, i64 live) {
  return live < Lanes<T>::count ? Lanes<T>::load(array, int(live), T(0)) : Lanes<T>::load(array);
}
template <class T> void store_some(T* array, i64 live, Register<T> value) {
  live < Lanes<T>::count ? Lanes<T>::store(array, int(live), value) : Lanes<T>::store(array, value);
}
