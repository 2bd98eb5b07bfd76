/*
 * Looks routines up by name in a fixed table, whose entries tests can hide one by one, so that
 * callers meet a null address as they would for an unknown name.
 */
#include "named_routines.h"

#include <atomic>
#include <string_view>

#include "core_controls.h"
#include "support/qor_blas.h"

namespace {

struct Routine {
  std::string_view name;
  void* address;
  // Atomic, so that one thread may hide a routine while others look it up.
  std::atomic<bool> hidden{false};
};

#define ROUTINE(name) \
  { #name, reinterpret_cast < void*>(name) }
Routine routines[] = {
    ROUTINE(qor_blas_strmm),
    ROUTINE(qor_blas_dtrmm),
    ROUTINE(qor_blas_sptrmm),
    ROUTINE(qor_blas_dptrmm),
    ROUTINE(qor_lapack_ps_sdttrfb),
    ROUTINE(qor_lapack_ps_ddttrfb),
    ROUTINE(qor_lapack_sdttrsb),
    ROUTINE(qor_lapack_ddttrsb),
    ROUTINE(qor_lapack_ps_sdtsvb),
    ROUTINE(qor_lapack_ps_ddtsvb),
    ROUTINE(qor_kiv_serv_threader_for),
    ROUTINE(qor_kiv_serv_threader_get_num_threads_limit),
};
#undef ROUTINE

}  // namespace

extern "C" {

void* qor_serv_load_thread_fun(const char* name) {
  for (const Routine& routine : routines) {
    // This compares characters, so `name` must not be null here, unlike in core_hide_routine.
    if (routine.name == name) {
      return routine.hidden ? nullptr : routine.address;
    }
  }
  return nullptr;
}

void core_hide_routine(const char* name) {
  for (Routine& routine : routines) {
    if (!name) {
      routine.hidden = false;
    } else if (routine.name == name) {
      // Hidden names add up until a call with null; an unknown name changes nothing.
      routine.hidden = true;
    }
  }
}
}
