// How each kind of local cubic spline chooses its derivative at an inner breakpoint.
//
// A kind has the least number of breakpoints that it takes; its `reach`, the number of intervals on either side that a
// derivative depends on; and the kind whose derivative it takes at the `Seam`, where a periodic function closes.
#pragma once
#include "data_fitting/views.h"
#include "vector_math/lanes.h"

inline namespace fitting {

// What a derivative may depend on: the widths h of the two intervals beside its breakpoint, and the slopes m of the two
// on either side. V is a number, or a register of them.
template <class V> struct Neighbourhood {
  V h_left, h_right;
  V m_far_left, m_left, m_right, m_far_right;
};

// The intervals that a thread builds in whole groups of eight, and all others: those of a small task, those at the ends
// of the grid, and those left over.
enum class Stretch { bulk, rest };

// Is a condition true of a number, or of all in a register?
inline bool is_true(bool condition) { return condition; }
inline bool is_true(I8 condition) { return bits(condition) == 0xFF; }

// |x|, but -0 stays.
template <class V> V magnitude(V x) { return x < V{} ? -x : x; }

struct Bessel {
  static constexpr i64 min_nx = 4, reach = 1;
  using Seam = Bessel;

  // The slope of the parabola through three points.
  template <class T, class V> static V derivative(const Neighbourhood<V>& a, Stretch) {
    return (a.h_right * a.m_left + a.h_left * a.m_right) / (a.h_left + a.h_right);
  }
};

struct Hyman {
  static constexpr i64 min_nx = 4, reach = 1;
  using Seam = Bessel;

  // Hyman's monotonicity filter on Bessel's derivative d: 0 at an extremum, else |d| <= 3 min(|m_left|, |m_right|).
  // Signs tell an extremum, as the product of two small slopes could vanish.
  template <class T, class V> static V derivative(const Neighbourhood<V>& a, Stretch stretch) {
    const auto is_peak = (a.m_left >= V{}) & (a.m_right <= V{}), is_trough = (a.m_left <= V{}) & (a.m_right >= V{});
    const V d = is_peak | is_trough ? V{} : Bessel::derivative<T>(a, stretch);
    const V left = magnitude(a.m_left), right = magnitude(a.m_right);
    const V limit = T(3) * (left < right ? left : right);
    const V limited = d < V{} ? -limit : limit;
    return magnitude(d) > limit ? limited : d;
  }
};

struct Akima {
  static constexpr i64 min_nx = 5, reach = 2;
  using Seam = Akima;

  // Akima's formula is 0 / 0 where the slopes don't change, and next to that it weighs their rounding errors. So
  // changes count as none if they add up to less than this. It is a slope in the units of the task, so where the slopes
  // themselves are small, the changes must also be less than a certain share of them.
  template <class T> static constexpr T threshold = T(is_double<T> ? 1e-10 : 1e-6);
  template <class T> static constexpr T share = T(is_double<T> ? 1e-6 : 1e-3);
  // Rounding errors of large slopes exceed the threshold, so changes below this share of the slopes count as none, too.
  template <class T> static constexpr T rounding_share = T(is_double<T> ? 1e-11 : 1e-4);

  // Each of the two slopes beside the breakpoint is weighted by how much the slopes change on the other side:
  //   left = |m_left - m_far_left|, right = |m_far_right - m_right|
  //   d = (right m_left + left m_right) / (left + right)
  // The slopes 1, 1, 2 and 5 give (3 * 1 + 0 * 2) / 3 = 1. Where none changes, d is the mean of m_left and m_right.
  template <class T, class V> static V derivative(const Neighbourhood<V>& a, Stretch stretch) {
    V left = magnitude(a.m_left - a.m_far_left);
    V right = magnitude(a.m_far_right - a.m_right);
    V sum = left + right;
    // A sum at the threshold, or one that is no number, counts as small in the bulk only. As a float the threshold lies
    // below 1e-6.
    auto small = is_double<T> ? sum < threshold<T> : sum <= threshold<T>;
    if (stretch == Stretch::bulk) small = !(sum > threshold<T>);
    const V slopes = abs(a.m_left) + abs(a.m_right);
    const auto unchanged = (small & !(sum > share<T> * slopes)) | (sum < rounding_share<T> * slopes);

    const V one = V{} + 1;
    if constexpr (!is_double<T>) {  // the products of small floats could vanish, and those of large ones overflow
      const V scale_up = small & !unchanged ? V{} + T(0x1p125) : one;
      left *= scale_up;
      right *= scale_up;
      const auto fits = right * abs(a.m_left) + left * abs(a.m_right) < T(INFINITY);
      if (!is_true(fits)) {
        const V scale_down = fits ? one : V{} + T(0x1p-125);
        left *= scale_down;
        right *= scale_down;
      }
      sum = left + right;
    }
    const V mean = (a.m_left + a.m_right) * T(0.5);
    return unchanged ? mean : (right * a.m_left + left * a.m_right) / (unchanged ? one : sum);
  }
};

// The caller gives every derivative.
struct Hermite {
  static constexpr i64 min_nx = 3, reach = 1;
};

}  // namespace fitting
