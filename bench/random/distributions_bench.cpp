// Numbers of each distribution from a Mersenne twister, beside the C++ library's and, where that has none, GSL's.
#include <benchmark/benchmark.h>
#include <gsl/gsl_randist.h>

#include <array>
#include <memory>
#include <random>
#include <vector>

#include "qor/kiv_distributions.h"
#include "qor/kiv_streams.h"
#include "support/integers.h"

namespace {
constexpr int count = 10000;

// n is a parameter because a peer may fill a shorter buffer than we do; the items processed count
// n, which keeps the rates comparable.
template <class T, class Fill> void measure(benchmark::State& state, int n, Fill fill) {
  std::vector<T> r(n);
  for (auto _ : state) {
    fill(r.data());
    benchmark::DoNotOptimize(r.data());
  }
  state.SetItemsProcessed(state.iterations() * n);
}

// draw(stream, n, r) against a distribution of the C++ library, or a function of GSL's generator. A slow peer draws
// fewer numbers: compare the items per second.
template <class T, class Draw, class Peer>
void compare(const char* name, Draw draw, Peer peer, int peer_count = count) {
  // Integer types get no suffix. Without that test a 4-byte i32 would be titled "/float".
  const std::string title = std::string(name) + (std::is_integral_v<T> ? "" : sizeof(T) == 4 ? "/float" : "/double");
  // The lambda runs after compare() has returned, hence the captures by value. Creating and
  // deleting the stream stay outside the timed loop, and one stream feeds all fills of the run.
  benchmark::RegisterBenchmark(title.c_str(), [=](benchmark::State& state) {
    StreamState* stream;
    __kivNewStreamEx(&stream, BRNG_MT19937, 0, nullptr);
    measure<T>(state, count, [=](T* r) { draw(stream, count, r); });
    __kivDeleteStream(&stream);
  });
  benchmark::RegisterBenchmark((title + "/peer").c_str(), [=](benchmark::State& state) {
    // GSL peers are recognised by being callable with a gsl_rng*. Their result is converted to T,
    // since the GSL functions for real distributions return double.
    if constexpr (std::is_invocable_v<Peer, gsl_rng*>) {
      gsl_rng* engine = gsl_rng_alloc(gsl_rng_mt19937);
      measure<T>(state, peer_count, [=](T* r) {
        for (int i = 0; i < peer_count; ++i) r[i] = T(peer(engine));
      });
      gsl_rng_free(engine);
    } else {
      std::mt19937 engine;
      // The lambda is mutable because a C++ distribution may change as it draws. A normal
      // distribution, for one, can keep a second number for the next call.
      measure<T>(state, peer_count, [&, distribution = peer](T* r) mutable {
        for (int i = 0; i < peer_count; ++i) r[i] = distribution(engine);
      });
    }
  });
}

// s, n and r in the arguments refer to the parameters of this lambda, so they must be spelt just
// so at each use. The type of r is deduced, which lets one macro serve float, double and i32.
#define DRAW(name, ...) [](StreamState* s, int n, auto* r) { _kiv##name(__VA_ARGS__); }
// The letter P is joined to the entry names before DRAW expands, so COMPARE_ALL(s, float) reaches
// _kivsRngUniform and its like. The first number after an entry's name is its method: the two
// Gaussian rows differ in nothing else on our side.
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

// The same numbers, but `size` of them a call.
template <class Draw> auto in_portions(int size, Draw draw) {
  // size must divide n, because the last call also writes a full portion and would otherwise run
  // past the buffer. The sizes used here, 1, 50, 10, 4 and 20, all divide 10,000; portions of 50
  // make 200 calls.
  return [=](StreamState* s, int n, auto* r) {
    for (int done = 0; done < n; done += size) draw(s, size, r + done);
  };
}

// These rows show the cost of a call rather than of a number. The peers need no such wrapper, as
// they draw one number at a time anyway.
void compare_small_portions() {
  compare<double>("Gaussian/singly", in_portions(1, DRAW(dRngGaussian, 2, s, n, r, 0, 1)),
                  std::normal_distribution<double>());
  compare<double>("exponential/singly", in_portions(1, DRAW(dRngExponential, 0, s, n, r, 0, 1)),
                  std::exponential_distribution<double>());
  compare<double>("gamma 3/singly", in_portions(1, DRAW(dRngGamma, 0, s, n, r, 3, 0, 1)),
                  std::gamma_distribution<double>(3));
  compare<i32>("Poisson 105.3/singly", in_portions(1, DRAW(iRngPoisson, 0, s, n, r, 105.3)),
               std::poisson_distribution<i32>(105.3));
  compare<i32>("Poisson 5/by fifties", in_portions(50, DRAW(iRngPoisson, 0, s, n, r, 5)),
               std::poisson_distribution<i32>(5));
}

void compare_integers() {
  // The C++ distribution includes its upper limit, so it takes 99 where our entry is given 100.
  compare<i32>("integer uniform", DRAW(iRngUniform, 0, s, n, r, 0, 100), std::uniform_int_distribution<i32>(0, 99));
  // The peer yields bool, stored as 0 or 1 in the i32 buffer.
  compare<i32>("Bernoulli", DRAW(iRngBernoulli, 0, s, n, r, 0.3), std::bernoulli_distribution(0.3));
  compare<i32>("geometric", DRAW(iRngGeometric, 0, s, n, r, 0.3), std::geometric_distribution<i32>(0.3));
  for (auto [trials, p] : {std::pair{20, 0.3}, {100, 0.5}, {10000, 0.3}})
    compare<i32>(("binomial " + std::to_string(trials)).c_str(),
                 [=](StreamState* s, int n, i32* r) { _kiviRngBinomial(0, s, n, r, trials, p); },
                 std::binomial_distribution<i32>(trials, p));
  // The titles name a but not p, so two rows with the same a would get the same title.
  for (auto [a, p] : {std::pair{3, 0.3}, {50, 0.3}, {2, 0.01}, {1, 0.001}})
    compare<i32>(("negative binomial " + std::to_string(a)).c_str(),
                 [=](StreamState* s, int n, i32* r) { _kiviRngNegbinomial(0, s, n, r, a, p); },
                 std::negative_binomial_distribution<i32>(a, p));
  compare<i32>("Poisson 0.9/normal", DRAW(iRngPoisson, 1, s, n, r, 0.9), std::poisson_distribution<i32>(0.9));
  // Three of our variants for each mean: method 0, method 1, and the entry that takes a mean for
  // each number. The first two share one peer.
  for (int mean : {5, 50, 1000}) {
    const std::string name = "Poisson " + std::to_string(mean);
    const std::poisson_distribution<i32> peer(mean);
    compare<i32>(
        name.c_str(), [=](StreamState* s, int n, i32* r) { _kiviRngPoisson(0, s, n, r, mean); }, peer);
    compare<i32>((name + "/normal").c_str(), [=](StreamState* s, int n, i32* r) { _kiviRngPoisson(1, s, n, r, mean); },
                 peer);
    // The vector holds count equal means, one for each number drawn, so this lambda must not be
    // asked for more than count. It is captured by value and lives as long as the benchmark.
    compare<i32>((name + "/varying").c_str(),
                 [means = std::vector<double>(count, mean)](StreamState* s, int n, i32* r) {
                   _kiviRngPoissonV(0, s, n, r, means.data());
                 },
                 [=](gsl_rng* g) { return gsl_ran_poisson(g, mean); });
  }
  // l is the whole population, s1 the size of the sample and m the number of marked elements. GSL
  // wants marked, unmarked and sample instead: {100, 20, 30} becomes 30, 70 and 20. Its count
  // shrinks as the sample grows, from 501 numbers for a sample of 20 to a single one for 400,000,
  // where the division gives 0 and the added 1 keeps the buffer from being empty.
  for (auto [l, s1, m] : {std::array{100, 20, 30}, {1000, 400, 500}, {32000, 16000, 16000}, {1000000, 400000, 500000}})
    compare<i32>(("hypergeometric " + std::to_string(l)).c_str(),
                 [=](StreamState* s, int n, i32* r) { _kiviRngHypergeometric(0, s, n, r, l, s1, m); },
                 [=](gsl_rng* g) { return gsl_ran_hypergeometric(g, m, l - m, s1); },
                 1 + count / s1);                                        // it draws the sample element by element
  for (auto [k, trials] : {std::pair{10, 1}, {4, 10000}, {20, 1000}}) {  // a vector a call
    // k equal chances that add up to 1.
    const std::vector<double> chances(k, 1. / k);
    // A portion is one vector of k counts, so the portion's size is ignored and the entry is asked
    // for 1 vector. This needs k to divide count.
    compare<i32>(("multinomial " + std::to_string(trials) + " in " + std::to_string(k)).c_str(),
                 in_portions(k, [=](StreamState* s, int,
                                    i32* r) { _kiviRngMultinomial(0, s, 1, r, trials, k, chances.data()); }),
                 [=, vector = std::make_shared<std::vector<unsigned>>(k), next = std::make_shared<int>()](gsl_rng* g) {
                   // The peer must return one number a call, so a vector is drawn when next is 0
                   // and handed out over k calls. For k = 4 they return elements 1, 2, 3 and 0,
                   // and then next is 0 again. Both values sit behind shared pointers because the
                   // lambda's call operator is const and can't change its own captures.
                   if (*next == 0) gsl_ran_multinomial(g, k, trials, chances.data(), vector->data());
                   *next = (*next + 1) % k;
                   return (*vector)[*next];
                 });
  }
}

// Registration happens while this constant is initialised, before main. The order here is the
// order in which the benchmarks are listed and run.
const int registered = [] {
  COMPARE_ALL(s, float)
  COMPARE_ALL(d, double)
  compare_integers();
  compare_small_portions();
  return 0;
}();
}  // namespace
