// Creating, editing, querying and deleting tasks.
#include <gtest/gtest.h>

#include <algorithm>
#include <limits>
#include <numeric>
#include <vector>

#include "core_controls.h"
#include "qor/zq_entries.h"

namespace {

// Both precisions' routines under one name. Lambdas call `edit`, and GCC 16 would warn if that were constexpr.
template <class T> struct Routines;
#define ZQ_ROUTINES(P, T)                                                                            \
  template <> struct Routines<T> {                                                                   \
    static constexpr auto create = qor_zq_kernel_##P##NewTask1D;                                     \
    static inline const auto edit = qor_zq_kernel_##P##EditPtr;                                      \
    static constexpr auto edit_index = qor_zq_kernel_##P##EditIdxPtr;                                \
    static constexpr auto edit_spline = qor_zq_kernel_##P##EditPPSpline1D;                           \
    static constexpr auto query = qor_zq_kernel_##P##QueryPtr;                                       \
    static constexpr auto query_index = qor_zq_kernel_##P##QueryIdxPtr;                              \
    static constexpr auto search = qor_zq_kernel_##P##ZQSearch1D;                                    \
    static constexpr struct {                                                                        \
      const char* name;                                                                              \
      ConstructionEntry<T>* entry;                                                                   \
      i64 order, bc_type;                                                                            \
    } constructions[] = {{"linear", qor_zq_kernel_##P##ZQLinearSpline1D, 2, 0},                      \
                         {"quadratic", qor_zq_kernel_##P##ZQQuadraticSpline1D, 3, ZQ_BC_QUADRATIC},  \
                         {"natural", qor_zq_kernel_##P##ZQNaturalCubicSpline1D, 4, ZQ_BC_FREE_END},  \
                         {"default", qor_zq_kernel_##P##ZQDefaultCubicSpline1D, 4, ZQ_BC_FREE_END},  \
                         {"Hermite", qor_zq_kernel_##P##ZQHermiteCubicSpline1D, 4, ZQ_BC_FREE_END}}; \
  };
ZQ_PRECISIONS(ZQ_ROUTINES)

template <class T> struct Task : testing::Test, Routines<T> {
  std::vector<T> x{0, 1, 2, 3, 4}, y = std::vector<T>(15), coeff = std::vector<T>(60);
  SplineTask<T>* task = nullptr;

  void open(i64 y_hint = 0, i32 wide = 1) {
    ASSERT_EQ(this->create(&task, 5, x.data(), 0, 3, y.data(), y_hint, wide), ZQ_OK);
  }
  i32 set(i64 attribute, i64 value) { return qor_zq_kernel_iEditVal(task, attribute, value); }
  i64 get(i64 attribute) {
    i64 value = -1;
    EXPECT_EQ(qor_zq_kernel_iQueryVal(task, attribute, &value), ZQ_OK);
    return value;
  }
  const T* place(i64 attribute, i64 function) {
    T* out = &y[14];
    EXPECT_EQ(this->query_index(task, attribute, function, &out), ZQ_OK);
    return out;
  }

  ~Task() {
    if (task) qor_zq_kernel_DeleteTask(&task);
    EXPECT_EQ(core_live_blocks(), 0);
  }
};
using Precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(Task, Precisions);

TYPED_TEST(Task, IsCheckedBeforeItIsCreated) {
  const TypeParam *const x = this->x.data(), *const none = nullptr;
  TypeParam* const y = this->y.data();
  struct {
    i64 nx;
    const TypeParam* x;
    i64 x_hint, ny;
    TypeParam* y;
    i64 y_hint;
    i32 status;
  } cases[] = {{1, none, 3, 0, y, 3, ZQ_ERR_NX},   {2, none, 3, 0, y, 3, ZQ_ERR_X},  {2, x, 3, 0, y, 3, ZQ_ERR_XHINT},
               {2, x, -1, 0, y, 3, ZQ_ERR_XHINT},  {2, x, 0, 0, y, 3, ZQ_ERR_NY},    {2, x, 0, -1, y, 0, ZQ_ERR_NY},
               {2, x, 0, 1, nullptr, 3, ZQ_ERR_Y}, {2, x, 0, 1, y, 3, ZQ_ERR_YHINT}, {2, x, 0, 1, y, 48, ZQ_ERR_YHINT},
               {2, x, 0, 0, nullptr, 0, ZQ_OK}};
  for (const auto& c : cases) {
    EXPECT_EQ(this->create(&this->task, c.nx, c.x, c.x_hint, c.ny, c.y, c.y_hint, 0), c.status);
    EXPECT_EQ(this->task != nullptr, c.status == ZQ_OK);
  }
  for (const i64 attribute : {ZQ_ATTR_Y, ZQ_ATTR_COEFF}) {  // which the last task lacks
    TypeParam* out = y;
    EXPECT_EQ(this->query(this->task, attribute, &out), ZQ_OK);
    EXPECT_EQ(out, nullptr);
  }
  SplineTaskHead* none_left = nullptr;
  EXPECT_EQ(qor_zq_kernel_DeleteTask(&none_left), ZQ_ERR_NULL_TASK);
}

TYPED_TEST(Task, FailsCleanlyWithoutMemory) {
  for (i64 k = 1; k <= 3; ++k) {
    core_fail_allocation(k);
    EXPECT_EQ(this->create(&this->task, 5, this->x.data(), 0, 3, this->y.data(), 0, 0), ZQ_ERR_NO_MEMORY);
    EXPECT_EQ(core_live_blocks(), k - 1);
    if (this->task) qor_zq_kernel_DeleteTask(&this->task);
  }
  this->open();
  for (auto edit : {+[](Task<TypeParam>& t) { return t.edit(t.task, ZQ_ATTR_Y, t.y.data()); },
                    +[](Task<TypeParam>& t) { return t.edit(t.task, ZQ_ATTR_COEFF, t.coeff.data()); },
                    +[](Task<TypeParam>& t) { return t.set(ZQ_ATTR_XHINT, ZQ_X_NON_UNIFORM); }}) {
    core_fail_allocation(1);
    EXPECT_EQ(edit(*this), ZQ_ERR_NO_MEMORY);
    EXPECT_EQ(edit(*this), ZQ_OK);
  }
  core_fail_allocation(1);
  EXPECT_EQ(this->set(ZQ_ATTR_NY, 4), ZQ_ERR_NO_MEMORY);
  EXPECT_EQ(this->get(ZQ_ATTR_NY), 3);
}

TYPED_TEST(Task, KnowsWhereEachFunctionLies) {
  auto *y = this->y.data(), *c = this->coeff.data();
  this->open();
  EXPECT_EQ(this->place(ZQ_ATTR_Y, 2), y + 10);
  EXPECT_EQ(this->place(ZQ_ATTR_COEFF, 2), nullptr);
  EXPECT_EQ(this->edit_index(this->task, ZQ_ATTR_COEFF, 2, c), ZQ_ERR_COEFF);

  struct {
    i64 order, type, hint, stride;
  } cases[] = {{4, 0, 0, 16}, {3, ZQ_TYPE_SUBBOTIN, 0, 15}, {3, ZQ_TYPE_STANDARD, ZQ_LAYOUT_COLUMNS, 12}};
  for (const auto& s : cases) {
    EXPECT_EQ(this->edit_spline(this->task, s.order, s.type, 0, nullptr, 0, nullptr, c, s.hint), ZQ_OK);
    EXPECT_EQ(this->place(ZQ_ATTR_COEFF, 2), c + 2 * s.stride);
    EXPECT_EQ(this->edit(this->task, ZQ_ATTR_COEFF, c + 1), ZQ_OK);
    EXPECT_EQ(this->place(ZQ_ATTR_COEFF, 1), c + 1 + s.stride);
  }
  EXPECT_EQ(this->edit_spline(this->task, 4, 0, 0, nullptr, 0, nullptr, c, ZQ_LAYOUT_SEPARATE), ZQ_OK);
  EXPECT_EQ(this->edit_index(this->task, ZQ_ATTR_COEFF, 1, c + 7), ZQ_OK);
  EXPECT_EQ(this->edit_spline(this->task, 4, 0, 0, nullptr, 0, nullptr, nullptr, ZQ_LAYOUT_SEPARATE), ZQ_OK);
  EXPECT_EQ(this->place(ZQ_ATTR_COEFF, 1), c + 7);  // null keeps what is there
  EXPECT_EQ(this->edit_index(this->task, ZQ_ATTR_COEFF, 3, c), ZQ_ERR_INDEX);
  EXPECT_EQ(this->edit_index(this->task, ZQ_ATTR_COEFF, 1, nullptr), ZQ_ERR_COEFF);
}

// More functions, or other layouts, never leave an array too short to be read or written.
TYPED_TEST(Task, MakesRoomForMoreFunctions) {
  auto *y = this->y.data(), *c = this->coeff.data();
  this->open(ZQ_LAYOUT_COLUMNS);
  EXPECT_EQ(this->edit_index(this->task, ZQ_ATTR_Y, 9, y), ZQ_ERR_YHINT);
  EXPECT_EQ(this->set(ZQ_ATTR_YHINT, 0), ZQ_OK);
  EXPECT_EQ(this->place(ZQ_ATTR_Y, 2), y + 10);

  EXPECT_EQ(this->edit_spline(this->task, 2, 0, 0, nullptr, 0, nullptr, c, ZQ_LAYOUT_SEPARATE), ZQ_OK);
  EXPECT_EQ(this->edit_index(this->task, ZQ_ATTR_COEFF, 2, c + 1), ZQ_OK);
  EXPECT_EQ(this->set(ZQ_ATTR_NY, 1000), ZQ_OK);
  EXPECT_EQ(this->place(ZQ_ATTR_COEFF, 2), c + 1);
  EXPECT_EQ(this->place(ZQ_ATTR_COEFF, 999), nullptr);
  EXPECT_EQ(this->edit_index(this->task, ZQ_ATTR_COEFF, 999, c + 2), ZQ_OK);
  EXPECT_EQ(this->place(ZQ_ATTR_COEFF, 999), c + 2);
}

TYPED_TEST(Task, ChecksAndKeepsItsValues) {
  this->open();
  struct {
    i64 attribute;
    std::vector<i64> good, bad;
    i32 error;
  } cases[] = {{ZQ_ATTR_NX, {2, 5}, {1, -4}, ZQ_ERR_NX},
               {ZQ_ATTR_XHINT, {0, 1, 2, 4}, {3, 5, -1}, ZQ_ERR_XHINT},
               {ZQ_ATTR_NY, {1, 3}, {0, -1}, ZQ_ERR_NY},
               {ZQ_ATTR_YHINT, {0, 16, 32, 128}, {1, 48, 64, -1}, ZQ_ERR_YHINT},
               {ZQ_ATTR_ORDER, {0, 7}, {-1}, ZQ_ERR_ORDER},
               {ZQ_ATTR_TYPE, {0, 5, 9}, {6, 7, 8, 10, -1}, ZQ_ERR_TYPE},
               {ZQ_ATTR_IC_TYPE, {0, 2, 8, 12}, {3, 4, 16}, ZQ_ERR_IC_TYPE},
               {ZQ_ATTR_BC_TYPE, {0, 64}, {-1}, ZQ_ERR_BC_TYPE},
               {ZQ_ATTR_COEFF_HINT, {0, 16, 32, 128}, {1, 256}, ZQ_ERR_COEFF_HINT},
               {ZQ_ATTR_FLAG, {0, 1}, {2, -1}, ZQ_ERR_FLAG_VALUE}};
  for (const auto& c : cases) {
    for (i64 value : c.good) {
      EXPECT_EQ(this->set(c.attribute, value), ZQ_OK) << c.attribute << ' ' << value;
      EXPECT_EQ(this->get(c.attribute), value);
    }
    for (i64 value : c.bad) EXPECT_EQ(this->set(c.attribute, value), c.error) << c.attribute << ' ' << value;
    EXPECT_EQ(this->get(c.attribute), c.good.back());
  }
  for (i64 attribute : {0, 5, 13, 24}) {
    i64 value = 0;
    EXPECT_EQ(this->set(attribute, 1), ZQ_ERR_ATTRIBUTE);
    EXPECT_EQ(qor_zq_kernel_iQueryVal(this->task, attribute, &value), ZQ_ERR_ATTRIBUTE);
  }
}

TYPED_TEST(Task, TellsIntegersInTheCallersWidth) {
  this->open(0, 0);
  i32 values[2] = {-7, -7};
  EXPECT_EQ(qor_zq_kernel_iQueryVal(this->task, ZQ_ATTR_NX, values), ZQ_OK);
  EXPECT_EQ(values[0], 5);
  EXPECT_EQ(values[1], -7);
}

TYPED_TEST(Task, ChecksTheDescriptionOfASpline) {
  this->open();
  auto* v = this->y.data();
  struct {
    i64 order, type, bc_type;
    bool bc;
    i64 ic_type;
    bool ic;
    i32 status;
  } cases[] = {{-1, 0, 0, 0, 0, 0, ZQ_ERR_ORDER},      {4, -1, 0, 0, 0, 0, ZQ_ERR_TYPE},
               {4, 7, ZQ_BC_PERIODIC, 0, 0, 0, ZQ_OK}, {4, 0, ZQ_BC_1ST_1ST, 0, 0, 0, ZQ_ERR_BC},
               {4, 0, ZQ_BC_1ST_1ST, 1, 8, 1, ZQ_OK},  {4, 0, 0, 0, 8, 0, ZQ_ERR_IC},
               {4, 0, 0, 0, 0, 1, ZQ_ERR_IC_TYPE}};
  for (const auto& c : cases) {
    EXPECT_EQ(this->edit_spline(this->task, c.order, c.type, c.bc_type, c.bc ? v : nullptr, c.ic_type,
                                c.ic ? v : nullptr, nullptr, 0),
              c.status);
  }
}

TYPED_TEST(Task, HandsItsPointersBack) {
  this->open();
  for (i64 attribute : {ZQ_ATTR_X, ZQ_ATTR_Y, ZQ_ATTR_IC, ZQ_ATTR_BC, ZQ_ATTR_COEFF}) {
    TypeParam* out = nullptr;
    EXPECT_EQ(this->edit(this->task, attribute, this->coeff.data() + attribute), ZQ_OK);
    EXPECT_EQ(this->query(this->task, attribute, &out), ZQ_OK);
    EXPECT_EQ(out, this->coeff.data() + attribute);
    EXPECT_LT(this->edit(this->task, attribute, nullptr), 0);
  }
  EXPECT_EQ(this->edit(this->task, 6, this->coeff.data()), ZQ_ERR_ATTRIBUTE);
  EXPECT_EQ(this->query(this->task, ZQ_ATTR_X, nullptr), ZQ_ERR_NULL_OUTPUT);
  EXPECT_EQ(this->query_index(this->task, ZQ_ATTR_Y, 0, nullptr), ZQ_ERR_NULL_OUTPUT);
  EXPECT_EQ(qor_zq_kernel_iQueryVal(this->task, ZQ_ATTR_NX, nullptr), ZQ_ERR_NULL_OUTPUT);
}

TYPED_TEST(Task, TellsAndChangesOnlyTheFunctionsThatItHas) {
  this->open(ZQ_LAYOUT_COLUMNS);
  struct {
    i64 attribute, function;
    i32 status;
  } cases[] = {{ZQ_ATTR_COEFF, -1, ZQ_ERR_INDEX},
               {ZQ_ATTR_COEFF, 3, ZQ_ERR_INDEX},
               {ZQ_ATTR_X, 0, ZQ_ERR_ATTRIBUTE},
               {ZQ_ATTR_Y, 0, ZQ_ERR_YHINT}};
  for (const auto& [attribute, function, status] : cases) {
    TypeParam* out = nullptr;
    EXPECT_EQ(this->edit_index(this->task, attribute, function, this->y.data()), status);
    EXPECT_EQ(this->query_index(this->task, attribute, function, &out), status);
  }
}

TYPED_TEST(Task, MustExistToBeEditedOrQueried) {
  SplineTask<TypeParam>* const none = nullptr;
  TypeParam* v = this->y.data();
  i64 value = 0;
  EXPECT_EQ(this->edit(none, ZQ_ATTR_X, v), ZQ_ERR_NULL_TASK);
  EXPECT_EQ(this->edit_index(none, ZQ_ATTR_Y, 0, v), ZQ_ERR_NULL_TASK);
  EXPECT_EQ(this->edit_spline(none, 4, 0, 0, nullptr, 0, nullptr, v, 0), ZQ_ERR_NULL_TASK);
  EXPECT_EQ(qor_zq_kernel_iEditVal(none, ZQ_ATTR_NX, 2), ZQ_ERR_NULL_TASK);
  EXPECT_EQ(this->query(none, ZQ_ATTR_X, &v), ZQ_ERR_NULL_TASK);
  EXPECT_EQ(this->query_index(none, ZQ_ATTR_Y, 0, &v), ZQ_ERR_NULL_TASK);
  EXPECT_EQ(qor_zq_kernel_iQueryVal(none, ZQ_ATTR_NX, &value), ZQ_ERR_NULL_TASK);
}

// The table that hybrid searches read.
TYPED_TEST(Task, BracketsTheBreakpointsOfEachBucket) {
  this->open();
  EXPECT_EQ(this->task->bucket_count, 16);
  EXPECT_EQ(this->task->bucket_scale, 4);
  const std::vector<std::pair<i64, i64>> expected{{0, 1}, {0, 1}, {0, 1}, {0, 1}, {0, 2}, {1, 2},
                                                  {1, 2}, {1, 2}, {1, 3}, {2, 3}, {2, 3}, {2, 3},
                                                  {2, 4}, {3, 4}, {3, 4}, {3, 4}, {3, 4}};
  for (i64 k = 0; k <= 16; ++k) {
    EXPECT_EQ(std::pair(this->task->bucket_table[k].lo, this->task->bucket_table[k].hi), expected[k]) << k;
  }
}

// Expects a site in every interval, and one beyond them, to get the right cells.
template <class T> void expect_right_cells(const SplineTask<T>* task, const std::vector<T>& x) {
  std::vector<T> sites = x;
  for (std::size_t i = 0; i + 1 < x.size(); ++i) sites[i] += (x[i + 1] - x[i]) / 2;
  sites.back() += 1;
  std::vector<i32> cells(x.size()), expected(x.size());
  std::iota(expected.begin(), expected.end(), 1);
  EXPECT_EQ(Routines<T>::search(task, 0, std::ssize(x), sites.data(), 0, nullptr, cells.data(), nullptr, nullptr,
                                core_services()),
            ZQ_OK);
  EXPECT_EQ(cells, expected);
}

// Searches stay right, and inside the breakpoints, when an edit leaves the table behind.
TYPED_TEST(Task, IsSearchedRightAfterEdits) {
  using T = TypeParam;
  std::vector<T> even(100), squares(300);
  std::iota(even.begin(), even.end(), T(0));
  for (i64 i = 0; i < 300; ++i) squares[i] = T(i * i);
  const std::vector<T> first_squares(squares.begin(), squares.begin() + 100);
  ASSERT_EQ(this->create(&this->task, 100, even.data(), 0, 0, nullptr, 0, 0), ZQ_OK);
  expect_right_cells(this->task, even);
  EXPECT_EQ(this->edit(this->task, ZQ_ATTR_X, squares.data()), ZQ_OK);
  expect_right_cells(this->task, first_squares);
  EXPECT_EQ(this->set(ZQ_ATTR_XHINT, ZQ_X_NON_UNIFORM), ZQ_OK);
  EXPECT_NE(this->task->bucket_table, nullptr);
  expect_right_cells(this->task, first_squares);
  EXPECT_EQ(this->set(ZQ_ATTR_NX, 300), ZQ_OK);
  expect_right_cells(this->task, squares);
  EXPECT_EQ(this->set(ZQ_ATTR_XHINT, ZQ_X_NON_UNIFORM), ZQ_OK);
  EXPECT_EQ(this->set(ZQ_ATTR_NX, 100), ZQ_OK);
  expect_right_cells(this->task, first_squares);
}

// A construction finds out that the caller has written new breakpoints over the old ones.
TYPED_TEST(Task, IsSearchedRightOnceConstructedOnMovedBreakpoints) {
  using T = TypeParam;
  const struct {
    const char* name;
    T (*move)(T i, T begin, T end);  // breakpoint i, which was at i; `some` lie between begin and end
  } moves[] = {
      {"all stretched", [](T i, T, T) { return 2 * i; }},
      {"all shrunk", [](T i, T, T) { return i / 8; }},
      {"the first moved", [](T i, T, T) { return i ? i : -50; }},
      {"some moved down", [](T i, T begin, T end) { return begin < i && i < end ? begin + (i - begin) / 128 : i; }},
      {"some moved up", [](T i, T begin, T end) { return begin < i && i < end ? end - (end - i) / 128 : i; }}};
  for (const auto& [nx, x_hint] : {std::pair{34, ZQ_NO_HINT}, {64, ZQ_X_NON_UNIFORM}, {1000, ZQ_NO_HINT}}) {
    std::vector<T> x(nx), y(nx), c(4 * nx), given(nx);
    for (const auto& construct : this->constructions) {
      for (const auto& [name, move] : moves) {
        for (i64 begin = 0; begin < nx; begin += nx / 20) {
          SCOPED_TRACE(testing::Message()
                       << construct.name << ", " << nx << " breakpoints, " << name << " from " << begin);
          std::iota(x.begin(), x.end(), T(0));
          ASSERT_EQ(this->create(&this->task, nx, x.data(), x_hint, 1, y.data(), 0, 0), ZQ_OK);
          ASSERT_EQ(this->edit_spline(this->task, construct.order, 0, construct.bc_type, given.data(), ZQ_IC_1ST,
                                      given.data(), c.data(), 0),
                    ZQ_OK);
          for (i64 i = 0; i < nx; ++i) x[i] = move(T(i), T(begin), T(begin + nx / 10));
          ASSERT_EQ(construct.entry(this->task, 0, ZQ_METHOD_DEFAULT, core_services()), ZQ_OK);
          expect_right_cells(this->task, x);
          qor_zq_kernel_DeleteTask(&this->task);
        }
      }
    }
  }
}

// Breakpoints out of order, equal or no numbers have no cells, but nothing outside the arrays is touched.
TYPED_TEST(Task, SurvivesBreakpointsWithoutOrder) {
  const TypeParam nan = std::numeric_limits<TypeParam>::quiet_NaN();
  std::vector<i64> cells(40);
  for (std::vector<TypeParam> x :
       {std::vector<TypeParam>(40, 1), std::vector<TypeParam>(40, nan), {9, 1, nan, 50, -70, 2}}) {
    x.resize(40, 10);
    ASSERT_EQ(this->create(&this->task, 40, x.data(), 0, 0, nullptr, 0, 1), ZQ_OK);
    EXPECT_EQ(this->search(this->task, 0, 40, x.data(), 0, nullptr, cells.data(), nullptr, nullptr, core_services()),
              ZQ_OK);
    EXPECT_TRUE(std::ranges::all_of(cells, [](i64 cell) { return cell >= 0 && cell <= 40; }));
    qor_zq_kernel_DeleteTask(&this->task);
  }
}

}  // namespace
