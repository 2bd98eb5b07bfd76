// The gamma function in extended precision.
#pragma once
#include <algorithm>
#include <cmath>

#include "vector_math/kernels/gamma/gamma.h"
#include "vector_math/service/extended/extended.h"

namespace extended {

// Polynomials, lowest power first: in y - 1 up to 1.25 and from 1.5 on, and between in the distance from the minimum.
inline long double gamma_from_1_to_2(long double y) {
  // Gamma has its least value here, about 0.8856, so the slope vanishes and the second coefficient
  // of the table for 1.25 to 1.5 is only about 2^-56.
  constexpr long double minimum_at = 0x1.762d86356be3f8p+0L;
  constexpr long double _tgamma_A100_table[] = {0x1p+0L,
                                                -0x1.2788cfc6fb618a6cp-1L,
                                                0x1.fa658c23b15103ap-1L,
                                                -0x1.d0a118f32141b58p-1L,
                                                0x1.f6a5105412b63148p-1L,
                                                -0x1.f6c80e99da4cb1f6p-1L,
                                                0x1.fc7e05cbdb6d023cp-1L,
                                                -0x1.fdf395dc596b6a66p-1L,
                                                0x1.ff02a77a85ce349ep-1L,
                                                -0x1.ff4bde72b2113d28p-1L,
                                                0x1.fe2e76fccdfa3ac2p-1L,
                                                -0x1.f6e7a62f260d08c6p-1L,
                                                0x1.d9efbbbfa4f92446p-1L,
                                                -0x1.89bdae38f05eed9p-1L,
                                                0x1.eb6a827f2bc38504p-2L,
                                                -0x1.480aa6160cfd9a78p-3L};
  constexpr long double _tgamma_A125_table[] = {
      0x1.c56dc82a74aee8d8p-1L, 0x1.e9f1f78f8193a62ep-57L, 0x1.b6c53f7377b8389cp-2L,  -0x1.0bae9f40c7d028ecp-3L,
      0x1.4981175e14ab28f2p-3L, -0x1.79f77aaf0ca6fd34p-4L, 0x1.1e97bd11064646c8p-4L,  -0x1.8071cdc64c2ad1f2p-5L,
      0x1.0b44c58df1fddee2p-5L, -0x1.6df2396b86e22ef6p-6L, 0x1.f628021f66d2ef0ap-7L,  -0x1.591fabc23eddd5bp-7L,
      0x1.c6cdb65f64f6fd9ap-8L, -0x1.8a7f06c8ba8b2ff8p-8L, 0x1.d4dbd24bcdd7191ep-12L, -0x1.a070124800c32ceep-8L};
  // The constant term isn't quite 1, though gamma(1) is: this polynomial fits only from y - 1 =
  // 0.5 on and can't serve below that.
  constexpr long double _tgamma_A150_table[] = {
      0x1.ffffe2f03fb7dd08p-1L, -0x1.27861fb2f03b751p-1L,  0x1.fa479b2e8368c17p-1L,   -0x1.cfd05a18c2751bc8p-1L,
      0x1.f2a6a04f8363ef2ap-1L, -0x1.e8262550ae5da68cp-1L, 0x1.d2c4a94480f4bd58p-1L,  -0x1.9eaf26255afd5ae4p-1L,
      0x1.4cc0be4e43ef0f9cp-1L, -0x1.cfe46dd7f73eee9cp-2L, 0x1.0e88a46be8d1198ap-2L,  -0x1.fb09e6b6e19b35c4p-4L,
      0x1.6babd3ca209f532ap-5L, -0x1.74ab5343f9106a46p-7L, 0x1.e3eeba78ac39775ep-10L, -0x1.2a67f3a6e4768918p-13L};
  // The tests run from the top down, so 1.25 and 1.5 belong to the intervals above them. For the y
  // that gamma() passes, the casts lose nothing, as the differences have at most 53 significant
  // bits. For example, y = 1.375 is evaluated at 1.375 - 1.46163 = -0.08663.
  if (y >= 1.5) return chain<0, 1>(double(y - 1), _tgamma_A150_table);
  if (y >= 1.25) return chain<0, 1>(double(y - minimum_at), _tgamma_A125_table);
  return chain<0, 1>(double(y - 1), _tgamma_A100_table);
}

// scale gamma(a) for a = n + f. It's gamma(2 + f) (a - 1) ... (2 + f), and the first is a polynomial, given as its
// leading coefficient and factors f^2 + b f + c.
inline long double gamma_from_2(double a, int n, long double scale) {
  constexpr long double leading_coefficient = 0x1.021c92d435fd912ap-30L;
  // No factor has a real root, as b^2 < 4 c in each pair, so at_base stays positive.
  constexpr long double factors[][2] = {
      {0x1.de1d0b935c8157c4p+1L, 0x1.f77bab0c1141a2e4p+1L},  {0x1.944093bb6812dbbp+1L, 0x1.fba062da3c0f0602p+1L},
      {0x1.33440769b85a3518p+1L, 0x1.0c616ec08d182bc8p+2L},  {0x1.7ebb3b381852aaep+0L, 0x1.27dbc41c8fb22a5cp+2L},
      {0x1.d1ba06fbd7067756p-2L, 0x1.50de74718efad632p+2L},  {-0x1.6d5c734546d54074p-1L, 0x1.889f68fd20b08106p+2L},
      {-0x1.0092c1b850a04ef6p+1L, 0x1.d0c7dcefc388b302p+2L}, {-0x1.b3e72e7083813fp+1L, 0x1.1582b7c47173ae1cp+3L},
      {-0x1.383314cedf144472p+2L, 0x1.4bb296cb246a1de8p+3L}, {-0x1.9316fb5c057c644cp+2L, 0x1.86f3b67c41429166p+3L},
      {-0x1.d395e6358d260374p+2L, 0x1.b594936e72e9ed92p+3L}};
  const long double f = a - n, square = f * f;
  long double at_base = leading_coefficient, product = 1;
  for (const auto& [b, c] : factors) at_base *= (b * f + square) + c;
  // Each difference is exact, being smaller than a and a multiple of a's last bit. For n = 2 the
  // loop is empty. For a = 5.5 it gives 4.5 * 3.5 * 2.5 = 39.375, and times gamma(2.5) = 1.32934
  // that is 52.3428.
  for (int i = 1; i <= n - 2; ++i) product *= a - i;
  // Near a = 185, gamma(a) is about 10^338, too large for a double, so this has to stay a long
  // double until it has been inverted.
  return at_base * scale * product;
}

// sin(pi f)/pi for f from 0 to 1/2.
inline long double sine_over_pi(long double f) {
  constexpr long double c[] = {-0x1.a51a6625307d323p+0L,   0x1.9f9cb402bc46c522p-1L,  -0x1.86a8e4720db66d74p-3L,
                               0x1.ac6805cf350a62eap-6L,   -0x1.33816aa4607ab642p-9L, 0x1.374719fab391543ap-13L,
                               -0x1.d42498d1ce098b96p-18L, 0x1.0fc992ff39e13724p-22L, -0x1.f5f9d970ca6decaap-28L,
                               0x1.79788684225ea544p-33L};
  const long double z = f * f;
  // f is added last, so that for small f, where the sum is nearly f, rounding in the correction
  // hardly counts. At f = 1/2 the correction is about -0.1817 and the sum 1/pi = 0.3183.
  return f + chain<0, 1>(z, c) * (z * f);
}

// For x from -185 to the largest result in double precision, but for poles. With a = |x|,
//   gamma(a) = gamma(1 + a)/a                  below 1
//   gamma(-a) = -pi/(a sin(pi a) gamma(a))     by Euler's reflection formula
inline long double gamma(double x) {
  const double a = std::abs(x), whole = std::floor(a), f = a - whole;
  // As sin(pi f) = sin(pi (1 - f)), the smaller of the two keeps within the range of sine_over_pi;
  // 1 - f is taken only above 1/2, where it is exact. Below 1 the factor a is left out, since it
  // cancels against the one in gamma(1 + a)/a. At a pole scale would be 0, and the last line would
  // divide by it.
  const long double scale = x > 0 ? 1 : sine_over_pi(std::min(f, 1 - f)) * (a < 1 ? 1 : a);
  // The cast comes before the addition, or 1 + a would be rounded to double and a small a would
  // lose more of its low bits.
  const long double result =
      a < 2 ? gamma_from_1_to_2(a < 1 ? 1 + (long double)(a) : a) * scale : gamma_from_2(a, int(whole), scale);
  if (x > 0) return a < 1 ? result / a : result;
  // Odd whole parts give a positive result. For x = -2.25 the whole part is even, result is
  // 0.22508 * 2.25 * gamma(2.25) = 0.57378, and gamma(x) is -1.7428.
  return (int(whole) & 1 ? 1 : -1) / result;
}

}  // namespace extended
