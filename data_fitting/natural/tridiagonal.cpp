// The core library's tridiagonal solvers, reached by name. They count in 64 bits, their callers here in 32.
#include "qor/zq_kernels.h"
#include "support/core_routine.h"

namespace {

// An argument as the core library takes it.
template <class Argument> struct Widened {
  using Type = Argument;
  Argument value;
  operator Type() const { return value; }
};
// A count arrives as the address of 32 bits, but the routine reads 64 there. This keeps a widened
// copy and hands out its address, so that nothing is read past the caller's count.
template <> struct Widened<const i32*> {
  using Type = const i64*;
  i64 value;
  explicit Widened(const i32* count) : value(*count) {}
  // The address points into this object. The temporaries made in operator() last until call() has
  // returned, so the routine can still read the count.
  operator Type() const { return &value; }
};

class Solver {
 public:
  explicit constexpr Solver(const char* name) : routine_(name) {}

  // Returns the routine's info, which follows its other arguments: 0, or what went wrong.
  template <class... Arguments> i32 operator()(Arguments... arguments) {
    void (*address)() = routine_.get();
    // Without an address the result is -1. Callers compare info only with 0, so they report this
    // as a solver error.
    return address ? call(address, Widened<Arguments>(arguments)...) : -1;
  }

 private:
  template <class... Arguments> static i32 call(void (*address)(), const Arguments&... arguments) {
    // A routine that left info unwritten would count as failed, not as solved.
    i64 info = -1;
    // The signature is built from the arguments alone, so the compiler can't check it against the
    // routine. Their order and number must match: a factorisation is called with (const i64*, T*,
    // T*, T*, i64*).
    reinterpret_cast<void (*)(typename Arguments::Type..., i64*)>(address)(arguments..., &info);
    return i32(info);
  }
  // The length of a string comes last.
  template <class... Arguments>
  static i32 call(void (*address)(), const Widened<const char*>& text, const Arguments&... arguments) {
    i64 info = -1;
    // Chosen when the first argument is text, as in the dttrsb wrapper. The length is fixed at 1,
    // which suits a single letter such as "N".
    reinterpret_cast<void (*)(const char*, typename Arguments::Type..., i64*, i64)>(address)(text, arguments..., &info,
                                                                                             1);
    return i32(info);
  }

  CoreRoutine<void()> routine_;
};

}  // namespace

// With d for P, ddttrfb_4zql looks up qor_lapack_ps_ddttrfb. Threads share each static solver, and
// NaturalCubic::build_apart can call dttrsb from several at once.
#define ZQ_DEFINE(P, T)                                                                                             \
  void P##dttrfb_4zql(const i32* n, T* dl, T* d, T* du, i32* info) {                                                \
    static constinit Solver factorise("qor_lapack_ps_" #P "dttrfb");                                                \
    *info = factorise(n, dl, d, du);                                                                                \
  }                                                                                                                 \
  void P##dtsvb_4zql(const i32* n, const i32* nrhs, T* dl, T* d, T* du, T* b, const i32* ldb, i32* info) {          \
    static constinit Solver factorise_and_solve("qor_lapack_ps_" #P "dtsvb");                                       \
    *info = factorise_and_solve(n, nrhs, dl, d, du, b, ldb);                                                        \
  }                                                                                                                 \
  void P##dttrsb_4zql(const char* trans, const i32* n, const i32* nrhs, const T* dl, const T* d, const T* du, T* b, \
                      const i32* ldb, i32* info) {                                                                  \
    static constinit Solver solve("qor_lapack_" #P "dttrsb");                                                       \
    *info = solve(trans, n, nrhs, dl, d, du, b, ldb);                                                               \
  }
ZQ_PRECISIONS(ZQ_DEFINE)
