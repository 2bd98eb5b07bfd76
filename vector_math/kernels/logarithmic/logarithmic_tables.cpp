// Logarithms of the reciprocals that reduce an argument, for all the logarithm functions.
#include "tables.h"

Real multiple(const Real& value, int unit) { return ldexp(rint(ldexp(value, -unit)), unit); }  // of 2^unit

// log(top/R) - bias log 2 for the HA kernels, which add the biased exponent times log 2. They hold log 2 in two parts,
// and so do the rows: with its first part, cut to multiples of 2^unit, every sum of first parts is exact.
template <class T> Row<T> biased(const Real& log, int unit, const Row<T>& log2, bool whole_octave) {
  int bias = std::is_same_v<T, float> ? 127 : 1023;
  if (whole_octave) return {nearest<T>((1 - bias) * Real(log2.head)), nearest<T>((1 - bias) * Real(log2.rest))};
  Real head = multiple(log, unit);
  return {nearest<T>(head - bias * Real(log2.head)), nearest<T>(log - head - bias * Real(log2.rest))};
}

// log(1/R) but for whole octaves, so that it's nearest to zero: the other kernels' table for R from 512 to 1024.
template <class Log> void centred(const char* name, Log log) {
  column(name, 513, [=](int j) { return log(Real(j <= 212 ? 512 : 1024) / (512 + j)); });
}

// The reciprocal of 1 + j/64 in `bits` bits after the point; the scalar routines find it by the same rule.
Real rare_reciprocal(int j, int bits) { return multiple(Real(64) / (64 + j), -bits); }

template <class T> Row<T> split_at(const Real& value, int unit) {
  Real head = multiple(value, unit);
  return {nearest<T>(head), nearest<T>(value - head)};
}

// A logarithm with a head so short that adding whole octaves is exact.
template <class T> Row<T> short_head(const Real& log, int bits) {
  if (log == 0) return {0, 0};
  return split_at<T>(log, 1 - bits - int(log.get_exp()));
}

// The scalar ln(1 + x) in float has heads of its own, in units of 2^-18, that follow no rule.
constexpr int log1pf_rare_heads[] = {
    0,      4128,   8320,   12592,  16920,  19112,  23552,  28072,  30368,  35004,  37356,  42120,  44540,
    49440,  51924,  54432,  59520,  62104,  64712,  67348,  70008,  75414,  78160,  80934,  83736,  86570,
    89436,  92332,  95262,  98224,  101220, 104250, 107316, 110418, 110418, 113558, 116736, 119952, 123208,
    123208, 126506, 129846, 133228, 133228, 136655, 140127, 143646, 143646, 147212, 150828, 150828, 154495,
    154495, 158213, 161985, 161985, 165812, 165812, 169696, 169696, 173638, 173638, 177640, 177640, 181704};

int main() {
  Real::set_default_prec(256);
  auto ln = [](const Real& x) { return log(x); };
  auto lg = [](const Real& x) { return log10(x); };
  auto lb = [](const Real& x) { return log2(x); };

  Row<double> ln2 = {0x1.62e42fefap-1, 0x1.cf79abc9ep-40};
  rows("ln_biased", 513, [=](int j) { return biased(log(Real(1024) / (512 + j)), -40, ln2, j == 0); });
  centred("ln_centred", ln);
  centred("log10_centred", lg);
  centred("log2_centred", lb);

  Row<float> ln2f = {0x1.62e4p-1f, 0x1.7f7cp-20f};
  rows("log1pf_biased", 129, [=](int j) { return biased(log(Real(256) / (128 + j)), -14, ln2f, j == 0); });

  Row<double> lg2 = {0x1.34413509fp-2, 0x1.e7fbcc47cp-40}, whole = {1, 0};
  rows("log10_biased", 223, [=](int j) { return biased(lg(Real(444) / (222 + j)), -40, lg2, j == 0); });
  rows("log2_biased", 370, [=](int j) { return biased(lb(Real(738) / (369 + j)), -40, whole, j == 0); });
  Row<float> lg2f = {0x1.3442p-2f, -0x1.95ecp-19f}, wholef = {1, 0};
  rows("log10f_biased", 112, [=](int j) { return biased(lg(Real(222) / (111 + j)), -14, lg2f, j == 0); });
  rows("log2f_biased", 93, [=](int j) { return biased(lb(Real(184) / (92 + j)), -14, wholef, j == 0); });

  rows("ln_rare", 65, [](int j) { return short_head<double>(-log(rare_reciprocal(j, 11)), 43); });
  rows("log1pf_rare", 65, [](int j) {
    Real head = ldexp(Real(log1pf_rare_heads[j]), -18);
    return Row<float>{nearest<float>(head), nearest<float>(-log(rare_reciprocal(j, 7)) - head)};
  });
  rows("log10_rare", 65, [=](int j) { return short_head<double>(-lg(rare_reciprocal(j, 7)), 44); });
  rows("log10f_rare", 65, [=](int j) { return short_head<float>(-lg(rare_reciprocal(j, 7)), 20); });
  rows("log2f_rare", 65, [=](int j) { return split_at<float>(-lb(rare_reciprocal(j, 11)), -16); });
  rows("log2_rare", 256, [=](int j) {
    Real log = -lb(multiple(Real(512) / (2 * j + 513), -11));
    return split(log, leading(21, log, MPFR_RNDZ));
  });
}
