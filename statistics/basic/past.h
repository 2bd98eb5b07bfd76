// What the calls before this one have left: in the caller's arrays, and in the task itself.
#pragma once
#include <cstring>
#include <limits>

#include "statistics/basic/needs.h"

// What a task remembers of its last portion, in the block that `saved_mean` owns. Its arrays of p values stand behind
// it.
template <class T> class Memory {
  T* array(int k) { return reinterpret_cast<T*>(this + 1) + k * p; }

 public:
  const i64 p;
  SSBasicNeedMask results = 0;  // those that hold all portions so far
  int highest_central = 1;      // the central sums of all portions are there from order 2 to this one
  T weight = 0, weight_2 = 0;   // the weights and the means that all this belongs to
  bool has_centre = false, centre_is_observation = false;

  explicit Memory(i64 p) : p(p) {}
  static std::size_t size(i64 p) { return sizeof(Memory) + 5 * p * sizeof(T); }

  T* mean() { return array(0); }
  T* central(int order) { return array(order - 1); }  // for orders 2 and 3
  T* centre() { return array(3); }                    // what the last two-pass call's matrix is about
  T* constants() { return array(4); }                 // the only value that a variable has had, or a NaN
};

// The earlier results, as the request of this call sees them.
template <class T> struct Past {
  SSTask& task;
  const SSBasicNeedMask requested, needs;  // the second with the lower orders that are kept for going on
  const i64 p;
  const bool mean_is_given;
  T* const accumulated = task.accumulated_weights;
  const T weight = accumulated ? accumulated[0] : 0, weight_2 = accumulated ? accumulated[1] : 0;
  // Other arrays or another series may have taken the place of those that the task remembers.
  const bool has_same_weights = weight > 0 && are_weights_same();
  const bool is_remembered = has_same_weights && (!(needs & memory()->results & MEAN) || is_mean_same());
  const SSBasicNeedMask held = find_held();  // the results to go on from

  static constexpr T epsilon = std::numeric_limits<T>::epsilon();
  static constexpr T rounding = 4 * epsilon;  // the error of a few operations

  Memory<T>* memory() const { return task.saved_mean; }
  const T* mean() const { return task.mean; }

  bool are_weights_same() const {
    return memory() && memory()->p == p && memory()->weight == weight && memory()->weight_2 == weight_2;
  }
  bool is_mean_same() const {
    auto are_same = [this](i64 i, i64 count) {  // NaNs too
      return std::memcmp(mean() + i, memory()->mean() + i, count * sizeof(T)) == 0;
    };
    if (!task.variable_selection) return are_same(0, p);
    i64 i = 0;
    while (i < p && (!is_selected(task, i) || are_same(i, 1))) ++i;
    return i == p;
  }

  // A result that joined later holds nothing. Where only the mean has changed, the task remembers another series,
  // unless the mean was given for a matrix: that of the portions so far.
  bool knows_results() const { return is_remembered || (mean_is_given && has_same_weights && needs & MATRICES); }
  SSBasicNeedMask find_held() const { return knows_results() ? needs & memory()->results : needs; }

  // Sums about a given mean tell nothing of another's.
  bool remembers_order(int order) const {
    return is_remembered && order <= memory()->highest_central && (!mean_is_given || is_mean_same());
  }
  bool knows_order(int order) const { return held & central_moment(order).either() || remembers_order(order); }

  // Is all weight that of one observation, so that W - W2 / W is zero but for rounding?
  static bool is_single(T weight, T weight_2) { return std::abs(weight - weight_2 / weight) <= rounding * weight; }
  bool is_single() const { return is_single(weight, weight_2); }

  // Its variance is no number, and tells nothing of the sum. Are sums held only as variances?
  bool has_lost_sums() const { return is_single() && held & CENTRAL_MOMENT_2 && !(held & CENTRAL_SUM_2); }
  bool has_lost_matrix() const { return is_single() && held & MATRICES && !(held & CROSS_PRODUCT); }
  bool has_variances() const {
    return (needs & CENTRAL_MOMENT_2 && !(needs & CENTRAL_SUM_2)) || (needs & MATRICES && !(needs & CROSS_PRODUCT));
  }

  // The status of a needed result of which no form is held.
  i32 check_held(SSBasicNeedMask forms) const {
    return needs & forms && !(held & forms) ? result_of(needs & forms).if_missing : SS_OK;
  }
  i32 check_raw_and_matrix() const {
    for (int order = mean_is_given ? 2 : 1; order <= 4; ++order) {
      if (const i32 status = check_held(raw_moment(order).either())) return status;
    }
    return check_held(MATRICES);
  }
  i32 check_central() const {
    for (int order = 2; order <= 4; ++order) {
      if (remembers_order(order)) continue;
      if (const i32 status = check_held(central_moment(order).either())) return status;
    }
    return SS_OK;
  }
};
