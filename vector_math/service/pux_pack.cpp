// Pack gathers selected elements of a vector into a dense one, and Unpack scatters them back: elements at a stride (I),
// where a mask is set (M), or at the positions of an index vector (V).
#include <algorithm>

#include "qor/pux_types.h"

namespace {

// Each form calls copy(k, i) when the k-th selected position is i, in ascending order of k; copy(k, i, count) covers
// `count` neighbours at once.
struct Stride {
  using Operand = i64;
  template <class Int> static void select(Int n, i64 increment, auto copy) {
    i64 step = Int(increment);
    if (step == 1 && n > 0) return copy(0, 0, n);
    for (i64 k = 0; k < n; ++k) copy(k, k * step);
  }
};
struct Mask {
  using Operand = const void*;
  template <class Int> static void select(Int n, const void* operand, auto copy) {
    auto mask = static_cast<const Int*>(operand);
#pragma GCC unroll 4
    for (i64 i = 0, k = 0; i < n; ++i)
      if (mask[i]) copy(k++, i);
  }
};
struct Index {
  using Operand = const void*;
  template <class Int> static void select(Int n, const void* operand, auto copy) {
    auto index = static_cast<const Int*>(operand);
    for (i64 k = 0; k < n; ++k) copy(k, index[k]);
  }
};

// Counts, increments, masks and indices are 32-bit integers if width is 1, otherwise 64-bit ones.
template <class Form> void select(i64 n, typename Form::Operand operand, i32 width, auto copy) {
  if (width == 1)
    Form::template select<i32>(i32(n), operand, copy);
  else
    Form::template select<i64>(n, operand, copy);
}

template <class Form, class T> void pack(i64 n, const T* a, typename Form::Operand operand, T* y, i32 width) {
  select<Form>(n, operand, width, [=](i64 k, i64 i, i64 count = 1) { std::copy_n(a + i, count, y + k); });
}
template <class Form, class T> void unpack(i64 n, const T* a, T* y, typename Form::Operand operand, i32 width) {
  select<Form>(n, operand, width, [=](i64 k, i64 i, i64 count = 1) { std::copy_n(a + k, count, y + i); });
}

}  // namespace

// A function: its kernel, which serves every accuracy, its record, and its entry points, which take 32-bit integers.
#define FUNCTION(name, run, T, Second, Third, LA, EP)                                                               \
  void qor_pux_kernel_##name##_EXHAynn(i64 n, const T* a, Second b, Third c, i32 width) { run(n, a, b, c, width); } \
  PuxTTable<decltype(qor_pux_kernel_##name##_EXHAynn)> qor_pux_kernel_##name##_ttab = {                             \
      {qor_pux_kernel_##name##_EXHAynn, qor_pux_kernel_##name##_EXHAynn, qor_pux_kernel_##name##_EXHAynn}};         \
  PuxCTable qor_pux_kernel_##name##_ctab = {{1111, 1111, 1111}};                                                    \
  ENTRY(name, T, Second, Third, LA, 0)                                                                              \
  ENTRY(name, T, Second, Third, _HA, 1)                                                                             \
  ENTRY(name, T, Second, Third, , 1)                                                                                \
  ENTRY(name, T, Second, Third, EP, 2)
#define ENTRY(name, T, Second, Third, suffix, slot)               \
  void _pux##name##suffix(i64 n, const T* a, Second b, Third c) { \
    qor_pux_kernel_##name##_ttab.kernel[slot](n, a, b, c, 1);     \
  }
#define FORM(p, letter, Form, T, LA, EP)                              \
  FUNCTION(p##Pack##letter, pack<Form>, T, Form::Operand, T*, LA, EP) \
  FUNCTION(p##Unpack##letter, unpack<Form>, T, T*, Form::Operand, LA, EP)
#define ELEMENT(p, T, LA, EP)   \
  FORM(p, I, Stride, T, LA, EP) \
  FORM(p, M, Mask, T, LA, EP)   \
  FORM(p, V, Index, T, LA, EP)

#pragma GCC visibility push(default)
extern "C" {
ELEMENT(s, float, _21, _11)
ELEMENT(d, double, _50, _26)
ELEMENT(c, PuxComplex8, _21, _11)
ELEMENT(z, PuxComplex16, _50, _26)
}
#pragma GCC visibility pop
