// Polynomials for the hyperbolic functions at close points.
#include <array>

#include "tables.h"

// f(a + r) for |r| up to h, from f(a) and the slope there. What the powers above r^3 add to cosh r and sinh r is spread
// over the coefficients. The constant term stands less twice the third one, which has its leading digits.
std::array<Real, 4> cubic(const Real& value, const Real& slope, const Real& h) {
  Real square = nearest<float>(value * (Real(1) / 2 + h * h / 24));
  return {value * (1 - pow(h, 4) / 192) - 2 * square, slope, square, slope * (Real(1) / 6 + h * h / 96)};
}

// The polynomial that meets f at n points, spread so that it's everywhere about as close.
template <std::size_t n, class F>
std::array<Real, n> close_to(F f, const Real& from, const Real& to, const Real& centre) {
  std::array<Real, n> x;
  for (std::size_t i = 0; i < n; ++i) x[i] = (from + to + (to - from) * cos(mpfr::const_pi() * (i + 0.5) / n)) / 2;
  return through(x, f, centre);
}
Real tanh_(const Real& x) { return tanh(x); }

// The tables of tanh have a row for numbers up to 1/8, then `steps` rows for each octave, and one for 1.
Real start(int row, int steps) { return ldexp(1 + Real((row - 1) % steps) / steps, (row - 1) / steps - 3); }

// Its coefficients, lowest first.
std::array<Real, 8> tanh_row(int j) {
  if (j == 0) {
    auto p = close_to<6>([](const Real& x) { return tanh(x) / x; }, 0, start(1, 4), 0);
    return {0, p[5], p[4], p[3], p[2], p[1], p[0]};
  }
  if (j == 26) return {1};
  auto p = close_to<7>(tanh_, start(j, 4), start(j + 1, 4), 0);
  return {p[6], p[5], p[4], p[3], p[2], p[1], p[0]};
}

// tanh x for x up to 1/8, with a slope of exactly 1.
const std::array<Real, 11> near_zero = {-0x1.5ca6d61723e02p-8,
                                        0x1.7cfb9328a230ep-6,
                                        -0x1.a54e2b28f2207p-13,
                                        -0x1.b9f685e64022ep-5,
                                        -0x1.038623673ffb2p-20,
                                        0x1.11111563849d6p-3,
                                        -0x1.52f7cca134846p-31,
                                        -0x1.555555553af3cp-2,
                                        -0x1.97dead79668d3p-46,
                                        1,
                                        0};

// The same for powers of x - centre. The constant term is rounded down, and what that takes away stands before it; the
// centre follows, negated. The last polynomial before 1 is meant for the numbers whose tanh isn't yet 1.
std::array<Real, 14> tanh_centred_row(int j) {
  if (j == 59) return {0, 1};
  auto p = near_zero;
  Real centre = 0;
  if (j > 0) {
    Real from = start(j, 8), to = j == 58 ? 27.5 * mpfr::const_log2() : start(j + 1, 8);
    centre = nearest<double>((from + to) / 2);
    p = close_to<11>(tanh_, from, to, centre);
  }
  std::array<Real, 14> row = {0, leading(53, p[10], MPFR_RNDZ)};
  row[0] = p[10] - row[1];
  for (int k = 1; k <= 10; ++k) row[k + 1] = p[10 - k];
  row[12] = -centre;
  return row;
}

int main() {
  Real::set_default_prec(256);
  Real step = mpfr::const_log2() / 16, h = step / 2;
  columns<float>("coshf_16", 256, [=](int j) { return cubic(cosh(step * j), sinh(step * j), h); });
  columns<float>("sinhf_16", 256, [=](int j) {
    Real a = step * j;
    auto p = cubic(sinh(a), cosh(a), h);
    if (j < 32) p[0] = sinh(a) * (1 - pow(h, 4) / 192) - a, p[1] -= 1;  // of sinh(a + r) - (a + r)
    return p;
  });
  columns("half_powers_128", 128, [](int j) {
    auto [up, up_rest] = split(exp2(Real(j) / 128) / 2);
    auto [down, down_rest] = split(exp2(-Real(j) / 128) / 2);
    return std::array<Real, 4>{up, up_rest, down, down_rest};
  });
  column("exp2_256_half", 256, [](int j) { return exp2(Real(j) / 256) / 2; });
  rows("sinh_128", 128, [](int j) {
    Real up = exp2(Real(j) / 128) / 2, down = exp2(-Real(j) / 128) / 2;
    return Row<double>{nearest<double>(up - down), nearest<double>(down)};
  });
  columns("tanhf_4", 27, tanh_row);
  columns("tanh_8", 60, tanh_centred_row);
}
