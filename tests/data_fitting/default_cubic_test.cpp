// The construction of cubic splines from given second derivatives.
#include <cfenv>

#include "spline_problem.h"

namespace {

const Entry default_cubic = ZQ_ENTRY(ZQDefaultCubicSpline1D);

template <class T> class DefaultCubic : public testing::Test {};
using Precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(DefaultCubic, Precisions);

// Every cubic has the values and second derivatives asked for at both ends of its interval.
TYPED_TEST(DefaultCubic, MeetsItsConditionsInEveryForm) {
  using T = TypeParam;
  // 3 is the smallest number of breakpoints accepted, with a single inner one. The last test has 2
  // refused.
  for (i64 nx : {3, 4, 12, 40}) {
    for (i64 bc_type : cubic_conditions) {
      for (bool uniform : {false, true}) {
        SCOPED_TRACE(testing::Message() << "nx " << nx << ", bc " << bc_type << ", uniform " << uniform);
        auto p = rough_problem<TypeParam>(nx, 3, bc_type, uniform);
        const auto got = fit(p, default_cubic, 4 * (nx - 1));
        ASSERT_EQ(got.status, ZQ_OK);
        // The last interval's index. With nx = 4 there are intervals 0 to 2 and 12 coefficients
        // per function.
        const i64 last = nx - 2;
        for (int j = 0; j < 3; ++j) {
          const T* const c = got.c[j].data();
          // A k-th derivative carries rounding errors divided by the width k times. At width 0.1
          // the tolerance for a second derivative is 100 times that for a value.
          auto eps = [&](i64 i, int k) {
            return 100 * std::numeric_limits<T>::epsilon() * (1 + std::abs(c[4 * i + 1])) / std::pow(p.width(i), k);
          };
          auto at_right = [&](i64 i, int k) { return value(c + 4 * i, 4, p.width(i), k); };
          for (i64 i = 0; i <= last; ++i) {
            // The constant coefficient is the given value itself, so nothing may be rounded.
            ASSERT_EQ(c[4 * i], p.y[j][i]);
            ASSERT_NEAR(at_right(i, 0), p.y[j][i + 1], eps(i, 0)) << i;
            if (i > 0) {
              // ic has entries for the inner breakpoints only, so ic[0] belongs to breakpoint 1.
              // Interval i begins at entry i - 1 and ends at entry i, and twice the quadratic
              // coefficient is the second derivative at its left end.
              ASSERT_NEAR(2 * c[4 * i + 2], p.ic[i - 1], eps(i, 2)) << i;
            }
            if (i < last) {
              ASSERT_NEAR(at_right(i, 2), p.ic[i], eps(i, 2)) << i;
            }
          }
          // Conditions are tested as bits, since the two ends can ask for different orders.
          // Whatever isn't a first derivative is checked as a second one.
          const int left_order = bc_type & ZQ_BC_1ST_LEFT ? 1 : 2;
          const int right_order = bc_type & ZQ_BC_1ST_RIGHT ? 1 : 2;
          if (bc_type == ZQ_BC_NOT_A_KNOT) {
            // The third derivative goes on from the inner intervals. Without one both pieces are parabolas.
            EXPECT_EQ(c[3], nx > 3 ? c[7] : 0);
            EXPECT_EQ(c[4 * last + 3], nx > 3 ? c[4 * last - 1] : 0);
          } else {
            const double left = bc_type == ZQ_BC_FREE_END ? 0 : p.bc[0];
            // The comparison serves as index: a periodic spline has bc[0] for both ends, others
            // have bc[1] for the right one.
            const double right = bc_type == ZQ_BC_FREE_END ? 0 : p.bc[bc_type != ZQ_BC_PERIODIC];
            EXPECT_NEAR(value(c, 4, 0, left_order), left, eps(0, 2));
            EXPECT_NEAR(at_right(last, right_order), right, eps(last, 2));
          }
        }
        for (i64 y_hint : {ZQ_LAYOUT_COLUMNS, ZQ_LAYOUT_SEPARATE}) {
          p.y_hint = y_hint;
          // The same values in another layout must give exactly the same coefficients and status.
          ASSERT_EQ(fit(p, default_cubic, 4 * (nx - 1)), got) << "layout " << y_hint;
        }
      }
    }
  }
}

// Whatever the memory that it borrows held before, a program that traps invalid operations goes on.
TYPED_TEST(DefaultCubic, ComputesWithNothingButItsTask) {
  using T = TypeParam;
  const auto p = rough_problem<T>(9, 1, ZQ_BC_FREE_END, false);
  // Leaves signalling NaNs in free blocks of many sizes.
  for (std::size_t n = 1; n < 256; ++n) std::vector<T>(n, std::numeric_limits<T>::signaling_NaN());
  // Making and copying signalling NaNs may raise the flag by itself, so it is cleared between that
  // and the construction.
  std::feclearexcept(FE_ALL_EXCEPT);
  fit(p, default_cubic, 32);
  EXPECT_FALSE(std::fetestexcept(FE_INVALID));
}

TYPED_TEST(DefaultCubic, RefusesWhatItCannotBuild) {
  using T = TypeParam;
  auto p = rough_problem<TypeParam>(6, 3, ZQ_BC_PERIODIC, false);
  expect_statuses<T>(p, default_cubic, 20,
                     {{"nx", [](SplineTask<T>& t) { t.nx = 2; }, ZQ_ERR_NX},
                      {"layout", [](SplineTask<T>& t) { t.y_hint = 8; }, ZQ_ERR_YHINT},
                      {"condition", [](SplineTask<T>& t) { t.bc_type = ZQ_BC_NONE; }, ZQ_ERR_BC_TYPE},
                      {"boundary values", [](SplineTask<T>& t) { t.bc = nullptr; }, ZQ_ERR_BC},
                      {"no second derivatives", [](SplineTask<T>& t) { t.ic = nullptr; }, ZQ_ERR_IC},
                      {"coefficients of higher order", [](SplineTask<T>& t) { t.order = 5; }, ZQ_ERR_ORDER},
                      {"memory", [](SplineTask<T>&) { core_fail_allocation(1); }, ZQ_ERR_NO_MEMORY}});
  // The functions before one that isn't closed are built.
  p.y[1].back() += 1;
  // Function 1 no longer ends at the value it began with. Function 0 comes before it and is
  // complete, while function 2 must be left as it was.
  const auto got = fit(p, default_cubic, 20);
  EXPECT_EQ(got.status, ZQ_ERR_PERIODIC);
  EXPECT_EQ(got.c[0][0], p.y[0][0]);
  EXPECT_EQ(got.c[2], std::vector<T>(20, Fit<T>::untouched));
}

}  // namespace
