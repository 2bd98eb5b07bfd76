// Cross-products of observations, for the methods whose own sums hold none.
#pragma once
#include <algorithm>
#include <cmath>

#include "statistics/basic/state.h"
#include "statistics/registers.h"
#include "support/qor_blas.h"

// Adds f d_i d_j to each element with j <= i.
template <class T> void add_product(T* matrix, i64 p, T f, const T* d) {
  for (i64 i = 0; i < p; ++i) {
    T* const row = matrix + i * p;
    const T fd = f * d[i];
    for_elements<T>(i + 1, [=](auto at) { at.store(row, fma(all(fd), at.load(d), at.load(row))); });
  }
}

// The room that add_cross_products takes, in values.
inline i64 cross_product_room(i64 p, i64 count) { return count * (p + 1); }

// Adds the products of the observations' distances from `centre`. Unlike those of the observations themselves, they
// lose no digits where the mean is large. What are rows here are columns to BLAS, so that our lower triangle is its
// upper.
template <class T>
void add_cross_products(const Observations<T>& x, i64 first, i64 end, const T* centre, T* room, T* matrix) {
  const i64 p = x.p, count = end - first;
  T *const roots = room, *const distances = room + count;
  // Both factors of a product get the root of the weight. Negative weights take a turn of their own.
  auto add = [&](T sign) {
    if (x.weights) {
      for (i64 j = 0; j < count; ++j) roots[j] = std::sqrt(std::max(sign * x.weights[first + j], T(0)));
    } else {
      for_elements<T>(count, [=](auto at) { at.store(roots, all(T(1))); });
    }
    for (i64 i = 0; i < p; ++i) {
      const T *const from = x.rows ? x.x + i * x.n + first : x.x + first * p + i, c = centre[i];
      T* const to = distances + i * count;
      for_elements<T>(count, [=](auto at) {
        const Register<T> v = x.rows ? at.load(from) : at.load(from, p), root = at.load(roots);
        at.store(to, if_weighted(root, (v - all(c)) * root));
      });
    }
    const T one = 1;
    by_precision<T>(qor_blas_xssyrk, qor_blas_xdsyrk)("u", "t", &p, &count, &sign, distances, &count, &one, matrix, &p);
  };
  add(1);
  if (x.weights && std::any_of(x.weights + first, x.weights + end, [](T w) { return w < 0; })) add(-1);
}
