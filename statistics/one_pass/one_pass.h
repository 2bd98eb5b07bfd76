// The one-pass method: after each observation the state is that of all observations so far. These are the updates of
// Welford and West, and of Pébay for orders 3 and 4.
#pragma once
#include "statistics/basic/state.h"

// Folds the observations from `first` to before `end` into a state. The orders are {1, 1}, {1, 2}, {2, 2} or {4, 4}.
// Keeps the cross-products too if the state has some.
template <class T> void fold_one_pass(const Observations<T>& x, i64 first, i64 end, Orders orders, State<T>& state);

// How many observations are folded at a time.
inline constexpr int one_pass_block = 64;

// The most registers of variables that are taken at once.
inline constexpr int one_pass_registers = 5;

// The room that a state with cross-products has for them, in values: two copies of a block, in whole registers.
inline i64 one_pass_room(i64 p) {
  constexpr int lanes = Lanes<float>::count;
  return 2 * one_pass_block * ((p + lanes - 1) / lanes * lanes);
}
