// The memory of one call of basic statistics: a state for each thread.
#pragma once
#include <new>
#include <utility>

#include "statistics/basic/state.h"
#include "statistics/workspace.h"

template <class T> class States {
  State<T>* states_;
  T* values_;
  const i64 vectors_, stride_;  // the values of a state's vectors and room, and those with its matrix
  const Workspace workspace_;

  // Whole cache lines, so that threads write no common one.
  static i64 padded(i64 values) { return (values + 31) / 32 * 32; }

 public:
  // Each state has room for `room` values. The cross-products of the first lie in `matrix`, if that isn't null.
  States(i64 p, i64 count, i64 room, bool with_matrix, T* matrix)
      : vectors_(padded(State<T>::arrays * p + room)),
        stride_(vectors_ + (with_matrix ? padded(p * p) : 0)),
        workspace_(Array(states_, count), Array(values_, count * stride_)) {
    for (i64 i = 0; workspace_ && i < count; ++i) {
      State<T>& s = *new (states_ + i) State<T>{};
      T* next = values_ + i * stride_;
      if (with_matrix) s.cross_product = i == 0 && matrix ? matrix : next + vectors_;
      for (T*& array : s.raw_moments) array = std::exchange(next, next + p);
      for (T*& array : s.central_sums) array = std::exchange(next, next + p);
      s.room = next;
    }
  }

  explicit operator bool() const { return bool(workspace_); }
  State<T>& operator[](i64 i) const { return states_[i]; }
};
