// Tables for the trigonometric functions.
#include <array>
#include <cmath>
#include <limits>

#include "tables.h"

// For each exponent field of a floating-point number with significand m, the three words of 2/pi that say where in a
// turn it lies: m times the row, modulo 2^(3 word sizes), is the fraction of a turn in that fixed-point format. Bits of
// 2/pi further up only count whole turns. `first` is the field of the row that begins with the integer part of 2/pi.
// A fourth word pads the rows.
void bits_of_two_over_pi(int size, int exponents, int first) {
  Real value = 2 / mpfr::const_pi(1400);
  std::printf("template <> alignas(64) inline constexpr u%d _VAPI_COMMON_DATA_NAME<u%d>[%d][4] = {\n", size, size,
              exponents);
  for (int e = 0; e < exponents; ++e) {
    std::printf("  {");
    for (int place = 2; place >= 0; --place) {
      int shift = e - first - place * size;
      Real word = floor(ldexp(value, shift)) - ldexp(floor(ldexp(value, shift - size)), size);
      std::printf("%#lx, ", word.toULong());
    }
    std::printf("},\n");
  }
  std::printf("};\n");
}

// The sine after j steps, `half` of which make half a turn.
Real sine(int j, int half) { return j % half ? sin(mpfr::const_pi() * j / half) : Real(0); }

// The tangent after j steps, `steps` of which make half a turn. The first row is -0, whose addition keeps a zero's
// sign. The pole's row sums to minus the power of two just beyond T's range.
template <class T> Row<T> tangent(int j, int steps) {
  using Limits = std::numeric_limits<T>;
  if (j == 0) return {-T(0), -T(0)};
  if (2 * j == steps) return {-Limits::max(), -std::ldexp(T(1), Limits::max_exponent - Limits::digits)};
  return split<T>(tan(mpfr::const_pi() * j / steps));
}

int main() {
  Real::set_default_prec(1400);
  std::printf("#include \"support/integers.h\"\n");
  std::printf("template <class Word> constexpr Word _VAPI_COMMON_DATA_NAME[sizeof(Word) == 4 ? 256 : 2048][4] = {};\n");
  bits_of_two_over_pi(32, 256, 56);
  bits_of_two_over_pi(64, 2048, 885);

  // 2/pi for the floats of each 8 binades, without the bits that count whole turns for all of them.
  rows("two_over_pi_by_8", 33, [](int j) { return split(fmod(2 / mpfr::const_pi(), exp2(Real(154 - 8 * j)))); });

  // At each 1/256 turn, and on for another quarter: the sine's slope, as a rest and the nearest power of two, products
  // with which are exact; and the sine in two parts.
  columns<float>("sine_256", 320, [](int j) {
    Real slope = sine(j + 64, 128), value = sine(j, 128), head = value.toFloat();
    constexpr double rounds_up_from = 0.7071;  // just below cos pi/4, which so goes to 1
    Real power = copysign(exp2(floor(log2(abs(slope) / rounds_up_from))), slope);
    return std::array<Real, 4>{slope - power, power, head, value - head};
  });

  column<float>("tan_32", 32, [](int j) { return tangent<float>(j, 32).head; });
  column<float>("tan_32_rest", 32, [](int j) { return tangent<float>(j, 32).rest; });
  rows("tan_16", 16, [](int j) { return tangent<double>(j, 16); });
}
