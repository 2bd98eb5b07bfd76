// The construction of natural cubic splines.
#include "spline_problem.h"

namespace {

// Builds cubic splines with continuous second derivatives and checks them in three ways: against
// the conditions they have to meet, against listed derivatives and coefficients, and against other
// builds of the same data with different thread counts and layouts. Hooks of the test core hide
// solver routines, fail allocations and set the number of threads; they are shared by the whole
// process, so the fixture resets them after each test. The test that hides the solver has to run
// before a fit has found it.
const Entry natural = ZQ_ENTRY(ZQNaturalCubicSpline1D);

template <class T> class NaturalCubic : public testing::Test {
 public:
  // A failed ASSERT leaves the test body at once, so resets at its end could be skipped. The
  // destructor still runs, and keeps one test's threads or hidden routine out of the next.
  ~NaturalCubic() override {
    core_set_threads(0);
    core_shuffle_items(0);
    core_fail_allocation(0);
    core_hide_routine(nullptr);
  }

  static Fit<T> fit_all(const Problem<T>& p) { return fit(p, natural, 4 * (p.nx - 1)); }
};
using Precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(NaturalCubic, Precisions);

// Comes first: a routine that was found once is never looked up again.
TYPED_TEST(NaturalCubic, FailsWithoutSolverAndRecovers) {
  using T = TypeParam;
  const bool is_float = std::is_same_v<T, float>;
  const char* const names[] = {is_float ? "qor_lapack_ps_sdtsvb" : "qor_lapack_ps_ddtsvb",
                               is_float ? "qor_lapack_sdttrsb" : "qor_lapack_ddttrsb"};
  for (const char* name : names) {
    // One function needs the first routine and two need the second. The first round must not look
    // up the second routine, or hiding that one would no longer have an effect.
    const auto p = rough_problem<TypeParam>(5, name == names[0] ? 1 : 2, ZQ_BC_FREE_END, false);
    core_hide_routine(name);
    const auto got = this->fit_all(p);
    EXPECT_EQ(got.status, ZQ_ERR_SOLVER) << name;
    EXPECT_EQ(got.c, Rows<T>(p.y.size(), std::vector<T>(16, Fit<T>::untouched))) << name;
    core_hide_routine(nullptr);
    // The same problem must now succeed: a failed lookup is not remembered, though a successful
    // one is.
    EXPECT_EQ(this->fit_all(p).status, ZQ_OK) << name;
  }
}

// Sizes on either side of the closed forms and of where threads begin.
TYPED_TEST(NaturalCubic, MeetsItsConditionsInEveryForm) {
  core_shuffle_items(1);
  for (i64 nx : {2, 3, 4, 5, 30, 299, 300, 599, 600}) {
    for (i64 bc_type : cubic_conditions) {
      if (nx == 2 && bc_type == ZQ_BC_NOT_A_KNOT) continue;
      for (bool uniform : {false, true}) {
        SCOPED_TRACE(testing::Message() << "nx " << nx << ", bc " << bc_type << ", uniform " << uniform);
        auto p = rough_problem<TypeParam>(nx, 9, bc_type, uniform);
        core_set_threads(1);
        const auto serial = this->fit_all(p);
        core_set_threads(7);
        const auto threaded = this->fit_all(p);
        ASSERT_EQ(serial.status, ZQ_OK);
        ASSERT_EQ(threaded.status, ZQ_OK);
        for (int j = 0; j < 9; ++j) {
          check_cubics(p, p.y[j], serial.c[j].data(), 2);
          check_cubics(p, p.y[j], threaded.c[j].data(), 2);
        }
        // Only a periodic spline is rounded another way when threads build it.
        const bool same = bc_type != ZQ_BC_PERIODIC;
        if (same) {
          ASSERT_EQ(threaded, serial);
        }
        // The layout is compared at the same number of threads, 7, because a periodic spline may
        // be rounded differently with another number.
        p.y_hint = ZQ_LAYOUT_COLUMNS;
        ASSERT_EQ(this->fit_all(p), threaded);
        core_set_threads(8);
        p.y_hint = ZQ_LAYOUT_SEPARATE;
        const auto more_threads = this->fit_all(p);
        // Going from 7 to 8 threads may change the last bits of a periodic spline with fewer than
        // 600 breakpoints. From 600 on, the results must be equal again.
        if (same || nx >= 600) {
          ASSERT_EQ(more_threads, threaded);
        }
        // A single function must match the serial result bit for bit even with 8 threads allowed,
        // periodic or not.
        p.y.resize(1);
        ASSERT_EQ(this->fit_all(p).c[0], serial.c[0]);
      }
    }
  }
}

// The derivatives at the breakpoints: with free and periodic ends from GSL, else from exact arithmetic.
TYPED_TEST(NaturalCubic, AgreesWithPeers) {
  using T = TypeParam;
  struct {
    i64 bc_type;
    double d[5];
  } cases[] = {
      {ZQ_BC_FREE_END,
       {5.1022161917684308, 1.7955676164631389, -0.63116236996834019, -1.2709181365897786, 1.8878335594753506}},
      {ZQ_BC_PERIODIC,
       {5.0796130952380949, 1.8028273809523809, -0.63355654761904767, -1.2686011904761911, 1.8787202380952377}},
      {ZQ_BC_NOT_A_KNOT,
       {7.887314319667261, 0.9209447415329768, -0.4356951871657754, -1.1781639928698753, 0.9403743315508022}},
  };
  for (const auto& [bc_type, d] : cases) {
    // The values start and end at 1, so the same data also suits the periodic case. Six
    // breakpoints give five intervals, and coefficient 1 of each is the derivative at its left
    // end.
    Problem<T> p{{0, 0.5, 1.25, 2, 3.5, 4}, 6, {{1, 3, 2.5, 2.5, -1, 1}}, bc_type, {0, 0}};
    const auto got = this->fit_all(p);
    for (int i = 0; i < 5; ++i) EXPECT_NEAR(got.c[0][4 * i + 1], d[i], 40 * std::numeric_limits<T>::epsilon()) << i;
  }
}

// With three breakpoints, not-a-knot leaves a choice of cubics.
TYPED_TEST(NaturalCubic, IsTheParabolaThroughThreePoints) {
  using T = TypeParam;
  // Coefficients are in powers of the distance from the left breakpoint. For x * x the second
  // piece from 1 is 1 + 2t + t * t, hence 1, 2, 1, 0, whether it ends at 2 or at 4. The third case
  // is a line of slope 50 / 8 = 6.25.
  struct {
    std::vector<T> x, y, c;
  } cases[] = {{{0, 1, 2}, {0, 1, 4}, {0, 0, 1, 0, 1, 2, 1, 0}},
               {{0, 1, 4}, {0, 1, 16}, {0, 0, 1, 0, 1, 2, 1, 0}},
               {{4, 12, 20}, {0, 50, 100}, {0, 6.25, 0, 0, 50, 6.25, 0, 0}}};
  for (const auto& [x, y, c] : cases) {
    Problem<T> p{x, 3, {y}, ZQ_BC_NOT_A_KNOT};
    EXPECT_EQ(this->fit_all(p).c[0], c);
    // Widths 1 and 3 cannot be put as a uniform grid. The other two cases are built again from
    // their end points alone, with nx still 3.
    if (x[1] - x[0] != x[2] - x[1]) continue;
    p.x = {x[0], x[2]};
    p.x_hint = ZQ_X_UNIFORM;
    EXPECT_EQ(this->fit_all(p).c[0], c);
  }
}

// One function ends elsewhere than it starts. Alone, threads leave out no other function.
TYPED_TEST(NaturalCubic, RefusesOpenPeriodicFunctions) {
  using T = TypeParam;
  core_set_threads(4);
  for (i64 nx : {2, 3, 4, 800}) {
    for (i64 y_hint : {ZQ_NO_HINT, ZQ_LAYOUT_COLUMNS}) {
      for (T last : {T(7), std::numeric_limits<T>::quiet_NaN()}) {
        auto p = rough_problem<TypeParam>(nx, 5, ZQ_BC_PERIODIC, false);
        p.y_hint = y_hint;
        p.y[3].back() = last;
        const auto got = this->fit_all(p);
        // With two or three breakpoints, open ends are refused only in the column layout;
        // otherwise the spline is built in spite of them.
        const bool taken = nx < 4 && y_hint != ZQ_LAYOUT_COLUMNS;
        EXPECT_EQ(got.status, taken ? ZQ_OK : ZQ_ERR_PERIODIC) << nx << " " << y_hint;
        for (int j = 0; j < 5; ++j) {
          const bool written = got.c[j].front() != Fit<T>::untouched;
          // At 800 breakpoints threads build the functions separately, so the four closed ones are
          // written although the call fails. At 4 breakpoints one open function keeps them all
          // from being written.
          EXPECT_EQ(written, taken || (nx == 800 && j != 3)) << nx << " " << y_hint << " " << j;
        }
      }
    }
  }
}

// The first failing check decides, and nothing is written.
TYPED_TEST(NaturalCubic, RefusesWhatItCannotBuild) {
  using T = TypeParam;
  const std::vector<Spoiled<T>> cases = {
      {"one breakpoint",
       [](SplineTask<T>& t) {
         // Where a case spoils two fields, the status shows which check comes first: here nx
         // before the layout.
         t.nx = 1;
         t.y_hint = 48;
       },
       ZQ_ERR_NX},
      {"two without a knot",
       [](SplineTask<T>& t) {
         t.nx = 2;
         t.bc_type = ZQ_BC_NOT_A_KNOT;
       },
       ZQ_ERR_NX},
      {"more than the solver counts", [](SplineTask<T>& t) { t.nx = i64(1) << 31; }, ZQ_ERR_NX},
      {"y hint",
       [](SplineTask<T>& t) {
         t.y_hint = 48;
         t.bc_type = 3;
       },
       ZQ_ERR_YHINT},
      {"condition",
       [](SplineTask<T>& t) {
         // A condition for the left end alone is no valid type, and this is reported before the
         // missing boundary values.
         t.bc_type = ZQ_BC_1ST_LEFT;
         t.bc = nullptr;
       },
       ZQ_ERR_BC_TYPE},
      {"boundary values",
       [](SplineTask<T>& t) {
         t.bc_type = ZQ_BC_2ND_1ST;
         t.bc = nullptr;
       },
       ZQ_ERR_BC},
      {"needed when periodic",
       [](SplineTask<T>& t) {
         t.bc_type = ZQ_BC_PERIODIC;
         t.bc = nullptr;
       },
       ZQ_ERR_BC},
      {"not needed when periodic",
       [](SplineTask<T>& t) {
         // With this type the null bc is accepted, so the build gets as far as comparing first and
         // last values, which differ.
         t.bc_type = ZQ_BC_PERIODIC;
         t.bc = nullptr;
         t.type = ZQ_TYPE_CUBIC;
       },
       ZQ_ERR_PERIODIC},
      {"a function without values", [](SplineTask<T>& t) { t.y[2] = nullptr; }, ZQ_ERR_Y},
      {"no coefficients", [](SplineTask<T>& t) { t.coeff = nullptr; }, ZQ_ERR_COEFF},
      {"coefficients of a quadratic", [](SplineTask<T>& t) { t.order = 3; }, ZQ_ERR_ORDER},
      {"memory", [](SplineTask<T>&) { core_fail_allocation(1); }, ZQ_ERR_NO_MEMORY},
      {"memory for threads",
       [](SplineTask<T>&) {
         // The 700 breakpoints of this problem are enough for threads to take part, so this
         // reaches an allocation that a serial build need not make.
         core_set_threads(3);
         core_fail_allocation(2);
       },
       ZQ_ERR_NO_MEMORY},
  };
  expect_statuses(rough_problem<TypeParam>(700, 3, ZQ_BC_FREE_END, false), natural, 4 * 699, cases);
  EXPECT_EQ(qor_zq_kernel_dZQNaturalCubicSpline1D(std::make_unique<SplineTask<double>>().get(), 0, 1, core_services()),
            ZQ_ERR_METHOD);
}

}  // namespace
