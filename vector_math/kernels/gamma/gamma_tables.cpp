// Minimax polynomials for the gamma functions. The layout is described in layout.h.
#include "tables.h"
#include "vector_math/kernels/gamma/layout.h"

using Columns = std::array<Real, 16>;

Real gamma_of(const Real& x) { return gamma(x); }
// This is ln |gamma(x)|: the sign is dropped, and zero_row relies on that for negative x.
Real log_gamma(const Real& x) {
  int sign;
  return lgamma(x, &sign);
}
Real rounding_error(const Real& x) { return x - x.toDouble(); }

// A row with a polynomial whose constant term stands in column `last`.
template <std::size_t columns = 16, std::size_t n> auto row_of(const std::array<Real, n>& p, int last = n - 1) {
  // Columns that p doesn't fill stay 0: those in front act as coefficients of higher powers, those
  // behind are free for extras. `last` must be at least n - 1, or the copy would begin before the
  // row.
  std::array<Real, columns> row{};
  std::ranges::copy_backward(p, row.begin() + last + 1);
  return row;
}

template <std::size_t n> Columns precise_row(const std::array<Real, n>& p) {
  Columns row = row_of(p, PreciseRow::value);
  // The rests have to be taken while the coefficients are still Reals of full precision.
  row[PreciseRow::slope_rest] = rounding_error(row[PreciseRow::slope]);
  row[PreciseRow::value_rest] = rounding_error(row[PreciseRow::value]);
  return row;
}

Columns gamma_row(int i) {
  using Layout = GammaLayout;
  // The division binds before the shift. Row 40 has 40 / 17 = 2, so base 32, and j = 6, so centre
  // 32.375. Number 0 gives base 1, as gamma has a pole at 0.
  const int base = std::max(i / Layout::rows_per_base << Layout::base_bits, 1), j = i % Layout::rows_per_base;
  // Each row reaches 1/32 to both sides, which is where nearest_point() turns to the next one.
  // From 31/32 on it rounds up to j = 16, hence the seventeenth row.
  const Real centre = base + Real(j) / Layout::steps, half = Real(0.5) / Layout::steps;
  return precise_row(minimax<PreciseRow::degree>(gamma_of, centre - half, centre + half, centre));
}

// By Taylor's series.
Columns sine_row(int j) {
  // With |t| up to 1/128, the first term left out is below 10^-23, far less than 60 bits can show.
  constexpr int degree = 9;
  const Real pi = mpfr::const_pi(), angle = pi * j / sine_steps;
  const Real derivatives[] = {sin(angle), cos(angle), -sin(angle), -cos(angle)};
  std::array<Real, degree + 1> p;
  Real factor = 1 / pi;  // pi^(k - 1)/k!
  for (int k = 0; k <= degree; ++k) {
    // The derivatives of the sine repeat after four. For j = 0 the last two coefficients come out
    // as slope 1 and value 0.
    p[degree - k] = factor * derivatives[k % 4];
    factor *= pi / (k + 1);
  }
  return precise_row(p);
}

Columns float_gamma_row(int j) {
  // The bases are 2, 8, 16, 24, 32 and 40. The first isn't 0 because the kernel has other
  // polynomials below 2.
  const Real base = std::max(j << FloatGammaLayout::base_bits, 2);
  return row_of(minimax<FloatGammaLayout::degree>(gamma_of, base, base + 1, base));
}

std::array<Real, 12> log_gamma_row(int j) {
  using Layout = LogGammaLayout;
  // Dividing out the zeros at 1 and 2 leaves a positive function, with limits 0.5772 and 0.4228
  // there. The shift avoids 0/0 and is far too small to show in a double.
  auto quotient = [](Real x) {
    x += 0x1p-100;  // for its limits at 1 and 2
    return log_gamma(x) / ((x - 1) * (x - 2));
  };
  constexpr Intervals intervals = Layout::intervals;
  auto row =
      row_of<12>(minimax<Layout::degree>(quotient, intervals.start(j), intervals.start(j + 1), intervals.middle(j)));
  row[Layout::value_rest] = rounding_error(row[Layout::value]);
  return row;
}

// The first rows of log_gammaf_data are fixed as numbers: callers rely on the last bits that they give.
constexpr double log_gamma_below_4[5][13] = {
    {0, 0, 0, 0x1.c8cdfbc14d34p-5, -0x1.ed118f023d9ep-4, 0x1.51e96ccf3afbp-3, -0x1.a7b14c116ebbp-3,
     0x1.150b0ecb1cd48p-2, -0x1.9a4d17288e928p-2, 0x1.a51a65c86a7a4p-1, -0x1.2788cfc6ce31cp-1, 0, 0x1p+0},
    {0, 0, 0, 0x1.38e0d35a6171ap-7, -0x1.31bbbd61313b7p-7, 0x1.285dddc20d6c3p-6, -0x1.0c90c9c223044p-5,
     0x1.08b40196425dp-4, -0x1.2e427a53eb83p-3, 0x1.ef72bc8f5287cp-2, 0x1.90b3daebc1dfcp-39, -0x1.f19b9bcc38a42p-4,
     0x1.762d86356be3fp+0},
    {0, 0, 0, 0x1.5d5a7eb31047fp-9, -0x1.f73755cade3f6p-8, 0x1.f27ca772ccd64p-7, -0x1.d9d5cde992dfbp-6,
     0x1.e0f2b49b94105p-5, -0x1.1ae54a371624ap-3, 0x1.de9e64ab7d566p-2, 0x1.2aed059fa5612p-5, -0x1.eeb95b094cdbfp-4,
     0x1.8p+0},
    {0, 0, 0, 0x1.a9222032eb39ap-11, -0x1.1539c25ff9048p-10, 0x1.7ed51a4b8f49p-9, -0x1.e3c6fcda2ef48p-8,
     0x1.51333031226dap-6, -0x1.13dfff88ed906p-4, 0x1.4a34cc4c0b3bp-2, 0x1.b0ee60720a19ap-2, 0x1p-54, 0x1p+1},
    {-0x1.2cc7a38b9355fp-20, 0x1.e7d82d2fff7c2p-17, -0x1.73a39b41162a7p-14, 0x1.6e2b1c6c77eb4p-12,
     -0x1.14fa7f90ed0ccp-10, 0x1.7095eb81e8e74p-9, -0x1.e21e61b5add5ap-8, 0x1.51178dc5c2695p-6, -0x1.13df41fbe5c51p-4,
     0x1.4a34ca33720dfp-2, 0x1.b0ee6075d496cp-2, 0, 0x1p+1},
};

Columns float_log_gamma_row(int j) {
  using Layout = FloatLogGammaLayout;
  if (j < std::ssize(log_gamma_below_4)) {
    Columns row{};
    std::ranges::copy(log_gamma_below_4[j], row.begin());
    return row;
  }
  const Real origin = Layout::octaves.start(j - Layout::first_octave_row);
  // The degree is one less than the layout has room for: column 0 stays 0, and the constant term
  // still stands where the kernel's polynomial ends.
  Columns row = row_of(minimax<Layout::degree - 1>(log_gamma, origin, 2 * origin, origin), Layout::degree);
  row[Layout::origin] = origin;
  return row;
}

// Each zero lies next to a pole: that of an even row below it, that of an odd row above it.
std::array<Real, ZeroLayout::columns> zero_row(int j) {
  // Rows 0 to 3 start from the poles -2, -3, -3 and -4 and find the zeros near -2.457, -2.748,
  // -3.144 and -3.955.
  const int pole = -(ZeroLayout::first_pole + (j + 1) / 2), direction = j % 2 ? 1 : -1;
  // Its distance from there by bisection: the function is positive at `near` and negative at `far`.
  Real near = 0, far = j == 0 ? 0.46 : j == 1 ? 0.3 : 0.2;
  // Each step halves the bracket, so it ends up narrower than 2^-251. The pole itself is not
  // evaluated, as middle stays above 0.
  for (int step = 0; step < 250; ++step) {
    Real middle = (near + far) / 2;
    (log_gamma(pole + direction * middle) > 0 ? near : far) = middle;
  }
  // The reach shrinks with the distance from the pole, which keeps the interval clear of it even
  // where the two almost meet.
  const Real zero = pole + direction * near, reach = near / 50;
  auto quotient = [&](const Real& t) { return log_gamma(zero + t) / t; };
  auto row =
      row_of<ZeroLayout::columns>(minimax<ZeroLayout::degree>(quotient, -reach, reach, 0), ZeroLayout::columns - 1);
  // This is rounded to double although the table is long double, so that subtracting it from a
  // double close to the zero is exact.
  row[ZeroLayout::head] = zero.toDouble();
  row[ZeroLayout::rest] = rounding_error(zero);
  return row;
}

int main() {
  // This has to come before the first Real is made, as each takes the default precision when
  // constructed.
  Real::set_default_prec(256);
  columns("gamma_data", GammaLayout::bases * GammaLayout::rows_per_base, gamma_row);
  // There are 33 rows, as min(f, 1 - f) is at most 1/2, which is j = 32.
  columns("sine_data", sine_steps / 2 + 1, sine_row);
  columns("gammaf_data", FloatGammaLayout::bases, float_gamma_row);
  columns("log_gamma_data", LogGammaLayout::intervals.of(LogGammaLayout::stirling_from), log_gamma_row);
  using Float = FloatLogGammaLayout;
  columns("log_gammaf_data", Float::first_octave_row + Float::octaves.of(Float::stirling_from), float_log_gamma_row);
  columns<long double>("log_gamma_zeros", 2 * (ZeroLayout::last_pole - ZeroLayout::first_pole), zero_row);
}
