// Poisson numbers from a Gaussian number g: coefficients of a polynomial x(g) whose whole part is the result, for means
// from one power of two to the next. Each result k is to begin where the Gaussian distribution function is that of
// Poisson's law at k - 1, so the polynomial is fitted to those points, by least squares.
#include <vector>

#include "poisson_columns.h"
#include "tables.h"

namespace {

struct Point {
  Real t, g, x, weight;  // the mean is (1 + t) 2^exponent
};

Real gaussian(const Real& g) { return erfc(-g / sqrt(Real(2))) / 2; }
Real density(const Real& g) { return exp(-g * g / 2) / sqrt(2 * mpfr::const_pi()); }

// Where the Gaussian distribution function is p. From the middle, Newton's steps never go too far.
Real quantile(const Real& p) {
  Real g = 0, step = 1;
  while (abs(step) > 1e-30) {
    step = (p - gaussian(g)) / density(g);
    g += step;
  }
  return g;
}

// The points for some means, at Chebyshev's nodes in t, but for the tails beyond a chance of 10^-8.
std::vector<Point> boundaries(int exponent) {
  constexpr int means = 8;
  std::vector<Point> points;
  for (int i = 0; i < means; ++i) {
    const Real t = (1 - cos(mpfr::const_pi() * (i + 0.5) / means)) / 2, mean = (1 + t) * exp2(Real(exponent));
    const double sigma = sqrt(mean).toDouble();
    const int step = std::max(1, int(sigma / 3));
    Real f = exp(-mean), cdf = 0;
    for (int x = 1;; ++x) {
      cdf += f;
      f *= mean / x;
      if (x > mean && 1 - cdf < 1e-8) break;
      if (x % step || cdf < 1e-8) continue;
      const Real g = quantile(cdf);
      points.push_back({t, g, x, sqrt(density(g)) / sigma});
    }
  }
  return points;
}

// Solves a x = b for a positive definite a, by Gaussian elimination.
std::vector<Real> solve(std::vector<std::vector<Real>> a, std::vector<Real> b) {
  const int n = int(b.size());
  for (int k = 0; k < n; ++k)
    for (int i = k + 1; i < n; ++i) {
      const Real factor = a[i][k] / a[k][k];
      for (int j = k; j < n; ++j) a[i][j] -= factor * a[k][j];
      b[i] -= factor * b[k];
    }
  for (int i = n; i-- > 0;) {
    for (int j = i + 1; j < n; ++j) b[i] -= a[i][j] * b[j];
    b[i] /= a[i][i];
  }
  return b;
}

// For means (1 + t) 2^exponent: two coefficients a of t, and four cubics of t, lowest power first, that multiply the
// root of the mean and g, g^2, g^3 and g^4. Their sum is x less the mean and 1.
struct Fit {
  std::vector<Real> a, cubics;
};
Fit fit(int exponent) {
  constexpr int unknowns = 2 + 4 * cubic_terms;
  std::vector<std::vector<Real>> squares(unknowns, std::vector<Real>(unknowns, 0));
  std::vector<Real> products(unknowns, 0);
  for (const Point& point : boundaries(exponent)) {
    const Real mean = (1 + point.t) * exp2(Real(exponent));
    std::vector<Real> row = {1, point.t};
    Real factor = sqrt(mean);
    for (int power = 1; power <= 4; ++power) {
      factor *= point.g;
      for (int i = 0; i < 4; ++i) row.push_back(factor * pow(point.t, i));
    }
    for (int i = 0; i < unknowns; ++i) {
      for (int j = 0; j < unknowns; ++j) squares[i][j] += point.weight * row[i] * row[j];
      products[i] += point.weight * row[i] * (point.x - mean - 1);
    }
  }
  const std::vector<Real> all = solve(squares, products);
  return {{all.begin(), all.begin() + 2}, {all.begin() + 2, all.end()}};
}

// Some rows are fixed: streams give the same numbers for ever.
using VaryingRow = std::array<Real, varying_mean::columns>;
VaryingRow cubic_by_cubic(int row) {
  if (row == 0)
    return {-0.7784668838132114,   0.029461530258082718,   -0.06517070906207373,  0.0036449873888969348,
            1.6205362989562542,    -0.46699528871421164,   0.23304269836518293,   -0.07922767895873659,
            0.5930275870746857,    -0.34760651856416375,   0.28535078668918984,   -0.09676892212962193,
            -0.01824465021393026,  0.017711836753638327,   -0.026868714436064506, 0.008095052737288775,
            0.0006098103914128319, -0.0012341802068427158, 0.0022642616243167724, -0.0006192578274675482};
  if (row == 16)
    return {-0.6666712910873289,     2.5595591781270308e-06, -0.00042648271203806306, 0.00013367339295488261,
            0.9999998925987079,      1.1696020451812099e-06, -2.0343232845777844e-06, 8.283710950893387e-07,
            0.002602982430281976,    -0.0012642155551007208, 0.0007377041225481468,   -0.00023747939979468704,
            -3.3877954800581138e-06, 3.236273696915761e-06,  -2.3774000988498714e-06, 8.427346735918449e-07,
            1.4165228888894677e-08,  -2.051381250582095e-08, 1.846774334608631e-08,   -7.1325556949986906e-09};
  if (row == 17) {  // no t counts here
    VaryingRow values;
    values.fill(0);
    values[varying_mean::a_column] = -0.6666820010897254;
    values[varying_mean::b_column] = -0.0007703976275531421;
    const double constants[] = {1.0000018477147035, 0.0005292644082678417, -2.9979684774583143e-07,
                                2.0756382616430046e-10};
    for (int i = 0; i < varying_mean::cubics; ++i) values[varying_mean::c_column + i * cubic_terms] = constants[i];
    return values;
  }
  const Fit f = fit(row + varying_mean::least_exponent);
  VaryingRow values = {f.a[0], f.a[1], 0, 0};
  std::copy(f.cubics.begin(), f.cubics.end(), values.begin() + varying_mean::c_column);
  return values;
}

VaryingRow varying_row(int row) {
  using namespace varying_mean;
  const VaryingRow given = cubic_by_cubic(row);
  VaryingRow values = given;
  for (int cubic = 0; cubic < cubics; ++cubic)
    for (int power = 0; power < cubic_terms; ++power)
      values[c_column + power * cubics + cubic] = given[c_column + cubic * cubic_terms + power];
  return values;
}

using CommonRow = std::array<Real, common_mean::columns>;
CommonRow common_row(int row) {
  if (row == 0)
    return {0.3143729428652824,      1.015123349264915,       -0.006246652997537985,  0.9711065623988068,
            0.5117157189089607,      -0.11711961214564409,    0.028472158793336155,   1.0171848839992388,
            -0.030353770824460752,   0.02797080675500926,     -0.010623213385151037,  0.16893135639046306,
            -0.07601757634143234,    0.04020720095040557,     -0.011961995858650482,  -0.009520153647901866,
            0.0042758382585435725,   -0.0012224386934191562,  -7.947766494845137e-05, 0.0006652999767150992,
            -0.00021907840343628367, -2.1396848865931814e-05, 7.23943669224374e-05};
  if (row == 6)
    return {63.33302522379214,       64.00028580064881,       -0.00016341620657214163, 7.996634761264932,
            3.995914463202816,       -0.941568357083261,      0.2869108637799111,      1.0000061404489988,
            -2.2339221662951182e-05, -1.2971235215015078e-05, 8.280912251359021e-05,   0.02085124157127577,
            -0.010350315108694694,   0.006917997936347151,    -0.003027632136445016,   -0.00021969226545454605,
            0.0002372922276763593,   -0.0002187917330833385,  0.00011229279835933101,  9.193627784234833e-06,
            -1.1242210678989836e-05, 1.0135485231664079e-05,  -5.299027868492783e-06};
  const Fit f = fit(row);
  const Real mean = exp2(Real(row));
  CommonRow values = {mean + f.a[0], mean + f.a[1], 0};
  auto root = minimax<3>([](const Real& t) { return sqrt(1 + t); }, 0, 1, 0);
  for (int i = 0; i < cubic_terms; ++i) values[common_mean::c_column + i] = sqrt(mean) * root[3 - i];
  std::copy(f.cubics.begin(), f.cubics.end(), values.begin() + common_mean::c_column + cubic_terms);
  return values;
}

}  // namespace

int main() {
  Real::set_default_prec(200);
  columns("iPoissvC", varying_mean::rows, varying_row);
  columns("iPoissC", common_mean::rows, common_row);
}
