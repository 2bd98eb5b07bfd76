// Mahalanobis distances: of observations x from a centre c, the root of (x - c)' S (x - c).
#pragma once
#include <cmath>
#include <limits>

#include "statistics/task/observations.h"
#include "support/resources.h"

// An observation whose distance is no number, as that of an infinite one may be, lies beyond all others.
template <class T> T infinite_if_nan(T distance) {
  return std::isnan(distance) ? std::numeric_limits<T>::infinity() : distance;
}

template <class T> struct Metric {
  const T* centre;
  const T* inverse;  // S, the inverse covariance: p by p, of which only elements (i, k) with k >= i are read
};

// So many registers of observations go together, so that no sum waits for its last term.
inline constexpr int distance_registers = 8;

// How many values of room let distances be found fastest; Lanes<T>::count p are enough.
template <class T> i64 good_room(i64 p) { return distance_registers * Lanes<T>::count * p; }

// Finds the distances of observations [first, end). The result doesn't depend on the room.
template <class T>
void find_distances(const Observations<T>& x, Metric<T> metric, i64 first, i64 end, T* room, i64 room_length,
                    T* distances);

// As many threads as pay for all observations.
template <class T> Threads distance_threads(const Observations<T>& x, const SSServices* services) {
  constexpr i64 fewest_values = 10'000;
  return Threads(services, x.n * x.p < fewest_values ? 1 : x.n);
}

// Finds all distances. Each thread has good_room.
template <class T>
void find_distances(const Observations<T>& x, Metric<T> metric, const Threads& threads, T* rooms, T* distances) {
  const i64 room = good_room<T>(x.p);
  threads.on_each([&](i64 thread) {
    const auto [first, end] = x.share(thread, threads.count());
    find_distances(x, metric, first, end, rooms + thread * room, room, distances + first);
  });
}
