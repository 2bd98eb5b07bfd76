// What the arctangents of doubles share. The angle of (b, a), both positive, is reduced to one with a small tangent.
#pragma once
#include "vector_math/estimates.h"
#include "vector_math/kernels/inverse_trigonometric/atan.h"

inline namespace inverse_trigonometric {

// A constant for each of five angles: 0, where it is 0, atan 1/2, pi/4, atan 3/2 and pi/2.
struct Place {
  L4 number, above_zero;
};
class OfPlaces {
  alignas(32) double at_[4];

 public:
  constexpr OfPlaces(double half, double one, double three_halves, double up) : at_{up, half, one, three_halves} {}
  D4 operator[](Place place) const { return only(place.above_zero, shuffled(at_, place.number)); }
};

// The nearest of them. What remains has the tangent top/bottom, at most 7/16. The numbers' upper halves decide.
struct NearPlace {
  D4 top, bottom;
  Place place;
};
inline NearPlace near_place(D4 a, D4 b) {
  static constexpr OfPlaces tangents(0.5, 1, 1.5, 1);  // for the last, a and b change places
  L4 upper_half = L4(a) & -0x100000000;
  auto above = [&](double tangent) { return upper_half > L4(tangent * b); };
  L4 above_zero = above(0.4375), up = above(2.4375);
  Place place = {-(above_zero + above(0.6875) + above(1.1875) + up), above_zero};
  D4 tangent = tangents[place];
  return {fma(-tangent, b, only(~up, a)), fma(tangent, a, only(~up, b)), place};
}

// (atan(t)/t - 1)/s for s = t^2, as terms for s^2.
inline Terms<D4> terms(D4 s2) {
  return {polynomial(s2, -0x1.04cd71f92185ep-5, -0x1.a9e755ca13d23p-5, -0x1.1108d326c68edp-4, -0x1.745d119677a4fp-4,
                     -0x1.2492492441a21p-3, -0x1.5555555555552p-2),
          polynomial(s2, 0x1.be4fbe6733718p-7, 0x1.6ad5558fe19c9p-5, 0x1.e12f1edf7c393p-5, 0x1.3b132b731e73ap-4,
                     0x1.c71c719f99f96p-4, 0x1.9999999998f43p-3)};
}

// c[0] + c[1] s + ... + c[9] s^9.
inline D4 ten_terms(D4 s, const double (&c)[10]) {
  D4 s2 = s * s;
  return fma(s, polynomial(s2, c[9], c[7], c[5], c[3], c[1]), polynomial(s2, c[8], c[6], c[4], c[2], c[0]));
}

}  // namespace inverse_trigonometric
