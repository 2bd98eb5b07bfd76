// The vector-math functions that distributions use, as pux::Ln(n, a, r) and so on. Their kernels never flush subnormal
// numbers to zero, whatever the thread's mode says.
#pragma once
#include "qor/pux_service.h"
#include "vector_math/records.h"

namespace pux {

// These values index a table's kernel array, so their order must match that of its entries.
enum Slot { LA, HA, EP };
// Float gets LA and double gets EP.
template <class T> constexpr Slot quick = sizeof(T) == 4 ? LA : EP;  // for all but single values

template <class Kernel, class... Arguments>
void call(const PuxTTable<Kernel>& function, Slot slot, Arguments... arguments) {
  // What this returns is handed back after the kernel has run, so that the thread's own mode holds
  // again for the caller. Both calls must stay around the kernel.
  const u32 mode = qor_pux_kernel_SetMode(PUX_FTZDAZ_DISABLE);
  function.kernel[slot](arguments...);
  qor_pux_kernel_SetMode(mode);
}

// clang-format off
#define FUNCTION(p, T, function, parameters, arguments)                                                             \
  extern "C" PUX_EXPORT PuxTTable<void parameters> qor_pux_kernel_##p##function##_ttab;                             \
  template <Slot slot = quick<T>> void function parameters {                                                        \
    call(qor_pux_kernel_##p##function##_ttab, slot, PUX_ARGUMENTS arguments);                                       \
  }
// Takes the parentheses off a list: PUX_ARGUMENTS (n, a, r) becomes n, a, r, which then follow the
// slot as separate arguments. The lists need their parentheses until then, or their commas would
// split them into several macro arguments.
#define PUX_ARGUMENTS(...) __VA_ARGS__
// With p = s, the first line declares the table qor_pux_kernel_sLn_ttab and defines pux::Ln for
// float. A call may name another slot, as in pux::Ln<HA>(1, &x, &y). Pow reads an exponent for
// each element, while Powx has a single one for all.
#define FUNCTIONS(p, T)                                                                                             \
  FUNCTION(p, T, Ln, (int n, const T* a, T* r), (n, a, r))                                                          \
  FUNCTION(p, T, Log1p, (int n, const T* a, T* r), (n, a, r))                                                       \
  FUNCTION(p, T, Exp, (int n, const T* a, T* r), (n, a, r))                                                         \
  FUNCTION(p, T, Inv, (int n, const T* a, T* r), (n, a, r))                                                         \
  FUNCTION(p, T, Sqrt, (int n, const T* a, T* r), (n, a, r))                                                        \
  FUNCTION(p, T, Sin, (int n, const T* a, T* r), (n, a, r))                                                         \
  FUNCTION(p, T, Cos, (int n, const T* a, T* r), (n, a, r))                                                         \
  FUNCTION(p, T, Tan, (int n, const T* a, T* r), (n, a, r))                                                         \
  FUNCTION(p, T, SinCos, (int n, const T* a, T* sines, T* cosines), (n, a, sines, cosines))                         \
  FUNCTION(p, T, Erf, (int n, const T* a, T* r), (n, a, r))                                                         \
  FUNCTION(p, T, ErfInv, (int n, const T* a, T* r), (n, a, r))                                                      \
  FUNCTION(p, T, LGamma, (int n, const T* a, T* r), (n, a, r))                                                      \
  FUNCTION(p, T, NearbyInt, (int n, const T* a, T* r), (n, a, r))                                                   \
  FUNCTION(p, T, Pow, (int n, const T* a, const T* b, T* r), (n, a, b, r))                                          \
  FUNCTION(p, T, Powx, (int n, const T* a, T b, T* r), (n, a, b, r))
// Both lines define the same names, and the pointers' type chooses between the overloads.
// PUX_ARGUMENTS is expanded only here, so it can't be undefined any earlier.
FUNCTIONS(s, float)
FUNCTIONS(d, double)
#undef FUNCTIONS
#undef FUNCTION
#undef PUX_ARGUMENTS
// clang-format on

}  // namespace pux
