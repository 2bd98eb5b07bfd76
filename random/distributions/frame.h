// What distributions share: the thread's settings while one works, its source of uniform numbers, records that it keeps
// with the stream.
#pragma once
#include <immintrin.h>

#include <algorithm>
#include <cmath>
#include <new>
#include <type_traits>
#include <utility>

#include "qor/kiv_distributions.h"
#include "qor/kiv_engines.h"
#include "random/streams/chunks.h"
#include "support/by_precision.h"
#include "vector_math/functions.h"

// Masks the floating-point exceptions, and leaves all other settings as they are. The caller gets the control words
// back as they were, with the flags of MXCSR; the x87 flags are cleared.
class MaskedExceptions {
  // The x87 unit has the six exceptions as flags in its status word, and as masks in its control word.
  static constexpr unsigned short x87_exceptions = 0x3f;
  unsigned short x87_;
  unsigned mxcsr_ = _mm_getcsr();

  // Clearing takes longer than all else here, so first see whether a flag is set.
  static void clear_x87_flags() {
    unsigned short status;
    asm volatile("fnstsw %0" : "=a"(status));
    if (status & x87_exceptions) asm volatile("fnclex");
  }

 public:
  MaskedExceptions() {
    asm volatile("fnstcw %0" : "=m"(x87_));
    if (const unsigned short masked = x87_ | x87_exceptions; masked != x87_) {
      clear_x87_flags();  // or else one whose exception isn't masked yet would trap
      asm volatile("fldcw %0" ::"m"(masked));
    }
    if (const unsigned masked = mxcsr_ | _MM_MASK_MASK; masked != mxcsr_) _mm_setcsr(masked);
    asm volatile("" ::: "memory");  // no number is read before this point
  }
  ~MaskedExceptions() {
    asm volatile("" ::: "memory");  // no number is written after this point
    clear_x87_flags();
    asm volatile("fldcw %0" ::"m"(x87_));
    _mm_setcsr(mxcsr_);
  }
  MaskedExceptions(const MaskedExceptions&) = delete;
};

// What a thread's vector functions do with reports and with subnormal numbers.
struct ThreadSettings {
  u32 mode;
  PuxErrorCallBack callback;

  void bring_back() const {
    qor_pux_kernel_SetErrorCallBack(callback);
    qor_pux_kernel_SetMode(mode);
  }
};

// Sends what vector functions report to a callback of the distribution, and nowhere else. Flushing is off from here on,
// which spares each call of a function to switch it.
class OwnCallback {
  const ThreadSettings before_;

 public:
  // The caller's settings, while a distribution has its own; else null. If that draws from another distribution, they
  // stay those of its caller.
  static inline constinit thread_local const ThreadSettings* callers [[gnu::tls_model("initial-exec")]] = nullptr;

  explicit OwnCallback(PuxErrorCallBack callback)
      : before_{qor_pux_kernel_SetMode(PUX_ERRMODE_CALLBACK | PUX_FTZDAZ_DISABLE),
                qor_pux_kernel_SetErrorCallBack(callback)} {
    if (!callers) callers = &before_;
  }
  ~OwnCallback() {
    if (callers == &before_) callers = nullptr;
    before_.bring_back();
  }
  OwnCallback(const OwnCallback&) = delete;
};

// Both, as most distributions need it.
class DistributionFrame : MaskedExceptions, OwnCallback {
 public:
  explicit DistributionFrame(PuxErrorCallBack callback) : OwnCallback(callback) {}
};

// Lets a routine of the caller's compute as it does outside of distributions.
class CallersSettings {
  const ThreadSettings* const callers_ = std::exchange(OwnCallback::callers, nullptr);
  const ThreadSettings distributions_ = {qor_pux_kernel_GetMode(), qor_pux_kernel_GetErrorCallBack()};

 public:
  CallersSettings() {
    if (callers_) callers_->bring_back();
  }
  ~CallersSettings() {
    if (!callers_) return;
    distributions_.bring_back();
    OwnCallback::callers = callers_;
  }
  CallersSettings(const CallersSettings&) = delete;
};

// What stands for the logarithm of zero: that of the smallest subnormal number, -149 ln 2 or -1074 ln 2. Long
// simulations meet it: the twisters and some others give a 0 once in 2^32 numbers, and once in 2^26 floats where these
// come from a SignedMap.
template <class T> constexpr double ln_zero = sizeof(T) == 4 ? -0x1.9d1dap+6 : -0x1.74385446d71c3p+9;

// Error callbacks that make it a kernel's result: for a singularity, or whatever is reported.
template <class T> i32 finite_ln_zero(PuxErrorContext* report) {
  if (report->code == PUX_STATUS_SINGULARITY) report->r1 = report->r2 = ln_zero<T>;
  return 0;
}
template <class T> i32 always_ln_zero(PuxErrorContext* report) {
  report->r1 = report->r2 = ln_zero<T>;
  return 0;
}

// Uniform numbers on [a, b). A negative count is an error, so that the distribution leaves at once.
template <class T>
int uniform(StreamState* stream, int n, T* r, std::type_identity_t<T> a = 0, std::type_identity_t<T> b = 1) {
  if (n < 0) return KIV_ERR_BAD_ARGUMENT;
  return by_precision<T>(_kivsRngUniform, _kivdRngUniform)(KIV_METHOD_DEFAULT, stream, n, r, a, b);
}

// The first and the second numbers of pairs, each as a list.
template <class T> void split(int pairs, const T* u, T* first, T* second) {
  for (int i = 0; i < pairs; ++i) {
    first[i] = u[2 * i];
    second[i] = u[2 * i + 1];
  }
}

// The last step of most distributions: r beta + a. With KIV_ACCURATE_BIT in the method, no result is below a.
template <class T>
void scale(int n, T* r, std::type_identity_t<T> beta, std::type_identity_t<T> a, int method = KIV_METHOD_DEFAULT) {
  for (int i = 0; i < n; ++i) r[i] = std::fma(r[i], beta, a);
  if (!(method & KIV_ACCURATE_BIT)) return;
  for (int i = 0; i < n; ++i) r[i] = a > r[i] ? a : r[i];
}

// Calls a distribution's routine for the method.
template <class Routine, std::size_t count, class... Arguments>
int dispatch(Routine* const (&routines)[count], int method, Arguments... arguments) {
  return unsigned(method) < count ? routines[method](arguments...) : int(KIV_ERR_BAD_METHOD);
}

// The record that a distribution keeps with a stream, in a chunk that copies and saved images of the stream carry too.
// The first call makes it, as Record{}. Null: there was no memory.
template <class Record> Record* kept_record(StreamState* stream, ChunkId id) {
  static_assert(std::is_trivially_copyable_v<Record>);
  if (void* record = __kivSearchChunk(stream, id)) return static_cast<Record*>(record);
  void* block = new_chunk_data(sizeof(Record));
  if (add_chunk_data(stream, id, block, sizeof(Record)) < 0) return nullptr;
  return new (block) Record{};
}
