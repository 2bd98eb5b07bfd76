/*
 * Registers timings of the inverse trigonometric functions in double precision, in radians and in
 * units of pi. The two forms share their peer lists, which stand above the Compare objects because
 * the constructors read them during static initialization, in order of definition.
 */
#include "vector_math/vector_math_bench.h"

extern "C" __m256d _ZGVdN4v_asin(__m256d);
extern "C" __m256d _ZGVdN4v_acos(__m256d);
extern "C" __m256d _ZGVdN4v_atan(__m256d);
extern "C" __m256d _ZGVdN4vv_atan2(__m256d, __m256d);

// The peers have none in units of pi: theirs are the functions in radians.
static const std::vector<Compare<double>::Peer> asin_peers = {{"sleef", map<Sleef_asind4_u10avx2>},
                                                              {"glibc", map<_ZGVdN4v_asin>}};
static const std::vector<Compare<double>::Peer> acos_peers = {{"sleef", map<Sleef_acosd4_u10avx2>},
                                                              {"glibc", map<_ZGVdN4v_acos>}};
static const std::vector<Compare<double>::Peer> atan_peers = {{"sleef", map<Sleef_atand4_u10avx2>},
                                                              {"glibc", map<_ZGVdN4v_atan>}};
// map passes two registers here, since these functions cannot be called with one.
static const std::vector<Compare<double>::Peer> atan2_peers = {{"sleef", map<Sleef_atan2d4_u10avx2>},
                                                               {"glibc", map<_ZGVdN4vv_atan2>}};

static Compare<double> asin_("dAsin", {-1, 1}, asin_peers), asinpi_("dAsinpi", {-1, 1}, asin_peers);
static Compare<double> acos_("dAcos", {-1, 1}, acos_peers), acospi_("dAcospi", {-1, 1}, acos_peers);
static Compare<double> atan_("dAtan", {-4, 4}, atan_peers), atanpi_("dAtanpi", {-4, 4}, atan_peers);
// binary selects the kernel signature with two inputs. Both are drawn from -4 to 4, so the points
// fall in all four quadrants.
static Compare<double> atan2_("dAtan2", {-4, 4}, atan2_peers, Compare<double>::binary);
static Compare<double> atan2pi_("dAtan2pi", {-4, 4}, atan2_peers, Compare<double>::binary);
