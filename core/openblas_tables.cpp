// Writes how large OpenBLAS's buffers are. Only OpenBLAS knows: it asks malloc for one, with a page to spare.
#include <cstddef>
#include <cstdio>

static std::size_t asked_bytes;

// The linker has OpenBLAS call __wrap_f for its function f.
extern "C" {

int __wrap_openblas_num_threads_env() { return 1; }  // it starts no threads

void* __real_malloc(std::size_t);
void* __wrap_malloc(std::size_t bytes) {
  asked_bytes = bytes;
  return __real_malloc(bytes);
}

void* blas_memory_alloc_nolock(int);
void blas_memory_free_nolock(void*);
}

int main() {
  blas_memory_free_nolock(blas_memory_alloc_nolock(0));
  std::printf("inline constexpr std::size_t buffer_bytes = %zu;\n", asked_bytes);
}
