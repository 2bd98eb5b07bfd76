/*
 * Registers timings of the gamma functions and the exponential integral E1 in both precisions. The
 * peer lists come first because static objects in one source are initialized in order, and each
 * Compare takes its list while it is constructed.
 */
#include <gsl/gsl_sf_expint.h>

#include <cmath>

#include "vector_math/vector_math_bench.h"

using Doubles = std::vector<Compare<double>::Peer>;
using Floats = std::vector<Compare<float>::Peer>;

static const Doubles log_gamma = {{"sleef", map<Sleef_lgammad4_u10avx2>}, {"libm", each<lgamma, double>}};
static const Floats log_gamma_f = {{"sleef", map<Sleef_lgammaf8_u10avx2>}, {"libm", each<lgammaf, float>}};
static const Doubles true_gamma = {{"sleef", map<Sleef_tgammad4_u10avx2>}, {"libm", each<tgamma, double>}};
static const Floats true_gamma_f = {{"sleef", map<Sleef_tgammaf8_u10avx2>}, {"libm", each<tgammaf, float>}};

static Compare<double> lgamma_("dLGamma", {0, 100}, log_gamma);
static Compare<float> lgammaf_("sLGamma", {0, 100}, log_gamma_f);
// tgamma(170) is 169!, about 4e304 and still finite; doubles overflow just past 171.6.
static Compare<double> tgamma_("dTGamma", {0, 170}, true_gamma);
static Compare<float> tgammaf_("sTGamma", {0, 35}, true_gamma_f);

// From zero downward the functions have a pole at each whole number. These rows repeat the names
// above, since the name selects the kernel table.
static Compare<double> negative_lgamma("dLGamma", {-30, 0}, log_gamma);
static Compare<float> negative_lgammaf("sLGamma", {-30, 0}, log_gamma_f);
static Compare<double> negative_tgamma("dTGamma", {-30, 0}, true_gamma);
static Compare<float> negative_tgammaf("sTGamma", {-30, 0}, true_gamma_f);

// For positive x, E1(x) is -Ei(-x), and std::expint gives Ei.
template <class T> T expint1(T x) { return -std::expint(-x); }

static Compare<double> expint1_("dExpInt1", {0, 10},
                                {{"gsl", each<gsl_sf_expint_E1, double>}, {"std", each<expint1<double>, double>}});
static Compare<float> expint1f_("sExpInt1", {0, 10}, {{"std", each<expint1<float>, float>}});
