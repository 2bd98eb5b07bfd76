// The cell search by every method, through the entry and through the kernels.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <random>
#include <vector>

#include "qor/zq_kernels.h"
#include "spline_task.h"

namespace {

// Short names for both precisions, so that a typed test can write the same line for float and
// double.
template <class T> constexpr T infinity = std::numeric_limits<T>::infinity();
template <class T> constexpr T nan = std::numeric_limits<T>::quiet_NaN();
using Cells = std::vector<i64>;

// The four forms of each method's kernel.
template <class T> struct Kernels {
  ZqSearchKernel<T, i32>* narrow;
  ZqSearchKernel<T, i64>*wide, *pack;
  ZqSearchKernel<T, void, i64>* generic;
};
// Pastes the precision letter and the method's name into four kernel names. Their order must be
// that of the fields of Kernels, and the order of the methods in ZQ_SEARCH_METHODS must be that of
// the ZQ_SEARCH_ constants, because the tests pick a row with kernels<T>[method].
#define ZQ_KERNELS(P, T, METHOD)                                                         \
  {qor_zq_kernel_##P##ZQ##METHOD##Search1D32, qor_zq_kernel_##P##ZQ##METHOD##Search1D64, \
   qor_zq_kernel_##P##ZQ##METHOD##Search1D64Pack, qor_zq_kernel_##P##ZQ##METHOD##Search1D},
template <class T> const Kernels<T> kernels[ZQ_SEARCH_NONE];
template <> const Kernels<float> kernels<float>[ZQ_SEARCH_NONE] = {ZQ_SEARCH_METHODS(ZQ_KERNELS, s, float)};
template <> const Kernels<double> kernels<double>[ZQ_SEARCH_NONE] = {ZQ_SEARCH_METHODS(ZQ_KERNELS, d, double)};

// The argument only selects the overload, so entry(T()) yields the entry for T; its value is not
// used.
constexpr auto entry(float) { return qor_zq_kernel_sZQSearch1D; }
constexpr auto entry(double) { return qor_zq_kernel_dZQSearch1D; }

// Owns one search task from its creation to its end. The task goes on reading the caller's
// breakpoints, as the test that moves them afterwards shows, so `x` must outlive it.
template <class T> struct Task {
  SplineTask<T>* task = nullptr;

  // With no functions and no values, the task can only search. For a uniform grid `x` holds just
  // the two ends while `nx` still counts all breakpoints. The check is an EXPECT because a
  // constructor can't use the ASSERT macros, which return.
  Task(const std::vector<T>& x, i64 nx, i64 x_hint, i32 wide) {
    EXPECT_EQ(new_task(&task, nx, x.data(), x_hint, 0, nullptr, ZQ_NO_HINT, wide), ZQ_OK);
  }
  ~Task() { qor_zq_kernel_DeleteTask(&task); }

  struct Hints {
    i64 site = 0;
    const T* data = nullptr;
    ZqSearchCallback<T>* callback = nullptr;
    void* params = nullptr;
  };
  // `nsite` is separate from the size of `sites`, because evenly spread sites are given by their
  // two ends alone. The status is returned unchecked for the tests that expect an error.
  i32 search(const std::vector<T>& sites, i64 nsite, Hints hints, Cells& cells) const {
    // Starts as a copy of `cells`, so that an entry the search leaves alone comes back with the
    // value the caller put there, in either width.
    std::vector<i32> narrow(cells.begin(), cells.end());
    void* const out = task->int64_flag ? static_cast<void*>(cells.data()) : narrow.data();
    const i32 status = entry(T())(task, 0, nsite, sites.data(), hints.site, hints.data, out, hints.callback,
                                  hints.params, lent_services());
    if (!task->int64_flag) cells.assign(narrow.begin(), narrow.end());
    return status;
  }
  Cells search(const std::vector<T>& sites, Hints hints = {}) const {
    // No correct cell is negative, so a -1 that remains shows a site that was skipped.
    Cells cells(sites.size(), -1);
    EXPECT_EQ(search(sites, i64(sites.size()), hints, cells), ZQ_OK);
    return cells;
  }
};

template <class T> Cells expected_cells(const std::vector<T>& x, const std::vector<T>& sites) {
  Cells cells;
  for (T s : sites) cells.push_back(s == x.back() ? std::ssize(x) - 1 : std::ranges::upper_bound(x, s) - x.begin());
  return cells;
}

// Breakpoints with widths that differ more the larger `spread` is.
template <class T> std::vector<T> random_grid(i64 nx, double spread) {
  // A fixed seed, so that calls with the same arguments build the same grid.
  std::mt19937 random(7);
  // Widths are exp of this number: a spread of 0.1 gives about 0.90 to 1.11, a spread of 5 about
  // 0.007 to 148. The nextafter below keeps the grid strictly ascending where a small width would
  // be lost in rounding.
  std::uniform_real_distribution<double> exponent(-spread, spread);
  std::vector<T> x{T(-3)};
  while (std::ssize(x) < nx)
    x.push_back(std::max(std::nextafter(x.back(), infinity<T>), x.back() + T(std::exp(exponent(random)))));
  return x;
}

// Every breakpoint and its neighbours, sites between and beyond them, in any order.
template <class T> std::vector<T> telling_sites(const std::vector<T>& x) {
  std::vector<T> sites{-infinity<T>, infinity<T>, x[0] - 1, x.back() + 1, std::numeric_limits<T>::max()};
  // The neighbours differ from the breakpoint in the last bit, so they show on which side a cell
  // is closed.
  for (T s : x) sites.insert(sites.end(), {s, std::nextafter(s, -infinity<T>), std::nextafter(s, infinity<T>)});
  std::mt19937 random(1);
  std::uniform_real_distribution<T> within(x[0], x.back());
  for (int i = 0; i < 9000; ++i) sites.push_back(within(random));
  std::ranges::shuffle(sites, random);
  return sites;
}

// Guesses that are near, far and outside.
template <class T> i32 guess(i64* n, const T* site, i64* cell, i32* final, void*, void*) {
  // Of five sites in a row, one gets a negative cell, one a cell beyond these grids, and three get
  // half the site. On breakpoints 0, 1, 2 and so on, the site 300.5 gets 150 where 301 is right.
  for (i64 i = 0; i < *n; ++i) cell[i] = i % 5 == 0 ? -9 : i % 5 == 1 ? 1 << 20 : i64(site[i] / 2);
  // Zero marks the cells as guesses that still need checking. This must come before `*n` is
  // overwritten, as it is the length.
  std::fill_n(final, *n, 0);
  *n = -1;
  return ZQ_OK;
}

template <class T> class Search : public testing::Test {
 protected:
  Search() { core_shuffle_items(true); }
  // Runs after a failed test too, so the thread count and the shuffling set for one test don't
  // reach the next.
  ~Search() {
    core_set_threads(0);
    core_shuffle_items(false);
  }
};
using Precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(Search, Precisions);

TYPED_TEST(Search, FindsTheCellByEveryMethodAndThreadCount) {
  using T = TypeParam;
  // The odd sizes, 17 and 33, get very uneven widths; the even ones get nearly equal widths.
  for (const i64 nx : {2, 16, 17, 33, 700, 40000}) {
    const std::vector<T> x = random_grid<T>(nx, nx % 2 ? 5 : 0.1);
    const std::vector<T> sites = telling_sites(x);
    std::vector<T> ascending = sites;
    std::ranges::sort(ascending);
    std::vector<T> with_gaps = ascending;
    // Only after sorting, because a NaN breaks the ordering that sort relies on. The NaNs stay out
    // of `sites`, since the unsorted searches give them another cell than expected_cells does.
    for (size_t i = 0; i < with_gaps.size(); i += 61) with_gaps[i] = nan<T>;
    std::vector<T> far_apart, clusters;  // of three sites
    for (size_t i = 0; i < with_gaps.size(); i += 997) far_apart.push_back(with_gaps[i]);
    for (size_t i = 0; i + 9 < with_gaps.size(); i += 997) {
      // Two neighbours and a third site nine places on, then a jump of almost a thousand places to
      // the next three.
      clusters.insert(clusters.end(), {with_gaps[i], with_gaps[i + 1], with_gaps[i + 9]});
    }
    const Cells cells = expected_cells(x, sites), ascending_cells = expected_cells(x, ascending);
    // The second value asks for a search from a peak and the fifth says where it is. The position
    // needn't be whole: 700 breakpoints give 233.9.
    const T peak[5] = {0, 1, 0, 0, T(nx / 3) + T(0.9)};
    for (const i64 threads : {1, 2, 7}) {
      core_set_threads(threads);
      // The cell width changes with the thread count, so that both tasks are run with narrow and
      // with wide cells.
      const Task<T> task(x, nx, 0, threads == 2), near_uniform(x, nx, ZQ_X_QUASI_UNIFORM, threads == 1);
      EXPECT_EQ(task.search(sites), cells) << nx;
      EXPECT_EQ(task.search(sites, {.data = peak}), cells) << nx;
      EXPECT_EQ(task.search(ascending, {.site = ZQ_SITES_SORTED}), ascending_cells) << nx;
      EXPECT_EQ(task.search(with_gaps, {.site = ZQ_SITES_SORTED}), expected_cells(x, with_gaps)) << nx;
      EXPECT_EQ(task.search(far_apart, {.site = ZQ_SITES_SORTED}), expected_cells(x, far_apart)) << nx;
      EXPECT_EQ(task.search(clusters, {.site = ZQ_SITES_SORTED}), expected_cells(x, clusters)) << nx;
      EXPECT_EQ(near_uniform.search(sites), cells) << nx;
    }
    // A short list, searched while the seven threads of the last round are still set.
    const std::vector<T> few(sites.begin(), sites.begin() + 31);
    EXPECT_EQ(Task<T>(x, nx, 0, 0).search(few), Cells(cells.begin(), cells.begin() + 31));
  }
}

TYPED_TEST(Search, FindsTheCellOnAUniformGridByArithmetic) {
  using T = TypeParam;
  std::vector<T> x(1001);
  for (i64 i = 0; i <= 1000; ++i) x[i] = T(i - 500);
  std::vector<T> sites = telling_sites(x);
  // Sites within 0.001 of a breakpoint but not on it are dropped, because arithmetic on the
  // position may round them onto it and into the next cell. The breakpoints themselves stay, and
  // so do the infinities, which equal their own rounding.
  std::erase_if(sites, [](T s) { return s != std::round(s) && std::abs(s - std::round(s)) < 1e-3; });
  // All that the uniform task sees of the grid; `x` only serves to work out the expected cells.
  const std::vector<T> ends{-500, 500};
  for (const i64 threads : {1, 3}) {
    core_set_threads(threads);
    const Task<T> task(ends, 1001, ZQ_X_UNIFORM, threads == 3);
    EXPECT_EQ(task.search(sites), expected_cells(x, sites));
    EXPECT_EQ(task.search(sites, {.callback = guess<T>}), expected_cells(x, sites));
  }
}

// The interpolation and integration drivers hand over blocks, whose cells every form of a kernel finds alike.
TYPED_TEST(Search, KernelsFindTheSameCellsInEveryForm) {
  using T = TypeParam;
  std::vector<T> x(600);
  for (i64 i = 0; i < 600; ++i) x[i] = T(i);
  std::vector<T> sites = telling_sites(x);
  std::erase_if(sites, [](T s) { return s != std::round(s) && std::abs(s - std::round(s)) < 1e-3; });
  std::ranges::sort(sites);
  const Cells expected = expected_cells(x, sites);
  // The kernels are called without a task below, so this one supplies the bucket table, count and
  // scale that they take as arguments.
  const Task<T> task(x, 600, 0, 1);
  const SearchBucketTable table = task.task->bucket_table;
  const i64 count = task.task->bucket_count;

  for (i64 method = 0; method < ZQ_SEARCH_NONE; ++method) {
    // These two methods work from the ends of the grid, the others from all breakpoints.
    const bool uniform = method == ZQ_SEARCH_UNIFORM || method == ZQ_SEARCH_UNI_USER_DEF;
    const T ends[2] = {x[0], x.back()};
    const T* const breakpoints = uniform ? ends : x.data();
    // What the last argument means depends on the method: the peak's position, the bucket scale,
    // or for a uniform grid the cells per unit of length, here 599 / (599 - 0) = 1.
    const T parameter = method == ZQ_SEARCH_PEAK     ? T(250.5)
                        : method == ZQ_SEARCH_HYBRID ? task.task->bucket_scale
                                                     : T(1);
    std::vector<i32> narrow(sites.size()), generic_narrow(sites.size()), final(320);
    Cells wide(sites.size()), pack(sites.size()), generic(sites.size());
    // Each run has a start of its own that lasts from block to block, so no form begins from where
    // another one stopped. The narrow form takes an i32, the others an i64.
    i32 narrow_start = 0;
    i64 starts[4] = {};
    for (i64 i = 0; i < std::ssize(sites); i += 320) {
      const i64 n = std::min<i64>(320, std::ssize(sites) - i);
      auto run = [&](auto* kernel, auto* start, auto* cell, i64 width) {
        EXPECT_EQ(kernel(600, breakpoints, n, sites.data() + i, start, nullptr, count, table, cell, width, guess<T>,
                         nullptr, nullptr, final.data(), parameter),
                  ZQ_OK);
      };
      run(kernels<T>[method].narrow, &narrow_start, narrow.data() + i, 0);
      run(kernels<T>[method].wide, &starts[0], wide.data() + i, 0);
      run(kernels<T>[method].pack, &starts[1], pack.data() + i, 0);
      run(kernels<T>[method].generic, &starts[2], static_cast<void*>(generic.data() + i), ZQ_FLAG_INT64);
      // The generic kernel learns the type behind the void pointer from the flag alone: i64 cells
      // in the call before, i32 cells here. A wrong flag would make it write the wrong number of
      // bytes.
      run(kernels<T>[method].generic, &starts[3], static_cast<void*>(generic_narrow.data() + i), ZQ_FLAG_CALLERS_CELLS);
    }
    Cells cells = expected;
    if (method == ZQ_SEARCH_USER_DEF) {  // a guess also stands for a site at the cell's right end
      for (size_t i = 0; i < sites.size(); ++i) {
        // Site 0 is such a case: its guess can be 0 / 2 = 0, and x[0] is 0, so cell 0 may stand
        // where the reference says 1. The wide form settles which cell is expected, and the other
        // forms must then agree with it.
        if (wide[i] == cells[i] - 1 && wide[i] < 600 && sites[i] == x[wide[i]]) cells[i] = wide[i];
      }
    }
    EXPECT_EQ(wide, cells) << method;
    EXPECT_EQ(pack, cells) << method;
    EXPECT_EQ(generic, cells) << method;
    EXPECT_EQ(Cells(narrow.begin(), narrow.end()), cells) << method;
    EXPECT_EQ(Cells(generic_narrow.begin(), generic_narrow.end()), cells) << method;
  }
}

TYPED_TEST(Search, SpreadsSitesEvenlyBetweenTwoEnds) {
  using T = TypeParam;
  const std::vector<T> x = random_grid<T>(100, 1), ends{x[0], x[70]};  // the last site can't miss its breakpoint unseen
  const Task<T> task(x, 100, 0, 1);
  for (const i64 n : {1, 2, 31, 128, 129, 200, 300, 1000, 4999, 5000}) {
    std::vector<T> sites(n, ends[0]);
    // Mirrors the rounding of the search: a step made with a rounded reciprocal, then one fused
    // multiply-add. Another order of operations could put a site that lies close to a breakpoint
    // into the next cell.
    for (i64 i = 1; i < n - 1; ++i) sites[i] = std::fma(T(i), (ends[1] - ends[0]) * (1 / T(n - 1)), ends[0]);
    // Set exactly, not computed. x[70] belongs to cell 71, while a value one bit lower would
    // belong to cell 70.
    if (n > 1) sites[n - 1] = ends[1];
    Cells cells(n);
    // Hands over two values but asks for `n` sites, which the search spreads itself.
    EXPECT_EQ(task.search(ends, n, {.site = ZQ_SITES_UNIFORM}, cells), ZQ_OK);
    EXPECT_EQ(cells, expected_cells(x, sites)) << n;
  }
}

TYPED_TEST(Search, EndsAUniformGridWhereTheCallerSays) {
  using T = TypeParam;
  // A breakpoint computed from a rounded width can miss 0.7 by a bit, and for which `nx` it does
  // is hard to foresee, so many are tried. The end and the number below it belong to the last
  // cell, nx - 1, and the number above it lies outside, in cell nx.
  for (i64 nx = 2; nx < 100; ++nx) {
    const std::vector<T> ends{0, T(0.7)};
    const std::vector<T> sites{std::nextafter(ends[1], T(0)), ends[1], std::nextafter(ends[1], T(1))};
    EXPECT_EQ(Task<T>(ends, nx, ZQ_X_UNIFORM, 1).search(sites), (Cells{nx - 1, nx - 1, nx})) << nx;
  }
}

TYPED_TEST(Search, RefusesABadDataHintWhereItCounts) {
  using T = TypeParam;
  const std::vector<T> x{0, 1, 2, 3};
  const Task<T> task(x, 4, 0, 1), near_uniform(x, 4, ZQ_X_QUASI_UNIFORM, 1);
  // With `asks` at 0 the peak isn't looked at, so 9 passes on a grid of four breakpoints. With 1
  // the peak must lie from 0 to 4, both included. Other values of `asks` are refused, NaN among
  // them.
  struct {
    T asks, peak;
    i32 status;
  } cases[] = {{0, 9, ZQ_OK},
               {1, 4, ZQ_OK},
               {1, 0, ZQ_OK},
               {1, T(4.5), ZQ_ERR_DATA_HINT},
               {1, T(-0.5), ZQ_ERR_DATA_HINT},
               {1, nan<T>, ZQ_ERR_DATA_HINT},
               {T(0.5), 1, ZQ_ERR_DATA_HINT},
               {nan<T>, 1, ZQ_ERR_DATA_HINT}};
  for (const auto& [asks, peak, status] : cases) {
    const T hint[5] = {0, asks, 0, 0, peak};
    Cells cells{-1};
    EXPECT_EQ(task.search({T(1.5)}, 1, {.data = hint}, cells), status) << asks << ' ' << peak;
    // The site 1.5 lies between the second and third breakpoints, so its cell is 2; a refused call
    // must leave the -1.
    EXPECT_EQ(cells[0], status ? -1 : 2);
    // A nearly uniform grid, or sorted sites as in the next call, leads to a search that doesn't
    // use the peak, so the same hint must do no harm there.
    EXPECT_EQ(near_uniform.search({T(1.5)}, 1, {.data = hint}, cells), ZQ_OK);
    EXPECT_EQ(task.search({T(1.5)}, 1, {.site = ZQ_SITES_SORTED, .data = hint}, cells), ZQ_OK);
  }
}

// What a caller's search is asked, and what it answers.
struct Script {
  std::vector<i32> statuses;  // of each call; the last one also of those that follow
  i64 cell;
  i32 final;
  // One entry for each call, holding the number of sites asked about; its length also tells
  // `follow` which call it is in.
  Cells asked = {};
};
template <class T> i32 follow(i64* n, const T*, i64* cell, i32* final, void* params, void* aux) {
  Script& script = *static_cast<Script*>(params);
  EXPECT_EQ(aux, nullptr);
  const size_t call = script.asked.size();
  script.asked.push_back(*n);
  // The count can be 0, and the maximum also keeps a negative one from reaching fill_n.
  std::fill_n(cell, std::max<i64>(*n, 0), script.cell);
  std::fill_n(final, std::max<i64>(*n, 0), script.final);
  // With statuses 5, 0, 7 the third call and later ones return 7. The list must not be empty, or
  // size() - 1 would wrap around.
  return script.statuses[std::min(call, script.statuses.size() - 1)];
}

TYPED_TEST(Search, AsksTheCallersSearchBlockByBlock) {
  using T = TypeParam;
  const std::vector<T> x{0, 1, 2, 3, 4, 5}, sites(300, T(2.5));
  // The callback is asked about 128 sites at a time until a block is shorter than that. So 300
  // sites make calls of 128, 128 and 44, while 256 need a third call with 0, and no sites at all
  // still make one call.
  for (const i32 wide : {0, 1}) {
    const Task<T> task(x, 6, 0, wide);
    struct {
      i64 nsite;
      Script script;
      i32 status;
      Cells asked;
      i64 cell, searched;
    } cases[] = {
        {300, {{0}, 5, 0}, 0, {128, 128, 44}, 3, 300},                 // guesses are corrected
        {300, {{0}, 77, 1}, 0, {128, 128, 44}, 77, 300},               // final cells stand, even wrong ones
        {256, {{ZQ_SEARCH_FINAL}, 77, 0}, 0, {128, 128, 0}, 77, 256},  // nobody looks at the flags
        {300, {{5, 0, 7}, 1, 0}, 7, {128, 128, 44}, 3, 300},           // the last call's status counts,
        {300, {{0, -3}, 1, 0}, -3, {128, 128}, 3, 128},                // but an error ends the search
        {0, {{4}, 1, 0}, 4, {0}, 0, 0},
    };
    // By reference, as the script records its calls in the case itself. The table is built anew
    // for each width, so the record starts empty.
    for (auto& c : cases) {
      Cells cells(300, -1), expected(300, -1);
      // Cells from `searched` on must still be -1. When the second call fails with -3, that means
      // its own block too, though the callback had filled in cells for it.
      std::fill_n(expected.begin(), c.searched, c.cell);
      EXPECT_EQ(task.search(sites, c.nsite, {.callback = follow<T>, .params = &c.script}, cells), c.status);
      EXPECT_EQ(c.script.asked, c.asked);
      EXPECT_EQ(cells, expected);
    }
  }
}

TYPED_TEST(Search, FindsTheCellsOfABlockOfWhichTheCallersSearchSaysNothing) {
  using T = TypeParam;
  const std::vector<T> x{0, 1, 2, 3, 4, 5}, sites(200, 2);
  Cells expected(200, 3);
  // The first block of 128 keeps the callback's final cell 2. The other 72 sites get 3, the cell
  // that starts at 2. Answers left over from the first block would show, since 2 is also the right
  // end of cell 2 and would be accepted as a guess.
  std::fill_n(expected.begin(), 128, 2);
  for (const i32 wide : {0, 1}) {
    bool answered = false;
    const auto answer_once = [](i64* n, const T*, i64* cell, i32* final, void* answered, void*) -> i32 {
      // exchange returns the old value, so only the first call gets past this line; later ones
      // report success and write nothing.
      if (std::exchange(*static_cast<bool*>(answered), true)) return ZQ_OK;
      std::fill_n(cell, *n, 2);
      std::fill_n(final, *n, 1);
      return ZQ_OK;
    };
    EXPECT_EQ(Task<T>(x, 6, 0, wide).search(sites, {.callback = answer_once, .params = &answered}), expected);
  }
}

TYPED_TEST(Search, LetsAGuessStandForBothEndsOfItsCell) {
  using T = TypeParam;
  const std::vector<T> x{0, 1, 2, 3, 4, 5};
  const Task<T> task(x, 6, 0, 1);
  // The site 2 ends cell 2 and begins cell 3, so either guess stands, while 1 or 5 is corrected to
  // 3. No comparison can prove a guess for NaN wrong, so it is kept but limited to 0 to 6: -2
  // becomes 0, 4 stays and 15 becomes 6.
  struct {
    T site;
    i64 guess, cell;
  } cases[] = {{2, 2, 2}, {2, 3, 3}, {2, 1, 3},  {2, 5, 3},       {0, 0, 0},      {0, 1, 1},      {5, 9, 5},
               {5, 2, 5}, {7, 1, 6}, {-1, 4, 0}, {nan<T>, -2, 0}, {nan<T>, 4, 4}, {nan<T>, 15, 6}};
  for (const auto& [site, guess, cell] : cases) {
    Script script{{0}, guess, 0};
    EXPECT_EQ(task.search({site}, {.callback = follow<T>, .params = &script}), Cells{cell}) << site << ' ' << guess;
  }
}

// However far apart they lie, and though the breakpoints have moved since the task was created.
TYPED_TEST(Search, GivesSortedSitesThatDontAscendNoSmallerCells) {
  using T = TypeParam;
  for (const i64 nx : {24, 24000}) {
    std::vector<T> x = random_grid<T>(nx, 1);
    const Task<T> task(x, nx, 0, 1);
    // What the task worked out from the old breakpoints no longer fits, so the cells must come
    // from the breakpoints as they are now.
    for (T& breakpoint : x) breakpoint *= 3;
    const i64 middle = nx / 2, later = nx / 4 * 3;
    std::vector<T> sites{x[nx / 3], x[middle], x[middle + 2], x[nx / 4], nan<T>, x.back(), x[middle], x[later]};
    // For 24 breakpoints these are 9, 13, 15, 15, 24, 23, 15 and 19. x[6] comes after x[14] and so
    // keeps cell 15 instead of its own 7. The NaN and the last breakpoint get 24 and 23 without
    // raising that limit, as the following x[12] gets 15 again.
    Cells cells{nx / 3 + 1, middle + 1, middle + 3, middle + 3, nx, nx - 1, middle + 3, later + 1};
    sites.resize(70, x[later - 1]);
    // x[17] would be in cell 18, but the sites before it have reached 19.
    cells.resize(70, later + 1);
    sites.insert(sites.end(), {x[nx - 3], x[nx - 5]});
    cells.insert(cells.end(), 2, nx - 2);
    EXPECT_EQ(task.search(sites, {.site = ZQ_SITES_SORTED}), cells);
  }
}

// A site that is no number still gets a cell that can be evaluated.
TYPED_TEST(Search, GivesSitesThatAreNoNumberACell) {
  using T = TypeParam;
  const std::vector<T> x = random_grid<T>(100, 0.1), sites(40, nan<T>), ends{0, 1};
  const T peak[5] = {0, 1, 0, 0, 30};
  const Task<T> task(x, 100, 0, 1);
  EXPECT_EQ(Task<T>(ends, 100, ZQ_X_UNIFORM, 1).search(sites), Cells(40, 0));
  EXPECT_EQ(Task<T>(x, 100, ZQ_X_QUASI_UNIFORM, 1).search(sites), Cells(40, 0));
  // The cell depends on the method: sorted sites get the one past the last breakpoint, a search
  // from a peak stays where it started, and the others give 0. All lie within 0 to 100.
  EXPECT_EQ(task.search(sites, {.site = ZQ_SITES_SORTED}), Cells(40, 100));
  EXPECT_EQ(task.search(sites, {.data = peak}), Cells(40, 30));
  EXPECT_EQ(task.search(sites), Cells(40, 0));
}

// Such cells mean nothing, but whoever uses them stays within the spline.
TYPED_TEST(Search, KeepsToTheCellsThatExistOnAGridThatDoesntAscend) {
  using T = TypeParam;
  constexpr T huge = std::numeric_limits<T>::max();
  const std::vector<T> sites{0, T(2.5), 4, 5, 7, T(1e9), T(1e30), huge, infinity<T>, -huge, nan<T>, 60};
  std::vector<T> long_descent = random_grid<T>(160, 1);
  std::ranges::reverse(long_descent);
  const std::vector<T> grids[] = {{4, 3, 2, 1, 0}, long_descent,   {1, 1, 1},           {4, 9, -1, 7, 0},
                                  {0, 1, nan<T>},  {nan<T>, 1, 2}, {-huge, huge, huge}, {infinity<T>, 0, -infinity<T>}};
  const T peak[5] = {0, 1, 0, 0, 2};
  for (const std::vector<T>& x : grids) {
    const i64 nx = std::ssize(x);
    // Under the uniform hint the first two values are the ends, so these grids also give a
    // descending range, a width of zero, a NaN end and a difference that overflows.
    for (const i64 x_hint : {ZQ_NO_HINT, ZQ_X_QUASI_UNIFORM, ZQ_X_UNIFORM}) {
      const Task<T> task(x, nx, x_hint, x_hint == ZQ_X_UNIFORM);
      Script script{{0}, 1, 0};
      for (const Cells& cells :
           {task.search(sites), task.search(sites, {.site = ZQ_SITES_SORTED}), task.search(sites, {.data = peak}),
            task.search(sites, {.callback = follow<T>, .params = &script})}) {
        // Only the range is checked, 0 to `nx` with both included, because a grid out of order has
        // no right cell to compare with.
        EXPECT_GE(std::ranges::min(cells), 0) << x[0] << ", hint " << x_hint;
        EXPECT_LE(std::ranges::max(cells), nx) << x[0] << ", hint " << x_hint;
      }
    }
  }
}

TEST(FloatSearch, StartsFromThePeakInTheLastCellWhereFloatsRoundItUp) {
  // Floats above 2^24 are 2 apart, so 16777219 lies halfway between two of them and rounds to the
  // even one, 16777220. The peak handed over is therefore nx + 1, one past the last cell, and the
  // search has to bring it back.
  constexpr i64 nx = (1 << 24) + 3;
  // All breakpoints are zero, so the site 1 lies beyond them and its cell is `nx`.
  const auto x = untouched_zeros<float>(nx + 1);
  SplineTask<float> task{};
  task.nx = nx;
  task.x = x.get();
  const float peak[5] = {0, 1, 0, 0, float(nx)}, site = 1;
  i32 cell = -1;
  EXPECT_EQ(qor_zq_kernel_sZQSearch1D(&task, 0, 1, &site, 0, peak, &cell, nullptr, nullptr, core_services()), ZQ_OK);
  EXPECT_EQ(cell, nx);
  // Reset, so that the kernel can't pass on the cell that the entry has just written.
  cell = -1;
  qor_zq_kernel_sZQPeakSearch1D32(nx, x.get(), 1, &site, nullptr, peak, 0, nullptr, &cell, 0, nullptr, nullptr, nullptr,
                                  nullptr, float(nx));
  EXPECT_EQ(cell, nx);
}

TYPED_TEST(Search, RefusesNarrowCellsThatWouldOverflow) {
  using T = TypeParam;
  const std::vector<T> ends{0, 1}, site{2};
  // A site beyond the right end gets cell `nx`, the largest there is. 2147483647 just fits an i32
  // and 2147483648 doesn't. The grid is uniform, so it takes two values and not billions.
  for (const i64 nx : {i64(INT32_MAX), i64(INT32_MAX) + 1}) {
    const bool fits = nx == INT32_MAX;
    EXPECT_EQ(Task<T>(ends, nx, ZQ_X_UNIFORM, 1).search(site), Cells{nx});
    Cells cells{-1};
    EXPECT_EQ(Task<T>(ends, nx, ZQ_X_UNIFORM, 0).search(site, 1, {}, cells), fits ? ZQ_OK : ZQ_ERR_NX);
    EXPECT_EQ(cells[0], fits ? nx : -1);
    const auto run = [&](auto* kernel) {
      i32 cell;
      // The last argument is the cells per unit of length, (nx - 1) / (1 - 0). Both forms run here
      // write an i32, so both must turn down the larger grid.
      return kernel(nx, ends.data(), 1, site.data(), nullptr, nullptr, 0, nullptr, &cell, ZQ_FLAG_CALLERS_CELLS,
                    nullptr, nullptr, nullptr, nullptr, T(nx - 1));
    };
    EXPECT_EQ(run(kernels<T>[ZQ_SEARCH_UNIFORM].narrow), fits ? ZQ_OK : ZQ_ERR_NX);
    EXPECT_EQ(run(kernels<T>[ZQ_SEARCH_UNIFORM].generic), fits ? ZQ_OK : ZQ_ERR_NX);
  }
}

}  // namespace
