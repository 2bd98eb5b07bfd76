// Plays the core library's part: loads the kernel library, calls a few of its routines and shows what comes out.
#include <dlfcn.h>

#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <random>
#include <vector>

#include "core_controls.h"
#include "data_fitting/zq_exports.h"
#include "qor/kiv_distributions.h"
#include "qor/kiv_streams.h"
#include "random/streams/engines.h"
#include "statistics/ss_exports.h"

namespace {

void* library;

template <class Signature> Signature* routine(const char* name) {
  void* address = dlsym(library, name);
  if (!address) std::printf("%s\n", dlerror()), std::exit(1);
  return reinterpret_cast<Signature*>(address);
}
#define ROUTINE(name) routine<decltype(name)>(#name)

// The fastest of many runs, for each of `count` elements.
template <class Work> double nanoseconds(int count, Work work) {
  double best = 1e9;
  for (int i = 0; i < 200; ++i) {
    auto start = std::chrono::steady_clock::now();
    work();
    best = std::min(best, std::chrono::duration<double, std::nano>(std::chrono::steady_clock::now() - start).count());
  }
  return best / count;
}

constexpr int n = 4096;
std::vector<double> x(n), y(n);

void vector_math() {
  auto exp = routine<void(int, const double*, double*)>("_puxdExp");
  for (int i = 0; i < n; ++i) x[i] = i * 1e-3;
  double ours = nanoseconds(n, [=] { exp(n, x.data(), y.data()); });
  std::printf("Vector math\n  e^1 = %.16g, and e is 2.718281828459045\n", y[1000]);
  double theirs = nanoseconds(n, [] {
    for (int i = 0; i < n; ++i) y[i] = std::exp(x[i]);
  });
  std::printf("  %.2f ns a value, the C library takes %.2f\n", ours, theirs);
}

void random_numbers() {
  auto draw = ROUTINE(__kivdBRngMT19937);
  auto skip = ROUTINE(__kivSkipAheadStream);
  auto remove = ROUTINE(__kivDeleteStream);
  StreamState *stream, *second, *reloaded;
  const u32 seed = 2026;
  ROUTINE(__kivNewStreamEx)(&stream, BRNG_MT19937, 1, &seed);

  ROUTINE(__kivCopyStream)(&second, stream);  // the second half of 2n numbers for another worker
  skip(second, n);
  draw(stream, n, y.data(), 0, 1);
  double first_of_second, next, again, mean = 0;
  draw(second, 1, &first_of_second, 0, 1);
  for (double u : y) mean += u / n;
  std::printf("Random numbers\n  mean of %d uniform numbers: %.3f, expected 0.5 +- 0.005\n", n, mean);

  std::vector<char> image(ROUTINE(__kivGetStreamSize)(stream));
  ROUTINE(__kivSaveStreamM)(stream, image.data());
  draw(stream, 1, &next, 0, 1);
  ROUTINE(__kivLoadStreamM)(&reloaded, image.data());
  draw(reloaded, 1, &again, 0, 1);
  std::printf("  the next one: %.6f; from a copy that skipped there: %.6f; from a saved and reloaded stream: %.6f\n",
              next, first_of_second, again);

  double ours = nanoseconds(n, [=] { draw(stream, n, y.data(), 0, 1); });
  std::mt19937 peer;
  std::uniform_real_distribution<double> uniform;
  double theirs = nanoseconds(n, [&] {
    for (double& u : y) u = uniform(peer);
  });
  std::printf("  %.2f ns a number, the C++ library takes %.2f\n", ours, theirs);
  for (StreamState* s : {stream, second, reloaded}) remove(&s);
}

void data_fitting() {
  const int breakpoints = 101;
  std::vector<double> at(breakpoints), value(breakpoints), coefficients(4 * (breakpoints - 1));
  for (int i = 0; i < breakpoints; ++i) at[i] = i * 2 * M_PI / (breakpoints - 1), value[i] = std::sin(at[i]);
  for (int i = 0; i < n; ++i) x[i] = i * 2 * M_PI / n;

  SplineTask<double>* task;
  ROUTINE(qor_zq_kernel_dNewTask1D)(&task, breakpoints, at.data(), 0, 1, value.data(), 0, 0);
  ROUTINE(qor_zq_kernel_dEditPPSpline1D)
  (task, 4, TYPE_STANDARD, BC_FREE_END, nullptr, 0, nullptr, coefficients.data(), 0);
  ROUTINE(qor_zq_kernel_dZQNaturalCubicSpline1D)(task, 0, 0, core_services());

  auto interpolate = ROUTINE(qor_zq_kernel_dZQInterpolate1D);
  const i32 value_only = 1;
  double ours = nanoseconds(n, [=] {
    interpolate(task, 1, 0, n, x.data(), SITES_SORTED, 1, &value_only, nullptr, y.data(), 0, nullptr, nullptr, nullptr,
                nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, core_services());
  });
  double worst = 0;
  for (int i = 0; i < n; ++i) worst = std::max(worst, std::abs(y[i] - std::sin(x[i])));
  std::printf("Data fitting\n  a cubic spline through %d points of the sine is off by %.1e at most\n", breakpoints,
              worst);
  std::printf("  %.2f ns a value\n", ours);
  ROUTINE(qor_zq_kernel_DeleteTask)(reinterpret_cast<TaskHead**>(&task));
}

void statistics() {
  const u32 seed = 1;
  StreamState* stream;
  ROUTINE(__kivNewStreamEx)(&stream, BRNG_SFMT19937, 1, &seed);
  ROUTINE(_kivdRngGaussian)(2, stream, n, x.data(), 10, 3);
  ROUTINE(__kivDeleteStream)(&stream);

  const i64 variables = 1, observations = n, storage = SS_STORAGE_ROWS;
  double mean, raw2, variance;
  SSTask* task;
  ROUTINE(__kivdSSNewTask)(&task, &variables, &observations, &storage, x.data(), nullptr, nullptr, 1);
  ROUTINE(__kivdSSEditMoments)(task, &mean, &raw2, nullptr, nullptr, &variance, nullptr, nullptr);
  auto basic = ROUTINE(_kivdSSBasic);
  double ours =
      nanoseconds(n, [=] { basic(task, SS_EST_MEAN | SS_EST_CENTRAL_MOMENT_2, SS_METHOD_FAST, core_services()); });
  std::printf("Statistics\n  %d normal numbers around 10 with deviation 3 have mean %.2f and deviation %.2f\n", n, mean,
              std::sqrt(variance));
  std::printf("  %.2f ns a number\n", ours);
  ROUTINE(__kivSSDeleteTask)(&task);
}

}  // namespace

int main(int, char** arguments) {
  library = dlopen(arguments[1], RTLD_NOW | RTLD_LOCAL);
  if (!library) return std::printf("%s\n", dlerror()), 1;
  vector_math();
  random_numbers();
  data_fitting();
  statistics();
}
