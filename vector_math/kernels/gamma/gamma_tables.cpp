// Polynomials for the gamma functions, as close to them as their degrees allow.
#include "tables.h"

// ln gamma(z) in powers of z - origin, highest first, then the origin: for the quarters from 1 to 2, and from 2 to 4.
// It's 0 at 1 and 2.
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

int main() {
  Real::set_default_prec(256);

  // gamma(b + j/16 + t) for b = 1, 16, 32 ... 160 in powers of t, highest first, and then what rounding took from the
  // last two. sin(pi (j/64 + t))/pi likewise.
  auto precise = [](const auto& p) {
    std::array<Real, 16> row{};
    auto end = std::copy(p.begin(), p.end(), row.begin() + 11 - p.size());
    for (int i : {-2, -1}) end[i + 2] = end[i] - end[i].toDouble();
    return row;
  };
  columns("gamma_curves", 11 * 17, [=](int i) {
    Real centre = std::max(16 * (i / 17), 1) + Real(i % 17) / 16, half = Real(1) / 32;
    return precise(minimax<10>([](const Real& x) { return gamma(x); }, centre - half, centre + half, centre));
  });
  columns("sine_curves", 33, [=](int j) {
    const Real pi = mpfr::const_pi(), centre = pi * j / 64;
    std::array<Real, 10> p;
    Real slopes[] = {sin(centre), cos(centre)}, factor = 1 / pi;
    for (int k = 0; k < 10; ++k, factor *= pi / k) p[9 - k] = (k & 2 ? -factor : factor) * slopes[k % 2];
    return precise(p);
  });

  // gamma(b + f) for b = 2, 8, 16 ... 40 and f from 0 to 1.
  columns("gammaf_octets", 6, [](int j) {
    Real b = j ? 8 * j : 2;
    std::array<Real, 16> row{};
    auto p = minimax<12>([](const Real& x) { return gamma(x); }, b, b + 1, b);
    std::copy(p.begin(), p.end(), row.begin());
    return row;
  });

  // The same for ln gamma; from 4 on a row is an octave.
  columns("log_gammaf_curves", 16, [](int j) {
    std::array<Real, 16> row{};
    if (j < 5) {
      std::copy_n(log_gamma_below_4[j], 13, row.begin());
    } else {
      row[12] = ldexp(Real(1), j - 3);
      auto p = minimax<10>([](const Real& x) { return lngamma(x); }, row[12], 2 * row[12], row[12]);
      std::copy(p.begin(), p.end(), row.begin() + 1);
    }
    return row;
  });

  // ln gamma(x)/((x - 1)(x - 2)) from 1/2 to 16, for the 16 parts of each octave, in powers of x - centre. The last two
  // numbers are one.
  columns("log_gamma_curves", 80, [](int j) {
    Real part = ldexp(Real(1) / 32, j / 16), from = 16 * part + j % 16 * part, centre = from + part / 2;
    auto curve = [](Real x) {
      x += 0x1p-100;  // for 1 and 2
      return lngamma(x) / ((x - 1) * (x - 2));
    };
    std::array<Real, 12> row{};
    auto p = minimax<9>(curve, from, from + part, centre);
    std::copy(p.begin(), p.end(), row.begin());
    row[10] = p[9] - p[9].toDouble();
    return row;
  });

  // ln |gamma(x)| around its two zeros from -3 to -2, from -4 to -3 and so on: the zero in two parts, and the rest in
  // powers of the distance, highest first.
  columns<long double>("log_gamma_zeros", 28, [](int j) {
    auto log_gamma = [](const Real& x) {
      int sign;
      return lgamma(x, &sign);
    };
    int n = j / 2 + 2;
    Real pole = j % 2 ? -n - 1 : -n, low = 0, high = j == 0 ? 0.46 : j == 1 ? 0.3 : 0.2;
    for (int step = 0; step < 250; ++step) {  // the closer to the pole, the larger
      Real middle = (low + high) / 2;
      (log_gamma(j % 2 ? pole + middle : pole - middle) > 0 ? low : high) = middle;
    }
    Real zero = j % 2 ? pole + low : pole - low, reach = low / 50;
    std::array<Real, 13> row{zero.toDouble(), zero - zero.toDouble()};
    auto p = minimax<10>([&](const Real& t) { return log_gamma(zero + t) / t; }, -reach, reach, 0);
    std::copy(p.begin(), p.end(), row.begin() + 2);
    return row;
  });
}
