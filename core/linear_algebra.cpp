// BLAS and LAPACK, handed on to OpenBLAS.
#include <pthread.h>

#include <cctype>
#include <cstddef>
#include <mutex>

#include "named_routines.h"
#include "support/qor_blas.h"

namespace {

// OpenBLAS keeps the buffers that it computes in under a lock of its own. A child that is forked while another thread
// holds that would wait for it forever. So threads take this one before it, and a fork takes this one, too.
std::mutex buffers;
[[maybe_unused]] const int registered =
    pthread_atfork([] { buffers.lock(); }, [] { buffers.unlock(); }, [] { buffers.unlock(); });

}  // namespace

// The linker has OpenBLAS call __wrap_f for its function f, which is then called __real_f.
#pragma GCC visibility push(hidden)
extern "C" {

// The value of OPENBLAS_NUM_THREADS. The callers thread their work themselves, and results shall not depend on the
// number of threads. With 1, OpenBLAS starts none.
int __wrap_openblas_num_threads_env() { return 1; }

void* __real_blas_memory_alloc(int purpose);
void* __wrap_blas_memory_alloc(int purpose) {
  const std::lock_guard lock(buffers);
  return __real_blas_memory_alloc(purpose);
}

void __real_blas_memory_free(void* buffer);
void __wrap_blas_memory_free(void* buffer) {
  const std::lock_guard lock(buffers);
  __real_blas_memory_free(buffer);
}
}
#pragma GCC visibility pop

namespace {

// OpenBLAS takes the same arguments, then the length of every string: its Fortran parts need them.
template <class Ours, class... Lengths> struct WithLengths;
template <class... Arguments, class... Lengths> struct WithLengths<void(Arguments...), Lengths...> {
  using Type = void(Arguments..., Lengths...);
};
template <class Ours, class... Lengths> using OpenBlas = typename WithLengths<Ours, Lengths...>::Type;
using Length = std::size_t;

}  // namespace

#define JOIN_EXPANDED(a, b, c) a##b##c
#define JOIN(a, b, c) JOIN_EXPANDED(a, b, c)
#define BLAS(name) JOIN(qor_blas_, PRECISION, name)
#define XBLAS(name) JOIN(qor_blas_x, PRECISION, name)
#define LAPACK(name) JOIN(qor_lapack_, PRECISION, name)
#define OPENBLAS(name) JOIN(, PRECISION, name##_)

#define PRECISION s
#define T float
#include "linear_algebra.inc"
#undef PRECISION
#undef T

#define PRECISION d
#define T double
#include "linear_algebra.inc"
