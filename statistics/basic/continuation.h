// Data in portions. A call goes on from the results that the task holds if the task also tells how much they count, by
// its accumulated weights.
#pragma once
#include <new>

#include "statistics/basic/cross_products.h"
#include "statistics/basic/results.h"
#include "support/qor_core.h"

// A task's `saved_mean`: the mean that the last two-pass call's cross-products are about. After a single observation,
// whose variances are no numbers, it is that observation. The p values stand behind their number.
template <class T> struct SavedMean {
  i64 p;

  T* values() { return reinterpret_cast<T*>(this + 1); }
};

// The results of earlier calls, as the request of this one sees them.
template <class T> class Continuation {
  SSTask& task_;
  const SSBasicNeedMask requested_, needs_;  // the second with the lower orders that are kept for going on
  const u64 method_;
  const i64 p_;
  T* const accumulated_ = task_.accumulated_weights;
  const T weight_ = accumulated_ ? accumulated_[0] : 0, weight_2_ = accumulated_ ? accumulated_[1] : 0;

  static constexpr T epsilon = std::numeric_limits<T>::epsilon();
  static constexpr T rounding = 4 * epsilon;  // the error of a few operations

  bool is_two_pass() const { return method_ & SS_METHOD_TWO_PASS; }
  const T* mean() const { return task_.mean; }
  SavedMean<T>* saved() const { return task_.saved_mean; }
  bool needs_order(int order) const { return needs_ & central_moment(order).either(); }

  // Is all weight that of one observation, so that W - W2 / W is zero but for rounding?
  static bool is_single(T weight, T weight_2) { return std::abs(weight - weight_2 / weight) <= rounding * weight; }

  // Are sums of order 2 held only as variances, that is, divided by W - W2 / W?
  bool divides_sums() const { return needs_ & CENTRAL_MOMENT_2 && !(needs_ & CENTRAL_SUM_2); }
  bool divides_matrix() const { return needs_ & MATRICES && !(needs_ & CROSS_PRODUCT); }
  bool has_variances() const { return divides_sums() || divides_matrix(); }

  // The variance of one observation is no number, and tells nothing of its sum.
  bool has_lost_sums() const { return is_single(weight_, weight_2_) && divides_sums(); }
  bool has_lost_matrix() const { return is_single(weight_, weight_2_) && divides_matrix(); }

  // ---- The one-pass method, which goes on with a central sum by the lower ones

  // The highest of them that isn't among the results, or 0.
  int missing_order() const {
    if (!(method_ & SS_METHOD_ONE_PASS) || weight_ == 0) return 0;
    int order = highest_central(needs_) - 1;
    while (order >= 2 && needs_order(order)) --order;
    return order >= 2 ? order : 0;
  }
  i32 missing_order_status() const { return needs_order(2) ? SS_ERR_CENTRAL_SUM_3 : SS_ERR_CENTRAL_SUM_2; }

  // Missing orders come from the raw moments, if these are among the results.
  i32 check_orders() const {
    if (!missing_order()) return SS_OK;
    const SSBasicNeedMask raw = raw_needs(central_moment(missing_order()).moment);
    return (needs_ & raw) == raw ? SS_OK : missing_order_status();
  }

  // An order that nobody asks for may not have been kept by the last call, if that had another method. Where the raw
  // moments show this beyond all their rounding, they stand in.
  template <class S, class M> void replace_if_stale(int order, State<S, M>& s) const {
    const SSBasicNeedMask raw = raw_needs(central_moment(order + 1).moment);
    if (requested_ & central_moment(order).either() || (needs_ & raw) != raw) return;
    S* const kept = s.room;
    std::copy_n(s.central(order), p_, kept);
    central_from_raw(order, p_, s);
    for (i64 i = 0; i < p_; ++i) {
      const S size = order == 2 ? s.raw(2)[i] : std::sqrt(s.raw(2)[i] * s.raw(4)[i]);  // bounds the mean of |x|^order
      const S error = S(count() + 8) * rounding * s.weight * size;
      if (!std::isnormal(error) || std::abs(kept[i] - s.central(order)[i]) <= error) s.central(order)[i] = kept[i];
    }
  }

  // ---- The two-pass method

  // The saved mean must stand in for what is lost of a single observation. Its raw moment tells it from another.
  i32 check_saved_mean() const {
    if (saved() && saved()->p != p_) {
      // Sums of fewer variables can go on; those of more have no past, and a matrix has other places.
      return p_ < saved()->p && !(needs_ & MATRICES) && !has_lost_sums() ? SS_OK : SS_ERR_DIMENSION;
    }
    if (has_lost_matrix() && !saved()) return SS_ERR_CROSS_PRODUCT;
    if (!has_lost_sums()) return SS_OK;
    if (!saved()) return SS_ERR_CENTRAL_SUM_2;
    const T *const x = saved()->values(), *const raw_2 = task_.raw_moment_2;
    for (i64 i = 0; i < p_; ++i) {
      if (is_selected(task_, i) && std::abs(x[i] * x[i] - raw_2[i]) > rounding * raw_2[i]) return SS_ERR_CENTRAL_SUM_2;
    }
    return SS_OK;
  }

  // With d = saved - mean, C grows by W d d', and the central sums of a single observation are W d^k.
  template <class S, class M> void move_to_mean(State<S, M>& s) const {
    S* const d = s.room;
    for (i64 i = 0; i < p_; ++i) d[i] = saved()->values()[i] - s.mean()[i];
    if (has_lost_sums()) {
      for (i64 i = 0; i < p_; ++i) {
        s.central(2)[i] = s.weight * d[i] * d[i];
        s.central(3)[i] = s.central(2)[i] * d[i];
        s.central(4)[i] = s.central(3)[i] * d[i];
      }
    }
    if (!s.cross_product) return;
    std::copy_n(d, p_, s.matrix_room);
    add_product(s.cross_product, p_, M(s.weight), s.matrix_room);
  }

  // `weight` is that of all portions, in the scale of x's weights.
  void save_mean(const Observations<T>& x, T weight) const {
    if (!accumulated_ || !is_single(accumulated_[0], accumulated_[1]) || !has_variances()) {
      std::copy_n(mean(), p_, saved()->values());
      return;
    }
    // The single observation is this portion's heaviest, unless an earlier portion had it.
    const i64 j = x.weights ? std::max_element(x.weights, x.weights + x.n) - x.weights : 0;
    if (x.weights && !(x.weights[j] > weight / 2)) return;
    for (i64 i = 0; i < p_; ++i) saved()->values()[i] = x(i, j);
  }

 public:
  Continuation(SSTask& task, SSBasicNeedMask requested, SSBasicNeedMask needs, u64 method, i64 p)
      : task_(task), requested_(requested), needs_(needs), method_(method), p_(p) {}

  T weight() const { return weight_; }

  // How many observations of equal weight would count the same: W^2 / W2.
  double count() const { return weight_ > 0 ? weight_ * (double(weight_) / weight_2_) : 0; }

  // Can the call go on from them? Returns an SSStatus.
  i32 check() const {
    if (weight_ == 0) return SS_OK;
    if (!(weight_ > 0 && std::isfinite(weight_))) return SS_ERR_ACCUMULATED_WEIGHTS;
    if (has_variances() && has_lost_squares(weight_, weight_2_)) return SS_ERR_ACCUMULATED_WEIGHTS;
    return is_two_pass() ? check_saved_mean() : check_orders();
  }

  // Whether check_outcome() may still refuse the call.
  bool is_doubtful() const { return missing_order() != 0 && !has_lost_sums(); }

  // A missing order k that came from the raw moments of n observations is off by some sqrt(n) epsilon |mean|^k. With
  // the shift of the mean that error has reached order k + 1, which is refused if it is large beside deviation^(k + 1).
  // s is the state of all portions.
  template <class S, class M> i32 check_outcome(const State<S, M>& s, T scale) const {
    if (!is_doubtful()) return SS_OK;
    constexpr double tolerance = sizeof(T) == 4 ? 0x1p-6 : 0x1p-18;  // a quarter to a third of the digits are left
    const double share = weight_ * scale / s.weight, error = std::max(std::sqrt(count()) / 2, 1.0) * epsilon;
    for (i64 i = 0; i < p_; ++i) {
      const double size = std::abs(mean()[i]), shift = std::abs(s.mean()[i] - mean()[i]);
      if (!is_selected(task_, i) || shift <= rounding * size) continue;
      const double noise = needs_order(2) ? 0 : 2 * rounding * size * size * share;
      const double deviation = std::sqrt(std::max(s.central(2)[i] / s.weight - noise, 0.0));
      const int k = missing_order();
      const double ratio = size / deviation, cancellation = ratio * ratio * (k == 3 ? ratio : 1);
      if ((k + 1) * error * cancellation * share * shift > tolerance * deviation) return missing_order_status();
    }
    return SS_OK;
  }

  // Gets the memory for the mean that the call will save. False if there is none.
  bool reserve() const {
    if (!is_two_pass() || (saved() && saved()->p == p_)) return true;
    void* const block = qor_serv_allocate(sizeof(SavedMean<T>) + p_ * sizeof(T), 128);
    if (!block) return false;
    if (saved()) qor_serv_deallocate(saved());
    task_.saved_mean = new (block) SavedMean<T>{p_};
    std::copy_n(mean(), p_, saved()->values());
    return true;
  }

  // Makes the state that of the earlier observations, or an empty one.
  template <class S, class M> void restore(State<S, M>& s) const {
    s.clear_moments(p_, is_two_pass() ? mean() : nullptr);
    if (weight_ == 0) return s.clear_cross_product(p_);
    s.weight = weight_;
    s.weight_2 = weight_2_;
    restore_moments<T>(task_, is_two_pass() ? needs_ & ~(MEAN | SUM) : needs_, p_, s);
    if (s.cross_product) restore_cross_product<T>(task_, needs_, p_, s);
    for (int order = 2; method_ & SS_METHOD_ONE_PASS && order < highest_central(needs_); ++order) {
      needs_order(order) ? replace_if_stale(order, s) : central_from_raw(order, p_, s);
    }

    // One observation has no spread about itself, which is then also the saved mean.
    for (int order = 2; has_lost_sums() && order <= 4; ++order) std::fill_n(s.central(order), p_, S(0));
    if (is_single(weight_, weight_2_) && (divides_matrix() || (is_two_pass() && divides_sums())))
      s.clear_cross_product(p_);
    if (is_two_pass()) move_to_mean(s);
  }

  // Leaves in the task what the next call needs beside the results. The state's weights, and those of x, are the
  // caller's times `scale`.
  template <class S, class M> void leave(const Observations<T>& x, const State<S, M>& s, T scale) const {
    if (accumulated_) {
      accumulated_[0] = T(s.weight / scale);
      accumulated_[1] = T(s.weight_2 / scale / scale);
    }
    if (is_two_pass()) save_mean(x, T(s.weight));
  }
};
