// The construction of standard and Subbotin quadratic splines.
#include "spline_problem.h"

namespace {

// Builds quadratic splines of two kinds and checks their pieces. A standard spline has nx - 1
// pieces, one for each interval, which join at the breakpoints; a Subbotin spline has nx pieces,
// one around each breakpoint, which join at knots between them. The fixture makes the problems and
// works out where each knot lies, so that tests can evaluate both neighbours there. Layouts must
// agree exactly, while conditions are held to tolerances scaled by slope and width. As in the
// other suites, the test without a solver has to come first.
const Entry quadratic = ZQ_ENTRY(ZQQuadraticSpline1D);
// The end conditions a Subbotin spline accepts. Periodic and not-a-knot are refused, and
// ZQ_BC_QUADRATIC goes with the standard kind.
constexpr i64 conditions[] = {ZQ_BC_FREE_END, ZQ_BC_1ST_1ST, ZQ_BC_1ST_2ND, ZQ_BC_2ND_1ST, ZQ_BC_2ND_2ND};

template <class T> class Quadratic : public testing::Test {
 public:
  // About 2.4e-5 in float. Tests multiply it further where a derivative or a large slope magnifies
  // rounding errors.
  static constexpr double eps = 200 * std::numeric_limits<T>::epsilon();

  static Problem<T> rough(i64 nx, bool uniform, i64 bc_type) {
    Problem<T> p{breakpoints<T>(nx, uniform), nx, rough_values<T>(2, nx), bc_type, {T(0.5), -1}};
    p.x_hint = uniform ? ZQ_X_UNIFORM : ZQ_NO_HINT;
    return p;
  }

  // Midpoints, knots of the caller's, or knots evenly spaced between two that it gives.
  enum Subgrid { midpoints, given, even };
  // Leaves ic empty for midpoints, fills in nx + 1 knots for given, and just the first and last
  // inner knot for even. The function knot relies on exactly these forms.
  static Problem<T> subbotin(i64 nx, bool uniform, Subgrid subgrid, i64 bc_type) {
    auto p = rough(nx, uniform, bc_type);
    p.type = ZQ_TYPE_SUBBOTIN;
    p.ic_type = subgrid == even ? ZQ_IC_UNIFORM_KNOTS : ZQ_IC_KNOTS;
    if (subgrid == given) {
      p.ic.push_back(T(p.at(0)));
      // The inner knots lie at changing quarters of their intervals: halfway for i = 1, at three
      // quarters for i = 2, at one quarter for i = 3. None can touch a breakpoint, which would be
      // refused. The outer two have to equal the end breakpoints.
      for (i64 i = 1; i < nx; ++i) p.ic.push_back(T(p.at(i - 1) + (i % 3 + 1) * 0.25 * p.width(i - 1)));
      p.ic.push_back(T(p.at(nx - 1)));
    } else if (subgrid == even) {
      p.ic = {T(p.at(0) + 0.4 * p.width(0)), T(p.at(nx - 1) - 0.5 * p.width(nx - 2))};
    }
    return p;
  }
  // Gives the knot between breakpoints i - 1 and i, for i from 1 to nx - 1.
  static double knot(const Problem<T>& p, i64 i) {
    if (p.ic.empty()) return (p.at(i - 1) + p.at(i)) / 2;
    if (p.ic_type == ZQ_IC_KNOTS) return p.ic[i];
    // Two breakpoints have a single knot between them, and the formula would divide by nx - 2 = 0.
    // With nx = 4, i = 1 gives ic[0] and i = 3 gives ic[0] + 2 * (ic[1] - ic[0]) / 2 = ic[1].
    return p.nx == 2 ? p.ic[0] : p.ic[0] + double(i - 1) * (double(p.ic[1]) - p.ic[0]) / double(p.nx - 2);
  }
  static Fit<T> fit_subbotin(const Problem<T>& p) { return fit(p, quadratic, 3 * p.nx); }
};
using Precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(Quadratic, Precisions);

// This has to come first, as a solver once found stays known.
TYPED_TEST(Quadratic, ReportsThatItsSolverIsMissing) {
  core_hide_routine(std::is_same_v<TypeParam, float> ? "qor_lapack_ps_sdtsvb" : "qor_lapack_ps_ddtsvb");
  const auto p = this->subbotin(5, false, this->midpoints, ZQ_BC_FREE_END);
  const auto got = this->fit_subbotin(p);
  core_hide_routine(nullptr);
  EXPECT_EQ(got.status, ZQ_ERR_SOLVER);
  EXPECT_EQ(got.c[0], std::vector<TypeParam>(15, Fit<TypeParam>::untouched));
  // Work memory has to be released on the way out of a failed build too.
  EXPECT_EQ(core_live_blocks(), 0);
  EXPECT_EQ(this->fit_subbotin(p).status, ZQ_OK);
}

TYPED_TEST(Quadratic, StandardMeetsItsConditionsInEveryForm) {
  for (i64 nx : {2, 3, 9, 50}) {
    for (bool uniform : {false, true}) {
      SCOPED_TRACE(testing::Message() << "nx " << nx << ", uniform " << uniform);
      auto p = this->rough(nx, uniform, ZQ_BC_QUADRATIC);
      const auto got = fit(p, quadratic, 3 * (nx - 1));
      ASSERT_EQ(got.status, ZQ_OK);
      for (int j = 0; j < 2; ++j) {
        const auto* const c = got.c[j].data();
        // The one boundary value of a standard spline is its value in the middle of the first
        // interval.
        EXPECT_NEAR(value(c, 3, p.width(0) / 2), p.bc[0], this->eps);
        for (i64 i = 0; i < nx - 1; ++i) {
          // An error in the slope grows with the width when a piece is evaluated at its far end,
          // so the tolerance grows with their product. For derivatives it is divided by h.
          const double h = p.width(i), eps = this->eps * (1 + std::abs(c[3 * i + 1] * h));
          ASSERT_EQ(c[3 * i], p.y[j][i]);
          ASSERT_NEAR(value(c + 3 * i, 3, h), p.y[j][i + 1], eps) << i;
          // Coefficient 1 of the next piece is its derivative at the shared breakpoint. The last
          // piece has no next one.
          if (i < nx - 2) {
            ASSERT_NEAR(value(c + 3 * i, 3, h, 1), c[3 * i + 4], eps / h) << i;
          }
        }
      }
      for (i64 y_hint : {ZQ_LAYOUT_COLUMNS, ZQ_LAYOUT_SEPARATE}) {
        p.y_hint = y_hint;
        ASSERT_EQ(fit(p, quadratic, 3 * (nx - 1)), got) << "layout " << y_hint;
      }
    }
  }
}

// The pieces go through the data and join smoothly at the knots. From 67 breakpoints on, systems may be built
// differently.
TYPED_TEST(Quadratic, SubbotinMeetsItsConditionsInEveryForm) {
  for (i64 nx : {2, 3, 4, 7, 66, 67, 68, 69, 150}) {
    for (bool uniform : {false, true}) {
      for (auto subgrid : {this->midpoints, this->given, this->even}) {
        if (subgrid == this->even && !uniform && nx > 7) continue;  // no even knots fit between these breakpoints
        for (i64 bc_type : conditions) {
          SCOPED_TRACE(testing::Message()
                       << "nx " << nx << ", uniform " << uniform << ", subgrid " << subgrid << ", bc " << bc_type);
          auto p = this->subbotin(nx, uniform, subgrid, bc_type);
          const auto got = this->fit_subbotin(p);
          ASSERT_EQ(got.status, ZQ_OK);
          for (int j = 0; j < 2; ++j) {
            const auto* const c = got.c[j].data();
            for (i64 i = 0; i < nx; ++i) {
              ASSERT_EQ(c[3 * i], p.y[j][i]);
              if (i == 0) continue;
              const double h = p.width(i - 1), t = this->knot(p, i), eps = this->eps * (1 + std::abs(c[3 * i + 1] * h));
              // Each piece is evaluated relative to its own breakpoint, so right is negative:
              // between breakpoints 0 and 1, a knot at 0.5 has left = 0.5 and right = -0.5.
              const double left = t - p.at(i - 1), right = t - p.at(i);
              ASSERT_NEAR(value(c + 3 * i - 3, 3, left), value(c + 3 * i, 3, right), eps) << i;
              ASSERT_NEAR(value(c + 3 * i - 3, 3, left, 1), value(c + 3 * i, 3, right, 1), 10 * eps / h) << i;
            }
            const bool is_free = bc_type == ZQ_BC_FREE_END;
            // Second derivatives carry the rounding errors of values divided by the width squared.
            const double eps = 50 * this->eps / p.width(0) / p.width(0);
            // The flag in bc_type tells whether the boundary value is a first or a second
            // derivative. A free end has neither flag and must have second derivative 0.
            EXPECT_NEAR(value(c, 3, 0, bc_type & ZQ_BC_1ST_LEFT ? 1 : 2), is_free ? 0 : p.bc[0], eps);
            EXPECT_NEAR(value(c + 3 * nx - 3, 3, 0, bc_type & ZQ_BC_1ST_RIGHT ? 1 : 2), is_free ? 0 : p.bc[1], eps);
          }
          for (i64 y_hint : {ZQ_LAYOUT_COLUMNS, ZQ_LAYOUT_SEPARATE}) {
            p.y_hint = y_hint;
            ASSERT_EQ(this->fit_subbotin(p), got) << "layout " << y_hint;
          }
        }
      }
    }
  }
}

TYPED_TEST(Quadratic, ReproducesAParabola) {
  using T = TypeParam;
  for (bool uniform : {false, true}) {
    for (i64 bc_type : {ZQ_BC_QUADRATIC, ZQ_BC_1ST_1ST, ZQ_BC_1ST_2ND, ZQ_BC_2ND_1ST, ZQ_BC_2ND_2ND}) {
      const bool standard = bc_type == ZQ_BC_QUADRATIC;
      auto p = standard ? this->rough(9, uniform, bc_type) : this->subbotin(9, uniform, this->given, bc_type);
      // Only the first function becomes the parabola, and only its coefficients are compared
      // below.
      for (i64 i = 0; i < 9; ++i) p.y[0][i] = T(p.at(i) * p.at(i));
      // For x * x the first derivative is 2x and the second is 2, so the end values depend on the
      // kind of condition.
      p.bc = {T(bc_type & ZQ_BC_1ST_LEFT ? 2 * p.at(0) : 2), T(bc_type & ZQ_BC_1ST_RIGHT ? 2 * p.at(8) : 2)};
      if (standard) p.bc = {T(std::pow(p.at(0) + p.width(0) / 2, 2))};
      const auto got = fit(p, quadratic, 27);
      // A standard spline has 8 pieces here and a Subbotin spline 9. The buffer of 27 has room for
      // either.
      for (i64 i = 0; i < 8 + !standard; ++i) {
        // Around breakpoint a, x * x is a * a + 2a * t + t * t, so the last two coefficients must
        // be 2a and 1.
        EXPECT_NEAR(got.c[0][3 * i + 1], 2 * p.at(i), 20 * this->eps) << "bc " << bc_type << ", piece " << i;
        EXPECT_NEAR(got.c[0][3 * i + 2], 1, 50 * this->eps) << "bc " << bc_type << ", piece " << i;
      }
    }
  }
}

TYPED_TEST(Quadratic, RefusesKnotsOutOfPlace) {
  using T = TypeParam;
  // On a uniform grid the first knot may be off by exactly this much, but not by twice as much.
  // With listed breakpoints it may not be off at all.
  const T tolerance = std::is_same_v<T, float> ? T(0x1p-12) : T(0x1p-40);
  // Breakpoints are 0, 1, 2, 3, so the inner knots have to fall strictly inside the three
  // intervals. Even knots from 0.5 to 1.5 would be 0.5, 1 and 1.5: the second is on a breakpoint
  // and the third is outside the interval from 2 to 3.
  struct {
    const char* name;
    i64 x_hint, ic_type;
    std::vector<T> ic;
    i32 status;
  } cases[] = {
      {"fit", ZQ_NO_HINT, ZQ_IC_KNOTS, {0, 0.5, 1.5, 2.5, 3}, ZQ_OK},
      {"first not exactly the breakpoint", ZQ_NO_HINT, ZQ_IC_KNOTS, {tolerance, 0.5, 1.5, 2.5, 3}, ZQ_ERR_IC},
      {"on a breakpoint", ZQ_NO_HINT, ZQ_IC_KNOTS, {0, 0.5, 1, 2.5, 3}, ZQ_ERR_IC},
      {"last on its breakpoint", ZQ_NO_HINT, ZQ_IC_KNOTS, {0, 0.5, 1.5, 3, 3}, ZQ_ERR_IC},
      {"uniform, first near", ZQ_X_UNIFORM, ZQ_IC_KNOTS, {tolerance, 0.5, 1.5, 2.5, 3}, ZQ_OK},
      {"uniform, first off", ZQ_X_UNIFORM, ZQ_IC_KNOTS, {2 * tolerance, 0.5, 1.5, 2.5, 3}, ZQ_ERR_IC},
      {"uniform, on a breakpoint", ZQ_X_UNIFORM, ZQ_IC_KNOTS, {0, 0.5, 1.5, 2, 3}, ZQ_ERR_IC},
      {"even", ZQ_NO_HINT, ZQ_IC_UNIFORM_KNOTS, {0.5, 2.5}, ZQ_OK},
      {"even, from the first breakpoint", ZQ_NO_HINT, ZQ_IC_UNIFORM_KNOTS, {0, 2.5}, ZQ_ERR_IC},
      {"even, to the last breakpoint", ZQ_X_UNIFORM, ZQ_IC_UNIFORM_KNOTS, {0.5, 3}, ZQ_ERR_IC},
      {"even, one misses its interval", ZQ_NO_HINT, ZQ_IC_UNIFORM_KNOTS, {0.5, 1.5}, ZQ_ERR_IC},
  };
  for (const auto& [name, x_hint, ic_type, ic, status] : cases) {
    Problem<T> p{{0, 1, 2, 3}, 4, {{1, 2, 0, 1}}, ZQ_BC_FREE_END, {}, ic, x_hint, 0, ZQ_TYPE_SUBBOTIN, ic_type};
    // A uniform grid is given by its two ends.
    if (x_hint) p.x = {0, 3};
    const auto got = this->fit_subbotin(p);
    EXPECT_EQ(got.status, status) << name;
    // A refused task leaves the coefficients as they were; an accepted one starts with the first
    // value, 1.
    EXPECT_EQ(got.c[0][0], status ? Fit<T>::untouched : 1) << name;
  }
  EXPECT_EQ(core_live_blocks(), 0);
}

// A uniform grid's last breakpoint is computed for these checks, and may differ from the one given.
TEST(QuadraticInFloat, HoldsTheLastKnotToTheComputedBreakpoint) {
  // The inner knots lie well inside intervals about 33333 wide, so the last knot alone decides.
  Problem<float> p{{0, 100000}, 4, {{1, 2, 0, 1}}, ZQ_BC_FREE_END, {}, {0, 20000, 50000, 90000, 100000}, ZQ_X_UNIFORM};
  p.type = ZQ_TYPE_SUBBOTIN;
  p.ic_type = ZQ_IC_KNOTS;
  EXPECT_EQ(fit(p, quadratic, 12).status, ZQ_ERR_IC);
  // This is the next float after 100000, where floats are 1 / 128 apart. A single step makes the
  // difference between refusal and success.
  p.ic.back() = 100000.0078125f;
  EXPECT_EQ(fit(p, quadratic, 12).status, ZQ_OK);
}

TYPED_TEST(Quadratic, RefusesWhatItCannotBuild) {
  using T = TypeParam;
  expect_statuses<T>(this->subbotin(5, false, this->midpoints, ZQ_BC_1ST_2ND), quadratic, 15,
                     {
                         {"layout",
                          [](SplineTask<T>& t) {
                            // Two fields are spoiled, and the layout is reported before the type.
                            t.y_hint = 64;
                            t.type = ZQ_TYPE_CUBIC;
                          },
                          ZQ_ERR_YHINT},
                         {"type", [](SplineTask<T>& t) { t.type = ZQ_TYPE_CUBIC; }, ZQ_ERR_METHOD},
                         {"no subgrid",
                          [](SplineTask<T>& t) {
                            t.ic_type = 4;
                            t.bc_type = 0;
                          },
                          ZQ_ERR_IC_TYPE},
                         {"not-a-knot", [](SplineTask<T>& t) { t.bc_type = ZQ_BC_NOT_A_KNOT; }, ZQ_ERR_BC_TYPE},
                         {"periodic",
                          [](SplineTask<T>& t) {
                            // The type of condition is refused before the missing values are
                            // noticed.
                            t.bc_type = ZQ_BC_PERIODIC;
                            t.bc = nullptr;
                          },
                          ZQ_ERR_BC_TYPE},
                         {"boundary values", [](SplineTask<T>& t) { t.bc = nullptr; }, ZQ_ERR_BC},
                         {"needn't have any",
                          [](SplineTask<T>& t) {
                            // A free end reads no boundary values, so a null bc is accepted.
                            t.bc = nullptr;
                            t.bc_type = ZQ_BC_FREE_END;
                          },
                          ZQ_OK},
                         {"no values", [](SplineTask<T>& t) { t.y = nullptr; }, ZQ_ERR_Y},
                         {"no coefficients", [](SplineTask<T>& t) { t.coeff = nullptr; }, ZQ_ERR_COEFF},
                         {"coefficients of a line", [](SplineTask<T>& t) { t.order = 2; }, ZQ_ERR_ORDER},
                         {"more than the solver counts", [](SplineTask<T>& t) { t.nx = i64(1) << 31; }, ZQ_ERR_NX},
                         {"memory", [](SplineTask<T>&) { core_fail_allocation(1); }, ZQ_ERR_NO_MEMORY},
                         {"standard, condition",
                          [](SplineTask<T>& t) {
                            // The problem starts out as a Subbotin spline, so cases for the
                            // standard kind have to change the type themselves.
                            t.type = ZQ_TYPE_STANDARD;
                            t.bc_type = ZQ_BC_QUADRATIC + 2;
                          },
                          ZQ_ERR_BC_TYPE},
                         {"standard, value",
                          [](SplineTask<T>& t) {
                            t.type = ZQ_TYPE_STANDARD;
                            t.bc_type = ZQ_BC_QUADRATIC;
                            t.bc = nullptr;
                          },
                          ZQ_ERR_BC},
                         {"standard, coefficients of a cubic",
                          [](SplineTask<T>& t) {
                            // The condition must suit the standard kind here, or its check would
                            // fail before the order is looked at.
                            t.type = ZQ_TYPE_STANDARD;
                            t.bc_type = ZQ_BC_QUADRATIC;
                            t.order = 4;
                          },
                          ZQ_ERR_ORDER},
                     });
}

}  // namespace
