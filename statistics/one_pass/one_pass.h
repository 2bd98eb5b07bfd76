// The one-pass method: after each observation the state is that of all observations so far.
#pragma once
#include "statistics/basic/state.h"

// Folds the observations from `first` to before `end` into a state. The orders are {1, 1}, {1, 2}, {2, 2} or {4, 4}.
// Keeps the cross-products too if the state has some.
template <class T, bool rows, bool weighted>
void fold_one_pass(const Observations<T>& x, i64 first, i64 end, Orders orders, State<T>& state);

#define SS_ONE_PASS(EXTERN, T, rows, weighted) \
  EXTERN template void fold_one_pass<T, rows, weighted>(const Observations<T>&, i64, i64, Orders, State<T>&);
#define SS_ONE_PASS_LAYOUTS(EXTERN, T) \
  SS_ONE_PASS(EXTERN, T, true, false)  \
  SS_ONE_PASS(EXTERN, T, true, true) SS_ONE_PASS(EXTERN, T, false, false) SS_ONE_PASS(EXTERN, T, false, true)
SS_ONE_PASS_LAYOUTS(extern, float)
SS_ONE_PASS_LAYOUTS(extern, double)
