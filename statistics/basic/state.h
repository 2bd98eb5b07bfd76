// What the methods of basic statistics fold observations into.
#pragma once
#include <algorithm>

#include "statistics/symmetric_matrix.h"
#include "statistics/task/observations.h"

// Which orders a method keeps: raw moments from 1 to `raw`, central sums from 2 to `central`.
struct Orders {
  int raw, central;
  bool mean_is_given = false;
};

// The statistics of the observations folded so far.
template <class T> struct alignas(64) State {
  static constexpr int raw_orders = 4, central_orders = 3, arrays = raw_orders + central_orders;

  T weight;    // W, the sum of the weights, which are 1 where there are none
  T weight_2;  // W2, the sum of their squares
  T *raw_moments[raw_orders], *central_sums[central_orders];  // p values each, one array behind the other
  T* cross_product;  // p by p sums of w (x_i - mean_i) (x_j - mean_j), of which only those with j <= i count; or null
  T* room;           // to work in

  T* mean() const { return raw(1); }
  T* raw(int order) const { return raw_moments[order - 1]; }       // averages of w x^order, for orders 1 to 4
  T* central(int order) const { return central_sums[order - 2]; }  // sums of w (x - mean)^order, for orders 2 to 4

  // All becomes zero, but for a mean that is given.
  template <class Given> void clear_moments(i64 p, const Given* given_mean) {
    weight = weight_2 = 0;
    std::fill_n(mean(), arrays * p, T(0));
    if (given_mean) std::copy_n(given_mean, p, mean());
  }
  void clear_cross_product(i64 p) {
    if (cross_product) std::fill_n(cross_product, p * p, T(0));
  }

  // Becomes the state that weights `factor` times as large would have led to.
  void scale_weights(i64 p, T factor) {
    weight *= factor;
    weight_2 = weight_2 * factor * factor;
    for (int order = 2; order <= 4; ++order) {
      for (i64 i = 0; i < p; ++i) central(order)[i] *= factor;
    }
    if (cross_product) for_lower_triangle(p, [&](i64 i, i64 j) { cross_product[i * p + j] *= factor; });
  }
};

// A method of basic statistics: it folds the observations from `first` to before `end` into a state.
template <class T> using SSBasicKernel = void(const Observations<T>& x, i64 first, i64 end, Orders, State<T>&);
