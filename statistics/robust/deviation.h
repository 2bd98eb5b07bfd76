// The centre of a variable's values, and that of their distances from it: with medians or with means.
#pragma once
#include "statistics/registers.h"
#include "statistics/robust/requests.h"

// Needs room for n values, which may be that of the values themselves. The first centre may be given.
template <class T, class FindCentre>
i32 find_deviation(const Observations<T>& variable, const FindCentre& find_centre, bool is_given, T* room, T& centre,
                   T& deviation, const SSServices* services) {
  if (!is_given) {
    if (const i32 status = find_centre(variable, &centre, services); status < 0) return status;
  }
  for_elements<T>(variable.n, [=](auto at) { at.store(room, abs(at.load(variable.x) - all(centre))); });
  T result = 0;
  const i32 status = find_centre(one_variable<T>(room, variable.n, variable.weights), &result, services);
  if (status >= 0) deviation = result;
  return status;
}
