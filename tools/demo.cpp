// Calls a few routines of each domain, as any caller would, and shows what comes out.
#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <numbers>
#include <numeric>
#include <random>
#include <source_location>
#include <vector>

#include "qor/kiv_distributions.h"
#include "qor/kiv_streams.h"
#include "qor/pux_functions.h"
#include "qor/ss_entries.h"
#include "qor/stand_in.h"
#include "qor/zq_entries.h"

namespace {

// Runs four independent demonstrations in turn, each of which prepares its own data, calls the
// library, prints a result beside a known or expected value and then a time per element. A
// negative status given to check ends the program at once, so later steps can rely on earlier
// ones. The demonstrations share only helpers and n, the array length that nanoseconds also
// divides by, so every timed piece of work must handle exactly n elements.
constexpr int n = 4096;

// Ends the demo if a routine has failed. In every domain, errors are negative.
void check(int status, std::source_location call = std::source_location::current()) {
  // Zero and positive values pass. The default argument is evaluated at the call, so the location
  // printed below is that of the failing check, not of this function.
  if (status >= 0) return;
  std::fprintf(stderr, "%s:%u: status %d\n", call.file_name(), call.line(), status);
  std::exit(EXIT_FAILURE);
}

// The fastest of many runs, for each of the n elements.
double nanoseconds(auto work) {
  using Clock = std::chrono::steady_clock;
  // The longest duration lets the first run replace it; later runs count only if faster, which
  // drops those slowed by interruptions or cold caches.
  std::chrono::duration<double, std::nano> best = Clock::duration::max();
  for (int run = 0; run < 200; ++run) {
    const Clock::time_point start = Clock::now();
    work();
    best = std::min<decltype(best)>(best, Clock::now() - start);
  }
  return best.count() / n;
}

void vector_math() {
  std::vector<double> x(n), y(n);
  for (int i = 0; i < n; ++i) x[i] = i / 1000.0;
  const double ours = nanoseconds([&] { _puxdExp(n, x.data(), y.data()); });
  // x[1000] is 1000 / 1000.0 = 1 exactly, so y[1000] is the library's e. It must be printed before
  // the next timing overwrites y.
  std::printf("Vector math\n  e^1 = %.16g, and e is %.16g\n", y[1000], std::numbers::e);
  const double theirs = nanoseconds([&] {
    for (int i = 0; i < n; ++i) y[i] = std::exp(x[i]);
  });
  std::printf("  %.2f ns a value, the C library takes %.2f\n", ours, theirs);
}

void random_numbers() {
  const auto draw = [](StreamState* stream, int count, double* u) {
    check(_kivdRngUniform(KIV_METHOD_DEFAULT, stream, count, u, 0, 1));
  };
  const std::uint32_t seed = 2026;
  StreamState *stream, *skipped, *reloaded;
  check(__kivNewStreamEx(&stream, BRNG_MT19937, 1, &seed));
  check(__kivCopyStream(&skipped, stream));  // for another worker, who takes the numbers after the first n
  // The copy was made before any draw, so skipping n puts it where stream will stand after its
  // first n numbers.
  check(__kivSkipAheadStream(skipped, n));

  std::vector<double> u(n);
  draw(stream, n, u.data());
  // One uniform number has deviation 1/sqrt(12) = 0.289, so the mean of 4096 has 0.289 / 64 =
  // 0.0045. The margin is about one deviation, and another seed may exceed it.
  std::printf("Random numbers\n  mean of %d uniform numbers: %.3f, expected 0.5 +- 0.005\n", n,
              std::accumulate(u.begin(), u.end(), 0.0) / n);

  std::vector<char> image(__kivGetStreamSize(stream));
  // Saved after the first n numbers and before the next draw, so that all three streams stand at
  // the same place.
  check(__kivSaveStreamM(stream, image.data()));
  check(__kivLoadStreamM(&reloaded, image.data()));
  draw(stream, 1, &u[0]);
  draw(skipped, 1, &u[1]);
  draw(reloaded, 1, &u[2]);
  std::printf("  the next one: %.6f; from a copy that skipped there: %.6f; from a saved and reloaded stream: %.6f\n",
              u[0], u[1], u[2]);

  const double ours = nanoseconds([&] { draw(stream, n, u.data()); });
  std::mt19937 peer;
  std::uniform_real_distribution<double> uniform;
  const double theirs = nanoseconds([&] { std::ranges::generate(u, [&] { return uniform(peer); }); });
  std::printf("  %.2f ns a number, the C++ library takes %.2f\n", ours, theirs);
  // The loop variable is a copy of each pointer, so the outer three keep their old values and must
  // not be used afterwards.
  for (StreamState* each : {stream, skipped, reloaded}) check(__kivDeleteStream(&each));
}

void data_fitting() {
  constexpr int breakpoints = 101, functions = 1, int64_flag = 0;
  constexpr double period = 2 * std::numbers::pi;
  std::vector<double> x(breakpoints), y(breakpoints), coefficients(ZQ_ORDER_CUBIC * (breakpoints - 1));
  for (int i = 0; i < breakpoints; ++i) {
    x[i] = i * period / (breakpoints - 1);
    y[i] = std::sin(x[i]);
  }
  SplineTask<double>* task;
  check(
      qor_zq_kernel_dNewTask1D(&task, breakpoints, x.data(), ZQ_NO_HINT, functions, y.data(), ZQ_NO_HINT, int64_flag));
  // Free ends suit this data: a natural spline has zero second derivative at both ends, as the
  // sine has at 0 and 2 pi.
  check(qor_zq_kernel_dEditPPSpline1D(task, ZQ_ORDER_CUBIC, ZQ_TYPE_STANDARD, ZQ_BC_FREE_END, nullptr, ZQ_IC_NONE,
                                      nullptr, coefficients.data(), ZQ_NO_HINT));
  check(qor_zq_kernel_dZQNaturalCubicSpline1D(task, 0, ZQ_METHOD_DEFAULT, core_services()));

  std::vector<double> sites(n), values(n);
  // Ascending, as ZQ_SITES_SORTED promises below, and ending one step short of the period, so
  // inside the breakpoints.
  for (int i = 0; i < n; ++i) sites[i] = i * period / n;
  const int orders[] = {1};  // the value, and no derivative
  const double ours = nanoseconds([&] {
    check(qor_zq_kernel_dZQInterpolate1D(task, ZQ_INTERP_VALUES, ZQ_METHOD_DEFAULT, n, sites.data(), ZQ_SITES_SORTED,
                                         std::size(orders), orders, nullptr, values.data(), ZQ_NO_HINT, nullptr,
                                         nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                                         core_services()));
  });
  double worst = 0;
  // About 41 sites fall into each of the 100 intervals, so the error between breakpoints is seen
  // too.
  for (int i = 0; i < n; ++i) worst = std::max(worst, std::abs(values[i] - std::sin(sites[i])));
  std::printf("Data fitting\n  a cubic spline through %d points of the sine is off by %.1e at most\n", breakpoints,
              worst);
  std::printf("  %.2f ns a value\n", ours);
  check(qor_zq_kernel_DeleteTask(&task));
}

void statistics() {
  const std::uint32_t seed = 1;
  std::vector<double> x(n);
  StreamState* stream;
  check(__kivNewStreamEx(&stream, BRNG_SFMT19937, 1, &seed));
  check(_kivdRngGaussian(GaussianInverse, stream, n, x.data(), 10, 3));
  check(__kivDeleteStream(&stream));

  const int variables = 1, observations = n, storage = SS_STORAGE_ROWS, integer_width = 0;
  double mean, mean_square, variance;
  SSTask* task;
  check(__kivdSSNewTask(&task, &variables, &observations, &storage, x.data(), nullptr, nullptr, integer_width));
  check(__kivdSSEditMoments(task, &mean, &mean_square, nullptr, nullptr, &variance, nullptr, nullptr));
  const double ours = nanoseconds(
      [&] { check(_kivdSSBasic(task, SS_EST_MEAN | SS_EST_CENTRAL_MOMENT_2, SS_METHOD_FAST, core_services())); });
  std::printf("Statistics\n  %d normal numbers around 10 with deviation 3 have mean %.2f and deviation %.2f\n", n, mean,
              std::sqrt(variance));
  std::printf("  %.2f ns a number\n", ours);
  check(__kivSSDeleteTask(&task));
}

}  // namespace

int main() {
  // Tested before any library call, so an unsuitable processor gets a message instead of an
  // illegal instruction.
  if (!__builtin_cpu_supports("avx2") || !__builtin_cpu_supports("fma")) {
    std::fprintf(stderr, "This library needs a processor with AVX2 and FMA, and this one lacks them.\n");
    return EXIT_FAILURE;
  }
  vector_math();
  random_numbers();
  data_fitting();
  statistics();
}
