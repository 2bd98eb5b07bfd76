// The square root, and absolute values.
#include "extended_tables.h"
#include "vector_math/service/extended/extended.h"

using namespace extended;

// The exponent of a positive number that was stored just before and that the result waits for. Without the asm, GCC
// reads eight bytes, and such a load can't take its value from the store of the last two.
static int fresh_exponent(const long double& x) {
  const char* bytes = reinterpret_cast<const char*>(&x);
  asm("" : "+r"(bytes) : "m"(x));
  std::uint16_t exponent;
  std::memcpy(&exponent, bytes + 8, 2);
  return exponent - exponent_bias;
}

// sqrt(x) = 2^(e/2) sqrt(y) with 1 <= y < 4, and sqrt(y) = y r (1 + d)^(-1/2) with d = r^2 y - 1 for a short r close
// to 1/sqrt(y).
long double qor_pux_kernel_sqrtl_scalar(long double x) {
  if (exponent(x) == not_finite) return x + opaque(__builtin_infl());
  if (x == 0) return x;
  if (negative(x)) return __builtin_nanl("");

  const int scale = exponent(x) == subnormal ? 200 : 0;
  if (scale) x *= 0x1p200L;
  const int e = fresh_exponent(x) - scale;
  const long double m = encoded(significand(x), exponent_bias);
  const long double y = m * (1 + (e & 1));

  const long double r = inverse_root[256 * (e & 1) + __builtin_lrintl(256 * m) - 256];
  // Veltkamp's split, with a head of 42 bits
  const long double t = y * (0x1p22L + 1), head = t - (t - y), rest = y - head;
  const long double d = (r * r * head - 1) + r * r * rest;

  constexpr long double binomial[] = {-1.0L / 2,    3.0L / 8,      -5.0L / 16,    35.0L / 128,
                                      -63.0L / 256, 231.0L / 1024, -429.0L / 2048};
  const long double p = chain<0, 1>(d, binomial), power = power2(e >> 1);
  return head * r * power + (y * (d * p * r) + rest * r) * power;
}

long double qor_pux_kernel_fabsl_scalar(long double x) { return magnitude(x); }
float qor_pux_kernel__sabs_scalar(float x) { return __builtin_fabsf(x); }
double qor_pux_kernel__dabs_scalar(double x) { return __builtin_fabs(x); }
