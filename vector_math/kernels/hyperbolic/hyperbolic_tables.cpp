// Polynomials for the hyperbolic functions at close points.
#include <array>
#include <map>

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
  return interpolant(x, f, centre);
}
Real tanh_(const Real& x) { return tanh(x); }

// The tables of tanh have a row for numbers up to 1/8, then `steps` rows for each octave, and one for 1.
Real start(int row, int steps) { return ldexp(1 + Real((row - 1) % steps) / steps, (row - 1) / steps - 3); }

// Its coefficients, lowest first.
std::array<Real, 8> tanh_row(int j) {
  if (j == 26) return {1};
  auto p = close_to<7>(tanh_, start(j, 4), start(j + 1, 4), 0);
  return {p[6], p[5], p[4], p[3], p[2], p[1], p[0]};
}

// The same for powers of x - centre. The constant term is rounded down, and what that takes away stands before it; the
// centre follows, negated.
std::array<Real, 14> tanh_centred_row(int j) {
  if (j == 59) return {0, 1};
  Real from = start(j, 8), to = start(j + 1, 8), centre = (from + to) / 2;
  auto p = close_to<11>(tanh_, from, to, centre);
  std::array<Real, 14> row = {0, leading(53, p[10], MPFR_RNDZ)};
  row[0] = p[10] - row[1];
  for (int k = 1; k <= 10; ++k) row[k + 1] = p[10 - k];
  row[12] = -centre;
  return row;
}

// Some rows are fixed as numbers, not by a rule: callers rely on the last bits that they give.
template <std::size_t n> using FixedRows = std::map<int, std::array<Real, n>>;
template <std::size_t n, class Rule> auto fixed_or(const FixedRows<n>& fixed, Rule rule) {
  return [&fixed, rule](int j) { return fixed.contains(j) ? fixed.at(j) : rule(j); };
}

const FixedRows<4> fixed_cosh = {
    {0, {0x1.99ffd8p-15, 0x1.c6b542p-24, 0x1.fff998p-2, 0x1.d93306p-10}},
    {1, {-0x1.480946p-15, 0x1.63009cp-5, 0x1.004012p-1, 0x1.d93c46p-8}},
    {16, {-0x1.9a0314p-15, 0x1.8p-1, 0x1.400334p-1, 0x1.0001p-3}},
    {240, {-0x1.480076p-1, 0x1p+14, 0x1.00029p+13, 0x1.55556ap+11}},
    {255, {-0x1.39f742p+0, 0x1.ea4afap+14, 0x1.ea4fe2p+13, 0x1.46e432p+12}},
};
const FixedRows<4> fixed_sinh = {
    {0, {0, 0x1.00a85cp-45, -0x1.82407cp-36, 0x1.55565cp-3}},
    {1, {0x1.c6bb6cp-17, 0x1.ec10c4p-11, 0x1.630354p-6, 0x1.559ab4p-3}},
    {16, {0x1.d1bdp-5, 0x1p-2, 0x1.8004ap-2, 0x1.aaacdep-3}},
    {31, {0x1.c44cecp-2, 0x1.0bb5acp+0, 0x1.c8e156p-1, 0x1.5cf992p-2}},
    {32, {-0x1.33825p-14, 0x1.1p+1, 0x1.e004cep-1, 0x1.6aac16p-2}},
    {240, {-0x1.480476p-1, 0x1p+14, 0x1.00029p+13, 0x1.5557eap+11}},
    {255, {-0x1.39f84ep+0, 0x1.ea4afap+14, 0x1.ea4fe2p+13, 0x1.46e4dap+12}},
};
const FixedRows<8> fixed_tanh = {
    {0,
     {0, 0x1.000000006a31dp+0, -0x1.defde92c4f79bp-25, -0x1.5553f7294f0ddp-2, -0x1.76cbdcccdb701p-13,
      0x1.16be24561fb19p-3, -0x1.45bc4a4eaa3afp-6}},
    {25,
     {0x1.fec312764aa67p-1, 0x1.8b44a9f798b0ep-10, -0x1.9c22d2e0b62a3p-12, 0x1.cba89167d11cap-15,
      -0x1.2113609b1cfe0p-18, 0x1.84a862529b1b2p-23, -0x1.b4417d9a939c3p-29}},
};
// Row 0 has a slope of exactly 1. Row 58 is meant for x up to 27.5 ln 2, from where tanh x rounds to 1.
const FixedRows<14> fixed_centred_tanh = {
    {0,
     {0, 0, 1, -0x1.97dead79668d3p-46, -0x1.555555553af3cp-2, -0x1.52f7cca134846p-31, 0x1.11111563849d6p-3,
      -0x1.038623673ffb2p-20, -0x1.b9f685e64022ep-5, -0x1.a54e2b28f2207p-13, 0x1.7cfb9328a230ep-6,
      -0x1.5ca6d61723e02p-8, 0}},
    {25,
     {0x1.31a11d7e8606ep-54, 0x1.92bfb370d9b71p-1, 0x1.866160e454111p-2, -0x1.33149f3801dbap-2, 0x1.bdb6d4c949899p-4,
      0x1.d6ab2a74b9343p-7, -0x1.404d1047c5d72p-5, 0x1.3c47d9accd919p-6, -0x1.1b755642cff1bp-11, -0x1.4b5301aa1e788p-8,
      0x1.9a84c5b2a3e68p-9, -0x1.cf47830328c11p-12, -0x1.1p+0}},
    {58,
     {0x1.1bf1d80474f0fp-54, 0x1.ffffffffffffep-1, 0x1.72071400e6275p-52, -0x1.72071400a9f37p-52, 0x1.ed5ec39a77629p-53,
      -0x1.ed5ec3b530600p-54, 0x1.8ab2bfed159dep-55, -0x1.0721d1220b3fcp-56, 0x1.2c96049721fb8p-58,
      -0x1.2c971215735dcp-60, 0x1.12ef658ab41a9p-62, -0x1.b7b598c6ad3dep-65, -0x1.287e0c98f84e5p+4}},
};

int main() {
  Real::set_default_prec(256);
  Real step = mpfr::const_log2() / 16, h = step / 2;
  columns<float>("coshf_16", 256,
                 fixed_or(fixed_cosh, [=](int j) { return cubic(cosh(step * j), sinh(step * j), h); }));
  columns<float>("sinhf_16", 256, fixed_or(fixed_sinh, [=](int j) {
                   Real a = step * j;
                   auto p = cubic(sinh(a), cosh(a), h);
                   if (j < 32) p[0] = sinh(a) * (1 - pow(h, 4) / 192) - a, p[1] -= 1;  // of sinh(a + r) - (a + r)
                   return p;
                 }));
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
  columns("tanhf_4", 27, fixed_or(fixed_tanh, tanh_row));
  columns("tanh_8", 60, fixed_or(fixed_centred_tanh, tanh_centred_row));
}
