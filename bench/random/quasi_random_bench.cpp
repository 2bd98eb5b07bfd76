// Sobol and Niederreiter numbers beside GSL's, and a thousand dimensions on several threads.
#include <benchmark/benchmark.h>
#include <gsl/gsl_qrng.h>

#include <vector>

#include "core_controls.h"
#include "qor/kiv_streams.h"
#include "random/streams/registry.h"

namespace {
// A multiple of 1, 3, 10 and 40, the dimensions used below, so the buffer holds whole points.
constexpr int count = 120000;

void gsl(benchmark::State& state, const gsl_qrng_type* type) {
  const int dimen = int(state.range(0));
  gsl_qrng* generator = gsl_qrng_alloc(type, dimen);
  std::vector<double> r(count);
  for (auto _ : state) {
    // One call writes a point of dimen numbers from r[i] on. A count that dimen did not divide
    // would make the last point run past the buffer.
    for (int i = 0; i < count; i += dimen) gsl_qrng_get(generator, &r[i]);
    benchmark::DoNotOptimize(r.data());
  }
  state.SetItemsProcessed(state.iterations() * count);
  gsl_qrng_free(generator);
}

// Picks the generator's double or float entry by the size of T and passes on its status, which
// run() tests for a negative value.
template <class T> int draw(const BrngProperties& row, StreamState* stream, std::vector<T>& r) {
  if constexpr (sizeof(T) == 8) {
    return row.dBRng(stream, int(r.size()), r.data(), 0, 1);
  } else {
    return row.sBRng(stream, int(r.size()), r.data(), 0, 1);
  }
}

// Keeps start untouched as a copy of the fresh stream. When a draw fails, its state is copied back
// into stream, so a long run can go on without a new stream being set up inside the timed loop.
template <class T> void run(benchmark::State& state, u32 id, const std::vector<u32>& params, std::vector<T> r) {
  StreamState *start, *stream;
  __kivNewStreamEx(&start, id, int(params.size()), params.data());
  __kivCopyStream(&stream, start);
  const BrngProperties& row = brng_row(id);
  for (auto _ : state) {
    if (draw(row, stream, r) < 0) __kivCopyStreamState(stream, start);  // after 2^32 numbers
    benchmark::DoNotOptimize(r.data());
  }
  state.SetItemsProcessed(state.iterations() * r.size());
  __kivDeleteStream(&stream);
  __kivDeleteStream(&start);
}

template <class T> void qor(benchmark::State& state, u32 id, T) {
  run(state, id, {u32(state.range(0))}, std::vector<T>(count));
}

void user_dimensions(benchmark::State& state) {
  constexpr int dimen = 1000, points = 10000;
  // Three leading words, then 32 words for each of the 1000 dimensions: 32,003 in all.
  std::vector<u32> params = {dimen, QRNG_USER_PARAMS, QRNG_DIRECTIONS};
  // Unsigned multiplication wraps modulo 2^32, so i = 2 gives 1013904226. The words are the same
  // in each run.
  for (u32 i = 0; i < 32 * dimen; ++i) params.push_back(i * 2654435761u);
  core_set_threads(state.range(0));
  // The buffer holds 10,000 whole points, that is 10 million doubles or 80 MB.
  run(state, BRNG_SOBOL, params, std::vector<double>(dimen * points));
  core_set_threads(0);
}

#define DIMENSIONS Arg(1)->Arg(3)->Arg(10)->Arg(40)
BENCHMARK_CAPTURE(gsl, sobol, gsl_qrng_sobol)->DIMENSIONS;
BENCHMARK_CAPTURE(qor, sobol, BRNG_SOBOL, 0.0)->DIMENSIONS;
BENCHMARK_CAPTURE(qor, sobol_floats, BRNG_SOBOL, 0.0f)->DIMENSIONS;
BENCHMARK_CAPTURE(gsl, niederreiter, gsl_qrng_niederreiter_2)->Arg(10);
BENCHMARK_CAPTURE(qor, niederreiter, BRNG_NIEDERR, 0.0)->Arg(10);
// The argument is the number of threads: 1, 2, 4 and 8. Real time counts, as the calling thread's
// own time would miss the others' work.
BENCHMARK(user_dimensions)->RangeMultiplier(2)->Range(1, 8)->UseRealTime();
}  // namespace
