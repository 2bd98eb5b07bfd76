// A caller who reruns a simulation from its seed relies on every number, and one changed decision of a rejection method
// shifts all that follow. So each method and regime has the digest of a long run here, on both sides of the thresholds
// between them. The digest covers the stream's saved image too: its position, and every byte of its set-up.
#include <cmath>
#include <span>

#include "qor/kiv_distributions.h"
#include "qor/pux_functions.h"
#include "random/stream.h"

namespace {

// The last bits of some kernels depend on the processor's estimates of 1 / x and 1 / sqrt(x). These take their places.
template <class T, T function(T)> void kernel(int n, const T* a, T* r) {
  for (int i = 0; i < n; ++i) r[i] = function(a[i]);
}
float inverse(float x) { return 1 / x; }
template <class T> T root(T x) { return std::sqrt(x); }
double ln_1_plus(double x) { return 1 + x == 1 ? x : __kivdLn(1 + x) * x / ((1 + x) - 1); }  // Kahan's formula

void replace_estimating_kernels() {
  enum { LA, HA, EP };
  qor_pux_kernel_sInv_ttab.kernel[LA] = kernel<float, inverse>;
  qor_pux_kernel_sSqrt_ttab.kernel[LA] = kernel<float, root>;
  qor_pux_kernel_dLog1p_ttab.kernel[LA] = kernel<double, ln_1_plus>;
  for (int slot : {HA, EP}) {
    qor_pux_kernel_dSqrt_ttab.kernel[slot] = kernel<double, root>;
    qor_pux_kernel_dLn_ttab.kernel[slot] = kernel<double, __kivdLn>;
  }
}

struct Digest {
  u64 value = 0xcbf29ce484222325;  // FNV-1a

  template <class T> void add(const std::vector<T>& items) {
    for (std::byte byte : std::as_bytes(std::span(items))) value = (value ^ u64(byte)) * 0x100000001b3;
  }
};

// Odd and short calls show what one call leaves to the next. `width` results make one number or vector.
template <class T, class Draw> u64 digest_of_run(const Draw& draw, int width = 1) {
  Stream stream(BRNG_MT19937, {1});
  Digest digest;
  for (int n : {1, 1, 1, 1, 1, 1, 1, 3, 2, 1025, 300000 / width, 1}) {
    std::vector<T> r(n * width);
    EXPECT_EQ(draw(stream.state, n, r.data()), 0);
    digest.add(r);
  }
  digest.add(stream.image());
  return digest.value;
}

template <class T, class... P>
u64 run(int entry(int, StreamState*, int, T*, P...), int method, std::type_identity_t<P>... parameters) {
  return digest_of_run<T>([=](StreamState* stream, int n, T* r) { return entry(method, stream, n, r, parameters...); });
}

u64 multinomial(i32 ntrial, const std::vector<double>& p) {
  const int k = int(p.size());
  return digest_of_run<i32>(
      [&](StreamState* stream, int n, i32* r) { return _kiviRngMultinomial(0, stream, n, r, ntrial, k, p.data()); }, k);
}

// Means from 2^-6 up to 2^14, powers of two among them.
u64 poisson_of_varying_means() {
  return digest_of_run<i32>([](StreamState* stream, int n, i32* r) {
    std::vector<double> means(n);
    for (int i = 0; i < n; ++i) means[i] = std::ldexp(1 + i % 7 / 7., i % 20 - 6);
    return _kiviRngPoissonV(0, stream, n, r, means.data());
  });
}

#define PIN(digest, call) EXPECT_EQ(call, digest##u) << "the digest is 0x" << std::hex << call

TEST(Sequences, StayWhatTheyAre) {
  replace_estimating_kernels();
  // clang-format off
  // Poisson: inversion, then PTPE with products, with Stirling's bound, and with the exact test.
  PIN(0xf2dabb1e5ebdbd38, run(_kiviRngPoisson, PoissonPtpe, 26.99));
  PIN(0x48fa9a476b0af798, run(_kiviRngPoisson, PoissonPtpe, 27));
  PIN(0x07aebe97ba2b7626, run(_kiviRngPoisson, PoissonPtpe, 100));
  PIN(0x91b94a4e37a065cf, run(_kiviRngPoisson, PoissonPtpe, 100.00001));
  PIN(0xd46704e3cd2c1e58, run(_kiviRngPoisson, PoissonPtpe, 1000));
  PIN(0x4b0a9e54d4fb225a, run(_kiviRngPoisson, PoissonPtpe, 65536));
  PIN(0x651ef2d494cc5dfe, run(_kiviRngPoisson, PoissonPtpe, 65536.5));
  PIN(0x042199a1fc32cacd, run(_kiviRngPoisson, PoissonNormal, 0.99));
  PIN(0xed7e1a961eeb37b7, run(_kiviRngPoisson, PoissonNormal, 1));
  PIN(0x228d510e9d7802fa, run(_kiviRngPoisson, PoissonNormal, 20));
  PIN(0x947fbacf318ee3e6, run(_kiviRngPoisson, PoissonNormal, 99.9));
  PIN(0xcb6164905e535bed, run(_kiviRngPoisson, PoissonNormal, 100));
  PIN(0xb65fcedb908db5c9, poisson_of_varying_means());

  // Binomial: inversion, then BTPE, with its own test except from 2^17 trials on and below a mean of 2^19.
  PIN(0x165fba1b75514090, run(_kiviRngBinomial, 0, 10, 0.3));
  PIN(0xd786f09272035fa9, run(_kiviRngBinomial, 0, 59, 0.5));
  PIN(0x39fa362fc63dd585, run(_kiviRngBinomial, 0, 60, 0.5));
  PIN(0x25eea3192d2587dd, run(_kiviRngBinomial, 0, 200, 0.8));
  PIN(0x31252cb0cb980b30, run(_kiviRngBinomial, 0, 1000, 0.3));
  PIN(0x48dc57f7811cc59c, run(_kiviRngBinomial, 0, 131071, 0.4));
  PIN(0x9aaf0d0595456c59, run(_kiviRngBinomial, 0, 131072, 0.4));
  PIN(0x08812a050e64191b, run(_kiviRngBinomial, 0, 1048575, 0.5));
  PIN(0x7ec1dc092c9fd314, run(_kiviRngBinomial, 0, 1048576, 0.5));

  // Hypergeometric: inversion up to the mode 39, then H2PE, with its squeeze above 16,000 values.
  PIN(0xdfb11a8aedf4c342, run(_kiviRngHypergeometric, 0, 20, 12, 13));
  PIN(0x4748736b5c1bdd61, run(_kiviRngHypergeometric, 0, 1000, 78, 500));
  PIN(0x965a50e1ba9f8719, run(_kiviRngHypergeometric, 0, 1000, 80, 500));
  PIN(0x738883906da87670, run(_kiviRngHypergeometric, 0, 40000, 16000, 16000));
  PIN(0xf607396a270959e3, run(_kiviRngHypergeometric, 0, 32002, 16001, 16001));
  PIN(0xf18e9ba494080d10, run(_kiviRngHypergeometric, 0, 2000000000, 100000000, 300000000));

  // Negative binomial: inversion below the mode 100, then the hat in single precision with its own and with the exact
  // test, the same in double precision, and laws that have no hat.
  PIN(0x16d62259607ee0d7, run(_kiviRngNegbinomial, 0, 0.5, 0.01));
  PIN(0x2247e8a1c25d0435, run(_kiviRngNegbinomial, 0, 100.99, 0.5));
  PIN(0xc33eca905f7351cf, run(_kiviRngNegbinomial, 0, 101, 0.5));
  PIN(0x3ef05f978dd0c8fd, run(_kiviRngNegbinomial, 0, 50, 0.3));
  PIN(0xf331c13c337e32bf, run(_kiviRngNegbinomial, 0, 5, 0.01));
  PIN(0xe37ef7077207275c, run(_kiviRngNegbinomial, 0, 8191, 0.5));
  PIN(0x1499fddf9cc139f0, run(_kiviRngNegbinomial, 0, 8192, 0.5));
  PIN(0x8eccf6dbac215731, run(_kiviRngNegbinomial, 0, 4369, 0.0625));
  PIN(0x2621fca9bd0cb5aa, run(_kiviRngNegbinomial, 0, 4370, 0.0625));
  PIN(0x97afe885644863d3, run(_kiviRngNegbinomial, 0, 10737418, 0.5));
  PIN(0x5256ba659a3900e2, run(_kiviRngNegbinomial, 0, 10737418.24, 0.5));
  PIN(0xf4d9e4090ad0b8ca, run(_kiviRngNegbinomial, 0, 3, 1e-7));
  PIN(0xdd606bffd8440cbc, run(_kiviRngNegbinomial, 0, 3, 4e-9));
  PIN(0x951fa80fef469878, run(_kiviRngNegbinomial, 0, 0x1.fp39, 0.9999));
  PIN(0x8f2f0e05140f2a03, run(_kiviRngNegbinomial, 0, 0x1p40, 0.9999));
  PIN(0x297795fc78abbacf, run(_kiviRngNegbinomial, 0, 1.5, 0.004));

  // Multinomial: single trials, then Poisson counts. Only in the last row is the chances' sum divided out.
  PIN(0xec717501e8b2b065, multinomial(16, std::vector(256, 1. / 256)));
  PIN(0x9cf8dd2d204711da, multinomial(16, std::vector(255, 1. / 255)));
  PIN(0xfd12e9c0cafa7e0c, multinomial(17, std::vector(272, 1. / 272)));
  PIN(0xccfccf891be4480a, multinomial(1000, {0.3334, 0.3333, 0.3334}));
  PIN(0x83f27bdf3d33a74f, multinomial(1000000, std::vector(100, 0.010009)));
  PIN(0xc16d42a7d9d9f641, multinomial(100000000, std::vector(100, 0.010009)));
  PIN(0x17494c94d0cf484a, run(_kiviRngUniform, 0, -5, 1000));
  PIN(0xa992cd8a0bd356de, run(_kiviRngBernoulli, 0, 0.3));
  PIN(0x793dfb880a098327, run(_kiviRngGeometric, 0, 0.02));

  // Gamma: two pieces below the shape 0.6, Weibull candidates below 1, exponential numbers, Marsaglia and Tsang.
  PIN(0xd94225d8b9e64bad, run(_kivsRngGamma, 0, 0.01, 0, 1));
  PIN(0x32d1f3f8b7a5ddaa, run(_kivdRngGamma, 0, 0.001, 0, 1));
  PIN(0xc71bf61846a54f44, run(_kivsRngGamma, 0, 0.59, 1, 3));
  PIN(0xfc7c94fa3e3ccafa, run(_kivdRngGamma, 0, 0.59, 1, 3));
  PIN(0x6530b7f8ce880f67, run(_kivsRngGamma, 0, 0.6, 1, 3));
  PIN(0x69d0c85b8a1a6c41, run(_kivdRngGamma, 0, 0.6, 1, 3));
  PIN(0xdd7b5e297abcfae6, run(_kivsRngGamma, 0, 1, 1, 3));
  PIN(0xbab8334a738793f3, run(_kivdRngGamma, 0, 1, 1, 3));
  PIN(0x62e9a0b5cfc5a99b, run(_kivsRngGamma, 0, 1.01, 1, 3));
  PIN(0x9baa97fa7208172c, run(_kivdRngGamma, 0, 1.01, 1, 3));

  // Beta: Johnk, Atkinson and Whittaker, Atkinson, inversion, Cheng, and the ratio of gamma numbers.
  PIN(0xd197cee5e430cdd8, run(_kivsRngBeta, 0, 0.01, 0.02, 0, 1));
  PIN(0x9d09919646eb4ee1, run(_kivsRngBeta, 0, 0.5, 0.74, 1, 3));
  PIN(0xa1c91518354e5bbd, run(_kivdRngBeta, 0, 0.5, 0.74, 1, 3));
  PIN(0x0d4a4db02906f22c, run(_kivsRngBeta, 0, 0.5, 0.75, 1, 3));
  PIN(0x15e697eafa393167, run(_kivdRngBeta, 0, 0.5, 0.75, 1, 3));
  PIN(0xc608ef342b5f9476, run(_kivsRngBeta, 0, 0.5, 3, 1, 3));
  PIN(0xc8c3de254db683b3, run(_kivdRngBeta, 0, 0.5, 3, 1, 3));
  PIN(0xfcd791cb3833831a, run(_kivsRngBeta, 0, 3, 0.5, 1, 3));
  PIN(0xbf8a79e646d0c387, run(_kivdRngBeta, 0, 3, 0.5, 1, 3));
  PIN(0x81288863eaedfe17, run(_kivsRngBeta, 0, 1, 0.5, 1, 3));
  PIN(0xc5042039ba0f701c, run(_kivdRngBeta, 0, 1, 0.5, 1, 3));
  PIN(0xa631df809469b9c1, run(_kivsRngBeta, 0, 2, 1, 1, 3));
  PIN(0x404eed7b99bf4075, run(_kivdRngBeta, 0, 2, 1, 1, 3));
  PIN(0x7e92af5aa1b8b3e0, run(_kivsRngBeta, 0, 1.5, 4, 1, 3));
  PIN(0x17164932dd2944c1, run(_kivdRngBeta, 0, 1.5, 4, 1, 3));
  PIN(0x6f0d61741b2bc6ca, run(_kivsRngBeta, 0, 2, 32767, 0, 1));
  PIN(0x41b8d4d4e2983369, run(_kivsRngBeta, 0, 2, 32768, 0, 1));
  PIN(0x121beae6f1d36253, run(_kivsRngBeta, 0, 50000, 0.99, 0, 1));
  PIN(0x1a80b84bb6787b5a, run(_kivdRngBeta, 0, 16777215, 2, 0, 1));
  PIN(0xc1cc4baf342067cc, run(_kivdRngBeta, 0, 16777216, 2, 0, 1));
  PIN(0xa84b4286dce1bb66, run(_kivsRngBeta, 0, 0.5, 1e8, 0, 1));
  PIN(0x066939ae12fc4363, run(_kivdRngBeta, 0, 0.5, 1e8, 0, 1));

  // Without rejection, but for the chi-square numbers of 5 and 18 degrees of freedom.
  PIN(0x67fddbd9d2789b3d, run(_kivsRngGaussian, GaussianBoxMuller, 1, 3));
  PIN(0x41eb8049bf9d5c09, run(_kivdRngGaussian, GaussianBoxMuller, 1, 3));
  PIN(0x0f2faa0c7ff67314, run(_kivsRngGaussian, GaussianBoxMuller2, 1, 3));
  PIN(0xb2a32ed707dfb4ac, run(_kivdRngGaussian, GaussianBoxMuller2, 1, 3));
  PIN(0x463c492c866e6672, run(_kivsRngGaussian, GaussianInverse, 1, 3));
  PIN(0x88ae3c7d8cd3fe64, run(_kivdRngGaussian, GaussianInverse, 1, 3));
  PIN(0x778b3b8cff5473f2, run(_kivsRngLognormal, 0, 1, 0.5, 1, 3));
  PIN(0x99b4cd43537ec1f7, run(_kivdRngLognormal, 0, 1, 0.5, 1, 3));
  PIN(0x53165cc52afb5221, run(_kivsRngLognormal, 1, 1, 0.5, 1, 3));
  PIN(0x53165cc52afb5221, run(_kivsRngLognormal, KIV_ACCURATE_BIT, 1, 0.5, 1, 3));
  PIN(0x1de2c55d8c8bf6c7, run(_kivdRngLognormal, 1, 1, 0.5, 1, 3));
  PIN(0x413eeafe75e67c7f, run(_kivsRngChiSquare, 0, 3));
  PIN(0xf5f5fbe9e1836da0, run(_kivdRngChiSquare, 0, 3));
  PIN(0x0a5a6766dea9153f, run(_kivsRngChiSquare, 0, 5));
  PIN(0x4c787fe558fb4390, run(_kivdRngChiSquare, 0, 5));
  PIN(0x28820a5846eeb088, run(_kivsRngChiSquare, 0, 16));
  PIN(0x08dcfe581aa86535, run(_kivdRngChiSquare, 0, 16));
  PIN(0xe0744dd30b5922a1, run(_kivsRngChiSquare, 0, 18));
  PIN(0x37b7f1166d1edebb, run(_kivdRngChiSquare, 0, 18));
  PIN(0xdd7b5e297abcfae6, run(_kivsRngExponential, 0, 1, 3));
  PIN(0xbab8334a738793f3, run(_kivdRngExponential, 0, 1, 3));
  PIN(0xd7969212e3527c80, run(_kivsRngLaplace, 0, 1, 3));
  PIN(0x04a9b6f0978ee4f8, run(_kivdRngLaplace, 0, 1, 3));
  PIN(0x44844bb7bc9ef0da, run(_kivsRngGumbel, 0, 1, 3));
  PIN(0xa7c073a7fe187eb1, run(_kivdRngGumbel, 0, 1, 3));
  PIN(0x541bfb726dc81baf, run(_kivsRngCauchy, 0, 1, 3));
  PIN(0xc16679bba3be4e28, run(_kivdRngCauchy, 0, 1, 3));
  PIN(0x8aef8e60f8ed3049, run(_kivsRngRayleigh, 0, 1, 3));
  PIN(0xfd00ce65eeccb274, run(_kivdRngRayleigh, 0, 1, 3));
  PIN(0x44b0218fccc2e5af, run(_kivsRngWeibull, 0, 0.7, 1, 3));
  PIN(0xfd00ce65eeccb274, run(_kivdRngWeibull, 0, 2, 1, 3));
  // clang-format on
}

}  // namespace
