// The elementwise functions: their signatures, and one list from which all their names are declared.
//
// A function's full name is a precision letter, a name from the list, and I for its strided form: dExp, sAtan2I. The
// letters are s for float, d for double, c for PuxComplex8 and z for PuxComplex16. Each full name, such as dExp, has
//
//   _puxdExp, _puxdExp_HA         the entry point of high accuracy (HA), whatever the thread's mode says
//   _puxdExp_50                   that of low accuracy (LA); _21 for s and c
//   _puxdExp_26                   that of enhanced performance (EP), with about half the bits; _11 for s and c
//   qor_pux_kernel_dExp_ttab      the record of the kernels that these jump to; to follow the thread's mode, call its
//                                 kernel[qor_pux_kernel_GetTTableIndex()]
//   qor_pux_kernel_dExp_ctab      the kernels' relative costs
//   qor_pux_kernel_dExp_L9HAynn   and the like: the kernels themselves
//
// Nothing is returned, and no argument is checked. An element that is out of the ordinary gets its NaN, infinity or
// zero, and where the list says so its status is reported as the thread's mode asks (pux_service.h).
#pragma once
#include "qor/pux_types.h"

// A kernel computes n >= 0 results r from the arguments a and b. In the strided forms, element i of an array is at
// i times its increment, which may be zero or negative and is less than 2^31/7 in magnitude. A result may take the
// place of an argument of its type, with the same increment. But all other arguments must lie outside it: x[i] -= x[0]
// in place, by an increment of 0, goes wrong after a few elements, and so does Sub(n - 1, x + 1, x, x + 1).
template <class A, class R = A> using PuxUnaryKernel = void(int n, const A* a, R* r);
template <class A, class R = A> using PuxUnaryKernelI = void(int n, const A* a, int inca, R* r, int incr);

template <class T> using PuxBinaryKernel = void(int n, const T* a, const T* b, T* r);
template <class T> using PuxBinaryKernelI = void(int n, const T* a, int inca, const T* b, int incb, T* r, int incr);

template <class T> using PuxTwoResultKernel = void(int n, const T* a, T* r1, T* r2);
template <class T> using PuxTwoResultKernelI = void(int n, const T* a, int inca, T* r1, int incr1, T* r2, int incr2);

template <class T> using PuxScalarArgKernel = void(int n, const T* a, T b, T* r);
template <class T> using PuxScalarArgKernelI = void(int n, const T* a, int inca, T b, T* r, int incr);

template <class T>
using PuxLinearFracKernel = void(int n, const T* a, const T* b, T scalea, T shifta, T scaleb, T shiftb, T* r);
template <class T>
using PuxLinearFracKernelI = void(int n, const T* a, int inca, const T* b, int incb, T scalea, T shifta, T scaleb,
                                  T shiftb, T* r, int incr);

// Pack copies selected elements of a to the front of y; Unpack copies the front of a to selected elements of y. What
// selects them is an increment (one integer) or a vector of n integers (const void*). If `width` is 1, then n, the
// increment and the vector's integers have 32 bits, otherwise 64. The entry points pass 1, and take the vector as const
// std::int32_t*.
template <class T, class Selector>
using PuxPackKernel = void(std::int64_t n, const T* a, Selector, T* y, std::int32_t width);
template <class T, class Selector>
using PuxUnpackKernel = void(std::int64_t n, const T* a, T* y, Selector, std::int32_t width);
template <class T, class Selector> using PuxPackEntry = void(std::int64_t n, const T* a, Selector, T* y);
template <class T, class Selector> using PuxUnpackEntry = void(std::int64_t n, const T* a, T* y, Selector);

// clang-format off
// The sets of kernels that functions have; EX and H8 are of high accuracy too. In a record, the kernel of high accuracy
// stands in for a missing LA kernel, and whichever serves as LA for a missing EP kernel.
#define PUX_SET_LA_HA_EP(k) k##_L9LAynn, k##_L9HAynn, k##_L9EPnnn
#define PUX_SET_LA_HA(k)    k##_L9LAynn, k##_L9HAynn
#define PUX_SET_LA_EX(k)    k##_L9LAynn, k##_EXHAynn
#define PUX_SET_HA_EP(k)    k##_L9HAynn, k##_L9EPnnn
#define PUX_SET_EX_EP(k)    k##_EXHAynn, k##_L9EPnnn
#define PUX_SET_H8_EP(k)    k##_H8HAynn, k##_L9EPnnn
#define PUX_SET_HA(k)       k##_L9HAynn
#define PUX_SET_EX(k)       k##_EXHAynn
#define PUX_SET_H8(k)       k##_H8HAynn

// What belongs to one full name. The last argument is the signature; la and ep are the suffixes of the precision.
#define PUX_ENTRIES(name, la, ep, ...) __VA_ARGS__ _pux##name, _pux##name##_HA, _pux##name##la, _pux##name##ep;
#define PUX_KERNELS(name, set, ...)                            \
  extern PuxTTable<__VA_ARGS__> qor_pux_kernel_##name##_ttab;  \
  extern PuxCTable qor_pux_kernel_##name##_ctab;               \
  __VA_ARGS__ set(qor_pux_kernel_##name);

// A function in one precision, dense and strided. The last arguments are its element types.
#define PUX_FORMS(name, Kernel, set, la, ep, ...)              \
  PUX_ENTRIES(name, la, ep, Kernel<__VA_ARGS__>)               \
  PUX_KERNELS(name, set, Kernel<__VA_ARGS__>)                  \
  PUX_ENTRIES(name##I, la, ep, Kernel##I<__VA_ARGS__>)         \
  PUX_KERNELS(name##I, set, Kernel##I<__VA_ARGS__>)

// The lines of the list: a function in single and in double precision.
#define PUX_REAL(name, shape, in_single, in_double)                                             \
  PUX_FORMS(s##name, Pux##shape##Kernel, PUX_SET_##in_single, _21, _11, float)                  \
  PUX_FORMS(d##name, Pux##shape##Kernel, PUX_SET_##in_double, _50, _26, double)
#define PUX_COMPLEX(name, shape, in_single, in_double)                                          \
  PUX_FORMS(c##name, Pux##shape##Kernel, PUX_SET_##in_single, _21, _11, PuxComplex8)            \
  PUX_FORMS(z##name, Pux##shape##Kernel, PUX_SET_##in_double, _50, _26, PuxComplex16)
#define PUX_TO_REAL(name, shape, in_single, in_double)                                          \
  PUX_FORMS(c##name, Pux##shape##Kernel, PUX_SET_##in_single, _21, _11, PuxComplex8, float)     \
  PUX_FORMS(z##name, Pux##shape##Kernel, PUX_SET_##in_double, _50, _26, PuxComplex16, double)
#define PUX_FROM_REAL(name, shape, in_single, in_double)                                        \
  PUX_FORMS(c##name, Pux##shape##Kernel, PUX_SET_##in_single, _21, _11, float, PuxComplex8)     \
  PUX_FORMS(z##name, Pux##shape##Kernel, PUX_SET_##in_double, _50, _26, double, PuxComplex16)

// Pack and Unpack have all four letters, one kernel each and no strided form.
#define PUX_COPY_OF(name, Entry, Kernel, la, ep, T, EntrySelector, Selector)                    \
  PUX_ENTRIES(name, la, ep, Entry<T, EntrySelector>)                                            \
  PUX_KERNELS(name, PUX_SET_EX, Kernel<T, Selector>)
#define PUX_COPY(name, shape, ...)                                                                    \
  PUX_COPY_OF(s##name, Pux##shape##Entry, Pux##shape##Kernel, _21, _11, float, __VA_ARGS__)           \
  PUX_COPY_OF(d##name, Pux##shape##Entry, Pux##shape##Kernel, _50, _26, double, __VA_ARGS__)          \
  PUX_COPY_OF(c##name, Pux##shape##Entry, Pux##shape##Kernel, _21, _11, PuxComplex8, __VA_ARGS__)     \
  PUX_COPY_OF(z##name, Pux##shape##Entry, Pux##shape##Kernel, _50, _26, PuxComplex16, __VA_ARGS__)

#pragma GCC visibility push(default)
extern "C" {
// The list: name, signature, kernels in single and in double precision; the statuses that some kernel of the function
// reports (D domain error, S singularity, O overflow, U underflow), and what it computes. Overflows aren't reported by
// complex elementary functions if an argument has a part that is 0, by complex arithmetic in EP, nor by sPow and sPowr
// in HA up to 2^150.

// Rounding and arithmetic
PUX_REAL(Ceil,         Unary,      HA,       HA_EP)     // -     a rounded up
PUX_REAL(Floor,        Unary,      HA,       HA)        // -     a rounded down
PUX_REAL(Trunc,        Unary,      HA,       LA_HA)     // -     a rounded towards zero
PUX_REAL(Round,        Unary,      HA,       LA_HA)     // -     the nearest whole number, ties away from zero
PUX_REAL(Rint,         Unary,      LA_HA,    HA)        // -     the nearest whole number, ties to even
PUX_REAL(NearbyInt,    Unary,      HA,       HA)        // -     the nearest whole number, ties to even
PUX_REAL(Frac,         Unary,      HA,       HA)        // -     a - trunc(a)
PUX_REAL(Modf,         TwoResult,  HA,       LA_HA)     // -     r1 = trunc(a), r2 = a - r1
PUX_REAL(Abs,          Unary,      HA,       HA)        // -     |a|
PUX_REAL(Sqr,          Unary,      HA,       HA)        // -     a^2
PUX_REAL(Add,          Binary,     HA,       LA_HA)     // -     a + b
PUX_REAL(Sub,          Binary,     HA,       HA)        // -     a - b
PUX_REAL(Mul,          Binary,     LA_HA,    HA)        // -     a b
PUX_REAL(CopySign,     Binary,     HA,       HA)        // -     |a| with the sign of b
PUX_REAL(NextAfter,    Binary,     HA,       HA)        // OU    the neighbour of a on the side of b
PUX_REAL(Fdim,         Binary,     HA,       HA)        // -     max(a - b, 0)
PUX_REAL(Fmax,         Binary,     HA,       HA)        // -     the greater of a and b
PUX_REAL(Fmin,         Binary,     HA,       HA)        // -     the lesser of a and b
PUX_REAL(MaxMag,       Binary,     HA,       HA)        // -     the one of greater magnitude
PUX_REAL(MinMag,       Binary,     HA,       HA)        // -     the one of lesser magnitude
PUX_REAL(LinearFrac,   LinearFrac, EX,       H8)        // -     (scalea a + shifta)/(scaleb b + shiftb)

// Division
PUX_REAL(Inv,          Unary,      LA_HA_EP, LA_HA_EP)  // S     1/a
PUX_REAL(Div,          Binary,     LA_HA_EP, HA_EP)     // S     a/b
PUX_REAL(Remainder,    Binary,     HA,       HA)        // D     a - k b for the whole number k nearest to a/b
PUX_REAL(Fmod,         Binary,     HA,       HA)        // S     a - k b for k = trunc(a/b)

// Roots and powers
PUX_REAL(Sqrt,         Unary,      LA_HA_EP, LA_HA_EP)  // D     a^(1/2)
PUX_REAL(InvSqrt,      Unary,      LA_HA,    HA_EP)     // DS    a^(-1/2)
PUX_REAL(Pow3o2,       Unary,      LA_HA_EP, LA_HA_EP)  // D     a^(3/2)
PUX_REAL(Hypot,        Binary,     LA_HA_EP, LA_HA_EP)  // -     (a^2 + b^2)^(1/2)
PUX_REAL(Cbrt,         Unary,      LA_HA_EP, LA_HA_EP)  // -     the real cube root
PUX_REAL(InvCbrt,      Unary,      LA_HA_EP, LA_HA_EP)  // S     1/cbrt(a)
PUX_REAL(Pow2o3,       Unary,      LA_HA_EP, LA_HA_EP)  // -     cbrt(a)^2
PUX_REAL(Pow,          Binary,     LA_HA_EP, LA_HA_EP)  // DO    a^b
PUX_REAL(Powr,         Binary,     LA_HA_EP, LA_HA_EP)  // DOU   a^b, defined for a >= 0 only
PUX_REAL(Powx,         ScalarArg,  LA_HA_EP, LA_HA_EP)  // DS    a^b, with one b for all elements

// Exponentials and logarithms
PUX_REAL(Exp,          Unary,      LA_HA_EP, LA_HA_EP)  // OU    e^a
PUX_REAL(Exp2,         Unary,      HA,       HA)        // OU    2^a
PUX_REAL(Exp10,        Unary,      HA,       HA)        // OU    10^a
PUX_REAL(Expm1,        Unary,      LA_HA_EP, LA_HA_EP)  // O     e^a - 1
PUX_REAL(Ln,           Unary,      LA_HA_EP, LA_HA_EP)  // DS    ln a
PUX_REAL(Log2,         Unary,      LA_HA_EP, LA_HA_EP)  // DS    log2 a
PUX_REAL(Log10,        Unary,      LA_HA_EP, LA_HA_EP)  // DS    log10 a
PUX_REAL(Log1p,        Unary,      LA_HA_EP, LA_HA_EP)  // DS    ln(1 + a)
PUX_REAL(Logb,         Unary,      HA,       HA)        // D     floor(log2 |a|)

// Trigonometric functions of radians, of half turns and of degrees
PUX_REAL(Sin,          Unary,      LA_HA_EP, LA_HA_EP)  // D     sin a
PUX_REAL(Cos,          Unary,      LA_HA_EP, LA_HA_EP)  // D     cos a
PUX_REAL(Tan,          Unary,      LA_HA_EP, LA_HA_EP)  // D     tan a
PUX_REAL(SinCos,       TwoResult,  LA_HA_EP, LA_HA_EP)  // D     r1 = sin a, r2 = cos a
PUX_REAL(Sinpi,        Unary,      LA_HA_EP, LA_HA_EP)  // -     sin(pi a)
PUX_REAL(Cospi,        Unary,      LA_HA_EP, LA_HA_EP)  // -     cos(pi a)
PUX_REAL(Tanpi,        Unary,      LA_HA_EP, LA_HA_EP)  // D     tan(pi a)
PUX_REAL(SinCospi,     TwoResult,  EX,       EX)        // -     r1 = sin(pi a), r2 = cos(pi a)
PUX_REAL(Sind,         Unary,      LA_HA_EP, LA_HA_EP)  // D     sin(pi a/180)
PUX_REAL(Cosd,         Unary,      LA_HA_EP, LA_HA_EP)  // D     cos(pi a/180)
PUX_REAL(Tand,         Unary,      LA_HA_EP, LA_HA_EP)  // D     tan(pi a/180)

// Their inverses
PUX_REAL(Asin,         Unary,      LA_HA_EP, LA_HA_EP)  // D     arcsin a
PUX_REAL(Acos,         Unary,      LA_HA_EP, LA_HA_EP)  // D     arccos a
PUX_REAL(Atan,         Unary,      LA_HA_EP, LA_HA_EP)  // -     arctan a
PUX_REAL(Atan2,        Binary,     LA_HA_EP, LA_HA_EP)  // -     the angle of the point (b, a), from -pi to pi
PUX_REAL(Asinpi,       Unary,      LA_HA_EP, LA_HA_EP)  // D     arcsin(a)/pi
PUX_REAL(Acospi,       Unary,      LA_HA_EP, LA_HA_EP)  // D     arccos(a)/pi
PUX_REAL(Atanpi,       Unary,      LA_HA_EP, LA_HA_EP)  // -     arctan(a)/pi
PUX_REAL(Atan2pi,      Binary,     LA_HA_EP, LA_HA_EP)  // D     atan2(a, b)/pi

// Hyperbolic functions and their inverses
PUX_REAL(Sinh,         Unary,      LA_HA_EP, LA_HA_EP)  // O     sinh a
PUX_REAL(Cosh,         Unary,      LA_HA_EP, LA_HA)     // O     cosh a
PUX_REAL(Tanh,         Unary,      LA_HA_EP, LA_HA)     // -     tanh a
PUX_REAL(Asinh,        Unary,      LA_HA_EP, LA_HA_EP)  // -     arsinh a
PUX_REAL(Acosh,        Unary,      LA_HA_EP, LA_HA_EP)  // D     arcosh a
PUX_REAL(Atanh,        Unary,      LA_HA_EP, LA_HA_EP)  // DS    artanh a

// Error functions and their inverses
PUX_REAL(Erf,          Unary,      LA_HA_EP, LA_HA_EP)  // -     erf a
PUX_REAL(Erfc,         Unary,      LA_HA_EP, LA_HA_EP)  // U     1 - erf a
PUX_REAL(Erfcx,        Unary,      EX,       EX)        // -     e^(a^2) (1 - erf a)
PUX_REAL(CdfNorm,      Unary,      LA_HA_EP, LA_HA_EP)  // U     the standard normal distribution function
PUX_REAL(ErfInv,       Unary,      LA_HA_EP, LA_HA_EP)  // DS    the inverse of Erf
PUX_REAL(ErfcInv,      Unary,      LA_HA_EP, LA_HA_EP)  // DS    the inverse of Erfc
PUX_REAL(CdfNormInv,   Unary,      LA_HA_EP, LA_HA_EP)  // DS    the inverse of CdfNorm

// The gamma function and the exponential integral
PUX_REAL(TGamma,       Unary,      HA,       LA_HA)     // DSOU  Gamma(a)
PUX_REAL(LGamma,       Unary,      LA_HA_EP, EX)        // SO    ln |Gamma(a)|
PUX_REAL(ExpInt1,      Unary,      HA_EP,    EX_EP)     // DS    E1(a), the integral of e^-t/t from a on

// Bessel functions
PUX_REAL(J0,           Unary,      HA,       EX)        // -     first kind, order 0
PUX_REAL(J1,           Unary,      EX,       EX)        // -     first kind, order 1
PUX_REAL(Jn,           ScalarArg,  EX,       EX)        // -     first kind, order trunc(b)
PUX_REAL(Y0,           Unary,      EX,       EX)        // -     second kind, order 0
PUX_REAL(Y1,           Unary,      EX,       EX)        // -     second kind, order 1
PUX_REAL(Yn,           ScalarArg,  EX,       EX)        // -     second kind, order trunc(b)
PUX_REAL(I0,           Unary,      EX,       EX)        // O     modified, first kind, order 0
PUX_REAL(I1,           Unary,      EX,       EX)        // O     modified, first kind, order 1

// Complex arithmetic
PUX_COMPLEX(Add,       Binary,     LA_HA_EP, LA_HA_EP)  // O     a + b
PUX_COMPLEX(Sub,       Binary,     LA_HA_EP, H8_EP)     // O     a - b
PUX_COMPLEX(Mul,       Binary,     HA_EP,    HA_EP)     // O     a b
PUX_COMPLEX(MulByConj, Binary,     LA_HA_EP, HA_EP)     // O     a times the conjugate of b
PUX_COMPLEX(Div,       Binary,     HA_EP,    LA_HA_EP)  // O     a/b
PUX_COMPLEX(Conj,      Unary,      HA,       HA)        // -     the conjugate of a
PUX_TO_REAL(Abs,       Unary,      LA_HA_EP, LA_HA_EP)  // -     |a|
PUX_TO_REAL(Arg,       Unary,      LA_HA_EP, LA_HA_EP)  // -     the angle of a, from -pi to pi
PUX_FROM_REAL(CIS,     Unary,      LA_HA_EP, LA_HA_EP)  // -     cos a + i sin a

// Complex elementary functions, by their principal values
PUX_COMPLEX(Sqrt,      Unary,      LA_HA,    LA_EX)     // -     a^(1/2)
PUX_COMPLEX(Pow,       Binary,     EX,       EX)        // O     a^b
PUX_COMPLEX(Powx,      ScalarArg,  EX,       EX)        // O     a^b, with one b for all elements
PUX_COMPLEX(Exp,       Unary,      LA_HA,    LA_HA)     // O     e^a
PUX_COMPLEX(Ln,        Unary,      LA_HA_EP, LA_HA_EP)  // -     ln a
PUX_COMPLEX(Log10,     Unary,      EX,       EX)        // -     log10 a
PUX_COMPLEX(Sin,       Unary,      EX,       EX)        // O     sin a
PUX_COMPLEX(Cos,       Unary,      EX,       EX)        // O     cos a
PUX_COMPLEX(Tan,       Unary,      EX,       EX)        // -     tan a
PUX_COMPLEX(Asin,      Unary,      EX,       EX)        // -     arcsin a
PUX_COMPLEX(Acos,      Unary,      EX,       EX)        // -     arccos a
PUX_COMPLEX(Atan,      Unary,      EX,       EX)        // -     arctan a
PUX_COMPLEX(Sinh,      Unary,      EX,       EX)        // O     sinh a
PUX_COMPLEX(Cosh,      Unary,      EX,       EX)        // O     cosh a
PUX_COMPLEX(Tanh,      Unary,      EX,       EX)        // -     tanh a
PUX_COMPLEX(Asinh,     Unary,      EX,       EX)        // -     arsinh a
PUX_COMPLEX(Acosh,     Unary,      EX,       EX)        // -     arcosh a
PUX_COMPLEX(Atanh,     Unary,      EX,       EX)        // -     artanh a

// Copying, bit for bit: name, signature, the selector of the entry points and of the kernel. Nothing is reported.
PUX_COPY(PackI,   Pack,   std::int64_t,        std::int64_t)  // y[i] = a[i increment]
PUX_COPY(PackV,   Pack,   const std::int32_t*, const void*)   // y[i] = a[index[i]]
PUX_COPY(PackM,   Pack,   const std::int32_t*, const void*)   // y[k++] = a[i] for each mask[i] that isn't 0
PUX_COPY(UnpackI, Unpack, std::int64_t,        std::int64_t)  // y[i increment] = a[i]
PUX_COPY(UnpackV, Unpack, const std::int32_t*, const void*)   // y[index[i]] = a[i]
PUX_COPY(UnpackM, Unpack, const std::int32_t*, const void*)   // y[i] = a[k++] for each mask[i] that isn't 0
// clang-format on

// tanh x, only for NaNs, infinities and magnitudes from 2^1023 on. For all others take Tanh.
float qor_pux_kernel_stanh_callout(float x);
double qor_pux_kernel_dtanh_callout(double x);
}
#pragma GCC visibility pop

#undef PUX_SET_LA_HA_EP
#undef PUX_SET_LA_HA
#undef PUX_SET_LA_EX
#undef PUX_SET_HA_EP
#undef PUX_SET_EX_EP
#undef PUX_SET_H8_EP
#undef PUX_SET_HA
#undef PUX_SET_EX
#undef PUX_SET_H8
#undef PUX_ENTRIES
#undef PUX_KERNELS
#undef PUX_FORMS
#undef PUX_REAL
#undef PUX_COMPLEX
#undef PUX_TO_REAL
#undef PUX_FROM_REAL
#undef PUX_COPY_OF
#undef PUX_COPY
