// Pack gathers selected elements of a vector into a dense one, and Unpack scatters them back: elements at a stride (I),
// where a mask is set (M), or at the positions of an index vector (V).
#include <algorithm>

#include "qor/pux_functions.h"
#include "support/integers.h"

namespace {

constexpr i32 width_32 = 1;   // the width at which counts, increments, masks and indices have 32 bits rather than 64
constexpr float cost = 1111;  // the figure in every record here

// Each form calls copy(k, i) when the k-th selected position is i, in ascending order of k; copy(k, i, count) covers
// `count` neighbours at once.
struct Stride {
  using Selector = i64;
  using EntrySelector = i64;
  template <class Int> static void select(Int n, i64 increment, auto copy) {
    i64 step = Int(increment);
    if (step == 1 && n > 0) return copy(0, 0, n);
    for (i64 k = 0; k < n; ++k) copy(k, k * step);
  }
};
struct Mask {
  using Selector = const void*;
  using EntrySelector = const i32*;
  template <class Int> static void select(Int n, const void* selector, auto copy) {
    auto mask = static_cast<const Int*>(selector);
#pragma GCC unroll 4
    for (i64 i = 0, k = 0; i < n; ++i)
      if (mask[i]) copy(k++, i);
  }
};
struct Index {
  using Selector = const void*;
  using EntrySelector = const i32*;
  template <class Int> static void select(Int n, const void* selector, auto copy) {
    auto index = static_cast<const Int*>(selector);
    for (i64 k = 0; k < n; ++k) copy(k, index[k]);
  }
};

template <class Form> void select(i64 n, typename Form::Selector selector, i32 width, auto copy) {
  if (width == width_32)
    Form::template select<i32>(i32(n), selector, copy);
  else
    Form::template select<i64>(n, selector, copy);
}

template <class Form, class T> void pack(i64 n, const T* a, typename Form::Selector selector, T* y, i32 width) {
  select<Form>(n, selector, width, [=](i64 k, i64 i, i64 count = 1) { std::copy_n(a + i, count, y + k); });
}
template <class Form, class T> void unpack(i64 n, const T* a, T* y, typename Form::Selector selector, i32 width) {
  select<Form>(n, selector, width, [=](i64 k, i64 i, i64 count = 1) { std::copy_n(a + k, count, y + i); });
}

}  // namespace

// clang-format off
// A function's one kernel, its record and its entry points, whose integers have 32 bits.
#define FUNCTION(name, la, ep, run, T, Second, Third, EntrySecond, EntryThird)                                      \
  void qor_pux_kernel_##name##_EXHAynn(i64 n, const T* a, Second b, Third c, i32 width) { run(n, a, b, c, width); } \
  PuxTTable<decltype(qor_pux_kernel_##name##_EXHAynn)> qor_pux_kernel_##name##_ttab = {                             \
      {qor_pux_kernel_##name##_EXHAynn, qor_pux_kernel_##name##_EXHAynn, qor_pux_kernel_##name##_EXHAynn}};         \
  PuxCTable qor_pux_kernel_##name##_ctab = {{cost, cost, cost}};                                                    \
  ENTRY(name, la, 0, T, EntrySecond, EntryThird)                                                                    \
  ENTRY(name, _HA, 1, T, EntrySecond, EntryThird)                                                                   \
  ENTRY(name, , 1, T, EntrySecond, EntryThird)                                                                      \
  ENTRY(name, ep, 2, T, EntrySecond, EntryThird)
#define ENTRY(name, suffix, slot, T, Second, Third)                                                                 \
  void _pux##name##suffix(i64 n, const T* a, Second b, Third c) {                                                   \
    qor_pux_kernel_##name##_ttab.kernel[slot](n, a, b, c, width_32);                                                \
  }
#define FORM(p, T, la, ep, letter, Form)                                                                            \
  FUNCTION(p##Pack##letter, la, ep, pack<Form>, T, Form::Selector, T*, Form::EntrySelector, T*)                     \
  FUNCTION(p##Unpack##letter, la, ep, unpack<Form>, T, T*, Form::Selector, T*, Form::EntrySelector)
#define PRECISION(p, T, la, ep) FORM(p, T, la, ep, I, Stride) FORM(p, T, la, ep, M, Mask) FORM(p, T, la, ep, V, Index)
// clang-format on

extern "C" {
PRECISION(s, float, _21, _11)
PRECISION(d, double, _50, _26)
PRECISION(c, PuxComplex8, _21, _11)
PRECISION(z, PuxComplex16, _50, _26)
}
