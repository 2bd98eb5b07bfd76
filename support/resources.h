// What the core library lends to a call, as objects: memory that is given back on every way out, and threads.
#pragma once
#include <algorithm>
#include <cstddef>

#include "support/qor_core.h"

// A block of memory, freed on every way out; false when there was none to be had.
class Scratch {
  void* block_;

 public:
  explicit Scratch(std::size_t bytes) : block_(qor_serv_allocate(bytes, 128)) {}
  Scratch(const Scratch&) = delete;
  Scratch& operator=(const Scratch&) = delete;
  ~Scratch() {
    if (block_) qor_serv_deallocate(block_);
  }

  explicit operator bool() const { return block_; }
  template <class T> T* as() const { return static_cast<T*>(block_); }
};

// Room for `n` values: its own up to `Own` of them, else allocated. data() is null when there was none to be had.
template <class T, i64 Own> class Buffer {
  T own_[Own];
  T* data_;

 public:
  explicit Buffer(i64 n) : data_(n > Own ? static_cast<T*>(qor_serv_allocate(n * sizeof(T), 128)) : own_) {}
  Buffer(const Buffer&) = delete;
  Buffer& operator=(const Buffer&) = delete;
  ~Buffer() {
    if (data_ && data_ != own_) qor_serv_deallocate(data_);
  }

  T* data() { return data_; }
};

// What serves a call without a table of services: the calling thread takes one item after another.
inline void take_in_turn(i64 items, i64, void* context, ThreaderCallback* body) {
  for (i64 item = 0; item < items; ++item) body(item, 0, 1, context);
}
inline constexpr ThreaderServices calling_thread = {
    .parallel_for = take_in_turn,
    .parallel_for_ordered = take_in_turn,
    .parallel_region = [](i64 parts, void* context, ThreaderCallback* body) { take_in_turn(parts, 1, context, body); },
    .ordered = [](i64 item, i64 thread, i64 threads, void* context,
                  ThreaderCallback* body) { body(item, thread, threads, context); },
    .get_num_threads = [] { return i64(1); },
};

// The caller's threads.
class Threads {
  const ThreaderServices* services_;
  i64 count_;

 public:
  // For `items` items: no more threads than that.
  explicit Threads(const ThreaderServices* services, i64 items = INT64_MAX)
      : services_(services ? services : &calling_thread),
        count_(std::max<i64>(std::min(services_->get_num_threads(), items), 1)) {}

  i64 count() const { return count_; }

  // Calls body(item, thread) once for each item. No two calls at a time have the same thread below count().
  template <class Body> void for_each(i64 items, const Body& body) const {
    services_->parallel_for(
        items, std::min(items, count_), const_cast<Body*>(&body),
        [](i64 item, i64 thread, i64, void* context) { (*static_cast<const Body*>(context))(item, thread); });
  }

  // Calls body(item, thread) once for each item, and after it then(item, thread), one at a time and in the items'
  // order.
  template <class Body, class Then> void for_each_ordered(i64 items, const Body& body, const Then& then) const {
    struct Calls {
      const ThreaderServices* services;
      const Body& body;
      const Then& then;
    } calls{services_, body, then};
    services_->parallel_for_ordered(
        items, std::min(items, count_), &calls, [](i64 item, i64 thread, i64 third, void* context) {
          const Calls& calls = *static_cast<const Calls*>(context);
          calls.body(item, thread);
          calls.services->ordered(item, thread, third, context, [](i64 item, i64 thread, i64, void* context) {
            static_cast<const Calls*>(context)->then(item, thread);
          });
        });
  }

  // Calls body(thread) once for each thread below count().
  template <class Body> void on_each(const Body& body) const {
    services_->parallel_region(count_, const_cast<Body*>(&body), [](i64 thread, i64, i64, void* context) {
      (*static_cast<const Body*>(context))(thread);
    });
  }
};
