// Interpolation of whole tasks. However the same results are asked for, they are the same.
#include <atomic>

#include "data_fitting/interpolation/interp_thread_block.h"
#include "spline_task.h"

namespace {

// Defines an overload of interpolate for a precision, so that the templated tests pick the right
// kernel entry by the type of their arguments alone. The kernel takes its parameters by position,
// so the order here must stay that of its signature.
#define ZQ_OVERLOADS(P, T)                                                                                            \
  i32 interpolate(const InterpArguments<T>& a) {                                                                      \
    return qor_zq_kernel_##P##ZQInterpolate1D(a.task, a.type, a.method, a.nsite, a.site, a.site_hint, a.ndorder,      \
                                              a.dorder, a.data_hint, a.r, a.r_hint, a.cell, a.le_cb, a.le_params,     \
                                              a.re_cb, a.re_params, a.i_cb, a.i_params, a.search_cb, a.search_params, \
                                              lent_services());                                                       \
  }
ZQ_PRECISIONS(ZQ_OVERLOADS)

// A task with some spline, and calls of its interpolation.
template <class T> class Spline : public PatternlessSpline<T> {
  using Base = PatternlessSpline<T>;

 public:
  using Base::nx, Base::ny, Base::order, Base::task, Base::breakpoint, Base::last;
  InterpArguments<T> call{};  // all but sites, derivative flags, results and cells
  // One entry per derivative order from 0 upwards, where any value but 0 asks for that order. The
  // default asks for the function's value alone.
  std::vector<i64> flags = {1};
  // Kept at 64 bits whatever width the task uses, and kept from call to call: cells returned by
  // one call are what the next one hands over under ZQ_INTERP_GIVEN_CELLS.
  std::vector<i64> cells;

  Spline(i64 nx, i64 ny, i64 order, i64 type = ZQ_TYPE_STANDARD, bool uniform = false)
      : Base(nx, ny, order, type, uniform) {
    reset();
  }

  // Drops callbacks, hints and the wide flag but leaves flags and cells as they are. A test that
  // wants wide integers has to set int64_flag again afterwards.
  void reset() {
    task->int64_flag = 0;
    call = {};
    call.task = task;
  }

  // Counts the breakpoints at or below the site, so 0 means left of all and nx means right of all.
  // The last breakpoint is the exception and belongs to the interval before it. With 5
  // breakpoints, the first gives 1, the third 3, the last 4 and anything beyond it 5.
  i64 cell(T site) const {
    if (site == last()) return nx - 1;
    i64 cell = 0;
    while (cell < nx && breakpoint(cell) <= site) ++cell;
    return cell;
  }
  // Pieces count from 0, one less than the cell of a site inside them. Only the first function's
  // coefficients are reached.
  const T* piece(i64 i) const { return task->coeff[0] + i * order; }

  // The results by function, site and derivative order, from whatever layout the call asks for.
  std::vector<T> operator()(const std::vector<T>& site, i32 status = ZQ_OK) {
    // With no flag set the kernel still gives the value, hence at least one result per function
    // and site.
    const i64 n = i64(site.size()), nder = std::max<i64>(flags.size() - std::count(flags.begin(), flags.end(), 0), 1);
    // The extra element at the end is a guard: if it no longer holds -77, the kernel wrote past
    // its results. The same filling shows which results a refused call left alone.
    std::vector<T> r(n * ny * nder + 1, T(-77));
    // The kernel reads flags and cells as 32-bit or 64-bit integers according to the task, so both
    // forms are at hand and the pointers below choose between them.
    std::vector<i32> narrow_flags(flags.begin(), flags.end()), narrow_cells(cells.begin(), cells.end());
    narrow_cells.resize(n);
    // Cells left by a longer call are cut off and absent ones become 0, so a test that gives cells
    // must have n of them ready.
    cells.resize(n);
    call.nsite = n;
    call.site = site.data();
    call.ndorder = i64(flags.size());
    call.dorder = task->wide() ? static_cast<const void*>(flags.data()) : narrow_flags.data();
    call.r = r.data();
    call.cell = task->wide() ? static_cast<void*>(cells.data()) : narrow_cells.data();
    EXPECT_EQ(interpolate(call), status);
    EXPECT_EQ(r.back(), T(-77));
    // In wide form the kernel wrote into cells itself. Narrow results have to be copied back.
    if (!task->wide()) cells.assign(narrow_cells.begin(), narrow_cells.end());

    std::vector<T> results;
    for (i64 j = 0; j < ny; ++j) {
      for (i64 i = 0; i < n; ++i) {
        for (i64 k = 0; k < nder; ++k) {
          // Brings every layout to one order, so that tests can compare calls with different hints
          // directly. For n = 3, ny = 2, nder = 2 and j = 1, i = 2, k = 0 the places are, from top
          // to bottom, 8, 10, 9 and 10.
          const i64 place = call.r_hint == ZQ_RESULTS_FUNCTION_ORDER_SITE   ? (j * nder + k) * n + i
                            : call.r_hint == ZQ_RESULTS_SITE_FUNCTION_ORDER ? (i * ny + j) * nder + k
                            : call.r_hint == ZQ_RESULTS_SITE_ORDER_FUNCTION ? (i * nder + k) * ny + j
                                                                            : (j * n + i) * nder + k;
          results.push_back(r[place]);
        }
      }
    }
    return results;
  }

  // The same for a single function, from a call for each site.
  std::vector<T> one_by_one(const std::vector<T>& site) {
    // Appending site after site gives the same order as one call for all of them only while ny is
    // 1. Afterwards cells holds just the last site's.
    std::vector<T> results;
    for (T s : site) {
      const std::vector<T> r = (*this)({s});
      results.insert(results.end(), r.begin(), r.end());
    }
    return results;
  }
};

template <class T> class Interpolation : public testing::Test {
 protected:
  // Threads and shuffling are settings of the whole process, so they are put back here for the
  // next test, even after a failed assertion. The block count then shows whether the test's calls
  // gave back what they took.
  ~Interpolation() {
    core_set_threads(0);
    core_shuffle_items(false);
    EXPECT_EQ(core_live_blocks(), 0);
  }
};
using Precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(Interpolation, Precisions);

TYPED_TEST(Interpolation, IsTheSameByEveryWay) {
  using T = TypeParam;
  struct Way {
    const char* name;
    i64 threads = 1, r_hint = ZQ_LAYOUT_SEPARATE, site_hint = ZQ_NO_HINT, type = ZQ_INTERP_VALUES, wide = 0;
    bool peak = false;
  };
  // The order matters. Ways that ask for values leave -1 in cells, so a way with given cells has
  // to come straight after one that returns them.
  const Way ways[] = {
      {.name = "threads", .threads = 8},
      {.name = "columns", .threads = 3, .r_hint = ZQ_RESULTS_FUNCTION_ORDER_SITE},
      {.name = "by site", .threads = 2, .r_hint = ZQ_RESULTS_SITE_FUNCTION_ORDER},
      {.name = "by site and order", .r_hint = ZQ_RESULTS_SITE_ORDER_FUNCTION},
      {.name = "sorted", .site_hint = ZQ_SITES_SORTED},
      {.name = "sorted on threads", .threads = 8, .site_hint = ZQ_SITES_SORTED},
      {.name = "peak", .threads = 4, .peak = true},
      {.name = "wide", .threads = 4, .r_hint = ZQ_RESULTS_FUNCTION_ORDER_SITE, .wide = 1},
      {.name = "cells returned", .threads = 4, .type = ZQ_INTERP_RETURN_CELLS},
      {.name = "cells given", .threads = 4, .type = ZQ_INTERP_GIVEN_CELLS},
      {.name = "wide cells returned", .threads = 4, .type = ZQ_INTERP_RETURN_CELLS, .wide = 1},
      {.name = "wide cells given", .type = ZQ_INTERP_GIVEN_CELLS, .wide = 1},
  };
  const T peak[] = {0, 1, 0, 0, 5};
  core_shuffle_items(true);
  for (const bool uniform : {false, true}) {
    Spline<T> spline(40, 3, 4, ZQ_TYPE_STANDARD, uniform);
    for (const std::vector<i64>& flags : {std::vector<i64>{1}, {1, 1}, {0, 1, 0, 1, 1}}) {
      spline.flags = flags;
      // Sizes on both sides of 32 and of 512. Since the kernel works in blocks of 64 sites, 513
      // and 705 also leave a last block with a single site (705 = 11 * 64 + 1).
      for (const i64 n : {1, 31, 32, 512, 513, 705}) {
        const std::vector<T> site = spline.sites(n);
        // The reference comes from one thread with no hints. Without the reset it would inherit
        // the last way's layout and width from the size before.
        core_set_threads(1);
        spline.reset();
        spline.call.type = ZQ_INTERP_RETURN_CELLS;
        const std::vector<T> expected = spline(site);
        const std::vector<i64> cells = spline.cells;
        // Only breakpoints that are stored can be compared exactly. Those of a uniform grid are
        // computed, and rounding may put a site at one of them into the neighbouring cell.
        for (i64 i = 0; i < n && !uniform; ++i) ASSERT_EQ(cells[i], spline.cell(site[i]));
        for (const Way& way : ways) {
          SCOPED_TRACE(testing::Message() << way.name << ", " << n << " sites, uniform " << uniform);
          core_set_threads(way.threads);
          spline.call.type = way.type;
          spline.call.r_hint = way.r_hint;
          spline.call.site_hint = way.site_hint;
          spline.call.data_hint = way.peak ? peak : nullptr;
          spline.task->int64_flag = u32(way.wide);
          // Filling with -1 shows whether the call writes cells: it must where they are returned
          // and must not where only values are asked for.
          if (way.type != ZQ_INTERP_GIVEN_CELLS) spline.cells.assign(n, -1);
          // Exact equality is meant. Threads, layouts and hints may change the path to a result
          // but not its last bit.
          EXPECT_EQ(spline(site), expected);
          EXPECT_EQ(spline.cells, way.type == ZQ_INTERP_VALUES ? std::vector<i64>(n, -1) : cells);
        }
      }
    }
  }
}

TYPED_TEST(Interpolation, FollowsEveryKindOfSpline) {
  using T = TypeParam;
  struct Kind {
    i64 order, type;
  };
  // The derivatives are the places of the set flags, that is, the orders expected back for each
  // site: {0, 0, 0, 1, 1} asks for orders 3 and 4.
  struct Request {
    i64 nsite;
    std::vector<i64> flags, derivatives;
  };
  // Where no flag is set, the value is meant.
  const Request requests[] = {{20, {1, 0, 1}, {0, 2}},
                              {21, {1, 0, 1}, {0, 2}},
                              {300, {1, 0, 1}, {0, 2}},
                              {20, {}, {0}},
                              {21, {0, 0}, {0}},
                              {300, {0, 0}, {0}},
                              {20, {0, 1}, {1}},
                              {21, {0, 0, 0, 1, 1}, {3, 4}},
                              {300, {0, 0, 0, 1, 1}, {3, 4}}};
  for (const auto [order, type] : {Kind{2, 99},
                                   {3, ZQ_TYPE_STANDARD},
                                   {3, ZQ_TYPE_SUBBOTIN},
                                   {4, 9},
                                   {6, 0},
                                   {12, 0},
                                   {0, ZQ_TYPE_STEP_LEFT},
                                   {0, ZQ_TYPE_STEP_RIGHT}}) {
    Spline<T> spline(20, 1, order, type);
    for (const auto& [n, flags, derivatives] : requests) {
      spline.flags = flags;
      const std::vector<T> site = spline.sites(n);
      // The size 21 marks the requests that go through calls for a single site. The others send
      // their sites together.
      const std::vector<T> results = n == 21 ? spline.one_by_one(site) : spline(site);
      const T* r = results.data();
      for (i64 i = 0; i < n; ++i) {
        SCOPED_TRACE(testing::Message() << "order " << order << ", type " << type << ", site " << site[i] << " of "
                                        << n);
        // Twenty breakpoints make 19 pieces, 0 to 18. Sites outside are clamped to the nearest
        // one, as the end pieces are continued beyond the breakpoints.
        i64 piece = std::clamp<i64>(spline.cell(site[i]) - 1, 0, 18);
        if (order == 0) {
          // A left step takes the value at the interval's right end as soon as the site is past
          // its left end: at breakpoint 3 it is y[3], a hair above it y[4]. A right step keeps the
          // left end's value, and only from the last breakpoint on takes the last one, y[19].
          const bool beyond = type == ZQ_TYPE_STEP_LEFT ? site[i] > spline.breakpoint(piece) : site[i] >= spline.last();
          for (const i64 k : derivatives) EXPECT_EQ(*r++, k ? 0 : spline.task->y[0][piece + beyond]) << k;
          continue;
        }
        // Without knots of its own a Subbotin quadratic changes pieces midway.
        if (type == ZQ_TYPE_SUBBOTIN) piece += site[i] >= (spline.breakpoint(piece) + spline.breakpoint(piece + 1)) / 2;
        // After a Subbotin site has moved on to the next piece, the offset is taken from that
        // piece's breakpoint and is negative in the second half of an interval. There the piece
        // can be 19, the one around the last breakpoint.
        const T t = site[i] - spline.breakpoint(piece);
        for (const i64 k : derivatives) {
          // From each derivative to the next the terms grow up to tenfold.
          const double precision = 200 * std::pow(10, k) * std::numeric_limits<T>::epsilon();
          EXPECT_NEAR(*r++, value(spline.piece(piece), order, t, int(k)), precision) << "derivative " << k;
        }
      }
    }
  }
}

TYPED_TEST(Interpolation, TakesTheKnotsOfSubbotinQuadraticsInEveryForm) {
  using T = TypeParam;
  Spline<T> spline(20, 2, 3, ZQ_TYPE_SUBBOTIN, true);
  spline.flags = {1, 1, 1};
  const std::vector<T> site = spline.sites(600);
  // For 20 breakpoints there are 21 knots: the first breakpoint, the 19 midpoints and the last
  // breakpoint.
  std::vector<T> knots = {spline.breakpoint(0)};
  for (i64 i = 1; i < 20; ++i) knots.push_back((spline.breakpoint(i) + spline.breakpoint(i - 1)) * T(0.5));
  knots.push_back(spline.last());
  // No knots are set yet, so this is the spline with those it makes itself. The two other forms
  // must agree with it.
  const std::vector<T> midpoints = spline(site);
  spline.task->ic_type = ZQ_IC_KNOTS;
  spline.task->ic = knots.data();
  const std::vector<T> given = spline(site);
  spline.task->ic_type = ZQ_IC_UNIFORM_KNOTS;
  // Just the first and the last midpoint are given. The breakpoints are uniform, so the midpoints
  // between these two are evenly spaced and can be computed from them.
  const T ends[] = {knots[1], knots[19]};
  spline.task->ic = ends;
  const std::vector<T> between_ends = spline(site);
  for (std::size_t i = 0; i < given.size(); ++i) {
    // The three forms reach the same knots by different roundings, so the results agree closely
    // and not exactly.
    EXPECT_NEAR(midpoints[i], given[i], 1e3 * std::numeric_limits<T>::epsilon());
    EXPECT_NEAR(between_ends[i], given[i], 1e3 * std::numeric_limits<T>::epsilon());
  }
}

TYPED_TEST(Interpolation, CountsEveryDerivativeFlagOnce) {
  Spline<TypeParam> spline(20, 2, 4);
  const auto site = spline.sites(40);
  spline.flags = {1, 0, 1};
  const auto expected = spline(site);
  // Flags other than 0 and 1 still stand for one result each. Adding them up would give 3 results
  // per site here in place of 2.
  spline.flags = {5, 0, -2};
  EXPECT_EQ(spline(site), expected);
}

TYPED_TEST(Interpolation, SpacesSitesBetweenTheirEnds) {
  using T = TypeParam;
  const T last = T(2.7);
  for (const i64 order : {4, 0}) {
    Spline<T> spline(20, 2, order, order ? ZQ_TYPE_STANDARD : ZQ_TYPE_STEP_RIGHT);
    const_cast<T*>(spline.task->x)[18] = last;  // where the steps' last site must arrive
    spline.flags = {1, 1};
    for (const i64 n : {1, 2, 20, 64, 65, 178, 700}) {
      // The array of ends is as long as the sites because its length is what gets passed as their
      // number. If the kernel read an element after the second, NaN would show in the results.
      std::vector<T> ends(n, T(NAN)), site(n, -1);  // nothing but the ends is read
      ends[0] = -1;
      // A fused multiply-add rounds once. The results are compared exactly, so the sites have to
      // be rounded as the kernel rounds its own. For one or two sites the loop doesn't run, and n
      // - 1 is never a divisor of 0.
      for (i64 i = 1; i < n - 1; ++i) site[i] = std::fma(T(i), (last + 1) / T(n - 1), T(-1));
      // The last site is set and not computed. At the breakpoint moved to 2.7 a right step jumps,
      // so a last site that fell short by one rounding would give the value before.
      if (n > 1) ends[1] = site[n - 1] = last;
      for (const u32 wide : {0, 1}) {
        spline.reset();
        core_set_threads(wide ? 3 : 1);
        spline.task->int64_flag = wide;
        const std::vector<T> expected = spline(site);
        spline.call.site_hint = ZQ_SITES_UNIFORM;
        EXPECT_EQ(spline(ends), expected) << n << " sites, order " << order;
      }
    }
    spline.task->int64_flag = 0;
    EXPECT_TRUE(spline({}).empty());  // and nobody reads the ends, which aren't there
  }
}

// The calls of a group's callback, which gives each site's interval as its results.
struct Group {
  i32 status = 0;
  // Atomic, as blocks on several threads may call back at the same time with the same Group.
  std::atomic<i64> calls = 0, sites = 0;

  // Writes two results per site, first all sites for one result and then all for the other, so it
  // suits only calls that ask for exactly two. With intervals {0, 3} the results are 0, 3, 0, 3.
  template <class T> static i32 call(i64* n, i64* interval, const T*, T* r, void* params, void*) {
    Group& group = *static_cast<Group*>(params);
    ++group.calls;
    group.sites += *n;
    for (i64 i = 0; i < 2 * *n; ++i) r[i] = T(interval[i % *n]);
    return group.status;
  }
};

TYPED_TEST(Interpolation, SendsEachGroupOfSitesToItsCallback) {
  using T = TypeParam;
  Spline<T> spline(5, 2, 4, ZQ_TYPE_STANDARD, true);
  const std::vector<T> x = {spline.breakpoint(0), spline.breakpoint(2), spline.last()};
  // Sites right of, inside and left of the breakpoints are mixed. The ones at odd places are
  // breakpoints, the last one included, and belong to the interior.
  const std::vector<T> few = {5, x[0], -2, x[1], -3, x[2], 4};
  std::vector<T> many;
  for (int i = 0; i < 100; ++i) many.insert(many.end(), few.begin(), few.end());
  const std::vector<T> plain = spline(few);
  for (const std::vector<T>& site : {few, many}) {
    Group left, right, interior;
    spline.reset();
    spline.call.type = ZQ_INTERP_RETURN_CELLS;
    spline.call.le_cb = Group::call<T>;
    spline.call.le_params = &left;
    spline.call.re_cb = Group::call<T>;
    spline.call.re_params = &right;
    const std::vector<T> r = spline(site);  // the sites between have no callback
    const i64 n = i64(site.size());
    // The callback gets the number of the piece that would be continued, from 0 to 3 for five
    // breakpoints. The cells below count differently: 0 for the left and 5 for the right.
    const T expected[] = {3, plain[1], 0, plain[3], 0, plain[5], 3};
    const i64 cells[] = {5, 1, 0, 3, 0, 4, 5};
    for (i64 i = 0; i < n; ++i) {
      EXPECT_EQ(r[i], expected[i % 7]);
      // Odd places have no callback and hold the spline's own values, of which the second
      // function's start at plain[7].
      EXPECT_EQ(r[n + i], i % 7 & 1 ? plain[7 + i % 7] : expected[i % 7]);
      EXPECT_EQ(spline.cells[i], cells[i % 7]);
    }
    // Two of the seven sites in the pattern lie on each side.
    EXPECT_EQ(left.sites, n / 7 * 2);
    EXPECT_EQ(right.sites, n / 7 * 2);
    // A group is called once per block of 64 sites that has any of it. The pattern is shorter than
    // a block, so each block has left sites: 7 sites make 1 call and 700 make 11.
    EXPECT_EQ(left.calls, (n + 63) / 64);
    spline.call.type = ZQ_INTERP_GIVEN_CELLS;  // those that came back
    EXPECT_EQ(spline(site), r);
    // A side without a callback falls back to the spline, even while the other side still has one.
    spline.call.re_cb = nullptr;
    EXPECT_EQ(spline(site)[0], plain[0]);  // right of the breakpoints
    spline.call.re_cb = Group::call<T>;

    // The last group's status comes back, and a negative one at once.
    right.status = 7;
    // The pattern ends with a site on the right, and the right group comes last in its block, so
    // its 7 is the status of the call.
    spline(site, 7);
    std::vector<T> ending_inside = site;
    // With 64 more sites the last block holds none right of the breakpoints, for 7 sites as for
    // 700. The 7 from an earlier block must not come back then.
    ending_inside.insert(ending_inside.end(), 64, x[1]);
    spline(ending_inside, 0);
    spline.call.i_cb = Group::call<T>;
    spline.call.i_params = &interior;
    interior.status = -5;
    right.calls = 0;
    // On one thread the interior's -5 ends the first block before its right group is called. On
    // several, another block may already have called it, so below only the status is checked.
    core_set_threads(1);
    spline(site, -5);
    EXPECT_EQ(right.calls, 0);
    core_set_threads(4);
    spline(site, -5);
  }
}

// Gives 1000 times the function, plus the site, plus 10 times the order's place, for two functions and two orders.
template <class T> i32 mark_results(i64* n, i64*, const T* site, T* r, void*, void*) {
  // The order is function, site, derivative order, whatever layout the caller of the kernel wants;
  // bringing these results there is up to the kernel. It takes four places per site: at site 0.5
  // they get 0.5, 10.5, 1000.5 and 1010.5.
  for (int function = 0; function < 2; ++function) {
    for (i64 i = 0; i < *n; ++i) {
      for (int k = 0; k < 2; ++k) *r++ = T(1000 * function + 10 * k) + site[i];
    }
  }
  return ZQ_OK;
}

TYPED_TEST(Interpolation, PutsTheResultsOfCallbacksAndSplineInPlaceByEveryWay) {
  using T = TypeParam;
  struct Way {
    i64 r_hint, site_hint, type, wide, threads;
  };
  const Way ways[] = {{ZQ_NO_HINT, ZQ_SITES_SORTED, ZQ_INTERP_RETURN_CELLS, 0, 1},
                      {ZQ_RESULTS_FUNCTION_SITE_ORDER, ZQ_NO_HINT, ZQ_INTERP_GIVEN_CELLS, 1, 3},
                      {ZQ_RESULTS_FUNCTION_ORDER_SITE, ZQ_SITES_SORTED, ZQ_INTERP_VALUES, 0, 3},
                      {ZQ_RESULTS_SITE_FUNCTION_ORDER, ZQ_SITES_SORTED, ZQ_INTERP_GIVEN_CELLS, 0, 1},
                      {ZQ_RESULTS_SITE_ORDER_FUNCTION, ZQ_NO_HINT, ZQ_INTERP_RETURN_CELLS, 1, 3}};
  core_shuffle_items(true);
  for (const auto& [order, type] :
       {std::pair{4, ZQ_TYPE_STANDARD}, {6, ZQ_TYPE_STANDARD}, {0, ZQ_TYPE_STEP_LEFT}, {0, ZQ_TYPE_STEP_RIGHT}}) {
    Spline<T> spline(20, 2, order, type);
    // Two orders for two functions are the four results per site that mark_results writes.
    spline.flags = {1, 0, 1};
    for (const i64 n : {30, 705}) {
      const std::vector<T> site = spline.sites(n);
      // Removes the callbacks left from the size before, so that the plain results come from the
      // spline alone.
      spline.reset();
      spline.call.type = ZQ_INTERP_RETURN_CELLS;
      const std::vector<T> plain = spline(site);
      const std::vector<i64> cells = spline.cells;
      for (int set = 1; set < 8; ++set) {  // a bit for the callback of each group
        spline.call.le_cb = set & 1 ? mark_results<T> : nullptr;
        spline.call.i_cb = set & 2 ? mark_results<T> : nullptr;
        spline.call.re_cb = set & 4 ? mark_results<T> : nullptr;
        std::vector<T> expected = plain;
        for (i64 i = 0; i < n; ++i) {
          // Cell 0 is the left group's bit 1, cells 1 to 19 the interior's bit 2 and cell 20 the
          // right group's bit 4. With set = 5 a site in cell 19 keeps its plain results.
          if (!(set & (cells[i] == 0 ? 1 : cells[i] < spline.nx ? 2 : 4))) continue;
          i64 one = 1;
          T marks[4];
          mark_results(&one, nullptr, &site[i], marks, nullptr, nullptr);
          // The results lie by function, site and order, so site i has its pairs at 2i and 2(n +
          // i). For n = 30 and i = 3 that is 6 and 66.
          std::copy_n(marks, 2, &expected[2 * i]);
          std::copy_n(marks + 2, 2, &expected[2 * (n + i)]);
        }
        for (const Way& way : ways) {
          SCOPED_TRACE(testing::Message()
                       << "order " << order << ", type " << type << ", callbacks " << set << ", layout " << way.r_hint);
          spline.call.r_hint = way.r_hint;
          spline.call.site_hint = way.site_hint;
          spline.call.type = way.type;
          spline.task->int64_flag = u32(way.wide);
          core_set_threads(way.threads);
          // The other ways must leave cells as they were, so the cells stay good for a way that
          // gives them.
          if (way.type == ZQ_INTERP_RETURN_CELLS) spline.cells.assign(n, -1);
          ASSERT_EQ(spline(site), expected);
          ASSERT_EQ(spline.cells, cells);
        }
      }
    }
  }
}

// Whatever the other sites get. Nothing but the derivatives of steps and a callback's own results are numbers there.
TYPED_TEST(Interpolation, GivesNoNumberForASiteThatIsNone) {
  using T = TypeParam;
  // The number of results per site comes through the callback's parameters, as the callback isn't
  // told how many functions and orders the call has.
  ZqEvalCallback<T>* const constant = [](i64* n, i64*, const T*, T* r, void* results_per_site, void*) -> i32 {
    std::fill_n(r, *n * *static_cast<i64*>(results_per_site), T(99));
    return ZQ_OK;
  };
  struct Request {
    i64 order, type;
    std::vector<i64> flags;
  };
  for (const auto& [order, type, flags] : {Request{2, ZQ_TYPE_STANDARD, {0, 1}},
                                           {2, ZQ_TYPE_STANDARD, {1, 1}},
                                           {3, ZQ_TYPE_STANDARD, {0, 1, 1}},
                                           {3, ZQ_TYPE_SUBBOTIN, {0, 0, 1}},
                                           {4, ZQ_TYPE_STANDARD, {1, 0, 0, 0}},
                                           {4, ZQ_TYPE_STANDARD, {1, 0, 0, 1}},
                                           {5, ZQ_TYPE_STANDARD, {0, 0, 0, 0, 1}},
                                           {12, ZQ_TYPE_STANDARD, {1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1}},
                                           {0, ZQ_TYPE_STEP_LEFT, {1}},
                                           {0, ZQ_TYPE_STEP_RIGHT, {1}},
                                           {0, ZQ_TYPE_STEP_LEFT, {0, 1}}}) {
    for (const i64 ny : {1, 2}) {
      for (const char* callbacks : {"none", "beyond", "all"}) {
        Spline<T> spline(20, ny, order, type);
        spline.flags = flags;
        const i64 nder = std::count(flags.begin(), flags.end(), 1);
        i64 results_per_site = ny * nder;
        spline.call.le_params = spline.call.re_params = spline.call.i_params = &results_per_site;
        // The first letter decides: "beyond" sets the left and right callbacks, and "all" adds the
        // interior one.
        if (*callbacks != 'n') spline.call.le_cb = spline.call.re_cb = constant;
        if (*callbacks == 'a') spline.call.i_cb = constant;
        // A NaN site counts as interior: callbacks on the two sides don't get it, the interior one
        // does. Otherwise the result is NaN, even for a highest derivative that is the same all
        // over a piece, such as the third of a cubic. Only derivatives of steps stay 0.
        const T missing = spline.call.i_cb ? T(99) : order == 0 && !flags[0] ? T(0) : T(NAN);
        for (const i64 n : {1, 31, 705}) {
          std::vector<T> site = spline.sites(n);
          std::fill_n(site.rbegin(), n / 4, T(4));  // a few blocks lie beyond the breakpoints
          // Taken before NaN is put in, so that it shows what the other sites must still get
          // beside such neighbours.
          const std::vector<T> expected = spline(site);
          for (i64 i = 0; i < n; i += 9) site[i] = T(NAN);
          for (const i64 hint : {ZQ_NO_HINT, ZQ_SITES_SORTED}) {
            core_set_threads(hint ? 3 : 1);
            spline.call.site_hint = hint;
            spline.call.r_hint = hint ? ZQ_RESULTS_FUNCTION_ORDER_SITE : ZQ_NO_HINT;
            const std::vector<T> r = spline(site);
            for (i64 k = 0; k < i64(r.size()); ++k) {
              // Undoes the order by function, site and derivative. With nder = 2 and n = 31,
              // result 64 is the second function's at site 1.
              const i64 i = k / nder % n;
              const T wanted = i % 9 ? expected[k] : missing;
              // NaN is unequal to itself, so two of them have to be matched separately.
              ASSERT_TRUE(r[k] == wanted || (std::isnan(r[k]) && std::isnan(wanted)))
                  << "order " << order << ", type " << type << ", callbacks: " << callbacks << ", result " << k
                  << " at site " << i << " of " << n << ", hint " << hint;
            }
          }
          // The next size computes its expected results first and needs the call without hints.
          spline.call.site_hint = spline.call.r_hint = ZQ_NO_HINT;
        }
      }
    }
  }
}

// A function on a uniform grid whose value at each breakpoint is its number.
template <class T> struct Numbered : Spline<T> {
  // The task's x points here, as a uniform grid is given by its two ends. A copy of the object
  // would still point into the one it was copied from.
  T ends[2];
  std::vector<T> breakpoints;

  Numbered(T first, T last, i64 nx, i64 type) : Spline<T>(nx, 1, 0, type, true), ends{first, last} {
    this->task->x = ends;
    std::iota(this->task->y[0], this->task->y[0] + nx, T(0));
    // Each breakpoint is rounded once from the first one. The last is taken as given, since
    // computing it could miss it by a rounding.
    for (i64 i = 0; i < nx - 1; ++i) breakpoints.push_back(std::fma((last - first) / T(nx - 1), T(i), first));
    breakpoints.push_back(last);
  }
  std::vector<T> numbers() const { return {this->task->y[0], this->task->y[0] + this->nx}; }
};

// The uniform search misses by a cell here and there, and the last two grids are finer than a look-up's tolerance.
TYPED_TEST(Interpolation, GivesStepsAndLookUpsTheirOwnValueAtEachBreakpoint) {
  using T = TypeParam;
  for (const auto& [first, last, nx] :
       {std::tuple<T, T, i64>{0, 98, 3}, {0, 82, 3}, {-1, 2, 1001}, {0, 1, 5001}, {0, 1e-11, 300}}) {
    for (const i64 type : {ZQ_TYPE_STEP_LEFT, ZQ_TYPE_STEP_RIGHT, ZQ_TYPE_LOOKUP}) {
      for (const bool in_groups : {false, true}) {
        SCOPED_TRACE(testing::Message() << nx << " breakpoints up to " << last << ", type " << type << ", groups "
                                        << in_groups);
        Numbered<T> spline(first, last, nx, type);
        // No site lies left of the breakpoints, so this callback gets none. It would write four
        // results where there is room for one. It is set only to make the call one with groups.
        if (in_groups) spline.call.le_cb = mark_results<T>;
        std::vector<T> site = spline.breakpoints;
        EXPECT_EQ(spline(site), spline.numbers());
        // A left step moves on to the next value just above a breakpoint, so the second check
        // holds only for the other two types.
        if (type == ZQ_TYPE_STEP_LEFT) continue;
        // One step up, the right step must keep its number and the look-up must still find its
        // breakpoint.
        for (T& s : site) s = std::nextafter(s, T(99));
        EXPECT_EQ(spline(site), spline.numbers());
      }
    }
  }
}

TYPED_TEST(Interpolation, KeepsTheLastStepForTheLastBreakpoint) {
  using T = TypeParam;
  for (i64 nx = 2; nx < 100; ++nx) {
    Numbered<T> spline(0, T(0.7), nx, ZQ_TYPE_STEP_RIGHT);
    // Dividing by the spacing can round a site just below the end up to the end itself. It must
    // still get the step before, nx - 2, and only the end gets nx - 1.
    EXPECT_EQ(spline({std::nextafter(T(0.7), T(0)), T(0.7)}), (std::vector<T>{T(nx - 2), T(nx - 1)}));
  }
}

TYPED_TEST(Interpolation, GivesStepsAndLookUpsThatValueWhereTheCallerGuessesTheCellBefore) {
  using T = TypeParam;
  for (const i64 type : {ZQ_TYPE_STEP_LEFT, ZQ_TYPE_STEP_RIGHT, ZQ_TYPE_LOOKUP}) {
    for (const bool in_groups : {false, true}) {
      Spline<T> spline(6, 1, 0, type);
      if (in_groups) spline.call.le_cb = mark_results<T>;
      spline.call.search_cb = [](i64* n, const T*, i64* cell, i32* final, void*, void*) -> i32 {
        // Breakpoint i belongs to cell i + 1, so the guesses 0, 1, 2 and so on are one too low,
        // except for the last breakpoint, which shares the cell before it. None is called final,
        // so the kernel has to correct them.
        std::iota(cell, cell + *n, 0);
        std::fill_n(final, *n, 0);
        return ZQ_OK;
      };
      const T *const x = spline.task->x, *const y = spline.task->y[0];
      EXPECT_EQ(spline({x, x + 6}), std::vector<T>(y, y + 6)) << "type " << type << ", groups " << in_groups;
    }
  }
}

TYPED_TEST(Interpolation, TakesTheValuesOfStepsAndLookUpsFromColumns) {
  using T = TypeParam;
  for (const i64 type : {ZQ_TYPE_STEP_LEFT, ZQ_TYPE_STEP_RIGHT, ZQ_TYPE_LOOKUP}) {
    for (const bool in_groups : {false, true}) {
      Spline<T> spline(3, 2, 0, type);
      spline.task->y_hint = ZQ_LAYOUT_COLUMNS;
      if (in_groups) spline.call.le_cb = mark_results<T>;
      const T *const x = spline.task->x, *const y = spline.task->y[0];
      // In columns the functions alternate in one array: function j at breakpoint i is y[2i + j].
      // The first function is thus 0, 2, 4 and the second 1, 3, 5.
      EXPECT_EQ(spline({x, x + 3}), (std::vector<T>{y[0], y[2], y[4], y[1], y[3], y[5]})) << "type " << type;
    }
  }
}

TYPED_TEST(Interpolation, TakesAGivenCellAtItsWord) {
  Numbered<TypeParam> spline(0, 4, 5, ZQ_TYPE_STEP_RIGHT);
  spline.call.type = ZQ_INTERP_GIVEN_CELLS;
  // None of these is the cell that a search would find. A right step gives the number of the cell
  // less 1, so the results are 0, 1 and 3, although 1.5, 3.5 and 0.5 lie elsewhere.
  spline.cells = {1, 2, 4};
  EXPECT_EQ(spline({1.5, 3.5, 0.5}), (std::vector<TypeParam>{0, 1, 3}));
}

// Far from 0 these differ from the library's own breakpoints by more than the usual tolerance.
TYPED_TEST(Interpolation, LooksUpBreakpointsAsTheCallerComputesThem) {
  using T = TypeParam;
  const T first = T(9000.1), last = T(10000.1);
  for (i64 nx = 2; nx <= 400; ++nx) {
    Numbered<T> spline(first, last, nx, ZQ_TYPE_LOOKUP);
    std::vector<T> site(nx);
    // Multiplying before dividing rounds differently from the fused form in Numbered, and near
    // 10000 one rounding is already a large step.
    for (i64 i = 0; i < nx; ++i) site[i] = first + T(i) * (last - first) / T(nx - 1);
    ASSERT_EQ(spline(site), spline.numbers()) << nx;
    // The breakpoints are at least 1000 / 399, about 2.5, apart, so a site moved by 0.5 is near
    // none of them.
    site[0] += T(0.5);
    spline(site, ZQ_ERR_LOOKUP_SITE);
  }
}

TYPED_TEST(Interpolation, RefusesNarrowCellsThatWouldOverflow) {
  using T = TypeParam;
  Spline<T> spline(20, 1, 2, ZQ_TYPE_STANDARD, true);
  // A cell can be as large as nx, which is more than 32 bits with a sign can hold. The grid is
  // uniform, so x needs no more than its ends.
  spline.task->nx = (i64(1) << 31) + 11;
  const std::vector<T> site = {-2, -1};  // which need only the first interval
  // A narrow call for values alone is fine, since no cells pass through it.
  const std::vector<T> expected = spline(site);
  for (const i64 type : {ZQ_INTERP_RETURN_CELLS, ZQ_INTERP_GIVEN_CELLS}) {
    spline.call.type = type;
    spline.task->int64_flag = 0;
    // The refusal comes before any result is written, so the filling of -77 is still there.
    EXPECT_EQ(spline(site, ZQ_ERR_NX), std::vector<T>(2, -77));
    spline.task->int64_flag = 1;
    EXPECT_EQ(spline(site), expected);
  }
}

TYPED_TEST(Interpolation, LooksUpBeforeItCallsBack) {
  using T = TypeParam;
  Spline<T> spline(5, 2, 0, ZQ_TYPE_LOOKUP);
  std::vector<T> site = {spline.last(), spline.breakpoint(1), spline.breakpoint(0)};
  const T* const* const y = spline.task->y;
  const std::vector<T> expected = {y[0][4], y[0][1], y[0][0], y[1][4], y[1][1], y[1][0]};
  EXPECT_EQ(spline(site), expected);
  Group left;
  spline.call.le_cb = Group::call<T>;
  spline.call.le_params = &left;
  EXPECT_EQ(spline(site), expected);
  // This site lies left of the breakpoints and would be the callback's. A look-up refuses it all
  // the same, and before anything is called back.
  site.push_back(-2);
  spline(site, ZQ_ERR_LOOKUP_SITE);
  EXPECT_EQ(left.calls, 0);
}

TYPED_TEST(Interpolation, LetsTheCallerSearch) {
  using T = TypeParam;
  // Finds nothing, and calls what it left behind final or not.
  struct Search {
    i32 status;
    i64 cell;
    i32 final;
    static i32 call(i64* n, const T*, i64* cell, i32* final, void* params, void*) {
      const Search& search = *static_cast<Search*>(params);
      std::fill_n(cell, *n, search.cell);
      std::fill_n(final, *n, search.final);
      return search.status;
    }
  };
  Spline<T> spline(20, 1, 4);
  spline.flags = {1, 1};
  for (const i64 n : {1, 25, 100}) {
    std::vector<T> site = spline.sites(n);
    for (T& s : site) s = std::nextafter(s, T(9));  // a guess below a breakpoint would stand
    spline.reset();
    const std::vector<T> expected = spline(site);
    spline.call.search_cb = Search::call;
    // Guesses that aren't final are only a start: whether wrong, below 0 or far too large, they
    // must lead to the same results as no guess. A status of 3 changes nothing about that.
    for (const Search& search : {Search{0, 7, 0}, Search{3, -100, 0}, Search{0, 1'000'000, 0}}) {
      spline.call.search_params = const_cast<Search*>(&search);
      EXPECT_EQ(spline(site), expected);
    }
    // Whatever is final is used, but nothing beyond the spline.
    for (const Search& search : {Search{1000, -100, 0}, Search{0, 1'000'000, 1}}) {
      // A cell out of range is brought to the nearest piece, the first or the last of 19. In the
      // first search the status 1000 makes the cells final, although the flags say 0.
      const i64 piece = search.cell < 0 ? 0 : 18;
      spline.call.search_params = const_cast<Search*>(&search);
      // With two orders per site, the last site's value is at 2n - 2. The tolerance is wide
      // because the offset from a wrong piece can be large.
      EXPECT_NEAR(spline(site)[2 * n - 2], value(spline.piece(piece), 4, site[n - 1] - spline.breakpoint(piece)), 1e-3);
    }
    Search failing = {-9, 0, 0};
    spline.call.search_params = &failing;
    spline(site, -9);
  }

  // What it says of one block doesn't count for the next one, of which it says nothing.
  bool answered = false;
  spline.call.type = ZQ_INTERP_RETURN_CELLS;
  spline.call.search_params = &answered;
  spline.call.search_cb = [](i64* n, const T*, i64* cell, i32* final, void* answered, void*) -> i32 {
    if (std::exchange(*static_cast<bool*>(answered), true)) return ZQ_OK;
    std::fill_n(cell, *n, 7);
    std::fill_n(final, *n, 1);
    return ZQ_OK;
  };
  // A hundred sites make two blocks. The first keeps the final answer 7, and the second gets no
  // answer and must be searched, which puts breakpoint 7 in cell 8.
  spline(std::vector<T>(100, spline.breakpoint(7)));
  EXPECT_EQ(spline.cells[0], 7);
  EXPECT_EQ(spline.cells[99], 8);
}

// A cubic's derivatives at a single site, from exact arithmetic rounded at each step.
template <class T> struct SingleSite;
// Coefficients run from the constant term up, and derivatives carry their factorials: the third is
// 6 * c[3]. The hexadecimal digits give every bit, as the results are compared exactly.
template <> struct SingleSite<float> {
  static constexpr float t = 0x1.b1c924p-1, c[] = {0x1.655556p-5, 0x1.b9aaaap-2, -0x1.985556p-2, 0x1.41aaaap-1};
  static constexpr float derivatives[] = {0x1.028098p-1, 0x1.1bc87cp+0, 0x1.32b578p+1, 0x1.e28p+1};
};
template <> struct SingleSite<double> {
  static constexpr double t = 0x1.0924924924925p+0, c[] = {-0x1.4055555555555p-2, -0x1.2955555555555p-2,
                                                           0x1.1895555555555p+0, -0x1.c2aaaaaaaaaabp-1};
  static constexpr double derivatives[] = {-0x1.a9bfbc5496446p-2, -0x1.b48bc14e5e0aep-1, -0x1.a38f3cf3cf3d2p+1,
                                           -0x1.52p+2};
};

TYPED_TEST(Interpolation, AnswersForASingleSiteAtOnce) {
  using T = TypeParam;
  using Expected = SingleSite<T>;
  Spline<T> spline(2, 1, 4);
  // With the first breakpoint at 0, the site is its own offset into the only piece.
  const T ends[] = {0, 2}, *const d = Expected::derivatives;
  spline.task->x = ends;
  spline.task->coeff[0] = const_cast<T*>(Expected::c);
  struct Case {
    std::vector<i64> flags;
    std::vector<T> expected;
  };
  for (const Case& c : {Case{{1, 1, 1, 1}, {d[0], d[1], d[2], d[3]}},
                        {{0, 1, 0, 1}, {d[1], d[3]}},
                        {{0, 0, 0, 1}, {d[3]}},
                        {{}, {d[0]}}}) {
    spline.flags = c.flags;
    EXPECT_EQ(spline({Expected::t}), c.expected);
  }

  for (const i64 x_hint : {ZQ_NO_HINT, ZQ_X_QUASI_UNIFORM, ZQ_X_UNIFORM}) {
    Spline<T> longer(40, 1, 4, ZQ_TYPE_STANDARD, x_hint == ZQ_X_UNIFORM);
    longer.task->x_hint = x_hint;
    // The results of one call for all sites are the reference. The short way for a single site
    // must match them to the last bit.
    const std::vector<T> site = longer.sites(100), expected = longer(site);
    EXPECT_EQ(longer.one_by_one(site), expected) << x_hint;
    // Returning comes first, since its cell is the one then given.
    for (const i64 type : {ZQ_INTERP_RETURN_CELLS, ZQ_INTERP_GIVEN_CELLS}) {
      longer.call.type = type;
      EXPECT_EQ(longer({site[50]})[0], expected[50]) << x_hint;
      EXPECT_EQ(longer.cells[0], longer.cell(site[50])) << x_hint;
      longer.cells.push_back(1);  // must not be read
    }
  }

  Group group{.status = 7};  // whose status comes back as it is
  spline.call.i_cb = Group::call<T>;
  spline.call.i_params = &group;
  spline.flags = {1, 1};
  // The site is the last breakpoint, which still counts as interior. Its piece is 0, and Group
  // writes that for both orders.
  EXPECT_EQ(spline({2}, 7), (std::vector<T>{0, 0}));
}

TYPED_TEST(Interpolation, RefusesWhatItCantDo) {
  using T = TypeParam;
  struct Case {
    i64 order, type;
    i32 status;
  };
  // The last case is a valid type, refused only because the sites aren't breakpoints.
  const Case cases[] = {{1, 0, ZQ_ERR_TYPE},
                        {3, 2, ZQ_ERR_TYPE},
                        {4, 1, ZQ_ERR_TYPE},
                        {4, 6, ZQ_ERR_TYPE},
                        {0, 5, ZQ_ERR_TYPE},
                        {-1, 0, ZQ_ERR_TYPE},
                        {0, ZQ_TYPE_LOOKUP, ZQ_ERR_LOOKUP_SITE}};
  Spline<T> spline(20, 1, 4);
  const std::vector<T> site = spline.sites(40);
  for (const Case& c : cases) {
    spline.task->order = c.order;
    spline.task->type = c.type;
    spline(site, c.status);
  }
  spline.task->order = 4;
  spline.task->type = 0;
  for (const std::vector<T>& hint : {std::vector<T>{0, T(0.5), 0, 0, 1}, {0, 1, 0, 0, T(20.5)}, {0, 1, 0, 0, T(NAN)}}) {
    spline.call.data_hint = hint.data();
    spline(site, ZQ_ERR_DATA_HINT);
  }
  // The hints lived only as long as the loop, so the pointer must be dropped before the next call.
  spline.call.data_hint = nullptr;
  spline.call.r_hint = 0x40;
  spline(site, ZQ_ERR_RESULT_HINT);
  spline({0});  // a single site has but one layout
  spline.task->coeff[0] = nullptr;
  spline({0}, ZQ_ERR_COEFF);
  // The unknown layout is still set, so the coefficients must be checked before it.
  spline(site, ZQ_ERR_COEFF);
  // Steps are made from y alone. The coefficients are still null here, and yet it is y that must
  // be reported.
  spline.task->order = 0;
  spline.task->type = ZQ_TYPE_STEP_LEFT;
  spline.task->y[0] = nullptr;
  spline(site, ZQ_ERR_Y);
}

TYPED_TEST(Interpolation, FailsCleanlyWithoutMemory) {
  using T = TypeParam;
  Spline<T> spline(20, 9, 12);
  spline.flags = {0, 1, 1, 0, 1};
  spline.call.r_hint = ZQ_RESULTS_FUNCTION_ORDER_SITE;
  // This call also comes before the blocks are counted, so whatever it leaves allocated isn't
  // taken for a leak below.
  const std::vector<T> site = spline.sites(600), expected = spline(site);
  const i64 blocks = core_live_blocks();
  i32 failures = 0;
  // Each round lets one more allocation succeed before one fails. The loop ends with the first
  // call that needs fewer than that and returns 0.
  for (i32 status = ZQ_ERR_NO_MEMORY; status; ++failures) {
    core_fail_allocation(failures + 1);
    std::vector<T> r(expected.size());
    const i64 flags[] = {0, 1, 1, 0, 1};
    // The arguments are filled in by hand, as the spline's own call expects one known status. The
    // flags are 64-bit integers here, so the task has to be wide.
    spline.task->int64_flag = 1;
    spline.call.nsite = 600;
    spline.call.site = site.data();
    spline.call.dorder = flags;
    spline.call.r = r.data();
    status = interpolate(spline.call);
    EXPECT_TRUE(status == 0 || status == ZQ_ERR_NO_MEMORY);
    // A call that fails halfway must give back what it had already taken.
    EXPECT_EQ(core_live_blocks(), blocks);
  }
  core_fail_allocation(0);
  EXPECT_GT(failures, 3);  // buffers, results in another layout, and coefficients of each piece

  Spline<T> cubic(20, 500, 4);  // takes none for a few sites
  cubic.call.r_hint = ZQ_RESULTS_SITE_FUNCTION_ORDER;
  // The first allocation would fail, so success shows that this call makes none, even with 500
  // functions in another layout.
  core_fail_allocation(1);
  cubic(cubic.sites(31));
  core_fail_allocation(0);
}

}  // namespace
