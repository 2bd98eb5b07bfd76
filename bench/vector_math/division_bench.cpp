// Reciprocals and quotients beside plain loops that divide, and what division leaves over beside SLEEF and libm.
#include <cmath>

#include "vector_math/vector_math_bench.h"

namespace {

// The scalar 1 is spread over all lanes, so one template serves both precisions.
template <class V> V inverse(V x) { return 1 / x; }
template <class V> V quotient(V a, V b) { return a / b; }

Compare<float> sInv("sInv", {-100, 100}, {{"loop", map<inverse<__m256>>}});
Compare<double> dInv("dInv", {-100, 100}, {{"loop", map<inverse<__m256d>>}});
Compare<float> sDiv("sDiv", {-100, 100}, {{"loop", map<quotient<__m256>>}}, Compare<float>::binary);
Compare<double> dDiv("dDiv", {-100, 100}, {{"loop", map<quotient<__m256d>>}}, Compare<double>::binary);

// The remainder belongs to the nearest whole quotient and may be negative: 7 by 4 gives -1, since
// 1.75 rounds to 2. The range keeps away from zero.
Compare<float> sRemainder("sRemainder", {1, 1000}, {{"sleef", map<Sleef_remainderf8_avx2>}, {"libm", each<remainderf>}},
                          Compare<float>::binary);
Compare<double> dRemainder("dRemainder", {1, 1000}, {{"sleef", map<Sleef_remainderd4_avx2>}, {"libm", each<remainder>}},
                           Compare<double>::binary);
// Here the quotient is cut off instead, so 7 by 4 gives 3, and the result has the sign of the
// dividend.
Compare<float> sFmod("sFmod", {1, 1000}, {{"sleef", map<Sleef_fmodf8_avx2>}, {"libm", each<fmodf>}},
                     Compare<float>::binary);
Compare<double> dFmod("dFmod", {1, 1000}, {{"sleef", map<Sleef_fmodd4_avx2>}, {"libm", each<fmod>}},
                      Compare<double>::binary);

}  // namespace
