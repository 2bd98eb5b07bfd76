// A routine of the core library that is reached by its name.
#pragma once
#include <atomic>

#include "support/qor_core.h"

template <class Routine> class CoreRoutine {
  const char* name_;
  std::atomic<Routine*> address_{nullptr};

 public:
  explicit constexpr CoreRoutine(const char* name) : name_(name) {}

  // Looked up when first needed; after a miss the next call looks again. Null: the library has none.
  Routine* get() {
    Routine* address = address_.load(std::memory_order_relaxed);
    if (!address) {
      address = reinterpret_cast<Routine*>(qor_serv_load_thread_fun(name_));
      address_.store(address, std::memory_order_relaxed);
    }
    return address;
  }
};
