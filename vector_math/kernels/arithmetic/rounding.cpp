// Ceil, Floor, Trunc, Rint and NearbyInt: one instruction each. Round, which the processor lacks, has its own file.
#include "vector_math/exports.h"

namespace {

// The mode is a template argument because the rounding instruction holds it as an immediate
// operand, which must be known at compile time.
template <class T, int how> struct Rounding : Unary<T> {
  void lanes(Register<T> x, Register<T>& y) const { y = rounded<how>(x); }
};
// The first three differ by sign: -1.5 becomes -1 with Ceil, -2 with Floor and -1 with Trunc, but
// 1.5 becomes 2, 1 and 1.
template <class T> using Ceil = Rounding<T, upward>;
template <class T> using Floor = Rounding<T, downward>;
template <class T> using Trunc = Rounding<T, toward_zero>;
// Halves go to the even neighbour: 2.5 becomes 2, where Round gives 3.
template <class T> using Rint = Rounding<T, to_nearest>;
// Gives the same values as Rint, but without raising the inexact flag for numbers with a fraction.
template <class T> using NearbyInt = Rounding<T, to_nearest | silently>;

}  // namespace

PUX_ONE_KERNEL(PUX_UNARY, s, Ceil, Ceil<float>, 0.269)
PUX_UNARY(dCeil, L9HAynn, Ceil<double>)
PUX_UNARY(dCeil, L9EPnnn, Ceil<double>)
PUX_RECORD(d, Ceil, L9HAynn, L9HAynn, L9EPnnn, 0.415, 0.415, 0.414)

PUX_ONE_KERNEL(PUX_UNARY, s, Floor, Floor<float>, 0.268)
PUX_ONE_KERNEL(PUX_UNARY, d, Floor, Floor<double>, 0.414)

PUX_ONE_KERNEL(PUX_UNARY, s, Trunc, Trunc<float>, 0.269)
PUX_UNARY(dTrunc, L9HAynn, Trunc<double>)
PUX_UNARY(dTrunc, L9LAynn, Trunc<double>)
PUX_RECORD(d, Trunc, L9LAynn, L9HAynn, L9LAynn, 0.414, 0.415, 0.414)

PUX_UNARY(sRint, L9HAynn, Rint<float>)
PUX_UNARY(sRint, L9LAynn, Rint<float>)
PUX_RECORD(s, Rint, L9LAynn, L9HAynn, L9LAynn, 0.269, 0.27, 0.269)
PUX_ONE_KERNEL(PUX_UNARY, d, Rint, Rint<double>, 0.414)

PUX_ONE_KERNEL(PUX_UNARY, s, NearbyInt, NearbyInt<float>, 0.269)
PUX_ONE_KERNEL(PUX_UNARY, d, NearbyInt, NearbyInt<double>, 0.414)
