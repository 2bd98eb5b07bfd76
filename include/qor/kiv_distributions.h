// Numbers of many distributions, drawn from any stream (kiv_streams.h). The letter after `kiv` is the results' type:
// s for float, d for double, i for integers.
//
// Every entry takes a method, a stream, a count n >= 0 and room r for n results, and then the law's parameters. A
// distribution that lists no methods has one, KIV_METHOD_DEFAULT. The parameters must lie in the ranges given here:
// only what is listed under "Statuses" is checked. Besides, every entry returns
//  - KIV_OK, or the status of a generator that failed: KIV_ERR_QRNG_EXHAUSTED, KIV_ERR_REFILL_COUNT,
//    KIV_ERR_REFILL_EMPTY, KIV_ERR_ABSTRACT_TYPE, KIV_ERR_NULL_POINTER, KIV_ERR_NO_RDRAND, KIV_ERR_RDRAND_RETRIES,
//    KIV_ERR_NO_AES;
//  - KIV_ERR_NO_MEMORY, if it keeps something with the stream and there is no room;
//  - KIV_ERR_BAD_ARGUMENT, if it rejects candidates and 2^20 of them fail in a row.
// After an error r holds nothing of use. The same calls on the same stream give the same numbers; from one make of
// processor to another last bits may differ, and with them, rarely, the decision on a candidate.
//
// Rare events need care:
//  - A uniform number of 0 makes an exponential one of 103 as a float, or 744 as a double. ARS5, PHILOX4X32X10 and
//    SFMT19937 give a 0 once in 2^26 floats or 2^32 doubles, MT19937 once in 2^32 of both, and MCG59 never. In a heavy
//    tail it outweighs all other numbers: with alpha = 1/3, the second moment of Weibull floats from the first three is
//    26 times too large, and that of 2^32 doubles 55,000 times. So take doubles, and MCG59 to draw billions of them.
//  - Bernoulli's chance is at least 1.5e-8 with the first three. Below 1e-6, take Binomial for a block of trials.
//  - PoissonNormal and PoissonV lose events of means below 1e-5, and have none from 3e-8 down. PoissonPtpe has them.
//
// Draw blocks of numbers: most take 1 to 10 ns each, and most calls 50 to 200 ns beside them. A call needs up to 90 KB
// of stack.
#pragma once
#include "qor/kiv_types.h"

constexpr int KIV_METHOD_DEFAULT = 0;

// Added to the method of an entry marked "Clamps": no result lies outside the law's closed range by rounding.
constexpr int KIV_ACCURATE_BIT = 0x40000000;

enum KivGaussianMethod {
  GaussianBoxMuller,   // one number of each pair of uniform numbers
  GaussianBoxMuller2,  // two; after an odd count the stream keeps the second for the next call, also through a skip.
                       // So copies that skip apart start alike: draw an even count before you split a stream
  GaussianInverse,     // one of each uniform number, by the inverse distribution function; suits quasi-random streams
};

enum KivLognormalMethod {
  LognormalBoxMuller2,  // from GaussianBoxMuller2; with KIV_ACCURATE_BIT, from GaussianInverse
  LognormalInverse,     // from GaussianInverse; suits quasi-random streams, unlike the default method
};

enum KivPoissonMethod {
  PoissonPtpe,    // exact: inversion below the mean 27, and from there on the rejection method PTPE
  PoissonNormal,  // a close approximation from one uniform number each: a Gaussian number with corrections
};

// How the lower triangular matrix T of GaussianMV is stored.
enum KivMatrixStorage {
  MatrixFull,      // dimen * dimen elements, by rows; those above the diagonal aren't read
  MatrixPacked,    // the lower triangle, by columns
  MatrixDiagonal,  // only its diagonal
};

#pragma GCC visibility push(default)
extern "C" {

// ---- Continuous distributions. Unless said otherwise, `a` moves the law and beta > 0 scales it.

// Uniform from a to b. Rounding may give b itself. Clamps.
int _kivsRngUniform(int method, StreamState* stream, int n, float* r, float a, float b);
int _kivdRngUniform(int method, StreamState* stream, int n, double* r, double a, double b);

// Gaussian with the mean a and the standard deviation sigma, by a KivGaussianMethod. Statuses: KIV_ERR_BAD_METHOD.
int _kivsRngGaussian(int method, StreamState* stream, int n, float* r, float a, float sigma);
int _kivdRngGaussian(int method, StreamState* stream, int n, double* r, double a, double sigma);

// n Gaussian vectors of dimen >= 1 elements, one after another, by a KivGaussianMethod. Their mean is the vector a, and
// their covariance T T'; t holds T as the KivMatrixStorage `mstorage` says. r may overlap a, as in the steps of a
// random walk. Statuses: KIV_ERR_BAD_METHOD, KIV_ERR_NO_MEMORY, and KIV_ERR_BAD_ARGUMENT if n * dimen is no int.
int _kivsRngGaussianMV(int method, StreamState* stream, int n, float* r, int dimen, int mstorage, const float* a,
                       const float* t);
int _kivdRngGaussianMV(int method, StreamState* stream, int n, double* r, int dimen, int mstorage, const double* a,
                       const double* t);

// b + beta e^X, where X is Gaussian with the mean a and the standard deviation sigma, by a KivLognormalMethod. An
// exponential out of range is reported as the thread's vector-math mode asks (pux_service.h). Clamps.
int _kivsRngLognormal(int method, StreamState* stream, int n, float* r, float a, float sigma, float b, float beta);
int _kivdRngLognormal(int method, StreamState* stream, int n, double* r, double a, double sigma, double b, double beta);

// P(X > x) = exp(-(x - a) / beta) for x >= a. Clamps.
int _kivsRngExponential(int method, StreamState* stream, int n, float* r, float a, float beta);
int _kivdRngExponential(int method, StreamState* stream, int n, double* r, double a, double beta);

// The density is exp(-|x - a| / beta) / (2 beta).
int _kivsRngLaplace(int method, StreamState* stream, int n, float* r, float a, float beta);
int _kivdRngLaplace(int method, StreamState* stream, int n, double* r, double a, double beta);

// The law of minima: P(X > x) = exp(-exp((x - a) / beta)). One float in some 2^25 is a - 103 beta: take doubles, but
// not from MRG32K3A.
int _kivsRngGumbel(int method, StreamState* stream, int n, float* r, float a, float beta);
int _kivdRngGumbel(int method, StreamState* stream, int n, double* r, double a, double beta);

// The density is 1 / (pi beta (1 + ((x - a) / beta)^2)).
int _kivsRngCauchy(int method, StreamState* stream, int n, float* r, float a, float beta);
int _kivdRngCauchy(int method, StreamState* stream, int n, double* r, double a, double beta);

// P(X > x) = exp(-((x - a) / beta)^2) for x >= a. Clamps.
int _kivsRngRayleigh(int method, StreamState* stream, int n, float* r, float a, float beta);
int _kivdRngRayleigh(int method, StreamState* stream, int n, double* r, double a, double beta);

// P(X > x) = exp(-((x - a) / beta)^alpha) for x >= a, with the shape alpha > 0. Clamps.
int _kivsRngWeibull(int method, StreamState* stream, int n, float* r, float alpha, float a, float beta);
int _kivdRngWeibull(int method, StreamState* stream, int n, double* r, double alpha, double a, double beta);

// Sums of the squares of nu >= 1 standard Gaussian numbers. Statuses: KIV_ERR_BAD_ARGUMENT for a negative nu.
int _kivsRngChiSquare(int method, StreamState* stream, int n, float* r, int nu);
int _kivdRngChiSquare(int method, StreamState* stream, int n, double* r, int nu);

// a + beta X, where X has the density x^(alpha - 1) e^-x / Gamma(alpha), with the shape alpha > 0. Clamps.
int _kivsRngGamma(int method, StreamState* stream, int n, float* r, float alpha, float a, float beta);
int _kivdRngGamma(int method, StreamState* stream, int n, double* r, double alpha, double a, double beta);

// a + beta X, where X has the density x^(p - 1) (1 - x)^(q - 1) / B(p, q) on [0, 1], with shapes p, q > 0. Clamps.
int _kivsRngBeta(int method, StreamState* stream, int n, float* r, float p, float q, float a, float beta);
int _kivdRngBeta(int method, StreamState* stream, int n, double* r, double p, double q, double a, double beta);

// ---- Discrete distributions. Most compute in single precision: above 2^24 they give only what a float can hold.

// The integers from a to b - 1, each with the same chance.
int _kiviRngUniform(int method, StreamState* stream, int n, std::int32_t* r, std::int32_t a, std::int32_t b);

// The generator's raw words, each of its `word_bytes` bytes (BrngProperties): r needs room for n of these. From MCG59
// and MCG31M1, a distribution after the words draws the same numbers again: give words a stream of their own.
int _kiviRngUniformBits(int method, StreamState* stream, int n, std::uint32_t* r);

// Words whose bits are all random. But MCG59's repeat: of its 32-bit words, the lowest bit after 2^26, the next after
// 2^27, and so on; with an even seed sooner. A 64-bit word is made of two of them.
// Statuses: KIV_ERR_NO_UNIFORM_BITS for a generator that BrngId doesn't mark "bits".
int _kiviRngUniformBits32(int method, StreamState* stream, int n, std::uint32_t* r);
int _kiviRngUniformBits64(int method, StreamState* stream, int n, std::uint64_t* r);

// 1 with the chance p, else 0.
int _kiviRngBernoulli(int method, StreamState* stream, int n, std::int32_t* r, double p);

// The failures before the first success, where a trial succeeds with the chance 0 < p <= 1. INT32_MIN stands for a
// number that is too large.
int _kiviRngGeometric(int method, StreamState* stream, int n, std::int32_t* r, double p);

// The successes in ntrial >= 0 trials, each with the chance 0 <= p <= 1. Statuses: KIV_ERR_BAD_ARGUMENT.
int _kiviRngBinomial(int method, StreamState* stream, int n, std::int32_t* r, std::int32_t ntrial, double p);

// n vectors of k counts, one after another: how many of ntrial >= 0 trials gave each outcome, whose chances are p[0] to
// p[k - 1]. Large counts are approximated as by PoissonV. Statuses: KIV_ERR_BAD_ARGUMENT, KIV_ERR_NO_MEMORY, and
// KIV_ERR_MULTINOMIAL_P unless the chances are at least 0 and their sum lies from 0.999 to 1.001.
int _kiviRngMultinomial(int method, StreamState* stream, int n, std::int32_t* r, std::int32_t ntrial, std::int32_t k,
                        const double* p);

// The marked elements among s that are drawn without replacement from l, of which m are marked; 0 <= s, m <= l.
// Statuses: KIV_ERR_BAD_ARGUMENT.
int _kiviRngHypergeometric(int method, StreamState* stream, int n, std::int32_t* r, std::int32_t l, std::int32_t s,
                           std::int32_t m);

// The failures before success number a > 0, which needn't be whole, where a trial succeeds with the chance 0 < p <= 1.
// For a <= 1 and p > 1e-6, each call takes some 5 ns times the mean, 50 us for 10,000. If every number has another
// mean, multiply gamma numbers of the shape a by (1 - p) / p, and draw PoissonV of these: that takes 15 ns a number.
// Statuses: KIV_ERR_BAD_ARGUMENT, also if the mode is 2^31 or more.
int _kiviRngNegbinomial(int method, StreamState* stream, int n, std::int32_t* r, double a, double p);

// Poisson numbers of the mean 0 <= lambda < 2^31, by a KivPoissonMethod. Statuses: KIV_ERR_BAD_ARGUMENT,
// KIV_ERR_BAD_METHOD.
int _kiviRngPoisson(int method, StreamState* stream, int n, std::int32_t* r, double lambda);

// Poisson numbers, r[i] of the mean lambda[i], approximated as by PoissonNormal. A negative mean gives 0.
int _kiviRngPoissonV(int method, StreamState* stream, int n, std::int32_t* r, const double* lambda);

// ---- The functions of single numbers that distributions and statistics compute with. They report nothing.

double __kivdFloor(double x);
double __kivdSqrt(double x);

// For finite x >= +0. The logarithm of 0 is that of the smallest positive double.
double __kivdLn(double x);
float __kivsLn(float x);
}
#pragma GCC visibility pop
