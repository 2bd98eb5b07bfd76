#pragma once
#include <immintrin.h>

#include "qor/pux_service.h"

// The floating-point settings of a kernel call: exceptions masked, rounding to nearest, subnormals flushed if the
// thread's mode says so, unless the function decides for itself. At the end the caller gets his own settings back, and
// raised flags stay raised.
class FpEnvironment {
 public:
  explicit FpEnvironment(bool flush = mode_flushes()) : FpEnvironment({0x3f, 0x3f}, nearest(flush)) {}
  ~FpEnvironment() {
    asm volatile("" ::: "memory");  // no element is written after this point
    if (mxcsr_changed_) _mm_setcsr(mxcsr_ | (_mm_getcsr() & flags));
    if (x87_changed_) asm volatile("fldcw %0" ::"m"(x87_));
  }
  FpEnvironment(const FpEnvironment&) = delete;

  static bool mode_flushes() { return (qor_pux_kernel_GetMode() & PUX_FTZDAZ_MASK) == PUX_FTZDAZ_ENABLE; }

 protected:
  // What some bits of a control word must be.
  struct Setting {
    unsigned bits, value;
    bool holds(unsigned word) const { return (word & bits) == value; }
    unsigned in(unsigned word) const { return (word & ~bits) | value; }
  };
  FpEnvironment(Setting x87, Setting mxcsr) {
    asm volatile("fnstcw %0" : "=m"(x87_));
    x87_changed_ = !x87.holds(x87_);
    if (x87_changed_) {
      unsigned short wanted = (unsigned short)x87.in(x87_);
      asm volatile("fnclex\n\tfldcw %0" ::"m"(wanted));
    }
    mxcsr_changed_ = !mxcsr.holds(mxcsr_);
    if (mxcsr_changed_) _mm_setcsr(mxcsr.in(mxcsr_));
    asm volatile("" ::: "memory");  // no element is read before this point
  }
  static constexpr Setting masked{0x1f80, 0x1f80}, extended{0xf3f, 0x33f};
  static Setting nearest(bool flush) { return {0xffc0, flush ? 0x9fc0u : 0x1f80u}; }

 private:
  static constexpr unsigned flags = 0x3f;

  unsigned mxcsr_ = _mm_getcsr();
  unsigned short x87_;
  bool x87_changed_, mxcsr_changed_;
};

// For functions that only move bits: exceptions masked, all else the caller's.
struct MaskedEnvironment : FpEnvironment {
  MaskedEnvironment() : FpEnvironment({0x3f, 0x3f}, masked) {}
};

// For functions that also compute in extended precision.
struct MixedEnvironment : FpEnvironment {
  MixedEnvironment() : FpEnvironment(extended, nearest(mode_flushes())) {}
};
