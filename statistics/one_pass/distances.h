// Cross-products by the one-pass method.
#pragma once
#include <algorithm>

#include "statistics/one_pass/one_pass.h"
#include "statistics/registers.h"

// How far each observation of a block lies from the mean of all before it, once plain and once times the factor that
// its products have. The distances of doubles lie so:
//
//   variables     0 to 3   0 to 3   ...   0 to 3   4 to 7   4 to 7   ...
//   observation   0        1        ...   63       0        1        ...
template <class T> class Distances {
  static constexpr int lanes = Lanes<T>::count, rows = 4;  // of a tile, whose sums stay in registers
  T *plain_, *scaled_;
  i64 p_;

  // Adds the products to some rows of the matrix, from `row` on, and C registers from `column` on. Rows below the last
  // repeat it.
  template <int C> void add_tile(int count, i64 row, i64 column, T* matrix) const {
    Register<T> sums[rows][C];
    const T *distance[rows], *const scaled = scaled_ + column * one_pass_block;
    T* to[rows];
#pragma GCC unroll 4
    for (int r = 0; r < rows; ++r) {
      const i64 i = std::min(row + r, p_ - 1);
      distance[r] = plain_ + i / lanes * lanes * one_pass_block + i % lanes;
      to[r] = matrix + i * p_ + column;
      for (int c = 0; c < C; ++c) sums[r][c] = load_some(to[r] + c * lanes, p_ - column - c * lanes);
    }
    for (int at = 0; at < count * lanes; at += lanes) {
      for (int c = 0; c < C; ++c) {
        const Register<T> d = Lanes<T>::load(scaled + c * lanes * one_pass_block + at);
#pragma GCC unroll 4
        for (int r = 0; r < rows; ++r) sums[r][c] = fma(d, all(distance[r][at]), sums[r][c]);
      }
    }
#pragma GCC unroll 4
    for (int r = 0; r < rows; ++r) {
      for (int c = 0; c < C; ++c) store_some(to[r] + c * lanes, p_ - column - c * lanes, sums[r][c]);
    }
  }

 public:
  Distances(T* room, i64 p) : plain_(room), scaled_(room + one_pass_room(p) / 2), p_(p) {}

  // Those of observation j in the variables of a register from i on.
  void set(i64 i, int j, Register<T> d, Register<T> factor) const {
    const i64 at = i * one_pass_block + j * lanes;
    Lanes<T>::store(plain_ + at, d);
    Lanes<T>::store(scaled_ + at, factor * d);
  }

  // Adds the products of `count` observations, one after the other, to the lower triangle.
  void add_products(int count, T* matrix) const {
    for (i64 column = 0; column < p_; column += 2 * lanes) {
      for (i64 row = column; row < p_; row += rows) {
        column + lanes < p_ ? add_tile<2>(count, row, column, matrix) : add_tile<1>(count, row, column, matrix);
      }
    }
  }
};
