// log10 x and log2 x in double precision, by one method.
#include "vector_math/exports.h"
#include "vector_math/kernels/logarithmic/scalar_logarithm.h"

namespace {

constexpr double rare_log10_series[] = {-0x1.5b3214e75eea2p+5, 0x1.58992e1b1aa78p+4,  -0x1.5c90e698cfb68p+3,
                                        0x1.6ab9f7b1efe5cp+2,  -0x1.8930964d42479p+1, 0x1.c6a02dc963a31p+0,
                                        -0x1.27af2dc77b115p+0, 0x1.a7a6cbf2e4107p-10};
constexpr ScalarLogarithm<double, 29, 7> rare_log10 = {.c = 0x1.bcp-2,
                                                       .log_of_2 = {0x1.34413509f8p-2, -0x1.80433b83b532ap-44},
                                                       .logs = log10_rare,
                                                       .series = rare_log10_series};

// log2 x for a positive finite x.
double rare_log2(double x) {
  // The significand m lies in one of 256 intervals, whose centre has a reciprocal of 11 bits: m reciprocal = 1 + r.
  auto [m, exponent] = decompose(x);
  int row = int(m * 256) - 256;
  double reciprocal = std::rint(0x1p20 / (2 * row + 513)) * 0x1p-11, m_head = std::floor(m * 0x1p20) * 0x1p-20;
  double r_head = m_head * reciprocal - 1, r_rest = (m - m_head) * reciprocal, r = r_head + r_rest, r2 = r * r;

  // log2(1 + r) = c r + r odd(r^2) + r^2 even(r^2), for a c near 1/ln 2.
  constexpr double c = 0x1.71547p+0;
  double even = polynomial(r2, -0x1.ec718810d0357p-3, -0x1.71547652a21f9p-2, -log2_e<double> / 2);
  double odd = polynomial(r2, 0x1.27772978ff6bcp-2, 0x1.ec709dc3944e3p-2, 0x1.94ae0bf8613d6p-22);

  // Of c r_head, a multiple of 2^-20 adds exactly to the exponent and the table's head.
  double linear = r_head * c, linear_head = (linear + 0x1p32) - 0x1p32;
  double rest = (linear - linear_head) + fma(c, r_rest, fma(r2, even, r * odd));
  auto [log_head, log_rest] = log2_rare[row];
  return (linear_head + (exponent + log_head)) + (rest + log_rest);
}

// Coefficients stand with the lowest power first.
struct Log10 : Unary<double> {
  static constexpr char name[] = "vdLog10";
  static constexpr auto plateaus = negative_numbers<double>;
  int rare(double x, double& y) const { return any_logarithm(x, y, rare_log10); }

  // High accuracy reduces to c + r with a short c near 1/ln 10, so that r itself is the first term of the logarithm.
  static constexpr double c = 0x1.bcp-2, unit = 0x1p-10;
  static constexpr auto& biased_logs = log10_biased;
  static constexpr Pair<double> log_of_2 = {0x1.34413509fp-2, 0x1.e7fbcc47cp-40};  // as that table holds it
  // (log10(1 + r/c) - r)/r
  static constexpr double series_ha[] = {0x1.a7a6cbf2e410cp-10, -0x1.27af2dc77b115p+0, 0x1.c6a02dc954978p+0,
                                         -0x1.8930964d2fa9bp+1, 0x1.6aba863a166dbp+2,  -0x1.5c91a15f7eb9fp+3};

  // The others reduce to 1 + r.
  static constexpr auto& centred_logs = log10_centred;
  // log10(1 + r)/r
  static constexpr double series[] = {0x1.bcb7b1526e50ep-2, -0x1.bcb7b1526de36p-3, 0x1.287a7636f341ep-3,
                                      -0x1.bcb7d4efbe80bp-4, 0x1.63c65231fbd16p-4};
  static D4 log_of_power_of_2(D4 exponent) { return exponent * 0x1.34413509f79ffp-2; }
};

struct Log2 : Unary<double> {
  static constexpr char name[] = "vdLog2";
  static constexpr auto plateaus = negative_numbers<double>;
  int rare(double x, double& y) const { return any_logarithm(x, y, rare_log2); }

  static constexpr double c = 0x1.71p+0, unit = 0x1p-9;
  static constexpr auto& biased_logs = log2_biased;
  static constexpr Pair<double> log_of_2 = {1, 0};
  static constexpr double series_ha[] = {0x1.d4c6d2bc5aea6p-11, -0x1.6386b9b9b5d42p-2, 0x1.48dead300e7bfp-3,
                                         -0x1.563d0fce1881p-4,  0x1.7be52039fb7cep-5,  -0x1.b743ca0b38eebp-6};

  static constexpr auto& centred_logs = log2_centred;
  static constexpr double series[] = {0x1.71547652b82fep+0, -0x1.71547652b7cf8p-1, 0x1.ec709dc39e926p-2,
                                      -0x1.715494c3e7c9bp-2, 0x1.2776e996da1d2p-2};
  static D4 log_of_power_of_2(D4 exponent) { return exponent; }
};

// Largest errors found: 0.52 ulp at 0x1.004059a6ba721p+0 for log10, 0.51 ulp at 0x1.ff60e8bf96029p-1 for log2.
template <class Base> struct LogHA : Base {
  L4 lanes(D4 x, D4& y) const {
    auto& a = Base::series_ha;
    auto [row, R, r] = reduced<Base::c, Base::unit>(x);
    auto [log_head, log_rest] = rows(Base::biased_logs, {row, least_row(Base::c, Base::unit)});
    // log x = (exponent log 2 + log(c/R)) + r + r p(r), where the head of the first sum is exact.
    D4 exponent = biased_exponent(x);
    D4 head = fma(exponent, all(Base::log_of_2.head), log_head);
    D4 rest = Base::log_of_2.rest == 0 ? log_rest : fma(exponent, all(Base::log_of_2.rest), log_rest);
    auto [sum, lost] = fast_two_sum(head, r);
    D4 r2 = r * r;
    D4 p = fma(fma(r2, polynomial(r, a[5], a[4]), polynomial(r, a[3], a[2])), r2, polynomial(r, a[1], a[0]));
    y = sum + (p * r + (rest + lost));
    return not_positive_normal(x);
  }
};

// log x = exponent log 2 + (a[0] r + r^2 p(r) + log(1/R)), with so many terms of the series a.
template <class Base, int terms> struct LogOfOnePart : Base {
  L4 lanes(D4 x, D4& y) const {
    auto& a = Base::series;
    auto [row, R, r] = reduced(x);
    D4 r2 = r * r, p = polynomial(r, a[2], a[1]);
    if constexpr (terms == 5) p = fma(r2, polynomial(r, a[4], a[3]), p);
    D4 of_significand = fma(p, r2, r * a[0]) + pick(Base::centred_logs, {row, first_ln_row});
    y = Base::log_of_power_of_2(centred_exponent(x, R)) + of_significand;
    return not_positive_normal(x);
  }
};

// Largest errors found: 2.10 ulp at 0x1.002003ae83311p+0 for log10, 2.09 ulp at 0x1.002114b8ade8p+0 for log2.
template <class Base> using LogLA = LogOfOnePart<Base, 5>;

// Largest relative errors found: 3.4e-10 at 0x1.ff6fff0009c37p-1 for log10, 3.4e-10 at 0x1.ff6fff00100f8p-1 for log2.
template <class Base> using LogEP = LogOfOnePart<Base, 3>;

}  // namespace

PUX_UNARY(dLog10, L9LAynn, LogLA<Log10>)
PUX_UNARY(dLog10, L9HAynn, LogHA<Log10>)
PUX_UNARY(dLog10, L9EPnnn, LogEP<Log10>)
PUX_RECORD(d, Log10, L9LAynn, L9HAynn, L9EPnnn, 2.5, 3.5, 2.0)

PUX_UNARY(dLog2, L9LAynn, LogLA<Log2>)
PUX_UNARY(dLog2, L9HAynn, LogHA<Log2>)
PUX_UNARY(dLog2, L9EPnnn, LogEP<Log2>)
PUX_RECORD(d, Log2, L9LAynn, L9HAynn, L9EPnnn, 2.5, 3.5, 2.0)
