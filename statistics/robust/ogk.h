// The orthogonalized Gnanadesikan-Kettenring (OGK) estimate of Maronna and Zamar, which the TBS estimator starts from.
#pragma once
#include "statistics/task/observations.h"

// Finds the squares of the observations' robust distances from their centre. Returns an SSStatus.
template <class T> i32 _vSSComputeOGKMethod(const Observations<T>& x, T* squares, const SSServices* services);
