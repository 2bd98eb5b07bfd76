// Error reports: what a kernel does with an element that has no ordinary result.
#include <bit>
#include <cerrno>
#include <cfenv>

#include "support/qor_core.h"
#include "vector_math/arrays.h"
#include "vector_math/environment.h"
#include "vector_math/service/thread_state.h"

namespace {

void set_errno(i32 code) {
  constexpr int numbers[] = {EACCES, EINVAL, 0, EDOM, ERANGE, ERANGE, ERANGE};  // from PUX_STATUS_ACCESS up
  errno = code >= PUX_STATUS_ACCESS && code <= PUX_STATUS_UNDERFLOW ? numbers[code - PUX_STATUS_ACCESS] : EFAULT;
}

// The core library's catalogue of messages.
enum Message {
  bad_argument = 748,
  no_access = 749,
  first_status = 750,  // one for each status of an element
  unknown_status = 754,
  // A line for each argument and result, by their numbers.
  one_argument_one_result = 755,
  one_argument_two_results = 757,
  two_arguments_one_result = 760,
  two_arguments_two_results = 763,
};

[[gnu::noinline]] void print(const PuxErrorContext& report) {
  if (report.code == PUX_STATUS_OK) return;
  if (report.code == PUX_STATUS_ACCESS) return void(qor_serv_print(1, no_access, 1, report.func_name));
  if (report.code == PUX_STATUS_BADARG) return void(qor_serv_print(1, bad_argument, 2, report.func_name, report.index));

  bool known = report.code >= PUX_STATUS_DOMAIN && report.code <= PUX_STATUS_UNDERFLOW;
  qor_serv_print(1, known ? first_status + (report.code - PUX_STATUS_DOMAIN) : unknown_status, 1, report.func_name);

  auto is_one = [](double first, double second) {
    return std::bit_cast<u64>(first) == std::bit_cast<u64>(second) || second == 0;
  };
  bool one_argument = is_one(report.a1, report.a2), one_result = is_one(report.r1, report.r2);
  int message = one_argument ? (one_result ? one_argument_one_result : one_argument_two_results)
                             : (one_result ? two_arguments_one_result : two_arguments_two_results);
  auto print_value = [&](double value) { qor_serv_print(1, message++, 2, report.index, value); };
  print_value(report.a1);
  if (!one_argument) print_value(report.a2);
  print_value(report.r1);
  if (!one_result) print_value(report.r2);
}

// The x87 exceptions of the statuses from PUX_STATUS_DOMAIN on, in the order of the mode's trap bits.
constexpr u32 exception_of[] = {FE_INVALID, FE_DIVBYZERO, FE_OVERFLOW, FE_UNDERFLOW};

// Raises a flag, which traps if it is among `trapped`. Leaves all exceptions masked.
[[gnu::noinline]] void raise_x87_flag(u32 flag, u32 trapped) {
  struct {
    u32 control, status, tag, pointers[4];
  } environment;
  asm volatile("fnstenv %0" : "=m"(environment));
  auto trapping = environment;  // holds only the new flag, so that older ones can't trap
  trapping.status = (trapping.status & ~all_exceptions) | flag;
  trapping.control &= ~trapped;
  environment.control |= all_exceptions;
  environment.status |= flag;
  asm volatile(
      "fldenv %0\n\t"
      "fldenv %1"  // waits for pending exceptions: here the trap is taken
      ::"m"(trapping),
      "m"(environment));
}

void raise_exception(i32 code, u32 mode) {
  u32 flag = 0, trapped = 0;
  if (code >= PUX_STATUS_DOMAIN && code <= PUX_STATUS_UNDERFLOW) {
    flag = exception_of[code - PUX_STATUS_DOMAIN];
    if (mode & PUX_TRAP_INVALID << (code - PUX_STATUS_DOMAIN)) trapped = flag;
  }
  // Storing and loading the environment is most of a report's work, and after a call's first report it changes nothing.
  unsigned short status;
  asm volatile("fnstsw %0" : "=a"(status));
  bool all_masked = (x87_control_word() & all_exceptions) == all_exceptions;
  if (trapped || !all_masked || (status & flag) != flag) raise_x87_flag(flag, trapped);
}

// With one of these modes set, a report gets the standard handling.
constexpr u32 standard_modes =
    PUX_ERRMODE_IGNORE | PUX_ERRMODE_ERRNO | PUX_ERRMODE_STDERR | PUX_ERRMODE_EXCEPT | PUX_ERRMODE_NOERR;

inline void _puxStdErrorHandler(const PuxErrorContext& report) {
  u32 mode = thread_mode();  // the callback may have changed it
  if (mode & PUX_ERRMODE_ERRNO) set_errno(report.code);
  if (mode & PUX_ERRMODE_STDERR) print(report);
  if (mode & PUX_ERRMODE_EXCEPT) raise_exception(report.code, mode);
}

template <class T>
concept Complex = requires(T x) {
  x.im;
};

template <class T> void widen(const T& element, double& re, double& im) {
  if constexpr (Complex<T>) {
    re = element.re;
    im = element.im;
  } else {
    re = element;
  }
}
template <class T> T narrow(double re, double im) {
  if constexpr (Complex<T>)
    return {decltype(T::re)(re), decltype(T::im)(im)};
  else
    return T(re);
}

void copy_name(PuxErrorContext& report, const char* name) {
  constexpr i32 longest = 47;
  i32 length = 0;
  for (; length < longest && name[length]; ++length) report.func_name[length] = name[length];
  report.func_name_len = length;
}

// The element's index in the caller's whole vector, if he gave that.
template <class T> i32 absolute_index(i32 index, const T* a) {
  const void* base = thread_state.puxInterfInputVecorPointer;
  if (!base) return index;
  i64 bytes = reinterpret_cast<i64>(a) - reinterpret_cast<i64>(base);
  return i32(index + (bytes >> std::countr_zero(sizeof(T))));
}

template <class T>
void report_element(i32 code, i32 index, Strided<const T> a1, Strided<const T> a2, Strided<T> r1, Strided<T> r2,
                    const char* name) {
  u32 mode = thread_mode(), error_mode = mode & PUX_ERRMODE_MASK;
  if (error_mode == PUX_ERRMODE_NOERR) return;
  thread_state.puxErrStatus = code;
  if (error_mode == PUX_ERRMODE_IGNORE) return;

  const PuxErrorCallBack callback = mode & PUX_ERRMODE_CALLBACK ? thread_state.puxErrorCallBack : nullptr;
  PuxErrorContext report;
  if (callback || mode & PUX_ERRMODE_STDERR) {  // nobody else reads more than the code and the values
    report = {};
    report.index = absolute_index(index, a1.base);
    copy_name(report, name);
  }
  report.code = code;
  bool has_element = code != PUX_STATUS_BADARG && code != PUX_STATUS_ACCESS;
  if (has_element) {
    widen(a1[index], report.a1, report.a1_im);
    widen(a2[index], report.a2, report.a2_im);
    widen(r1[index], report.r1, report.r1_im);
    widen(r2[index], report.r2, report.r2_im);
  }

  if (callback && callback(&report)) return;
  if (mode & standard_modes) _puxStdErrorHandler(report);

  if (has_element) {
    asm("" : "+m"(report));  // or the compiler drops a float's way to double and back, which may flush it
    r2[index] = narrow<T>(report.r2, report.r2_im);
    r1[index] = narrow<T>(report.r1, report.r1_im);  // last: functions of one result have r1 and r2 alike
  }
}

}  // namespace

#define REPORTERS(p, T)                                                                                           \
  void qor_pux_kernel_##p##Error(i32 code, i32 index, const T* a1, const T* a2, T* r1, T* r2, const char* name) { \
    report_element<T>(code, index, {a1, 1}, {a2, 1}, {r1, 1}, {r2, 1}, name);                                     \
  }                                                                                                               \
  void qor_pux_kernel_##p##ErrorI(i32 code, i32 index, const T* a1, i32 inca1, const T* a2, i32 inca2, T* r1,     \
                                  i32 incr1, T* r2, i32 incr2, const char* name) {                                \
    report_element<T>(code, index, {a1, inca1}, {a2, inca2}, {r1, incr1}, {r2, incr2}, name);                     \
  }
REPORTERS(h, _Float16)
REPORTERS(s, float)
REPORTERS(d, double)
REPORTERS(c, PuxComplex8)
REPORTERS(z, PuxComplex16)
