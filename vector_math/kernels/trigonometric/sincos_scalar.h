#pragma once

inline namespace trigonometric {

// The sine and cosine of one finite number of any size, for elements that vector paths leave.
struct SineCosine {
  double sine, cosine;
};
SineCosine sincos_scalar(double x);

}  // namespace trigonometric
