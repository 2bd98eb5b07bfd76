// What the benchmarks of statistics share.
#pragma once
#include <benchmark/benchmark.h>

#include <chrono>
#include <random>
#include <vector>

#include "core_controls.h"
#include "qor/ss_entries.h"

using Seconds = std::chrono::duration<double>;

// Uses the steady clock, which is never set back, and converts its ticks to seconds in double.
template <class Call> Seconds time_of(const Call& call) {
  const auto start = std::chrono::steady_clock::now();
  call();
  return std::chrono::steady_clock::now() - start;
}

// The engine keeps its default seed, so equal lengths give equal values, with mean 10 and
// deviation 2.
inline std::vector<double> normal_values(i64 n) {
  std::mt19937_64 engine;
  std::normal_distribution<double> normal(10, 2);
  std::vector<double> values(n);
  for (double& v : values) v = normal(engine);
  return values;
}
