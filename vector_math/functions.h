// The vector-math functions that distributions and statistics use, as pux::Ln(n, a, r) or pux::Ln<pux::HA>(n, a, r) and
// so on. Their kernels never flush subnormal numbers to zero, whatever the thread's mode says.
#pragma once
#include "qor/pux_functions.h"
#include "qor/pux_service.h"
#include "support/integers.h"

namespace pux {

// The slots of a function's record. Bulk is what distributions take for their arrays: LA for floats, EP for doubles.
enum Slot { LA, HA, EP, Bulk };

// Calls a kernel with flushing off. To read the mode takes less time than to set it, which is hardly ever needed.
template <class Kernel, class... Arguments>
void call(const PuxTTable<Kernel>& record, Slot slot, Arguments... arguments) {
  const u32 mode = qor_pux_kernel_GetMode();
  if ((mode & PUX_FTZDAZ_MASK) != PUX_FTZDAZ_DISABLE) qor_pux_kernel_SetMode(PUX_FTZDAZ_DISABLE);
  record.kernel[slot](arguments...);
  if (qor_pux_kernel_GetMode() != mode) qor_pux_kernel_SetMode(mode);
}

#define FUNCTION(name)                                                                             \
  template <Slot slot = Bulk, class T, class... Rest> void name(int n, const T* a, Rest... rest) { \
    if constexpr (sizeof(T) == 4) {                                                                \
      call(qor_pux_kernel_s##name##_ttab, slot == Bulk ? LA : slot, n, a, rest...);                \
    } else {                                                                                       \
      call(qor_pux_kernel_d##name##_ttab, slot == Bulk ? EP : slot, n, a, rest...);                \
    }                                                                                              \
  }
FUNCTION(Cos)
FUNCTION(Erf)
FUNCTION(ErfInv)
FUNCTION(Exp)
FUNCTION(Inv)
FUNCTION(InvSqrt)
FUNCTION(LGamma)
FUNCTION(Ln)
FUNCTION(Log1p)
FUNCTION(NearbyInt)
FUNCTION(Pow)
FUNCTION(Powx)
FUNCTION(Sin)
FUNCTION(SinCos)
FUNCTION(Sqrt)
FUNCTION(Tan)
#undef FUNCTION

}  // namespace pux
