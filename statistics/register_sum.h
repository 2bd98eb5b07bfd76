// A sum over arrays that are taken register by register.
#pragma once
#include "statistics/ranges.h"
#include "statistics/registers.h"

// Gathers the sum in the lanes of one register and, for floats, empties these into a double at
// each multiple of 8192 elements, to which total() adds the last part.
template <class T> class RegisterSum {
  double of_earlier_parts_ = 0;
  Register<T> sum_{};

  T sum_of_lanes() const {
    T sum = 0;
    for (int lane = 0; lane < Lanes<T>::count; ++lane) sum += sum_[lane];
    return sum;
  }

 public:
  template <bool whole> void add(Elements<T, whole> at, Register<T> values) {
    if (sizeof(T) == 4 && at.i > 0 && at.i % longest_sum<T> == 0) {
      of_earlier_parts_ += sum_of_lanes();
      sum_ = Register<T>{};
    }
    // Lanes past the live ones mustn't count, whatever was computed in them.
    if constexpr (!whole) values = Register<T>(Mask<T>(values) & Mask<T>(first(at.live * int(sizeof(T) / 4))));
    sum_ += values;
  }
  T total() const { return T(of_earlier_parts_ + sum_of_lanes()); }
};
