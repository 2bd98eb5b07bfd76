// The methods that add up powers: each sum grows by one observation after the other, in their order. States are of the
// observations' type, or State<double, float>, to which floats are added in parts.
#pragma once
#include "statistics/basic/state.h"

// The fast method: raw moments up to orders.raw.
template <class T, class State> void fold_fast(const Observations<T>& x, i64 first, i64 end, Orders orders, State& s);

// The two-pass method: central sums about the mean that is given, and raw moments if orders.raw > 1.
template <class T, class State>
void fold_two_pass(const Observations<T>& x, i64 first, i64 end, Orders orders, State& s);

// The two-pass method for matrices without central moments: the sums of w (x - mean), the distances, by which matrices
// move from one given mean to another; and raw moments if orders.raw > 1. For {1, 3} the distance is 0 about 2, and 2
// about 1.
template <class T, class State>
void fold_distances(const Observations<T>& x, i64 first, i64 end, Orders orders, State& s);
