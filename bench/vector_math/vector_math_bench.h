// Times an elementwise function beside its public peers, turn by turn in one run, so that a noisy machine is as noisy
// for each. A function joins by a line in its family's benchmark:
//
//   static Compare exp("dExp", {-700, 700}, {{"sleef", map<Sleef_expd4_u10avx2>}, {"glibc", map<_ZGVdN4v_exp>}});
//
// It prints nanoseconds an element for each accuracy and, for each peer, its time over ours.
#pragma once
#include <benchmark/benchmark.h>
#include <dlfcn.h>
#include <immintrin.h>
#include <sleef.h>

#include <array>
#include <chrono>
#include <random>
#include <string>
#include <vector>

#include "qor/pux_functions.h"
#include "vector_math/lanes.h"

// Numbers of type T give those of type R.
template <class T, class R = T> using Run = void(int n, const T* a, const T* b, R* r);

// Where a function with two results leaves the second.
template <class T> inline T second_results[1 << 14];

// A peer that takes a register, or two, over an array.
template <auto function, class T> void map(int n, const T* a, const T* b, T* r) {
  using L = Lanes<T>;
  for (int i = 0; i < n; i += L::count) {
    if constexpr (requires { function(L::load(a)).y; }) {
      auto both = function(L::load(a + i));
      L::store(r + i, both.x);
      L::store(second_results<T> + i, both.y);
    } else if constexpr (requires { function(L::load(a)); }) {
      L::store(r + i, function(L::load(a + i)));
    } else {
      L::store(r + i, function(L::load(a + i), L::load(b + i)));
    }
  }
}

// A peer, or a plain loop, for single elements.
template <auto function, class T, class R> void each(int n, const T* a, const T* b, R* r) {
  for (int i = 0; i < n; ++i) {
    if constexpr (requires { function(a[i]); })
      r[i] = function(a[i]);
    else
      r[i] = function(a[i], b[i]);
  }
}

struct Range {
  double from, to;
};

template <class T, class R = T> class Compare {
 public:
  struct Peer {
    const char* name;
    Run<T, R>* run;
  };
  enum Arity { unary, binary, two_results };

  // Makes an argument of two numbers from the range. By default they are its parts, or the first is all of it.
  using Maker = T(double, double);

  // The function's name may be followed by "/" and the kind of its arguments.
  Compare(std::string function, Range range, std::vector<Peer> peers, Arity arity = unary, Maker* make = of_parts)
      : Compare(range, peers, make) {
    auto record = dlsym(RTLD_DEFAULT, ("qor_pux_kernel_" + function.substr(0, function.find('/')) + "_ttab").c_str());
    for (int slot = 0; slot < 3; ++slot)
      benchmark::RegisterBenchmark(
          (function + "/" + std::array{"LA", "HA", "EP"}[slot]).c_str(),
          [=, this](benchmark::State& state) {
            if (arity == unary) {
              auto kernel = static_cast<PuxTTable<void(int, const T*, R*)>*>(record)->kernel[slot];
              measure(state, [=](const T* a, const T*, R* r) { kernel(count, a, r); });
            } else if (arity == two_results) {
              auto kernel = static_cast<PuxTTable<void(int, const T*, R*, R*)>*>(record)->kernel[slot];
              measure(state, [=](const T* a, const T*, R* r) { kernel(count, a, r, second_results<R>); });
            } else {
              auto kernel = static_cast<PuxTTable<void(int, const T*, const T*, R*)>*>(record)->kernel[slot];
              measure(state, [=](const T* a, const T* b, R* r) { kernel(count, a, b, r); });
            }
          })
          ->UseManualTime();
  }

  // A function of another signature comes wrapped in one of these.
  Compare(const char* function, Run<T, R>* ours, Range range, std::vector<Peer> peers)
      : Compare(range, peers, of_parts) {
    benchmark::RegisterBenchmark(function, [=, this](benchmark::State& state) {
      measure(state, [=](const T* a, const T* b, R* r) { ours(count, a, b, r); });
    })->UseManualTime();
  }

 private:
  static constexpr int count = 4096;

  static T of_parts(double x, double y) {
    if constexpr (std::is_arithmetic_v<T>)
      return T(x);
    else
      return T(x, y);
  }

  Compare(Range range, std::vector<Peer> peers, Maker* make) : a_(count), b_(count), r_(count), peers_(peers) {
    std::mt19937 random;
    std::uniform_real_distribution<> uniform(range.from, range.to);
    for (auto* numbers : {&a_, &b_})
      for (T& element : *numbers) {
        double x = uniform(random), y = std::is_arithmetic_v<T> ? 0 : uniform(random);
        element = make(x, y);
      }
  }

  template <class Ours> void measure(benchmark::State& state, Ours ours) {
    auto seconds = [&](auto run) {
      auto start = std::chrono::steady_clock::now();
      run(a_.data(), b_.data(), r_.data());
      benchmark::ClobberMemory();
      return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    };
    double own = 0;
    std::vector<double> theirs(peers_.size());
    for (auto _ : state) {
      double time = seconds(ours);
      own += time;
      state.SetIterationTime(time);
      for (std::size_t p = 0; p < peers_.size(); ++p)
        theirs[p] += seconds([&](const T* a, const T* b, R* r) { peers_[p].run(count, a, b, r); });
    }
    state.counters["ns"] = own / double(state.iterations()) / count * 1e9;
    for (std::size_t p = 0; p < peers_.size(); ++p) {
      state.counters[std::string(peers_[p].name) + "/ours"] = theirs[p] / own;
    }
  }

  std::vector<T> a_, b_;
  std::vector<R> r_;
  std::vector<Peer> peers_;
};
