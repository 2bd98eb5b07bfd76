// What a report does to the thread, to errno, to the messages, to the x87 flags and to the element.
#include <gtest/gtest.h>
#include <immintrin.h>
#include <sys/mman.h>

#include <cerrno>
#include <cfenv>
#include <cmath>
#include <csetjmp>
#include <csignal>
#include <cstdarg>
#include <functional>
#include <limits>
#include <string>

#include "qor/pux_functions.h"
#include "qor/pux_service.h"
#include "support/integers.h"

namespace {

std::string messages;  // "number text index value|..."
// The context as the callback received it, copied before `answer` may change it. With the two
// variables below it links the callback, which captures nothing, to the running test; the fixture
// resets those two for each test.
PuxErrorContext seen;
int callbacks;
std::function<i32(PuxErrorContext&)> answer;

constexpr double inf = std::numeric_limits<double>::infinity(), nan = std::numeric_limits<double>::quiet_NaN();
constexpr char name[] = "vdAny";

}  // namespace

// Takes the place of the core library's.
extern "C" int qor_serv_print(int, int message, int nargs, ...) {
  va_list values;
  va_start(values, nargs);
  char line[100];
  // The message number decides the types of the variable arguments, and reading them as other
  // types would be undefined. 748 has a text and an integer and must be tested first, as it is
  // also below 755; the other numbers below 755 have a text, those from 755 on an index and a
  // double. For example 755 with 0 and -1 becomes "755 0 -1|".
  if (message == 748)
    std::vsnprintf(line, sizeof line, " %s %d|", values);
  else
    std::vsnprintf(line, sizeof line, message < 755 ? " %s|" : " %d %g|", values);
  va_end(values);
  messages += std::to_string(message) + line;
  return 0;
}

namespace {

class Report : public testing::Test {
 protected:
  Report() {
    // The callback counts, keeps a copy and then lets `answer` decide; without an answer it
    // returns 0 and changes nothing.
    qor_pux_kernel_SetErrorCallBack([](PuxErrorContext* context) {
      ++callbacks;
      seen = *context;
      return answer ? answer(*context) : 0;
    });
    qor_pux_kernel_SetMode(PUX_ERRMODE_CALLBACK);
    qor_pux_kernel_ClearErrStatus();
    answer = nullptr;
    callbacks = 0;
    messages.clear();
    errno = 0;
  }
  // A test may have registered an array on its own stack, which is gone after it.
  ~Report() { qor_pux_kernel_SetInterfInputVectorPointer(nullptr); }
};

// How each error mode treats a report whose callback changes the result to 5.
TEST_F(Report, FollowsTheErrorMode) {
  // In the rows NOERR alone records no status, but together with ERRNO it does. The result becomes
  // 5 where the callback runs and returns 0; with -1 the callback's change is dropped and errno
  // stays 0 too.
  struct {
    u32 mode;
    i32 callback_returns;
    int status, callbacks, number;
    double result;
  } cases[] = {
      {PUX_ERRMODE_NOERR, 0, 0, 0, 0, 1},      {PUX_ERRMODE_NOERR | PUX_ERRMODE_ERRNO, 0, 2, 0, ERANGE, 1},
      {PUX_ERRMODE_IGNORE, 0, 2, 0, 0, 1},     {PUX_ERRMODE_IGNORE | PUX_ERRMODE_CALLBACK, 0, 2, 1, 0, 5},
      {PUX_ERRMODE_ERRNO, 0, 2, 0, ERANGE, 1}, {PUX_ERRMODE_DEFAULT, 0, 2, 1, ERANGE, 5},
      {PUX_ERRMODE_DEFAULT, -1, 2, 1, 0, 1},
  };
  for (auto& c : cases) {
    SCOPED_TRACE(testing::Message() << std::hex << c.mode << " " << c.callback_returns);
    answer = [&](PuxErrorContext& context) { return context.r1 = 5, c.callback_returns; };
    qor_pux_kernel_SetMode(c.mode);
    qor_pux_kernel_ClearErrStatus();
    // Cleared after the mode is set, right before the report, so that what is read below comes
    // from the report alone.
    callbacks = errno = 0;
    double a = 0, r = 1;
    qor_pux_kernel_dError(PUX_STATUS_SINGULARITY, 0, &a, &a, &r, &r, name);
    EXPECT_EQ(errno, c.number);
    EXPECT_EQ(qor_pux_kernel_GetErrStatus(), c.status);
    EXPECT_EQ(callbacks, c.callbacks);
    EXPECT_EQ(r, c.result);
  }
}

template <class T> struct Reporters;
// Ties an element type to its two report functions by pasting the letter: s gives
// qor_pux_kernel_sError for dense arrays and qor_pux_kernel_sErrorI for arrays with steps.
#define REPORTERS(p, T)                                                                            \
  template <> struct Reporters<T> {                                                                \
    using Element = T;                                                                             \
    static constexpr auto dense = qor_pux_kernel_##p##Error, strided = qor_pux_kernel_##p##ErrorI; \
  };
REPORTERS(h, _Float16)
REPORTERS(s, float)
REPORTERS(d, double)
REPORTERS(c, PuxComplex8)
REPORTERS(z, PuxComplex16)

template <class T> class Elements : public Report {};
using AllElements = testing::Types<Reporters<_Float16>, Reporters<float>, Reporters<double>, Reporters<PuxComplex8>,
                                   Reporters<PuxComplex16>>;
TYPED_TEST_SUITE(Elements, AllElements);

template <class T> T element(double re, double im) {
  // Types without a member `im` drop the second number, so one test body serves real and complex
  // elements.
  if constexpr (requires(T x) { x.im; })
    return {decltype(T::re)(re), decltype(T::im)(im)};
  else
    return T(re);
}
// The inverse of `element`. Real types get an imaginary part of 0, which is also what the context
// is expected to hold for them.
template <class T> std::pair<double, double> parts(T x) {
  if constexpr (requires { x.im; })
    return {x.re, x.im};
  else
    return {double(x), 0};
}

TYPED_TEST(Elements, ReachTheCallbackAndComeBack) {
  using T = typename TypeParam::Element;
  using Parts = std::pair<double, double>;
  T a[20], b[20], r[20], q[20];
  for (bool strided : {false, true})
    for (bool relative : {false, true}) {
      // The four arrays hold different ranges, from 0, 20, 40 and 60, so a value read from the
      // wrong array or place is recognized.
      for (int i = 0; i < 20; ++i) {
        a[i] = element<T>(i, -i);
        b[i] = element<T>(i + 20, 1);
        r[i] = element<T>(i + 40, 2);
        q[i] = element<T>(i + 60, 3);
      }
      answer = [](PuxErrorContext& context) {
        context.r1 = context.r1_im = 0.1;
        context.r2 = context.r2_im = -0.3;
        return 0;
      };
      // With the start of `a` registered, the index counts from there: the call passes a + 10, so
      // element 3 is reported as 13. That holds for the strided call as well, whose element lies
      // at a[16].
      qor_pux_kernel_SetInterfInputVectorPointer(relative ? a : nullptr);
      if (strided)
        TypeParam::strided(PUX_STATUS_DOMAIN, 3, a + 10, 2, b + 10, -3, r, 4, q + 2, 0, name);
      else
        TypeParam::dense(PUX_STATUS_DOMAIN, 3, a + 10, b + 10, r, q, name);

      EXPECT_EQ(seen.code, PUX_STATUS_DOMAIN);
      EXPECT_EQ(seen.index, relative ? 13 : 3);
      EXPECT_STREQ(seen.func_name, name);
      EXPECT_EQ(seen.func_name_len, 5);
      // Where element 3 lies with steps: 10 + 3 * 2 = 16, 10 - 3 * 3 = 1, 3 * 4 = 12 and 2 + 3 * 0
      // = 2. A negative step goes down from the given pointer.
      int at_a = strided ? 16 : 13, at_b = strided ? 1 : 13, at_r = strided ? 12 : 3, at_q = strided ? 2 : 3;
      EXPECT_EQ(Parts(seen.a1, seen.a1_im), parts(element<T>(at_a, -at_a)));
      EXPECT_EQ(Parts(seen.a2, seen.a2_im), parts(element<T>(at_b + 20, 1)));
      EXPECT_EQ(Parts(seen.r1, seen.r1_im), parts(element<T>(at_r + 40, 2)));
      EXPECT_EQ(Parts(seen.r2, seen.r2_im), parts(element<T>(at_q + 60, 3)));
      // Goes over whole arrays, since a reply written to a second place would be as wrong as one
      // not written.
      for (int i = 0; i < 20; ++i) {
        EXPECT_EQ(parts(r[i]), parts(i == at_r ? element<T>(0.1, 0.1) : element<T>(i + 40, 2)));
        EXPECT_EQ(parts(q[i]), parts(i == at_q ? element<T>(-0.3, -0.3) : element<T>(i + 60, 3)));
      }
    }
}

TEST_F(Report, OfOneResultTakesTheFirst) {
  answer = [](PuxErrorContext& context) { return context.r2 = 9, 0; };
  double a = 0, r = 1;
  // Both result pointers lead to r. The callback changed the second value to 9 and left the first
  // at 1, and it is the first that must stand in r afterwards.
  qor_pux_kernel_dError(PUX_STATUS_DOMAIN, 0, &a, &a, &r, &r, name);
  EXPECT_EQ(r, 1);
}

// Its way to the report and back flushes a subnormal float, also where nobody sees the report.
TEST_F(Report, FlushesAFloat) {
  for (bool has_callback : {true, false}) {
    if (!has_callback) qor_pux_kernel_SetErrorCallBack(nullptr);
    const unsigned settings = _mm_getcsr();
    _mm_setcsr(settings | _MM_FLUSH_ZERO_ON | _MM_DENORMALS_ZERO_ON);
    // 1e-40 lies below the least normal float, about 1.18e-38.
    float a = 1, r = 1e-40f;
    qor_pux_kernel_sError(PUX_STATUS_UNDERFLOW, 0, &a, &a, &r, &r, name);
    // Must come before the comparison: while subnormal operands count as zero, 1e-40 would compare
    // equal to 0 and the test would pass without a flush.
    _mm_setcsr(settings);
    EXPECT_EQ(r, 0) << has_callback;
  }
}

TEST_F(Report, WithoutAnElementTouchesNoArray) {
  for (i32 code : {PUX_STATUS_BADARG, PUX_STATUS_ACCESS}) {
    // All arrays are null, so reading or writing any element would crash. The index is still
    // passed on as given, and of the name of 60 letters the first 47 arrive.
    qor_pux_kernel_zErrorI(code, 5, nullptr, 1, nullptr, 1, nullptr, 1, nullptr, 1, std::string(60, 'n').c_str());
    EXPECT_EQ(qor_pux_kernel_GetErrStatus(), code);
    EXPECT_EQ(seen.index, 5);
    EXPECT_EQ(seen.func_name, std::string(47, 'n'));
    EXPECT_EQ(seen.func_name_len, 47);
  }
}

// Index times increment may exceed 32 bits.
TEST_F(Report, ReachesFarElements) {
  // 65536 * 65536 = 2^32, which becomes 0 in 32 bits. A product that wraps would put the reply
  // into r[0], so that element is checked as well.
  constexpr i64 step = 1 << 16, far = step * step;
  constexpr std::size_t bytes = (far + 1) * sizeof(_Float16);
  // Over 8 GiB of address space, but only the pages that are touched take memory; hence no
  // reservation.
  void* memory = mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  ASSERT_NE(memory, MAP_FAILED);
  auto r = static_cast<_Float16*>(memory);
  answer = [](PuxErrorContext& context) { return context.r1 = 5, 0; };
  qor_pux_kernel_hErrorI(PUX_STATUS_DOMAIN, step, r, step, r, step, r, step, r, step, name);
  EXPECT_EQ(double(r[far]), 5);
  EXPECT_EQ(double(r[0]), 0);
  munmap(memory, bytes);
}

// Conversion rounds once, as the thread's rounding mode says; scaling by the spacing of half-precision numbers and
// rounding to an integer does the same.
TEST_F(Report, RoundsToHalfPrecisionOnce) {
  // Sends x through the callback as the new result, so that the library has to convert it to half
  // precision on the way back.
  auto to_half = [](double x) {
    answer = [x](PuxErrorContext& context) { return context.r1 = x, 0; };
    _Float16 a = 0, r = 0;
    qor_pux_kernel_hError(PUX_STATUS_DOMAIN, 0, &a, &a, &r, &r, name);
    return double(r);
  };
  for (int rounding : {FE_TONEAREST, FE_DOWNWARD, FE_UPWARD, FE_TOWARDZERO}) {
    std::fesetround(rounding);
    // From below half the least subnormal number, 2^-24, to the top exponent 15. 1 + 2^-11 is a
    // tie and rounds to 1 in nearest mode; 1 + 2^-11 + 2^-40 has to give 1 + 2^-10, but a detour
    // through float would lose the 2^-40 and give 1.
    for (int exponent = -27; exponent < 16; ++exponent)
      for (double part :
           {1., 1.25, 1 + 0x1p-11, 1 + 0x3p-11, 1 + 0x1p-11 + 0x1p-40, 1 + 0x3p-11 - 0x1p-40, 2 - 0x1p-52})
        for (double sign : {1., -1.}) {
          double x = sign * std::ldexp(part, exponent);
          // Half precision has 10 fraction bits, so at exponent 0 the spacing is 2^-10. Below
          // exponent -14 the numbers are subnormal and the spacing stays at 2^-24.
          double spacing = std::ldexp(1., std::max(exponent, -14) - 10),
                 expected = std::nearbyint(x / spacing) * spacing;
          // 65504 is the largest finite half. 2 - 2^-52 at exponent 15 rounds to 65536 in nearest
          // mode and so to infinity, but downward it stays 65504.
          if (std::fabs(expected) > 65504) expected = sign * inf;
          EXPECT_EQ(to_half(x), expected) << x << " rounding " << rounding;
        }
    std::fesetround(FE_TONEAREST);
  }
  EXPECT_EQ(to_half(1e300), inf);
  EXPECT_TRUE(std::isnan(to_half(nan)));
}

unsigned short x87_status() {
  unsigned short word;
  asm volatile("fnstsw %0" : "=m"(word));
  return word;
}
unsigned short x87_control() {
  unsigned short word;
  asm volatile("fnstcw %0" : "=m"(word));
  return word;
}

TEST_F(Report, GetsTheStandardHandling) {
  constexpr int precision_flag = 0x20;
  // The flags are bits of the x87 status word: 1 invalid, 4 division by zero, 8 overflow, 16
  // underflow. Values that come in equal pairs are printed once: code 3 prints two arguments and
  // one result, code 4 one argument and two results.
  struct {
    i32 code;
    double a1, a2, r1, r2;
    int number, flag;
    const char* printed;
  } cases[] = {
      {-2, 0, 0, 0, 0, EACCES, 0, "749 vdAny|"},
      {-1, 0, 0, 0, 0, EINVAL, 0, "748 vdAny 0|"},
      {0, 1, 1, 2, 2, 0, 0, ""},
      {1, -1, -1, nan, nan, EDOM, 0x1, "750 vdAny|755 0 -1|756 0 nan|"},
      {2, 1, -0., inf, inf, ERANGE, 0x4, "751 vdAny|755 0 1|756 0 inf|"},
      {3, 7, 8, inf, inf, ERANGE, 0x8, "752 vdAny|760 0 7|761 0 8|762 0 inf|"},
      {4, 7, 7, 1, 2, ERANGE, 0x10, "753 vdAny|757 0 7|758 0 1|759 0 2|"},
      {7, nan, -nan, 1, 2, EFAULT, 0, "754 vdAny|763 0 nan|764 0 -nan|765 0 1|766 0 2|"},
  };
  qor_pux_kernel_SetMode(PUX_ERRMODE_ERRNO | PUX_ERRMODE_STDERR | PUX_ERRMODE_EXCEPT);
  for (auto& c : cases) {
    SCOPED_TRACE(c.code);
    messages.clear();
    // A value no row expects. The row for code 0 thus shows that errno is really set to 0 and not
    // just left alone.
    errno = -1;
    // Clears all flags, then squares pi, which is inexact, and pops the product so that the
    // register stack is empty again.
    asm volatile("fnclex\n\tfldpi\n\tfldpi\n\tfmulp\n\tfstp %st(0)");  // raises the precision flag
    qor_pux_kernel_dError(c.code, 0, &c.a1, &c.a2, &c.r1, &c.r2, name);
    // A report adds its flag and keeps the one raised before. The next line checks that all six
    // exceptions are masked afterwards.
    EXPECT_EQ(x87_status() & 0x3f, c.flag | precision_flag);
    EXPECT_EQ(x87_control() & 0x3f, 0x3f);
    EXPECT_EQ(errno, c.number);
    EXPECT_EQ(messages, c.printed);
  }

  // Kernels have each element printed, also where all are alike.
  const double a[] = {-1, -1};
  double r[2];
  messages.clear();
  _puxdLn(2, a, r);
  EXPECT_EQ(messages, "750 vdLn|755 0 -1|756 0 nan|750 vdLn|755 1 -1|756 1 nan|");
}

sigjmp_buf after_trap;

TEST_F(Report, TrapsWhereTheModeAsksForIt) {
  struct sigaction handler {
  }, old;
  // Leaves by a jump, as a plain return would resume at the trapping instruction. The 1 makes
  // sigsetjmp return nonzero, so the block below is skipped.
  handler.sa_handler = [](int) { siglongjmp(after_trap, 1); };
  sigaction(SIGFPE, &handler, &old);
  qor_pux_kernel_SetMode(PUX_ERRMODE_EXCEPT | PUX_TRAP_OVERFLOW);
  for (i32 code : {PUX_STATUS_DOMAIN, PUX_STATUS_SINGULARITY, PUX_STATUS_OVERFLOW, PUX_STATUS_UNDERFLOW}) {
    // Stays true unless the report returns normally. It is volatile so that its value is read from
    // memory after the jump.
    volatile bool trapped = true;
    // The second argument saves the signal mask. Without that SIGFPE would stay blocked after the
    // jump out of its handler.
    if (!sigsetjmp(after_trap, 1)) {
      std::fenv_t flagged;  // flags raised before neither cause a trap nor prevent one
      std::fegetenv(&flagged);
      flagged.__status_word |= FE_ALL_EXCEPT;
      std::fesetenv(&flagged);
      double a = 0, r = 1;
      qor_pux_kernel_dError(code, 0, &a, &a, &r, &r, name);
      trapped = false;
    }
    EXPECT_EQ(trapped, code == PUX_STATUS_OVERFLOW) << code;
  }
  sigaction(SIGFPE, &old, nullptr);
}

}  // namespace
