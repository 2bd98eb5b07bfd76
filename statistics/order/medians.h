// Medians for the robust methods. Unlike the entries' quantiles they stay numbers if some of the values are NaNs: those
// have their places in the order.
#pragma once
#include "statistics/task/task.h"

// Of each variable of a task. NaNs stand before all numbers or behind them, by their sign.
template <class T> i32 ranked_medians(const SSTask& task, T* medians, const SSServices* services);

// Of weighted observations. NaNs stand behind all numbers.
template <class T> i32 ranked_weighted_medians(const SSTask& task, T* medians);
