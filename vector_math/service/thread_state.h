#pragma once
#include "qor/pux_service.h"
#include "support/integers.h"

// What the vector-math side keeps for each thread.
struct PuxThreadState {
  const void* puxInterfInputVecorPointer;  // null: reports count from the kernel's own argument
  PuxErrorCallBack puxErrorCallBack;
  i32 puxErrStatus;
  u32 puxMode;  // 0: not yet read from the environment
};

// Every kernel call reads it, so it lies where one instruction reaches it, also in a library loaded at run time.
extern constinit thread_local PuxThreadState thread_state [[gnu::tls_model("initial-exec")]];

// The thread's mode, which its first use takes from the environment.
[[gnu::cold, gnu::noinline]] u32 read_first_mode();
inline u32 thread_mode() { return thread_state.puxMode ? thread_state.puxMode : read_first_mode(); }

// Does anybody see each report? Otherwise only the thread's status, errno and a flag stay behind.
inline bool reports_are_watched() {
  const u32 mode = thread_mode();
  return mode & (PUX_ERRMODE_STDERR | PUX_TRAP_MASK) || (mode & PUX_ERRMODE_CALLBACK && thread_state.puxErrorCallBack);
}
