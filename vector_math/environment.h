#pragma once
#include <immintrin.h>

#include "pux_service.h"

// The floating-point settings of a kernel call: exceptions masked, rounding to nearest, subnormals flushed if the
// thread's mode says so, unless the function decides for itself. At the end the caller gets his own settings back, and
// raised flags stay raised.
class FpEnvironment {
 public:
  explicit FpEnvironment(bool flush = mode_flushes()) {
    asm volatile("fnstcw %0" : "=m"(x87_));
    if (unmasked()) {
      unsigned short masked = x87_ | x87_masks;
      asm volatile("fnclex\n\tfldcw %0" ::"m"(masked));
    }
    unsigned wanted = flush ? 0x9fc0 : 0x1f80;
    changed_ = (mxcsr_ & settings) != wanted;
    if (changed_) _mm_setcsr((mxcsr_ & ~settings) | wanted);
    asm volatile("" ::: "memory");  // no element is read before this point,
  }
  ~FpEnvironment() {
    asm volatile("" ::: "memory");  // none is written after this one
    if (changed_) _mm_setcsr(mxcsr_ | (_mm_getcsr() & flags));
    if (unmasked()) asm volatile("fldcw %0" ::"m"(x87_));
  }
  FpEnvironment(const FpEnvironment&) = delete;

  static bool mode_flushes() { return (qor_pux_kernel_GetMode() & PUX_FTZDAZ_MASK) == PUX_FTZDAZ_ENABLE; }

 private:
  static constexpr unsigned flags = 0x3f, settings = 0xffc0;
  static constexpr unsigned short x87_masks = 0x3f;
  bool unmasked() const { return (x87_ & x87_masks) != x87_masks; }

  unsigned mxcsr_ = _mm_getcsr();
  unsigned short x87_;
  bool changed_;
};
