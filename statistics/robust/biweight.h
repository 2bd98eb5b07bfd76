// The translated biweight: full weight for distances below a translation, none for those above it by a width.
#pragma once
#include "vector_math/lanes.h"

struct Biweight {
  double translation, width;  // without width, the weights are 1 and 0

  template <class T> auto weights(Register<T> distances) const {
    const T M = T(translation), c = T(width);
    const Register<T> u = (distances - all(M)) * all(1 / c), falling = fma(-u, u, all(T(1)));
    return distances < M ? all(T(1)) : distances < M + c ? falling * falling : Register<T>{};
  }
};

// The one for p variables that stands a share of `breakdown` outliers, and gives up observations of probability
// `alpha`.
Biweight find_biweight(double p, double breakdown, double alpha);
