// The next representable number from a towards b. Patterns of one sign are ordered like the magnitudes, so it's one
// pattern up or down.
#include <bit>
#include <cmath>
#include <limits>

#include "vector_math/exports.h"
#include "vector_math/rare.h"

namespace {

template <class T> struct NextAfter : Binary<T> {
  static constexpr const char* name = sizeof(T) == 4 ? "vsNextAfter" : "vdNextAfter";
  using Limits = std::numeric_limits<T>;
  using Signed = ElementOf<Mask<T>>;
  static constexpr Signed least_normal = pattern(Limits::min()), largest = pattern(Limits::max());
  static constexpr Signed magnitude = ~Format<T>::sign_mask;

  Mask<T> lanes(Register<T> a, Register<T> b, Register<T>& y) const {
    Mask<T> from = Mask<T>(a), to = Mask<T>(b), size = from & magnitude;
    Mask<T> towards_zero = (from > to) | ((from ^ to) < 0);
    Mask<T> step = from == to ? Mask<T>{} : towards_zero | 1;  // 0, -1 or 1
    y = Register<T>(Patterns<T>(from) + Patterns<T>(step));
    return (size <= least_normal) | (size >= largest) | (b != b);  // of all others the result is normal too
  }

  int rare(T a, T b, T& y) const {
    if (a == b || std::isunordered(a, b)) {
      y = a == b ? b : first_nan(a, b);
      return PUX_STATUS_OK;
    }
    // Where subnormals count as zeros, single precision starts from zero and double precision from the number.
    Signed from = Signed(pattern(a)), to = Signed(pattern(b));
    if (sizeof(T) == 4 ? a == 0 : has_zero_pattern(a)) {
      y = std::copysign(Limits::denorm_min(), b);
      return PUX_STATUS_UNDERFLOW;
    }

    bool towards_zero = from > to || (from ^ to) < 0;
    Signed next = from + (towards_zero ? -1 : 1), size = next & magnitude;
    y = std::bit_cast<T>(next);
    return size > largest ? PUX_STATUS_OVERFLOW : size < least_normal ? PUX_STATUS_UNDERFLOW : PUX_STATUS_OK;
  }
};

}  // namespace

PUX_ONE_KERNEL(PUX_BINARY, s, NextAfter, NextAfter<float>, 1.149)
PUX_ONE_KERNEL(PUX_BINARY, d, NextAfter, NextAfter<double>, 2.501)
