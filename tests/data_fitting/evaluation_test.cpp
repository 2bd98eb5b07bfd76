// The evaluators of blocks of sites with known cells: what they compute, how they round, and how callbacks take part.
#include "data_fitting/dispatch.h"
#include "data_fitting/evaluation/block.h"
#include "spline_problem.h"

namespace {

// Holds one argument block that the tests fill step by step. The block stores bare pointers, so
// sites, cells and flags have to outlive the run.
template <class Form> class Evaluator : public testing::Test {
 protected:
  using T = typename Form::first_type;
  using Cell = typename Form::second_type;

  evaluation::Block<T, Cell> b{};  // the next call's arguments
  i64 der4[4] = {};
  std::vector<T> r;

  // Asks for the orders whose flags are set, and makes room for `rows` sites.
  void ask(const std::vector<Cell>& flags, i64 rows) {
    // The block has the flags twice: the full list, and the first four padded with zeros. Flags
    // {0, 1, 1} give {0, 1, 1, 0} here.
    std::fill_n(der4, 4, 0);
    std::copy_n(flags.begin(), std::min<std::size_t>(flags.size(), 4), der4);
    b.int_flags = std::is_same_v<Cell, i64> ? ZQ_FLAG_INT64 : 0;
    b.ndorder = i64(flags.size());
    b.dorder = flags.data();
    // The number of results per site, as flags are 0 or 1. Flags {0, 1, 1} make 2.
    b.nder = std::accumulate(flags.begin(), flags.end(), i64(0));
    b.der4 = der4;
    // Every place gets the marker, so tests can see what wasn't written. The pointer is taken
    // afterwards because assign may move the storage.
    r.assign(rows * b.nder, untouched);
    b.r = r.data();
  }

  void set_sites(const std::vector<T>& site, const std::vector<Cell>& cell) {
    b.n = i64(site.size());
    b.site = site.data();
    b.cell = cell.data();
  }

  i32 run_plain(i64 kind) const { return b.pass_to(_Interpolate1DDispatch<T, Cell>[kind]); }
  i32 run_callback_form(i64 kind) const { return b.pass_to(_Interpolate1DDispatchCB<T, Cell>[kind]); }

  static constexpr T untouched = -77;
};

using Forms =
    testing::Types<std::pair<float, i32>, std::pair<float, i64>, std::pair<double, i32>, std::pair<double, i64>>;
TYPED_TEST_SUITE(Evaluator, Forms);
#define USE_FORM                           \
  using T = typename TestFixture::T;       \
  using Cell = typename TestFixture::Cell; \
  auto& b = this->b;                       \
  auto& r = this->r

// The coefficients per piece. For the arbitrary kind 12 is this test's choice, and it goes to the
// evaluator as b.order.
i64 order_of(i64 kind) {
  return kind == ZQ_KIND_LINEAR ? 2 : kind == ZQ_KIND_CUBIC ? 4 : kind == ZQ_KIND_ARBITRARY ? 12 : 3;
}

// The piece of a site, when pieces begin at all ends but the last one.
template <class T> i64 piece_of(const std::vector<T>& ends, T site) {
  // Sites outside go to the nearest piece. With ends 0, 1, 2 the site 1 gives 2 - 1 = 1, the site
  // 2 gives 3 - 1 = 2, clamped to 1, and -1 gives -1, clamped to 0.
  return std::clamp<i64>(std::upper_bound(ends.begin(), ends.end(), site) - ends.begin() - 1, 0, i64(ends.size()) - 2);
}

TYPED_TEST(Evaluator, GivesTheDerivativesOfEachSitesPolynomial) {
  USE_FORM;
  b.nx = 6;
  for (const bool uniform : {false, true}) {
    // A uniform grid is given by its two ends only. Six breakpoints make five intervals, so h is 2
    // / 5 = 0.4.
    const std::vector<T> x = uniform ? std::vector<T>{0, 2} : std::vector<T>{0, T(0.3), 1, T(1.1), T(1.7), 2};
    b.x = x.data();
    b.x_hint = uniform ? ZQ_X_UNIFORM : ZQ_NO_HINT;
    b.h = uniform ? T(0.4) : T(0);
    std::vector<T> breakpoint = x, knot = {0};
    // These are the multiples of h as rounded in T. Sites lie directly beside them, so a
    // breakpoint off by one bit would put a site in another piece.
    if (uniform) breakpoint = {0, T(0.4), 2 * T(0.4), std::fma(T(0.4), T(3), T(0)), 4 * T(0.4), 5 * T(0.4)};
    // One knot lies within each interval, at 0.7 of its width, for example at 0.21 between 0 and
    // 0.3. With both ends that makes seven knots and six pieces, one more than the breakpoints
    // have.
    for (int i = 1; i < 6; ++i) knot.push_back(T(0.3) * breakpoint[i - 1] + T(0.7) * breakpoint[i]);
    knot.push_back(2);
    b.ic = knot.data();
    // One site beyond either end, then each end together with the nearest number below it, where a
    // wrong choice of piece shows.
    std::vector<T> site = {-1, 3};
    for (const std::vector<T>& ends : {breakpoint, knot}) {
      for (T end : ends) site.insert(site.end(), {std::nextafter(end, T(-9)), end});
    }
    // A cell is the number of breakpoints not above the site: 0 for -1, and 6 from the last
    // breakpoint on. It refers to breakpoints even for the kind whose pieces begin at knots.
    std::vector<Cell> cell;
    for (T s : site)
      cell.push_back(Cell(std::upper_bound(breakpoint.begin(), breakpoint.end(), s) - breakpoint.begin()));
    this->set_sites(site, cell);

    for (const i64 kind : {ZQ_KIND_LINEAR, ZQ_KIND_QUADRATIC, ZQ_KIND_CUBIC, ZQ_KIND_SUBBOTIN, ZQ_KIND_ARBITRARY}) {
      const i64 order = b.order = order_of(kind);
      const Rows<T> coeff = rough_values<T>(2, 6 * order);
      // Only function 1 is asked for, so the null pointer of function 0 must not be followed.
      T* const coefficients[] = {nullptr, const_cast<T*>(coeff[1].data())};
      b.coeff = coefficients;
      b.fn = 1;
      for (const std::vector<Cell>& flags : {std::vector<Cell>{1}, {1, 1}, {0, 1, 1}, std::vector<Cell>(order, 1)}) {
        this->ask(flags, b.n);
        ASSERT_EQ(this->run_plain(kind), 0);
        // Moves on only for orders whose flag is set, because results are stored without gaps for
        // the others.
        const T* result = r.data();
        for (i64 i = 0; i < b.n; ++i) {
          const i64 piece = piece_of(kind == ZQ_KIND_SUBBOTIN ? knot : breakpoint, site[i]);
          // The distance is measured from the breakpoint even where pieces begin at knots, so it
          // can be negative. Knot piece 1 begins at 0.21, 0.09 before breakpoint 1 at 0.3.
          const T t = site[i] - breakpoint[piece];
          const T* const c = &coeff[1][piece * order];
          std::vector<T> sizes(c, c + order);
          for (T& size : sizes) size = std::abs(size);
          for (int k = 0; k < int(flags.size()); ++k) {
            if (!flags[k]) continue;
            // An order beyond the polynomial still has its place among the results, but the
            // evaluator leaves it as it was. For the linear kind that is so from the second
            // derivative on.
            const double wanted = k < order ? value(c, order, t, k) : double(this->untouched);
            // The same polynomial with all signs positive measures the size of its terms. Where
            // terms cancel, the result is small but their rounding errors aren't.
            const double scale = value(sizes.data(), order, std::abs(t), k);
            EXPECT_NEAR(*result++, wanted, double(order) * std::numeric_limits<T>::epsilon() * scale)
                << "kind " << kind << ", site " << site[i] << ", derivative " << k;
          }
        }
      }
    }
  }
}

// Value and slope of the first site and of the last of nine, which are the same site, from exact arithmetic rounded at
// each step. In the callback form the double quadratics have but one form.
template <class T> struct Rounding {
  i64 kind;
  T first[2], ninth[2];
};
template <class T> struct Roundings;
template <> struct Roundings<float> {
  static constexpr float t = 0x1.b1c924p-1;
  static constexpr float c[] = {0x1.655556p-5, 0x1.b9aaaap-2, -0x1.985556p-2, 0x1.41aaaap-1, 0x1.ef2aaap-1};
  // The tests compare these with ==, so the last bit counts. For the quadratic the first value and
  // the ninth are neighbouring floats, 0x1.f70704p-4 and 0x1.f70702p-4.
  static constexpr Rounding<float> cases[] = {
      {ZQ_KIND_LINEAR, {0x1.a2dd02p-2, 0x1.b9aaaap-2}, {0x1.a2dd02p-2, 0x1.b9aaaap-2}},
      {ZQ_KIND_QUADRATIC, {0x1.f70704p-4, -0x1.f47d02p-3}, {0x1.f70702p-4, -0x1.f47d04p-3}},
      {ZQ_KIND_CUBIC, {0x1.028098p-1, 0x1.1bc87ap+0}, {0x1.028096p-1, 0x1.1bc878p+0}},
      {ZQ_KIND_ARBITRARY, {0x1.00d1c2p+0, 0x1.bb07dep+1}, {0x1.00d1c2p+0, 0x1.bb07dep+1}},
  };
  // With all four orders asked for, the first site gives the value and slope that the ninth gives
  // when only two are asked for.
  static constexpr float cubic[] = {0x1.028096p-1, 0x1.1bc878p+0, 0x1.32b576p+1, 0x1.e28p+1};
};
template <> struct Roundings<double> {
  static constexpr double t = 0x1.0924924924925p+0;
  static constexpr double c[] = {-0x1.4055555555555p-2, -0x1.2955555555555p-2, 0x1.1895555555555p+0,
                                 -0x1.c2aaaaaaaaaabp-1, 0x1.748p-1};
  static constexpr Rounding<double> cases[] = {
      {ZQ_KIND_LINEAR, {-0x1.3a24924924924p-1, -0x1.2955555555555p-2}, {-0x1.3a24924924924p-1, -0x1.2955555555555p-2}},
      {ZQ_KIND_QUADRATIC, {0x1.1fd2aaaaaaaacp-1, 0x1.fae0000000000p+0}, {0x1.1fd2aaaaaaaadp-1, 0x1.fae0000000001p+0}},
      {ZQ_KIND_CUBIC, {-0x1.a9bfbc5496446p-2, -0x1.b48bc14e5e0abp-1}, {-0x1.a9bfbc5496445p-2, -0x1.b48bc14e5e0acp-1}},
      {ZQ_KIND_ARBITRARY, {0x1.af84a207bf755p-2, 0x1.30b77231426d1p+1}, {0x1.af84a207bf755p-2, 0x1.30b77231426cfp+1}},
  };
  static constexpr double cubic[] = {-0x1.a9bfbc5496445p-2, -0x1.b48bc14e5e0acp-1, -0x1.a38f3cf3cf3d1p+1, -0x1.52p+2};
};

TYPED_TEST(Evaluator, RoundsByRequestAndPlaceInTheBlock) {
  USE_FORM;
  using Expected = Roundings<T>;
  const std::vector<T> x = {0, 9}, site(9, Expected::t), origin(9, 0);
  const std::vector<Cell> cell(9, 1), interval(9, 0), pair = {1, 1}, all(4, 1);
  T* const coeff[] = {const_cast<T*>(Expected::c)};
  b.nx = 2;
  b.coeff = coeff;
  b.ny = 1;
  for (const Rounding<T>& expected : Expected::cases) {
    b.order = 5;
    for (const bool callback_form : {false, true}) {
      // The two forms read the block differently. The plain one gets the grid and cells counted
      // from 1, the callback form the left end of each site's interval and intervals counted from
      // 0.
      b.x = callback_form ? origin.data() : x.data();
      this->set_sites(site, callback_form ? interval : cell);
      this->ask(pair, 9);
      EXPECT_EQ(callback_form ? this->run_callback_form(expected.kind) : this->run_plain(expected.kind), 0);
      const bool one_form = callback_form && (expected.kind == ZQ_KIND_ARBITRARY ||
                                              (expected.kind == ZQ_KIND_QUADRATIC && std::is_same_v<T, double>));
      for (int k : {0, 1}) {
        EXPECT_EQ(r[k], expected.first[k]) << expected.kind;
        // Eight sites with two results each come before the ninth, so its results begin at 16.
        EXPECT_EQ(r[16 + k], one_form ? expected.first[k] : expected.ninth[k]) << expected.kind;
      }
    }
  }
  // The loop ended with the callback form's arguments, so the grid and the cells counted from 1
  // are put back.
  b.x = x.data();
  this->set_sites(site, cell);
  this->ask(all, 9);
  EXPECT_EQ(this->run_plain(ZQ_KIND_CUBIC), 0);
  for (int k = 0; k < 4; ++k) EXPECT_EQ(r[k], Expected::cubic[k]);
}

TYPED_TEST(Evaluator, StepsAndLookUpsTakeValuesOfBreakpoints) {
  USE_FORM;
  struct Case {
    T site;
    Cell cell;
    T left, right, lookup;  // 0: refused
  };
  const std::vector<T> x = {0, 1, 2};
  // Between breakpoints the left step takes the value at the right end and the right step that at
  // the left end: 20 and 10 at 0.5. On a breakpoint both take its own value, and outside the
  // nearest one. Look-ups accept breakpoints only.
  const Case cases[] = {{-1, 0, 10, 10, 0},     {0, 1, 10, 10, 10}, {T(0.5), 1, 20, 10, 0}, {1, 2, 20, 20, 20},
                        {T(1.5), 2, 30, 20, 0}, {2, 2, 30, 30, 30}, {3, 3, 30, 30, 0}};
  // The two functions alternate in one array. Function 1, the one asked for, has 10, 20 and 30,
  // and a -1 in a result would come from function 0.
  std::vector<T> values = {-1, 10, -1, 20, -1, 30};
  T* const y[] = {values.data()};
  const std::vector<Cell> flags = {1};
  b.nx = 3;
  b.y = y;
  b.y_hint = ZQ_LAYOUT_COLUMNS;
  b.ny = 2;
  b.fn = 1;
  for (const bool uniform : {false, true}) {
    const std::vector<T> ends = {0, 2};
    b.x = uniform ? ends.data() : x.data();
    b.x_hint = uniform ? ZQ_X_UNIFORM : ZQ_NO_HINT;
    // Becomes 1 on the uniform grid, the distance of three breakpoints from 0 to 2, and 0
    // otherwise.
    b.h = uniform;
    for (const Case& c : cases) {
      const std::vector<T> site = {c.site};
      const std::vector<Cell> cell = {c.cell};
      this->set_sites(site, cell);
      this->ask(flags, 1);
      EXPECT_EQ(this->run_plain(ZQ_KIND_STEP_LEFT), 0);
      EXPECT_EQ(r[0], c.left) << c.site;
      EXPECT_EQ(this->run_plain(ZQ_KIND_STEP_RIGHT), 0);
      EXPECT_EQ(r[0], c.right) << c.site;
      EXPECT_EQ(this->run_plain(ZQ_KIND_LOOKUP), c.lookup ? 0 : ZQ_ERR_LOOKUP_SITE) << c.site;
      // A refused look-up writes nothing, so the right step's result from the call before is still
      // there.
      EXPECT_EQ(r[0], c.lookup ? c.lookup : c.right);
    }
  }
}

TYPED_TEST(Evaluator, LookUpsRefuseOtherRequestsAfterOtherSites) {
  USE_FORM;
  // On a uniform grid a site may miss its breakpoint by the tolerance, from below by less than that.
  const T tolerance = std::is_same_v<T, double> ? T(0x1p-40) : T(0x1p-12);
  // The breakpoints are 0, 0.5, 1, 1.5 and 2, so the accepted sites near 1 find the value 30.
  const std::vector<T> x = {0, 2};
  std::vector<T> values = {10, 20, 30, 40, 50};
  T* const y[] = {values.data()};
  b.nx = 5;
  b.x = x.data();
  b.x_hint = ZQ_X_UNIFORM;
  b.h = T(0.5);
  b.y = y;
  struct Case {
    T site;
    Cell cell;
    std::vector<Cell> flags;
    i32 status;
  };
  // Above 1 a miss by the whole tolerance is accepted, below 1 only a smaller one. The last case
  // is wrong in both site and flags and must report the site, while wrong flags alone give errors
  // of their own.
  const Case cases[] = {{1 + tolerance, 3, {1}, 0},          {1 + 2 * tolerance, 3, {1}, ZQ_ERR_LOOKUP_SITE},
                        {1 - tolerance / 2, 2, {1}, 0},      {1 - tolerance, 2, {1}, ZQ_ERR_LOOKUP_SITE},
                        {NAN, 3, {1}, ZQ_ERR_LOOKUP_SITE},   {1, 3, {1, 1}, ZQ_ERR_LOOKUP_NDORDER},
                        {1, 3, {0, 1}, ZQ_ERR_LOOKUP_VALUE}, {T(1.25), 3, {1, 1}, ZQ_ERR_LOOKUP_SITE}};
  for (const Case& c : cases) {
    const std::vector<T> site = {c.site};
    const std::vector<Cell> cell = {c.cell};
    this->set_sites(site, cell);
    this->ask(c.flags, 1);
    EXPECT_EQ(this->run_plain(ZQ_KIND_LOOKUP), c.status) << c.site;
    EXPECT_EQ(r[0], c.status ? this->untouched : 30) << c.site;
  }
}

// What a callback was given, and the status it is to return.
template <class T> struct Seen {
  i32 status;
  std::vector<T> sites = {};
  std::vector<i64> intervals = {};
  // How many numbers the callback writes, which must not exceed the room that the evaluator
  // provides.
  i64 results;

  static i32 call(i64* n, i64* interval, const T* site, T* r, void* params, void* reserved) {
    Seen& seen = *static_cast<Seen*>(params);
    seen.sites.assign(site, site + *n);
    seen.intervals.assign(interval, interval + *n);
    // Numbers the results 1, 2, 3 and so on, so the test can tell where each one ends up. The
    // count is then set to 0, and the evaluator must still store the results of both sites.
    std::iota(r, r + seen.results, T(1));
    *n = 0;
    EXPECT_EQ(reserved, nullptr);
    return seen.status;
  }
};

TYPED_TEST(Evaluator, CallbacksEvaluateAGroupForAllFunctions) {
  USE_FORM;
  const std::vector<T> site = {T(0.5), T(1.5)};
  const std::vector<Cell> interval = {0, 1}, flags = {1, 1};
  // The rows for the sites' results: site 0 goes to row 2 and site 1 to row 0.
  const std::vector<i64> row = {2, 0};
  for (const i64 ny : {3, 257}) {  // the results of the second fit no more on the stack
    // Whatever status the callback returns comes back unchanged, and its results are stored even
    // when it isn't 0.
    for (const i32 status : {0, 7, -5}) {
      // Room for ny functions, two sites and two orders each.
      Seen<T> seen{.status = status, .results = ny * 2 * 2};
      this->set_sites(site, interval);
      this->ask(flags, 4 * ny);
      b.fn_stride = 4;
      b.ny = ny;
      b.row = row.data();
      b.cb = Seen<T>::call;
      b.cb_params = &seen;
      EXPECT_EQ(this->run_callback_form(ZQ_KIND_CUBIC), status);
      EXPECT_EQ(seen.sites, site);
      EXPECT_EQ(seen.intervals, (std::vector<i64>{0, 1}));
      for (i64 function = 0; function < ny; ++function) {
        // Each function takes four numbers in turn. Function 1 has 5 and 6 for site 0, expected in
        // row 2, and 7 and 8 for site 1, expected in row 0. Rows 1 and 3 keep the marker.
        const T first = T(4 * function + 1);
        const T* const rows = &r[function * 4 * 2];
        EXPECT_EQ(std::vector<T>(rows, rows + 8),
                  (std::vector<T>{first + 2, first + 3, this->untouched, this->untouched, first, first + 1,
                                  this->untouched, this->untouched}));
      }
    }
  }
  Seen<T> seen{.status = 0, .results = 0};
  // The object that the loop pointed to is gone, so the block needs a new one. ny is still 257,
  // the case that has to allocate.
  b.cb_params = &seen;
  this->ask(flags, 4 * b.ny);
  core_fail_allocation(1);
  EXPECT_EQ(this->run_callback_form(ZQ_KIND_CUBIC), ZQ_ERR_NO_MEMORY);
  // Without memory the callback must not be called at all, no result may be written, and no block
  // may stay allocated.
  EXPECT_TRUE(seen.sites.empty());
  EXPECT_EQ(r, std::vector<T>(r.size(), this->untouched));
  EXPECT_EQ(core_live_blocks(), 0);
}

}  // namespace
