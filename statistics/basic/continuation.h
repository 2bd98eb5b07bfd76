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
// Two-pass matrices may follow a mean that moves, if no central moments or sums are asked for. Then it doesn't tell the
// series, and a task goes on only from the matrices that it left last; a new task trusts what it is given.
#pragma once
#include <new>

#include "statistics/basic/constants.h"
#include "statistics/basic/cross_products.h"
#include "statistics/basic/series_in_portions.h"
#include "support/qor_core.h"

template <class T> class Continuation {
  static constexpr T none = std::numeric_limits<T>::quiet_NaN();
  static constexpr SSBasicNeedMask variances = CENTRAL_MOMENT_2 | COVARIANCE | CORRELATION;  // over W - W2 / W

  SSTask& task_;
  const i64 p_;
  const SSBasicNeedMask needs_;
  const bool is_one_pass_, is_two_pass_;
  const SeriesInPortions<T> series_;
  const bool has_distances_;  // the state does
  const Weights<T> weights_;
  const LastCall<T>* const last_;  // or null
  // By the two-pass method, what the earlier central sums are about. If that isn't known, it is the mean that is given.
  const T* const centre_;
  const bool has_single_;         // are the central sums about a single observation? Then they are 0
  const SSBasicNeedMask joined_;  // what wasn't asked for before
  const SSBasicNeedMask held_;

  // The results that tell something of the earlier observations.
  SSBasicNeedMask find_held() const {
    const SSBasicNeedMask asked = needs_ & ~joined_;
    if (has_single_) return asked & ~CENTRAL_RESULTS;
    return weights_.are_single() ? asked & ~variances : asked;  // a single observation has no variance
  }

  // Does the call build on the central sum of an order? And does the task remember that?
  bool builds_on(int order) const {
    if (is_one_pass_) return order <= highest_central(needs_);
    return is_two_pass_ && needs_ & central_moment(order).either();
  }
  bool remembers(int order) const {
    if (!is_one_pass_ || !last_ || last_->is_two_pass) return false;
    // The fast method's sums serve only where that call was the series' own.
    const bool serves = !last_->is_fast || last_->place == task_.accumulated_weights;
    return serves && order <= std::min(highest_central(last_->results), 3);
  }

  // One form of a result must be held. If none is, the one that joined later is missing, or else the sum.
  SSBasicNeedMask missing(SSBasicNeedMask forms, Need sum) const {
    if (held_ & forms) return 0;
    return joined_ & forms ? joined_ & forms : sum;
  }
  SSBasicNeedMask find_missing() const {
    SSBasicNeedMask all = 0;
    for (int order = is_two_pass_ ? 2 : 1; order <= 4; ++order) {
      const Moment raw = raw_moment(order);
      if (needs_ & raw.either()) all |= missing(raw.either(), raw.sum);
    }
    if (has_single_) return all;
    if (needs_ & MATRICES) all |= missing(MATRICES, CROSS_PRODUCT);
    for (int order = 2; order <= 4; ++order) {
      const Moment central = central_moment(order);
      if (builds_on(order) && !remembers(order)) all |= missing(central.either(), central.sum);
    }
    return all;
  }

 public:
  Continuation(SSTask& task, SSBasicNeedMask needs, u64 method, i64 p)
      : task_(task),
        p_(p),
        needs_(needs),
        is_one_pass_(method & SS_METHOD_ONE_PASS),
        is_two_pass_(method & SS_METHOD_TWO_PASS),
        series_{task, p, needs, method},
        has_distances_(series_.kind == TWO_PASS_MATRICES),
        weights_(series_.weights),
        last_(series_.find_last()),
        centre_(is_two_pass_ && last_ ? last_->centre() : nullptr),
        has_single_(weights_.are_single() && (centre_ || !is_two_pass_)),
        joined_(last_ ? needs & ~last_->results : 0),
        held_(find_held()) {}

  const Weights<T>& weights() const { return weights_; }

  // Can the call go on? An SSStatus.
  i32 check() const {
    const auto [W, W2] = weights_;
    if (W == 0) return SS_OK;
    if (!(W > 0 && std::isfinite(W))) return SS_ERR_ACCUMULATED_WEIGHTS;
    if (needs_ & variances && has_lost_squares(W, W2)) return SS_ERR_ACCUMULATED_WEIGHTS;
    if (has_distances_ && !last_ && series_.had_call()) return SS_ERR_ACCUMULATED_WEIGHTS;
    const SSBasicNeedMask missing = find_missing();
    return missing ? result_of(missing).if_missing : SS_OK;
  }

  // Gets the memory for what the task is to remember. False if there is none.
  bool reserve() const {
    if (!task_.accumulated_weights || memory_of<T>(task_, p_)) return true;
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
    if (weights_.sum == 0 || !(held_ & MATRICES)) s.clear_cross_product(p_);
    if (weights_.sum == 0) return;
    s.weight = weights_.sum;
    s.weight_2 = weights_.squares;
    restore_moments<T>(task_, is_two_pass_ ? held_ & ~(MEAN | SUM) : held_, p_, s);
    if (held_ & MATRICES) restore_cross_product<T>(task_, held_, p_, s);
    for (int order = 2; order <= 3; ++order) {
      if (held_ & central_moment(order).either() || !remembers(order)) continue;
      std::copy_n(last_->central(order), p_, s.central(order));
    }
  }

  // The value that a variable has had in all observations so far, or a NaN. s is the state that was restored, and
  // `next` the variable's next value, which by the two-pass method may be all that tells.
  template <class S, class M> T constant_so_far(i64 i, T next, const State<S, M>& s) const {
    if (weights_.sum == 0) return next;
    const bool has_spread = s.central(2)[i] != 0 || s.central(3)[i] != 0 || s.central(4)[i] != 0 ||
                            (s.cross_product && s.cross_product[i * p_ + i] != 0);
    if (has_spread) return none;
    // The fast method finds central results from raw ones, so these may join. By then r2 > m^2, but for rounding.
    constexpr S rounding = 0x1p10 * std::numeric_limits<T>::epsilon();
    const S m = s.mean()[i], r2 = s.raw(2)[i];
    if (joined_ & CENTRAL_RESULTS && r2 - m * m > rounding * r2) return none;
    if (is_two_pass_) return centre_ ? centre_[i] : next;
    return held_ & MEAN ? array_of<T>(task_, MEAN)[i] : T(s.mean()[i]);  // s may have SUM / W, which is rounded
  }

  // Makes the restored sums those about the mean that is given. The earlier observations' own mean lies off the centre
  // by e, and off the given mean by d. So C grows by W (d d' - e e'): for 1 and 3, where e is 0, it is 2 about 2, and
  // 2 + 2 * 2^2 = 10 about 4. The sums of other orders grow by W d^k, which is right where they were 0.
  template <class S, class M> void move_to_given_mean(State<S, M>& s) const {
    const bool moves = centre_ && !series_.agree(centre_, task_.mean);
    if (!moves && !has_distances_) return;
    S* const d = s.room;
    std::fill_n(d, p_, S(0));
    if (centre_) std::copy_n(last_->offsets(), p_, d);  // that is e
    if (moves) {
      add_to_cross_product(s, -s.weight, d);
      for (i64 i = 0; i < p_; ++i) d[i] += centre_[i] - s.mean()[i];
      add_to_cross_product(s, s.weight, d);
    }
    for (i64 i = 0; i < p_; ++i) {
      S sum = s.weight * d[i];
      if (has_distances_) {
        s.distances()[i] = sum;
        continue;
      }
      for (int order = 2; order <= 4; ++order) s.central(order)[i] += sum *= d[i];
    }
  }

  // Leaves what the next call needs beside the results. The state's weights, and those of x, are the caller's times
  // `scale`.
  template <class S, class M>
  void leave(const Observations<T>& x, const State<S, M>& s, T scale, const Constants<T>& constants) const {
    T* const accumulated = task_.accumulated_weights;
    if (!accumulated) return;
    accumulated[0] = T(s.weight / scale);
    accumulated[1] = T(s.weight_2 / scale / scale);

    LastCall<T>& call = memory_of<T>(task_, p_)->calls[series_.kind];
    series_.leave(call);
    if (is_two_pass_) return leave_centre(x, s, constants, call);
    for (int order = 2; order <= std::min(highest_central(needs_), 3); ++order) {
      for (i64 i = 0; i < p_; ++i) call.central(order)[i] = T(s.central(order)[i] * (1 / S(scale)));
    }
  }

 private:
  template <class S, class M> void add_to_cross_product(const State<S, M>& s, S f, const S* d) const {
    if (!s.cross_product) return;
    std::copy_n(d, p_, s.matrix_room);
    add_product(s.cross_product, p_, M(f), s.matrix_room);
  }

  // Central sums are about the mean that is given, but those of a constant about its value. All are that of a single
  // observation: this portion's heaviest, unless an earlier portion had it.
  template <class S, class M>
  void leave_centre(const Observations<T>& x, const State<S, M>& s, const Constants<T>& constants,
                    LastCall<T>& call) const {
    T* const centre = call.centre();
    std::fill_n(call.offsets(), p_, T(0));
    if (!call.weights.are_single()) {
      std::copy_n(static_cast<const T*>(task_.mean), p_, centre);
      for (i64 i = 0; has_distances_ && i < p_; ++i) call.offsets()[i] = T(s.distances()[i] / s.weight);
      return constants.for_each([=](i64 i, T value) { centre[i] = value; });
    }
    const i64 heaviest = x.weights ? std::max_element(x.weights, x.weights + x.n) - x.weights : 0;
    if (!x.weights || x.weights[heaviest] > T(s.weight) / 2) {
      for (i64 i = 0; i < p_; ++i) centre[i] = x(i, heaviest);
    } else if (centre_) {
      std::copy_n(centre_, p_, centre);
    } else {
      call.place = nullptr;  // it isn't known, and so the call isn't either
    }
  }
};
