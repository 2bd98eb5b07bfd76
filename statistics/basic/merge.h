// Two states as one, by the pairwise formulas of Chan, Golub and LeVeque for order 2 and of Pébay for orders 3 and 4.
#pragma once
#include "statistics/basic/cross_products.h"
#include "statistics/ranges.h"

// Adds the statistics of b to those of a, in the precision of a.
template <class T, class M, class B, class N> void merge(const State<B, N>& b, i64 p, Orders orders, State<T, M>& a) {
  if (b.weight == 0) return;
  // Only the ratio of the weights counts, so they are scaled to keep their powers in range. f = Wa Wb / (Wa + Wb)
  const T scale = scale_to_one<T>(a.weight + b.weight);
  const T wa = a.weight * scale, wb = b.weight * scale, r = 1 / (wa + wb), f = a.weight * wb * r;
  T* const distance = a.room;
  for (i64 i = 0; i < p; ++i) distance[i] = b.mean()[i] - a.mean()[i];

  // C = Ca + Cb + f d d'
  if (a.cross_product) {
    for_lower_triangle(p, [&](i64 i, i64 j) { a.cross_product[i * p + j] += b.cross_product[i * p + j]; });
    std::copy_n(distance, p, a.matrix_room);
    add_product(a.cross_product, p, M(f), a.matrix_room);
  }
  for (i64 i = 0; i < p && orders.central >= 2; ++i) {
    const T d = distance[i], dr = d * r;
    const T a2 = a.central(2)[i], b2 = b.central(2)[i], a3 = a.central(3)[i], b3 = b.central(3)[i];
    // S4 = a4 + b4 + f d^4 (wa^2 - wa wb + wb^2) r^2 + 6 d^2 (wa^2 b2 + wb^2 a2) r^2 + 4 d (wa b3 - wb a3) r
    if (orders.central >= 4) {
      a.central(4)[i] += b.central(4)[i] + f * (wa * wa - wa * wb + wb * wb) * d * d * dr * dr +
                         6 * dr * dr * (wa * wa * b2 + wb * wb * a2) + 4 * dr * (wa * b3 - wb * a3);
    }
    // S3 = a3 + b3 + f d^3 (wa - wb) r + 3 d (wa b2 - wb a2) r
    if (orders.central >= 3) a.central(3)[i] += b3 + f * (wa - wb) * d * d * dr + 3 * dr * (wa * b2 - wb * a2);
    // S2 = a2 + b2 + f d^2
    a.central(2)[i] += b2 + f * d * d;
  }
  for (int k = orders.mean_is_given ? 2 : 1; k <= orders.raw; ++k) {
    for (i64 i = 0; i < p; ++i) a.raw(k)[i] = (wa * a.raw(k)[i] + wb * b.raw(k)[i]) * r;
  }
  a.weight += b.weight;
  a.weight_2 += b.weight_2;
}
