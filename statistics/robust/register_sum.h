// A sum over arrays that are taken register by register.
#pragma once
#include "statistics/registers.h"

template <class T> class RegisterSum {
  Register<T> sum_{};

 public:
  template <bool whole> void add(Elements<T, whole> at, Register<T> values) {
    if constexpr (!whole) values = Register<T>(Mask<T>(values) & Mask<T>(first(at.live * int(sizeof(T) / 4))));
    sum_ += values;
  }
  T total() const {
    T total = 0;
    for (int lane = 0; lane < Lanes<T>::count; ++lane) total += sum_[lane];
    return total;
  }
};
