// The five breakpoints of the arctangents of doubles: 0, 1/2, 1, 3/2 and infinity.
#pragma once
#include "vector_math/kernels/inverse_trigonometric/atan.h"

inline namespace inverse_trigonometric {

// They are numbered from 0 to 4.
struct Breakpoint {
  L4 number, nonzero;
};

// A constant for each of them. That of the first is 0, so the others fit in a register: shuffled() counts modulo 4.
class DoublePerBreakpoint {
  alignas(32) double at_[4];

 public:
  constexpr DoublePerBreakpoint(double half, double one, double three_halves, double infinity)
      : at_{infinity, half, one, three_halves} {}
  D4 operator[](Breakpoint breakpoint) const { return only(breakpoint.nonzero, shuffled(at_, breakpoint.number)); }
};

// The one for positive a and b, and t = top/bottom, at most 7/16 in size.
struct DoubleReduction {
  D4 top, bottom;
  Breakpoint breakpoint;
};
inline DoubleReduction nearest_breakpoint(D4 a, D4 b) {
  // The upper halves of the patterns decide. Each comparison gives -1 or 0.
  auto above = [&](double ratio) { return L4(without_last_bits<32>(a)) > L4(ratio * b); };
  L4 nonzero = above(7.0 / 16), steep = above(39.0 / 16);
  Breakpoint breakpoint = {-(nonzero + above(11.0 / 16) + above(19.0 / 16) + steep), nonzero};

  // (a - c b)/(b + c a). For steep lanes, c = 1 and the first terms are left out: -b/a.
  static constexpr DoublePerBreakpoint tangents(0.5, 1, 1.5, 1);
  D4 c = tangents[breakpoint];
  return {fma(-c, b, only(~steep, a)), fma(c, a, only(~steep, b)), breakpoint};
}

// atan(t)/t = 1 + s odd(s^2) + s^2 even(s^2) for s = t^2 up to 49/256.
inline OddAndEven<D4> atan_terms(D4 s2) {
  return {polynomial(s2, -0x1.04cd71f92185ep-5, -0x1.a9e755ca13d23p-5, -0x1.1108d326c68edp-4, -0x1.745d119677a4fp-4,
                     -0x1.2492492441a21p-3, -0x1.5555555555552p-2),
          polynomial(s2, 0x1.be4fbe6733718p-7, 0x1.6ad5558fe19c9p-5, 0x1.e12f1edf7c393p-5, 0x1.3b132b731e73ap-4,
                     0x1.c71c719f99f96p-4, 0x1.9999999998f43p-3)};
}

// c[0] + c[1] s + ... + c[9] s^9, with the odd and the even powers side by side.
inline D4 ten_terms(D4 s, const double (&c)[10]) {
  D4 s2 = s * s;
  return fma(s, polynomial(s2, c[9], c[7], c[5], c[3], c[1]), polynomial(s2, c[8], c[6], c[4], c[2], c[0]));
}

}  // namespace inverse_trigonometric
