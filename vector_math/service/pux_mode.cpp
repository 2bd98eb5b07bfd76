// The thread's mode, and its error status and callback.
#include <utility>

#include "vector_math/service/thread_state.h"

[[gnu::tls_model("initial-exec")]] constinit thread_local PuxThreadState thread_state{};

u32 read_first_mode() {
  i64 environment = qor_pux_kernel_ReadEnvVarMode();
  u32 mode = environment < 0 ? 0 : u32(environment);
  if (!(mode & PUX_ACCURACY_MASK)) mode |= PUX_HA;
  if (!(mode & PUX_ERRMODE_MASK)) mode |= PUX_ERRMODE_DEFAULT;
  return thread_state.puxMode = mode;
}

u32 qor_pux_kernel_GetMode() { return thread_mode(); }

u32 qor_pux_kernel_SetMode(u32 mode) {
  u32 old = thread_mode();
  u32 replaced = 0;
  for (u32 field : {PUX_ACCURACY_MASK, PUX_ERRMODE_MASK, PUX_RESERVED_MASK, PUX_FTZDAZ_MASK, PUX_TRAP_MASK})
    if (mode & field) replaced |= field;
  thread_state.puxMode = (old & ~replaced) | (mode & replaced);
  return old;
}

i32 qor_pux_kernel_GetTTableIndex() { return qor_pux_kernel_GetTTableIndexM(nullptr, thread_mode()); }

i32 qor_pux_kernel_GetTTableIndexM(const void*, u32 mode) {
  u32 accuracy = mode & PUX_ACCURACY_MASK;
  if (accuracy > PUX_EP) accuracy = PUX_HA;  // no such accuracy: the caller must not read past a record's end
  return i32(accuracy) - 1;
}

const void* qor_pux_kernel_SetInterfInputVectorPointer(const void* base) {
  return thread_state.puxInterfInputVecorPointer = base;
}

i32 qor_pux_kernel_SetErrStatus(i32 status) { return std::exchange(thread_state.puxErrStatus, status); }
i32 qor_pux_kernel_GetErrStatus() { return thread_state.puxErrStatus; }
i32 qor_pux_kernel_ClearErrStatus() { return qor_pux_kernel_SetErrStatus(PUX_STATUS_OK); }

PuxErrorCallBack qor_pux_kernel_SetErrorCallBack(PuxErrorCallBack callback) {
  u32 mode = thread_mode() & ~PUX_ERRMODE_CALLBACK;
  if (callback) mode |= PUX_ERRMODE_CALLBACK;
  qor_pux_kernel_SetMode(mode);
  return std::exchange(thread_state.puxErrorCallBack, callback);
}
PuxErrorCallBack qor_pux_kernel_GetErrorCallBack() { return thread_state.puxErrorCallBack; }
PuxErrorCallBack qor_pux_kernel_ClearErrorCallBack() { return qor_pux_kernel_SetErrorCallBack(nullptr); }

#define SECOND_NAME(routine) \
  decltype(qor_pux_kernel_##routine) _pux##routine [[gnu::alias("qor_pux_kernel_" #routine)]];
extern "C" {
SECOND_NAME(GetMode)
SECOND_NAME(SetMode)
SECOND_NAME(SetInterfInputVectorPointer)
SECOND_NAME(SetErrStatus)
SECOND_NAME(GetErrStatus)
SECOND_NAME(ClearErrStatus)
SECOND_NAME(SetErrorCallBack)
SECOND_NAME(GetErrorCallBack)
SECOND_NAME(ClearErrorCallBack)
}
