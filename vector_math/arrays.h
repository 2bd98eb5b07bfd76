// The forms of a kernel's arrays, and the report of one of their elements.
#pragma once
#include "qor/pux_service.h"
#include "support/integers.h"
#include "vector_math/scalar.h"

template <class T> struct Dense {
  T* base;
  T& operator[](i64 i) const { return base[i]; }
};
template <class T> struct Strided {
  T* base;
  int step;
  T& operator[](i64 i) const { return base[i * step]; }
};
// Strided arrays that advance by one element, or hold one number for all.
template <class T> struct Steady : Strided<T> {};

// The error reporter of an array's element type and form.
constexpr auto reporter(Dense<float>) { return qor_pux_kernel_sError; }
constexpr auto reporter(Dense<double>) { return qor_pux_kernel_dError; }
constexpr auto reporter(Dense<PuxComplex8>) { return qor_pux_kernel_cError; }
constexpr auto reporter(Dense<PuxComplex16>) { return qor_pux_kernel_zError; }
constexpr auto reporter(Strided<float>) { return qor_pux_kernel_sErrorI; }
constexpr auto reporter(Strided<double>) { return qor_pux_kernel_dErrorI; }
constexpr auto reporter(Strided<PuxComplex8>) { return qor_pux_kernel_cErrorI; }
constexpr auto reporter(Strided<PuxComplex16>) { return qor_pux_kernel_zErrorI; }

// Would a report leave this element as it is, and raise no flag? It turns floats into doubles, which flushes a
// subnormal one if the mode says so, and otherwise raises a flag.
inline bool survives_report(float x) {
  const u32 exponent_field = pattern(x) >> Format<float>::fraction_bits & 0xff;
  return exponent_field || !(pattern(x) << 1);
}
inline bool survives_report(PuxComplex8 z) { return survives_report(z.re) && survives_report(z.im); }
template <class T> bool survives_report(T) { return true; }

// Reports element i, given the lists of argument and result arrays. A list of one array passes it twice.
template <class In, class Out> void report(int status, i64 i, const In& in, const Out& out, const char* name) {
  auto a1 = in.front(), a2 = in.back();
  auto r1 = out.front(), r2 = out.back();
  if constexpr (requires { r1.step; })
    reporter(r1)(status, int(i), a1.base, a1.step, a2.base, a2.step, r1.base, r1.step, r2.base, r2.step, name);
  else
    reporter(r1)(status, int(i), a1.base, a2.base, r1.base, r2.base, name);
}
