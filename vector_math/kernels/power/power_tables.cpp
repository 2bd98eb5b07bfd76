// Constants of the powers: logarithms of the numbers that reduce a base, and powers of two for the exponential.
#include <array>
#include <bit>

#include "tables.h"

Real truncated_multiple(const Real& value, int unit) { return ldexp(trunc(ldexp(value, -unit)), unit); }  // of 2^unit

// log2 e, to so few bits that products with it are exact.
const Real short_log2_e(0x1.715474p+0, 256);

// log2 x in high accuracy: with a reciprocal near short_log2_e/m for the significand m, in steps of 1/1024.
Real reciprocal(int j) { return leading(23, short_log2_e / (1 + Real(j) / 1024)); }
Row<double> reciprocal_log2(int j) {
  Real log = log2(short_log2_e / reciprocal(j)) - (j >= 512);
  return split(log, leading(21, log, MPFR_RNDZ));  // an exponent adds to the head exactly
}

// In low accuracy: -1023 - log2 of the reciprocals from 1/2 to 1, so that a biased exponent adds exactly to the head.
Row<double> biased_log2(int j) {
  Real log = leading(113, -1022 - log2(1 + Real(j) / 512));
  double head = nearest<double>(log);
  return split(log, std::bit_cast<double>(std::bit_cast<long>(head) & ~1L));
}

// The same for float, from 1/2 to 1 in steps of 1/16.
Row<float> biased_log2f(int j) {
  Real log = leading(53, 127 - log2(1 + Real(j) / 8));
  float head = nearest<float>(log);
  if (j == 3) head = std::nextafter(head, 0.0f);
  return {head, nearest<float>(log - head)};
}

// 2^(j/2048), so much smaller that the error of a straight line between two steps lies evenly about zero.
double levelled_exp2(int j) {
  double y = 0x1.ffffffc27dd9ep-1 * nearest<double>(exp2(Real(j) / 2048));
  return j == 1242 ? std::nextafter(y, 2) : y;
}

// Powx in single precision and low accuracy: ln m by a reciprocal of 8 bits near 1/m.
std::array<Real, 4> short_reciprocal(int j) {
  Real reciprocal = rint(Real(16384) / (64 + j)) / 256, ln = -log(reciprocal), head = truncated_multiple(ln, -14);
  return {head, ln - head, reciprocal, 0};
}

// The scalar routines lead the significand to a target by three reciprocals, each in 2^bits steps of 2^-width about 1,
// which are half as long below 1. The first stage has `above` steps from 1 up, the others one more than a quarter.
template <class T> void leading_reciprocals(const char* name, int bits, int width, int digits, const Real& target) {
  int n = 1 << bits, above = bits == width ? n / 2 : n / 4 + 1;
  column<T>(name, 3 * n, [=](int i) {
    int j = i % n;
    Real centre = j < above ? 1 + ldexp(Real(j), -width) : 1 - ldexp(Real(n - j), -width - 1);
    Real reciprocal = leading(digits, target / centre), log = log2(target / reciprocal);
    Real head = truncated_multiple(log, sizeof(T) == 4 ? -17 : -42);
    return std::array{reciprocal, head, log - head}[i / n];
  });
}

int main() {
  Real::set_default_prec(256);
  column("power_reciprocal", 1025, reciprocal);
  rows("power_log2", 1025, reciprocal_log2);
  rows("power_log2_biased", 513, biased_log2);
  column<float>("power_log2f_head", 8, [](int j) { return biased_log2f(j).head; });
  column<float>("power_log2f_rest", 8, [](int j) { return biased_log2f(j).rest; });
  columns<float>("power_lnf", 65, short_reciprocal);

  column("exp2_256", 256, [](int j) { return exp2(Real(j) / 256); });
  column("exp2_2048_levelled", 2048, [](int j) { return Real(levelled_exp2(j)); });
  column("exp2_2048", 2048, [](int j) { return Real(j == 0 ? 1 : levelled_exp2(j)); });

  leading_reciprocals<float>("power_firstf", 3, 3, 7, 1);
  leading_reciprocals<float>("power_secondf", 3, 5, 7, 1);
  leading_reciprocals<float>("power_thirdf", 4, 8, 10, 0x1.71p+0);
  leading_reciprocals<double>("power_first", 5, 5, 15, 1);
  leading_reciprocals<double>("power_second", 5, 9, 15, 1);
  leading_reciprocals<double>("power_third", 7, 15, 23, short_log2_e);
  rows("exp2f_128_even", 128, [](int j) { return split_short<float>(exp2(Real(j) / 128), 23); });
}
