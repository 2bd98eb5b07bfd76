// How a function's kernels get their names. Its source ends with a line for each kernel and one for its record:
//
//   PUX_UNARY(dExp, L9HAynn, DExpHA)  // both forms of a kernel, dense and strided
//   PUX_RECORD(d, Exp, ...)
//
// The list in qor/pux_functions.h declares these names. That exports them, and holds them to their signatures.
#pragma once
#include "vector_math/kernel.h"
#include "vector_math/records.h"

// clang-format off
// The slot that a kernel's tag speaks of: L9LAynn, L9HAynn or L9EPnnn.
consteval int slot_of(const char* tag) { return tag[2] == 'L' ? 0 : tag[2] == 'H' ? 1 : 2; }

template <class F> F with_scalar(typename F::A b) {
  F f{};
  f.b = b;
  return f;
}

#define PUX_UNARY(function, tag, F) PUX_UNARY_FORMS(function, tag, F, F)
#define PUX_BINARY(function, tag, F) PUX_BINARY_FORMS(function, tag, F, F)

// A few functions take other steps, FI, in their strided form.
#define PUX_UNARY_FORMS(function, tag, F, FI)                                                                       \
  PUX_KERNEL(function, tag,                                                                                         \
    (int n, const F::A* a, F::R* r), (Kernel<F, Dense>::run(n, {}, {a}, {r})),                                      \
    (int n, const F::A* a, int inca, F::R* r, int incr), (Kernel<FI, Strided>::run(n, {}, {a, inca}, {r, incr})),   \
    F::hands_over && inca == 1 && incr == 1, (n, a, r))

#define PUX_BINARY_FORMS(function, tag, F, FI)                                                                      \
  PUX_KERNEL(function, tag,                                                                                         \
    (int n, const F::A* a, const F::A* b, F::R* r), (Kernel<F, Dense>::run(n, {}, {a}, {b}, {r})),                  \
    (int n, const F::A* a, int inca, const F::A* b, int incb, F::R* r, int incr),                                   \
    (Kernel<FI, Strided>::run(n, {}, {a, inca}, {b, incb}, {r, incr})),                                             \
    F::hands_over && inca == 1 && incb == 1 && incr == 1, (n, a, b, r))

#define PUX_SCALAR(function, tag, F)                                                                                \
  PUX_KERNEL(function, tag,                                                                                         \
    (int n, const F::A* a, F::A b, F::R* r), (Kernel<F, Dense>::run(n, with_scalar<F>(b), {a}, {r})),               \
    (int n, const F::A* a, int inca, F::A b, F::R* r, int incr),                                                    \
    (Kernel<F, Strided>::run(n, with_scalar<F>(b), {a, inca}, {r, incr})),                                          \
    F::hands_over && inca == 1 && incr == 1, (n, a, b, r))

#define PUX_TWO_RESULTS(function, tag, F)                                                                           \
  PUX_KERNEL(function, tag,                                                                                         \
    (int n, const F::A* a, F::R* r1, F::R* r2), (Kernel<F, Dense>::run(n, {}, {a}, {r1}, {r2})),                    \
    (int n, const F::A* a, int inca, F::R* r1, int incr1, F::R* r2, int incr2),                                     \
    (Kernel<F, Strided>::run(n, {}, {a, inca}, {r1, incr1}, {r2, incr2})),                                          \
    inca == 1 && incr1 == 1 && incr2 == 1, (n, a, r1, r2))

// A function whose one kernel serves every accuracy, exported in `form`, with its record.
#define PUX_ONE_KERNEL(form, p, function, F, figure)                                                                \
  form(p##function, L9HAynn, F) PUX_RECORD(p, function, L9HAynn, L9HAynn, L9HAynn, figure, figure, figure)

// Both forms of a kernel: parameters and body. A strided call with unit increments goes to the dense kernel that the
// function's record holds for the same accuracy.
#define PUX_KERNEL(function, tag, dense, run_dense, strided, run_strided, unit, arguments)                          \
  extern "C" {                                                                                                      \
  [[gnu::flatten]] void qor_pux_kernel_##function##_##tag dense { run_dense; }                                      \
  [[gnu::flatten]] void qor_pux_kernel_##function##I_##tag strided {                                                \
    if (unit) return qor_pux_kernel_##function##_ttab.kernel[slot_of(#tag)] arguments;                              \
    run_strided;                                                                                                    \
  }                                                                                                                 \
  }
// clang-format on
