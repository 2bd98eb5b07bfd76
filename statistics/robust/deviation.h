// The centres of variables, and those of their values' distances from them: with medians or with means.
#pragma once
#include "statistics/registers.h"
#include "statistics/robust/requests.h"

// The variables lie in rows. `room` has as many values, and may be where they are. The first centres may be given.
template <class T, class FindCentres>
i32 find_deviations(const Observations<T>& x, const FindCentres& find_centres, bool are_given, T* room, T* centres,
                    T* deviations, const SSServices* services) {
  if (!are_given) {
    if (const i32 status = find_centres(x, centres, services); status < 0) return status;
  }
  for (i64 i = 0; i < x.p; ++i) {
    const T *const values = x.x + i * x.n, centre = centres[i];
    T* const distances = room + i * x.n;
    for_elements<T>(x.n, [=](auto at) { at.store(distances, abs(at.load(values) - all(centre))); });
  }
  return find_centres({room, x.p, x.n, true, x.weights}, deviations, services);
}
