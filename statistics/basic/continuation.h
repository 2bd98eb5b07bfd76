// Data in portions. A call goes on from the results of those before it, if ACCUMULATED_WEIGHTS tell how much these
// count. What it takes beside, the task remembers:
//
//   the kurtosis of {1, 2, 6}, then of {2, 4, 9} too    first           second
//   ACCUMULATED_WEIGHTS                                 3, 3            6, 6
//   MEAN, CENTRAL_MOMENT_2, CENTRAL_MOMENT_4            3, 14/2, 98/3   4, 46/5, 754/6
//   the task remembers the sums of orders 2 and 3       14, 18          46, 90
//
// About the new mean the first sum of order 4 is 98 - 4 * 18 + 6 * 14 + 3 = 113, and the second portion adds 641.
//
// method    goes on from                                         and from what the task remembers
// fast      raw moments, the matrix                              never
// one-pass  these, and central sums from order 2 to the highest  where a lower order has no array
// two-pass  these, and the central sums asked for                where the mean has moved that they are about
//
// What the task remembers counts as long as ACCUMULATED_WEIGHTS and the results hold what its call left, wherever they
// stand. Otherwise they are another series', or another task's. Those are trusted, and what has no array is missing.
#pragma once
#include <cstring>
#include <new>

#include "statistics/basic/constants.h"
#include "statistics/basic/cross_products.h"
#include "statistics/basic/memory.h"
#include "statistics/basic/results.h"
#include "support/qor_core.h"

template <class T> class Continuation {
  static constexpr T none = std::numeric_limits<T>::quiet_NaN();
  static constexpr SSBasicNeedMask variances = CENTRAL_MOMENT_2 | COVARIANCE | CORRELATION;  // over W - W2 / W

  SSTask& task_;
  const SSBasicNeedMask needs_;
  const u64 method_;
  const i64 p_;
  const bool is_one_pass_ = method_ & SS_METHOD_ONE_PASS, is_two_pass_ = method_ & SS_METHOD_TWO_PASS;
  T* const accumulated_ = task_.accumulated_weights;
  const T weight_ = accumulated_ ? accumulated_[0] : 0, weight_2_ = accumulated_ ? accumulated_[1] : 0;
  const bool is_single_ = is_single(weight_, weight_2_);
  const LastCall<T>* const last_ = find_last();  // that of this series, or null
  const bool is_in_place_ = last_ && last_->place == accumulated_;
  // By the two-pass method, what the earlier central sums are about. If that isn't known, it is the mean that is given.
  const T* const centre_ = is_two_pass_ && last_ ? last_->centre() : nullptr;
  // What has joined later holds nothing of the earlier observations. Nor do variances of a single one, but all its
  // central sums about itself are 0.
  const SSBasicNeedMask joined_ = is_in_place_ ? needs_ & ~last_->results : 0;
  const bool has_single_ = is_single_ && (centre_ || !is_two_pass_);
  const SSBasicNeedMask held_ = needs_ & ~joined_ & ~(is_single_ * (centre_ ? CENTRAL_RESULTS : variances));

  // Is all weight that of one observation, so that W - W2 / W is zero but for rounding?
  static bool is_single(T weight, T weight_2) {
    return weight > 0 && std::abs(weight - weight_2 / weight) <= 4 * std::numeric_limits<T>::epsilon() * weight;
  }

  // ---- Was a call the last of this series?

  Memory<T>* memory() const {
    Memory<T>* const memory = task_.saved_mean;
    return memory && memory->p == p_ ? memory : nullptr;
  }
  // A telltale as it is now. A matrix's diagonal goes to `room`.
  const T* telltale(Need result, T* room) const {
    if (!(result & MATRICES)) return array_of<T>(task_, result);
    const SymmetricMatrix<T> matrix = matrix_of<T>(task_, result, p_);
    for (i64 i = 0; i < p_; ++i) room[i] = matrix(i, i);
    return room;
  }
  // Do two arrays agree on the selected variables? NaNs do, too.
  bool agree(const T* a, const T* b) const {
    if (!task_.variable_selection) return std::memcmp(a, b, p_ * sizeof(T)) == 0;
    i64 i = 0;
    while (i < p_ && (!is_selected(task_, i) || std::memcmp(a + i, b + i, sizeof(T)) == 0)) ++i;
    return i == p_;
  }

  bool is_last(const LastCall<T>& call) const {
    if (call.weight != weight_ || call.weight_2 != weight_2_) return false;
    const bool is_here = call.place == accumulated_;
    if (!is_here && call.results != needs_) return false;  // arrays that have moved must be asked for the same
    // For a matrix the mean may move between two-pass calls on a task of its own; after a single observation, if it was
    // that observation.
    const bool may_move = is_two_pass_ && call.centre() && call.is_alone && needs_ & MATRICES &&
                          (!is_single_ || agree(call.mean(), call.centre()));
    bool tells = is_here, fits = true;
    call.for_telltales([&](Need result, const T* then) {
      if (!fits || !(needs_ & result) || (may_move && result == MEAN)) return;
      tells = true;
      fits = agree(telltale(result, memory()->room()), then);
    });
    return tells && fits;
  }
  const LastCall<T>* find_last() const {
    if (!(weight_ > 0) || !memory()) return nullptr;
    const LastCall<T>* const calls = memory()->calls;
    if (is_last(calls[is_two_pass_])) return &calls[is_two_pass_];
    return is_last(calls[!is_two_pass_]) ? &calls[!is_two_pass_] : nullptr;
  }

  // The results by which the next call shall know the series. Where it may need lower central sums, they determine
  // these.
  SSBasicNeedMask choose_telltales() const {
    if (is_two_pass_) return needs_;
    if (!is_one_pass_ || highest_central(needs_) < 3) return MEAN;
    return needs_ & RAW_MOMENT_3 ? MEAN | RAW_MOMENT_2 | RAW_MOMENT_3 : MEAN | CENTRAL_SUM_3 | CENTRAL_SUM_4;
  }

  // ---- Which central sums does the call build on, and which does the task remember?

  bool builds_on(int order) const {
    if (is_one_pass_) return order <= highest_central(needs_);
    return is_two_pass_ && needs_ & central_moment(order).either();
  }
  bool remembers(int order) const {
    if (!is_one_pass_ || !last_ || last_->method & SS_METHOD_TWO_PASS) return false;
    const bool is_certain = is_in_place_ || last_->telltales != MEAN;
    return is_certain && order <= std::min(highest_central(last_->results), 3);
  }

 public:
  Continuation(SSTask& task, SSBasicNeedMask needs, u64 method, i64 p)
      : task_(task), needs_(needs), method_(method), p_(p) {}

  T weight() const { return weight_; }

  // How many observations of equal weight would count the same: W^2 / W2.
  double count() const { return weight_ > 0 ? weight_ * (double(weight_) / weight_2_) : 0; }

  // Can the call go on? An SSStatus.
  i32 check() const {
    if (weight_ == 0) return SS_OK;
    if (!(weight_ > 0 && std::isfinite(weight_))) return SS_ERR_ACCUMULATED_WEIGHTS;
    if (needs_ & variances && has_lost_squares(weight_, weight_2_)) return SS_ERR_ACCUMULATED_WEIGHTS;
    // One form of each result must be held. If none is, the one that joined later is missing, or else the sum.
    SSBasicNeedMask missing = 0;
    auto take = [&](SSBasicNeedMask forms, Need sum) {
      if (!(held_ & forms)) missing |= joined_ & forms ? joined_ & forms : sum;
    };
    for (int order = is_two_pass_ ? 2 : 1; order <= 4; ++order) {
      const Moment raw = raw_moment(order);
      if (needs_ & raw.either()) take(raw.either(), raw.sum);
    }
    if (needs_ & MATRICES && !has_single_) take(MATRICES, CROSS_PRODUCT);
    for (int order = 2; order <= 4 && !has_single_; ++order) {
      const Moment central = central_moment(order);
      if (builds_on(order) && !remembers(order)) take(central.either(), central.sum);
    }
    return missing ? result_of(missing).if_missing : SS_OK;
  }

  // Gets the memory for what the task is to remember. False if there is none.
  bool reserve() const {
    if (!accumulated_ || memory()) return true;
    void* const block = qor_serv_allocate(Memory<T>::size(p_), 128);
    if (!block) return false;
    if (task_.saved_mean) qor_serv_deallocate(task_.saved_mean);
    task_.saved_mean = new (block) Memory<T>(p_);
    return true;
  }

  // Makes the state that of the earlier observations, or an empty one. By the two-pass method its central sums may be
  // about another mean than the one that is given, until they are moved.
  template <class S, class M> void restore(State<S, M>& s) const {
    s.clear_moments(p_, is_two_pass_ ? static_cast<const T*>(task_.mean) : nullptr);
    if (weight_ == 0 || !(held_ & MATRICES)) s.clear_cross_product(p_);
    if (weight_ == 0) return;
    s.weight = weight_;
    s.weight_2 = weight_2_;
    restore_moments<T>(task_, held_ & ~(is_two_pass_ * (MEAN | SUM)), p_, s);
    if (held_ & MATRICES) restore_cross_product<T>(task_, held_, p_, s);
    for (int order = 2; order <= 3; ++order) {
      if (held_ & central_moment(order).either() || !remembers(order)) continue;
      std::copy_n(last_->central(order), p_, s.central(order));
    }
  }

  // The value that a variable has had in all observations so far, or a NaN. s is the state that was restored, and
  // `next` the variable's next value, which by the two-pass method may be all that tells.
  template <class S, class M> T constant_so_far(i64 i, T next, const State<S, M>& s) const {
    const bool has_spread = s.central(2)[i] != 0 || s.central(3)[i] != 0 || s.central(4)[i] != 0 ||
                            (s.cross_product && s.cross_product[i * p_ + i] != 0);
    if (has_spread) return none;
    if (weight_ == 0) return next;
    if (is_two_pass_) return centre_ ? centre_[i] : next;
    return held_ & MEAN ? array_of<T>(task_, MEAN)[i] : T(s.mean()[i]);  // s may have SUM / W, which is rounded
  }

  // Makes the restored sums those about the mean that is given. With d = centre - mean, C grows by W d d': for 1 and 3
  // it is 2 about 2, and 2 + 2 * 2^2 = 10 about 4. The others grow by W d^k, which is right where they were 0.
  template <class S, class M> void move_to_given_mean(State<S, M>& s) const {
    if (!centre_ || agree(centre_, task_.mean)) return;
    S* const d = s.room;
    for (i64 i = 0; i < p_; ++i) {
      d[i] = centre_[i] - s.mean()[i];
      S sum = s.weight * d[i];
      for (int order = 2; order <= 4; ++order) s.central(order)[i] += sum *= d[i];
    }
    if (!s.cross_product) return;
    std::copy_n(d, p_, s.matrix_room);
    add_product(s.cross_product, p_, M(s.weight), s.matrix_room);
  }

  // Leaves what the next call needs beside the results. The state's weights, and those of x, are the caller's times
  // `scale`.
  template <class S, class M>
  void leave(const Observations<T>& x, const State<S, M>& s, T scale, const Constants<T>& constants) const {
    if (!accumulated_) return;
    accumulated_[0] = T(s.weight / scale);
    accumulated_[1] = T(s.weight_2 / scale / scale);
    LastCall<T>& call = memory()->calls[is_two_pass_];
    const bool begins = weight_ == 0 && (call.weight == 0 || call.place == accumulated_);
    call.is_alone &= begins || last_ == &call;
    call.method = method_;
    call.place = accumulated_;
    call.weight = accumulated_[0];
    call.weight_2 = accumulated_[1];
    call.results = needs_;
    if (call.centre()) leave_centre(x, T(s.weight), constants, call);
    for (int order = 2; order <= std::min(highest_central(needs_), 3) && !is_two_pass_; ++order) {
      for (i64 i = 0; i < p_; ++i) call.central(order)[i] = T(s.central(order)[i] * (1 / S(scale)));
    }
    call.telltales = needs_ & choose_telltales();
    call.for_telltales([this](Need result, T* copy) {
      const T* const now = telltale(result, copy);
      if (now != copy) std::copy_n(now, p_, copy);
      for (i64 i = 0; i < p_ && task_.variable_selection; ++i) {
        if (!is_selected(task_, i)) copy[i] = none;
      }
    });
  }

 private:
  // Central sums are about the mean that is given, but those of a constant about its value. All are that of a single
  // observation: this portion's heaviest, unless an earlier portion had it.
  void leave_centre(const Observations<T>& x, T weight, const Constants<T>& constants, LastCall<T>& call) const {
    T* const centre = call.centre();
    if (!is_single(call.weight, call.weight_2)) {
      std::copy_n(static_cast<const T*>(task_.mean), p_, centre);
      return constants.for_each([=](i64 i, T value) { centre[i] = value; });
    }
    const i64 heaviest = x.weights ? std::max_element(x.weights, x.weights + x.n) - x.weights : 0;
    if (!x.weights || x.weights[heaviest] > weight / 2) {
      for (i64 i = 0; i < p_; ++i) centre[i] = x(i, heaviest);
    } else if (!centre_) {
      call.weight = 0;  // it isn't known, and so the call isn't either
    }
  }
};
