// Calls a function's kernels, whatever their signature, and tells all that came of it.
#pragma once
#include <cerrno>
#include <span>
#include <utility>

#include "qor/pux_functions.h"
#include "vector_math/function_test.h"

// Only the pair 1, 1 is dense: a zero or negative step, or a unit step on one side alone, leads to
// the strided kernels.
struct Layout {
  int argument_step, result_step;
  bool dense() const { return argument_step == 1 && result_step == 1; }
};
constexpr Layout dense_layout{1, 1}, strided_layout{2, 3};

// How a call is made.
struct Call {
  Accuracy accuracy;
  bool flushing = false;
  Layout layout = dense_layout;
  bool reporting = true;                                 // false: the error mode PUX_ERRMODE_NOERR
  bool in_place = false;                                 // the first result takes the place of the first argument
  std::function<void(PuxErrorContext&)> on_report = {};  // what the callback does
  bool watched = true;                                   // false: there is no callback
};

template <class T, int Args, int Results, class R> class Caller {
 public:
  using Point = std::array<T, Args>;
  using Value = std::array<R, Results>;
  struct Outcome {
    std::vector<Value> y;
    std::vector<PuxErrorContext> reports;
    int flags, error_number, status;
  };

  Caller(const std::string& name, std::optional<T> scalar)
      : dense_(dlsym(RTLD_DEFAULT, ("qor_pux_kernel_" + name + "_ttab").c_str())),
        strided_(dlsym(RTLD_DEFAULT, ("qor_pux_kernel_" + name + "I_ttab").c_str())),
        scalar_(scalar) {}

  // dlsym gives null for a name it can't find. repeats() and the calls dereference both tables
  // without a check, so ask this first.
  bool found() const { return dense_ && strided_; }

  // Whether the kernels for this accuracy also serve one that comes before it.
  bool repeats(Accuracy accuracy) const {
    // The search covers the entries before this accuracy. A kernel of its own in either table
    // makes the answer false, and so does accuracy 0, where there is nothing to search.
    for (void* record : {dense_, strided_}) {
      auto& kernels = static_cast<PuxTTable<void()>*>(record)->kernel;
      if (std::find(kernels, kernels + accuracy, kernels[accuracy]) == kernels + accuracy) return false;
    }
    return true;
  }

  // Nothing beside the results may be written. With a result step of 0, each is what the one place holds at the end.
  Outcome operator()(std::span<const Point> x, const Call& call) {
    const int n = int(x.size());
    const R untouched = of_parts<R>(-1234.5, -1234.5);
    std::array<R*, Results> out;
    // The places between the arguments hold NaNs, so a kernel that takes one of them for an
    // argument shows it in its results.
    for (int a = 0; a < Args; ++a) in_[a] = lay_out(arguments_[a], n, call.layout.argument_step, of_parts<T>(NAN, NAN));
    for (int k = 0; k < Results; ++k) out[k] = lay_out(results_[k], n, call.layout.result_step, untouched);
    // The results then go over the arguments, and results_[0] must stay untouched as a whole. The
    // room was sized by the argument step, so the result step mustn't be larger.
    if constexpr (std::is_same_v<T, R>)
      if (call.in_place) out[0] = in_[0];
    // Kept in the object because a callback may call set_arguments() in the middle of the run.
    step_ = call.layout.argument_step;
    for (int i = 0; i < n; ++i) set_arguments(i, x[i]);

    Outcome outcome = watch(call, [&] { invoke(n, out, call); });

    outcome.y.resize(n);
    for (int k = 0; k < Results; ++k) {
      for (int i = 0; i < n; ++i) outcome.y[i][k] = out[k][i * call.layout.result_step];
      // This is a loop of its own because all elements share one place when the step is 0: a reset
      // after the first read would wipe what the others still have to read.
      for (int i = 0; i < n; ++i) out[k][i * call.layout.result_step] = untouched;
      EXPECT_TRUE(std::ranges::all_of(results_[k], [&](const R& r) { return same(r, untouched); }))
          << "written beside the results";
    }
    return outcome;
  }
  Outcome operator()(const Point& x, const Call& call) { return (*this)({&x, 1}, call); }

  // A callback may do this to the running call.
  void set_arguments(int i, const Point& x) {
    for (int a = 0; a < Args; ++a) in_[a][i * step_] = x[a];
  }

 private:
  // Returns the place of element 0.
  template <class E> static E* lay_out(std::vector<E>& room, int n, int step, E filler) {
    // With n = 3 and a step of -2 there are 7 places and the elements lie at 6, 4 and 2; with a
    // step of 2 they lie at 0, 2 and 4.
    room.assign(std::abs(step) * n + 1, filler);
    return room.data() + (step < 0 ? -step * n : 0);
  }

  static Outcome watch(const Call& call, auto run) {
    // The C callback can't capture anything, so it finds the running call through this static. The
    // listener refers to locals of this function and is valid just until it returns.
    static std::function<void(PuxErrorContext&)> listener;
    Outcome outcome;
    listener = [&](PuxErrorContext& report) {
      // Copied before on_report runs, so the record shows the report as it came.
      outcome.reports.push_back(report);
      if (call.on_report) call.on_report(report);
    };
    PuxErrorCallBack callback = qor_pux_kernel_SetErrorCallBack([](PuxErrorContext* report) {
      listener(*report);
      return 0;
    });
    // The callback is set even when nobody watches, since setting it hands back the earlier one,
    // which is restored at the end.
    if (!call.watched) qor_pux_kernel_ClearErrorCallBack();
    u32 mode = qor_pux_kernel_SetMode((call.flushing ? PUX_FTZDAZ_ENABLE : PUX_FTZDAZ_DISABLE) |
                                      (call.reporting ? PUX_ERRMODE_DEFAULT : PUX_ERRMODE_NOERR));
    const int callers_flags = std::fetestexcept(FE_ALL_EXCEPT);
    if (!call.reporting && callers_flags) std::feclearexcept(FE_ALL_EXCEPT);
    qor_pux_kernel_ClearErrStatus();
    errno = 0;
    run();
    outcome.error_number = errno;
    outcome.flags = std::fetestexcept(FE_ALL_EXCEPT);
    outcome.status = qor_pux_kernel_GetErrStatus();
    // Only the error mode returns to what it was; flushing is off after the call, whatever it was
    // before.
    qor_pux_kernel_SetMode((mode & PUX_ERRMODE_MASK) | PUX_FTZDAZ_DISABLE);
    qor_pux_kernel_SetErrorCallBack(callback);
    return outcome;
  }

  void invoke(int n, std::array<R*, Results> r, const Call& call) const {
    const auto [inca, incr] = call.layout;
    // The pointer is a null tag that carries the signature. The table is cast to it, so the
    // arguments must fit that kernel's parameters.
    auto run = [&]<class Kernel>(Kernel*, auto... arguments) {
      static_cast<PuxTTable<Kernel>*>(call.layout.dense() ? dense_ : strided_)->kernel[call.accuracy](n, arguments...);
    };
    const bool dense = call.layout.dense();
    if constexpr (Args == 2) {
      dense ? run(of<PuxBinaryKernel<T>>, in_[0], in_[1], r[0])
            : run(of<PuxBinaryKernelI<T>>, in_[0], inca, in_[1], inca, r[0], incr);
    } else if constexpr (Results == 2) {
      dense ? run(of<PuxTwoResultKernel<T>>, in_[0], r[0], r[1])
            : run(of<PuxTwoResultKernelI<T>>, in_[0], inca, r[0], incr, r[1], incr);
    } else if (!scalar_) {
      dense ? run(of<PuxUnaryKernel<T, R>>, in_[0], r[0]) : run(of<PuxUnaryKernelI<T, R>>, in_[0], inca, r[0], incr);
    } else if constexpr (std::is_same_v<T, R>) {
      dense ? run(of<PuxScalarArgKernel<T>>, in_[0], *scalar_, r[0])
            : run(of<PuxScalarArgKernelI<T>>, in_[0], inca, *scalar_, r[0], incr);
    }
  }
  template <class Kernel> static constexpr Kernel* of = nullptr;  // stands for a signature

  void *dense_, *strided_;
  std::optional<T> scalar_;
  std::array<std::vector<T>, Args> arguments_;
  std::array<std::vector<R>, Results> results_;
  std::array<T*, Args> in_;
  int step_;
};
