// A first robust look at observations.
#pragma once
#include "statistics/basic/state.h"
#include "support/qor_core.h"

// Finds the squares of the observations' distances from their middle, along directions in which the variables hardly
// correlate. Returns an SSStatus.
template <class T> i32 find_orthogonalized_distances(const Observations<T>& x, T* squares, const SSServices* services);
