#include "data_fitting/spline_problem.h"

namespace {

const Entry default_cubic = ZQ_ENTRY(ZQDefaultCubicSpline1D);
constexpr i64 conditions[] = {ZQ_BC_NOT_A_KNOT, ZQ_BC_FREE_END, ZQ_BC_1ST_1ST, ZQ_BC_1ST_2ND,
                              ZQ_BC_2ND_1ST,    ZQ_BC_2ND_2ND,  ZQ_BC_PERIODIC};

template <class T> class DefaultCubic : public testing::Test {
 public:
  static Problem<T> rough(i64 nx, i64 bc_type, bool uniform) {
    Problem<T> p{breakpoints<T>(nx, uniform), nx, rough_values<T>(3, nx), bc_type, {3, -5}};
    p.x_hint = uniform ? ZQ_X_UNIFORM : 0;
    for (i64 i = 1; i < nx - 1; ++i) p.ic.push_back(T(std::cos(double(i))));
    for (auto& y : p.y) y.back() = y.front();
    return p;
  }
};
using Precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(DefaultCubic, Precisions);

// Every cubic has the values and second derivatives asked for at both ends of its interval.
TYPED_TEST(DefaultCubic, MeetsItsConditionsInEveryForm) {
  using T = TypeParam;
  for (i64 nx : {3, 4, 12, 40}) {
    for (i64 bc_type : conditions) {
      for (bool uniform : {false, true}) {
        SCOPED_TRACE(testing::Message() << "nx " << nx << ", bc " << bc_type << ", uniform " << uniform);
        auto p = this->rough(nx, bc_type, uniform);
        const auto got = fit(p, default_cubic, 4 * (nx - 1));
        ASSERT_EQ(got.status, ZQ_OK);
        const i64 last = nx - 2;
        for (int j = 0; j < 3; ++j) {
          const T* const c = got.c[j].data();
          auto eps = [&](i64 i, int k) {
            return 100 * std::numeric_limits<T>::epsilon() * (1 + std::abs(c[4 * i + 1])) / std::pow(p.width(i), k);
          };
          auto at_right = [&](i64 i, int k) { return value(c + 4 * i, 4, p.width(i), k); };
          for (i64 i = 0; i <= last; ++i) {
            ASSERT_EQ(c[4 * i], p.y[j][i]);
            ASSERT_NEAR(at_right(i, 0), p.y[j][i + 1], eps(i, 0)) << i;
            if (i > 0) {
              ASSERT_NEAR(2 * c[4 * i + 2], p.ic[i - 1], eps(i, 2)) << i;
            }
            if (i < last) {
              ASSERT_NEAR(at_right(i, 2), p.ic[i], eps(i, 2)) << i;
            }
          }
          const int left_order = bc_type == ZQ_BC_1ST_1ST || bc_type == ZQ_BC_1ST_2ND ? 1 : 2;
          const int right_order = bc_type == ZQ_BC_1ST_1ST || bc_type == ZQ_BC_2ND_1ST ? 1 : 2;
          if (bc_type == ZQ_BC_NOT_A_KNOT) {
            // The third derivative goes on from the inner intervals. Without one both pieces are parabolas.
            EXPECT_EQ(c[3], nx > 3 ? c[7] : 0);
            EXPECT_EQ(c[4 * last + 3], nx > 3 ? c[4 * last - 1] : 0);
          } else {
            const double left = bc_type == ZQ_BC_FREE_END ? 0 : p.bc[0];
            const double right = bc_type == ZQ_BC_FREE_END ? 0 : p.bc[bc_type != ZQ_BC_PERIODIC];
            EXPECT_NEAR(value(c, 4, 0, left_order), left, eps(0, 2));
            EXPECT_NEAR(at_right(last, right_order), right, eps(last, 2));
          }
        }
        for (i64 y_hint : {ZQ_LAYOUT_COLUMNS, ZQ_LAYOUT_SEPARATE}) {
          p.y_hint = y_hint;
          ASSERT_EQ(fit(p, default_cubic, 4 * (nx - 1)), got) << "layout " << y_hint;
        }
      }
    }
  }
}

TYPED_TEST(DefaultCubic, RefusesWhatItCannotBuild) {
  using T = TypeParam;
  auto p = this->rough(6, ZQ_BC_PERIODIC, false);
  expect_statuses<T>(p, default_cubic, 20,
                     {{"nx", [](SplineTask<T>& t) { t.nx = 2; }, ZQ_ERR_NX},
                      {"layout", [](SplineTask<T>& t) { t.y_hint = 8; }, ZQ_ERR_YHINT},
                      {"condition", [](SplineTask<T>& t) { t.bc_type = 0; }, ZQ_ERR_BC_TYPE},
                      {"boundary values", [](SplineTask<T>& t) { t.bc = nullptr; }, ZQ_ERR_BC},
                      {"no second derivatives", [](SplineTask<T>& t) { t.ic = nullptr; }, ZQ_ERR_IC},
                      {"memory", [](SplineTask<T>&) { core_fail_allocation(1); }, ZQ_ERR_NO_MEMORY}});
  // The functions before one that isn't closed are built.
  p.y[1].back() += 1;
  const auto got = fit(p, default_cubic, 20);
  EXPECT_EQ(got.status, ZQ_ERR_PERIODIC);
  EXPECT_EQ(got.c[0][0], p.y[0][0]);
  EXPECT_EQ(got.c[2], std::vector<T>(20, Fit<T>::untouched));
}

}  // namespace
