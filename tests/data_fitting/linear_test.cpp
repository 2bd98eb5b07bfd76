// The construction of linear splines.
#include "spline_problem.h"

namespace {

// Builds piecewise linear splines through the shared fit helper and checks two coefficients for
// each interval, the value at its left breakpoint and the slope. Comparisons are exact, so the
// expected slope has to be computed with the same operations, in the same order, as the kernel
// uses. The last test takes one valid task, spoils it in a different way for each case and
// compares the status that comes back.
const Entry linear = ZQ_ENTRY(ZQLinearSpline1D);

template <class T> class Linear : public testing::Test {};
using Precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(Linear, Precisions);

TYPED_TEST(Linear, JoinsThePointsInEveryForm) {
  using T = TypeParam;
  core_shuffle_items(1);
  // With three functions, 42 and 43 lie on either side of a change in rounding: 3 * 42 = 126 is
  // below 128 and divides by the width, 3 * 43 = 129 multiplies by its reciprocal.
  for (i64 nx : {2, 3, 12, 42, 43, 1500, 4200}) {
    for (bool uniform : {false, true}) {
      for (i64 y_hint : {ZQ_NO_HINT, ZQ_LAYOUT_ROWS, ZQ_LAYOUT_COLUMNS, ZQ_LAYOUT_SEPARATE}) {
        SCOPED_TRACE(testing::Message() << "nx " << nx << ", uniform " << uniform << ", layout " << y_hint);
        auto p = rough_problem<T>(nx, 3, ZQ_BC_NONE, uniform);
        p.y_hint = y_hint;
        const auto got = fit(p, linear, 2 * (nx - 1));
        ASSERT_EQ(got.status, ZQ_OK);
        for (int j = 0; j < 3; ++j) {
          const std::vector<T>&y = p.y[j], &c = got.c[j];
          for (i64 i = 0; i < nx - 1; ++i) {
            // Rounded as is written: a quotient, or a product with a reciprocal.
            const T rise = y[i + 1] - y[i], width = uniform ? 0 : p.x[i + 1] - p.x[i];
            const T slope = uniform ? rise * (T(nx - 1) / 4) : 3 * nx < 128 ? rise / width : 1 / width * rise;
            ASSERT_EQ(c[2 * i], y[i]) << i;
            ASSERT_EQ(c[2 * i + 1], slope) << i;
          }
        }
      }
    }
  }
  core_shuffle_items(0);
}

// Two equal breakpoints make a jump. In larger tasks slopes are computed another way.
TYPED_TEST(Linear, IsFlatWithinAJump) {
  using T = TypeParam;
  for (i64 nx : {4, 200}) {
    Problem<T> p{std::vector<T>(nx), nx, {std::vector<T>(nx)}, ZQ_BC_NONE};
    for (i64 i = 0; i < nx; ++i) {
      // Breakpoints run 0, 0, 1, 1, 2, 2. An even interval has width 0 and must get slope 0, not 1
      // / 0; an odd one rises by 1 over width 1.
      p.x[i] = T(i / 2);
      p.y[0][i] = T(i);
    }
    const auto got = fit(p, linear, 2 * (nx - 1));
    for (i64 i = 0; i < nx - 1; ++i) EXPECT_EQ(got.c[0][2 * i + 1], i % 2) << i;
  }
  // Beyond the last breakpoint, the value after the jump holds.
  const Problem<T> pulse{{0, 0, 10, 10}, 4, {{0, 5, 5, 0}}, ZQ_BC_NONE};
  EXPECT_EQ(fit(pulse, linear, 6).c[0], (std::vector<T>{0, 0, 5, 0, 0, 0}));
  // The three uniform breakpoints coincide at 3. The last interval keeps its left value 1, whereas
  // that of the pulse takes its right value, 0 instead of 5.
  const Problem<T> point{{3, 3}, 3, {{0, 1, 2}}, ZQ_BC_NONE, {}, {}, ZQ_X_UNIFORM};
  EXPECT_EQ(fit(point, linear, 4).c[0], (std::vector<T>{0, 0, 1, 0}));
}

TYPED_TEST(Linear, RefusesWhatItCannotBuild) {
  using T = TypeParam;
  // The first function ends where it starts, at 1, but the second goes from 3 to 5. A periodic
  // condition therefore passes once ny is 1.
  const Problem<T> p{{0, 1, 2}, 3, {{1, 2, 1}, {3, 4, 5}}, 0};
  expect_statuses<T>(p, linear, 4,
                     {{"nx",
                       [](SplineTask<T>& t) {
                         t.nx = 1;
                         t.y_hint = 64;
                       },
                       ZQ_ERR_NX},
                      {"layout", [](SplineTask<T>& t) { t.y_hint = 17; }, ZQ_ERR_YHINT},
                      {"no values", [](SplineTask<T>& t) { t.y = nullptr; }, ZQ_ERR_Y},
                      {"no coefficients", [](SplineTask<T>& t) { t.coeff[1] = nullptr; }, ZQ_ERR_COEFF},
                      {"coefficients of a cubic", [](SplineTask<T>& t) { t.order = 4; }, ZQ_ERR_ORDER},
                      {"coefficients of steps", [](SplineTask<T>& t) { t.type = ZQ_TYPE_STEP_LEFT; }, ZQ_ERR_ORDER},
                      {"open", [](SplineTask<T>& t) { t.bc_type = ZQ_BC_PERIODIC; }, ZQ_ERR_PERIODIC},
                      {"closed",
                       [](SplineTask<T>& t) {
                         t.bc_type = ZQ_BC_PERIODIC;
                         t.ny = 1;
                       },
                       ZQ_OK},
                      {"may be open", [](SplineTask<T>& t) { t.bc_type = ZQ_BC_PERIODIC + ZQ_BC_FREE_END; }, ZQ_OK}});
  SplineTask<double> task{};
  EXPECT_EQ(qor_zq_kernel_dZQLinearSpline1D(&task, 0, 1, core_services()), ZQ_ERR_METHOD);
}

}  // namespace
