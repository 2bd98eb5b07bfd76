// Rocke's translated biweight. The weight of a distance d is
//   1 for d < M,  (1 - ((d - M) / c)^2)^2 from M to M + c,  and 0 beyond.
#pragma once
#include "vector_math/lanes.h"

struct Biweight {
  double translation, width;  // M and c; a width of 0 is hard rejection

  template <class T> auto weights(Register<T> distances) const {
    const T M = T(translation), c = T(width), inverse = c > 0 ? 1 / c : T(1);
    const Register<T> u = (distances - all(M)) * all(inverse), root_of_weight = fma(-u, u, all(T(1)));
    return distances < M ? all(T(1)) : only(distances < M + c, root_of_weight * root_of_weight);
  }
};

// The one for p variables that has a given breakdown point, and gives a normal observation no weight with probability
// alpha.
Biweight find_biweight(double p, double breakdown, double alpha);
