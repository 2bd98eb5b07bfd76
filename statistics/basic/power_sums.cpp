#include "statistics/basic/power_sums.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "statistics/basic/readers.h"

namespace {

// Only weights that may be zero need their observations masked.
enum class Weights { none, positive, any };

// Adds powers of v, times the weight w, to the sums: for orders 2 to 4 those are w v^2, w v^3 and w v^4. Each term is
// the rounded product of v and the one before; the last is rounded only with its sum.
template <int first, int last, bool weighted, class V> void add_powers(V v, V w, V* sums) {
  V term = weighted ? w * v : v;
  if constexpr (first == 1 && last == 1) {
    sums[0] = weighted ? fma(w, v, sums[0]) : sums[0] + v;
  } else if constexpr (first == 1) {
    sums[0] += term;
  }
#pragma GCC unroll 2
  for (int k = 2; k < last; ++k) {
    term *= v;
    sums[k - first] += term;
  }
  if constexpr (last > 1) sums[last - first] = fma(term, v, sums[last - first]);
}

// The sums that a method adds up for each variable. They are the powers of x from order 1 to the highest,
template <int highest> struct RawSums {
  static constexpr int count = highest;

  template <class T> static std::array<T*, count> arrays(const State<T>& s) {
    std::array<T*, count> arrays;
    for (int k = 1; k <= highest; ++k) arrays[k - 1] = s.raw(k);
    return arrays;
  }
  template <bool weighted, class V> static void add(V x, V w, V, V* sums) {
    add_powers<1, highest, weighted>(x, w, sums);
  }
};

// or those of x - mean from order 2 on,
template <int highest> struct CentralSums {
  static constexpr int count = highest - 1;

  template <class T> static std::array<T*, count> arrays(const State<T>& s) {
    std::array<T*, count> arrays;
    for (int k = 2; k <= highest; ++k) arrays[k - 2] = s.central(k);
    return arrays;
  }
  template <bool weighted, class V> static void add(V x, V w, V mean, V* sums) {
    add_powers<2, highest, weighted>(x - mean, w, sums);
  }
};

// or both kinds from order 2 to 4.
struct RawAndCentralSums {
  static constexpr int count = 6;

  template <class T> static std::array<T*, count> arrays(const State<T>& s) {
    return {s.raw(2), s.raw(3), s.raw(4), s.central(2), s.central(3), s.central(4)};
  }
  template <bool weighted, class V> static void add(V x, V w, V mean, V* sums) {
    add_powers<2, 4, weighted>(x, w, sums);
    add_powers<2, 4, weighted>(x - mean, w, sums + 3);
  }
};

// Adds up the variables in M registers.
template <class Sums, Weights weights, int M, template <class, int, bool> class Reader, class T, bool whole>
void add_variables(const Observations<T>& x, i64 first, i64 end, Elements<T, whole> variables, State<T>& s) {
  using V = Register<T>;
  using ReaderT = Reader<T, M, whole>;
  constexpr int K = ReaderT::K;
  const ReaderT reader(x, variables);
  const auto arrays = Sums::arrays(s);
  V sums[M][Sums::count], mean[M];
  for (int m = 0; m < M; ++m) {
    for (int i = 0; i < Sums::count; ++i) sums[m][i] = variables.next(m).load(arrays[i]);
    mean[m] = variables.next(m).load(s.mean());
  }
  auto add = [&](V v, i64 j, int m) {
    constexpr bool weighted = weights != Weights::none;
    const V weight = weighted ? all(x.weights[j]) : V{};
    if constexpr (weights == Weights::any) v = if_weighted(weight, v);
    Sums::template add<weighted>(v, weight, mean[m], sums[m]);
  };

  i64 j = first;
  for (; j + K <= end; j += K) {
    V v[M][K];
#pragma GCC unroll 2
    for (int m = 0; m < M; ++m) reader.read(m, j, v[m]);
    for (int k = 0; k < K; ++k) {
#pragma GCC unroll 2
      for (int m = 0; m < M; ++m) add(v[m][k], j + k, m);
    }
  }
  for (; j < end; ++j) {
#pragma GCC unroll 2
    for (int m = 0; m < M; ++m) add(reader.one(m, j), j, m);
  }
  for (int m = 0; m < M; ++m) {
    for (int i = 0; i < Sums::count; ++i) variables.next(m).store(arrays[i], sums[m][i]);
  }
}

// A sum waits for its last term, so two registers of variables go together if their sums leave room for that.
template <class Sums, Weights weights, template <class, int, bool> class Reader, class T>
void add_by_blocks(const Observations<T>& x, i64 first, i64 end, State<T>& s) {
  constexpr int lanes = Lanes<T>::count, M = Sums::count > 4 ? 1 : 2;
  const i64 block = x.rows ? end - first : x.cached_columns();
  for (i64 next; first < end; first = next) {
    next = std::min(first + block, end);
    i64 i = 0;
    for (; i + M * lanes <= x.p; i += M * lanes) {
      add_variables<Sums, weights, M, Reader>(x, first, next, Elements<T, true>{i, lanes}, s);
    }
    for (; i < x.p; i += lanes) {
      const int live = int(std::min<i64>(lanes, x.p - i));
      add_variables<Sums, weights, 1, Reader>(x, first, next, Elements<T, false>{i, live}, s);
    }
  }
}

template <class Sums, Weights weights, class T>
void add_all(const Observations<T>& x, i64 first, i64 end, State<T>& s) {
  (x.rows ? add_by_blocks<Sums, weights, RowReader, T> : add_by_blocks<Sums, weights, ColumnReader, T>)(x, first, end,
                                                                                                        s);
}

template <class T> void scale_raw_moments(i64 p, Orders orders, T factor, State<T>& s) {
  for (int k = orders.mean_is_given ? 2 : 1; k <= orders.raw; ++k) {
    T* const moment = s.raw(k);
    for_elements<T>(p, [=](auto at) { at.store(moment, at.load(moment) * all(factor)); });
  }
}

// The state holds raw moments as averages. They are sums while terms are added.
template <class Sums, class T> void fold(const Observations<T>& x, i64 first, i64 end, Orders orders, State<T>& s) {
  if (s.weight != 0) scale_raw_moments(x.p, orders, s.weight, s);
  if (x.weights) {
    first = first_weighted(x.weights, first, end);
    T sum = s.weight, sum_2 = s.weight_2, least = 1;
    for (i64 j = first; j < end; ++j) {
      sum += x.weights[j];
      sum_2 = std::fma(x.weights[j], x.weights[j], sum_2);
      least = std::min(least, x.weights[j]);
    }
    s.weight = sum;
    s.weight_2 = sum_2;
    (least > 0 ? add_all<Sums, Weights::positive, T> : add_all<Sums, Weights::any, T>)(x, first, end, s);
  } else {
    add_all<Sums, Weights::none>(x, first, end, s);
    s.weight += T(end - first);
    s.weight_2 += T(end - first);
  }
  if (s.weight != 0) scale_raw_moments(x.p, orders, 1 / s.weight, s);
}

}  // namespace

template <class T> void fold_fast(const Observations<T>& x, i64 first, i64 end, Orders orders, State<T>& s) {
  static constexpr std::array kernel_fast_funcs_table = {fold<RawSums<1>, T>, fold<RawSums<2>, T>, fold<RawSums<3>, T>,
                                                         fold<RawSums<4>, T>};
  kernel_fast_funcs_table[orders.raw - 1](x, first, end, orders, s);
}

template <class T> void fold_two_pass(const Observations<T>& x, i64 first, i64 end, Orders orders, State<T>& s) {
  static constexpr std::array kernel_2pass_funcs_table = {fold<CentralSums<2>, T>, fold<CentralSums<3>, T>,
                                                          fold<CentralSums<4>, T>};
  (orders.raw > 1 ? fold<RawAndCentralSums, T> : kernel_2pass_funcs_table[orders.central - 2])(x, first, end, orders,
                                                                                               s);
}

template void fold_fast(const Observations<float>&, i64, i64, Orders, State<float>&);
template void fold_fast(const Observations<double>&, i64, i64, Orders, State<double>&);
template void fold_two_pass(const Observations<float>&, i64, i64, Orders, State<float>&);
template void fold_two_pass(const Observations<double>&, i64, i64, Orders, State<double>&);
