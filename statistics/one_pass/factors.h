// How much observations count in the values that the one-pass method keeps.
#pragma once
#include <algorithm>
#include <cmath>
#include <limits>

#include "statistics/one_pass/one_pass.h"
#include "statistics/registers.h"

// What each observation of a block contributes. Its weight is w, and W that of all observations before. With d its
// distance from their mean, the central sums become
//   S2 + d2 d^2,  S3 + d3 d^3 + c2_in_3 d S2,  S4 + d4 d^4 + c2_in_4 d^2 S2 + c3_in_4 d S3.
template <class T> struct Factors {
  using Block = T[one_pass_block];
  Block w, r, a;                    // w, 1 / (W + w), W r
  Block d2, d3, d4;                 // w W r, w W (W - w) r^2, w W (W^2 - W w + w^2) r^3
  Block c2_in_3, c2_in_4, c3_in_4;  // -3 w r, 6 (w r)^2, -4 w r
};

// Also adds their weights to the state.
template <bool weighted, bool all_orders, class T>
void find_factors(const Observations<T>& x, i64 first, int count, State<T>& s, Factors<T>& f) {
  using V = Register<T>;
  constexpr int lanes = Lanes<T>::count;
  T sums[one_pass_block + lanes], sum = s.weight, sum_2 = s.weight_2;
  sums[0] = sum;
  for (int j = 0; j < count; ++j) {
    const T w = weighted ? x.weights[first + j] : 1;
    sum += w;
    sums[j + 1] = sum;
    sum_2 = weighted && !all_orders ? std::fma(w, w, sum_2) : sum_2 + w * w;
  }
  s.weight = sum;
  s.weight_2 = sum_2;
  std::fill_n(sums + count + 1, lanes - 1, sum);

  for (int j = 0; j < count; j += lanes) {
    auto set = [j](T* array, V v) { Lanes<T>::store(array + j, v); };
    const V W = Lanes<T>::load(sums + j), r = 1 / Lanes<T>::load(sums + j + 1), a = r * W;
    set(f.r, r);
    set(f.a, a);
    if constexpr (weighted) {
      const V w = load_some(x.weights + first + j, count - j), b = r * w;
      set(f.w, w);
      set(f.d2, all_orders ? b * W : a * w);
      if constexpr (all_orders) {
        set(f.d3, (a * (W - w)) * b);
        // r^2 overflows while the first weights are tiny. Beside the later ones they count for nothing.
        const V r2 = min(all(std::numeric_limits<T>::max()), r * r);
        set(f.d4, (r2 * (W * fma(W, W - w, w * w))) * b);
        set(f.c2_in_3, b * -3);
        set(f.c2_in_4, (b * b) * 6);
        set(f.c3_in_4, b * -4);
      }
    } else {
      set(f.d2, a);
      if constexpr (all_orders) {
        set(f.d3, (r * r) * (W * (W - 1)));
        set(f.d4, (a * fma(W, W, 1 - W)) * (r * r));
        set(f.c2_in_3, r * -3);
        set(f.c2_in_4, (r * r) * 6);
        set(f.c3_in_4, r * -4);
      }
    }
  }
}
