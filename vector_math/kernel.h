// The kernel frame: everything that the elementwise kernels share. A function supplies its maths,
//
//   struct ExpHA : Unary<double> {
//     static constexpr char name[] = "vdExp";   // for reports
//     L4 lanes(D4 x, D4& y) const;              // one register; returns the lanes it can't do
//     L4 slow_lanes(D4 x, D4& y) const;         // may try those again; returns what it can't do either
//     int rare(double x, double& y) const;      // one element that is left, y as lanes() has it; returns its status
//   };
//
// and Kernel<ExpHA> runs it over dense or strided arrays: floating-point environment, blocks, tails, rare lanes in
// order, reports. A function whose lanes() can do everything returns nothing from it and has no rare(); one that never
// reports has no name, and its rare() returns nothing. One that has no lanes() does every element in rare(). Scalar
// arguments are members of the function object. If it has elsewhere(n, in, out), that may do a whole call in another
// way, before the environment is set.
//
// The element types of arguments and results may differ. Complex elements come as a register of real parts and one of
// imaginary parts (Complex<V> in lanes.h).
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
  template <class T> using Lanes = ::Lanes<T>;  // the form in which lanes() takes elements of type T
  using Environment = FpEnvironment;
  static constexpr bool hands_over = true;  // a strided call with unit increments goes to the dense kernel
  static constexpr double fill = 0.75;      // what idle lanes of a dense tail compute: never special
  static constexpr int together = 4;        // registers of each array in flight: they hide each other's latencies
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
inline constexpr auto reporter(Dense<PuxComplex8>) { return qor_pux_kernel_cError; }
inline constexpr auto reporter(Dense<PuxComplex16>) { return qor_pux_kernel_zError; }
inline constexpr auto reporter(Strided<float>) { return qor_pux_kernel_sErrorI; }
inline constexpr auto reporter(Strided<double>) { return qor_pux_kernel_dErrorI; }
inline constexpr auto reporter(Strided<PuxComplex8>) { return qor_pux_kernel_cErrorI; }
inline constexpr auto reporter(Strided<PuxComplex16>) { return qor_pux_kernel_zErrorI; }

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
  template <class T> using Lanes = typename F::template Lanes<T>;
  template <class T> using Register = typename Lanes<T>::Register;
  using Element = std::tuple_element_t<0, std::tuple<A...>>;
  using Mask = typename Lanes<Element>::Mask;
  static constexpr int L = Lanes<Element>::count;
  static constexpr int together = F::together;
  static constexpr bool has_rare = requires { &F::rare; };

 public:
  // All but the cold parts, which take copies, is inlined: the arrays' addresses stay in registers across stores.
  template <template <class> class Array>
  [[gnu::always_inline]] static void run(int n, F f, std::tuple<Array<const A>...> in, std::tuple<Array<R>...> out) {
    if constexpr (requires { f.elsewhere(n, std::get<0>(in), std::get<0>(out)); })
      if (f.elsewhere(n, std::get<0>(in), std::get<0>(out))) return;
    typename F::Environment environment;
    if constexpr (!std::is_empty_v<F>) asm volatile("" : "+m"(f));  // nor is a scalar argument used before it
    elements(n, f, in, out);
  }

  // The same for a caller that has set the environment.
  template <template <class> class Array>
  [[gnu::always_inline]] static void elements(int n, const F& f, std::tuple<Array<const A>...> in,
                                              std::tuple<Array<R>...> out) {
    i64 i = 0;
    if constexpr (requires(Register<A>... x, Register<R>... y) { f.lanes(x..., y...); }) {
      if constexpr (together > 1)
        for (; i + together * L <= n; i += together * L) block(f, in, out, i);
      for (; i < n; i += L) one(f, in, out, i, int(std::min<i64>(n - i, L)));
    } else {
      for (; i < n; ++i) single(f, in, out, i);
    }
  }

 private:
  // An element of a function without lanes().
  template <class In, class Out>
  [[gnu::always_inline]] static void single(const F& f, const In& in, const Out& out, i64 i) {
    [&]<std::size_t... a, std::size_t... r>(std::index_sequence<a...>, std::index_sequence<r...>)
        __attribute__((always_inline)) {
      std::tuple<R...> result;
      int status = f.rare(std::get<a>(in)[i]..., std::get<r>(result)...);
      ((std::get<r>(out)[i] = std::get<r>(result)), ...);
      if (status) [[unlikely]]
        report(status, i, in, out, F::name);
    }
    (std::index_sequence_for<A...>{}, std::index_sequence_for<R...>{});
  }

  // Whole registers. If any holds a rare lane, they go one by one instead.
  template <class In, class Out>
  [[gnu::always_inline]] static void block(const F& f, const In& in, const Out& out, i64 i) {
    [&]<std::size_t... a, std::size_t... r>(std::index_sequence<a...>, std::index_sequence<r...>)
        __attribute__((always_inline)) {
      std::tuple<Register<A>[together]...> x;
      std::tuple<Register<R>[together]...> y;
      Mask rare{};
#pragma GCC unroll 8
      for (int k = 0; k < together; ++k) {
        ((std::get<a>(x)[k] = load(std::get<a>(in), i + k * L, L)), ...);
        if constexpr (has_rare)
          rare |= f.lanes(std::get<a>(x)[k]..., std::get<r>(y)[k]...);
        else
          f.lanes(std::get<a>(x)[k]..., std::get<r>(y)[k]...);
      }
      if (has_rare && bits(rare)) [[unlikely]]
        return one_by_one(f, in, out, i, y);
#pragma GCC unroll 8
      for (int k = 0; k < together; ++k) (store(std::get<r>(out), i + k * L, L, std::get<r>(y)[k]), ...);
    }
    (std::index_sequence_for<A...>{}, std::index_sequence_for<R...>{});
  }

  template <class In, class Out>
  [[gnu::noinline]] static void one_by_one(F f, In in, Out out, i64 i, std::tuple<Register<R>[together]...> y) {
    [&]<std::size_t... r>(std::index_sequence<r...>) {
      for (int k = 0; k < together; ++k) one<true>(f, in, out, i + k * L, L, {std::get<r>(y)[k]...});
    }
    (std::index_sequence_for<R...>{});
  }

  // One register, of which the first `live` lanes count. If the results are known, the compiler leaves of lanes() only
  // what tells the rare lanes.
  template <bool known = false, class In, class Out>
  [[gnu::always_inline]] static void one(const F& f, const In& in, const Out& out, i64 i, int live,
                                         std::tuple<Register<R>...> results = std::tuple<Register<R>...>()) {
    [&]<std::size_t... a, std::size_t... r>(std::index_sequence<a...>, std::index_sequence<r...>)
        __attribute__((always_inline)) {
      std::tuple<Register<A>...> x{load(std::get<a>(in), i, live)...};
      std::tuple<Register<R>...> y;
      if constexpr (has_rare) {
        Mask rare = f.lanes(std::get<a>(x)..., std::get<r>(y)...);
        if (known) y = results;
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
  [[gnu::noinline]] static void rescue(F f, In in, Out out, i64 i, int live, Mask left, Register<A>... x,
                                       Register<R>... y) {
    [&]<std::size_t... a, std::size_t... r>(std::index_sequence<a...>, std::index_sequence<r...>) {
      if constexpr (requires { &F::slow_lanes; }) {
        std::tuple<Register<R>...> slow;
        Mask still = f.slow_lanes(x..., std::get<r>(slow)...);
        ((y = select(left, std::get<r>(slow), y)), ...);
        left &= still;
      }
      std::tuple<Elements<A>...> arguments{x...};
      std::tuple<Elements<R>...> results{y...};
      constexpr int width = sizeof(Mask) / sizeof(left[0]) / L;  // bits of an element
      for (unsigned rare = bits(left) & ((1u << live * width) - 1); rare;) {
        int k = std::countr_zero(rare) / width;
        rare &= ~0u << (k + 1) * width;
        auto compute = [&] { return f.rare(std::get<a>(arguments).at[k]..., std::get<r>(results).at[k]...); };
        if constexpr (std::is_void_v<decltype(compute())>) {
          compute();
        } else if (int status = compute()) {
          ((std::get<r>(out)[i + k] = std::get<r>(results).at[k]), ...);
          report(status, i + k, in, out, F::name);
          ((std::get<r>(results).at[k] = std::get<r>(out)[i + k]), ...);
        }
      }
      for (int k = 0; k < live; ++k) ((std::get<r>(out)[i + k] = std::get<r>(results).at[k]), ...);
    }
    (std::index_sequence_for<A...>{}, std::index_sequence_for<R...>{});
  }

  // A register's elements, one by one.
  template <class T> struct Elements {
    Elements(Register<T> v) { Lanes<T>::store(at, v); }
    T at[L];
  };

  // Idle lanes of a dense tail hold F::fill; those of a strided or complex one repeat a live element, which raises no
  // flag of its own.
  template <template <class> class Array, class T>
  [[gnu::always_inline]] static Register<T> load(const Array<const T>& array, i64 i, int live) {
    constexpr bool dense = std::is_same_v<Array<T>, Dense<T>>;
    if constexpr (dense)
      if (live == L) return Lanes<T>::load(array.base + i);
    if constexpr (dense && std::is_arithmetic_v<T>)
      return Lanes<T>::load(array.base + i, live, T(F::fill));
    else
      return Lanes<T>::gather([&](int k) { return array[i + (k < live ? k : 0)]; });
  }
  template <template <class> class Array, class T>
  [[gnu::always_inline]] static void store(const Array<T>& array, i64 i, int live, Register<T> v) {
    constexpr bool dense = std::is_same_v<Array<T>, Dense<T>>;
    if constexpr (dense)
      if (live == L) return Lanes<T>::store(array.base + i, v);
    if constexpr (dense && std::is_arithmetic_v<T>) {
      Lanes<T>::store(array.base + i, live, v);
    } else {
      Elements<T> elements(v);
#pragma GCC unroll 8
      for (int k = 0; k < L; ++k)
        if (k < live) array[i + k] = elements.at[k];
    }
  }
};
