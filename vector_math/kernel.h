// The kernel frame: everything that the elementwise kernels share. A function supplies its maths,
//
//   struct ExpHA : Unary<double> {
//     static constexpr char name[] = "vdExp";   // for reports
//     L4 lanes(D4 x, D4& y) const;              // one register; returns the lanes it can't do
//     L4 slow_lanes(D4 x, D4& y) const;         // may try those again; returns what it can't do either
//     int rare(double x, double& y) const;      // one element that is left; returns its status
//   };
//
// and Kernel<ExpHA> runs it over dense or strided arrays: floating-point environment, blocks, tails, rare lanes in
// order, reports. A function whose lanes() can do everything returns nothing from it and has neither rare() nor a
// name. Scalar arguments are members of the function object. If it has elsewhere(n, in, out), that may do a whole call in
// another way, before the environment is set.
#pragma once
#include <algorithm>
#include <bit>
#include <tuple>
#include <type_traits>

#include "vector_math/environment.h"
#include "vector_math/lanes.h"

template <class T, class... More> struct Types { using First = T; };

// The element types of a function's argument and result arrays.
template <class Args, class Res> struct Function {
  using Arguments = Args;
  using Results = Res;
  using A = typename Args::First;
  using R = typename Res::First;
  static constexpr double fill = 0.75;  // what idle lanes of a dense tail compute: never special
};
template <class T> using Unary = Function<Types<T>, Types<T>>;
template <class T> using Binary = Function<Types<T, T>, Types<T>>;
template <class T> using TwoResults = Function<Types<T>, Types<T, T>>;
template <class T> struct WithScalar : Unary<T> { T b; };  // a second argument, the same for all elements

template <class T> struct Dense {
  T* base;
  T& operator[](i64 i) const { return base[i]; }
};
template <class T> struct Strided {
  T* base;
  int step;
  T& operator[](i64 i) const { return base[i * step]; }
};

// The error reporter of an array's element type and form.
inline constexpr auto reporter(Dense<float>) { return qor_pux_kernel_sError; }
inline constexpr auto reporter(Dense<double>) { return qor_pux_kernel_dError; }
inline constexpr auto reporter(Strided<float>) { return qor_pux_kernel_sErrorI; }
inline constexpr auto reporter(Strided<double>) { return qor_pux_kernel_dErrorI; }

// Reports element i. A function of one argument or one result passes it twice.
template <class In, class Out> void report(int status, i64 i, const In& in, const Out& out, const char* name) {
  auto a = std::get<0>(in), b = std::get<std::tuple_size_v<In> - 1>(in);
  auto r = std::get<0>(out), s = std::get<std::tuple_size_v<Out> - 1>(out);
  if constexpr (requires { a.step; })
    reporter(r)(status, int(i), a.base, a.step, b.base, b.step, r.base, r.step, s.base, s.step, name);
  else
    reporter(r)(status, int(i), a.base, b.base, r.base, s.base, name);
}

template <class F, class Args = typename F::Arguments, class Results = typename F::Results> class Kernel;

template <class F, class... A, class... R> class Kernel<F, Types<A...>, Types<R...>> {
  using Element = std::tuple_element_t<0, std::tuple<A...>>;
  static constexpr int L = Lanes<Element>::count;
  static constexpr int together = 4;  // registers of each array in flight: they hide each other's latencies
  static constexpr bool has_rare = requires { &F::rare; };

 public:
  // All but the cold parts, which take copies, is inlined: the arrays' addresses stay in registers across stores.
  template <template <class> class Array>
  [[gnu::always_inline]] static void run(int n, F f, std::tuple<Array<const A>...> in, std::tuple<Array<R>...> out) {
    if constexpr (requires { f.elsewhere(n, std::get<0>(in), std::get<0>(out)); })
      if (f.elsewhere(n, std::get<0>(in), std::get<0>(out))) return;
    FpEnvironment environment;
    if constexpr (!std::is_empty_v<F>) asm volatile("" : "+m"(f));  // nor is a scalar argument used before it
    elements(n, f, in, out);
  }

  // The same for a caller that has set the environment.
  template <template <class> class Array>
  [[gnu::always_inline]] static void elements(int n, const F& f, std::tuple<Array<const A>...> in,
                                              std::tuple<Array<R>...> out) {
    i64 i = 0;
    for (; i + together * L <= n; i += together * L) block(f, in, out, i);
    for (; i < n; i += L) one(f, in, out, i, int(std::min<i64>(n - i, L)));
  }

 private:
  // Whole registers. If any holds a rare lane, they go one by one instead.
  template <class In, class Out>
  [[gnu::always_inline]] static void block(const F& f, const In& in, const Out& out, i64 i) {
    [&]<std::size_t... a, std::size_t... r>(std::index_sequence<a...>, std::index_sequence<r...>)
        __attribute__((always_inline)) {
      std::tuple<Register<A>[together]...> x;
      std::tuple<Register<R>[together]...> y;
      Mask<Element> rare{};
#pragma GCC unroll 8
      for (int k = 0; k < together; ++k) {
        ((std::get<a>(x)[k] = load(std::get<a>(in), i + k * L, L)), ...);
        if constexpr (has_rare)
          rare |= f.lanes(std::get<a>(x)[k]..., std::get<r>(y)[k]...);
        else
          f.lanes(std::get<a>(x)[k]..., std::get<r>(y)[k]...);
      }
      if (has_rare && bits(rare)) [[unlikely]]
        return one_by_one(f, in, out, i);
#pragma GCC unroll 8
      for (int k = 0; k < together; ++k) (store(std::get<r>(out), i + k * L, L, std::get<r>(y)[k]), ...);
    }
    (std::index_sequence_for<A...>{}, std::index_sequence_for<R...>{});
  }

  template <class In, class Out> [[gnu::noinline]] static void one_by_one(F f, In in, Out out, i64 i) {
    for (int k = 0; k < together; ++k) one(f, in, out, i + k * L, L);
  }

  // One register, of which the first `live` lanes count.
  template <class In, class Out>
  [[gnu::always_inline]] static void one(const F& f, const In& in, const Out& out, i64 i, int live) {
    [&]<std::size_t... a, std::size_t... r>(std::index_sequence<a...>, std::index_sequence<r...>)
        __attribute__((always_inline)) {
      std::tuple<Register<A>...> x{load(std::get<a>(in), i, live)...};
      std::tuple<Register<R>...> y;
      if constexpr (has_rare) {
        Mask<Element> rare = f.lanes(std::get<a>(x)..., std::get<r>(y)...);
        if (bits(rare)) [[unlikely]]
          return rescue(f, in, out, i, live, rare, std::get<a>(x)..., std::get<r>(y)...);
      } else {
        f.lanes(std::get<a>(x)..., std::get<r>(y)...);
      }
      (store(std::get<r>(out), i, live, std::get<r>(y)), ...);
    }
    (std::index_sequence_for<A...>{}, std::index_sequence_for<R...>{});
  }

  // The lanes that F::lanes left over, lowest first. A reported one is stored before the report and read back after
  // it, so that the report sees the result and may change it.
  template <class In, class Out>
  [[gnu::noinline]] static void rescue(F f, In in, Out out, i64 i, int live, Mask<Element> left, Register<A>... x,
                                       Register<R>... y) {
    [&]<std::size_t... r>(std::index_sequence<r...>) {
      if constexpr (requires { &F::slow_lanes; }) {
        std::tuple<Register<R>...> slow;
        Mask<Element> still = f.slow_lanes(x..., std::get<r>(slow)...);
        ((y = left ? std::get<r>(slow) : y), ...);
        left &= still;
      }
      for (unsigned rare = bits(left) & ((1u << live) - 1); rare; rare &= rare - 1) {
        int k = std::countr_zero(rare);
        std::tuple<R...> result;
        int status = f.rare(x[k]..., std::get<r>(result)...);
        if (status) {
          ((std::get<r>(out)[i + k] = std::get<r>(result)), ...);
          report(status, i + k, in, out, F::name);
          ((std::get<r>(result) = std::get<r>(out)[i + k]), ...);
        }
        ((y[k] = std::get<r>(result)), ...);
      }
      (store(std::get<r>(out), i, live, y), ...);
    }
    (std::index_sequence_for<R...>{});
  }

  // Idle lanes of a dense tail hold F::fill; those of a strided one repeat a live element, which raises no flag of
  // its own.
  template <template <class> class Array, class T>
  [[gnu::always_inline]] static Register<T> load(const Array<const T>& array, i64 i, int live) {
    if constexpr (std::is_same_v<Array<T>, Dense<T>>)
      return live == L ? Lanes<T>::load(array.base + i) : Lanes<T>::load(array.base + i, live, T(F::fill));
    else
      return Lanes<T>::gather([&](int k) { return array[i + (k < live ? k : 0)]; });
  }
  template <template <class> class Array, class T>
  [[gnu::always_inline]] static void store(const Array<T>& array, i64 i, int live, Register<T> v) {
    if constexpr (std::is_same_v<Array<T>, Dense<T>>) {
      live == L ? Lanes<T>::store(array.base + i, v) : Lanes<T>::store(array.base + i, live, v);
    } else {
#pragma GCC unroll 8
      for (int k = 0; k < L; ++k)
        if (k < live) array[i + k] = v[k];
    }
  }
};
