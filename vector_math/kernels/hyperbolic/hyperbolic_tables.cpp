// The tables of cosh, sinh and tanh. Their layout is described in layout.h.
#include <array>
#include <map>

#include "tables.h"
#include "vector_math/kernels/hyperbolic/layout.h"

// Some rows are fixed as numbers, not by a rule: callers rely on the last bits that they give.
template <std::size_t n> using FixedRows = std::map<int, std::array<Real, n>>;
template <std::size_t n, class Rule> auto fixed_or(const FixedRows<n>& fixed, Rule rule) {
  return [&fixed, rule](int j) { return fixed.contains(j) ? fixed.at(j) : rule(j); };
}

// cosh and sinh in single precision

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

Real cubic_point(int j) { return mpfr::const_log2() / (1 << cubic_bits) * j; }

// f(a + r) = f(a) cosh r + f'(a) sinh r for |r| up to half a step, as 2 c2 + (c0 + c1 r + c2 r^2 + c3 r^3). The terms
// in r^4 and r^5 are spread over the lower ones, as in Chebyshev's economization. 2 c2 has the leading digits of f(a).
std::array<Real, 4> cubic(const Real& value, const Real& slope) {
  Real h = cubic_point(1) / 2;
  Real c2 = nearest<float>(value * (Real(1) / 2 + h * h / 24));
  return {value * (1 - pow(h, 4) / 192) - 2 * c2, slope, c2, slope * (Real(1) / 6 + h * h / 96)};
}

std::array<Real, 4> cosh_row(int j) { return cubic(cosh(cubic_point(j)), sinh(cubic_point(j))); }

std::array<Real, 4> sinh_row(int j) {
  Real a = cubic_point(j);
  auto c = cubic(sinh(a), cosh(a));
  if (j < sinh_rows_less_x) {  // a + r takes the place of 2 c2
    c[0] += 2 * c[2] - a;
    c[1] -= 1;
  }
  return c;
}

// cosh and sinh in double precision

Real half_power(int steps, int bits) { return exp2(Real(steps) / (1 << bits)) / 2; }

// tanh

const FixedRows<8> fixed_stanh = {
    {0,
     {-0x1.45bc4a4eaa3afp-6, 0x1.16be24561fb19p-3, -0x1.76cbdcccdb701p-13, -0x1.5553f7294f0ddp-2,
      -0x1.defde92c4f79bp-25, 0x1.000000006a31dp+0, 0}},
    {25,
     {-0x1.b4417d9a939c3p-29, 0x1.84a862529b1b2p-23, -0x1.2113609b1cfe0p-18, 0x1.cba89167d11cap-15,
      -0x1.9c22d2e0b62a3p-12, 0x1.8b44a9f798b0ep-10, 0x1.fec312764aa67p-1}},
};
// Row 0 has a slope of exactly 1. Row 58 is meant for x up to 27.5 ln 2, from where tanh x rounds to 1.
const FixedRows<16> fixed_dtanh = {
    {0,
     {-0x1.5ca6d61723e02p-8, 0x1.7cfb9328a230ep-6, -0x1.a54e2b28f2207p-13, -0x1.b9f685e64022ep-5,
      -0x1.038623673ffb2p-20, 0x1.11111563849d6p-3, -0x1.52f7cca134846p-31, -0x1.555555553af3cp-2,
      -0x1.97dead79668d3p-46, 1, 0, 0, 0}},
    {25,
     {-0x1.cf47830328c11p-12, 0x1.9a84c5b2a3e68p-9, -0x1.4b5301aa1e788p-8, -0x1.1b755642cff1bp-11, 0x1.3c47d9accd919p-6,
      -0x1.404d1047c5d72p-5, 0x1.d6ab2a74b9343p-7, 0x1.bdb6d4c949899p-4, -0x1.33149f3801dbap-2, 0x1.866160e454111p-2,
      0x1.92bfb370d9b71p-1, 0x1.31a11d7e8606ep-54, 0x1.1p+0}},
    {58,
     {-0x1.b7b598c6ad3dep-65, 0x1.12ef658ab41a9p-62, -0x1.2c971215735dcp-60, 0x1.2c96049721fb8p-58,
      -0x1.0721d1220b3fcp-56, 0x1.8ab2bfed159dep-55, -0x1.ed5ec3b530600p-54, 0x1.ed5ec39a77629p-53,
      -0x1.72071400a9f37p-52, 0x1.72071400e6275p-52, 0x1.ffffffffffffep-1, 0x1.1bf1d80474f0fp-54,
      0x1.287e0c98f84e5p+4}},
};

// The polynomial in x - centre that meets tanh x at the Chebyshev nodes of interval j.
template <TanhLayout layout, std::size_t columns> std::array<Real, columns> tanh_row(int j, const Real& centre) {
  std::array<Real, columns> row{};
  if (j == layout.last_row()) {
    row[layout.degree] = 1;
    return row;
  }
  constexpr int n = layout.degree + 1;
  const Real from = layout.intervals.start(j), to = layout.intervals.start(j + 1);
  std::array<Real, n> nodes;
  for (int i = 0; i < n; ++i) nodes[i] = (from + to + (to - from) * cos(mpfr::const_pi() * (i + 0.5) / n)) / 2;
  auto tanh_of = [](const Real& x) { return tanh(x); };
  std::ranges::copy(interpolant(nodes, tanh_of, centre), row.begin());
  return row;
}

std::array<Real, 8> stanh_row(int j) { return tanh_row<stanh_layout, 8>(j, 0); }

std::array<Real, 16> dtanh_row(int j) {
  const Real centre = j == dtanh_layout.last_row() ? 0 : dtanh_layout.intervals.middle(j);
  auto row = tanh_row<dtanh_layout, 16>(j, centre);
  const Real constant = row[dtanh_layout.degree];
  row[dtanh_layout.degree] = leading(53, constant, MPFR_RNDZ);
  row[dtanh_rest_column] = constant - row[dtanh_layout.degree];
  row[dtanh_centre_column] = centre;
  return row;
}

int main() {
  Real::set_default_prec(256);
  columns<float>("vscosh_data", cubic_rows, fixed_or(fixed_cosh, cosh_row));
  columns<float>("vssinh_data", cubic_rows, fixed_or(fixed_sinh, sinh_row));

  // For b = j ln 2/2^bits: e^b/2 and e^-b/2, each in two parts; e^b/2 alone; sinh b and e^-b/2.
  columns("vdcosh_data_ha", 1 << cosh_ha_bits, [](int j) {
    auto [up, up_rest] = split(half_power(j, cosh_ha_bits));
    auto [down, down_rest] = split(half_power(-j, cosh_ha_bits));
    return std::array<Real, 4>{up, up_rest, down, down_rest};
  });
  column("vdcosh_data_la", 1 << cosh_la_bits, [](int j) { return half_power(j, cosh_la_bits); });
  rows("vdsinh_data", 1 << sinh_la_bits, [](int j) {
    Real up = half_power(j, sinh_la_bits), down = half_power(-j, sinh_la_bits);
    return Row<double>{nearest<double>(up - down), nearest<double>(down)};
  });

  columns("vstanh_data", stanh_layout.last_row() + 1, fixed_or(fixed_stanh, stanh_row));
  columns("vdtanh_data", dtanh_layout.last_row() + 1, fixed_or(fixed_dtanh, dtanh_row));
}
