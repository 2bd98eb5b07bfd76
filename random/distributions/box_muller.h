// Box and Muller's transform: uniform numbers u, v give two Gaussian ones, sqrt(-2 ln u) times the sine and the cosine
// of the angle 2 pi v.
#pragma once
#include <numbers>

#include "random/distributions/frame.h"

template <class T> constexpr T two_pi = 2 * std::numbers::pi_v<T>;

// Turns each u into its radius.
template <class T> void radii(int n, T* u) {
  pux::Ln(n, u, u);
  for (int i = 0; i < n; ++i) u[i] *= -2;
  pux::Sqrt(n, u, u);
}

// Writes 2 n Gaussian numbers to r, of n numbers u and n angles. It overwrites those, and n `sines`.
template <class T> void box_muller(int n, T* u, T* angles, T* sines, T* r) {
  T* const cosines = angles;
  pux::SinCos(n, angles, sines, cosines);
  radii(n, u);
  for (int i = 0; i < n; ++i) {
    r[2 * i] = u[i] * sines[i];
    r[2 * i + 1] = u[i] * cosines[i];
  }
}
