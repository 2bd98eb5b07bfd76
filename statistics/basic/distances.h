// By what two-pass matrices alone can be moved from one given mean to another: the sums of w (x - mean), the distances.
// For {1, 3} that is 0 about 2, which is their own mean, and 2 about 1.
#pragma once
#include "statistics/basic/power_sums.h"

// Folds observations into raw moments, like the fast method, and into the distances.
template <class T, class State>
void fold_distances(const Observations<T>& x, i64 first, i64 end, Orders orders, State& s) {
  const auto* const given = s.mean();
  auto* const distances = s.distances();
  // Meanwhile they are what the fast method keeps: the observations' own mean, or if W is 0, the sum of w x.
  State fast = s;
  fast.raw_moments[0] = distances;
  for (i64 i = 0; s.weight != 0 && i < x.p; ++i) distances[i] = distances[i] / s.weight + given[i];
  fold_fast(x, first, end, {orders.raw, 1}, fast);
  s.weight = fast.weight;
  s.weight_2 = fast.weight_2;
  for (i64 i = 0; s.weight != 0 && i < x.p; ++i) distances[i] = s.weight * (distances[i] - given[i]);
}
