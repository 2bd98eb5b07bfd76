// The checks behind verify(), compiled once for every shape of function.
#include <immintrin.h>

#include <iostream>
#include <map>
#include <set>
#include <sstream>

#include "vector_math/caller.h"
#include "vector_math/errors.h"
#include "vector_math/samples.h"

namespace {

constexpr Accuracy accuracies[] = {LA, HA, EP};

// Functions with a small term that may underflow beside a normal result, which does no harm. For all others that flag
// is a false one.
bool has_underflowing_terms(const std::string& name) {
  static const std::set<std::string> real = {
      "Acos",  "Acospi", "Asin",   "Asinh", "Asinpi",    "Atan",  "Atan2",   "Atan2pi",  "Atanh", "Atanpi",
      "Cos",   "Cosd",   "Cosh",   "Cospi", "Div",       "Erf",   "ErfInv",  "Erfcx",    "Exp",   "Exp10",
      "Exp2",  "Expm1",  "Fmod",   "Hypot", "I0",        "I1",    "InvSqrt", "J0",       "J1",    "Jn",
      "Log1p", "Pow",    "Pow3o2", "Powr",  "Remainder", "Sin",   "SinCos",  "SinCospi", "Sind",  "Sinh",
      "Sinpi", "Sqrt",   "Tan",    "Tand",  "Tanh",      "Tanpi", "Y0",      "Y1",       "Yn"};
  static const std::set<std::string> complex = {"Abs", "Arg", "CIS", "Exp", "Ln", "Pow", "Powx"};
  const bool of_real = name[0] == 's' || name[0] == 'd';
  return (of_real ? real : complex).contains(name.substr(1));
}

std::string describe(const Call& call) {
  return std::string(std::array{"LA", "HA", "EP"}[call.accuracy]) + (call.flushing ? " flushing" : "") +
         (call.layout.dense() ? "" : " strided");
}

// Exactly, and NaNs with their patterns.
template <class T, std::size_t n> std::string describe(const std::array<T, n>& elements) {
  std::ostringstream text;
  for (const T& x : elements)
    for (int p = 0; p < parts<T>; ++p) {
      text << (p ? " " : &x == &elements[0] ? "(" : ", ") << std::hexfloat << part(x, p);
      if (std::isnan(part(x, p))) text << ':' << std::hex << pattern(part(x, p));
      if (p) text << 'i';
    }
  return text.str() + ')';
}

// Failures of one kind, of which the first few are enough to tell.
class Complaints {
  std::string kind_;
  std::map<std::string, std::string> examples_;  // by the way of the call
  int count_ = 0;

 public:
  explicit Complaints(std::string kind) : kind_(std::move(kind)) {}
  ~Complaints() {
    std::string all;
    for (const auto& [call, examples] : examples_) all += "\n  " + call + ':' + examples;
    if (count_) ADD_FAILURE() << kind_ << ", " << count_ << " times" << all;
  }

  template <class... Text> void add(const Call& call, const Text&... text) {
    ++count_;
    std::string& examples = examples_[describe(call)];
    if (examples.size() < 80) examples += ((std::ostringstream() << ' ') << ... << text).str() + ';';
  }
};

struct Faults {
  Complaints moved{"depends on its neighbours, the layout or the error mode"};
  Complaints signaling{"gives a signaling NaN"};
  Complaints error_number{"sets errno without a report"};
  Complaints false_flags{"raises flags for a finite result"};
  Complaints missing_flags{"raises no flag for a NaN or an infinity"};
  Complaints unlisted{"reports a status that isn't listed"};
  Complaints reads_mode{"follows the mode's flushing"};
};

template <class T, int Args, int Results, class R> class Verifier {
  using Point = std::array<T, Args>;
  using Points = std::vector<Point>;
  using Value = std::array<R, Results>;
  using Outcome = typename Caller<T, Args, Results, R>::Outcome;

 public:
  explicit Verifier(const Subject<T, Args, Results, R>& subject)
      : subject_(subject), sampler_(subject.ranges), call_(subject.name, subject.scalar) {}

  void run() {
    ASSERT_TRUE(call_.found()) << subject_.name << " has no records";
    Real::set_default_prec(200);
    errors();
    if (subject_.errors_only) return;

    Points x = wide_samples(500);
    append(x, sampler_.special());
    for (const auto& listed : subject_.listed) x.push_back(listed.x);
    sampler_.shuffle(x);
    SCOPED_TRACE(subject_.name);
    Faults faults;
    for (Accuracy accuracy : accuracies) {
      SCOPED_TRACE(describe(Call{accuracy}));
      listed_elements(accuracy);
      layouts(accuracy);
      reports(accuracy);
      changed_arguments(accuracy);
      environment(accuracy);
      for (bool flushing : {false, true}) {
        side_effects(x, accuracy, flushing, faults);
        unwatched(x, accuracy, flushing);
      }
    }
  }

 private:
  // Errors

  struct Worst {
    double error = 0;
    Point x = {};
    Value y = {};
  };
  // Of one kernel in one mode. Where a wider bound holds, errors are counted as shares of that.
  struct Record {
    Call call;
    Worst widened = {};
    std::vector<Worst> cells = std::vector<Worst>(Sampler<T, Args>::cells);
    const Worst& usual() const { return *std::ranges::max_element(cells, {}, &Worst::error); }
  };

  void errors() {
    std::vector<Record> records;
    for (Accuracy accuracy : accuracies) {
      if (call_.repeats(accuracy)) continue;
      for (bool flushing : {false, true})
        for (Layout layout : {dense_layout, strided_layout}) records.push_back({{accuracy, flushing, layout}});
    }

    const char* rounds = std::getenv("QOR_ROUNDS");
    for (int round = 0; round < (rounds ? std::atoi(rounds) : 1); ++round) {
      Points x;
      if (round % 8 == 0)
        x = wide_samples(subject_.samples);
      else
        for (int i = 0; i < subject_.samples; ++i) x.push_back(next_to_a_large_error(records[i % records.size()]));
      std::erase_if(x, [&](const Point& point) { return !in_domain(point); });
      measure(x, records);
    }

    for (const Record& record : records) {
      const auto& [call, widened, cells] = record;
      const Worst& usual = record.usual();
      auto tell = [&](const Worst& worst) {
        return subject_.name + ' ' + describe(call) + " at " + describe(worst.x) + ", giving " + describe(worst.y);
      };
      // Of an accuracy's four records the first is dense and without flushing. The others are told only where worse.
      const Record& first = records[(&record - &records[0]) / 4 * 4];
      if (&record != &first && usual.error <= first.usual().error && widened.error <= first.widened.error) continue;
      EXPECT_LE(usual.error, bound(call.accuracy)) << tell(usual);
      EXPECT_LE(widened.error, 1) << "times the wider bound: " << tell(widened);
      if (!rounds) continue;
      std::cout << "largest error " << usual.error << ": " << tell(usual) << '\n';
      if (widened.error > 0)
        std::cout << "largest share of a wider bound " << widened.error << ": " << tell(widened) << '\n';
    }
  }

  // The largest error may lie next to any large one, so a long search goes on in all cells: most often in the worst.
  Point next_to_a_large_error(const Record& record) {
    Worst worst;
    for (int i = 0; i < 32; ++i) {
      const Worst& other = record.cells[sampler_.below(record.cells.size())];
      if (other.error >= worst.error) worst = other;
    }
    return sampler_.next_to(worst.x);
  }

  void measure(const Points& x, std::vector<Record>& records) {
    std::vector<Outcome> outcomes;
    for (const Record& record : records) outcomes.push_back(call_(x, record.call));
    for (std::size_t i = 0; i < x.size(); ++i) {
      const auto due = reference(x[i]);
      const bool subnormal = has_subnormal(x[i]);
      for (int k = 0; k < Results; ++k)
        for (int p = 0; p < parts<R>; ++p) {
          const Real& value = part(due[k], p);
          const Due<PartOf<R>> in_own_terms(value, abs(value));
          for (std::size_t r = 0; r < records.size(); ++r) {
            auto& [call, widened, cells] = records[r];
            const Value& y = outcomes[r].y[i];
            if (call.flushing && (subnormal || !in_own_terms.survives_flushing())) continue;
            const Case<T, Args> element{call.accuracy, call.flushing, x[i]};
            const auto size = error_scale(element, due[k], p);
            const auto target = size ? Due<PartOf<R>>(value, *size) : in_own_terms;
            double error = call.accuracy == EP ? target.relative(part(y[k], p)) : target.ulps(part(y[k], p));
            double wider = subject_.wider_bound ? subject_.wider_bound(element) : 0;
            if (std::isinf(wider)) continue;
            Worst& worst = wider ? widened : cells[sampler_.cell(x[i])];
            if (wider) error /= wider;
            if (std::isnan(error)) error = INFINITY;
            if (error > worst.error) worst = {error, x[i], y};
          }
        }
    }
  }

  // The bounds are errors that were found, with two makers' estimates of reciprocals. Others may be a little larger.
  // What the accuracies promise, 4 units and 1, stays the limit.
  double bound(Accuracy accuracy) const {
    auto allowed = [](double bound, double promised) { return std::max(bound, std::min(1.1 * bound, promised)); };
    const auto& [la, ha, ep] = subject_.bounds;
    return std::array{allowed(la, 4), allowed(ha, 1), 1.1 * ep}[accuracy];
  }

  std::array<Exact<R>, Results> reference(const Point& x) const {
    return {std::apply([&](const auto&... a) { return subject_.reference(exact(a)...); }, x)};
  }

  // None: the part's own size.
  std::optional<Real> error_scale(const Case<T, Args>& element, const Exact<R>& due, int p) const {
    if (subject_.error_scale) {
      const Exact<R> sizes = subject_.error_scale(element, due);
      return abs(part(sizes, p));
    }
    if constexpr (is_complex<R>)
      if (subject_.by_magnitude[element.accuracy]) return hypot(due.re, due.im);
    return {};
  }

  // What else a call does

  void listed_elements(Accuracy accuracy) {
    for (const auto& expected : subject_.listed) {
      if (expected.accurate_only && accuracy != HA) continue;
      SCOPED_TRACE(describe(expected.x));
      Outcome got = call_(expected.x, {accuracy, expected.flushing});
      EXPECT_TRUE(same(got.y[0], expected.y)) << "gives " << describe(got.y[0]) << ", not " << describe(expected.y);
      EXPECT_EQ(got.reports.empty() ? 0 : got.reports[0].code, silent(accuracy) ? 0 : expected.status);
      int flags = call_(expected.x, {accuracy, expected.flushing, dense_layout, false}).flags;
      EXPECT_EQ(flags & expected.raises, expected.raises);
    }
  }

  // Each of many elements, alone and among the others.
  void side_effects(const Points& x, Accuracy accuracy, bool flushing, Faults& faults) {
    const int grave_flags =
        FE_INVALID | FE_DIVBYZERO | FE_OVERFLOW | (has_underflowing_terms(subject_.name) ? 0 : FE_UNDERFLOW);
    const Call quietly{accuracy, flushing, dense_layout, false};
    auto& [moved, signaling, error_number, false_flags, missing_flags, unlisted, reads_mode] = faults;

    const Outcome dense = call_(x, {accuracy, flushing}), strided = call_(x, {accuracy, flushing, strided_layout});
    const Outcome unflushed = call_(x, {accuracy});
    std::vector<int> status(x.size());
    for (const PuxErrorContext& report : dense.reports) {
      status[report.index] = report.code;
      if (silent(accuracy) || std::ranges::none_of(subject_.listed, [&](auto& l) { return l.status == report.code; }))
        unlisted.add(quietly, describe(x[report.index]), ": ", report.code);
    }

    Points ordinary;
    for (std::size_t i = 0; i < x.size(); ++i) {
      const Outcome alone = call_(x[i], quietly);
      const Value& y = alone.y[0];
      auto complain = [&](Complaints& kind, const auto&... more) {
        kind.add(quietly, describe(x[i]), " gives ", describe(y), more...);
      };
      // A report takes its result through a double, which under flushing makes 0 of a subnormal float.
      if (flushing && status[i] && has_subnormal(y)) continue;
      if (!same(dense.y[i], y)) complain(moved, ", and among others ", describe(dense.y[i]));
      if (!same(strided.y[i], y) && !subject_.strided_differs[accuracy] &&
          !(flushing && subject_.extended_environment[accuracy]))
        complain(moved, ", and strided ", describe(strided.y[i]));
      if (subject_.extended_environment[accuracy] && !same(unflushed.y[i], y)) complain(reads_mode);
      if (!subject_.copies_nans && any_part(y, is_signaling<PartOf<R>>)) complain(signaling);
      if (alone.error_number) complain(error_number);

      const int unfitting = subject_.unfitting_flags ? subject_.unfitting_flags({accuracy, flushing, x[i]}) : 0;
      const int raised = alone.flags & grave_flags;
      auto lacks = [&](int flags) { return !((raised | unfitting) & flags); };
      if (has_nan(y) && !has_nan(x[i]) && lacks(FE_INVALID)) complain(missing_flags);
      if (!finite(x[i])) continue;
      if (!finite(y) && !has_nan(y) && lacks(FE_DIVBYZERO | FE_OVERFLOW)) complain(missing_flags);
      if (!finite(y) || (status[i] && status[i] != PUX_STATUS_UNDERFLOW)) continue;
      const bool near_underflow =
          any_part(y, [](auto v) { return std::abs(v) < 2 * std::numeric_limits<decltype(v)>::min(); });
      if (raised & ~(near_underflow ? unfitting | FE_UNDERFLOW : unfitting))
        complain(false_flags, " and flags ", raised);
      if (!raised && !unfitting) ordinary.push_back(x[i]);
    }

    // Nor does a lane raise a flag on a path that only its neighbours need.
    constexpr std::size_t group = 37;
    for (std::size_t i = 0; i + group <= ordinary.size(); i += group)
      for (Layout layout : {dense_layout, strided_layout}) {
        const Call call{accuracy, flushing, layout, false};
        const std::span<const Point> together(&ordinary[i], group);
        if (int raised = call_(together, call).flags & grave_flags)
          false_flags.add(call, culprits(together, call, raised), " give flags ", raised);
      }
  }

  // Two elements that raise flags together.
  std::string culprits(std::span<const Point> x, const Call& call, int flags) {
    for (const Point& a : x)
      for (const Point& b : x)
        if (call_(std::array{a, b}, call).flags & flags) return describe(a) + " beside " + describe(b);
    return "the elements of a whole block";
  }

  // Every number of elements, dense, strided and in place, gives each element the bits that it gets alone.
  void layouts(Accuracy accuracy) {
    const int most = 70;
    Points x = sampler_.in_ranges(most);
    for (int i = 0; i < most && !subject_.listed.empty(); i += 5)
      x[i] = subject_.listed[i / 5 % subject_.listed.size()].x;

    for (Layout layout : {dense_layout, strided_layout, {3, -1}, {-2, 1}, {0, 1}, {1, 0}}) {
      const Call call{accuracy, false, layout};
      std::vector<Value> alone;
      for (const Point& point : x) alone.push_back(call_(point, call).y[0]);
      for (int n = 0; n <= most; ++n) {
        const Outcome got = call_({x.data(), std::size_t(n)}, call);
        for (int i = 0; i < n; ++i) {
          int last_written = layout.argument_step && layout.result_step ? i : n - 1;
          ASSERT_TRUE(same(got.y[i], alone[last_written]))
              << describe(x[last_written]) << ": element " << i << " of " << n << ", steps " << layout.argument_step
              << ' ' << layout.result_step;
        }
      }
    }
    for (Layout layout : {dense_layout, {2, 2}}) {
      const Outcome apart = call_(x, {accuracy, false, layout}),
                    in_place = call_(x, {accuracy, false, layout, true, true});
      for (int i = 0; i < most; ++i) ASSERT_TRUE(same(in_place.y[i], apart.y[i])) << "in place, " << describe(x[i]);
    }
  }

  // One report for each element with a status, in order, with its values; the callback's result stands.
  void reports(Accuracy accuracy) {
    const Points reported = with_status(accuracy);
    if (reported.empty()) return;
    const int n = 45;
    Points x = sampler_.in_ranges(n);
    for (int i = 3; i < n; i += 4) x[i] = reported[i % reported.size()];

    for (Layout layout : {dense_layout, strided_layout}) {
      const Outcome got = call_(x, {accuracy, false, layout});
      ASSERT_GE(got.reports.size(), std::size_t(n / 4));
      int previous = -1;
      for (const auto& [code, i, a1, a2, r1, r2, func_name, length, a1_im, a2_im, r1_im, r2_im] : got.reports) {
        EXPECT_GT(i, std::exchange(previous, i));
        EXPECT_EQ(func_name, accuracy == HA && !layout.dense() ? subject_.ha_strided_as : subject_.reported_as);
        EXPECT_TRUE(same(of_parts<T>(a1, a1_im), x[i].front()) && same(of_parts<T>(a2, a2_im), x[i].back()));
        EXPECT_TRUE(same(of_parts<R>(r1, r1_im), got.y[i].front()) && same(of_parts<R>(r2, r2_im), got.y[i].back()));
      }
      const Outcome replaced = call_(x, {accuracy, false, layout, true, false, [](auto& report) { report.r1 = 42; }});
      for (const PuxErrorContext& report : got.reports) EXPECT_EQ(part(replaced.y[report.index][0], 0), 42);
    }
  }

  // Without a callback the results are the same, and the last report's status stays behind. Elements of a kind are
  // neighbours here.
  void unwatched(Points x, Accuracy accuracy, bool flushing) {
    std::ranges::sort(x, {}, [](const Point& point) { return pattern(part(point[0], 0)); });
    const Outcome watched = call_(x, {accuracy, flushing});
    const Outcome got = call_(x, {.accuracy = accuracy, .flushing = flushing, .watched = false});
    EXPECT_EQ(got.status, watched.status);
    EXPECT_EQ(got.error_number, watched.error_number);
    for (std::size_t i = 0; i < x.size(); ++i)
      ASSERT_TRUE(same(got.y[i], watched.y[i])) << describe(x[i]) << " gives " << describe(got.y[i]);
  }

  // If the first element's callback changes the later arguments, each result is that of its old or of its new one.
  void changed_arguments(Accuracy accuracy) {
    const Points reported = with_status(accuracy);
    if (reported.empty()) return;
    const int n = 70;
    Points before = sampler_.in_every_binade(), after = sampler_.in_ranges(n);
    sampler_.shuffle(before);
    before.resize(n);
    before[0] = reported[0];
    auto change = [&](const PuxErrorContext& report) {
      for (int i = 1; i < n && report.index == 0; ++i) call_.set_arguments(i, after[i]);
    };
    const Outcome got = call_(before, {accuracy, false, dense_layout, true, false, change});
    const Outcome old = call_(before, {accuracy}), changed = call_(after, {accuracy});
    for (int i = 0; i < n; ++i)
      ASSERT_TRUE(same(got.y[i], old.y[i]) || same(got.y[i], changed.y[i]))
          << describe(before[i]) << " changed to " << describe(after[i]) << " gives " << describe(got.y[i]);
  }

  // The caller's rounding, masks and flags survive, and don't reach the results.
  void environment(Accuracy accuracy) {
    const Points x = sampler_.in_ranges(21);
    const Outcome expected = call_(x, {accuracy});
    auto x87_words = [] {
      unsigned short control, status;
      asm volatile("fnstcw %0\n\tfnstsw %1" : "=m"(control), "=m"(status));
      return std::pair{control, status};
    };

    std::fenv_t before;
    std::fegetenv(&before);
    std::fenv_t flagged = before;  // in both units: std::fesetexceptflag may leave the x87's flags alone
    flagged.__status_word |= FE_ALL_EXCEPT;
    flagged.__mxcsr |= FE_ALL_EXCEPT;
    std::fesetenv(&flagged);
    std::fesetround(FE_UPWARD);
    const unsigned mxcsr = _mm_getcsr(), control = x87_words().first;
    const Outcome got = call_(x, {accuracy});
    const unsigned mxcsr_after = _mm_getcsr();
    const auto [control_after, status_after] = x87_words();
    std::fesetenv(&before);

    EXPECT_EQ(mxcsr_after | _MM_EXCEPT_DENORM, mxcsr | _MM_EXCEPT_DENORM);
    EXPECT_EQ(control_after, control);
    if (subject_.extended_environment[accuracy]) return;
    EXPECT_EQ(status_after & FE_ALL_EXCEPT, FE_ALL_EXCEPT) << "x87 flags are lost";
    for (std::size_t i = 0; i < x.size(); ++i) EXPECT_TRUE(same(got.y[i], expected.y[i])) << describe(x[i]);
  }

  // Arguments

  static void append(Points& x, const Points& more) { x.insert(x.end(), more.begin(), more.end()); }

  Points wide_samples(int in_ranges) {
    Points x = sampler_.in_ranges(in_ranges);
    append(x, sampler_.near_unit_size(in_ranges / 8));
    append(x, sampler_.in_every_binade());
    return x;
  }

  // Zeros are left to the listed elements, but not zero parts.
  bool in_domain(const Point& x) const {
    for (int a = 0; a < Args; ++a) {
      const std::array argument{x[a]};
      if (!finite(argument) || !any_part(argument, [](auto v) { return v != 0; })) return false;
      if (subject_.domain && any_part(argument, [&](auto v) { return !(*subject_.domain)[a].holds(v); })) return false;
    }
    return true;
  }

  Points with_status(Accuracy accuracy) const {
    Points x;
    for (const auto& listed : subject_.listed)
      if (listed.status && !listed.flushing && !silent(accuracy) && (accuracy == HA || !listed.accurate_only))
        x.push_back(listed.x);
    return x;
  }

  bool silent(Accuracy accuracy) const { return accuracy == EP && !subject_.ep_reports; }
  static bool has_nan(const auto& elements) {
    return any_part(elements, [](auto v) { return std::isnan(v); });
  }
  static bool has_subnormal(const auto& elements) {
    return any_part(elements, [](auto v) { return std::fpclassify(v) == FP_SUBNORMAL; });
  }
  static bool finite(const auto& elements) {
    return !any_part(elements, [](auto v) { return !std::isfinite(v); });
  }

  const Subject<T, Args, Results, R>& subject_;
  Sampler<T, Args> sampler_;
  Caller<T, Args, Results, R> call_;
};

}  // namespace

template <class T, int Args, int Results, class R> void verify(const Subject<T, Args, Results, R>& subject) {
  Verifier<T, Args, Results, R>(subject).run();
}

#define SHAPES(T, Z)                                \
  template void verify(const Subject<T>&);          \
  template void verify(const Subject<T, 2>&);       \
  template void verify(const Subject<T, 1, 2>&);    \
  template void verify(const Subject<Z>&);          \
  template void verify(const Subject<Z, 2>&);       \
  template void verify(const Subject<Z, 1, 1, T>&); \
  template void verify(const Subject<T, 1, 1, Z>&);
SHAPES(float, PuxComplex8)
SHAPES(double, PuxComplex16)
