// The memory of one call of basic statistics: a state for each thread.
#pragma once
#include <new>

#include "statistics/basic/state.h"
#include "statistics/workspace.h"

// Each state has its arrays in two blocks. There is a part only if M is narrower than T.
//
//   wide_, of T     raw_moments: 4 p   central_sums: 3 p   room: p
//   narrow_, of M   part: 7 p          matrix_room         cross_product: p^2
template <class State> class States {
  using T = typename State::Value;
  using M = typename State::MatrixValue;

  State* states_;
  T* wide_;
  M* narrow_;
  const i64 wide_each_, part_length_, matrix_room_length_, narrow_each_;  // in values
  const Workspace workspace_;

  // Whole cache lines, so that threads write no common one.
  static i64 padded(i64 values) { return (values + 31) / 32 * 32; }

 public:
  // The cross-products of the first lie in `matrix`, if that isn't null.
  States(i64 p, i64 count, bool with_matrix, i64 matrix_room, M* matrix)
      : wide_each_(padded((State::arrays + 1) * p)),
        part_length_(std::is_same_v<T, M> ? 0 : padded(State::arrays * p)),
        matrix_room_length_(padded(matrix_room)),
        narrow_each_(part_length_ + matrix_room_length_ + (with_matrix ? padded(p * p) : 0)),
        workspace_(Array(states_, count), Array(wide_, count * wide_each_), Array(narrow_, count * narrow_each_)) {
    for (i64 i = 0; workspace_ && i < count; ++i) {
      State& s = *new (states_ + i) State{};
      s.room = s.set_arrays(wide_ + i * wide_each_, p);
      s.part = narrow_ + i * narrow_each_;
      s.matrix_room = s.part + part_length_;
      if (with_matrix) s.cross_product = i == 0 && matrix ? matrix : s.matrix_room + matrix_room_length_;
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
