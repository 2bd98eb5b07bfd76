// erf x in both precisions, by Taylor's series at the nearest point x0 of a table:
//   erf(x0 + d) = erf x0 + erf' x0 d (1 + c),  c = -u + 2/3 u^2 - d^2/3 + ... with u = x0 d
// For high accuracy, the table's slope is only e^(-x0^2), and 1 + c has the factor 2/sqrt(pi).
#include "vector_math/exports.h"
#include "vector_math/kernels/error/error.h"

namespace {

// d^2, but 0 for an |x| so small that it doesn't count, and that its powers could underflow.
template <auto negligible, class V> V square(V d, V size) {
  V counts = size > negligible ? d : V{};
  return counts * counts;
}

// d, which is never more than |x|; but a NaN for a NaN, because min then gives its second operand.
template <class V> V or_nan(V d, V x) { return min(d, abs(x)); }

template <class T> constexpr T unscale = power_of_two<T>(-erf_ha_grid<T>.scale);

// Largest error found: 0.78 ulp at 0x1.c0edf6p-7.
struct ErfHAFloat : Unary<float> {
  void lanes(F8 x, F8& y) const {
    auto point = nearest_point<erf_ha_grid<float>>(vserf_data_ha, x);
    auto [value, slope, rest, x0] = rows(vserf_data_ha, point.row);
    F8 d = point.size - x0, u = x0 * d;
    F8 c = fma(u, fma(all(0x1.81274cp-1f), u, all(-0x1.20dd78p+0f)),
               fma(square<0x1p-48f>(d, point.size), all(-0x1.812764p-2f), all(0x1.06eba8p-3f)));
    F8 line = or_nan(d, x) * slope;
    y = with_sign(fma(line + fma(line, c, rest), all(unscale<float>), value), x);
  }
};

// Largest error found: 1.93 ulp at 0x1.c373e6p-9.
struct ErfLAFloat : Unary<float> {
  void lanes(F8 x, F8& y) const {
    auto point = nearest_point<erf_grid>(vserf_data, x);
    auto [value, slope] = rows(vserf_data, point.row);
    F8 d = or_nan(point.size - point.x0, x);
    // d (1 + c) = d + d^2 q for q = -x0 - d/3
    F8 q = fma(d, all(-0x1.5555bcp-2f), -point.x0);
    y = with_sign(fma(fma(q, square<0x1p-32f>(d, point.size), d), slope, value), x);
  }
};

// x p(x^2)^2, without a table. Largest relative error found: 2.5e-4 at 0x1.4c04fp+1.
struct ErfEPFloat : Unary<float> {
  static constexpr float one_from_square = 0x1.ae9cccp+2f;  // of x = 2.59, where 1 - erf x is that error

  void lanes(F8 x, F8& y) const {
    F8 x2 = x * x;
    F8 p = polynomial(x2, -0x1.1e31fp-16f, 0x1.e00e04p-12f, -0x1.5f1abap-8f, 0x1.2ebffep-5f, -0x1.68e31ap-3f,
                      0x1.0fea4ep+0f);
    y = x2 >= one_from_square ? with_sign(all(1.0f), x) : x * (p * p);
  }
};

// Largest error found: 0.78 ulp at 0x1.c58fa9df05613p-7.
struct ErfHA : Unary<double> {
  void lanes(D4 x, D4& y) const {
    auto point = nearest_point<erf_ha_grid<double>>(vderf_data_ha, x);
    auto [value, slope, rest, x0] = rows(vderf_data_ha, point.row);
    D4 d = point.size - x0, u = x0 * d, d2 = square<0x1p-256>(d, point.size);
    // c = low(u) + d^2 middle(u) + d^4 high(u, d^2)
    D4 high = fma(d2, fma(all(0x1.565bcd0e6a53fp-8), d2, all(-0x1.b82ce31288b51p-6)),
                  polynomial(u, 0x1.4a21da72d2522p-3, -0x1.81277cd9c0edfp-3, 0x1.ce2f21a042be2p-4));
    D4 middle = polynomial(u, 0x1.00c4f4df93fe6p-2, -0x1.ce2f500d00e98p-2, 0x1.20dd75042830ep-1, -0x1.812746b0379e7p-2);
    D4 low = polynomial(u, -0x1.9ad4ac8de7654p-5, 0x1.341f806247cecp-3, -0x1.812746b036adp-2, 0x1.812746b036e4cp-1,
                        -0x1.20dd750429b6dp+0, 0x1.06eba8214db69p-3);
    D4 c = fma(d2, fma(high, d2, middle), low), line = or_nan(d, x) * slope;
    y = with_sign(fma(line + fma(c, line, rest), all(unscale<double>), value), x);
  }
};

// LA and EP differ only in c, a polynomial in u and d^2.
template <class F> struct PlainErf : Unary<double> {
  void lanes(D4 x, D4& y) const {
    auto point = nearest_point<erf_grid>(vderf_data, x);
    auto [value, slope] = rows(vderf_data, point.row);
    D4 d = point.size - point.x0, line = or_nan(d, x) * slope;
    y = with_sign(fma(F::correction(point.x0 * d, square<0x1p-256>(d, point.size)), line, line) + value, x);
  }
};

// Largest error found: 2.55 ulp at 0x1.0015ee3c99efbp-8.
struct ErfLA : PlainErf<ErfLA> {
  static D4 correction(D4 u, D4 d2) {
    // c = -u + u^2 alone(u) + d^2 (-1/3 + u mixed(u) + d^2 last(u))
    D4 alone = polynomial(u, -0x1.6c16db05bdea5p-5, 0x1.1111235a363b1p-3, -0x1.55555555547f6p-2, 0x1.5555555554b0cp-1);
    D4 mixed = polynomial(u, 0x1.c71ca1c71eb57p-3, -0x1.9999c2be2dda8p-2, 0x1.fffffffffd4cdp-2);
    D4 last = polynomial(u, -0x1.5555800001b4fp-3, 0x1.9999e2be2f122p-4);
    return fma(d2, fma(u, mixed, fma(last, d2, all(-0x1.5555555555555p-2))), fma(alone, u * u, -u));
  }
};

// Largest relative error found: 5.0e-11 at 0x1.fffffe17dc2f3p-9.
struct ErfEP : PlainErf<ErfEP> {
  static D4 correction(D4 u, D4 d2) {
    return fma(d2, polynomial(u, 0x1.0000400005666p-1, -0x1.5555c88892f64p-2),
               u * polynomial(u, 0x1.55557bbbbdca6p-1, -0x1.0000180001429p+0));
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
