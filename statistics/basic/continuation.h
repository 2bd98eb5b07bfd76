// Data in portions. A call goes on from the results that the task holds if the task also tells how much they count, by
// its accumulated weights.
#pragma once
#include <new>

#include "statistics/basic/cross_products.h"
#include "statistics/basic/results.h"
#include "support/qor_core.h"

// What a call leaves in the task's `saved_mean` where its results alone wouldn't do to go on. Three arrays of p values
// stand behind it.
template <class T> struct Carry {
  enum Content {
    nothing,
    centre,       // of the two-pass method: mean() is what the central sums are about
    observation,  // the same, but mean() is the only observation so far, whose variance is no number
    lower_orders  // of the one-pass method: mean() and central(), of orders that the task has no array for
  };
  i64 p;
  Content content = nothing;
  const T* series = nullptr;  // the accumulated weights that it goes with

  T* mean() { return reinterpret_cast<T*>(this + 1); }
  T* central(int order) { return mean() + (order - 1) * p; }  // the sum of order 2 or 3, over the weight
};

// The results of earlier calls, as the request of this one sees them.
template <class T> class Continuation {
  SSTask& task_;
  const SSBasicNeedMask needs_;
  const u64 method_;
  const i64 p_;
  T* const accumulated_ = task_.accumulated_weights;
  const T weight_ = accumulated_ ? accumulated_[0] : 0, weight_2_ = accumulated_ ? accumulated_[1] : 0;

  // |mean / deviation|^order is how much larger a central sum's error gets if it is found from raw moments. Up to the
  // first bound those serve as well as any; beyond the second they leave fewer than 12 bits, or 21 of a double.
  static constexpr double harmless_cancellation = 0x1p12, most_cancellation = sizeof(T) == 4 ? 0x1p12 : 0x1p32;

  bool is_two_pass() const { return method_ & SS_METHOD_TWO_PASS; }
  bool is_one_pass() const { return method_ & SS_METHOD_ONE_PASS; }
  const T* mean() const { return task_.mean; }
  Carry<T>* any_carry() const { return task_.saved_mean; }
  Carry<T>* carry(Carry<T>::Content content) const {
    Carry<T>* const carry = any_carry();
    return carry && carry->series == accumulated_ && carry->content == content ? carry : nullptr;
  }

  // Is all weight that of one observation, so that W - W2 / W is zero but for rounding?
  static bool is_single(T weight, T weight_2) {
    return std::abs(weight - weight_2 / weight) <= 4 * std::numeric_limits<T>::epsilon() * weight;
  }
  // Is a sum of order 2 held only as a variance, that is, divided by W - W2 / W?
  bool has_variances() const {
    return (needs_ & CENTRAL_MOMENT_2 && !(needs_ & CENTRAL_SUM_2)) || (needs_ & MATRICES && !(needs_ & CROSS_PRODUCT));
  }
  // The variance of one observation is no number, and tells nothing of its sum.
  bool has_lost_spread() const { return is_single(weight_, weight_2_) && has_variances(); }

  // A central sum is moved to another mean with the help of the lower ones. This is the highest of them that isn't
  // among the results, or 0.
  int missing_order() const {
    for (int order = highest_central(needs_) - 1; order >= 2; --order) {
      if (!(needs_ & central_moment(order).either())) return order;
    }
    return 0;
  }
  i32 missing_order_status() const {
    return needs_ & central_moment(2).either() ? SS_ERR_CENTRAL_SUM_3 : SS_ERR_CENTRAL_SUM_2;
  }

  // Are these the task's means? NaNs pass.
  bool is_mean(const T* values) const {
    for (i64 i = 0; i < p_; ++i) {
      if (is_selected(task_, i) && std::islessgreater(values[i], mean()[i])) return false;
    }
    return true;
  }

  // How much the central sums that the one-pass method lacks would cancel if they were found from the raw moments.
  double cancellation() const {
    if (is_single(weight_, weight_2_)) return 0;
    const T* const raw_2 = task_.raw_moment_2;
    double largest = 0;
    for (i64 i = 0; i < p_; ++i) {
      const double square = double(mean()[i]) * mean()[i], variance = std::max(raw_2[i] - square, 0.0);
      if (is_selected(task_, i)) largest = std::max(largest, std::sqrt(square / variance));
    }
    return largest * largest * (missing_order() == 3 ? largest : 1);
  }
  // What the last call left of the missing orders, if it belongs to these results.
  Carry<T>* carried_orders() const {
    Carry<T>* const lower = carry(Carry<T>::lower_orders);
    return lower && lower->p == p_ && is_mean(lower->mean()) ? lower : nullptr;
  }
  // Does the one-pass method lack an order that it has the raw moments for? Then each call leaves that order behind.
  bool carries_orders() const {
    if (!is_one_pass() || !accumulated_ || !missing_order()) return false;
    const SSBasicNeedMask raw = raw_needs(central_moment(missing_order()).moment);
    return (needs_ & raw) == raw;
  }

  i32 check_one_pass() const {
    if (!missing_order()) return SS_OK;
    const bool can_do_without = carries_orders() && (carried_orders() || cancellation() <= most_cancellation);
    return can_do_without ? SS_OK : missing_order_status();
  }

  i32 check_two_pass() const {
    Carry<T>* const centre = carry(Carry<T>::centre);
    Carry<T>* const observation = carry(Carry<T>::observation);
    if ((centre || observation) && any_carry()->p != p_) return SS_ERR_DIMENSION;
    if (has_lost_spread()) {
      if (observation) return SS_OK;
      return needs_ & MATRICES && !(needs_ & CROSS_PRODUCT) ? SS_ERR_CROSS_PRODUCT : SS_ERR_CENTRAL_SUM_2;
    }
    return centre && missing_order() && !is_mean(centre->mean()) ? missing_order_status() : SS_OK;
  }

  // The missing orders come from the raw moments, unless these cancel and the last call left better.
  template <class S> void restore_missing_orders(State<S>& s) const {
    if (!carries_orders() || is_single(weight_, weight_2_)) return;
    Carry<T>* const lower = cancellation() > harmless_cancellation ? carried_orders() : nullptr;
    for (int order = 2; order <= missing_order(); ++order) {
      if (needs_ & central_moment(order).either()) continue;
      if (lower) {
        for (i64 i = 0; i < p_; ++i) s.central(order)[i] = lower->central(order)[i] * s.weight;
      } else {
        central_from_raw(order, p_, s);
      }
    }
  }

  // Moves sums that are about their observations' mean, `from`, to the state's. With d = from - mean:
  //   S2 + W d^2,  S3 + 3 d S2 + W d^3,  S4 + 4 d S3 + 6 d^2 S2 + W d^4,  C + W d d'
  template <class S> void move_to_mean(const T* from, State<S>& s) const {
    S* const distance = s.room;
    for (i64 i = 0; i < p_; ++i) {
      const S d = from[i] - s.mean()[i];
      distance[i] = d;
      if (d == 0) continue;
      const S s2 = s.central(2)[i], s3 = s.central(3)[i], wd2 = s.weight * d * d;
      s.central(4)[i] += 4 * d * s3 + 6 * d * d * s2 + wd2 * d * d;
      s.central(3)[i] += 3 * d * s2 + wd2 * d;
      s.central(2)[i] += wd2;
    }
    if (s.cross_product) add_product(s.cross_product, p_, s.weight, distance);
  }

  // If one of the observations has most of the state's weight, it goes to `to`.
  static void copy_heaviest(const Observations<T>& x, T weight, T* to) {
    const i64 j = x.weights ? std::max_element(x.weights, x.weights + x.n) - x.weights : 0;
    if (x.weights && !(x.weights[j] > weight / 2)) return;
    for (i64 i = 0; i < x.p; ++i) to[i] = x(i, j);
  }

 public:
  Continuation(SSTask& task, SSBasicNeedMask needs, u64 method, i64 p)
      : task_(task), needs_(needs), method_(method), p_(p) {}

  T weight() const { return weight_; }

  // How many observations of equal weight would count the same: W^2 / W2.
  double count() const { return weight_ > 0 ? weight_ * (double(weight_) / weight_2_) : 0; }

  // Can the call go on from them? Returns an SSStatus.
  i32 check() const {
    if (weight_ == 0) return SS_OK;
    if (!(weight_ > 0 && std::isfinite(weight_))) return SS_ERR_ACCUMULATED_WEIGHTS;
    if (has_variances() && has_lost_squares(weight_, weight_2_)) return SS_ERR_ACCUMULATED_WEIGHTS;
    return is_one_pass() ? check_one_pass() : is_two_pass() ? check_two_pass() : SS_OK;
  }

  // Gets the memory for what the call will leave. False if there is none.
  bool reserve() const {
    if (!(is_two_pass() || carries_orders()) || (any_carry() && any_carry()->p == p_)) return true;
    void* const block = qor_serv_allocate(sizeof(Carry<T>) + 3 * p_ * sizeof(T), 128);
    if (!block) return false;
    if (any_carry()) qor_serv_deallocate(any_carry());
    task_.saved_mean = new (block) Carry<T>{p_};
    return true;
  }

  // Makes the state that of the earlier observations, or an empty one.
  template <class S> void restore(State<S>& s) const {
    s.clear_moments(p_, is_two_pass() ? mean() : nullptr);
    if (weight_ == 0) return s.clear_cross_product(p_);
    s.weight = weight_;
    s.weight_2 = weight_2_;
    restore_moments<T>(task_, is_two_pass() ? needs_ & ~(MEAN | SUM) : needs_, p_, s);
    if (s.cross_product) restore_cross_product<T>(task_, needs_, p_, s);
    restore_missing_orders(s);

    Carry<T>* before = is_two_pass() ? carry(Carry<T>::centre) : nullptr;
    if (has_lost_spread()) {  // one observation has none about itself
      for (int order = 2; order <= 4; ++order) std::fill_n(s.central(order), p_, S(0));
      s.clear_cross_product(p_);
      if (is_two_pass()) before = carry(Carry<T>::observation);
    }
    if (before) move_to_mean(before->mean(), s);
  }

  // Leaves in the task what the next call needs beside the results. The state's weights, and those of x, are the
  // caller's times `scale`.
  template <class S> void leave(const Observations<T>& x, const State<S>& s, S scale) const {
    if (accumulated_) {
      accumulated_[0] = T(s.weight / scale);
      accumulated_[1] = T(s.weight_2 / scale / scale);
    }
    Carry<T>* const carry = any_carry();
    if (is_two_pass()) {
      const bool single = accumulated_ && is_single(accumulated_[0], accumulated_[1]) && has_variances();
      *carry = {p_, single ? Carry<T>::observation : Carry<T>::centre, accumulated_};
      if (single) return copy_heaviest(x, T(s.weight), carry->mean());
      std::copy_n(mean(), p_, carry->mean());
    } else if (carries_orders()) {
      *carry = {p_, Carry<T>::lower_orders, accumulated_};
      std::copy_n(s.mean(), p_, carry->mean());
      for (int order : {2, 3}) {
        for (i64 i = 0; i < p_; ++i) carry->central(order)[i] = T(s.central(order)[i] / s.weight);
      }
    } else if (carry && carry->series == accumulated_) {
      const bool is_outdated = carry->p != p_ || needs_ & MATRICES || highest_central(needs_) > 1;
      if (is_outdated) carry->content = Carry<T>::nothing;
    }
  }
};
