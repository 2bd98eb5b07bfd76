#include <array>
#include <cfenv>
#include <cmath>
#include <limits>
#include <string>
#include <vector>

#include "vector_math/function_test.h"

namespace {

template <class T> constexpr T largest = std::numeric_limits<T>::max();
template <class T> constexpr T least = std::numeric_limits<T>::denorm_min();
template <class T> constexpr T ones = T(1 / std::numeric_limits<T>::epsilon());  // from here on all are integers

// x is an integer and a rest: half turns up to an odd one only change the sign.
Real sine(const Real& x) {
  Real n = rint(x), y = sin(mpfr::const_pi() * (x - n));
  return fmod(n, 2) == 0 ? y : -y;
}
// Exact at its zeros, unlike the cosine of a rounded product.
Real cosine(const Real& x) {
  Real n = rint(x), y = sin(mpfr::const_pi() * (0.5 - abs(x - n)));
  return fmod(n, 2) == 0 ? y : -y;
}
Real tangent(const Real& x) { return sine(x) / cosine(x); }

// Small angles, those next to a zero or a pole, some turns, and any others.
const std::vector<std::array<Range, 1>> angles = {{{{-2, 2}}},       {{{0.4999, 0.5001}}}, {{{-1.0001, -0.9999}}},
                                                  {{{-1000, 1000}}}, {{{-1e7, 1e7}}},      {{{-3e38, 3e38}}}};

template <class T> std::string name(const char* function) {
  return (sizeof(T) == 4 ? "s" : "d") + std::string(function);
}

// A float's parity comes from its conversion to a 32-bit integer.
template <class T> int beyond_integers(const Case<T, 1>& c) {
  return sizeof(T) == 4 && (c.x[0] >= 0x1p+31 || c.x[0] < -0x1p+31) ? FE_INVALID : 0;
}

// The rests of tiny tangents underflow.
template <class T> double without_rests(const Case<T, 1>& c) {
  return c.accuracy == HA && std::abs(c.x[0]) < (sizeof(T) == 4 ? 0x1p-96 : 0x1p-962) ? 1 : 0;
}

// High accuracy in double precision makes a pole's infinity for all that start from that pole.
template <class T> int beside_pole(const Case<T, 1>& c) {
  return sizeof(T) == 8 && c.accuracy == HA && std::abs(std::remainder(c.x[0], 1)) >= 0.5 - 1.0 / 32 ? FE_OVERFLOW : 0;
}

template <class T> void sinpi(Bounds bounds) {
  verify<T>({
      .name = name<T>("Sinpi"),
      .reference = sine,
      .ranges = angles,
      .bounds = bounds,
      .listed =
          {
              {{0}, {0}},
              {{-T(0)}, {-T(0)}},
              {{3}, {0}},
              {{-3}, {-T(0)}},
              {{0.5}, {1}},
              {{-2.5}, {-1}},
              {{least<T>}, {3 * least<T>}},
              {{ones<T> - T(0.5)}, {-1}},
              {{ones<T> + 1}, {0}},
              {{-largest<T>}, {-T(0)}},
              {{INFINITY}, {default_nan}},
              {{-NAN}, {-NAN}},
          },
      .unfitting_flags = beyond_integers<T>,
  });
}
TEST(TrigonometricPi, Sine) {
  sinpi<float>({.la = 2.5, .ha = 0.62, .ep = 2e-7});
  sinpi<double>({.la = 2.6, .ha = 0.94, .ep = 6e-11});
}

template <class T> void cospi(Bounds bounds) {
  verify<T>({
      .name = name<T>("Cospi"),
      .reference = cosine,
      .ranges = angles,
      .bounds = bounds,
      .listed =
          {
              {{-T(0)}, {1}},
              {{-3}, {-1}},
              {{0.5}, {0}},
              {{-1.5}, {0}},
              {{least<T>}, {1}},
              {{ones<T> - T(0.5)}, {0}},
              {{ones<T> + 1}, {-1}},
              {{largest<T>}, {1}},
              {{INFINITY}, {sizeof(T) == 4 ? NAN : any_nan}},  // in double precision its sign depends on the accuracy
              {{NAN}, {NAN}},
          },
      .unfitting_flags = beyond_integers<T>,
  });
}
TEST(TrigonometricPi, Cosine) {
  cospi<float>({.la = 2.5, .ha = 0.62, .ep = 2e-7});
  cospi<double>({.la = 2.6, .ha = 0.96, .ep = 6e-11});
}

template <class T> void sincospi(Bounds bounds) {
  verify<T, 1, 2>({
      .name = name<T>("SinCospi"),
      .reference =
          [](Real x) {
            return std::array<Real, 2>{sine(x), cosine(x)};
          },
      .ranges = angles,
      .bounds = bounds,
      .listed =
          {
              {{-T(0)}, {-T(0), 1}},
              {{-3}, {-T(0), -1}},
              {{-1.5}, {1, 0}},
              {{-least<T>}, {-3 * least<T>, 1}},
              {{ones<T> - T(0.5)}, {-1, 0}},
              {{ones<T> + 1}, {0, -1}},
              {{largest<T>}, {0, 1}},
              {{INFINITY}, {default_nan, NAN}},
              {{-NAN}, {-NAN, NAN}},
          },
      .unfitting_flags = beyond_integers<T>,
  });
}
TEST(TrigonometricPi, Both) {
  sincospi<float>({.la = 0.62, .ha = 0.62, .ep = 1e-7});
  sincospi<double>({.la = 0.98, .ha = 0.98, .ep = 1.3e-16});
}

template <class T> void tanpi(Bounds bounds) {
  verify<T>({
      .name = name<T>("Tanpi"),
      .reference = tangent,
      .ranges = angles,
      .bounds = bounds,
      .listed =
          {
              {{-T(0)}, {-T(0)}},
              {{1}, {-T(0)}},
              {{-2}, {-T(0)}},
              {{0.25}, {1}, PUX_STATUS_OK, true},
              {{0.5}, {INFINITY}},
              {{-0.5}, {-INFINITY}},
              {{-1.5}, {INFINITY}},
              {{least<T>}, {3 * least<T>}},
              {{ones<T> - T(0.5)}, {-INFINITY}},
              {{ones<T> + 1}, {-T(0)}},
              {{largest<T>}, {0}},
              {{INFINITY}, {default_nan}, PUX_STATUS_DOMAIN},
              {{-INFINITY}, {default_nan}, PUX_STATUS_DOMAIN},
              {{NAN}, {NAN}},
          },
      .wider_bound = without_rests<T>,
      .unfitting_flags = beside_pole<T>,
  });
}
TEST(TrigonometricPi, Tangent) {
  tanpi<float>({.la = 3.2, .ha = 0.51, .ep = 4e-5});
  tanpi<double>({.la = 3.7, .ha = 0.53, .ep = 1.6e-10});
}

}  // namespace
