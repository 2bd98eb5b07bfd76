// The next representable number from a towards b. Patterns of one sign are ordered like the magnitudes, so it's one
// pattern up or down.
#include <bit>
#include <cmath>
#include <limits>

#include "vector_math/exports.h"

namespace {

template <class T> struct NextAfter : Binary<T> {
  static constexpr const char* name = sizeof(T) == 4 ? "vsNextAfter" : "vdNextAfter";
  using Pattern = std::conditional_t<sizeof(T) == 4, i32, i64>;
  using Patterns = std::conditional_t<sizeof(T) == 4, U8, U4>;
  static constexpr Pattern smallest = std::bit_cast<Pattern>(std::numeric_limits<T>::min()),
                           largest = std::bit_cast<Pattern>(std::numeric_limits<T>::max()), infinite = largest + 1,
                           magnitude = std::numeric_limits<Pattern>::max();

  Mask<T> lanes(Register<T> a, Register<T> b, Register<T>& y) const {
    Mask<T> from = Mask<T>(a), to = Mask<T>(b), size = from & magnitude;
    Mask<T> down = (from > to) | ((from ^ to) < 0);
    y = Register<T>(Patterns(from) + Patterns(from == to ? Mask<T>{} : down | 1));
    return (size <= smallest) | (size >= largest) | (b != b);  // of all others the result is normal too
  }

  int rare(T a, T b, T& y) const {
    if (a == b) return y = b, PUX_STATUS_OK;
    if (std::isnan(a) || std::isnan(b)) return y = (std::isnan(a) ? a : b) * 1, PUX_STATUS_OK;
    Pattern from = std::bit_cast<Pattern>(a), to = std::bit_cast<Pattern>(b);
    // Where subnormals count as zeros, single precision starts from zero and double precision from the number.
    bool zero = sizeof(T) == 4 ? a == 0 : (from & magnitude) == 0;
    if (zero) return y = std::copysign(std::numeric_limits<T>::denorm_min(), b), PUX_STATUS_UNDERFLOW;

    Pattern next = from + (from > to || (from ^ to) < 0 ? -1 : 1), size = next & magnitude;
    y = std::bit_cast<T>(next);
    return size == infinite ? PUX_STATUS_OVERFLOW : size < smallest ? PUX_STATUS_UNDERFLOW : PUX_STATUS_OK;
  }
};

}  // namespace

PUX_ONE_KERNEL(PUX_BINARY, s, NextAfter, NextAfter<float>, 1.149)
PUX_ONE_KERNEL(PUX_BINARY, d, NextAfter, NextAfter<double>, 2.501)
