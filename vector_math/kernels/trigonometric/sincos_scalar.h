// The sine and cosine of one large angle, for the elements that enhanced performance leaves.
#pragma once

inline namespace trigonometric {

struct SineCosine {
  double sine, cosine;
};

// For a finite x with |x| >= 2^23.
SineCosine sincos_scalar(double x);

}  // namespace trigonometric
