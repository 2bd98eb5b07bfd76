// Whole intervals of a uniform grid. Their integrals are products of the coefficients with weights that are the same
// for all.
#pragma once
#include "data_fitting/integration/intervals.h"

namespace integration {

// With N coefficients, an interval's integral is c0 w0 + c1 w1 + ..., where w0 = h, w1 = h^2 / 2, w2 = h^3 / 3 and
// w3 = h^4 / 4.
template <class T, int N> class UniformIntervals {
  static constexpr bool is_quadratic = N == ZQ_ORDER_QUADRATIC, is_cubic = N == ZQ_ORDER_CUBIC;

  static constexpr int weight_count = 12;
  T weight_[weight_count];  // repeated, as in the picture below

  // Adds interval k, or one for each lane of V.
  template <class V> V add(V sum, const T* c, i64 k) const {
    if constexpr (is_cubic && std::is_same_v<V, T>) {
      c += k * N;
      return sum + ((c[0] * weight_[0] + c[2] * weight_[2]) + (c[1] * weight_[1] + c[3] * weight_[3]));
    } else {
      for (int i = 0; i < N; ++i) sum += coefficient<V, N>(c, k, i) * weight_[i];
      return sum;
    }
  }
  T add_fused(T sum, const T* c, i64 k) const {
    if constexpr (is_cubic) return add(sum, c, k);
    for (int i = 0; i < N; ++i) sum = fma(weight_[i], c[k * N + i], sum);
    return sum;
  }

  // The coefficients of a group of intervals fill two vectors. Those of quadratics fill three, and meet these weights:
  //   c0 c1 c2 c0   c1 c2 c0 c1   c2 c0 c1 c2
  //   w0 w1 w2 w0   w1 w2 w0 w1   w2 w0 w1 w2
  using V = std::conditional_t<is_quadratic, Four<T>, Register<T>>;
  static constexpr i64 size = lane_count<V, T>, group_size = (is_quadratic ? 3 : 2) * size / N;
  T group(const T* c) const {
    const V w = load<V>(weight_), first = load<V>(c), second = load<V>(c + size);
    if constexpr (is_quadratic) {
      return total(fma(load<V>(c + 2 * size), load<V>(weight_ + 2 * size), first * w) +
                   second * load<V>(weight_ + size));
    } else {
      return total(fma(first, w, second * w));
    }
  }

  // From how many intervals on a run between two limits is long, for lines, quadratics and cubics.
  static constexpr i64 never = INT64_MAX, float_runs[] = {18, 34, 10}, double_runs[] = {never, never, 0};
  static constexpr i64 long_run = (is_double<T> ? double_runs : float_runs)[N - ZQ_ORDER_LINEAR];

 public:
  explicit UniformIntervals(T h) {
    const T h2 = h * h, weight[] = {h, h2 * T(0.5), h2 * h * third<T>, h2 * h2 * T(0.25)};
    for (int i = 0; i < weight_count; ++i) weight_[i] = weight[i % N];
    has_weights = std::isnormal(weight_[N - 1]);
  }

  // False for steps so long or short that the highest power leaves the range of T: 10 GHz in Hz, as a float.
  bool has_weights;

  // Adds intervals begin .. end - 1 of a function with coefficients c.
  T add_run(T sum, const T* c, i64 begin, i64 end, Run run, bool spans_known) const {
    // Where a span is known, every run counts as long, if any does.
    const bool in_lanes = long_run != never && (spans_known || end - begin >= long_run);
    if (!is_between(run) || !in_lanes) {
      return add_groups(
          sum, begin, end, group_size, [&](i64 k) { return group(c + k * N); },
          [&](T sum, i64 k) { return add_fused(sum, c, k); });
    }
    const auto add_one = [&](auto sum, i64 k) { return add(sum, c, k); };
    if constexpr (is_double<T>) return add_in_lanes<Four<T>>(sum, begin, end, add_one);
    return add_in_sixteen_lanes(sum, begin, end, total<Four<T>>, add_one, add_one);
  }
};

}  // namespace integration
