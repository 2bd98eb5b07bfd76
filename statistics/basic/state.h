// What the methods of basic statistics fold observations into.
#pragma once
#include <algorithm>
#include <utility>

#include "statistics/symmetric_matrix.h"
#include "statistics/task/observations.h"

// Which orders a method keeps: raw moments from 1 to `raw`, central sums from 2 to `central`.
struct Orders {
  int raw, central;
  bool mean_is_given = false;
};

// The statistics of the observations folded so far. The type M of the cross-products may be narrower than that of the
// moments, T.
template <class T, class M = T> struct alignas(64) State {
  using Value = T;
  using MatrixValue = M;
  static constexpr int raw_orders = 4, central_orders = 3, arrays = raw_orders + central_orders;

  T weight;    // W, the sum of the weights, which are 1 where there are none
  T weight_2;  // W2, the sum of their squares
  T *raw_moments[raw_orders], *central_sums[central_orders];  // p values each, one array behind the other
  M* cross_product;  // p by p sums of w (x_i - mean_i) (x_j - mean_j), of which only those with j <= i count; or null
  T* room;           // p values to work in
  M* matrix_room;    // and what cross-products take
  M* part;           // if M is narrower, room for the moments of a part of the observations

  T* mean() const { return raw(1); }
  T* raw(int order) const { return raw_moments[order - 1]; }       // averages of w x^order, for orders 1 to 4
  T* central(int order) const { return central_sums[order - 2]; }  // sums of w (x - mean)^order, for orders 2 to 4
  // For two-pass matrices without central moments, the sums of w (x - mean) are in their place. They merge and scale
  // alike.
  T* distances() const { return central(2); }

  // Puts the moments of p variables into memory, and returns the end.
  T* set_arrays(T* memory, i64 p) {
    for (T*& array : raw_moments) array = std::exchange(memory, memory + p);
    for (T*& array : central_sums) array = std::exchange(memory, memory + p);
    return memory;
  }

  // The state of variable i alone. It shares the arrays, and has no cross-products.
  State variable(i64 i) const {
    State s = *this;
    for (T*& array : s.raw_moments) array += i;
    for (T*& array : s.central_sums) array += i;
    s.cross_product = nullptr;
    return s;
  }

  // All becomes zero, but for a mean that is given.
  template <class Given> void clear_moments(i64 p, const Given* given_mean) {
    weight = weight_2 = 0;
    std::fill_n(mean(), arrays * p, T(0));
    if (given_mean) std::copy_n(given_mean, p, mean());
  }
  void clear_cross_product(i64 p) {
    if (cross_product) std::fill_n(cross_product, p * p, M(0));
  }

  // Becomes the state that weights `factor` times as large would have led to.
  void scale_weights(i64 p, T factor) {
    weight *= factor;
    weight_2 = weight_2 * factor * factor;
    for (int order = 2; order <= 4; ++order) {
      for (i64 i = 0; i < p; ++i) central(order)[i] *= factor;
    }
    if (cross_product) for_lower_triangle(p, [&](i64 i, i64 j) { cross_product[i * p + j] *= M(factor); });
  }
};

// A method of basic statistics: it folds the observations from `first` to before `end` into a state.
template <class T, class State>
using SSBasicKernel = void(const Observations<T>& x, i64 first, i64 end, Orders, State&);
