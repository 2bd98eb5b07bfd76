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

template <class T> void sinpi(Bounds bounds) {
  verify<T>({name<T>("Sinpi"),
             sine,
             angles,
             bounds,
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
                 {{INFINITY}, {NAN}},
                 {{NAN}, {NAN}},
             }});
}
TEST(TrigonometricPi, Sine) {
  sinpi<float>({.la = 2.5, .ha = 0.62, .ep = 2e-7});
  sinpi<double>({.la = 2.5, .ha = 0.9, .ep = 6e-11});
}

template <class T> void cospi(Bounds bounds) {
  verify<T>({name<T>("Cospi"),
             cosine,
             angles,
             bounds,
             {
                 {{-T(0)}, {1}},
                 {{-3}, {-1}},
                 {{0.5}, {0}},
                 {{-1.5}, {0}},
                 {{least<T>}, {1}},
                 {{ones<T> - T(0.5)}, {0}},
                 {{ones<T> + 1}, {-1}},
                 {{largest<T>}, {1}},
                 {{INFINITY}, {NAN}},
                 {{NAN}, {NAN}},
             }});
}
TEST(TrigonometricPi, Cosine) {
  cospi<float>({.la = 2.5, .ha = 0.62, .ep = 2e-7});
  cospi<double>({.la = 2.5, .ha = 0.9, .ep = 6e-11});
}

template <class T> void sincospi(Bounds bounds) {
  verify<T, 1, 2>({name<T>("SinCospi"),
                   [](Real x) {
                     return std::array<Real, 2>{sine(x), cosine(x)};
                   },
                   angles,
                   bounds,
                   {
                       {{-T(0)}, {-T(0), 1}},
                       {{-3}, {-T(0), -1}},
                       {{-1.5}, {1, 0}},
                       {{-least<T>}, {-3 * least<T>, 1}},
                       {{ones<T> - T(0.5)}, {-1, 0}},
                       {{ones<T> + 1}, {0, -1}},
                       {{largest<T>}, {0, 1}},
                       {{INFINITY}, {NAN, NAN}},
                       {{NAN}, {NAN, NAN}},
                   }});
}
TEST(TrigonometricPi, Both) {
  sincospi<float>({.la = 0.62, .ha = 0.62, .ep = 1e-7});
  sincospi<double>({.la = 0.91, .ha = 0.91, .ep = 1.3e-16});
}

template <class T> void tanpi(Bounds bounds) {
  verify<T>({name<T>("Tanpi"),
             tangent,
             angles,
             bounds,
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
                 {{INFINITY}, {NAN}, PUX_STATUS_DOMAIN},
                 {{-INFINITY}, {NAN}, PUX_STATUS_DOMAIN},
                 {{NAN}, {NAN}},
             }});
}
TEST(TrigonometricPi, Tangent) {
  tanpi<float>({.la = 2.9, .ha = 0.9, .ep = 4e-5});
  tanpi<double>({.la = 2.9, .ha = 0.53, .ep = 1.6e-10});
}

}  // namespace
