// How far a float or a double is from an exact value.
#pragma once
#include "vector_math/function_test.h"

// An exact value, in a form with which many results are quickly compared. Errors count by `size`.
template <class T> class Due {
  using Limits = std::numeric_limits<T>;
  long double head_, rest_, size_, unit_;
  bool sign_counts_;

 public:
  Due(const Real& value, const Real& size)
      : head_(value.toLDouble()),
        rest_(std::isfinite(head_) ? (value - head_).toLDouble() : 0),
        size_(size.toLDouble(MPFR_RNDZ)),
        sign_counts_(value != 0 && size == abs(value)) {
    int exponent = size_ > 0 ? std::ilogb(size_) : Format<T>::min_exponent;
    unit_ =
        std::ldexp(Limits::epsilon() * 1.0L, std::clamp(exponent, Format<T>::min_exponent, Format<T>::max_exponent));
  }

  // Flushing changes no result that is near it.
  bool survives_flushing() const { return head_ == 0 ? !sign_counts_ : !(std::abs(head_) < 1.01L * Limits::min()); }

  // In units of the last place. An infinity stands for all numbers beyond the largest binade. A NaN where none is due,
  // or none where one is, and a zero of the wrong sign are infinitely wrong.
  double ulps(T got) const {
    if (std::isnan(got) || std::isnan(head_)) return std::isnan(got) == std::isnan(head_) ? 0 : INFINITY;
    if (got == 0 && sign_counts_ && std::signbit(got) != std::signbit(head_)) return INFINITY;
    long double value = got;
    if (std::isinf(got)) {
      value = std::copysign(std::ldexp(2.0L, Format<T>::max_exponent), value);
      if (head_ / value >= 1 || T(head_) == got) return 0;
    }
    return double(std::abs((value - head_) - rest_) / unit_);
  }

  // Where the result is subnormal, rounding alone can cost more than any bound: there one unit isn't counted.
  double relative(T got) const {
    double units = ulps(got);
    if (units == 0 || std::isinf(units)) return units;
    double forgiven = size_ < Limits::min() ? 1 : 0;
    return double(std::max(units - forgiven, 0.0) * unit_ / size_);
  }
};
