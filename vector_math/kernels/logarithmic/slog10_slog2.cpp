// log10 x and log2 x in single precision.
#include "vector_math/exports.h"
#include "vector_math/kernels/logarithmic/scalar_logarithm.h"

namespace {

constexpr float rare_log10_series[] = {-0x1.56bb5cp-59f, 0x1.54b7fap-52f, -0x1.593316p-45f, 0x1.67ce02p-38f,
                                       -0x1.86a772p-31f, 0x1.c46cccp-24f, -0x1.26bab4p-16f, -0x1.fep-1f};
constexpr ScalarLogarithm<float, 10, 7> rare_log10 = {
    .c = 0x1.bcb8p+6, .log_of_2 = {0x1.34p-2f, 0x1.04d428p-12f}, .logs = log10f_rare, .series = rare_log10_series};

constexpr float rare_log2_series[] = {-0x1.3b0cbcp-71f, 0x1.039b3ap-62f, -0x1.b4e9b8p-54f, 0x1.7a331p-45f,
                                      -0x1.550446p-36f, 0x1.47fd26p-27f, -0x1.62e41ep-18f, -0x1.fep-1f};
// Some products of this c with a short reciprocal lie halfway between two floats. They are to round up, not to even.
constexpr double ties_go_up = 0x1p-36;
constexpr ScalarLogarithm<float, 10, 11> rare_log2 = {
    .c = 0x1.71548p+8 + ties_go_up, .log_of_2 = {1, 0}, .logs = log2f_rare, .series = rare_log2_series};

struct Log10 : Unary<float> {
  static constexpr char name[] = "vsLog10";
  static constexpr auto plateaus = negative_numbers<float>;
  static constexpr Pair<float> log_of_2 = {0x1.3442p-2f, -0x1.95ecp-19f};  // both have exact products with exponents
  int rare(float x, float& y) const { return any_logarithm(x, y, rare_log10); }
};

struct Log2 : Unary<float> {
  static constexpr char name[] = "vsLog2";
  static constexpr auto plateaus = negative_numbers<float>;
  int rare(float x, float& y) const { return any_logarithm(x, y, rare_log2); }
};

// High accuracy reduces to c + r with a short c near 1/ln(base): log x = (exponent log 2 + log(c/R)) + r + r p(r),
// where the head of the first sum is exact.

// Largest error found: 0.78 ulp at 0x1.00902p+0.
struct Log10HA : Log10 {
  static constexpr float c = 0x1.bcp-2f, unit = 0x1p-9f;

  I8 lanes(F8 x, F8& y) const {
    auto [row, R, r] = reduced<c, unit>(x);
    auto [log_head, log_rest] = rows(log10f_biased, {row, least_row(c, unit)});
    F8 exponent = biased_exponent(x);
    F8 head = fma(exponent, all(log_of_2.head), log_head), rest = fma(exponent, all(log_of_2.rest), log_rest);
    auto [sum, lost] = fast_two_sum(head, r);
    F8 p = polynomial(r, 0x1.c6a206p+0f, -0x1.27afc8p+0f, 0x1.a7a6ccp-10f);
    y = sum + (fma(p, r, rest) + lost);
    return not_positive_normal(x);
  }
};

// Largest error found: 0.69 ulp at 0x1.00b11p+0.
struct Log2HA : Log2 {
  static constexpr float c = 0x1.7p+0f, unit = 0x1p-7f;

  I8 lanes(F8 x, F8& y) const {
    auto [row, R, r] = reduced<c, unit>(x);
    auto [log_head, log_rest] = rows(log2f_biased, {row, least_row(c, unit)});
    auto [sum, lost] = fast_two_sum(biased_exponent(x) + log_head, r);
    F8 p = polynomial(r, 0x1.4b90d4p-3f, -0x1.657718p-2f, 0x1.d9afcp-9f);
    y = sum + (r * p + (lost + log_rest));
    return not_positive_normal(x);
  }
};

// The others have no table: log x = exponent log 2 + f p(f).

// Horner's scheme of the second order, whose steps wait less for each other. The highest power stands first.
F8 second_order_horner(F8 x, const float (&a)[9]) {
  F8 x2 = x * x, p = fma(x2, polynomial(x, a[0], a[1]), polynomial(x, a[2], a[3]));
  p = fma(fma(p, x2, polynomial(x, a[4], a[5])), x2, polynomial(x, a[6], a[7]));
  return fma(p, x, all(a[8]));
}

// Largest error found: 2.79 ulp at 0x1.555e4ap+0.
struct Log10LA : Log10 {
  I8 lanes(F8 x, F8& y) const {
    auto [exponent, f] = centred(x);
    F8 p = second_order_horner(f, {0x1.00c768p-4f, -0x1.1200e6p-4f, 0x1.eea62ep-5f, -0x1.23f64ep-4f, 0x1.64172cp-4f,
                                   -0x1.bcdc4p-4f, 0x1.2879cap-3f, -0x1.bcb78ap-3f, 0x1.bcb7b2p-2f});
    y = fma(exponent, all(log_of_2.head), fma(f, p, exponent * log_of_2.rest));
    return not_positive_normal(x);
  }
};

// Largest error found: 2.09 ulp at 0x1.2bdc3cp+0.
struct Log2LA : Log2 {
  I8 lanes(F8 x, F8& y) const {
    auto [exponent, f] = centred(x);
    F8 p = second_order_horner(f, {0x1.aa8024p-3f, -0x1.c71c28p-3f, 0x1.9acc16p-3f, -0x1.e4f048p-3f, 0x1.27ba0ep-2f,
                                   -0x1.7172d2p-2f, 0x1.ec6f8p-2f, -0x1.715456p-1f, 0x1.715476p+0f});
    y = fma(p, f, exponent);
    return not_positive_normal(x);
  }
};

// Largest relative error found: 6.0e-5 at 0x1.55557p+0.
struct Log10EP : Log10 {
  static constexpr float log10_of_2 = 0x1.344136p-2f;

  I8 lanes(F8 x, F8& y) const {
    auto [exponent, f] = centred(x);
    F8 p = polynomial(f, 0x1.9b824ep-4f, -0x1.e9dae2p-4f, 0x1.26fb7cp-3f, -0x1.bc1244p-3f, 0x1.bcb95cp-2f);
    y = fma(f, p, exponent * log10_of_2);
    return not_positive_normal(x);
  }
};

// Largest relative error found: 6.0e-5 at 0x1.5554fep+0.
struct Log2EP : Log2 {
  I8 lanes(F8 x, F8& y) const {
    auto [exponent, f] = centred(x);
    F8 p = polynomial(f, 0x1.55c036p-2f, -0x1.96d0d8p-2f, 0x1.e9f482p-2f, -0x1.70cb14p-1f, 0x1.7155dap+0f);
    y = fma(p, f, exponent);
    return not_positive_normal(x);
  }
};

}  // namespace

PUX_UNARY(sLog10, L9LAynn, Log10LA)
PUX_UNARY(sLog10, L9HAynn, Log10HA)
PUX_UNARY(sLog10, L9EPnnn, Log10EP)
PUX_RECORD(s, Log10, L9LAynn, L9HAynn, L9EPnnn, 1.501, 3.625, 1.012)

PUX_UNARY(sLog2, L9LAynn, Log2LA)
PUX_UNARY(sLog2, L9HAynn, Log2HA)
PUX_UNARY(sLog2, L9EPnnn, Log2EP)
PUX_RECORD(s, Log2, L9LAynn, L9HAynn, L9EPnnn, 1.343, 3.512, 0.977)
