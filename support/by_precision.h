// Choosing between routines for floats and for doubles.
#pragma once
#include <type_traits>

// The one of two twin routines that works in precision T: by_precision<T>(qor_blas_sgemm, qor_blas_dgemm)(...).
template <class T, class Single, class Double> constexpr auto by_precision(Single* single, Double* twin) {
  if constexpr (std::is_same_v<T, float>) {
    return single;
  } else {
    return twin;
  }
}
