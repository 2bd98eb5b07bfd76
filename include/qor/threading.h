// The library starts no threads: the statistics and data-fitting entries borrow them through a table of routines.
#pragma once
#include "qor/integers.h"

// One call of a threaded loop's body. `thread` is below `threads`, which is what the loop was asked to use.
using ThreaderCallback = void(i64 item, i64 thread, i64 threads, void* context);

// The data-fitting entries use only parallel_for and get_num_threads.
struct ThreaderServices {
  // Calls the body once for each item, never twice at a time with the same thread, and returns when all are done.
  void (*parallel_for)(i64 items, i64 threads, void* context, ThreaderCallback*);
  // The same for bodies that each call `ordered` once.
  void (*parallel_for_ordered)(i64 items, i64 threads, void* context, ThreaderCallback*);
  // Calls the body with (part, part, parts, context) for each part.
  void (*parallel_region)(i64 parts, void* context, ThreaderCallback*);
  // Makes one call, with these arguments, after those of all earlier items.
  void (*ordered)(i64 item, i64 thread, i64 threads, void* context, ThreaderCallback*);
  i64 (*get_num_threads)();
};

// The statistics entries take the same table.
using SSServices = ThreaderServices;
