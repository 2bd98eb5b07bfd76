// log10 x and log2 x in single precision.
#include "vector_math/exports.h"
#include "vector_math/kernels/logarithmic/logarithmic.h"

namespace {

constexpr float rare_log10_curve[] = {-0x1.56bb5cp-59f, 0x1.54b7fap-52f, -0x1.593316p-45f, 0x1.67ce02p-38f,
                                      -0x1.86a772p-31f, 0x1.c46cccp-24f, -0x1.26bab4p-16f, -0x1.fep-1f};
constexpr RareLog<float, 10, 7> rare_log10 = {0x1.bcb8p+6, 0x1.34p-2f, 0x1.04d428p-12f, log10f_rare, rare_log10_curve};

constexpr float rare_log2_curve[] = {-0x1.3b0cbcp-71f, 0x1.039b3ap-62f, -0x1.b4e9b8p-54f, 0x1.7a331p-45f,
                                     -0x1.550446p-36f, 0x1.47fd26p-27f, -0x1.62e41ep-18f, -0x1.fep-1f};
// Its scale is a little more than a float, so that products halfway between two floats round up.
constexpr RareLog<float, 10, 11> rare_log2 = {0x1.71548000001p+8, 1, 0, log2f_rare, rare_log2_curve};

struct Log10 : Unary<float> {
  static constexpr char name[] = "vsLog10";
  static constexpr float log2_head = 0x1.3442p-2f, log2_rest = -0x1.95ecp-19f;
  int rare(float x, float& y) const { return rare_log(x, y, rare_log10); }
};

struct Log2 : Unary<float> {
  static constexpr char name[] = "vsLog2";
  int rare(float x, float& y) const { return rare_log(x, y, rare_log2); }
};

// Largest error found: 0.77 ulp.
struct Log10HA : Log10 {
  I8 lanes(F8 x, F8& y) const {
    auto [row, R, r] = reduced<0x1.bcp-2f, 0x1p-9f>(x);
    auto [log_head, log_rest] = rows(log10f_biased, {row, 111});
    F8 exponent = biased_exponent(x);
    F8 head = fma(exponent, all(log2_head), log_head), rest = fma(exponent, all(log2_rest), log_rest);
    F8 sum = head + r, lost = r - (sum - head);
    F8 p = polynomial(r, 0x1.c6a206p+0f, -0x1.27afc8p+0f, 0x1.a7a6ccp-10f);
    y = sum + (fma(p, r, rest) + lost);
    return not_normal(x);
  }
};

// Largest error found: 0.68 ulp.
struct Log2HA : Log2 {
  I8 lanes(F8 x, F8& y) const {
    auto [row, R, r] = reduced<0x1.7p+0f, 0x1p-7f>(x);
    auto [log_head, log_rest] = rows(log2f_biased, {row, 92});
    F8 head = biased_exponent(x) + log_head, sum = r + head, lost = r - (sum - head);
    F8 p = polynomial(r, 0x1.4b90d4p-3f, -0x1.657718p-2f, 0x1.d9afcp-9f);
    y = sum + (r * p + (lost + log_rest));
    return not_normal(x);
  }
};

// c x^8 + ... + c', its terms paired so that few wait for each other.
F8 paired(F8 x, const float (&c)[9]) {
  F8 x2 = x * x, p = fma(x2, polynomial(x, c[0], c[1]), polynomial(x, c[2], c[3]));
  p = fma(fma(p, x2, polynomial(x, c[4], c[5])), x2, polynomial(x, c[6], c[7]));
  return fma(p, x, all(c[8]));
}

// Largest error found: 2.8 ulp.
struct Log10LA : Log10 {
  I8 lanes(F8 x, F8& y) const {
    auto [exponent, f] = centred(x);
    F8 p = paired(f, {0x1.00c768p-4f, -0x1.1200e6p-4f, 0x1.eea62ep-5f, -0x1.23f64ep-4f, 0x1.64172cp-4f, -0x1.bcdc4p-4f,
                      0x1.2879cap-3f, -0x1.bcb78ap-3f, 0x1.bcb7b2p-2f});
    y = fma(exponent, all(log2_head), fma(f, p, exponent * log2_rest));
    return not_normal(x);
  }
};

// Largest error found: 2.1 ulp.
struct Log2LA : Log2 {
  I8 lanes(F8 x, F8& y) const {
    auto [exponent, f] = centred(x);
    F8 p = paired(f, {0x1.aa8024p-3f, -0x1.c71c28p-3f, 0x1.9acc16p-3f, -0x1.e4f048p-3f, 0x1.27ba0ep-2f, -0x1.7172d2p-2f,
                      0x1.ec6f8p-2f, -0x1.715456p-1f, 0x1.715476p+0f});
    y = fma(p, f, exponent);
    return not_normal(x);
  }
};

// Largest relative error: 5.9e-5.
struct Log10EP : Log10 {
  I8 lanes(F8 x, F8& y) const {
    auto [exponent, f] = centred(x);
    F8 p = polynomial(f, 0x1.9b824ep-4f, -0x1.e9dae2p-4f, 0x1.26fb7cp-3f, -0x1.bc1244p-3f, 0x1.bcb95cp-2f);
    y = fma(f, p, exponent * 0x1.344136p-2f);
    return not_normal(x);
  }
};

// Largest relative error: 5.9e-5.
struct Log2EP : Log2 {
  I8 lanes(F8 x, F8& y) const {
    auto [exponent, f] = centred(x);
    F8 p = polynomial(f, 0x1.55c036p-2f, -0x1.96d0d8p-2f, 0x1.e9f482p-2f, -0x1.70cb14p-1f, 0x1.7155dap+0f);
    y = fma(p, f, exponent);
    return not_normal(x);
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
