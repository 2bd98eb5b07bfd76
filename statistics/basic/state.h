// What the methods of basic statistics fold observations into.
#pragma once
#include <algorithm>
#include <iterator>

#include "statistics/basic/matrix.h"

// The observations of a task: row by row, each with all of one variable, or column by column, each with one of all.
template <class T> struct Observations {
  const T* x;
  i64 p, n;  // variables, observations
  bool rows;
  const T* weights;  // or null

  T operator()(i64 i, i64 j) const { return x[rows ? i * n + j : j * p + i]; }  // variable i of observation j

  // How many columns the cache holds while all their variables take their turn.
  i64 cached_columns() const { return std::max<i64>(0x4000 / (p * sizeof(T)), 16); }
};

// Those of a task that has passed its checks.
template <class T> Observations<T> observations_of(const SSTask& task, const T* weights) {
  const bool rows = integer(task, task.observation_storage) & SS_STORAGE_ROWS;
  return {task.observations, variable_count(task), observation_count(task), rows, weights};
}

// Which orders a method keeps: raw moments from 1 to `raw`, central sums from 2 to `central`.
struct Orders {
  int raw, central;
  bool mean_is_given = false;
};

// The statistics of the observations folded so far. A new state holds zeros.
template <class T> struct alignas(64) State {
  T weight;          // sum of the weights, which are 1 where there are none
  T weight_2;        // sum of their squares
  T* moment[7];      // raw moments 1 to 4 and central sums 2 to 4: arrays of p values, one behind the other
  T* cross_product;  // p by p sums of w (x_i - mean_i) (x_j - mean_j), of which only those with j <= i count; or null
  T* room;           // to work in

  T* mean() const { return moment[0]; }
  T* raw(int order) const { return moment[order - 1]; }      // averages of w x^order
  T* central(int order) const { return moment[order + 2]; }  // sums of w (x - mean)^order

  // All becomes zero, but for a mean that is given.
  template <class Given> void clear_moments(i64 p, const Given* given_mean) {
    weight = weight_2 = 0;
    std::fill_n(moment[0], std::size(moment) * p, T(0));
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
