// The kernel frame: everything that the elementwise kernels share. A function supplies its maths,
//
//   struct DExpHA : Unary<double> {
//     static constexpr char name[] = "vdExp";   // for reports
//     L4 lanes(D4 x, D4& y) const;              // one register; returns the mask of the lanes that it can't do
//     int rare(double x, double& y) const;      // one of those lanes, y as lanes() left it; returns its status
//   };
//
// and Kernel<DExpHA, Dense> or Kernel<DExpHA, Strided> runs it over arrays: floating-point environment, blocks, tails,
// rare lanes in order, reports.
//
// A function whose lanes() can do everything returns nothing from it and has no rare(). One that never reports has no
// name, and its rare() returns nothing. Scalar arguments are members of the function object. Complex elements come as
// a register of real parts and one of imaginary parts (Complex<V> in lanes.h). Further choices stand in Function.
#pragma once
#include <algorithm>
#include <array>
#include <bit>
#include <optional>
#include <type_traits>

#include "vector_math/arrays.h"
#include "vector_math/environment.h"
#include "vector_math/lanes.h"
#include "vector_math/rare.h"
#include "vector_math/service/thread_state.h"

template <class T, class... More> struct Types { using First = T; };

// The element types of a function's argument and result arrays, and the choices that it may declare anew.
template <class Args, class Res> struct Function {
  using Arguments = Args;
  using Results = Res;
  using A = typename Args::First;
  using R = typename Res::First;

  template <class T> using Lanes = ::Lanes<T>;  // the form in which lanes() takes elements of type T
  using Environment = FpEnvironment;
  static constexpr bool hands_over = true;       // a strided call with unit increments goes to the dense kernel
  static constexpr bool has_steady_loop = true;  // for arrays that advance by one element or hold one number
  static constexpr int together = 4;             // registers of each array in flight: they hide each other's latencies

  // What the idle lanes of a dense, real tail compute. Without such a value, and in all other tails, they repeat a live
  // element, and so raise no flag of their own.
  static constexpr std::optional<double> fill = 0.75;

  // Does a NaN give itself, made quiet, and without a report? Then neither slow_lanes() nor rare() see it. True unless
  // a function says otherwise; of two arguments, the other one must then be an ordinary number.
  static constexpr bool keeps_nans = std::is_arithmetic_v<A> && std::is_same_v<A, R>;

  // Ranges of a single argument that rare() treats alike: same result, status and flags. It doesn't read y there.
  static constexpr std::array<Plateau<A>, 0> plateaus{};

  // Does slow_lanes() mark the rare lanes that it leaves? Their result is then 1 if rare() must look at the arguments,
  // and otherwise a number that tells it all: equal ones have the same result, status and flags.
  static constexpr bool has_marks = false;

  // The optional members. Each is announced here, so that a misspelt one doesn't compile.
  static constexpr bool has_lanes = true;        // false: rare() does every element
  static constexpr bool has_slow_lanes = false;  // slow_lanes(), of the form of lanes(), tries the rare lanes again,
                                                 // and may take their mask before its arguments
  static constexpr bool has_shortcut = false;    // shortcut(n, arrays...) may do a whole call, and then returns true;
                                                 // it runs before the environment is set
};
template <class T> using Unary = Function<Types<T>, Types<T>>;
template <class T> using Binary = Function<Types<T, T>, Types<T>>;
template <class T> using TwoResults = Function<Types<T>, Types<T, T>>;
template <class T> struct WithScalar : Unary<T> {
  static constexpr bool keeps_nans = false;  // NaN^0 is 1
  T b;                                       // a second argument, the same for all elements
};

template <class F, template <class> class Array, class = typename F::Arguments, class = typename F::Results>
class Kernel;

// Throughout, `in` and `out` are the arrays, x and y their registers, and i is the index of the first element.
template <class F, template <class> class Array, class... A, class... R>
class Kernel<F, Array, Types<A...>, Types<R...>> {
  template <class T> using Lanes = typename F::template Lanes<T>;
  template <class T> using Register = typename Lanes<T>::Register;
  template <class T> using Block = std::array<Register<T>, F::together>;
  using ArgumentLanes = Lanes<typename F::Arguments::First>;
  using Mask = typename ArgumentLanes::Mask;
  using RareBits = std::array<unsigned, F::together>;  // of the masks of a block's registers
  static constexpr int width = ArgumentLanes::count;   // elements in a register

  static_assert(F::has_lanes == requires(F f, Register<A>... x, Register<R>... y) { f.lanes(x..., y...); });
  static constexpr bool asks_for_rare = requires(F f, Mask rare, Register<A>... x, Register<R>... y) {
    f.slow_lanes(rare, x..., y...);
  };
  static_assert(F::has_slow_lanes ==
                (asks_for_rare || requires(F f, Register<A>... x, Register<R>... y) { f.slow_lanes(x..., y...); }));
  static_assert(F::has_shortcut ==
                requires(F f, Array<const A>... in, Array<R>... out) { f.shortcut(0, in..., out...); });
  static constexpr bool lanes_do_all = requires(F f, Register<A>... x, Register<R>... y) {
    { f.lanes(x..., y...) } -> std::same_as<void>;
  };

 public:
  static void run(int n, F f, Array<const A>... in, Array<R>... out) {
    if constexpr (F::has_shortcut)
      if (f.shortcut(n, in..., out...)) return;
    typename F::Environment environment;
    if constexpr (!std::is_empty_v<F>) asm volatile("" : "+m"(f));  // no scalar argument is used before this point
    elements(n, f, in..., out...);
  }

  // The same for a caller that has set the environment.
  static void elements(int n, const F& f, Array<const A>... in, Array<R>... out) {
    if constexpr (minds_steps)
      if (((in.step == 0 || in.step == 1) && ...) && ((out.step == 1) && ...))
        return Kernel<F, Steady>::elements(n, f, Steady<const A>{in}..., Steady<R>{out}...);
    i64 i = 0;
    if constexpr (F::has_lanes) {
      int noted = PUX_STATUS_OK;
      if constexpr (F::together > 1)
        for (; i + F::together * width <= n; i += F::together * width)
          noted = block(f, in..., out..., i, noted, Block<R>()...);
      for (; i < n; i += width) {
        int live = int(std::min<i64>(n - i, width));
        noted = one_register(f, in..., out..., i, live, noted, load(in, i, live)..., Register<R>()...);
      }
    } else {
      for (; i < n; ++i) one_element(f, in..., out..., i, R()...);
    }
  }

 private:
  // The way of a block. The exported kernel inlines the common path (gnu::flatten): compute, see that no lane is rare,
  // store. If one is, the block goes on through
  //
  //   rare_block      outlined: loads the arguments again, all of them before a report, whose callback may change them
  //   keep_nans       does the rare lanes of a register that are NaNs
  //   rare_register   outlined: has slow_lanes() try the others, if the function has it
  //   rare_elements   has rare() do those that are left, one for all if they are alike
  //   reported        reports them
  //
  // `noted` is the status of this call's last report, or 0 if there was none or somebody watched. Another report of the
  // same status would change nothing, and is left out.
  //
  // The outlined steps get copies of the registers. What had its address taken would lie in memory on the common path,
  // too.
  static int block(const F& f, Array<const A>... in, Array<R>... out, i64 i, int noted, Block<R>... y) {
    RareBits rare;
    unsigned any = 0;
#pragma GCC unroll 8
    for (int k = 0; k < F::together; ++k) any |= rare[k] = bits(compute(f, load(in, i + k * width)..., y[k]...));
    if constexpr (!lanes_do_all)
      if (any) [[unlikely]]
        return rare_block(f, in..., out..., i, noted, copied(rare), copied(y)...);
#pragma GCC unroll 8
    for (int k = 0; k < F::together; ++k) (store(out, i + k * width, y[k]), ...);
    return noted;
  }

  // Only the first `live` lanes count.
  static int one_register(const F& f, Array<const A>... in, Array<R>... out, i64 i, int live, int noted,
                          Register<A>... x, Register<R>... y) {
    const unsigned rare = bits(compute(f, x..., y...));
    return finish(f, in..., out..., i, live, rare, noted, x..., y...);
  }

  static void one_element(const F& f, Array<const A>... in, Array<R>... out, i64 i, R... y) {
    if constexpr (reports) {
      int status = f.rare(in[i]..., y...);
      ((out[i] = y), ...);
      if (status) [[unlikely]]
        report(status, i, std::array{in...}, std::array{out...}, F::name);
    } else {
      f.rare(in[i]..., y...);
      ((out[i] = y), ...);
    }
  }

  static Mask compute(const F& f, Register<A>... x, Register<R>&... y) {
    if constexpr (lanes_do_all) {
      f.lanes(x..., y...);
      return Mask{};
    } else {
      return f.lanes(x..., y...);
    }
  }

  static int finish(const F& f, Array<const A>... in, Array<R>... out, i64 i, int live, unsigned rare_bits, int noted,
                    Register<A>... x, Register<R>... y) {
    if constexpr (!lanes_do_all) {
      if (rare_bits) [[unlikely]] {
        Mask rare = mask_of<Mask>(rare_bits);
        if constexpr (F::keeps_nans) rare = keep_nans(rare, x..., y...);
        if (bits(rare)) return rare_register(f, in..., out..., i, live, rare, noted, x..., y...);
      }
    }
    (store(out, i, y, live), ...);
    return noted;
  }

  // Rare lanes

  static constexpr bool reports = !requires(F f, A... x, R... y) {
    { f.rare(x..., y...) } -> std::same_as<void>;
  };
  static constexpr bool is_real = (std::is_arithmetic_v<A> && ...) && (std::is_arithmetic_v<R> && ...);

  // A register's elements, one by one.
  template <class T> struct Elements {
    explicit Elements(Register<T> v) { Lanes<T>::store(at, v); }
    T at[width];
  };

  // Register by register, since a block that is passed on whole has its address taken.
  template <class V, std::size_t n> static std::array<V, n> copied(const std::array<V, n>& block) {
    std::array<V, n> copy;
#pragma GCC unroll 8
    for (std::size_t k = 0; k < n; ++k) copy[k] = block[k];
    return copy;
  }

  [[gnu::noinline, gnu::flatten]] static int rare_block(F f, Array<const A>... in, Array<R>... out, i64 i, int noted,
                                                        const RareBits& rare, const Block<R>&... y) {
    return finish_each(f, in..., out..., i, noted, rare, load_block(in, i)..., y...);
  }
  static int finish_each(const F& f, Array<const A>... in, Array<R>... out, i64 i, int noted, const RareBits& rare,
                         const Block<A>&... x, const Block<R>&... y) {
    for (int k = 0; k < F::together; ++k)
      noted = finish(f, in..., out..., i + k * width, width, rare[k], noted, x[k]..., y[k]...);
    return noted;
  }

  [[gnu::noinline]] static int rare_register(F f, Array<const A>... in, Array<R>... out, i64 i, int live, Mask rare,
                                             int noted, Register<A>... x, Register<R>... y) {
    if constexpr (F::has_slow_lanes) {
      rare = try_again(f, rare, x..., y..., Register<R>()...);
      if (!bits(rare)) return (store(out, i, y, live), ...), noted;
    }
    return rare_elements(f, in..., out..., i, live, rare, noted, x..., y..., Elements<A>(x)..., Elements<R>(y)...);
  }

  static Mask keep_nans(Mask rare, Register<A>... x, Register<R>&... y) {
    if (!bits(rare & (is_nan(x) | ...))) return rare;  // most often there's none
    const auto [lanes, value] = kept_nans(x...);
    const Mask kept = rare & lanes;
    ((y = select(kept, only(kept, value) * 1, y)), ...);
    return rare & ~kept;
  }
  [[gnu::flatten]] static Mask try_again(const F& f, Mask rare, Register<A>... x, Register<R>&... y,
                                         Register<R>... slow) {
    Mask still_rare;
    if constexpr (asks_for_rare)
      still_rare = f.slow_lanes(rare, x..., slow...);
    else
      still_rare = f.slow_lanes(x..., slow...);
    ((y = select(rare, slow, y)), ...);
    return rare & still_rare;
  }

  // Lowest first, and if all are alike, such as zeros, only the first.
  static int rare_elements(const F& f, Array<const A>... in, Array<R>... out, i64 i, int live, Mask rare, int noted,
                           Register<A>... x, Register<R>... y, const Elements<A>&... a, Elements<R>&&... r) {
    constexpr int bits_each = sizeof(Mask) / sizeof(ElementOf<Mask>) / width;  // 2 for interleaved complex elements
    unsigned left = bits(rare) & ((1u << live * bits_each) - 1);
    const int first = std::countr_zero(left) / bits_each;
    bool are_alike = false;  // found out before rare() is called, or the registers would have to outlive that
    if constexpr (is_real) are_alike = left && !bits(rare & ~lanes_like(first, x..., y...));
    while (left) {
      const int k = std::countr_zero(left) / bits_each;
      left &= ~0u << (k + 1) * bits_each;
      int status = PUX_STATUS_OK;
      if constexpr (reports) {
        status = f.rare(a.at[k]..., r.at[k]...);
        if (status) noted = reported(status, noted, in..., out..., i + k, a.at[k]..., r.at[k]...);
      } else {
        f.rare(a.at[k]..., r.at[k]...);
      }
      if constexpr (is_real)
        if (are_alike && k == first && (!status || status == noted))  // or else a callback may have changed it
          return (store(out, i, select(rare, all(r.at[k]), y), live), ...), noted;
    }
#pragma GCC unroll 8
    for (int k = 0; k < width; ++k)
      if (k < live) ((out[i + k] = r.at[k]), ...);
    return noted;
  }

  // The lanes that rare() treats like lane k.
  static Mask lanes_like(int k, Register<A>... x, Register<R>... y) {
    if constexpr (F::has_marks)
      if (((y[k] != 1) && ...)) return ((Mask(y) == Mask(all(y[k]))) & ...);
    return (alike(x, x[k]) & ...);
  }
  // The lanes that hold the number a, or lie on the same plateau.
  template <class T> static Mask alike(Register<T> x, T a) {
    for (const auto& [from, to] : F::plateaus)
      if (pattern(a) - pattern(from) <= pattern(to) - pattern(from)) return ~not_between(x, from, to);
    return Mask(x) == Mask(all(a));
  }

  // A result is stored before the report and read back after it, so that the report sees it and may change it. But if
  // nobody watches, a report is a note, after which another one of the same status changes nothing.
  static int reported(int status, int noted, Array<const A>... in, Array<R>... out, i64 i, const A&... x, R&... y) {
    if (status == noted && (survives_report(x) && ...) && (survives_report(y) && ...)) return noted;
    const bool watched = reports_are_watched();
    ((out[i] = y), ...);
    report(status, i, std::array{in...}, std::array{out...}, F::name);
    ((y = out[i]), ...);
    return watched ? int(PUX_STATUS_OK) : status;
  }

  // Loads and stores

  template <template <class> class Form> static constexpr bool is = std::is_same_v<Array<float>, Form<float>>;
  static constexpr bool dense = is<Dense>, steady = is<Steady>;

  // Steady arrays get a loop of their own, since to gather and to scatter elements one by one can take longer than the
  // maths. With one argument there's little to gain: unit increments lead to the dense kernel.
  static constexpr bool minds_steps = is<Strided> && sizeof...(A) > 1 && F::has_steady_loop;

  template <class T> static Register<T> load(Array<const T> array, i64 i) {
    if constexpr (dense) return Lanes<T>::load(&array[i]);
    if constexpr (steady)
      if (array.step == 1) return Lanes<T>::load(&array[i]);
    return Lanes<T>::gather([&](int k) -> const T& { return array[steady ? 0 : i + k]; });
  }
  template <class T> static Register<T> load(Array<const T> array, i64 i, int live) {
    if constexpr (dense)
      if (live == width) return load(array, i);
    if constexpr (dense && std::is_arithmetic_v<T>)
      return Lanes<T>::load(&array[i], live, F::fill ? T(*F::fill) : array[i]);
    else
      return Lanes<T>::gather([&](int k) -> const T& { return array[i + (k < live ? k : 0)]; });
  }

  template <class T> static Block<T> load_block(Array<const T> array, i64 i) {
    Block<T> x;
#pragma GCC unroll 8
    for (int k = 0; k < F::together; ++k) x[k] = load(array, i + k * width);
    return x;
  }

  template <class T> static void store(Array<T> array, i64 i, Register<T> v) {
    if constexpr (dense || steady)
      Lanes<T>::store(array.base + i, v);
    else
      store_elements(array, i, v, width);
  }
  template <class T> static void store(Array<T> array, i64 i, Register<T> v, int live) {
    if constexpr (dense)
      if (live == width) return store(array, i, v);
    if constexpr (dense && std::is_arithmetic_v<T>)
      Lanes<T>::store(&array[i], live, v);
    else
      store_elements(array, i, v, live);
  }
  template <class T> static void store_elements(Array<T> array, i64 i, Register<T> v, int live) {
    Elements<T> elements(v);
#pragma GCC unroll 8
    for (int k = 0; k < width; ++k)
      if (k < live) array[i + k] = elements.at[k];
  }
};
