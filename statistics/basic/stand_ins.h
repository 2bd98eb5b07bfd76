// The one-pass method builds each central sum on the lower ones. In a task that hasn't run on its results yet, such an
// order may not be among them, or its array may be stale. The raw moments stand in for it, as long as they can.
#pragma once
#include "statistics/basic/past.h"
#include "statistics/basic/results.h"

template <class T> class StandIns {
  const Past<T>& past_;

  // The highest order below the one needed that neither the results nor the task hold, or 0.
  int missing_order() const {
    if (past_.weight == 0) return 0;
    int order = highest_central(past_.needs) - 1;
    while (order >= 2 && past_.knows_order(order)) --order;
    return order >= 2 ? order : 0;
  }
  i32 missing_order_status() const { return past_.knows_order(2) ? SS_ERR_CENTRAL_SUM_3 : SS_ERR_CENTRAL_SUM_2; }

  // Had a variable only one value? Even orders tell, if they were asked for.
  bool was_constant(i64 i) const {
    for (int order : {2, 4}) {
      const SSBasicNeedMask asked = past_.requested & past_.held & central_moment(order).either();
      if (asked) return array_of<T>(past_.task, central_moment(order).held(asked))[i] == 0;
    }
    return false;
  }

  // An order that nobody asks for may not have been kept by the last call, if that had another method. Where the raw
  // moments show this beyond all their rounding, they stand in.
  template <class S, class M> void replace_if_stale(int order, State<S, M>& s) const {
    const SSBasicNeedMask raw = raw_needs(central_moment(order + 1).moment);
    if (past_.requested & central_moment(order).either() || (past_.needs & raw) != raw) return;
    S* const kept = s.room;
    std::copy_n(s.central(order), past_.p, kept);
    central_from_raw(order, past_.p, s);
    const S count = s.weight * (s.weight / s.weight_2);
    for (i64 i = 0; i < past_.p; ++i) {
      const S size = order == 2 ? s.raw(2)[i] : std::sqrt(s.raw(2)[i] * s.raw(4)[i]);  // bounds the mean of |x|^order
      const S error = (count + 8) * past_.rounding * s.weight * size;
      if (!std::isnormal(error) || std::abs(kept[i] - s.central(order)[i]) <= error) s.central(order)[i] = kept[i];
    }
  }

 public:
  explicit StandIns(const Past<T>& past) : past_(past) {}

  // Whether check_outcome() may still refuse the call.
  bool is_doubtful() const { return missing_order() != 0 && !past_.has_lost_sums(); }

  // Missing orders come from the raw moments, if these are among the results.
  i32 check() const {
    if (!missing_order()) return SS_OK;
    const SSBasicNeedMask raw = raw_needs(central_moment(missing_order()).moment);
    return (past_.needs & raw) == raw ? SS_OK : missing_order_status();
  }

  template <class S, class M> void restore(State<S, M>& s) const {
    for (int order = 2; order < highest_central(past_.needs); ++order) {
      if (!past_.knows_order(order)) {
        central_from_raw(order, past_.p, s);
        for (i64 i = 0; i < past_.p; ++i) {
          if (was_constant(i)) s.central(order)[i] = 0;
        }
      } else if (!past_.is_remembered) {
        replace_if_stale(order, s);
      }
    }
  }

  // A missing order k that came from the raw moments of n observations is off by some sqrt(n) epsilon |mean|^k. As the
  // mean shifts, that error reaches order k + 1. Is it large beside a power of the deviation? The shift is given as a
  // share of that. s is the state of all portions, whose weights are the caller's times `scale`.
  template <class S, class M, class Shift>
  bool is_noisy(i64 i, const State<S, M>& s, T scale, const Shift& shift_over) const {
    if (!is_selected(past_.task, i) || was_constant(i)) return false;
    constexpr double tolerance = sizeof(T) == 4 ? 0x1p-6 : 0x1p-18;  // a quarter to a third of the digits are left
    const double weight = past_.weight, count = weight * (weight / past_.weight_2);
    const double share = weight * scale / s.weight, error = std::max(std::sqrt(count) / 2, 1.0) * past_.epsilon;
    const double size = std::abs(double(past_.mean()[i]));
    const double noise = past_.knows_order(2) ? 0 : 2 * past_.rounding * size * size * share;
    const double deviation = std::sqrt(std::max(s.central(2)[i] / s.weight - noise, 0.0));
    const int k = missing_order();
    const double ratio = size / deviation, cancellation = ratio * ratio * (k == 3 ? ratio : 1);
    return (k + 1) * error * cancellation * share * shift_over(deviation) > tolerance;
  }

  // Such an error is refused, but does no harm while the mean stays as it is.
  template <class S, class M> i32 check_outcome(const State<S, M>& s, T scale) const {
    for (i64 i = 0; i < past_.p; ++i) {
      const double shift = std::abs(s.mean()[i] - double(past_.mean()[i]));
      auto over = [=](double deviation) { return shift / deviation; };
      if (shift != 0 && is_noisy(i, s, scale, over)) return missing_order_status();
    }
    return SS_OK;
  }

  // Will the orders that stood in do for all later portions too? Together these can shift the mean by a deviation.
  template <class S, class M> bool can_be_remembered(const State<S, M>& s, T scale) const {
    i64 i = 0;
    while (i < past_.p && !is_noisy(i, s, scale, [](double) { return 1.0; })) ++i;
    return i == past_.p;
  }
};
