// Data in portions. A call goes on from the results of those before it, if ACCUMULATED_WEIGHTS tell how much these
// count. What these results don't tell, the task remembers itself.
//
// method    the task must hold                        rebuilt from what it remembers
// fast      raw moments, the matrix                   nothing
// one-pass  raw moments, central ones, the matrix     the central sums of orders 2 and 3 that aren't among the results
// two-pass  raw moments, central ones, the matrix     the matrix, about the new mean; the sum of squares of a single
//                                                     observation, whose variance is no number
//
// A kurtosis by the one-pass method, for example, needs the central moments of orders 2 and 4, from whose arrays the
// next call goes on. For order 4 it also takes order 3, which has no array, so the task remembers that.
//
// A task that hasn't run on its results yet trusts its arrays, for a caller may have saved them. If the one-pass method
// lacks an order there, the raw moments stand in for it as long as they can.
#pragma once
#include <new>

#include "statistics/basic/constants.h"
#include "statistics/basic/cross_products.h"
#include "statistics/basic/past.h"
#include "statistics/basic/results.h"
#include "statistics/basic/stand_ins.h"
#include "support/qor_core.h"

// ---- What each method adds to what all have in common
//   check()        can the call go on? An SSStatus
//   restore(s)     completes the state of the earlier observations
//   finds(order)   will the state in the end have the central sum of all portions, so that the task can remember it?

template <class T> struct FastPortions {
  const Past<T>& past;

  i32 check() const { return past.check_raw_and_matrix(); }

  // The central sums are found anew from the raw moments in the end. Only whether there is any spread counts before.
  // Even orders and matrices tell it exactly.
  template <class S, class M> void restore(State<S, M>& s) const {
    const bool tells_spread = past.knows_order(2) || past.knows_order(4) || s.cross_product;
    if (!tells_spread && past.held & raw_moment(2).either()) central_from_raw(2, past.p, s);
  }

  bool finds(int order) const {
    while (order >= 1 && past.held & raw_moment(order).either()) --order;
    return order == 0;
  }
};

template <class T> struct OnePassPortions {
  const Past<T>& past;

  i32 check() const {
    if (const i32 status = past.check_raw_and_matrix()) return status;
    if (const i32 status = past.check_central()) return status;
    return StandIns<T>(past).check();
  }
  template <class S, class M> void restore(State<S, M>& s) const {
    if (!past.has_lost_sums()) StandIns<T>(past).restore(s);
  }
  // After a single observation the sums are zero.
  bool finds(int order) const { return past.knows_order(order) || past.has_lost_sums(); }
};

template <class T> struct TwoPassPortions {
  const Past<T>& past;

  Memory<T>* memory() const { return past.memory(); }
  bool has_centre() const { return memory() && memory()->has_centre; }
  bool has_observation() const { return past.is_single() && has_centre() && memory()->centre_is_observation; }

  i32 check() const {
    if (has_centre() && memory()->p != past.p) {
      // Sums of fewer variables can go on; those of more have no past, and a matrix has other places.
      const bool can_go_on = past.p < memory()->p && !(past.needs & MATRICES) && !past.has_lost_sums();
      return can_go_on ? SS_OK : SS_ERR_DIMENSION;
    }
    if (past.has_lost_matrix() && !has_observation()) return SS_ERR_CROSS_PRODUCT;
    if (past.has_lost_sums() && !past.remembers_order(2)) return SS_ERR_CENTRAL_SUM_2;
    if (const i32 status = past.check_raw_and_matrix()) return status;
    return past.check_central();
  }

  // The sums so far are about other means. With d = centre - mean, C grows by W d d': for 1 and 3 it is 2 about 2, and
  // 2 + 2 * 2^2 = 10 about 4. A constant's sums about its value were 0, and about the mean are W d^k.
  template <class S, class M> void restore(State<S, M>& s) const {
    if (has_observation()) s.clear_cross_product(past.p);
    S* const d = s.room;
    for (i64 i = 0; i < past.p; ++i) {
      const T constant = constant_so_far(i);
      if (std::isnan(constant)) {
        d[i] = has_centre() ? memory()->centre()[i] - s.mean()[i] : S(0);
        continue;
      }
      d[i] = constant - s.mean()[i];
      if (!past.is_remembered) continue;
      S sum = s.weight * d[i];
      for (int order = 2; order <= 4; ++order) s.central(order)[i] = sum *= d[i];
    }
    if (!s.cross_product) return;
    std::copy_n(d, past.p, s.matrix_room);
    add_product(s.cross_product, past.p, M(s.weight), s.matrix_room);
  }

  bool finds(int order) const { return past.knows_order(order); }

  T constant_so_far(i64 i) const {
    return past.knows_results() ? memory()->constants()[i] : std::numeric_limits<T>::quiet_NaN();
  }

  // The centre is the mean. After a single observation, whose variances are no numbers, it is that observation: this
  // portion's heaviest, unless an earlier portion had it. `weight` is that of all portions.
  void save_centre(const Observations<T>& x, T weight) const {
    T* const centre = memory()->centre();
    const bool is_single = past.is_single(memory()->weight, memory()->weight_2) && past.has_variances();
    const i64 heaviest = is_single && x.weights ? std::max_element(x.weights, x.weights + x.n) - x.weights : 0;
    const bool is_here = is_single && (!x.weights || x.weights[heaviest] > weight / 2);
    memory()->centre_is_observation = is_here || (is_single && has_observation());
    if (is_here) {
      for (i64 i = 0; i < past.p; ++i) centre[i] = x(i, heaviest);
    } else if (!memory()->centre_is_observation) {
      std::copy_n(past.mean(), past.p, centre);
    }
    memory()->has_centre = true;
  }
};

// The results of earlier calls, from which this one goes on.
template <class T> class Continuation {
  const Past<T> past_;
  const u64 method_;

  template <class F> auto by_method(const F& f) const {
    if (method_ & SS_METHOD_FAST) return f(FastPortions<T>{past_});
    if (method_ & SS_METHOD_ONE_PASS) return f(OnePassPortions<T>{past_});
    return f(TwoPassPortions<T>{past_});
  }

  // Those that the results don't tell.
  template <class S, class M> void restore_missing_sums(State<S, M>& s) const {
    for (int order = 2; order <= 4; ++order) {
      const bool is_lost = past_.has_lost_sums() && (order == 2 || !past_.is_remembered);
      if (!is_lost && past_.held & central_moment(order).either()) continue;
      if (past_.remembers_order(order)) {
        std::copy_n(past_.memory()->central(order), past_.p, s.central(order));
      } else {
        std::fill_n(s.central(order), past_.p, S(0));
      }
    }
  }

 public:
  Continuation(SSTask& task, SSBasicNeedMask requested, SSBasicNeedMask needs, u64 method, i64 p)
      : past_{task, requested, needs, p, (method & SS_METHOD_TWO_PASS) != 0}, method_(method) {}

  T weight() const { return past_.weight; }

  // How many observations of equal weight would count the same: W^2 / W2.
  double count() const { return weight() > 0 ? weight() * (double(weight()) / past_.weight_2) : 0; }

  i32 check() const {
    if (weight() == 0) return SS_OK;
    if (!(weight() > 0 && std::isfinite(weight()))) return SS_ERR_ACCUMULATED_WEIGHTS;
    constexpr SSBasicNeedMask variances = CENTRAL_MOMENT_2 | COVARIANCE | CORRELATION;  // their divisor takes W2
    if (past_.needs & variances && has_lost_squares(weight(), past_.weight_2)) return SS_ERR_ACCUMULATED_WEIGHTS;
    return by_method([](const auto& portions) { return portions.check(); });
  }

  // Whether check_outcome() may still refuse the call.
  bool is_doubtful() const { return method_ & SS_METHOD_ONE_PASS && StandIns<T>(past_).is_doubtful(); }
  template <class S, class M> i32 check_outcome(const State<S, M>& s, T scale) const {
    return is_doubtful() ? StandIns<T>(past_).check_outcome(s, scale) : SS_OK;
  }

  // Gets the memory for what the task is to remember. False if there is none.
  bool reserve() const {
    if (!past_.accumulated || (past_.memory() && past_.memory()->p == past_.p)) return true;
    void* const block = qor_serv_allocate(Memory<T>::size(past_.p), 128);
    if (!block) return false;
    if (past_.memory()) qor_serv_deallocate(past_.memory());
    past_.task.saved_mean = new (block) Memory<T>(past_.p);
    return true;
  }

  // Makes the state that of the earlier observations, or an empty one.
  template <class S, class M> void restore(State<S, M>& s) const {
    s.clear_moments(past_.p, past_.mean_is_given ? past_.mean() : nullptr);
    if (weight() == 0) return s.clear_cross_product(past_.p);
    s.weight = weight();
    s.weight_2 = past_.weight_2;
    restore_moments<T>(past_.task, past_.mean_is_given ? past_.held & ~(MEAN | SUM) : past_.held, past_.p, s);
    if (s.cross_product) restore_cross_product<T>(past_.task, past_.held, past_.p, s);

    restore_missing_sums(s);
    if (past_.has_lost_matrix()) s.clear_cross_product(past_.p);  // one observation has no spread about itself
    by_method([&](const auto& portions) { portions.restore(s); });
  }

  // The value that a variable has had in all observations so far, or a NaN. s is the state that was restored. In a
  // new task that is the next one, if the mean that is given is near it, for this may be rounded.
  template <class S, class M> T constant_so_far(i64 i, T next, const State<S, M>& s) const {
    if (past_.mean_is_given && past_.knows_results()) return TwoPassPortions<T>{past_}.constant_so_far(i);
    const bool has_spread = s.central(2)[i] != 0 || s.central(3)[i] != 0 || s.central(4)[i] != 0 ||
                            (s.cross_product && s.cross_product[i * past_.p + i] != 0);
    const bool is_near = !past_.mean_is_given || Constants<T>::is_rounded(past_.mean()[i], next, count());
    if (has_spread || !is_near) return std::numeric_limits<T>::quiet_NaN();
    return past_.mean_is_given ? next : past_.held & MEAN ? past_.mean()[i] : T(s.mean()[i]);
  }

  // The order up to which the state has the central sums of all portions, if it has those of this one up to `order`.
  template <class S, class M> int highest_of_all_portions(int order, const State<S, M>& s, T scale) const {
    if (weight() == 0 || (is_doubtful() && StandIns<T>(past_).can_be_remembered(s, scale))) return order;
    int highest = 1;
    while (highest < order && by_method([=](const auto& portions) { return portions.finds(highest + 1); })) ++highest;
    return highest;
  }

  // Leaves in the task what the next call needs beside the results. The state's weights, and those of x, are the
  // caller's times `scale`. It has the central sums of all portions up to an order.
  template <class S, class M>
  void leave(const Observations<T>& x, const State<S, M>& s, T scale, int highest_central,
             const Constants<T>& constants) const {
    if (!past_.accumulated) return;
    Memory<T>& memory = *past_.memory();
    memory.weight = past_.accumulated[0] = T(s.weight / scale);
    memory.weight_2 = past_.accumulated[1] = T(s.weight_2 / scale / scale);
    memory.results = past_.needs;
    memory.highest_central = std::min(highest_central, 3);
    std::copy_n(s.mean(), past_.p, memory.mean());
    std::fill_n(memory.constants(), past_.p, std::numeric_limits<T>::quiet_NaN());
    constants.for_each([&](i64 i, T value) { memory.constants()[i] = value; });
    const S unit = 1 / scale;
    for (int order = 2; order <= memory.highest_central; ++order) {
      std::transform(s.central(order), s.central(order) + past_.p, memory.central(order),
                     [=](S sum) { return T(sum * unit); });
    }
    if (past_.mean_is_given) TwoPassPortions<T>{past_}.save_centre(x, T(s.weight));
  }
};
