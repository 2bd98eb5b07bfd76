// The construction of Akima, Bessel, Hyman and Hermite cubic splines.
#include <cfenv>

#include "spline_problem.h"

namespace {

const Entry akima = ZQ_ENTRY(ZQAkimaCubicSpline1D), bessel = ZQ_ENTRY(ZQBesselCubicSpline1D),
            hyman = ZQ_ENTRY(ZQHymanCubicSpline1D), hermite = ZQ_ENTRY(ZQHermiteCubicSpline1D);
const Entry kinds[] = {akima, bessel, hyman, hermite};

template <class T> class LocalCubic : public testing::Test {
 public:
  ~LocalCubic() override {
    core_set_threads(0);
    core_shuffle_items(0);
  }

  static Fit<T> fit_all(const Problem<T>& p, const Entry& kind) { return fit(p, kind, 4 * (p.nx - 1)); }
};
using Precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(LocalCubic, Precisions);

// Sizes on either side of the windows, of what threads get, and of where threads begin.
TYPED_TEST(LocalCubic, MeetsItsConditionsInEveryForm) {
  core_shuffle_items(1);
  for (const Entry& kind : kinds) {
    for (i64 nx : {5, 6, 35, 103, 2060}) {
      for (i64 bc_type : cubic_conditions) {
        for (bool uniform : {false, true}) {
          SCOPED_TRACE(testing::Message()
                       << kind.name << ", nx " << nx << ", bc " << bc_type << ", uniform " << uniform);
          auto p = rough_problem<TypeParam>(nx, 5, bc_type, uniform);
          core_set_threads(1);
          const auto first = this->fit_all(p, kind);
          ASSERT_EQ(first.status, ZQ_OK);
          for (int j = 0; j < 5; ++j) {
            check_cubics(p, p.y[j], first.c[j].data(), 1);
            if (kind.name == hermite.name && bc_type == ZQ_BC_PERIODIC) {
              ASSERT_EQ(first.c[j][1], p.bc[0]);
            }
          }
          for (i64 y_hint : {ZQ_LAYOUT_COLUMNS, ZQ_LAYOUT_SEPARATE}) {
            p.y_hint = y_hint;
            core_set_threads(4);
            ASSERT_EQ(this->fit_all(p, kind), first) << "layout " << y_hint;
          }
        }
      }
    }
  }
}

// A derivative depends on its neighbourhood alone, so a part of the data gives the same inside.
TYPED_TEST(LocalCubic, IsLocal) {
  constexpr i64 nx = 300;  // too few for threads, and too many for one window
  for (const Entry& kind : {akima, bessel, hyman}) {
    const auto whole = rough_problem<TypeParam>(4400, 1, ZQ_BC_FREE_END, false);
    const auto all = this->fit_all(whole, kind);
    for (i64 begin : {0, 1000, 2040, 4095}) {
      auto part = whole;
      part.nx = nx;
      part.x.assign(&whole.x[begin], &whole.x[begin] + nx);
      part.y[0].assign(&whole.y[0][begin], &whole.y[0][begin] + nx);
      const auto some = this->fit_all(part, kind);
      for (i64 i = 4 * 3; i < 4 * (nx - 4); ++i)
        ASSERT_EQ(some.c[0][i], all.c[0][4 * begin + i]) << kind.name << " " << i;
    }
  }
}

TYPED_TEST(LocalCubic, ReproducesPolynomials) {
  using T = TypeParam;
  for (bool uniform : {false, true}) {
    for (const Entry& kind : kinds) {
      for (i64 bc_type : cubic_conditions) {
        const int degree = &kind == &kinds[3] ? 3 : &kind == &kinds[1] ? 2 : 1;
        if (bc_type == ZQ_BC_PERIODIC) continue;
        const T polynomial[] = {T(0.5), T(1.5), T(degree > 1), T(degree > 2)};
        auto at = [&](double x, int k) { return T(value(polynomial, 4, x, k)); };
        auto p = rough_problem<TypeParam>(9, 1, bc_type, uniform);
        for (i64 i = 0; i < 9; ++i) p.y[0][i] = at(p.at(i), 0);
        for (i64 i = 1; i < 8; ++i) p.ic[i - 1] = at(p.at(i), 1);
        p.bc = {at(p.at(0), bc_type & ZQ_BC_1ST_LEFT ? 1 : 2), at(p.at(8), bc_type & ZQ_BC_1ST_RIGHT ? 1 : 2)};
        if (bc_type == ZQ_BC_FREE_END && degree > 1) continue;
        const auto got = this->fit_all(p, kind);
        for (i64 i = 0; i < 8; ++i) {
          double factorial = 1;
          for (int k = 0; k < 4; factorial *= ++k) {
            EXPECT_NEAR(got.c[0][4 * i + k], at(p.at(i), k) / factorial, 2e4 * std::numeric_limits<T>::epsilon())
                << kind.name << ", bc " << bc_type << ", interval " << i << ", coefficient " << k;
          }
        }
      }
    }
  }
}

// The derivatives at the breakpoints, from GSL.
TYPED_TEST(LocalCubic, AkimaAgreesWithGsl) {
  using T = TypeParam;
  const Problem<T> p{
      {0, 0.5, 1.25, 2, 3.5, 4, 4.75, 6, 7, 7.5, 8.5}, 11, {{1, 3, 2.5, 2.5, -1, 0, 4, 4.5, 4.5, 2, 1}}, 0};
  const double open[] = {6.333333333333333,    -0.083333333333332815, -0.22222222222222215, -0.31111111111111106,
                         -0.54901960784313686, 3.5587529976019185,    0.92857142857142838,  0.20134228187919467,
                         -0.45454545454545459, -2.7777777777777777};
  const auto got = this->fit_all(p, akima);
  for (int i = 0; i < 10; ++i) EXPECT_NEAR(got.c[0][4 * i + 1], open[i], 50 * std::numeric_limits<T>::epsilon()) << i;
  EXPECT_NEAR(value(&got.c[0][36], 4, 1, 1), 1, 50 * std::numeric_limits<T>::epsilon());
}

// A periodic function may be cut anywhere.
TYPED_TEST(LocalCubic, PeriodicHasNoSeam) {
  using T = TypeParam;
  const T widths[] = {0.5, 1, 0.75, 2, 1.25, 0.5, 1.5, 1}, values[] = {1, 3, 2, 2.5, -1, 0, 4, 2};
  auto cut = [&](int at) {
    Problem<T> p{{0}, 9, {{values[at]}}, ZQ_BC_PERIODIC, {0, 0}};
    for (int i = 0; i < 8; ++i) {
      p.x.push_back(p.x.back() + widths[(at + i) % 8]);
      p.y[0].push_back(values[(at + i + 1) % 8]);
    }
    return p;
  };
  for (const Entry& kind : {akima, bessel}) {
    const auto whole = this->fit_all(cut(0), kind);
    for (int at : {3, 4, 5}) {  // so that the first cut comes to lie well inside
      EXPECT_NEAR(this->fit_all(cut(at), kind).c[0][4 * (8 - at) + 1], whole.c[0][1],
                  20 * std::numeric_limits<T>::epsilon())
          << kind.name << " " << at;
    }
  }
}

// Slopes that change by next to nothing are averaged instead of weighted. Change by just the threshold, or by a NaN,
// counts as nothing only inside what threads build.
TEST(Akima, AveragesBelowItsThreshold) {
  struct {
    std::vector<double> y;  // around the breakpoint where the slope turns from 1 to 0
    double serial, threaded;
  } cases[] = {{{-2, -1, 0, 0, 0.9e-10}, 0.5, 0.5},
               {{-2, -1, 0, 0, 1e-10}, 1, 0.5},
               {{-2, -1, 0, 0, 2e-10}, 1, 1},
               {{-2, -1, 0, 0, NAN}, NAN, 0.5}};
  for (const auto& [turn, serial, threaded] : cases) {
    for (i64 nx : {100, 600}) {
      Problem<double> p{std::vector<double>(nx), nx, {std::vector<double>(nx)}, 0};
      std::iota(p.x.begin(), p.x.end(), 0);
      std::copy(turn.begin(), turn.end(), &p.y[0][48]);
      const double d = fit(p, akima, 4 * (nx - 1)).c[0][4 * 50 + 1], wanted = nx == 100 ? serial : threaded;
      EXPECT_TRUE(d == wanted || (std::isnan(d) && std::isnan(wanted))) << d << " for " << wanted << ", nx " << nx;
    }
  }
}

// An encoder near 100,000 rises by 8,192 ticks a second, then falls as fast. On either side the slopes change by
// rounding errors alone, which depend on the start.
TYPED_TEST(LocalCubic, AkimaAveragesTheSlopesBetweenStraightStretches) {
  using T = TypeParam;
  for (i64 nx : {40, 600}) {
    for (double start : {0.0, 0.01, 0.02}) {
      Problem<T> p{std::vector<T>(nx), nx, {std::vector<T>(nx)}, ZQ_BC_FREE_END};
      for (i64 i = 0; i < nx; ++i) {
        p.x[i] = T(start + 0.1 * double(i));
        p.y[0][i] = T(100'000 - 819.2 * double(std::abs(i - nx / 2)));
      }
      const T turn = this->fit_all(p, akima).c[0][4 * (nx / 2) + 1];
      EXPECT_NEAR(turn, 0, 1e7 * std::numeric_limits<T>::epsilon()) << nx << ' ' << start;
    }
  }
}

// A step between flat stretches, rough values, and a straight fall that goes on with slopes less than a hundredth
// apart. In other units, the derivatives are the same in those units.
TYPED_TEST(LocalCubic, DoesNotDependOnUnits) {
  using T = TypeParam;
  for (const Entry& kind : {akima, bessel, hyman}) {
    for (i64 nx : {40, 600}) {
      auto p = rough_problem<T>(nx, 3, ZQ_BC_FREE_END, false);
      for (i64 i = 0; i < nx; ++i) {
        p.y[0][i] = T(i < nx / 2 ? 20 : 20.04);
        p.y[2][i] = i < nx / 2 ? -p.x[i] : T(p.y[2][i - 1] - (1 + 0.004 * double(i % 3)) * p.width(i - 1));
      }
      const auto expected = this->fit_all(p, kind);
      for (const int unit : {-80, 70}) {  // of derivatives, as a power of two
        auto q = p;
        for (T& x : q.x) x *= T(0x1p30);
        for (auto& y : q.y) {
          for (T& v : y) v = std::ldexp(v, unit + 30);
        }
        std::feclearexcept(FE_ALL_EXCEPT);
        const auto got = this->fit_all(q, kind);
        EXPECT_FALSE(std::fetestexcept(FE_INVALID | FE_DIVBYZERO)) << kind.name;
        for (i64 j = 0; j < 3; ++j) {
          for (i64 i = 0; i < nx - 1; ++i) {
            ASSERT_EQ(std::ldexp(got.c[j][4 * i + 1], -unit), expected.c[j][4 * i + 1])
                << kind.name << ", " << nx << ", " << unit << ", " << i;
          }
        }
      }
    }
  }
}

// Products of subnormal size would make it twice as slow.
TEST(Akima, UnderflowsNowhereInSmallUnits) {
  auto p = rough_problem<float>(600, 1, ZQ_BC_FREE_END, false);
  for (float& y : p.y[0]) y *= 1e-20f;
  core_set_threads(1);
  std::feclearexcept(FE_ALL_EXCEPT);
  EXPECT_EQ(fit(p, akima, 4 * (p.nx - 1)).status, ZQ_OK);
  EXPECT_FALSE(std::fetestexcept(FE_UNDERFLOW));
  core_set_threads(0);
}

TYPED_TEST(LocalCubic, HymanKeepsMonotone) {
  using T = TypeParam;
  auto p = rough_problem<TypeParam>(800, 1, ZQ_BC_FREE_END, false);
  auto& y = p.y[0];
  // Rises over ten intervals, falls over the next ten and so on, with flat stretches.
  const auto direction = [](i64 interval) { return interval / 10 % 2 ? -1 : 1; };
  for (i64 i = 1; i < 800; ++i) y[i] = y[i - 1] + T(direction(i - 1)) * std::max<T>(y[i], 0);
  const auto got = this->fit_all(p, hyman);
  for (i64 i = 1; i < 798; ++i) {
    for (double t = 0; t <= 1; t += 0.125) {
      ASSERT_GE(direction(i) * value(&got.c[0][4 * i], 4, t * p.width(i), 1),
                -10 * std::numeric_limits<T>::epsilon() / p.width(i))
          << i;
    }
  }
  // Limited to three times the gentler slope; flat beside a flat stretch.
  p = {{0, 1, 2, 3, 4, 5}, 6, {{0, 1, 11, 12, 13, 13}}, ZQ_BC_FREE_END};
  const auto listed = this->fit_all(p, hyman);
  for (int i = 1; i < 5; ++i) EXPECT_EQ(listed.c[0][4 * i + 1], T(i < 3 ? 3 : i == 3)) << i;
}

// The first failing check decides.
TYPED_TEST(LocalCubic, RefusesWhatItCannotBuild) {
  using T = TypeParam;
  for (const Entry& kind : kinds) {
    const bool is_akima = &kind == &kinds[0], is_hermite = &kind == &kinds[3];
    const i64 least = is_akima ? 5 : is_hermite ? 3 : 4;
    expect_statuses<T>(
        rough_problem<TypeParam>(least, 3, ZQ_BC_FREE_END, false), kind, 4 * (least - 1),
        {
            {"nothing", [](SplineTask<T>&) {}, ZQ_OK},
            {"nx",
             [](SplineTask<T>& t) {
               --t.nx;
               t.y_hint = 48;
             },
             ZQ_ERR_NX},
            {"y hint",
             [](SplineTask<T>& t) {
               t.y_hint = 48;
               t.bc_type = 3;
             },
             ZQ_ERR_YHINT},
            {"condition", [](SplineTask<T>& t) { t.bc_type = 3; }, ZQ_ERR_BC_TYPE},
            {"no condition", [](SplineTask<T>& t) { t.bc_type = ZQ_BC_NONE; }, is_akima ? ZQ_OK : ZQ_ERR_BC_TYPE},
            {"boundary values",
             [](SplineTask<T>& t) {
               t.bc_type = ZQ_BC_1ST_2ND;
               t.bc = nullptr;
             },
             ZQ_ERR_BC},
            {"needed when periodic",
             [](SplineTask<T>& t) {
               t.bc_type = ZQ_BC_PERIODIC;
               t.bc = nullptr;
               t.type = ZQ_TYPE_HERMITE;
             },
             ZQ_ERR_BC},
            {"not needed when periodic",
             [](SplineTask<T>& t) {
               t.bc_type = ZQ_BC_PERIODIC;
               t.bc = nullptr;
               t.type = ZQ_TYPE_CUBIC;
             },
             is_hermite ? ZQ_ERR_BC : ZQ_ERR_PERIODIC},
            {"no values", [](SplineTask<T>& t) { t.y = nullptr; }, ZQ_ERR_Y},
            {"a function without values", [](SplineTask<T>& t) { t.y[2] = nullptr; }, ZQ_ERR_Y},
            {"no coefficients", [](SplineTask<T>& t) { t.coeff = nullptr; }, ZQ_ERR_COEFF},
            {"no derivatives", [](SplineTask<T>& t) { t.ic = nullptr; }, is_hermite ? ZQ_ERR_IC : ZQ_OK},
            {"not closed", [](SplineTask<T>& t) { t.bc_type = ZQ_BC_PERIODIC; }, ZQ_ERR_PERIODIC},
            {"coefficients of a line", [](SplineTask<T>& t) { t.order = 2; }, ZQ_ERR_ORDER},
            {"memory", [](SplineTask<T>&) { core_fail_allocation(1); }, ZQ_ERR_NO_MEMORY},
        });
  }
}

}  // namespace
