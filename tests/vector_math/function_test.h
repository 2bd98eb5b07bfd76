// What every elementwise function must hold. A function joins by a call in its family's test:
//
//   verify<double>({"dExp", [](Real x) { return exp(x); }, {{-745, 709.7}}, {.la = 4, .ha = 1, .ep = 4e-9},
//                   {{{0}, {1}}, {{710}, {INFINITY}, PUX_STATUS_OVERFLOW}}});
//
// Its errors against MPFR stay within the bounds, the listed elements give their results and statuses, and neither the
// number of elements nor their layout changes a bit. Reports come in order and obey the callback, and the caller's
// floating-point settings survive.
#pragma once
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <immintrin.h>
#include <mpreal.h>

#include <array>
#include <bit>
#include <cmath>
#include <functional>
#include <optional>
#include <random>
#include <sstream>
#include <string>
#include <vector>

#include "qor/pux_service.h"

using Real = mpfr::mpreal;

struct Range {
  double from, to;
};

// Largest errors: units in the last place for low and high accuracy, relative for enhanced performance.
struct Bounds {
  double la, ha, ep;
};

// An exact element: a number or, for complex elements, a pair.
struct RealComplex {
  Real re, im;
};
template <class T> constexpr bool is_complex = requires(T x) { x.im; };
template <class T> using Exact = std::conditional_t<is_complex<T>, RealComplex, Real>;

// One element with what must come out. `accurate_only`: the other accuracies may differ in the last bits.
template <class T, int Args, int Results, class R = T> struct Listed {
  std::array<T, Args> x;
  std::array<R, Results> y;
  int status = PUX_STATUS_OK;
  bool accurate_only = false;
};

template <class T, int Args, int Results, class R> struct ReferenceOf;
template <class T, class R> struct ReferenceOf<T, 1, 1, R> { using type = std::function<Exact<R>(Exact<T>)>; };
template <class T, class R> struct ReferenceOf<T, 2, 1, R> {
  using type = std::function<Exact<R>(Exact<T>, Exact<T>)>;
};
template <class T, class R> struct ReferenceOf<T, 1, 2, R> {
  using type = std::function<std::array<Exact<R>, 2>(Exact<T>)>;
};

// Arguments are of type T, results of type R. Ranges and bounds hold for each part of a complex element.
template <class T, int Args = 1, int Results = 1, class R = T> struct Subject {
  std::string name;
  typename ReferenceOf<T, Args, Results, R>::type reference;
  std::vector<std::array<Range, Args>> ranges;
  Bounds bounds;
  std::vector<Listed<T, Args, Results, R>> listed;
  std::optional<T> scalar = {};           // an argument that all elements share
  std::array<bool, 3> by_magnitude = {};  // for low and high accuracy and EP: errors are counted in the whole element's
                                          // terms, not in each part's
  bool ep_reports = true;
  std::string reported_as = "v" + name;
  int samples = 20000;  // for which the errors are measured
  std::string ha_strided_as = reported_as;
};

// An element's parts, of which a real one has only the first.
template <class T> constexpr int parts = is_complex<T> ? 2 : 1;
template <class T> auto part(const T& x, int p) {
  if constexpr (requires { x.im; })
    return p ? x.im : x.re;
  else
    return x;
}
template <class T> T of_parts(double re, double im) {
  if constexpr (is_complex<T>)
    return {decltype(T::re)(re), decltype(T::im)(im)};
  else
    return T(re);
}
template <class T> Exact<T> exact(const T& x) {
  if constexpr (is_complex<T>)
    return {x.re, x.im};
  else
    return x;
}
template <class T>
requires is_complex<T> std::ostream& operator<<(std::ostream& out, const T& x) {
  return out << '(' << x.re << ' ' << x.im << ')';
}

template <class T> auto pattern(T v) {
  if constexpr (sizeof(T) == 4)
    return std::bit_cast<u32>(v);
  else
    return std::bit_cast<u64>(v);
}
template <class T> bool same(const T& a, const T& b) {
  if constexpr (is_complex<T>)
    return same(a.re, b.re) && same(a.im, b.im);
  else
    return pattern(a) == pattern(b) || (std::isnan(a) && std::isnan(b));
}

template <class T, int Args, int Results, class R> class Verifier {
  using Arguments = std::array<std::vector<T>, Args>;
  using Outcome = std::array<std::vector<R>, Results>;
  struct Layout {
    int argument_step, result_step;
  };

 public:
  explicit Verifier(const Subject<T, Args, Results, R>& subject) : subject_(subject) {
    dense_ = dlsym(RTLD_DEFAULT, ("qor_pux_kernel_" + subject.name + "_ttab").c_str());
    strided_ = dlsym(RTLD_DEFAULT, ("qor_pux_kernel_" + subject.name + "I_ttab").c_str());
  }

  void run() {
    ASSERT_TRUE(dense_ && strided_) << subject_.name << " has no records";
    mpfr::mpreal::set_default_prec(200);
    errors();
    for (slot_ = 0; slot_ < 3; ++slot_) {
      SCOPED_TRACE(subject_.name + ' ' + accuracy[slot_]);
      listed();
      layouts();
      reports();
      environment();
    }
  }

 private:
  static constexpr const char* accuracy[3] = {"LA", "HA", "EP"};

  void errors() {
    Arguments x = samples(subject_.samples);
    int n = int(x[0].size());
    std::array<Outcome, 3> y;
    for (slot_ = 0; slot_ < 3; ++slot_) y[slot_] = call(x, n);
    // Other processors estimate reciprocals differently, which moves the largest errors a little. What the accuracies
    // promise, 4 units and 1, stays the limit.
    auto allowed = [](double bound, double promised) { return std::max(bound, std::min(1.1 * bound, promised)); };
    const auto& [la, ha, ep] = subject_.bounds;
    std::array<double, 3> bound = {allowed(la, 4), allowed(ha, 1), 1.1 * ep};
    std::array<double, 3> worst{};
    std::array<std::string, 3> where;
    for (int i = 0; i < n; ++i) {
      std::array<Exact<R>, Results> exact = reference(x, i);
      for (int s = 0; s < 3; ++s)
        for (int k = 0; k < Results; ++k)
          for (int p = 0; p < parts<R>; ++p) {
            Real due = part(exact[k], p), size = subject_.by_magnitude[s] ? magnitude(exact[k]) : abs(due);
            double error = s == 2 ? relative(part(y[s][k][i], p), due, size) : ulps(part(y[s][k][i], p), due, size);
            if (!(error <= worst[s])) worst[s] = error, where[s] = element(x, i);
          }
    }
    for (int s = 0; s < 3; ++s) {
      EXPECT_LE(worst[s], bound[s]) << subject_.name << ' ' << accuracy[s] << " at " << where[s];
      testing::Test::RecordProperty(subject_.name + '_' + accuracy[s], (std::ostringstream() << worst[s]).str());
    }
  }

  void listed() {
    for (const auto& expected : subject_.listed) {
      if (expected.accurate_only && slot_ != 1) continue;
      Arguments x;
      for (int a = 0; a < Args; ++a) x[a] = {expected.x[a]};
      reported().clear();
      Outcome y = call(x, 1);
      for (int k = 0; k < Results; ++k)
        EXPECT_TRUE(same(y[k][0], expected.y[k])) << element(x, 0) << " gives " << y[k][0] << ", not " << expected.y[k];
      EXPECT_EQ(reported().empty() ? 0 : reported()[0].code, silent() ? 0 : expected.status) << element(x, 0);
    }
  }

  // Every number of elements, dense, strided and in place, gives each element the bits that it gets alone.
  void layouts() {
    const int most = 70;
    Arguments x = mixed(most);
    Outcome alone;
    for (int i = 0; i < most; ++i) {
      Arguments one;
      for (int a = 0; a < Args; ++a) one[a] = {x[a][i]};
      Outcome y = call(one, 1);
      for (int k = 0; k < Results; ++k) alone[k].push_back(y[k][0]);
    }
    for (int n = 0; n <= most; ++n)
      for (Layout layout : {Layout{1, 1}, {2, 3}, {3, -1}, {-2, 1}}) {
        Outcome y = call(x, n, layout);
        for (int k = 0; k < Results; ++k)
          for (int i = 0; i < n; ++i)
            ASSERT_TRUE(same(y[k][i], alone[k][i])) << element(x, i) << ": element " << i << " of " << n << ", steps "
                                                    << layout.argument_step << ' ' << layout.result_step;
      }
    if constexpr (std::is_same_v<T, R>) {
      std::array<const T*, Args> in;
      std::array<T*, Results> out;
      Arguments copy = x;
      Outcome rest = alone;
      for (int a = 0; a < Args; ++a) in[a] = copy[a].data();
      for (int k = 0; k < Results; ++k) out[k] = rest[k].data();
      out[0] = copy[0].data();
      invoke(most, in, out, {1, 1});
      for (int i = 0; i < most; ++i) ASSERT_TRUE(same(out[0][i], alone[0][i])) << "in place, " << element(x, i);
    }
  }

  // Reports: one for each element with a status, in order, with its values; the callback's result stands.
  void reports() {
    std::vector<int> with_status;
    for (int j = 0; j < int(subject_.listed.size()); ++j)
      if (subject_.listed[j].status) with_status.push_back(j);
    if (with_status.empty() || silent()) return;
    const int n = 45;
    Arguments x = samples(n);
    for (int i = 3; i < n; i += 4)
      for (int a = 0; a < Args; ++a) x[a][i] = subject_.listed[with_status[i % with_status.size()]].x[a];
    for (Layout layout : {Layout{1, 1}, {2, 3}}) {
      reported().clear();
      Outcome y = call(x, n, layout);
      ASSERT_GE(reported().size(), std::size_t(n / 4));
      int previous = -1;
      for (const PuxErrorContext& context : reported()) {
        EXPECT_GT(context.index, previous);
        previous = context.index;
        bool strided_ha = slot_ == 1 && layout.argument_step != 1;
        EXPECT_EQ(context.func_name, strided_ha ? subject_.ha_strided_as : subject_.reported_as);
        const auto& [code, i, a1, a2, r1, r2, func_name, length, a1_im, a2_im, r1_im, r2_im] = context;
        EXPECT_TRUE(same(of_parts<T>(a1, a1_im), x[0][i]) && same(of_parts<T>(a2, a2_im), x[Args - 1][i]));
        EXPECT_TRUE(same(of_parts<R>(r1, r1_im), y[0][i]) && same(of_parts<R>(r2, r2_im), y[Results - 1][i]));
      }
      std::vector<PuxErrorContext> before = reported();
      replacement() = 42;
      y = call(x, n, layout);
      replacement() = 0;
      for (const PuxErrorContext& context : before) EXPECT_EQ(part(y[0][context.index], 0), 42);
    }
  }

  bool silent() const { return slot_ == 2 && !subject_.ep_reports; }

  // The caller's rounding, masks and flags survive, and don't reach the results.
  void environment() {
    const int n = 21;
    Arguments x = samples(n);
    Outcome expected = call(x, n);
    constexpr unsigned upward = 0x5f80, divided_by_zero = 4;
    unsigned before = _mm_getcsr();
    unsigned short control, after;
    asm volatile("fnstcw %0" : "=m"(control));
    unsigned short unusual = 0x0b7f;  // 64-bit precision, upward
    asm volatile("fldcw %0" ::"m"(unusual));
    _mm_setcsr(upward | divided_by_zero);
    Outcome y = call(x, n);
    unsigned mxcsr = _mm_getcsr();
    asm volatile("fnstcw %0" : "=m"(after));
    asm volatile("fldcw %0" ::"m"(control));
    _mm_setcsr(before);
    EXPECT_EQ(mxcsr & 0xffc0, upward);
    EXPECT_TRUE(mxcsr & divided_by_zero);
    EXPECT_EQ(after, unusual);
    for (int k = 0; k < Results; ++k)
      for (int i = 0; i < n; ++i) EXPECT_TRUE(same(y[k][i], expected[k][i])) << element(x, i);
  }

  // Arguments over all ranges, half of them even, half of them in every order of magnitude.
  Arguments samples(int n) {
    Arguments x;
    for (int i = 0; i < n; ++i) {
      const auto& range = subject_.ranges[i % subject_.ranges.size()];
      for (int a = 0; a < Args; ++a) {
        auto next = [&] { return sample(range[a], (i / subject_.ranges.size()) % 2); };
        double re = next(), im = is_complex<T> ? next() : 0;
        x[a].push_back(of_parts<T>(re, im));
      }
    }
    return x;
  }
  auto sample(Range range, bool any_magnitude) {
    using P = decltype(part(T{}, 0));
    if (any_magnitude)
      for (int tries = 0; tries < 50; ++tries) {
        double largest = std::max(std::abs(range.from), std::abs(range.to));
        double least = std::max(std::log2(double(std::numeric_limits<P>::denorm_min())), std::log2(largest) - 200);
        P x = P(std::exp2(std::uniform_real_distribution<>(least, std::log2(largest))(random_)));
        if (random_() % 2) x = -x;
        if (x >= range.from && x <= range.to) return x;
      }
    return P(std::uniform_real_distribution<>(range.from, range.to)(random_));
  }
  // Samples among which listed elements stand.
  Arguments mixed(int n) {
    Arguments x = samples(n);
    for (int i = 0; i < n && !subject_.listed.empty(); i += 5)
      for (int a = 0; a < Args; ++a) x[a][i] = subject_.listed[(i / 5) % subject_.listed.size()].x[a];
    return x;
  }

  std::array<Exact<R>, Results> reference(const Arguments& x, int i) {
    if constexpr (Args == 2)
      return {subject_.reference(exact(x[0][i]), exact(x[1][i]))};
    else if constexpr (Results == 2)
      return subject_.reference(exact(x[0][i]));
    else
      return {subject_.reference(exact(x[0][i]))};
  }
  static Real magnitude(const Exact<R>& x) {
    if constexpr (is_complex<R>)
      return hypot(x.re, x.im);
    else
      return abs(x);
  }
  // Units are those of numbers of some size.
  template <class P> static double ulps(P got, const Real& exact, const Real& size) {
    if (!std::isfinite(got)) return same(got, P(exact.toDouble())) ? 0 : INFINITY;
    int exponent = size == 0 ? 0 : int(size.get_exp()) - std::numeric_limits<P>::digits;
    int least = std::numeric_limits<P>::min_exponent - std::numeric_limits<P>::digits;
    return (abs(Real(got) - exact) / exp2(Real(std::max(exponent, least)))).toDouble();
  }
  // Where the result is subnormal, rounding alone can cost more than the bound: one unit isn't counted.
  template <class P> static double relative(P got, const Real& exact, const Real& size) {
    double units = ulps(got, exact, size);
    return units <= 1 ? 0 : (abs(Real(got) - exact) / size).toDouble() * (1 - 1 / units);
  }

  // The results of n elements, with the arrays laid out as asked. Nothing beside them may be written.
  Outcome call(const Arguments& x, int n, Layout layout = {1, 1}) {
    const R untouched = of_parts<R>(-1234.5, -1234.5);
    std::array<std::vector<T>, Args> spread;
    std::array<const T*, Args> in;
    for (int a = 0; a < Args; ++a) {
      spread[a].assign(std::abs(layout.argument_step) * n + 1, of_parts<T>(NAN, NAN));
      T* base = spread[a].data() + (layout.argument_step < 0 ? -layout.argument_step * n : 0);
      for (int i = 0; i < n; ++i) base[i * layout.argument_step] = x[a][i];
      in[a] = base;
    }
    Outcome stored, y;
    std::array<R*, Results> out;
    for (int k = 0; k < Results; ++k) {
      stored[k].assign(std::abs(layout.result_step) * n + 1, untouched);
      out[k] = stored[k].data() + (layout.result_step < 0 ? -layout.result_step * n : 0);
    }
    PuxErrorCallBack previous = qor_pux_kernel_SetErrorCallBack(callback);
    invoke(n, in, out, layout);
    qor_pux_kernel_SetErrorCallBack(previous);
    for (int k = 0; k < Results; ++k) {
      for (int i = 0; i < n; ++i) y[k].push_back(std::exchange(out[k][i * layout.result_step], untouched));
      for (const R& v : stored[k]) EXPECT_TRUE(same(v, untouched)) << "written beside the results";
    }
    return y;
  }

  void invoke(int n, std::array<const T*, Args> x, std::array<R*, Results> y, Layout layout) {
    auto [step, result_step] = layout;
    bool dense = step == 1 && result_step == 1;
    if constexpr (Args == 1 && Results == 1) {
      if (T b = subject_.scalar.value_or(T{}); subject_.scalar)
        dense ? kernel<void(int, const T*, T, R*)>(dense_)(n, x[0], b, y[0])
              : kernel<void(int, const T*, int, T, R*, int)>(strided_)(n, x[0], step, b, y[0], result_step);
      else
        dense ? kernel<void(int, const T*, R*)>(dense_)(n, x[0], y[0])
              : kernel<void(int, const T*, int, R*, int)>(strided_)(n, x[0], step, y[0], result_step);
    } else if constexpr (Args == 2)
      dense ? kernel<void(int, const T*, const T*, R*)>(dense_)(n, x[0], x[1], y[0])
            : kernel<void(int, const T*, int, const T*, int, R*, int)>(strided_)(n, x[0], step, x[1], step, y[0],
                                                                                 result_step);
    else
      dense ? kernel<void(int, const T*, R*, R*)>(dense_)(n, x[0], y[0], y[1])
            : kernel<void(int, const T*, int, R*, int, R*, int)>(strided_)(n, x[0], step, y[0], result_step, y[1],
                                                                           result_step);
  }
  template <class Kernel> Kernel* kernel(void* record) {
    return static_cast<PuxTTable<Kernel>*>(record)->kernel[slot_];
  }

  static i32 callback(PuxErrorContext* context) {
    reported().push_back(*context);
    if (replacement() != 0) context->r1 = replacement();
    return 0;
  }
  static std::vector<PuxErrorContext>& reported() {
    static std::vector<PuxErrorContext> all;
    return all;
  }
  static double& replacement() {
    static double value = 0;
    return value;
  }
  static std::string element(const Arguments& x, int i) {
    std::ostringstream text;
    text << std::hexfloat << x[0][i];
    if (Args == 2) text << ", " << x[Args - 1][i];
    return text.str();
  }

  const Subject<T, Args, Results, R>& subject_;
  void *dense_, *strided_;
  int slot_ = 0;
  std::mt19937 random_;
};

template <class T, int Args = 1, int Results = 1, class R = T>
void verify(const Subject<T, Args, Results, R>& subject) {
  Verifier<T, Args, Results, R>(subject).run();
}
