// The floating-point settings under which a kernel runs. Each class sets them for as long as its object lives; then the
// caller gets his own back, and flags that were raised meanwhile stay raised.
#pragma once
#include <immintrin.h>

#include "qor/pux_service.h"

// The six exceptions have the same bits as flags in MXCSR and in the x87 status word, and as masks in its control word.
constexpr unsigned all_exceptions = 0x3f;

inline unsigned x87_control_word() {
  unsigned short word;
  asm volatile("fnstcw %0" : "=m"(word));
  return word;
}

// The usual settings: exceptions masked, rounding to nearest, subnormals flushed if the thread's mode says so, unless
// the function decides for itself.
class FpEnvironment {
 public:
  explicit FpEnvironment(bool flush = mode_flushes()) : FpEnvironment(x87_masked, x87_masked, sse_nearest(flush)) {}
  ~FpEnvironment() {
    asm volatile("" ::: "memory");  // no element is written after this point
    if (mxcsr_changed_) _mm_setcsr(mxcsr_ | (_mm_getcsr() & all_exceptions));
    if (x87_changed_) load_x87_control_word(x87_);
  }
  FpEnvironment(const FpEnvironment&) = delete;

  static bool mode_flushes() { return (qor_pux_kernel_GetMode() & PUX_FTZDAZ_MASK) == PUX_FTZDAZ_ENABLE; }
  static bool flushes() { return _mm_getcsr() & sse_flushing; }  // just now

 protected:
  // What some bits of a control word must be.
  struct Setting {
    unsigned bits, value;
    bool holds(unsigned word) const { return (word & bits) == value; }
    unsigned in(unsigned word) const { return (word & ~bits) | value; }
  };

  static constexpr unsigned x87_precision = 0x300, x87_rounding = 0xc00;  // all on: 64 bits; all off: to nearest
  static constexpr Setting x87_masked{all_exceptions, all_exceptions};
  static constexpr Setting x87_extended{all_exceptions | x87_precision | x87_rounding, all_exceptions | x87_precision};

  static constexpr unsigned sse_flushing = _MM_FLUSH_ZERO_ON | _MM_DENORMALS_ZERO_ON;
  static constexpr Setting sse_masked{_MM_MASK_MASK, _MM_MASK_MASK};
  static Setting sse_nearest(bool flush) {
    return {_MM_MASK_MASK | _MM_ROUND_MASK | sse_flushing, _MM_MASK_MASK | (flush ? sse_flushing : 0)};
  }

  // The caller's x87 flags are cleared unless `keeps_x87_flags` holds for his control word: the flag of an unmasked
  // exception would trap when the new word is loaded.
  FpEnvironment(Setting x87, Setting keeps_x87_flags, Setting mxcsr)
      : x87_changed_(!x87.holds(x87_)), mxcsr_changed_(!mxcsr.holds(mxcsr_)) {
    if (x87_changed_) {
      if (!keeps_x87_flags.holds(x87_)) asm volatile("fnclex");
      load_x87_control_word(x87.in(x87_));
    }
    if (mxcsr_changed_) _mm_setcsr(mxcsr.in(mxcsr_));
    asm volatile("" ::: "memory");  // no element is read before this point
  }

 private:
  static void load_x87_control_word(unsigned short word) { asm volatile("fldcw %0" ::"m"(word)); }

  unsigned mxcsr_ = _mm_getcsr(), x87_ = x87_control_word();
  bool x87_changed_, mxcsr_changed_;
};

// The usual settings, for functions whose rare elements are computed in extended precision.
struct MixedEnvironment : FpEnvironment {
  MixedEnvironment() : FpEnvironment(x87_extended, x87_masked, sse_nearest(mode_flushes())) {}
};

// For functions that the extended-precision routines define. The mode isn't read: floats and doubles are rounded and
// flushed as the caller has set it.
struct ExtendedEnvironment : FpEnvironment {
  ExtendedEnvironment() : FpEnvironment(x87_extended, x87_extended, sse_masked) {}

  static bool rounds_to_nearest() { return !(_mm_getcsr() & _MM_ROUND_MASK); }
};

// For functions that only move bits: exceptions masked, all else the caller's.
struct MaskedEnvironment : FpEnvironment {
  MaskedEnvironment() : FpEnvironment(x87_masked, x87_masked, sse_masked) {}
};
