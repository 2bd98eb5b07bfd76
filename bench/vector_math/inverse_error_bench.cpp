/*
 * Times the inverse error functions and the inverse normal distribution against GSL's scalar
 * quantile function.
 */
#include <gsl/gsl_cdf.h>

#include <cmath>

#include "vector_math/vector_math_bench.h"

// No public library has these functions for vectors. Beside them runs GSL's inverse of the normal distribution.
template <class T> static T normal(T x) { return T(gsl_cdf_ugaussian_Pinv(x)); }
// erfinv(x) is the normal quantile of (1 + x) / 2, over the square root of 2: for 0.5, 0.6745 *
// 0.7071 = 0.4769.
template <class T> static T erfinv(T x) { return T(gsl_cdf_ugaussian_Pinv((1 + x) / 2) * M_SQRT1_2); }
// Halving x directly keeps a tiny x exact, where going through 1 - x would lose it.
template <class T> static T erfcinv(T x) { return T(-gsl_cdf_ugaussian_Pinv(x / 2) * M_SQRT1_2); }

static Compare<double> erfinv_("dErfInv", {-1, 1}, {{"gsl", each<erfinv<double>, double>}});
static Compare<float> erfinvf_("sErfInv", {-1, 1}, {{"gsl", each<erfinv<float>, float>}});
static Compare<double> erfcinv_("dErfcInv", {0, 2}, {{"gsl", each<erfcinv<double>, double>}});
static Compare<float> erfcinvf_("sErfcInv", {0, 2}, {{"gsl", each<erfcinv<float>, float>}});
static Compare<double> normal_("dCdfNormInv", {0, 1}, {{"gsl", each<normal<double>, double>}});
// The part after the slash only labels the rows: the kernel table is still that of dCdfNormInv.
static Compare<double> tail_("dCdfNormInv/tail", {1e-30, 1e-20}, {{"gsl", each<normal<double>, double>}});
static Compare<float> normalf_("sCdfNormInv", {0, 1}, {{"gsl", each<normal<float>, float>}});
