// Memory, environment, locking, messages and facts about the machine.
#include <sanitizer/asan_interface.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdarg>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <limits>

#include "core_controls.h"

namespace {

std::atomic<i64> live_blocks{0};
std::atomic<i64> allocations_until_failure{0};

bool allocation_fails() { return allocations_until_failure > 0 && --allocations_until_failure == 0; }

// From this size on, a block begins at a huge page and asks for more of them: to get memory in small pages takes longer
// than many a computation on it.
constexpr std::size_t huge_page = std::size_t(1) << 21, fewest_huge_bytes = 2 * huge_page;

struct Message {
  int number;
  const char* text;  // takes what follows the message's number, as printf does
};
constexpr Message catalogue[] = {
    {748, "%s: wrong argument at element %d\n"},
    {749, "%s: wrong array size or pointer\n"},
    {750, "%s: argument outside the domain\n"},
    {751, "%s: singularity\n"},
    {752, "%s: overflow\n"},
    {753, "%s: underflow\n"},
    {754, "%s: computational error\n"},
    {755, "  a1[%d] = %.17g\n"},
    {756, "  r1[%d] = %.17g\n"},
    {757, "  a1[%d] = %.17g\n"},
    {758, "  r1[%d] = %.17g\n"},
    {759, "  r2[%d] = %.17g\n"},
    {760, "  a1[%d] = %.17g\n"},
    {761, "  a2[%d] = %.17g\n"},
    {762, "  r1[%d] = %.17g\n"},
    {763, "  a1[%d] = %.17g\n"},
    {764, "  a2[%d] = %.17g\n"},
    {765, "  r1[%d] = %.17g\n"},
    {766, "  r2[%d] = %.17g\n"},
};

}  // namespace

extern "C" {

// malloc takes a fraction of posix_memalign's time. So a block lies somewhere in one of malloc's, and the word before
// it holds the address of that.
void* qor_serv_allocate(std::size_t bytes, std::size_t alignment) {
  const bool huge = bytes >= fewest_huge_bytes;
  const std::size_t unit = std::max(alignment, huge ? huge_page : sizeof(void*));
  const std::size_t whole_bytes = bytes + unit + sizeof(void*);
  char* const whole =
      allocation_fails() || whole_bytes < bytes ? nullptr : static_cast<char*>(std::malloc(whole_bytes));
  if (!whole) return nullptr;
  char* const block = whole + sizeof(void*) + -(reinterpret_cast<std::uintptr_t>(whole) + sizeof(void*)) % unit;
  reinterpret_cast<void**>(block)[-1] = whole;
  ASAN_POISON_MEMORY_REGION(block + bytes, whole + whole_bytes - (block + bytes));
  if (huge) madvise(block, bytes, MADV_HUGEPAGE);
  ++live_blocks;
  return block;
}

void qor_serv_deallocate(void* block) {
  if (block) {
    --live_blocks;
    std::free(static_cast<void**>(block)[-1]);
  }
}

void core_fail_allocation(i64 k) { allocations_until_failure = k; }
i64 core_live_blocks() { return live_blocks; }

i32 qor_serv_getenv(const char* name, char* buffer, i32 size) {
  const char* value = std::getenv(name);
  const std::size_t length = value ? std::strlen(value) : 0;
  if (length == 0 || size <= 0 || length >= std::size_t(size)) {
    return 0;
  }
  std::memcpy(buffer, value, length + 1);
  return i32(length);
}

// The word holds the process whose thread has the lock, or 0. A forked child may inherit a taken lock, but not the
// thread that would release it. So to the child it is free.
void qor_serv_lock(i32* word) {
  const i32 process = getpid();
  std::atomic_ref<i32> owner(*word);
  i32 seen = 0;
  while (!owner.compare_exchange_weak(seen, process, std::memory_order_acquire, std::memory_order_relaxed)) {
    if (seen == process) {
      owner.wait(process, std::memory_order_relaxed);
      seen = 0;
    }
  }
}

void qor_serv_unlock(i32* word) {
  std::atomic_ref<i32> owner(*word);
  owner.store(0, std::memory_order_release);
  owner.notify_one();
}

int qor_serv_print(int, int message, int nargs, ...) {
  for (const Message& known : catalogue) {
    if (known.number == message) {
      va_list values;
      va_start(values, nargs);
      const int written = std::vfprintf(stderr, known.text, values);
      va_end(values);
      return written;
    }
  }
  return std::fprintf(stderr, "message %d\n", message);
}

int qor_serv_cpuisqnv() { return __builtin_cpu_supports("vaes") != 0; }

int qor_dft_yibGetMaxCacheSizeB(i32* bytes) {
  const long size = std::max(sysconf(_SC_LEVEL2_CACHE_SIZE), sysconf(_SC_LEVEL3_CACHE_SIZE));
  if (size <= 0 || size > std::numeric_limits<i32>::max()) {
    return 1;
  }
  *bytes = i32(size);
  return 0;
}
}
