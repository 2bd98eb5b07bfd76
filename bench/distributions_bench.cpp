// Numbers of each distribution from a Mersenne twister, beside the C++ library's and, where that has none, GSL's.
#include <benchmark/benchmark.h>
#include <gsl/gsl_randist.h>

#include <random>
#include <vector>

#include "kiv_distributions.h"
#include "kiv_streams.h"

namespace {
constexpr int count = 10000;

// An iteration is one fill of the same buffer of 10,000 numbers, so the items per second are
// numbers per second. Passing the pointer to DoNotOptimize keeps the compiler from dropping the
// results.
template <class T, class Fill> void measure(benchmark::State& state, Fill fill) {
  std::vector<T> r(count);
  for (auto _ : state) {
    fill(r.data());
    benchmark::DoNotOptimize(r.data());
  }
  state.SetItemsProcessed(state.iterations() * count);
}

// draw(stream, n, r) against a distribution of the C++ library, or a function of GSL's generator.
template <class T, class Draw, class Peer> void compare(const char* name, Draw draw, Peer peer) {
  // The size of T tells the two real types apart: 4 bytes gives "/float", otherwise "/double". The
  // peer's benchmark adds "/peer" to the same title.
  const std::string title = std::string(name) + (sizeof(T) == 4 ? "/float" : "/double");
  // The lambda runs after compare() has returned, so it captures by value. The stream is made
  // inside it, outside the timed loop, and goes on from one fill to the next.
  benchmark::RegisterBenchmark(title.c_str(), [=](benchmark::State& state) {
    StreamState* stream;
    __kivNewStreamEx(&stream, BRNG_MT19937, 0, nullptr);
    measure<T>(state, [=](T* r) { draw(stream, count, r); });
    __kivDeleteStream(&stream);
  });
  benchmark::RegisterBenchmark((title + "/peer").c_str(), [=](benchmark::State& state) {
    // Chosen at compile time: a peer that can be called with a gsl_rng* draws from GSL's
    // generator, and any other is taken for a C++ distribution that needs a standard engine.
    if constexpr (std::is_invocable_v<Peer, gsl_rng*>) {
      gsl_rng* engine = gsl_rng_alloc(gsl_rng_mt19937);
      measure<T>(state, [=](T* r) {
        for (int i = 0; i < count; ++i) r[i] = T(peer(engine));
      });
      gsl_rng_free(engine);
    } else {
      std::mt19937 engine;
      // The distribution is copied into a mutable lambda because drawing may change its state.
      // Copy and engine last through all fills of the run.
      measure<T>(state, [&, distribution = peer](T* r) mutable {
        for (int i = 0; i < count; ++i) r[i] = distribution(engine);
      });
    }
  });
}

// The arguments are pasted into the lambda's body, so s, n and r in them mean its parameters.
// DRAW(dRngGaussian, 1, s, n, r, 0, 1) thus calls _kivdRngGaussian(1, s, n, r, 0, 1). With auto* r
// the same macro serves float and double.
#define DRAW(name, ...) [](StreamState* s, int n, auto* r) { _kiv##name(__VA_ARGS__); }
#define COMPARE_ALL(P, T)                                                                                            \
  compare<T>("uniform", DRAW(P##RngUniform, 0, s, n, r, 0, 1), std::uniform_real_distribution<T>());                 \
  compare<T>("Gaussian", DRAW(P##RngGaussian, 1, s, n, r, 0, 1), std::normal_distribution<T>());                     \
  compare<T>("Gaussian/inverse", DRAW(P##RngGaussian, 2, s, n, r, 0, 1), std::normal_distribution<T>());             \
  compare<T>("lognormal", DRAW(P##RngLognormal, 0, s, n, r, 0, 1, 0, 1), std::lognormal_distribution<T>());          \
  compare<T>("exponential", DRAW(P##RngExponential, 0, s, n, r, 0, 1), std::exponential_distribution<T>());          \
  compare<T>("Gumbel", DRAW(P##RngGumbel, 0, s, n, r, 0, 1), std::extreme_value_distribution<T>());                  \
  compare<T>("Cauchy", DRAW(P##RngCauchy, 0, s, n, r, 0, 1), std::cauchy_distribution<T>());                         \
  compare<T>("Weibull", DRAW(P##RngWeibull, 0, s, n, r, 3, 0, 1), std::weibull_distribution<T>(3));                  \
  compare<T>("chi-square 4", DRAW(P##RngChiSquare, 0, s, n, r, 4), std::chi_squared_distribution<T>(4));             \
  compare<T>("gamma 0.3", DRAW(P##RngGamma, 0, s, n, r, T(0.3), 0, 1), std::gamma_distribution<T>(T(0.3)));          \
  compare<T>("gamma 0.8", DRAW(P##RngGamma, 0, s, n, r, T(0.8), 0, 1), std::gamma_distribution<T>(T(0.8)));          \
  compare<T>("gamma 3", DRAW(P##RngGamma, 0, s, n, r, 3, 0, 1), std::gamma_distribution<T>(3));                      \
  compare<T>("Laplace", DRAW(P##RngLaplace, 0, s, n, r, 0, 1), [](gsl_rng* g) { return gsl_ran_laplace(g, 1); });    \
  compare<T>("Rayleigh", DRAW(P##RngRayleigh, 0, s, n, r, 0, 1), [](gsl_rng* g) { return gsl_ran_rayleigh(g, 1); }); \
  for (auto [p, q] : {std::pair{0.4, 0.4}, {0.8, 0.9}, {0.5, 3.0}, {2.0, 3.0}})                                      \
    compare<T>(("beta " + std::to_string(p).substr(0, 3) + " " + std::to_string(q).substr(0, 3)).c_str(),            \
               [=](StreamState* s, int n, T* r) { _kiv##P##RngBeta(0, s, n, r, T(p), T(q), 0, 1); },                 \
               [=](gsl_rng* g) { return gsl_ran_beta(g, p, q); });

// Initialising this constant runs the lambda, which registers the benchmarks before main starts
// them. Its value has no use.
const int registered = [] {
  COMPARE_ALL(s, float)
  COMPARE_ALL(d, double)
  return 0;
}();
}  // namespace
