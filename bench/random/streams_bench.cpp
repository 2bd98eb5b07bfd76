// Uniform doubles of every engine, beside the standard library's Mersenne twister; and skips.
#include <benchmark/benchmark.h>

#include <random>
#include <vector>

#include "qor/kiv_streams.h"
#include "random/streams/registry.h"

static constexpr int count = 100000;

static void standard(benchmark::State& state) {
  // The engine keeps its default seed, so the sequence repeats from run to run. The distribution's
  // default range is [0, 1), the bounds passed to the engines below.
  std::mt19937 engine;
  std::uniform_real_distribution<double> uniform;
  std::vector<double> r(count);
  for (auto _ : state) {
    for (double& x : r) x = uniform(engine);
    benchmark::DoNotOptimize(r.data());
  }
  state.SetItemsProcessed(state.iterations() * count);
}
BENCHMARK(standard);

static void engine(benchmark::State& state, u32 id) {
  StreamState* stream;
  u32 seed = 1;
  if (__kivNewStreamEx(&stream, id, 1, &seed) < 0) return state.SkipWithError("no such engine");
  std::vector<double> r(count);
  for (auto _ : state) {
    // One call fills the whole array, where the loop above draws value by value.
    brng_row(id).dBRng(stream, count, r.data(), 0, 1);
    benchmark::DoNotOptimize(r.data());
  }
  state.SetItemsProcessed(state.iterations() * count);
  __kivDeleteStream(&stream);
}
// The id is pasted onto BRNG_ and also names the case: ENGINE(WH) runs BRNG_WH as engine/WH.
#define ENGINE(id) BENCHMARK_CAPTURE(engine, id, BRNG_##id)
ENGINE(MCG31M1);
ENGINE(R250);
ENGINE(MRG32K3A);
ENGINE(MCG59);
ENGINE(WH);
ENGINE(MT19937);
ENGINE(MT2203);
ENGINE(SFMT19937);
ENGINE(ARS5);
ENGINE(PHILOX4X32X10);

// Here count is the distance to skip and hides the constant of that name. The stream is not reset
// between iterations, so each skip starts where the last one ended.
static void skip(benchmark::State& state, u32 id, u64 count) {
  StreamState* stream;
  __kivNewStreamEx(&stream, id, 0, nullptr);
  for (auto _ : state) __kivSkipAheadStream(stream, count);
  __kivDeleteStream(&stream);
}
BENCHMARK_CAPTURE(skip, SFMT19937_short, BRNG_SFMT19937, 100000)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(skip, MT19937_2_60, BRNG_MT19937, u64(1) << 60)->Unit(benchmark::kMicrosecond);
