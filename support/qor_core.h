// What the kernel library takes from the family's core library, libqor_core.so.2.
#pragma once
#include <cstddef>

#include "support/integers.h"
#include "qor/threading.h"

extern "C" {
// Memory. Null is the only failure signal; a block's contents are undefined.
void* qor_serv_allocate(std::size_t bytes, std::size_t alignment);
void qor_serv_deallocate(void* block);

// The length of an environment variable's value, copied with its NUL into a buffer of `size` bytes; 0 or less
// when it is absent, empty or too long.
i32 qor_serv_getenv(const char* name, char* buffer, i32 size);

// A process-wide lock on a word that starts at 0.
void qor_serv_lock(i32* word);
void qor_serv_unlock(i32* word);

// Prints message `message` of the core library's catalogue: strings by pointer, integers as int, values as double.
int qor_serv_print(int one, int message, int nargs, ...);

int qor_serv_cpuisqnv(void);                       // does the processor have the vector AES instructions?
int qor_dft_yibGetMaxCacheSizeB(i32* bytes);       // 0 when it could tell the largest cache's size
void* qor_serv_load_thread_fun(const char* name);  // a routine by name, or null
}
