// The vector-math service: each thread's mode, error status and error callback, and the reporters that kernels call.
#pragma once
#include "qor/pux_types.h"

#pragma GCC visibility push(default)
extern "C" {
// A thread's mode starts from the environment variable QOR_PUX_MODE. SetMode replaces the fields that are not 0 in
// `mode` and returns the mode before it. A report to a callback takes some 25 to 35 ns. Without a callback, printing
// or traps, a report takes some 8 ns, and further ones of the same status hardly any time until another status comes.
// The logarithm takes some 17 ns an element for zeros and negative numbers in turn, and 3 ns if they are sorted.
std::uint32_t qor_pux_kernel_GetMode();
std::uint32_t qor_pux_kernel_SetMode(std::uint32_t mode);
std::int64_t qor_pux_kernel_ReadEnvVarMode();  // -1: absent or invalid

// The index in a PuxTTable for the thread's accuracy, or for that of a mode word (-1 if it has none).
std::int32_t qor_pux_kernel_GetTTableIndex();
std::int32_t qor_pux_kernel_GetTTableIndexM(const void* unused, std::uint32_t mode);

// Reports give element indices relative to this vector instead of the kernel's argument; null: no longer.
const void* qor_pux_kernel_SetInterfInputVectorPointer(const void* base);

// The last status reported in this thread. Set and Clear return the one before.
std::int32_t qor_pux_kernel_SetErrStatus(std::int32_t status);
std::int32_t qor_pux_kernel_GetErrStatus();
std::int32_t qor_pux_kernel_ClearErrStatus();

// The thread's error callback. Set and Clear return the one before and adjust PUX_ERRMODE_CALLBACK in the mode.
PuxErrorCallBack qor_pux_kernel_SetErrorCallBack(PuxErrorCallBack callback);
PuxErrorCallBack qor_pux_kernel_GetErrorCallBack();
PuxErrorCallBack qor_pux_kernel_ClearErrorCallBack();

// Second names of the routines above.
std::uint32_t _puxGetMode();
std::uint32_t _puxSetMode(std::uint32_t mode);
const void* _puxSetInterfInputVectorPointer(const void* base);
std::int32_t _puxSetErrStatus(std::int32_t status);
std::int32_t _puxGetErrStatus();
std::int32_t _puxClearErrStatus();
PuxErrorCallBack _puxSetErrorCallBack(PuxErrorCallBack callback);
PuxErrorCallBack _puxGetErrorCallBack();
PuxErrorCallBack _puxClearErrorCallBack();

// Report element `index` of a call, for dense and for strided arrays. They may change the element's results. A
// function of one argument or one result passes it twice: no pointer may be null.
#define PUX_REPORTERS(p, T)                                                                                            \
  void qor_pux_kernel_##p##Error(std::int32_t code, std::int32_t index, const T* a1, const T* a2, T* r1, T* r2,        \
                                 const char* name);                                                                    \
  void qor_pux_kernel_##p##ErrorI(std::int32_t code, std::int32_t index, const T* a1, std::int32_t inca1, const T* a2, \
                                  std::int32_t inca2, T* r1, std::int32_t incr1, T* r2, std::int32_t incr2,            \
                                  const char* name);
#ifdef __FLT16_MAX__  // else the compiler has no half precision
PUX_REPORTERS(h, _Float16)
#endif
PUX_REPORTERS(s, float)
PUX_REPORTERS(d, double)
PUX_REPORTERS(c, PuxComplex8)
PUX_REPORTERS(z, PuxComplex16)
#undef PUX_REPORTERS

extern const float qor_pux_constant_float_one, qor_pux_constant_float_zero, qor_pux_constant_float_minus_one,
    qor_pux_constant_float_infinity, qor_pux_constant_float_pos_infinity, qor_pux_constant_float_neg_infinity;
extern const double qor_pux_constant_double_one, qor_pux_constant_double_zero, qor_pux_constant_double_minus_one,
    qor_pux_constant_double_infinity, qor_pux_constant_double_pos_infinity, qor_pux_constant_double_neg_infinity;

int dll_cpu_version();  // the class of processor that the library is built for
}
#pragma GCC visibility pop
