// Plain loops that bring every variable up to date with one observation after the other.
#include "statistics/one_pass/one_pass.h"

#include <algorithm>
#include <cmath>

namespace {

// What an observation of weight w contributes after observations of weight W: the factors of the updates below.
template <class T, bool weighted> struct Factors {
  T after, r, a, f2, f3, f4, m3, m4, s6;

  Factors(T W, T w, bool all_orders) : after(W + w), r(1 / after), a(r * W) {
    if constexpr (weighted) {
      const T b = r * w;
      f2 = all_orders ? b * W : a * w;
      f3 = (a * (W - w)) * b;
      f4 = ((r * r) * (W * std::fma(W, W - w, w * w))) * b;
      m3 = b * -3, m4 = b * -4, s6 = (b * b) * 6;
    } else {
      f2 = a;
      f3 = (r * r) * (W * (W - 1));
      f4 = (a * std::fma(W, W, 1 - W)) * (r * r);
      m3 = r * -3, m4 = r * -4, s6 = (r * r) * 6;
    }
  }
};

}  // namespace

template <class T, bool rows, bool weighted>
void fold_one_pass(const Observations<T>& x, i64 first, i64 end, Orders orders, State<T>& s) {
  auto at = [&](i64 i, i64 j) { return rows ? x.x[i * x.n + j] : x.x[j * x.p + i]; };
  // Weights begin to count with the first that isn't zero.
  if (weighted) first = std::find_if(x.weights + first, x.weights + end, [](T w) { return w != 0; }) - x.weights;
  const bool all_orders = orders.central == 4;
  for (i64 j = first; j < end; ++j) {
    const T w = weighted ? x.weights[j] : T(1);
    const Factors<T, weighted> f(s.weight, w, all_orders);
    if (s.cross_product) {
      for (i64 i = 0; i < x.p; ++i) {
        const T e = at(i, j) - s.mean()[i];
        for (i64 k = 0; k <= i; ++k) {
          T& sum = s.cross_product[i * x.p + k];
          sum = std::fma(f.f2 * (at(k, j) - s.mean()[k]), e, sum);
        }
      }
    }
    for (i64 i = 0; i < x.p; ++i) {
      const T v = at(i, j), d = v - s.mean()[i], d2 = d * d;
      if (all_orders) {
        T &c2 = s.central(2)[i], &c3 = s.central(3)[i], &c4 = s.central(4)[i];
        c4 = std::fma(f.m4, d * c3, std::fma(f.s6, d2 * c2, std::fma(f.f4, d2 * d2, c4)));
        c3 = std::fma(f.m3, d * c2, std::fma(f.f3, d2 * d, c3));
      }
      if (orders.central >= 2) s.central(2)[i] = std::fma(f.f2, d2, s.central(2)[i]);
      T power = w * v;
      for (int k = 1; k <= orders.raw; ++k, power *= v) s.raw(k)[i] = std::fma(power, f.r, f.a * s.raw(k)[i]);
    }
    s.weight = f.after;
    s.weight_2 = weighted && all_orders ? s.weight_2 + w * w : std::fma(w, w, s.weight_2);
  }
}

SS_ONE_PASS_LAYOUTS(, float)
SS_ONE_PASS_LAYOUTS(, double)
