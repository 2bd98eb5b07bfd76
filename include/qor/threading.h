// The library starts no threads: the statistics and data-fitting entries borrow them through a table of routines. With
// a null table they use the caller's thread alone.
#pragma once
#include <cstdint>

// One call of a threaded loop's body, which always returns. `thread` is below `threads`, which is what the loop was
// asked to use.
using ThreaderCallback = void(std::int64_t item, std::int64_t thread, std::int64_t threads, void* context);

// The caller's routines. They must return: no exception and no longjmp may leave them. The data-fitting entries use only
// parallel_for and get_num_threads.
struct ThreaderServices {
  // Calls the body once for each item, never twice at a time with the same thread, and returns when all are done.
  void (*parallel_for)(std::int64_t items, std::int64_t threads, void* context, ThreaderCallback*);
  // The same for bodies that each call `ordered` once.
  void (*parallel_for_ordered)(std::int64_t items, std::int64_t threads, void* context, ThreaderCallback*);
  // Calls the body with (part, part, parts, context) for each part.
  void (*parallel_region)(std::int64_t parts, void* context, ThreaderCallback*);
  // Makes one call, with these arguments, after those of all earlier items.
  void (*ordered)(std::int64_t item, std::int64_t thread, std::int64_t threads, void* context, ThreaderCallback*);
  std::int64_t (*get_num_threads)();
};

// The statistics entries take the same table.
using SSServices = ThreaderServices;
