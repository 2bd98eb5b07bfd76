// log10 x and log2 x in double precision, by one method.
#include "vector_math/exports.h"
#include "vector_math/kernels/logarithmic/logarithmic.h"

namespace {

constexpr double rare_log10_curve[] = {-0x1.5b3214e75eea2p+5, 0x1.58992e1b1aa78p+4,  -0x1.5c90e698cfb68p+3,
                                       0x1.6ab9f7b1efe5cp+2,  -0x1.8930964d42479p+1, 0x1.c6a02dc963a31p+0,
                                       -0x1.27af2dc77b115p+0, 0x1.a7a6cbf2e4107p-10};
constexpr RareLog<double, 29, 7> rare_log10 = {0x1.bcp-2, 0x1.34413509f8p-2, -0x1.80433b83b532ap-44, log10_rare,
                                               rare_log10_curve};

// log2 x for the elements that the vector paths leave. Their significand m times a reciprocal of 11 bits is 1 + r.
double rare_log2(double x) {
  auto [m, exponent] = decompose(x);
  double head = std::floor(m * 0x1p20) * 0x1p-20;
  int row = int(m * 256) - 256;
  double reciprocal = std::rint(0x1p20 / (2 * row + 513)) * 0x1p-11;
  double a = head * reciprocal - 1, b = (m - head) * reciprocal, r = a + b, r2 = r * r;

  // log2(1 + r) is per_ln2 r and a polynomial. Of the first, `top` is so short that it adds exactly.
  constexpr double per_ln2 = 0x1.71547p+0;
  double even = std::fma(std::fma(-0x1.ec718810d0357p-3, r2, -0x1.71547652a21f9p-2), r2, -0x1.71547652b82fep-1);
  double odd = std::fma(std::fma(0x1.27772978ff6bcp-2, r2, 0x1.ec709dc3944e3p-2), r2, 0x1.94ae0bf8613d6p-22);
  double first = a * per_ln2, top = (first + 0x1p32) - 0x1p32;
  double rest = (first - top) + std::fma(per_ln2, b, std::fma(r2, even, r * odd));
  auto [log_head, log_rest] = log2_rare[row];
  return (top + (exponent + log_head)) + (rest + log_rest);
}

struct Log10 : Unary<double> {
  static constexpr char name[] = "vdLog10";
  int rare(double x, double& y) const { return rare_log(x, y, rare_log10); }

  // For high accuracy: 1/ln 10 to a few bits, log10 2 in two parts, (log10(1 + r/scale) - r)/r.
  static constexpr double scale = 0x1.bcp-2, unit = 0x1p-10;
  static constexpr auto& logs = log10_biased;
  static constexpr int first = 222;
  static constexpr double log2_head = 0x1.34413509fp-2, log2_rest = 0x1.e7fbcc47cp-40;
  static constexpr double curve[] = {0x1.a7a6cbf2e410cp-10, -0x1.27af2dc77b115p+0, 0x1.c6a02dc954978p+0,
                                     -0x1.8930964d2fa9bp+1, 0x1.6aba863a166dbp+2,  -0x1.5c91a15f7eb9fp+3};

  // For the others: log10(1 + r)/r.
  static constexpr auto& centred_logs = log10_centred;
  static constexpr double series[] = {0x1.bcb7b1526e50ep-2, -0x1.bcb7b1526de36p-3, 0x1.287a7636f341ep-3,
                                      -0x1.bcb7d4efbe80bp-4, 0x1.63c65231fbd16p-4};
  static D4 octaves(D4 n) { return n * 0x1.34413509f79ffp-2; }
};

struct Log2 : Unary<double> {
  static constexpr char name[] = "vdLog2";
  int rare(double x, double& y) const { return rare_log(x, y, rare_log2); }

  static constexpr double scale = 0x1.71p+0, unit = 0x1p-9;
  static constexpr auto& logs = log2_biased;
  static constexpr int first = 369;
  static constexpr double log2_head = 1, log2_rest = 0;
  static constexpr double curve[] = {0x1.d4c6d2bc5aea6p-11, -0x1.6386b9b9b5d42p-2, 0x1.48dead300e7bfp-3,
                                     -0x1.563d0fce1881p-4,  0x1.7be52039fb7cep-5,  -0x1.b743ca0b38eebp-6};

  static constexpr auto& centred_logs = log2_centred;
  static constexpr double series[] = {0x1.71547652b82fep+0, -0x1.71547652b7cf8p-1, 0x1.ec709dc39e926p-2,
                                      -0x1.715494c3e7c9bp-2, 0x1.2776e996da1d2p-2};
  static D4 octaves(D4 n) { return n; }
};

// Largest errors found: 0.51 ulp for log10, 0.50 for log2.
template <class Base> struct LogHA : Base {
  L4 lanes(D4 x, D4& y) const {
    auto& c = Base::curve;
    auto [row, R, r] = reduced<Base::scale, Base::unit>(x);
    auto [log_head, log_rest] = rows(Base::logs, {row, Base::first});
    D4 exponent = biased_exponent(x);
    D4 head = fma(exponent, all(Base::log2_head), log_head);
    D4 rest = Base::log2_rest == 0 ? log_rest : fma(exponent, all(Base::log2_rest), log_rest);
    D4 sum = r + head, lost = r - (sum - head), r2 = r * r;
    D4 p = fma(fma(r2, polynomial(r, c[5], c[4]), polynomial(r, c[3], c[2])), r2, polynomial(r, c[1], c[0]));
    y = sum + (p * r + (rest + lost));
    return not_normal(x);
  }
};

// Largest error found: 2.1 ulp.
template <class Base> struct LogLA : Base {
  L4 lanes(D4 x, D4& y) const {
    auto& c = Base::series;
    auto [row, R, r] = reduced<1.0, 0x1p-10>(x);
    D4 r2 = r * r, p = fma(r2, polynomial(r, c[4], c[3]), polynomial(r, c[2], c[1]));
    y = Base::octaves(centred_exponent(x, R)) + (fma(p, r2, r * c[0]) + pick(Base::centred_logs, {row, 512}));
    return not_normal(x);
  }
};

// Largest relative error: 3.3e-10.
template <class Base> struct LogEP : Base {
  L4 lanes(D4 x, D4& y) const {
    auto& c = Base::series;
    auto [row, R, r] = reduced<1.0, 0x1p-10>(x);
    D4 p = fma(polynomial(r, c[2], c[1]), r * r, r * c[0]);
    y = Base::octaves(centred_exponent(x, R)) + (p + pick(Base::centred_logs, {row, 512}));
    return not_normal(x);
  }
};

}  // namespace

PUX_UNARY(dLog10, L9LAynn, LogLA<Log10>)
PUX_UNARY(dLog10, L9HAynn, LogHA<Log10>)
PUX_UNARY(dLog10, L9EPnnn, LogEP<Log10>)
PUX_RECORD(d, Log10, L9LAynn, L9HAynn, L9EPnnn, 2.5, 3.5, 2.0)

PUX_UNARY(dLog2, L9LAynn, LogLA<Log2>)
PUX_UNARY(dLog2, L9HAynn, LogHA<Log2>)
PUX_UNARY(dLog2, L9EPnnn, LogEP<Log2>)
PUX_RECORD(d, Log2, L9LAynn, L9HAynn, L9EPnnn, 2.5, 3.5, 2.0)
