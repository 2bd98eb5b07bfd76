// cos x + i sin x of real numbers.
#include "vector_math/kernels/trigonometric/dsincos.h"
#include "vector_math/kernels/trigonometric/ssincos.h"

namespace {

// Passes each step on to a kernel for sine and cosine together, with the imaginary part as the
// place for the sine and the real part for the cosine; that kernel also decides which lanes are
// slow or rare.
template <class SinCos, class T = typename SinCos::A>
struct Cis : Function<Types<T>, Types<std::conditional_t<sizeof(T) == 4, PuxComplex8, PuxComplex16>>> {
  using Z = typename Cis::R;

  auto lanes(Register<T> x, Register<Z>& y) const { return SinCos().lanes(x, y.im, y.re); }
  static constexpr bool has_slow_lanes = SinCos::has_slow_lanes;
  auto slow_lanes(Register<T> x, Register<Z>& y) const requires has_slow_lanes {
    return SinCos().slow_lanes(x, y.im, y.re);
  }
  void rare(T x, Z& y) const { SinCos().rare(x, y.im, y.re); }
};

}  // namespace

// In single precision, enhanced performance runs the same type as low accuracy.
PUX_UNARY(cCIS, L9LAynn, Cis<SSinCosLA>)
PUX_UNARY(cCIS, L9HAynn, Cis<SSinCosHA>)
PUX_UNARY(cCIS, L9EPnnn, Cis<SSinCosLA>)
PUX_RECORD(c, CIS, L9LAynn, L9HAynn, L9EPnnn, 2.725, 4.802, 2.66)

PUX_UNARY(zCIS, L9LAynn, Cis<DSinCosLA>)
PUX_UNARY(zCIS, L9HAynn, Cis<DSinCosHA>)
PUX_UNARY(zCIS, L9EPnnn, Cis<DSinCosEP>)
PUX_RECORD(z, CIS, L9LAynn, L9HAynn, L9EPnnn, 4.5, 9.0, 3.5)
