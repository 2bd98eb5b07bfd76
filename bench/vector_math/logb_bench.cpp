/*
 * Times logb, the binary exponent as a floating-point number, beside libm's scalar function.
 */
#include "vector_math/vector_math_bench.h"

static Compare<double> logb_("dLogb", {-1000, 1000}, {{"libm", each<[](double x) { return logb(x); }, double>}});
static Compare<float> logbf_("sLogb", {-1000, 1000}, {{"libm", each<[](float x) { return logbf(x); }, float>}});
