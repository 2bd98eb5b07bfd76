// The memory of one call of basic statistics: a state for each thread.
#pragma once
#include <new>

#include "statistics/basic/state.h"
#include "statistics/workspace.h"

template <class State> class States {
  using T = typename State::Value;
  using M = typename State::MatrixValue;

  State* states_;
  T* vectors_;
  M* others_;
  const i64 vectors_each_, part_, matrix_room_, others_each_;  // in values
  const Workspace workspace_;

  // Whole cache lines, so that threads write no common one.
  static i64 padded(i64 values) { return (values + 31) / 32 * 32; }

 public:
  // The cross-products of the first lie in `matrix`, if that isn't null.
  States(i64 p, i64 count, bool with_matrix, i64 matrix_room, M* matrix)
      : vectors_each_(padded((State::arrays + 1) * p)),
        part_(std::is_same_v<T, M> ? 0 : padded(State::arrays * p)),
        matrix_room_(padded(matrix_room)),
        others_each_(part_ + matrix_room_ + (with_matrix ? padded(p * p) : 0)),
        workspace_(Array(states_, count), Array(vectors_, count * vectors_each_),
                   Array(others_, count * others_each_)) {
    for (i64 i = 0; workspace_ && i < count; ++i) {
      State& s = *new (states_ + i) State{};
      s.room = s.set_arrays(vectors_ + i * vectors_each_, p);
      s.part = others_ + i * others_each_;
      s.matrix_room = s.part + part_;
      if (with_matrix) s.cross_product = i == 0 && matrix ? matrix : s.matrix_room + matrix_room_;
    }
  }

  explicit operator bool() const { return bool(workspace_); }
  State& operator[](i64 i) const { return states_[i]; }
};

// In the place of states that aren't needed.
struct NoStates {
  explicit NoStates(auto...) {}
  explicit operator bool() const { return true; }
};
