// What the methods of basic statistics fold observations into.
#pragma once
#include <algorithm>

#include "statistics/task/task.h"

// The observations of a task: row by row, each with all of one variable, or column by column, each with one of all.
template <class T> struct Observations {
  const T* x;
  i64 p, n;  // variables, observations
  bool rows;
  const T* weights;  // or null

  // How many columns the cache holds while all their variables take their turn.
  i64 cached_columns() const { return std::max<i64>(0x4000 / (p * sizeof(T)), 16); }
};

// Which orders a method keeps: raw moments from 1 to `raw`, central sums from 2 to `central`.
struct Orders {
  int raw, central;
};

// The statistics of the observations folded so far. A new state holds zeros.
template <class T> struct alignas(64) State {
  T weight;          // sum of the weights, which are 1 where there are none
  T weight_2;        // sum of their squares
  T* moment[7];      // raw moments 1 to 4 and central sums 2 to 4, each with a value for every variable
  T* cross_product;  // p by p sums of w (x_i - mean_i) (x_j - mean_j), of which only those with j <= i count; or null
  T* room;           // to work in

  T* mean() const { return moment[0]; }
  T* raw(int order) const { return moment[order - 1]; }      // averages of w x^order
  T* central(int order) const { return moment[order + 2]; }  // sums of w (x - mean)^order
};
