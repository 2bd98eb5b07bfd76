// The memory of one call of basic statistics: a state for each thread.
#pragma once
#include <new>

#include "statistics/basic/state.h"
#include "support/resources.h"

template <class T> class States {
  const Scratch block_;

  static i64 aligned(i64 values) { return (values + 31) & ~i64(31); }  // threads write no common cache line

 public:
  // Each state has room for `room` values. The cross-products of the first lie in `matrix`, if that isn't null.
  States(i64 p, i64 count, i64 room, bool with_matrix, T* matrix)
      : block_(count * (sizeof(State<T>) + sizeof(T) * (aligned(7 * p + room) + (with_matrix ? aligned(p * p) : 0)))) {
    if (!block_) return;
    T* values = reinterpret_cast<T*>(block_.template as<State<T>>() + count);
    for (i64 i = 0; i < count; ++i) {
      State<T>& s = *new (block_.template as<State<T>>() + i) State<T>{};
      for (int k = 0; k < 7; ++k) s.moment[k] = values + k * p;
      s.room = values + 7 * p;
      values += aligned(7 * p + room);
      if (!with_matrix) continue;
      s.cross_product = i == 0 && matrix ? matrix : values;
      values += s.cross_product == values ? aligned(p * p) : 0;
    }
  }

  explicit operator bool() const { return bool(block_); }
  State<T>& operator[](i64 i) const { return block_.template as<State<T>>()[i]; }
};
