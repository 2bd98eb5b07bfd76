// The records and codes that the vector-math kernels share with their callers.
#pragma once
#include <cstdint>

struct PuxComplex8 {
  float re, im;
};
struct PuxComplex16 {
  double re, im;
};

// What a kernel reports about an element. The last two come only from callers outside the library: they concern
// no element.
enum PuxStatus : std::int32_t {
  PUX_STATUS_OK = 0,
  PUX_STATUS_DOMAIN = 1,
  PUX_STATUS_SINGULARITY = 2,
  PUX_STATUS_OVERFLOW = 3,
  PUX_STATUS_UNDERFLOW = 4,
  PUX_STATUS_BADARG = -1,
  PUX_STATUS_ACCESS = -2,
};

// The mode word of a thread: independent fields, each with its mask.
enum PuxModeWord : std::uint32_t {
  PUX_ACCURACY_MASK = 0xf,
  PUX_DEFAULT_PRECISION = 0,
  PUX_LA = 1,  // low accuracy
  PUX_HA = 2,  // high accuracy
  PUX_EP = 3,  // enhanced performance

  PUX_CONSISTENCY_MASK = 0xf0,  // set by the environment variable alone; nothing here reads it
  PUX_FLOAT_CONSISTENT = 0x10,
  PUX_DOUBLE_CONSISTEN = 0x20,
  PUX_RESTORE = 0x30,

  PUX_ERRMODE_MASK = 0xff00,
  PUX_ERRMODE_IGNORE = 0x100,  // alone in the field: a report only sets the thread's status
  PUX_ERRMODE_ERRNO = 0x200,
  PUX_ERRMODE_STDERR = 0x400,
  PUX_ERRMODE_EXCEPT = 0x800,
  PUX_ERRMODE_CALLBACK = 0x1000,
  PUX_ERRMODE_NOERR = 0x2000,  // alone in the field: a report does nothing
  PUX_ERRMODE_DEFAULT = PUX_ERRMODE_ERRNO | PUX_ERRMODE_EXCEPT | PUX_ERRMODE_CALLBACK,

  PUX_RESERVED_MASK = 0x30000,

  PUX_FTZDAZ_MASK = 0x3c0000,  // ENABLE, and no other value, has most functions take subnormal numbers for 0
  PUX_FTZDAZ_ENABLE = 0x280000,
  PUX_FTZDAZ_DISABLE = 0x140000,

  PUX_TRAP_MASK = 0xf000000,
  PUX_TRAP_INVALID = 0x1000000,
  PUX_TRAP_DIVBYZERO = 0x2000000,
  PUX_TRAP_OVERFLOW = 0x4000000,
  PUX_TRAP_UNDERFLOW = 0x8000000,

  PUX_DEFAULT_MODE = PUX_HA | PUX_ERRMODE_DEFAULT,
};

// One reported element, as the thread's error callback sees it. Functions of one argument or one result repeat it.
// The values are set when the status concerns an element, imaginary parts when the element is complex. If the result
// has taken an argument's place, a1 or a2 is that result, too.
struct PuxErrorContext {
  std::int32_t code;
  std::int32_t index;
  double a1, a2;
  double r1, r2;
  char func_name[64];
  std::int32_t func_name_len;
  double a1_im, a2_im;
  double r1_im, r2_im;
};
static_assert(sizeof(PuxErrorContext) == 144);

// Returns 0 to go on: standard handling, then r1 and r2 replace the element's results. Anything else ends the report.
// It must return: no exception and no longjmp may leave it.
using PuxErrorCallBack = std::int32_t (*)(PuxErrorContext*);

// A function's kernels for low accuracy, high accuracy and enhanced performance, and a figure for each.
template <class Kernel> struct PuxTTable { Kernel* kernel[3]; };
struct PuxCTable {
  float figure[3];
};
