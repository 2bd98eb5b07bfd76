// Box and Muller's transform: uniform numbers u, v give two Gaussian ones, sqrt(-2 ln u) times the sine and the cosine
// of the angle 2 pi v.
#pragma once
#include "random/distributions/frame.h"

template <class T> constexpr T two_pi = T(6.283185307179586);

// Turns each u into its radius.
template <class T> void radii(int n, T* u) {
  pux::Ln(n, u, u);
  for (int i = 0; i < n; ++i) u[i] *= -2;
  pux::Sqrt(n, u, u);
}
