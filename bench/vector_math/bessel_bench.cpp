/*
 * Compares Bessel functions over arrays with GSL and, for the ordinary kinds, with libm. Two
 * macros define a pair of static Compare objects, double and single, for each function and
 * interval, and several intervals of one function measure small and large arguments apart.
 * Functions of a chosen order need adapters, which fix the order at 5 on both sides so that all
 * contestants compute the same thing.
 */
#include <gsl/gsl_sf_bessel.h>

#include <cmath>

#include "qor/pux_functions.h"
#include "vector_math/vector_math_bench.h"

// GSL has no single precision.
template <auto function> float rounded(float x) { return float(function(x)); }

// The single range is cut at 90, since these functions grow almost like e^x and would overflow a
// float soon after: 700 becomes 90, while 12 stays. Object names contain the start of the
// interval, so two intervals of one function must not start at the same number.
#define MODIFIED(n, from, to)                                                                                   \
  static Compare<double> double_##n##_##from("dI" #n, {from, to}, {{"gsl", each<gsl_sf_bessel_I##n, double>}}); \
  static Compare<float> float_##n##_##from("sI" #n, {from, std::min(to, 90)},                                   \
                                           {{"gsl", each<rounded<gsl_sf_bessel_I##n>, float>}});
MODIFIED(0, 0, 2)
MODIFIED(0, 2, 12)
MODIFIED(0, 20, 700)
MODIFIED(1, 0, 3)
MODIFIED(1, 3, 14)
MODIFIED(1, 20, 700)

#define ORDINARY(Function, libm, from, to)                                                                         \
  static Compare<double> libm##_##from(                                                                            \
      "d" #Function, {from, to}, {{"gsl", each<gsl_sf_bessel_##Function, double>}, {"libm", each<libm, double>}}); \
  static Compare<float> libm##f_##from("s" #Function, {from, to}, {{"libm", each<libm##f, float>}});
ORDINARY(J0, j0, 0, 38)
ORDINARY(J0, j0, 40, 10000)
ORDINARY(J1, j1, 0, 38)
ORDINARY(J1, j1, 40, 10000)
ORDINARY(Y0, y0, 0, 38)
ORDINARY(Y0, y0, 40, 10000)
ORDINARY(Y1, y1, 0, 38)
ORDINARY(Y1, y1, 40, 10000)

// Of order 5.
template <class T> T libm_jn(T x) { return T(jn(5, x)); }
// A float is widened for the call and the result rounded back, so the single precision cases time
// libm's double function.
template <class T> T libm_yn(T x) { return T(yn(5, x)); }
inline double gsl_jn(double x) { return gsl_sf_bessel_Jn(5, x); }
inline double gsl_yn(double x) { return gsl_sf_bessel_Yn(5, x); }
// Puts the order where the kernel expects it. The unnamed parameter is a second input that a
// function of one argument ignores.
template <auto f, class T> void of_order_5(int n, const T* a, const T*, T* r) { f(n, a, 5, r); }
static Compare<double> jn_("dJn", of_order_5<_puxdJn, double>, {0, 100},
                           {{"gsl", each<gsl_jn, double>}, {"libm", each<libm_jn<double>, double>}});
static Compare<double> yn_("dYn", of_order_5<_puxdYn, double>, {0, 100},
                           {{"gsl", each<gsl_yn, double>}, {"libm", each<libm_yn<double>, double>}});
// Here libm is the one peer, and it computes in double.
static Compare<float> jnf_("sJn", of_order_5<_puxsJn, float>, {0, 100}, {{"libm", each<libm_jn<float>, float>}});
static Compare<float> ynf_("sYn", of_order_5<_puxsYn, float>, {0, 100}, {{"libm", each<libm_yn<float>, float>}});
