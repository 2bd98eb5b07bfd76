// The scratch arrays of a method, carved from one block of memory.
#pragma once
#include "support/resources.h"

// `count` elements, whose address is to go to `start`.
template <class T> struct Array {
  T*& start;
  i64 count;
};
template <class T> Array(T*&, i64) -> Array<T>;

// Workspace workspace(Array(a, n), Array(b, m)) points a and b at arrays of their own, which last as long as it does.
// It is false, and has set no pointer, if there was no memory.
class Workspace {
  static constexpr std::size_t cache_line = 64;  // each array begins on one
  const Scratch memory_;

  template <class T> static std::size_t bytes(Array<T> array) {
    return (array.count * sizeof(T) + cache_line - 1) / cache_line * cache_line;
  }

 public:
  template <class... T> explicit Workspace(Array<T>... arrays) : memory_((bytes(arrays) + ...)) {
    if (!memory_) return;
    char* next = memory_.as<char>();
    auto carve = [&]<class U>(Array<U> array) {
      array.start = reinterpret_cast<U*>(next);
      next += bytes(array);
    };
    (carve(arrays), ...);
  }

  explicit operator bool() const { return bool(memory_); }
};

// As many threads as have work, but only as many as 1 GiB gives room to.
inline Threads threads_with_room(const SSServices* services, i64 items, i64 bytes_each) {
  constexpr i64 budget = i64(1) << 30;
  return Threads(services, std::min(items, budget / bytes_each));
}
