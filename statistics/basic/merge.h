// The states of two threads as one.
#pragma once
#include "statistics/basic/cross_products.h"

// Adds the statistics of b to those of a.
template <class T> void merge(const State<T>& b, i64 p, Orders orders, State<T>& a) {
  if (b.weight == 0) return;
  const T wa = a.weight, wb = b.weight, r = 1 / (wa + wb), f = wa * wb * r;
  T* const distance = a.room;
  for (i64 i = 0; i < p; ++i) distance[i] = b.mean()[i] - a.mean()[i];

  if (a.cross_product) {
    T *const sums = a.cross_product, *const more = b.cross_product;
    for_elements<T>(p * p, [=](auto at) { at.store(sums, at.load(sums) + at.load(more)); });
    add_product(a.cross_product, p, f, distance);
  }
  for (i64 i = 0; i < p; ++i) {
    const T d = distance[i], dr = d * r;
    const T a2 = a.central(2)[i], b2 = b.central(2)[i], a3 = a.central(3)[i], b3 = b.central(3)[i];
    if (orders.central >= 4) {
      a.central(4)[i] += b.central(4)[i] + f * (wa * wa - wa * wb + wb * wb) * d * d * dr * dr +
                         6 * dr * dr * (wa * wa * b2 + wb * wb * a2) + 4 * dr * (wa * b3 - wb * a3);
    }
    if (orders.central >= 3) a.central(3)[i] += b3 + f * (wa - wb) * d * d * dr + 3 * dr * (wa * b2 - wb * a2);
    if (orders.central >= 2) a.central(2)[i] += b2 + f * d * d;
  }
  for (int k = 1; k <= orders.raw; ++k) {
    if (a.raw(k) == b.raw(k)) continue;  // the two-pass method's mean, which all threads share
    for (i64 i = 0; i < p; ++i) a.raw(k)[i] = (wa * a.raw(k)[i] + wb * b.raw(k)[i]) * r;
  }
  a.weight += b.weight;
  a.weight_2 += b.weight_2;
}
