// BLAS and LAPACK, handed on to OpenBLAS.
#include <pthread.h>
#include <sys/mman.h>

#include <atomic>
#include <cctype>
#include <chrono>
#include <cstddef>
#include <cstdio>
#include <cstdlib>
#include <new>
#include <thread>

#include "named_routines.h"
#include "openblas_tables.h"
#include "support/qor_blas.h"

namespace {

// OpenBLAS computes in buffers. Its own list of them has a lock: a child that is forked while another thread holds that
// waits for it forever. And at the program's end it takes away all buffers, while other threads may still be computing
// in them. This list only grows, so it needs no lock. Its buffers don't come from malloc, which may reserve 64 MB more
// for each thread that asks it.
struct alignas(64) Buffer {  // the memory for OpenBLAS follows, which some of its kernels need aligned
  std::atomic<bool> taken;
  Buffer* next;
};
std::atomic<Buffer*> buffers;

// A forked child has none of the threads that had taken buffers.
[[maybe_unused]] const int registered = pthread_atfork(nullptr, nullptr, [] {
  for (Buffer* buffer = buffers; buffer; buffer = buffer->next) buffer->taken = false;
});

}  // namespace

// The linker has OpenBLAS call __wrap_f for its function f.
#pragma GCC visibility push(hidden)
extern "C" {

// The value of OPENBLAS_NUM_THREADS. The callers thread their work themselves, and results shall not depend on the
// number of threads. With 1, OpenBLAS starts none.
int __wrap_openblas_num_threads_env() { return 1; }

// Where there is no room for another buffer, this waits until a thread leaves one. While there is none at all, it gives
// the program's other threads a second to make room.
void* __wrap_blas_memory_alloc(int purpose) {
  constexpr int for_a_thread_of_its_own = 2;  // OpenBLAS has none, but newer versions ask all the same
  if (purpose == for_a_thread_of_its_own) return nullptr;
  for (int waited_ms = 0; buffers || waited_ms < 1000; ++waited_ms) {
    for (Buffer* buffer = buffers; buffer; buffer = buffer->next) {
      if (!buffer->taken && !buffer->taken.exchange(true)) return buffer + 1;
    }
    void* const memory = mmap(nullptr, buffer_bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (memory != MAP_FAILED) {
      Buffer* const buffer = new (memory) Buffer{true, buffers};
      while (!buffers.compare_exchange_weak(buffer->next, buffer)) {
      }
      return buffer + 1;
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  std::fputs("libqor_core: no memory for the buffer of a matrix product\n", stderr);
  std::abort();
}

void __wrap_blas_memory_free(void* memory) { (static_cast<Buffer*>(memory) - 1)->taken = false; }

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
