// Whole intervals of a uniform grid. Their integrals are products of the coefficients with weights that are the same
// for all.
#pragma once
#include "data_fitting/integration/intervals.h"

namespace integration {

template <class T, int N> class EvenIntervals {
  static constexpr bool is_double = Prec<T>::is_double;
  // For how many boundaries between its limits a pair is summed in lanes. Some doubles never are.
  static constexpr i64 never = INT64_MAX, for_lanes = is_double ? (N == 4 ? 0 : never) : N == 2 ? 19 : N == 3 ? 35 : 11;

  T weight_[12];  // again and again, as many as there are in a group

  template <class V> V add(V sum, const T* c, i64 k) const {
    if constexpr (N == 4 && std::is_same_v<V, T>) {
      c += k * N;
      return sum + ((c[0] * weight_[0] + c[2] * weight_[2]) + (c[1] * weight_[1] + c[3] * weight_[3]));
    } else {
      for (int i = 0; i < N; ++i) sum += coefficient<V, N>(c, k, i) * weight_[i];
      return sum;
    }
  }
  T add_fused(T sum, const T* c, i64 k) const {
    if constexpr (N == 4) return add(sum, c, k);
    for (int i = 0; i < N; ++i) sum = fma(weight_[i], c[k * N + i], sum);
    return sum;
  }

  // Two vectors of coefficients make a group, or three of quadratics.
  using V = std::conditional_t<N == 3, Four<T>, Register<T>>;
  static constexpr i64 size = lane_count<V, T>, group_size = (N == 3 ? 3 : 2) * size / N;
  T group(const T* c) const {
    const V w = load<V>(weight_), first = load<V>(c), second = load<V>(c + size);
    if constexpr (N == 3) {
      return total(fma(load<V>(c + 2 * size), load<V>(weight_ + 2 * size), first * w) +
                   second * load<V>(weight_ + size));
    } else {
      return total(fma(first, w, second * w));
    }
  }

 public:
  explicit EvenIntervals(T h) {
    const T h2 = h * h, weight[] = {h, h2 * T(0.5), h2 * h * third<T>, h2 * h2 * T(0.25)};
    for (int i = 0; i < 12; ++i) weight_[i] = weight[i % N];
  }

  // Adds intervals begin .. end - 1 of a function with coefficients c.
  T add_run(T sum, const T* c, i64 begin, i64 end, Run run, bool spans_known) const {
    const bool in_lanes = for_lanes != never && (spans_known || end - begin + 1 >= for_lanes);
    if (!is_between(run) || !in_lanes) {
      return add_groups(
          sum, begin, end, group_size, [&](i64 k) { return group(c + k * N); },
          [&](T sum, i64 k) { return add_fused(sum, c, k); });
    }
    const auto add_one = [&](auto sum, i64 k) { return add(sum, c, k); };
    if constexpr (is_double) return add_in_lanes<Four<T>>(sum, begin, end, add_one);
    return add_in_sixteen_lanes(sum, begin, end, total<Four<T>>, add_one, add_one);
  }
};

}  // namespace integration
