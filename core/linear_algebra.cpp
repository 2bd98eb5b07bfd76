// BLAS and LAPACK, handed on to OpenBLAS.
#include <sys/mman.h>

#include <atomic>
#include <cctype>
#include <cstddef>
#include <thread>

#include "named_routines.h"
#include "support/qor_blas.h"

namespace {

// OpenBLAS computes in buffers of this size, its BUFFER_SIZE. Here are those that no thread is using. OpenBLAS's own
// list has a lock: a child that is forked while another thread holds that waits for it forever. And at the program's
// end it takes away all buffers, while other threads may still be computing in them.
constexpr std::size_t buffer_size = std::size_t(128) << 20;
std::atomic<void*> idle_buffers[128];

}  // namespace

// The linker has OpenBLAS call __wrap_f for its function f.
#pragma GCC visibility push(hidden)
extern "C" {

// The value of OPENBLAS_NUM_THREADS. The callers thread their work themselves, and results shall not depend on the
// number of threads. With 1, OpenBLAS starts none.
int __wrap_openblas_num_threads_env() { return 1; }

// Where there is no room for another buffer, this waits until a thread leaves one.
void* __wrap_blas_memory_alloc(int) {
  while (true) {
    for (std::atomic<void*>& idle : idle_buffers) {
      void* const buffer = idle ? idle.exchange(nullptr) : nullptr;
      if (buffer) return buffer;
    }
    void* const buffer = mmap(nullptr, buffer_size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (buffer != MAP_FAILED) return buffer;
    std::this_thread::yield();
  }
}

void __wrap_blas_memory_free(void* buffer) {
  for (std::atomic<void*>& idle : idle_buffers) {
    void* none = nullptr;
    if (!idle && idle.compare_exchange_strong(none, buffer)) return;
  }
  munmap(buffer, buffer_size);
}

// At the program's end, OpenBLAS would forget its kernels, which other threads may still need.
void __wrap_gotoblas_dynamic_quit() {}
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
