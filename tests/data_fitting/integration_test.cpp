// Integration of whole tasks, beside the exact integrals of their pieces. However the same integrals are asked for,
// they are the same.
#include <atomic>

#include "data_fitting/integration/integr_thread_block.h"
#include "spline_task.h"

namespace {

// For each precision, pastes its letter into the kernel's name and overloads integrate() on the
// argument type, so that the templates below call the right kernel by T alone. The services go
// last, the same for all calls made this way.
#define ZQ_OVERLOADS(P, T)                                                                                            \
  i32 integrate(const IntegrArguments<T>& a) {                                                                        \
    return qor_zq_kernel_##P##ZQIntegrate1D(a.task, a.method, a.nlim, a.llim, a.llim_hint, a.rlim, a.rlim_hint,       \
                                            a.ldata_hint, a.rdata_hint, a.r, a.r_hint, a.le_cb, a.le_params, a.re_cb, \
                                            a.re_params, a.i_cb, a.i_params, a.search_cb, a.search_params,            \
                                            lent_services());                                                         \
  }
ZQ_PRECISIONS(ZQ_OVERLOADS)

enum Knotted { NO_KNOTS, MIDPOINTS, GIVEN = ZQ_IC_KNOTS, EVEN = ZQ_IC_UNIFORM_KNOTS };
// An order counts the coefficients of a piece. Order 0 stands for steps, which have no
// coefficients and take their values from y. The knots go to the task as its ic_type, so GIVEN and
// EVEN must keep the numbers of the hints they are set to.
struct Kind {
  i64 order, type;
  Knotted knots = NO_KNOTS;
  bool steps() const { return order == 0; }
};
constexpr Kind kinds[] = {{2, 99},
                          {3, ZQ_TYPE_STANDARD},
                          {3, ZQ_TYPE_SUBBOTIN, MIDPOINTS},
                          {3, ZQ_TYPE_SUBBOTIN, GIVEN},
                          {3, ZQ_TYPE_SUBBOTIN, EVEN},
                          {4, 9},
                          {6, 0},
                          {0, ZQ_TYPE_STEP_LEFT},
                          {0, ZQ_TYPE_STEP_RIGHT}};

// An integral in extended precision, the sum of the sizes of its terms, and what changes when the ends of its pieces
// move by their own size.
struct Exact {
  // The size bounds what rounding may do even where the terms cancel and the value comes out near
  // zero. A tolerance relative to the value would be far too strict there.
  long double value = 0, size = 0, shift = 0;
};

template <class T> using Pairs = std::pair<std::vector<T>, std::vector<T>>;

// A task with some spline, and calls of its integration.
template <class T> class Spline : public PatternlessSpline<T> {
  using Base = PatternlessSpline<T>;
  // The task points into this vector, so it has to live as long as the spline and must not grow
  // once the task has its pointer.
  std::vector<T> knots_;
  std::vector<long double> ends_;  // where one piece ends and the next one begins
  // Whether the ends come from arithmetic rather than straight from x. The kernel may then round
  // them otherwise, and expect_exact() allows for the shift too.
  bool ends_computed_;

 public:
  using Base::nx, Base::ny, Base::order, Base::task, Base::breakpoint, Base::last;
  IntegrArguments<T> call{};  // all but limits and results

  // Works out where the pieces end apart from the kernel, which gets just the task. The exact
  // integrals rest on these ends.
  Spline(i64 nx, i64 ny, Kind kind, bool uniform = false) : Base(nx, ny, kind.order, kind.type, uniform) {
    const i64 first = kind.type == ZQ_TYPE_STEP_LEFT ? 0 : 1;
    // With 5 breakpoints, steps to the left have their ends at breakpoints 0 to 3, steps to the
    // right at 1 to 4, and splines with knots between each two neighbours, 4 ends and 5 pieces in
    // each case. The others end at breakpoints 1 to 3, which makes 4 pieces.
    for (i64 i = first; i < first + nx - (kind.steps() || kind.knots ? 1 : 2); ++i) {
      // Without knots both terms take breakpoint i itself, so that i = 0 for steps to the left
      // doesn't reach before the first one.
      const T middle = T(0.5) * (breakpoint(i - (kind.knots != NO_KNOTS)) + breakpoint(i));
      ends_.push_back(kind.knots ? middle : at(i));
    }
    // Makes nx + 1 knots: the two outer breakpoints, and one between each two neighbours at 0.7 of
    // the way. Being off the middle, they tell whether the kernel uses them or midpoints of its
    // own.
    if (kind.knots == GIVEN) {
      knots_ = {breakpoint(0)};
      for (i64 i = 1; i < nx; ++i) knots_.push_back(T(0.3) * breakpoint(i - 1) + T(0.7) * breakpoint(i));
      knots_.push_back(last());
      // The outer knots bound the spline, but no piece ends there, as the first and the last piece
      // go on outwards.
      ends_.assign(knots_.begin() + 1, knots_.end() - 1);
    } else if (kind.knots == EVEN) {
      // The task gets two knots, the first and the last midpoint, and those between are spread
      // evenly. So the ends found above are replaced, even on an uneven grid.
      knots_ = {T(ends_.front()), T(ends_.back())};
      // The last end is read in each round and written in the last one, where it gets its own
      // value again. With 2 breakpoints there is one end, and the divisor of 1 keeps 0 / 0 away.
      for (i64 i = 0; i < nx - 1; ++i) ends_[i] = knots_[0] + i * (ends_.back() - knots_[0]) / std::max<i64>(nx - 2, 1);
    }
    ends_computed_ = uniform || kind.knots;
    // With midpoints the task gets a null pointer here, since the kernel needs no positions from
    // the caller for them.
    task->ic = knots_.empty() ? nullptr : knots_.data();
    task->ic_type = kind.knots;
    reset();
  }
  // Drops the hints, callbacks and results of earlier calls but keeps the task, whose own hints
  // stay as they are.
  void reset() {
    call = {};
    call.task = task;
  }

  // A uniform grid holds just its two ends in x, so the position comes from the step, unrounded to
  // T. The hint is read at each call, so a test may change it after the spline is made.
  long double at(i64 i) const {
    return task->x_hint == ZQ_X_UNIFORM ? task->x[0] + (long double)(i)*uniform_step(task->x, nx) : task->x[i];
  }

  // Cuts the range at the ends of the pieces and adds up the antiderivative of each. It reads the
  // task as it is now, so it follows a test that changes coefficients, values or their layout.
  Exact exact(i64 function, T from, T to) const {
    if (from > to) {
      const Exact swapped = exact(function, to, from);
      // The sign changes with the order of the limits, but size and shift are magnitudes and stay
      // positive.
      return {-swapped.value, swapped.size, swapped.shift};
    }
    Exact sum;
    for (std::size_t k = 0; k <= ends_.size(); ++k) {
      // The first piece has no bound on its left and the last none on its right, so limits outside
      // continue them. With ends 1, 2, 3 and a range from 0.5 to 2.5, the pieces give 0.5 to 1, 1
      // to 2 and 2 to 2.5. The last one would run from 3 to 2.5 and is skipped.
      const long double begin = k == 0 ? from : std::max<long double>(from, ends_[k - 1]);
      const long double end = k == ends_.size() ? to : std::min<long double>(to, ends_[k]);
      if (begin > end) continue;
      // In columns, the values of all functions at one breakpoint lie side by side, so the next
      // value of the same function is ny further on.
      const T* const y = task->y_hint == ZQ_LAYOUT_COLUMNS ? task->y[0] + k * ny + function : task->y[function] + k;
      const T* const c = order ? task->coeff[function] + k * order : y;
      // An end that moves by a rounding of its own size changes the integral by about that much
      // times the function there, for which the constant term stands in.
      sum.shift += std::abs(c[0]) * (std::abs(begin) + std::abs(end));
      long double s = 1, t = 1;
      // s and t are the powers of both limits' distances from the breakpoint. With coefficients 2
      // and 3 and distances 1 and 3, the terms are 2 * (3 - 1) = 4 and 3 * (9 - 1) / 2 = 12, so 16
      // in all, with a size of 8 + 15 = 23. Steps go through once: value times width.
      for (i64 i = 0; i < std::max<i64>(order, 1); ++i) {
        s *= begin - at(k);
        t *= end - at(k);
        sum.value += c[i] * (t - s) / (i + 1);
        sum.size += std::abs(c[i]) * (std::abs(t) + std::abs(s)) / (i + 1);
      }
    }
    return sum;
  }

  // Both sides ascend, and change places twice. The first pair lies left of the breakpoints, and the last one right.
  Pairs<T> pairs(i64 n) const {
    Pairs<T> pairs = {this->sites(n), this->sites(n)};
    // This line crosses the first limits at 1.125: a left limit of 0 gets 0.9 on its right, and
    // one of 2 gets 1.3, so that there are ascending and descending pairs.
    for (T& limit : pairs.second) limit = T(0.9) + T(0.2) * limit;
    pairs.second.front() = -2;
    // With a single pair this is the same limit as the one above, and 4 stays.
    pairs.second.back() = 4;
    return pairs;
  }

  // The results function by function, from whatever layout the call asks for.
  Rows<T> operator()(const Pairs<T>& pairs, i32 status = ZQ_OK) {
    const i64 n = i64(pairs.first.size());
    // One element more than there are results, to catch writing past them. The filling also shows
    // which results a failed call has left alone.
    std::vector<T> r(n * ny + 1, T(-77));
    // The call keeps these pointers after the vectors are gone. That does no harm as long as calls
    // go through here, where they are set anew.
    call.nlim = n;
    call.llim = pairs.first.data();
    call.rlim = pairs.second.data();
    call.r = r.data();
    EXPECT_EQ(integrate(call), status);
    EXPECT_EQ(r.back(), T(-77));
    const bool by_function = call.r_hint == ZQ_INTEGRALS_FUNCTION_PAIR || call.r_hint == ZQ_LAYOUT_SEPARATE;
    Rows<T> rows(ny);
    for (i64 j = 0; j < ny; ++j) {
      // With 2 functions and 3 pairs, the first result of function 1 is element 3 function by
      // function, and element 1 pair by pair.
      for (i64 i = 0; i < n; ++i) rows[j].push_back(r[by_function ? j * n + i : i * ny + j]);
    }
    return rows;
  }

  // Stops at the first wrong integral, but a failed ASSERT leaves just this function. So callers
  // wrap it in ASSERT_NO_FATAL_FAILURE if they are to stop too.
  void expect_exact(const Rows<T>& r, const Pairs<T>& pairs) const {
    for (i64 j = 0; j < ny; ++j) {
      for (std::size_t i = 0; i < r[j].size(); ++i) {
        const Exact wanted = exact(j, pairs.first[i], pairs.second[i]);
        // The allowance grows with the number of pieces that may be summed: 10 epsilons of the
        // size for 2 breakpoints, 15 for 20 and 60 for 200.
        const long double rounding =
            std::numeric_limits<T>::epsilon() * ((10 + nx / 4) * wanted.size + (ends_computed_ ? wanted.shift : 0));
        ASSERT_NEAR(double(r[j][i]), double(wanted.value), double(rounding))
            << "function " << j << " from " << pairs.first[i] << " to " << pairs.second[i];
      }
    }
  }
};

template <class T> class Integration : public testing::Test {
 protected:
  // The number of threads and the shuffling are global and would carry over into the next test.
  // The splines of a test are gone by now, so a block still alive was leaked.
  ~Integration() {
    core_set_threads(0);
    core_shuffle_items(false);
    EXPECT_EQ(core_live_blocks(), 0);
  }
};
using Precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(Integration, Precisions);

// One thread without hints gives the results to compare with, once they are checked against the
// exact integrals. Threads, layouts and hints must then give the same numbers to the last bit.
TYPED_TEST(Integration, IsExactToRoundingByEveryWay) {
  using T = TypeParam;
  struct Way {
    const char* name;
    i64 threads = 1, r_hint = 0, limit_hint = 0, x_hint = 0;
    bool peaks = false;
  };
  const Way ways[] = {
      {.name = "threads", .threads = 2},
      {.name = "more threads, by function", .threads = 8, .r_hint = ZQ_INTEGRALS_FUNCTION_PAIR},
      {.name = "sorted", .r_hint = ZQ_INTEGRALS_PAIR_FUNCTION, .limit_hint = ZQ_SITES_SORTED},
      {.name = "sorted on threads", .threads = 3, .r_hint = ZQ_LAYOUT_SEPARATE, .limit_hint = ZQ_SITES_SORTED},
      {.name = "quasi-uniform", .threads = 2, .x_hint = ZQ_X_QUASI_UNIFORM},
      {.name = "peaks", .threads = 4, .peaks = true},
  };
  core_shuffle_items(true);
  for (const Kind& kind : kinds) {
    for (const bool uniform : {false, true}) {
      // Two breakpoints make the smallest grid, a single interval without inner breakpoints. The
      // larger counts of pairs are enough for several blocks of 128.
      for (const auto& [nx, n] : {std::pair{2, 1}, {20, 300}, {200, 1100}}) {
        SCOPED_TRACE(testing::Message() << "order " << kind.order << ", type " << kind.type << ", knots " << kind.knots
                                        << ", uniform " << uniform << ", " << nx << " breakpoints");
        Spline<T> spline(nx, 2, kind, uniform);
        const Pairs<T> pairs = spline.pairs(n);
        core_set_threads(1);
        const Rows<T> expected = spline(pairs);
        ASSERT_NO_FATAL_FAILURE(spline.expect_exact(expected, pairs));
        for (const Way& way : ways) {
          SCOPED_TRACE(way.name);
          // The last number follows the grid: 40 and 160 for 200 breakpoints.
          const T left_peak[] = {0, 1, 0, 0, T(nx) / 5}, right_peak[] = {0, 1, 0, 0, T(nx) * T(0.8)};
          // Each way sets all that another one may have changed, so the order of the ways doesn't
          // matter.
          core_set_threads(way.threads);
          spline.call.r_hint = way.r_hint;
          spline.call.llim_hint = spline.call.rlim_hint = way.limit_hint;
          spline.call.ldata_hint = way.peaks ? left_peak : nullptr;
          spline.call.rdata_hint = way.peaks ? right_peak : nullptr;
          // A uniform grid has just two numbers in x. Another hint would make the kernel read
          // breakpoints that aren't there, so the hint of the way goes to uneven grids alone.
          spline.task->x_hint = uniform ? ZQ_X_UNIFORM : way.x_hint;
          if (way.peaks) {
            // Peaks bring in integrals summed beforehand, so the additions come in another order.
            // The results are as exact, but not the same to the last bit.
            ASSERT_NO_FATAL_FAILURE(spline.expect_exact(spline(pairs), pairs));
          } else {
            ASSERT_EQ(spline(pairs), expected);
          }
        }
      }
    }
  }
}

TYPED_TEST(Integration, ChangesItsSignWithTheOrderOfLimits) {
  using T = TypeParam;
  for (const Kind& kind : kinds) {
    for (const bool uniform : {false, true}) {
      Spline<T> spline(20, 1, kind, uniform);
      const Pairs<T> pairs = spline.pairs(300);
      // The same pairs with their sides exchanged, so that each result should be the other one's
      // negative.
      const std::vector<T> r = spline(pairs)[0], swapped = spline({pairs.second, pairs.first})[0];
      for (std::size_t i = 0; i < r.size(); ++i) {
        // Between uneven breakpoints, it isn't always the same limit's term that is rounded.
        const double rounding = uniform ? 0 : 2 * std::numeric_limits<T>::epsilon();
        const double size = double(spline.exact(0, pairs.first[i], pairs.second[i]).size);
        EXPECT_NEAR(swapped[i], -r[i], rounding * size) << "order " << kind.order << ", type " << kind.type;
      }
    }
  }
}

TYPED_TEST(Integration, SpacesLimitsBetweenTheirEnds) {
  using T = TypeParam;
  Spline<T> spline(20, 1, {4, 0});
  const T last = T(2.7);
  // Counts on both sides of a block of 128, and the two smallest: with 1 there is no second end,
  // with 2 nothing lies between.
  for (const i64 n : {1, 2, 20, 128, 129, 178, 700}) {
    Pairs<T> ends = {std::vector<T>(n, T(NAN)), spline.sites(n)}, spaced = ends;  // nothing but the ends is read
    ends.first[0] = spaced.first[0] = -1;
    // Has to round just as the kernel does, since the results are compared for equality: each
    // limit comes from its index with a single rounding, not from the limit before it.
    for (i64 i = 1; i < n - 1; ++i) spaced.first[i] = std::fma(T(i), (last + 1) / T(n - 1), T(-1));
    // The last limit is the given end itself rather than a computed one. For 20 limits, the hinted
    // call finds it in element 1, and the plain one in element 19.
    if (n > 1) ends.first[1] = spaced.first[n - 1] = last;
    core_set_threads(n % 2 ? 1 : 3);
    spline.reset();
    const Rows<T> expected = spline(spaced);
    spline.call.llim_hint = ZQ_SITES_UNIFORM;
    EXPECT_EQ(spline(ends), expected) << n;
    // The same again with the spaced limits on the right. The reset before each plain call takes
    // away the hint for the other side.
    std::swap(ends.first, ends.second);
    std::swap(spaced.first, spaced.second);
    spline.reset();
    const Rows<T> swapped = spline(spaced);
    spline.call.rlim_hint = ZQ_SITES_UNIFORM;
    EXPECT_EQ(spline(ends), swapped) << n;
  }
}

// A callback for one part of each pair. It integrates exactly, and checks what it is asked for.
enum Side { LEFT, INSIDE, RIGHT };
// Serves as the parameters of its own callback, so it has to outlive the calls it is set for. It
// gives the exact integral of its part, and the whole can then be compared as if the kernel had
// done it all.
template <class T> struct Part {
  const Spline<T>* spline;
  Side side;
  i32 status = 0;
  // Callbacks may run on several threads at once.
  std::atomic<i64> calls = 0;

  static i32 call(i64* n, const i64* a_cell, const T* a, const i64* b_cell, const T* b, T* r, void* params, void*) {
    Part& part = *static_cast<Part*>(params);
    const Spline<T>& spline = *part.spline;
    const T first = spline.breakpoint(0), last = spline.breakpoint(spline.nx - 1);
    // Cells count from 1 inside the grid, so 0 lies before the first breakpoint and nx after the
    // last one.
    const i64 outer_cell = part.side == LEFT ? 0 : spline.nx;
    EXPECT_EQ(*n, 1);
    // Holds for descending pairs too: a callback gets its part in ascending order, and the sign is
    // the kernel's to apply.
    EXPECT_LE(*a, *b);
    EXPECT_TRUE(part.side == INSIDE ? *a_cell <= *b_cell : *a_cell == outer_cell && *b_cell == outer_cell);
    EXPECT_TRUE(part.side == LEFT ? *b <= first : part.side == RIGHT ? *a >= last : first <= *a && *b <= last);
    // One pair per call, so r takes one number for each function.
    for (i64 j = 0; j < spline.ny; ++j) r[j] = T(spline.exact(j, *a, *b).value);
    ++part.calls;
    return part.status;
  }
};
// A null part removes its callback. Tests with a part of shorter life than the spline must set the
// callbacks again before the next call.
template <class T> void set_callbacks(IntegrArguments<T>& call, Part<T>* left, Part<T>* inside, Part<T>* right) {
  call.le_cb = left ? Part<T>::call : nullptr;
  call.i_cb = inside ? Part<T>::call : nullptr;
  call.re_cb = right ? Part<T>::call : nullptr;
  call.le_params = left;
  call.i_params = inside;
  call.re_params = right;
}

TYPED_TEST(Integration, SendsEachPartOfAPairToItsCallback) {
  using T = TypeParam;
  for (const Kind& kind : kinds) {
    for (const auto& [uniform, nx] : {std::pair{false, 100}, {true, 40}, {true, 2}}) {
      Spline<T> spline(nx, 5, kind, uniform);
      // The bits choose the callbacks: 1 for left, 2 for inside, 4 for right. A set of 5 has the
      // outer parts called back and leaves the inside to the kernel.
      for (int set = 1; set < 8; ++set) {
        SCOPED_TRACE(testing::Message() << "order " << kind.order << ", type " << kind.type << ", knots " << kind.knots
                                        << ", uniform " << uniform << ", callbacks " << set);
        const Pairs<T> pairs = spline.pairs(300);
        Part<T> left{&spline, LEFT}, inside{&spline, INSIDE}, right{&spline, RIGHT};
        set_callbacks(spline.call, set & 1 ? &left : nullptr, set & 2 ? &inside : nullptr, set & 4 ? &right : nullptr);
        core_set_threads(set % 2 ? 1 : 4);
        // Sets 3 and 6 ask for separate functions. As odd sets run on one thread, each layout
        // meets both one and four threads.
        spline.call.r_hint = set % 3 ? ZQ_INTEGRALS_PAIR_FUNCTION : ZQ_LAYOUT_SEPARATE;
        ASSERT_NO_FATAL_FAILURE(spline.expect_exact(spline(pairs), pairs));
        // The pairs reach beyond both ends, so each callback that is set has something to do, and
        // one that isn't must stay at zero.
        EXPECT_EQ(left.calls > 0, (set & 1) != 0);
        EXPECT_EQ(inside.calls > 0, (set & 2) != 0);
        EXPECT_EQ(right.calls > 0, (set & 4) != 0);
      }
    }
  }
}

// Its last breakpoint may lie a rounding away from the sum of its steps.
TYPED_TEST(Integration, PartsCallbacksWhereTheCallerSaysThatAUniformGridEnds) {
  using T = TypeParam;
  // Keeps the limits of the last call to it. As the test makes one pair at a time, these are the
  // limits of that pair.
  struct Asked {
    T from, to;
    static i32 call(i64*, const i64*, const T* from, const i64*, const T* to, T* r, void* params, void*) {
      *static_cast<Asked*>(params) = {*from, *to};
      r[0] = 0;
      return ZQ_OK;
    }
  };
  const T ends[] = {0, T(0.7)}, last = ends[1], below = std::nextafter(last, T(0)), above = std::nextafter(last, T(1));
  for (const Kind& kind : kinds) {
    for (i64 nx = 2; nx < 40; ++nx) {
      Spline<T> spline(nx, 1, kind, true);
      // Replaces the grid after the ends of the pieces were worked out, so exact() no longer fits
      // this spline. The test looks at the callbacks' limits alone.
      spline.task->x = ends;
      for (const T to : {below, last, above, T(2)}) {
        SCOPED_TRACE(testing::Message() << "order " << kind.order << ", type " << kind.type << ", " << nx
                                        << " breakpoints, to " << to);
        // No limit here is -1, so a part that still has it was not asked for.
        Asked inside = {-1, -1}, right = {-1, -1};
        spline.call.i_cb = spline.call.re_cb = Asked::call;
        spline.call.i_params = &inside;
        spline.call.re_params = &right;
        spline({{0}, {to}});
        ASSERT_EQ(inside.from, 0);
        // The part inside ends at the very number in x, not at the first breakpoint plus nx - 1
        // steps. With the next number above it as the limit, the right part is a single rounding
        // wide and must still be sent.
        ASSERT_EQ(inside.to, std::min(to, last));
        ASSERT_EQ(right.from, to > last ? last : -1);
        ASSERT_EQ(right.to, to > last ? to : -1);
      }
    }
  }
}

TYPED_TEST(Integration, ReturnsWhatTheLastCallbackSays) {
  using T = TypeParam;
  Spline<T> spline(5, 20, {4, 0});
  // A positive status lets the work go on and is returned at the end, while a negative one stops
  // it.
  Part<T> left{&spline, LEFT}, inside{&spline, INSIDE, 3}, right{&spline, RIGHT, 7};
  set_callbacks(spline.call, &left, &inside, &right);
  core_set_threads(1);
  Pairs<T> pairs = {std::vector<T>(300, -2), std::vector<T>(300, 0)};
  spline(pairs, 3);
  pairs.second[200] = 4;
  right.status = -7;  // comes before the part inside
  const Rows<T> r = spline(pairs, -7);
  // The first call asks for 300 parts inside. The second one finishes 128 pairs, goes on with 72
  // more and stops at pair 200, before its part inside: 300 + 128 + 72 = 500.
  EXPECT_EQ(inside.calls, 500);
  EXPECT_NE(r[19][127], T(-77));  // finished blocks are there
  // Pairs 128 to 199 were integrated, but their block didn't finish, so none of its results were
  // written.
  EXPECT_EQ(r[0][128], T(-77));
  core_set_threads(4);
  spline(pairs, -7);

  // What is no spline is up to the callbacks alone.
  right.status = 0;
  spline.task->order = 0;
  spline.task->type = 5;
  // Both the callbacks and the expected values come from exact(), so they agree whatever the task
  // now says.
  spline.expect_exact(spline(pairs, 3), pairs);
  spline.call.re_cb = nullptr;
  // One part without a callback is enough for the kernel to need the spline itself, and it doesn't
  // know this type.
  spline(pairs, ZQ_ERR_TYPE);
}

TYPED_TEST(Integration, ContinuesStepsWithTheirLastValue) {
  using T = TypeParam;
  for (const i64 type : {ZQ_TYPE_STEP_LEFT, ZQ_TYPE_STEP_RIGHT}) {
    Spline<T> spline(5, 1, {0, type});
    const T* const y = spline.task->y[0];
    // Both limits lie right of the grid, so the result is the width of 2 times the last value,
    // without any rounding.
    EXPECT_EQ(spline({{4}, {6}})[0][0], 2 * y[4]);
    Part<T> left{&spline, LEFT};
    set_callbacks<T>(spline.call, &left, nullptr, nullptr);
    // The callback has no part in this pair, but setting it sends the pair another way through the
    // kernel. The result must stay.
    EXPECT_EQ(spline({{4}, {6}})[0][0], 2 * y[4]);
  }
}

TYPED_TEST(Integration, TakesTheValuesOfStepsFromColumns) {
  using T = TypeParam;
  const T left_peak[] = {0, 1, 0, 0, 10}, right_peak[] = {0, 1, 0, 0, 30};
  for (const i64 type : {ZQ_TYPE_STEP_LEFT, ZQ_TYPE_STEP_RIGHT}) {
    for (const bool uniform : {false, true}) {
      Spline<T> spline(40, 3, {0, type}, uniform);
      // Changes how the values are read, not where they lie: exact() follows the same hint. This
      // needs all 120 values one after another from y[0] on.
      spline.task->y_hint = ZQ_LAYOUT_COLUMNS;
      const Pairs<T> pairs = spline.pairs(100);
      ASSERT_NO_FATAL_FAILURE(spline.expect_exact(spline(pairs), pairs));
      spline.call.ldata_hint = left_peak;
      spline.call.rdata_hint = right_peak;
      ASSERT_NO_FATAL_FAILURE(spline.expect_exact(spline(pairs), pairs));
      Part<T> left{&spline, LEFT};
      set_callbacks<T>(spline.call, &left, nullptr, nullptr);
      ASSERT_NO_FATAL_FAILURE(spline.expect_exact(spline(pairs), pairs));
    }
  }
}

// Each search has its own cell for such a limit. Those after it keep theirs.
TYPED_TEST(Integration, GivesNoNumberForALimitThatIsNone) {
  using T = TypeParam;
  // Gives a plain number for whatever it is asked. With all three callbacks set, a NaN in the
  // result can then come from the limits alone.
  ZqIntegrCallback<T>* const one = [](i64*, const i64*, const T*, const i64*, const T*, T* r, void*, void*) -> i32 {
    r[0] = 1;
    return ZQ_OK;
  };
  const T peak[] = {0, 1, 0, 0, 5};
  for (const Kind& kind : kinds) {
    for (const i64 x_hint : {ZQ_NO_HINT, ZQ_X_QUASI_UNIFORM, ZQ_X_UNIFORM}) {
      Spline<T> spline(5, 1, kind, x_hint == ZQ_X_UNIFORM);
      spline.task->x_hint = x_hint;
      // Apart from the limits that are NaN, both sides ascend, as the sorted search below expects.
      // The last two pairs show whether it finds its way again after a NaN.
      const Pairs<T> pairs = {{NAN, -1, 0, 1}, {0, NAN, T(0.5), 2}};
      const Rows<T> expected = spline(pairs);
      spline.call.llim_hint = spline.call.rlim_hint = ZQ_SITES_SORTED;
      const Rows<T> sorted = spline(pairs);
      for (int i : {2, 3}) EXPECT_EQ(sorted[0][i], expected[0][i]) << "order " << kind.order << ", type " << kind.type;
      // Three bits for the callbacks, one for sorted limits and one for peaks, so all 32
      // combinations are tried.
      for (int set = 0; set < 32; ++set) {
        spline.call.le_cb = set & 1 ? one : nullptr;
        spline.call.i_cb = set & 2 ? one : nullptr;
        spline.call.re_cb = set & 4 ? one : nullptr;
        spline.call.llim_hint = spline.call.rlim_hint = set & 8 ? ZQ_SITES_SORTED : ZQ_NO_HINT;
        spline.call.ldata_hint = spline.call.rdata_hint = set & 16 ? peak : nullptr;
        for (const T other : {T(-2), T(1.5), T(4), T(NAN)}) {
          // The NaN stands once on the left and once on the right, beside limits before, inside
          // and after the grid, and beside another NaN.
          const Rows<T> r = spline({{NAN, other}, {other, NAN}});
          ASSERT_TRUE(std::isnan(r[0][0]) && std::isnan(r[0][1]))
              << "order " << kind.order << ", x hint " << x_hint << ", set " << set << ", other limit " << other;
        }
      }
    }
  }
}

// A limit on or just beside a breakpoint may have the cell on its other side, so a pair's cells may descend.
TYPED_TEST(Integration, FindsNothingBetweenLimitsAtOneBreakpoint) {
  using T = TypeParam;
  constexpr i64 nx = 100;
  const T left_peak[] = {0, 1, 0, 0, 10}, right_peak[] = {0, 1, 0, 0, 90};
  for (const Kind& kind : kinds) {
    for (const bool uniform : {false, true}) {
      Spline<T> spline(nx, 1, kind, uniform);
      Pairs<T> pairs;
      // On a uniform grid the last breakpoint computed from the step may miss the given end by a
      // rounding, so the end itself is taken.
      for (i64 i = 0; i < nx; ++i) pairs.second.push_back(i < nx - 1 ? spline.breakpoint(i) : spline.last());
      // On a uniform grid the left limit is the number just below the breakpoint, so the pair is
      // as narrow as it can be without being empty.
      for (const T limit : pairs.second) pairs.first.push_back(uniform ? std::nextafter(limit, T(-9)) : limit);
      // Guesses the cell after the breakpoint for the left limit, and the one before it for the right limit.
      spline.call.search_cb = [](i64* n, const T*, i64* cell, i32*, void*, void* right) -> i32 {
        // The side is 0 for left and 1 for right, so pair 5 gets cell 6 on the left and 5 on the
        // right. This counts from the first limit of a call, so the guesses fit only as long as
        // all 100 limits come in one.
        std::iota(cell, cell + *n, 1 - *static_cast<i32*>(right));
        return ZQ_OK;
      };
      Part<T> left{&spline, LEFT};
      // The ways are the plain one, the one with peaks and the one beside a callback.
      for (int way = 0; way < 3; ++way) {
        spline.call.ldata_hint = way == 1 ? left_peak : nullptr;
        spline.call.rdata_hint = way == 1 ? right_peak : nullptr;
        set_callbacks<T>(spline.call, way == 2 ? &left : nullptr, nullptr, nullptr);
        const Rows<T> r = spline(pairs);
        for (i64 i = 0; i < nx; ++i) {
          ASSERT_NEAR(r[0][i], 0, 16 * std::numeric_limits<T>::epsilon())
              << "order " << kind.order << ", type " << kind.type << ", uniform " << uniform << ", way " << way
              << ", breakpoint " << i;
        }
      }
    }
  }
}

// Most of these pairs lie between the a-priori cells, where the function falls by a factor of 1e26.
TYPED_TEST(Integration, KeepsItsDigitsBetweenAprioriCells) {
  using T = TypeParam;
  constexpr i64 nx = 601, bad = 300;
  const T left_peak[] = {0, 1, 0, 0, 2}, right_peak[] = {0, 1, 0, 0, 600};
  for (const Kind& kind : kinds) {
    for (const bool uniform : {false, true}) {
      SCOPED_TRACE(testing::Message() << "order " << kind.order << ", type " << kind.type << ", uniform " << uniform);
      Spline<T> spline(nx, 1, kind, uniform);
      const i64 stride = std::max<i64>(kind.order, 1);
      T* const c = (kind.steps() ? spline.task->y : spline.task->coeff)[0];
      // Piece i is scaled by exp(-0.1 * i), which reaches exp(-60) at the far end. Small integrals
      // there, taken as a difference of sums from the start, would be lost in the rounding of the
      // large ones.
      for (i64 i = 0; i < nx * stride; ++i) c[i] *= std::exp(T(-0.1) * T(i / stride));
      spline.call.ldata_hint = left_peak;
      spline.call.rdata_hint = right_peak;
      Pairs<T> pairs = {spline.sites(400), {}}, apart;
      // Narrow and wide pairs in both directions, taken in turn.
      const T widths[] = {T(0.003), T(0.1), T(-0.7), T(2.1), T(-2.1), T(3.9)};
      for (i64 i = 0; i < 400; ++i) {
        pairs.second.push_back(pairs.first[i] + widths[i % 6]);
        const auto [from, to] = std::minmax(pairs.first[i], pairs.second[i]);
        // Leaves out the pairs that come near piece 300. Depending on the kind, that piece begins
        // before or after breakpoint 300, but it stays between 298 and 302 in each case.
        if (to >= spline.breakpoint(bad - 2) && from <= spline.breakpoint(bad + 2)) continue;
        apart.first.push_back(pairs.first[i]);
        apart.second.push_back(pairs.second[i]);
      }
      ASSERT_NO_FATAL_FAILURE(spline.expect_exact(spline(pairs), pairs));

      // What is no number spoils only the integrals that touch it.
      const Rows<T> expected = spline(apart);
      // The largest number is finite itself, but sums that take it in may overflow, so it must be
      // kept out of the other integrals as well.
      for (const T value : {T(NAN), T(INFINITY), std::numeric_limits<T>::max()}) {
        std::fill_n(c + bad * stride, stride, value);
        const Rows<T> r = spline(apart);
        ASSERT_NO_FATAL_FAILURE(spline.expect_exact(r, apart)) << value;
      }
    }
  }
}

// A step whose highest power is too large or too small to be held.
TYPED_TEST(Integration, DoesntDependOnTheUnitOfAUniformGrid) {
  using T = TypeParam;
  for (const i64 order : {ZQ_ORDER_LINEAR, ZQ_ORDER_QUADRATIC, ZQ_ORDER_CUBIC}) {
    // Stretches the grid by a power of two, shrinks each coefficient by the same factor to its
    // power, and takes the factor out of the result. All of this is exact, so the integral should
    // stay the same for each exponent.
    const auto integral = [order](int exponent) {
      Spline<T> spline(100, 1, {order, 0}, true);
      const T x[] = {0, std::ldexp(T(99), exponent)};
      spline.task->x = x;
      T* const c = spline.task->coeff[0];
      for (i64 i = 0; i < 99 * order; ++i) c[i] = std::ldexp(c[i], -exponent * int(i % order));
      return std::ldexp(spline({{std::ldexp(T(9.2), exponent)}, {std::ldexp(T(90.1), exponent)}})[0][0], -exponent);
    };
    // For an order of 2 in double this is 540. The square of the step is then about 2^1080, beyond
    // the largest double just under 2^1024, though the step and the coefficients themselves can be
    // held.
    const int far = (is_double<T> ? 1080 : 140) / int(order);
    for (const int exponent : {-far, far}) {
      EXPECT_NEAR(integral(exponent), integral(0), 50 * std::numeric_limits<T>::epsilon()) << order << ' ' << exponent;
    }
  }
}

TEST(FloatIntegration, DoesntDriftOverManyPieces) {
  constexpr i64 nx = 30'001;
  for (const Kind& kind : kinds) {
    for (const bool uniform : {false, true}) {
      for (const bool beside_callback : {false, true}) {
        Spline<float> spline(nx, 1, kind, uniform);
        const i64 stride = std::max<i64>(kind.order, 1);
        float* const c = (kind.steps() ? spline.task->y : spline.task->coeff)[0];
        // The constant term is 1 and the others are 0, so the function is 1 everywhere and the
        // integral from -1 to 3 is 4.
        for (i64 i = 0; i < nx * stride; ++i) c[i] = i % stride == 0;
        Part<float> left{&spline, LEFT};
        if (beside_callback) set_callbacks<float>(spline.call, &left, nullptr, nullptr);
        // Floats just above 4 lie about 4.8e-7 apart, so this allows some 40 of them. Adding
        // 30,000 pieces with a rounding at each could drift much further.
        EXPECT_NEAR(spline({{-1}, {3}})[0][0], 4, 2e-5)
            << "order " << kind.order << ", type " << kind.type << ", uniform " << uniform;
      }
    }
  }
}

TEST(FloatIntegration, CountsTheLastIntervalOnceWhereFloatsRoundItsNumberUp) {
  // The first and the last interval are 1 wide, those between have no width. The function is 1 in the last one.
  constexpr i64 nx = (1 << 24) + 5;
  // Starts from zeros, so setting two breakpoints and one coefficient is enough for the grid and
  // the function described above.
  const auto x = untouched_zeros<float>(nx), c = untouched_zeros<float>(2 * (nx - 1));
  x[0] = -1;
  x[nx - 1] = 1;
  c[2 * (nx - 2)] = 1;
  float* coeff = c.get();
  SplineTask<float> task{};
  task.nx = nx;
  task.x = x.get();
  task.ny = 1;
  task.order = ZQ_ORDER_LINEAR;
  task.coeff = &coeff;
  // Above 2^24 floats hold just the even integers. Counted from 0, the last interval is number
  // 2^24 + 3, which rounds up to 2^24 + 4. The right peak's nx - 1 is that very number and is held
  // exactly.
  const float left_peak[] = {0, 1, 0, 0, 2}, right_peak[] = {0, 1, 0, 0, nx - 1}, from = -0.5, to = 1;
  float r = 0;
  EXPECT_EQ(qor_zq_kernel_sZQIntegrate1D(&task, 0, 1, &from, 0, &to, 0, left_peak, right_peak, &r, 0, nullptr, nullptr,
                                         nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, core_services()),
            ZQ_OK);
  // The last interval gives 1 and the rest nothing, so 2 would mean that it was counted twice, and
  // 0 that it was missed.
  EXPECT_EQ(r, 1);
}

TYPED_TEST(Integration, LetsTheCallerSearch) {
  using T = TypeParam;
  // Gives the same cell for all limits, says whether it is final, and counts its calls by side.
  struct Search {
    i64 guess;
    i32 final, left_status, right_status;
    i64 calls[2] = {};
    static i32 call(i64* n, const T*, i64* cell, i32* final, void* params, void* side) {
      Search& search = *static_cast<Search*>(params);
      std::fill_n(cell, *n, search.guess);
      std::fill_n(final, *n, search.final);
      const i32 right = *static_cast<i32*>(side);
      ++search.calls[right];
      return right ? search.right_status : search.left_status;
    }
  };
  // The counts of calls are plain integers, and the order of the searches matters below, so there
  // is one thread.
  core_set_threads(1);
  for (const Kind& kind : kinds) {
    Spline<T> spline(20, 2, kind);
    Pairs<T> pairs = spline.pairs(200);
    for (T& limit : pairs.first) limit = std::nextafter(limit, T(9));  // a guess below a breakpoint would stand
    for (T& limit : pairs.second) limit = std::nextafter(limit, T(9));
    const Rows<T> expected = spline(pairs);
    spline.call.search_cb = Search::call;
    // Cell 7 is wrong for most limits, but it isn't final, so the kernel has to correct it and
    // come to the same results.
    Search search = {7, 0, 0, 0};
    spline.call.search_params = &search;
    EXPECT_EQ(spline(pairs), expected);
    // 200 pairs make two blocks, each searched once for the left and once for the right limits.
    EXPECT_EQ(search.calls[0] + search.calls[1], 4);
    for (const i64 wrong : {-100, 1'000'000}) {  // is used, but nothing beyond the spline
      search = {wrong, 1, 0, 0};
      // The results mean nothing with such cells and aren't compared. What counts is that the call
      // returns without an error and doesn't write past its results.
      spline(pairs);
    }
    search = {7, 0, -5, 0};
    spline(pairs, -5);
    // A negative status from the left search ends the call before the right limits are looked for.
    EXPECT_EQ(search.calls[1], 0);
    search = {7, 0, 0, -6};
    spline(pairs, -6);
  }
}

// The integrals over 100 breakpoints from 30.9 back to 30.8, from 20.2 to 32.9 and from 9.2 to 90.1, the last one also
// beside callbacks. They come from exact arithmetic, rounded at each step.
struct Rounding {
  Kind kind;
  bool uniform;
  double r[4];
};
// Hexadecimal, so that no digit is lost in writing them down. The last two columns are the same
// integral, but beside callbacks it is summed in another order: on the uniform grid of order 2
// they are three floats apart.
constexpr Rounding float_roundings[] = {
    {{2, 0}, false, {-0x1.9304c8p-2, -0x1.19d414p+4, 0x1.c4b63cp+3, 0x1.c4b63cp+3}},
    {{2, 0}, true, {-0x1.6a916ap-3, -0x1.f93142p+3, 0x1.102264p+4, 0x1.10225ep+4}},
    {{3, ZQ_TYPE_STANDARD}, false, {0x1.1ceac4p-2, 0x1.3350acp+3, 0x1.017cb6p+4, 0x1.017cb6p+4}},
    {{3, ZQ_TYPE_STANDARD}, true, {-0x1.35431cp-4, 0x1.294e8ep+3, 0x1.b21b72p+3, 0x1.b21b6ap+3}},
    {{4, 0}, false, {-0x1.2e218cp-1, -0x1.1fbeb0p+2, -0x1.21fe7cp+5, -0x1.21fe7cp+5}},
    {{4, 0}, true, {-0x1.5dfd88p-1, 0x1.847392p+2, -0x1.0c7fcap+4, -0x1.0c7fc6p+4}},
    {{0, ZQ_TYPE_STEP_LEFT}, false, {-0x1.57c5d2p-1, -0x1.2f89e6p+0, -0x1.68753ep+4, -0x1.68753ep+4}},
    {{0, ZQ_TYPE_STEP_LEFT}, true, {-0x1.57c5d2p-1, 0x1.eb5e1ep+1, 0x1.996abap+1, 0x1.996abap+1}},
    {{0, ZQ_TYPE_STEP_RIGHT}, false, {0x1.7c5824p-2, 0x1.61d3fap+3, 0x1.88b03ap+4, 0x1.88b03ap+4}},
    {{0, ZQ_TYPE_STEP_RIGHT}, true, {0x1.7c5824p-2, 0x1.47cda4p+3, 0x1.a33db8p+3, 0x1.a33db4p+3}},
};
constexpr Rounding double_roundings[] = {
    {{4, 0}, false, {-0x1.2e21466e838d5p-1, -0x1.1fbf3e83445aep+2, -0x1.21fe60f04c753p+5, -0x1.21fe60f04c753p+5}},
    {{4, 0}, true, {-0x1.5dfd272004b57p-1, 0x1.8473889a0a5b3p+2, -0x1.0c7fbafbc4691p+4, -0x1.0c7fbafbc4693p+4}},
    {{0, ZQ_TYPE_STEP_LEFT},
     false,
     {-0x1.57c57c57c5745p-1, -0x1.2f8af8af8af0ep+0, -0x1.6875075075024p+4, -0x1.6875075075025p+4}},
    {{0, ZQ_TYPE_STEP_LEFT},
     true,
     {-0x1.57c57c57c5745p-1, 0x1.eb5e58ce47126p+1, 0x1.996a50d398deap+1, 0x1.996a50d398df4p+1}},
    {{0, ZQ_TYPE_STEP_RIGHT},
     false,
     {0x1.7c57c57c57bc9p-2, 0x1.61d41d41d41e9p+3, 0x1.88af8af8af88ap+4, 0x1.88af8af8af889p+4}},
    {{0, ZQ_TYPE_STEP_RIGHT},
     true,
     {0x1.7c57c57c57bc9p-2, 0x1.47cdc2ad9f368p+3, 0x1.a33dd6c6268fdp+3, 0x1.a33dd6c6268ffp+3}},
};

TYPED_TEST(Integration, KeepsItsOrdersOfSummation) {
  using T = TypeParam;
  // Compares to the last bit. A new order of additions in the kernel fails here even where it
  // stays within the tolerance of the other tests.
  const auto check = [](const Rounding& rounding) {
    const auto& [kind, uniform, r] = rounding;
    Spline<T> spline(100, 1, kind, uniform);
    // A uniform grid has these two ends, and an uneven one is emptied and filled below. Both
    // vectors must last until the calls are done, as the task points into them.
    std::vector<T> x = {0, T(99.1)}, c;
    if (!uniform) x.clear();
    // Numbers from -50/7 to 50/7, computed in double and then rounded to T, so they are the same
    // on each run. 400 are enough for 100 pieces of 4 coefficients.
    for (i64 i = 0; i < 400; ++i) c.push_back(T(double(i * i * 31 % 101 - 50) / 7));
    // Breakpoint 3 is 3 + 9 % 7 / 10 = 3.2. The added part is at most 0.4, so the breakpoints
    // still ascend.
    for (i64 i = 0; i < 100 && !uniform; ++i) x.push_back(T(double(i) + double(i * i % 7) / 10));
    spline.task->x = x.data();
    (kind.steps() ? spline.task->y : spline.task->coeff)[0] = c.data();
    spline.call.llim_hint = spline.call.rlim_hint = ZQ_SITES_SORTED;
    const T limits[][2] = {{T(30.9), T(30.8)}, {T(20.2), T(32.9)}, {T(9.2), T(90.1)}, {T(9.2), T(90.1)}};
    for (int i = 0; i < 4; ++i) {
      Part<T> left{&spline, LEFT};
      // No limit lies left of the grid, so the callback isn't needed for any part. It just makes
      // the kernel sum beside callbacks.
      if (i == 3) set_callbacks<T>(spline.call, &left, nullptr, nullptr);
      EXPECT_EQ(spline({{limits[i][0]}, {limits[i][1]}})[0][0], T(r[i]))
          << "order " << kind.order << ", type " << kind.type << ", uniform " << uniform << ", case " << i;
    }
  };
  if constexpr (is_double<T>) {
    std::ranges::for_each(double_roundings, check);
  } else {
    std::ranges::for_each(float_roundings, check);
  }
}

TYPED_TEST(Integration, RefusesWhatItCantDo) {
  using T = TypeParam;
  const T half[] = {0, T(0.5), 0, 0, 1}, beyond[] = {0, 1, 0, 0, T(20.5)};
  struct Case {
    const char* name;
    i32 status;
    // A plain function pointer can't hold captures, so the two peaks are handed to each lambda.
    void (*spoil)(Spline<T>&, const T* half, const T* beyond);
  };
  // Where two things are wrong at once, the expected status fixes which is checked first: the data
  // hint before the layout, and the layout before the coefficients.
  const Case cases[] = {
      {"order", ZQ_ERR_TYPE, [](Spline<T>& s, const T*, const T*) { s.task->order = 1; }},
      {"type", ZQ_ERR_TYPE, [](Spline<T>& s, const T*, const T*) { s.task->type = 1; }},
      {"look-up", ZQ_ERR_TYPE,
       [](Spline<T>& s, const T*, const T*) {
         s.task->order = 0;
         s.task->type = ZQ_TYPE_LOOKUP;
       }},
      {"data hint", ZQ_ERR_DATA_HINT,
       [](Spline<T>& s, const T* half, const T*) {
         s.call.ldata_hint = half;
         s.call.r_hint = 0x40;
       }},
      {"peak", ZQ_ERR_DATA_HINT, [](Spline<T>& s, const T*, const T* beyond) { s.call.rdata_hint = beyond; }},
      {"layout", ZQ_ERR_INTEGRAL_HINT,
       [](Spline<T>& s, const T*, const T*) {
         s.call.r_hint = 0x40;
         s.task->coeff[1] = nullptr;
       }},
      {"coefficients", ZQ_ERR_COEFF, [](Spline<T>& s, const T*, const T*) { s.task->coeff[1] = nullptr; }},
      {"values", ZQ_ERR_Y,
       [](Spline<T>& s, const T*, const T*) {
         s.task->order = 0;
         s.task->type = ZQ_TYPE_STEP_LEFT;
         s.task->y[0] = nullptr;
       }},
  };
  for (const auto& [name, status, spoil] : cases) {
    SCOPED_TRACE(name);
    Spline<T> spline(20, 2, {4, 0});
    spoil(spline, half, beyond);
    // A refused call must leave all results as they were, not just the first ones.
    EXPECT_EQ(spline(spline.pairs(9), status), Rows<T>(2, std::vector<T>(9, -77)));
  }
}

TYPED_TEST(Integration, FailsCleanlyWithoutMemory) {
  using T = TypeParam;
  const T left_peak[] = {0, 1, 0, 0, 2}, right_peak[] = {0, 1, 0, 0, 15};
  core_set_threads(2);
  for (const Kind& kind : {Kind{4, 0}, {3, ZQ_TYPE_SUBBOTIN, EVEN}}) {
    for (const bool with_callback : {false, true}) {
      Spline<T> spline(20, 20, kind);
      Part<T> left{&spline, LEFT};
      if (with_callback) set_callbacks<T>(spline.call, &left, nullptr, nullptr);
      spline.call.ldata_hint = left_peak;
      spline.call.rdata_hint = right_peak;
      const Pairs<T> pairs = spline.pairs(100);
      // The spline may hold blocks of its own, so the count before the call is what it has to come
      // back to.
      const i64 blocks = core_live_blocks();
      // The integrals between the peaks or the knots, and beside callbacks the results of all functions.
      const i64 needed = with_callback + (kind.knots || !with_callback);
      for (i64 k = 1; k <= needed; ++k) {
        // Lets the k-th allocation fail, so that with two of them the second fails while the first
        // is already held and has to be given back.
        core_fail_allocation(k);
        EXPECT_EQ(spline(pairs, ZQ_ERR_NO_MEMORY)[0][0], T(-77));
        EXPECT_EQ(core_live_blocks(), blocks);
      }
      // Ends the failing before the next spline is made.
      core_fail_allocation(0);
    }
  }

  // Without peaks, knots and callbacks, even 500 functions must get by with no block at all, so
  // the failure set for the first allocation isn't met.
  Spline<T> plain(20, 500, {4, 0});  // takes none, whatever the number of functions
  core_fail_allocation(1);
  plain(plain.pairs(40));
  core_fail_allocation(0);
}

}  // namespace
