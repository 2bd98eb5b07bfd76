// erf x in both precisions. At x0 + d, d small, it's value + slope d (1 + curve), the first two from a table.
#include "vector_math/exports.h"
#include "vector_math/kernels/error/error.h"

namespace {

// d^2, but 0 for an x so small that it would vanish.
template <auto least, class V> V square(V d, V x) {
  V counts = x > least ? d : V{};
  return counts * counts;
}

// Largest error found: 0.75 ulp.
struct ErfHAFloat : Unary<float> {
  void lanes(F8 x, F8& y) const {
    auto near = near_point<256>(erff_256_accurate, x);
    auto [value, slope, rest, x0] = rows(erff_256_accurate, near.row);
    F8 d = near.x - x0, turn = x0 * d;
    F8 curve = fma(turn, fma(all(0x1.81274cp-1f), turn, all(-0x1.20dd78p+0f)),
                   fma(square<0x1p-48f>(d, near.x), all(-0x1.812764p-2f), all(0x1.06eba8p-3f)));
    F8 line = min(d, abs(x)) * slope;  // a NaN enters here
    y = with_sign(fma(line + fma(line, curve, rest), all(0x1p-6f), value), x);
  }
};

// Largest error found: 2.0 ulp.
struct ErfLAFloat : Unary<float> {
  void lanes(F8 x, F8& y) const {
    auto near = near_point<128>(erff_128, x);
    auto [value, slope] = rows(erff_128, near.row);
    F8 d = min(near.x - near.x0, abs(x));
    F8 curve = fma(d, all(-0x1.5555bcp-2f), -near.x0);
    y = with_sign(fma(fma(curve, square<0x1p-32f>(d, near.x), d), slope, value), x);
  }
};

// Largest relative error: 2.5e-4.
struct ErfEPFloat : Unary<float> {
  void lanes(F8 x, F8& y) const {
    F8 u = x * x;
    F8 p = polynomial(u, -0x1.1e31fp-16f, 0x1.e00e04p-12f, -0x1.5f1abap-8f, 0x1.2ebffep-5f, -0x1.68e31ap-3f,
                      0x1.0fea4ep+0f);
    y = u >= 0x1.ae9cccp+2f ? with_sign(all(1.0f), x) : x * (p * p);
  }
};

// Largest error found: 0.77 ulp.
struct ErfHA : Unary<double> {
  void lanes(D4 x, D4& y) const {
    auto near = near_point<128>(erf_128_accurate, x);
    auto [value, slope, rest, x0] = rows(erf_128_accurate, near.row);
    D4 d = near.x - x0, turn = x0 * d, d2 = square<0x1p-256>(d, near.x);
    D4 high = fma(d2, fma(all(0x1.565bcd0e6a53fp-8), d2, all(-0x1.b82ce31288b51p-6)),
                  polynomial(turn, 0x1.4a21da72d2522p-3, -0x1.81277cd9c0edfp-3, 0x1.ce2f21a042be2p-4));
    D4 middle =
        polynomial(turn, 0x1.00c4f4df93fe6p-2, -0x1.ce2f500d00e98p-2, 0x1.20dd75042830ep-1, -0x1.812746b0379e7p-2);
    D4 low = polynomial(turn, -0x1.9ad4ac8de7654p-5, 0x1.341f806247cecp-3, -0x1.812746b036adp-2, 0x1.812746b036e4cp-1,
                        -0x1.20dd750429b6dp+0, 0x1.06eba8214db69p-3);
    D4 curve = fma(d2, fma(high, d2, middle), low), line = min(d, abs(x)) * slope;
    y = with_sign(fma(line + fma(curve, line, rest), all(0x1p-32), value), x);
  }
};

// The quicker ones differ in the curve, a polynomial in x0 d and d^2.
template <class F> struct ErfQuick : Unary<double> {
  void lanes(D4 x, D4& y) const {
    auto near = near_point<128>(erf_128, x);
    auto [value, slope] = rows(erf_128, near.row);
    D4 d = near.x - near.x0, line = min(d, abs(x)) * slope;
    y = with_sign(fma(F::curve(near.x0 * d, square<0x1p-256>(d, near.x)), line, line) + value, x);
  }
};

// Largest error found: 2.5 ulp.
struct ErfLA : ErfQuick<ErfLA> {
  static D4 curve(D4 turn, D4 d2) {
    D4 alone =
        polynomial(turn, -0x1.6c16db05bdea5p-5, 0x1.1111235a363b1p-3, -0x1.55555555547f6p-2, 0x1.5555555554b0cp-1);
    D4 mixed = polynomial(turn, 0x1.c71ca1c71eb57p-3, -0x1.9999c2be2dda8p-2, 0x1.fffffffffd4cdp-2);
    D4 last = polynomial(turn, -0x1.5555800001b4fp-3, 0x1.9999e2be2f122p-4);
    return fma(d2, fma(turn, mixed, fma(last, d2, all(-0x1.5555555555555p-2))), fma(alone, turn * turn, -turn));
  }
};

// Largest relative error: 5.0e-11.
struct ErfEP : ErfQuick<ErfEP> {
  static D4 curve(D4 turn, D4 d2) {
    return fma(d2, polynomial(turn, 0x1.0000400005666p-1, -0x1.5555c88892f64p-2),
               turn * polynomial(turn, 0x1.55557bbbbdca6p-1, -0x1.0000180001429p+0));
  }
};

}  // namespace

PUX_UNARY(sErf, L9LAynn, ErfLAFloat)
PUX_UNARY(sErf, L9HAynn, ErfHAFloat)
PUX_UNARY(sErf, L9EPnnn, ErfEPFloat)
PUX_RECORD(s, Erf, L9LAynn, L9HAynn, L9EPnnn, 1.5, 2.5, 0.6)

PUX_UNARY(dErf, L9LAynn, ErfLA)
PUX_UNARY(dErf, L9HAynn, ErfHA)
PUX_UNARY(dErf, L9EPnnn, ErfEP)
PUX_RECORD(d, Erf, L9LAynn, L9HAynn, L9EPnnn, 4.5, 7.5, 3.5)
