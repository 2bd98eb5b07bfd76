// Sorting and quantiles on one thread, beside the standard library and GSL in turns.
#include <gsl/gsl_rstat.h>
#include <gsl/gsl_sort.h>
#include <gsl/gsl_statistics_double.h>

#include <algorithm>
#include <span>
#include <vector>

#include "qor/ss_primitives.h"
#include "statistics/timing.h"

namespace {

// Times `ours` beside two others, each on fresh copies of the same arrays: many short ones, lest the processor learn
// how they are sorted.
template <class Ours, class Std, class Gsl>
void beside_others(benchmark::State& state, const Ours& ours, const Std& standard, const Gsl& gsl) {
  // Keeps the work near 200'000 values whatever the length: n = 30 gives 6666 arrays. Above
  // 200'000 the quotient is 0, and max raises it to one array.
  const i64 n = state.range(0), arrays = std::max<i64>(200'000 / n, 1);
  const std::vector<double> values = normal_values(n * arrays);
  std::vector<double> copy(values.size());
  Seconds our_time{}, std_time{}, gsl_time{};
  core_set_threads(1);
  // The copy is made before the clock starts. It is needed for each contestant, since they
  // rearrange the values in place and the next one would otherwise be given sorted input.
  auto time = [&](const auto& sort) {
    copy = values;
    return time_of([&] {
      for (i64 i = 0; i < arrays; ++i) sort(std::span(copy.data() + i * n, n));
    });
  };
  for (auto _ : state) {
    const Seconds once = time(ours);
    our_time += once;
    std_time += time(standard);
    gsl_time += time(gsl);
    state.SetIterationTime(once.count());
  }
  // Divides by all values of all arrays, not by n, since one timing covers the whole set.
  state.counters["ns/value"] = our_time.count() * 1e9 / double(state.iterations() * values.size());
  state.counters["std/ours"] = std_time / our_time;
  state.counters["GSL/ours"] = gsl_time / our_time;
}

void radix_sort(benchmark::State& state) {
  // Allocated once, outside the timing, and reused for all arrays of this length.
  std::vector<double> buffer(state.range(0));
  // The length is passed in 32 bits, which the longest one registered, 1'000'000, fits.
  beside_others(
      state, [&](auto x) { qor_dft_avx2_yibsSortRadixAscend_64f_I(x.data(), buffer.data(), i32(x.size())); },
      [](auto x) { std::sort(x.begin(), x.end()); }, [](auto x) { gsl_sort(x.data(), 1, x.size()); });
}

void quick_sort(benchmark::State& state) {
  beside_others(
      state, [&](auto x) { __kivdQSort(i64(x.size()), x.data()); }, [](auto x) { std::sort(x.begin(), x.end()); },
      [](auto x) { gsl_sort(x.data(), 1, x.size()); });
}

// A task with its data, p variables in rows.
struct Task : SSTask {
  // The base is initialized before these members, so the constructor sets its pointers in the
  // body, when p, n and rows have their values.
  const i64 p, n, rows = SS_STORAGE_ROWS;

  Task(i64 p, i64 n) : SSTask{}, p(p), n(n) {
    integer_width = 1;
    dimension = &this->p;
    observation_count = &this->n;
    observation_storage = &rows;
  }
  // A copy would carry pointers to the p, n and rows of the source.
  Task(const Task&) = delete;
};

// A task's observations, sorted in place.
void sort_task(benchmark::State& state) {
  Task task(1, state.range(0));
  task.sorted_storage = &task.rows;
  beside_others(
      state,
      [&](auto x) {
        // Set anew for each call, because x moves on from array to array. Input and output are the
        // same memory, as they are for the two peers.
        task.observations = task.sorted_observations = x.data();
        _kivdSSSort(&task, 0, SS_METHOD_RADIX, core_services());
      },
      [](auto x) { std::sort(x.begin(), x.end()); }, [](auto x) { gsl_sort(x.data(), 1, x.size()); });
}

// A task's quantiles of some evenly spread orders, for each of its variables.
void quantiles(benchmark::State& state) {
  // The first argument counts the values of all variables together, so it should be a multiple of
  // p: {60, 1, 3} gives three variables of 20 observations.
  const i64 count = state.range(1), p = state.range(2), n = state.range(0) / p;
  std::vector<double> orders(count), results(p * count);
  // Spreads the orders strictly between 0 and 1: a count of 3 gives 0.25, 0.5 and 0.75.
  for (i64 i = 0; i < count; ++i) orders[i] = double(i + 1) / double(count + 1);
  Task task(p, n);
  task.quantile_order_count = &count;
  task.quantile_orders = orders.data();
  task.quantiles = results.data();
  beside_others(
      state,
      [&](auto x) {
        task.observations = x.data();
        _kivdSSQuantiles(&task, SS_EST_QUANTILES, SS_METHOD_FAST, core_services());
      },
      [&](auto x) {
        // One index runs over variables and orders: i / count is the variable and i % count the
        // order. With three orders, i = 4 means variable 1 and order 1.
        for (i64 i = 0; i < p * count; ++i) {
          const auto variable = x.subspan(i / count * n, n);
          // Takes the element at or below the exact rank, without interpolation. For n = 30 and
          // order 0.5 the rank is 14.5 and element 14 is taken, where GSL interpolates between 14
          // and 15.
          const auto at = variable.begin() + i64(double(n - 1) * orders[i % count]);
          // A later order starts from what the previous one rearranged, which is harmless: the
          // selection holds for any permutation of the same values.
          std::nth_element(variable.begin(), at, variable.end());
          results[i] = *at;
        }
      },
      [&](auto x) {
        for (i64 i = 0; i < p * count; ++i) {
          double* const variable = x.data() + i / count * n;
          // Sorts at the first order of a variable; its other orders read the sorted values.
          if (i % count == 0) gsl_sort(variable, 1, n);
          results[i] = gsl_stats_quantile_from_sorted_data(variable, 1, n, orders[i % count]);
        }
      });
}

// The median of a stream in portions of 1000, within 1 % of the ranks. GSL's running estimate promises nothing.
void stream_median(benchmark::State& state) {
  // The task keeps pointers to these and to result, so they are declared outside the timed calls.
  const double order = 0.5, epsilon = 0.01;
  double result;
  beside_others(
      state,
      [&](auto x) {
        // Lengths up to 1000 make one portion. Longer ones must be multiples of 1000, as those
        // registered are: the loop reads whole portions and knows the last one by its ending
        // exactly at x.size(). Since one, portion and rows are handed over by address, they must
        // outlive the task, which is deleted before they go out of scope.
        const i64 one = 1, portion = std::min<i64>(x.size(), 1000), rows = SS_STORAGE_ROWS;
        SSTask* task;
        __kivdSSNewTask(&task, &one, &portion, &rows, x.data(), nullptr, nullptr, 1);
        task->stream_param_count = task->stream_order_count = &one;
        task->stream_params = &epsilon;
        task->stream_orders = &order;
        task->stream_quantiles = &result;
        for (std::size_t i = 0; i < x.size(); i += portion) {
          task->observations = x.data() + i;
          // With 10'000 values the first nine calls add their portions and the tenth, at i = 9000,
          // asks for the result.
          const bool last = i + portion == x.size();
          _kivdSSStreamQuantiles(task, 0, last ? SS_METHOD_STREAM_COMPUTE : SS_METHOD_STREAM_ADD, core_services());
        }
        __kivSSDeleteTask(&task);
      },
      [&](auto x) {
        std::nth_element(x.begin(), x.begin() + x.size() / 2, x.end());
        // For an even length this is the upper of the two middle values, such as x[15] of 30.
        result = x[x.size() / 2];
      },
      [&](auto x) {
        // Allocation and release fall within the timing, just as the task above is created and
        // deleted there.
        gsl_rstat_quantile_workspace* const stream = gsl_rstat_quantile_alloc(order);
        for (double v : x) gsl_rstat_quantile_add(v, stream);
        result = gsl_rstat_quantile_get(stream);
        gsl_rstat_quantile_free(stream);
      });
}

// Must stay above the registrations: they read it during start-up, and objects of one source file
// are initialized in the order of their definition.
const std::vector<i64> lengths = {30, 100, 1000, 10'000, 1'000'000};
BENCHMARK(radix_sort)->ArgName("n")->ArgsProduct({lengths})->UseManualTime();
BENCHMARK(quick_sort)->ArgName("n")->ArgsProduct({lengths})->UseManualTime();
BENCHMARK(sort_task)->ArgName("n")->Arg(1000)->Arg(8'000'000)->UseManualTime();
// Gives 15 cases of a single variable, then one of three very short variables.
BENCHMARK(quantiles)
    ->ArgNames({"values", "orders", "variables"})
    ->ArgsProduct({lengths, {1, 3, 99}, {1}})
    ->Args({60, 1, 3})
    ->UseManualTime();
BENCHMARK(stream_median)->ArgName("n")->ArgsProduct({lengths})->UseManualTime();

}  // namespace
