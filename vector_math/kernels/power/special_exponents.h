// The exponents for which Powx has a quicker way: another function, or a few multiplications. The fewer digits are
// asked for, the more there are. They are told by their patterns, before the floating-point environment is set.
#pragma once
#include <cstdlib>
#include <span>

#include "vector_math/kernels/division/inv.h"
#include "vector_math/rare.h"

inline namespace power {

enum Slot { low_accuracy, high_accuracy, enhanced_performance };

// The records of the function that is x^b.
template <class T> struct PowerFunction {
  T b;
  PuxTTable<PuxUnaryKernel<T>>& dense;
  PuxTTable<PuxUnaryKernelI<T>>& strided;

  void run(Slot slot, int n, Dense<const T> a, Dense<T> r) const { dense.kernel[slot](n, a.base, r.base); }
  void run(Slot slot, int n, Strided<const T> a, Strided<T> r) const {
    strided.kernel[slot](n, a.base, a.step, r.base, r.step);
  }
};

// The inverse stands first. The last three serve only enhanced performance, since their exponents aren't exactly
// thirds.
template <class T> constexpr PowerFunction<T> power_functions[7] = {};
template <>
inline constexpr PowerFunction<float> power_functions<float>[7] = {
    {-1, qor_pux_kernel_sInv_ttab, qor_pux_kernel_sInvI_ttab},
    {0.5f, qor_pux_kernel_sSqrt_ttab, qor_pux_kernel_sSqrtI_ttab},
    {-0.5f, qor_pux_kernel_sInvSqrt_ttab, qor_pux_kernel_sInvSqrtI_ttab},
    {1.5f, qor_pux_kernel_sPow3o2_ttab, qor_pux_kernel_sPow3o2I_ttab},
    {1.f / 3, qor_pux_kernel_sCbrt_ttab, qor_pux_kernel_sCbrtI_ttab},
    {-1.f / 3, qor_pux_kernel_sInvCbrt_ttab, qor_pux_kernel_sInvCbrtI_ttab},
    {2.f / 3, qor_pux_kernel_sPow2o3_ttab, qor_pux_kernel_sPow2o3I_ttab},
};
template <>
inline constexpr PowerFunction<double> power_functions<double>[7] = {
    {-1, qor_pux_kernel_dInv_ttab, qor_pux_kernel_dInvI_ttab},
    {0.5, qor_pux_kernel_dSqrt_ttab, qor_pux_kernel_dSqrtI_ttab},
    {-0.5, qor_pux_kernel_dInvSqrt_ttab, qor_pux_kernel_dInvSqrtI_ttab},
    {1.5, qor_pux_kernel_dPow3o2_ttab, qor_pux_kernel_dPow3o2I_ttab},
    {1. / 3, qor_pux_kernel_dCbrt_ttab, qor_pux_kernel_dCbrtI_ttab},
    {-1. / 3, qor_pux_kernel_dInvCbrt_ttab, qor_pux_kernel_dInvCbrtI_ttab},
    {2. / 3, qor_pux_kernel_dPow2o3_ttab, qor_pux_kernel_dPow2o3I_ttab},
};

// x^k for a small k >= 0.
template <class T> struct WholePower : Unary<T> {
  int k;

  void lanes(Register<T> x, Register<T>& y) const {
    y = k == 0 ? all(T(1)) : x;
    for (int i = 1; i < k; ++i) y = x * y;
  }
  T of(T x) const {
    Register<T> y;
    lanes(all(x), y);
    return y[0];
  }
};

// x^-k in one pass, with the results and the reports of the function Inv.
template <class Inv, class T = typename Inv::R> struct InversePower : Inv {
  WholePower<T> power;

  Mask<T> lanes(Register<T> x, Register<T>& y) const {
    power.lanes(x, x);
    return Inv::lanes(x, y);
  }
  int rare(T x, T& y) const {
    T whole = power.of(x);
    if (whole == 0) {
      // A flushed x^k has a finite inverse if it was above a quarter of the least normal number. Then (2x)^k is normal,
      // and x^-k = 2^k/(2x)^k.
      T scale = power_of_two<T>(power.k), scaled = power.of(2 * x);
      if (std::abs(scaled) > scale / 4 * std::numeric_limits<T>::min()) {
        y = scale / scaled;
        return PUX_STATUS_OK;
      }
    }
    return Inv::rare(whole, y);
  }
};

template <class T> Dense<const T> as_argument(Dense<T> r) { return {r.base}; }
template <class T> Strided<const T> as_argument(Strided<T> r) { return {r.base, r.step}; }

// Runs a second pass, whose argument is r. If the caller has named his whole vector, reports count from there to the
// argument, so it is moved from a to r meanwhile.
void second_pass(const void* a, const void* r, auto run) {
  const void*& whole = thread_state.puxInterfInputVecorPointer;
  const void* const named = whole;
  const i64 distance = reinterpret_cast<i64>(r) - reinterpret_cast<i64>(a);
  const void* const moved = named ? static_cast<const char*>(named) + distance : nullptr;
  whole = moved;
  run();
  if (whole == moved) whole = named;  // or else a callback has named another
}

// x^k. For a negative k, which high accuracy leaves to Pow, there are three ways.
template <Slot slot, template <class> class Array, class T>
void whole_power(int k, int n, Array<const T> a, Array<T> r) {
  if constexpr (slot != high_accuracy) {
    using Inv = std::conditional_t<slot == low_accuracy, InvLA<T>, InvEP<T>>;
    auto in_one_pass = [&](Array<const T> x) { Kernel<InversePower<Inv>, Array>::run(n, {{}, {{}, -k}}, x, r); };
    // With a result step of 0, a second pass would invert the one result n times.
    if constexpr (std::is_same_v<Array<T>, Strided<T>>)
      if (k < 0 && r.step == 0) return in_one_pass(a);
    // With flushing, x^-k might be 0 between two passes, and end as infinity. The first pass only copies x, since
    // reports read their argument from r.
    if (k < 0 && FpEnvironment::mode_flushes()) {
      Kernel<WholePower<T>, Array>::run(n, {{}, 1}, a, r);
      return second_pass(a.base, r.base, [&] { in_one_pass(as_argument(r)); });
    }
  }
  // Otherwise a second pass inverts x^-k in place. Only so do the results and the reports equal those of Inv.
  Kernel<WholePower<T>, Array>::run(n, {{}, std::abs(k)}, k == 0 ? as_argument(r) : a, r);  // for x^0 nobody reads x
  if (k < 0) second_pass(a.base, r.base, [&] { power_functions<T>[0].run(slot, n, as_argument(r), r); });
}

// Does the whole call if b is one of these exponents, and tells whether it was.
template <Slot slot, template <class> class Array, class T>
bool special_exponent(T b, int n, Array<const T> a, Array<T> r) {
  constexpr int functions = slot == enhanced_performance ? 7 : 4;
  for (const PowerFunction<T>& function : std::span(power_functions<T>, functions))
    if (pattern(b) == pattern(function.b)) {
      function.run(slot, n, a, r);
      return true;
    }

  constexpr int least = slot == high_accuracy ? 0 : -4, most = slot == high_accuracy ? 2 : 9;
  for (int k = least; k <= most; ++k)
    if (k == 0 ? has_zero_pattern(b) : pattern(b) == pattern(T(k))) {
      whole_power<slot>(k, n, a, r);
      return true;
    }
  return false;
}

}  // namespace power
