// Each observation changes the values of a variable in steps whose order and rounding are fixed. Only variables are
// independent: each lane takes one, and its values stay in registers for a block of observations.
#include "statistics/one_pass/one_pass.h"

#include <algorithm>

#include "statistics/basic/readers.h"
#include "statistics/one_pass/distances.h"
#include "statistics/one_pass/factors.h"

namespace {

// Where a block's observations of some registers of variables lie.
template <class T> struct View {
  const T* x;
  i64 next_register, next_observation;
};

// Copies a block's observations of the variables from i on, one register after the other.
template <template <class, int, bool> class Reader, class T>
void copy_register(const Observations<T>& x, i64 first, int count, i64 i, T* to) {
  using ReaderT = Reader<T, 1, false>;
  constexpr int lanes = Lanes<T>::count, K = ReaderT::K;
  const ReaderT reader(x, {i, int(std::min<i64>(lanes, x.p - i))});
  int j = 0;
  for (; j + K <= count; j += K) {
    Register<T> v[K];
    reader.read(0, first + j, v);
    for (int k = 0; k < K; ++k) Lanes<T>::store(to + (j + k) * lanes, v[k]);
  }
  for (; j < count; ++j) Lanes<T>::store(to + j * lanes, reader.one(0, first + j));
}

// The variables of M registers from i on. Columns are read where they are, idle lanes and all, unless that would reach
// beyond the last.
template <int M, class T> View<T> view(const Observations<T>& x, i64 first, int count, i64 i, T* room) {
  constexpr int lanes = Lanes<T>::count, size = lanes * one_pass_block;
  const i64 start = first * x.p + i;
  if (!x.rows && start + (count - 1) * x.p + M * lanes <= x.n * x.p) return {x.x + start, lanes, x.p};
  for (int m = 0; m < M; ++m) {
    (x.rows ? copy_register<RowReader, T> : copy_register<ColumnReader, T>)(x, first, count, i + m * lanes,
                                                                            room + m * size);
  }
  return {room, size, lanes};
}

// What is kept of the variables in a register: the raw moments from order 1 on, and the central sums from order 2 on.
template <int raw, int central, class T> struct Kept {
  using V = Register<T>;
  static constexpr int sums = central - 1;
  V moment[raw], sum[std::max(sums, 1)];

  // Those of the variables from i on.
  void load(const State<T>& s, i64 i, i64 p) {
#pragma GCC unroll 4
    for (int k = 0; k < raw; ++k) moment[k] = load_some(s.raw(k + 1) + i, p - i);
#pragma GCC unroll 4
    for (int k = 0; k < sums; ++k) sum[k] = load_some(s.central(k + 2) + i, p - i);
  }
  void store(const State<T>& s, i64 i, i64 p) const {
#pragma GCC unroll 4
    for (int k = 0; k < raw; ++k) store_some(s.raw(k + 1) + i, p - i, moment[k]);
#pragma GCC unroll 4
    for (int k = 0; k < sums; ++k) store_some(s.central(k + 2) + i, p - i, sum[k]);
  }

  // Takes in observation j of a block, which is v and lies d from the mean.
  template <bool weighted> void add(V v, V d, const Factors<T>& f, int j) {
    // The central sums, by the formulas at Factors.
    const V d2 = d * d;
    if constexpr (central == 4) {
      const V c2 = sum[0], c3 = sum[1];
      sum[2] = fma(all(f.c2_in_4[j]), d2 * c2, fma(all(f.d4[j]), d2 * d2, sum[2]));
      sum[2] = fma(all(f.c3_in_4[j]), d * c3, sum[2]);
      sum[1] = fma(all(f.c2_in_3[j]), d * c2, fma(all(f.d3[j]), d2 * d, c3));
    }
    if constexpr (central >= 2) sum[0] = fma(all(f.d2[j]), d2, sum[0]);
    // raw moment k = (W raw moment k + w x^k) / (W + w)
    V power = weighted ? all(f.w[j]) * v : v;
#pragma GCC unroll 4
    for (int k = 0; k < raw; ++k) {
      moment[k] = fma(power, all(f.r[j]), all(f.a[j]) * moment[k]);
      power *= v;
    }
  }
};

// Brings the variables of M registers from i on up to date with a block of observations.
template <int raw, int central, bool weighted, int M, class T>
void update(const Factors<T>& f, int count, View<T> x, i64 i, i64 p, bool is_first, const Distances<T>* distances,
            State<T>& s) {
  constexpr int lanes = Lanes<T>::count;
  Kept<raw, central, T> kept[M];
#pragma GCC unroll 8
  for (int m = 0; m < M; ++m) {
    kept[m].load(s, i + m * lanes, p);
    // The first mean is the first observation: powers of its distance from 0 count for nothing, but may overflow.
    if (is_first) kept[m].moment[0] = finite_or_zero(Lanes<T>::load(x.x + m * x.next_register));
  }
  for (int j = 0; j < count; ++j) {
#pragma GCC unroll 8
    for (int m = 0; m < M; ++m) {
      Register<T> v = Lanes<T>::load(x.x + m * x.next_register + j * x.next_observation), d = v - kept[m].moment[0];
      if constexpr (weighted) {
        v = if_weighted(all(f.w[j]), v);
        d = if_weighted(all(f.w[j]), d);
      }
      if (distances) distances->set(i + m * lanes, j, d, all(f.d2[j]));
      kept[m].template add<weighted>(v, d, f, j);
    }
  }
#pragma GCC unroll 8
  for (int m = 0; m < M; ++m) kept[m].store(s, i + m * lanes, p);
}

// Calls f with the number of registers to take next: M, or what is left.
template <int M, class F> void with_registers(i64 left, F f) {
  if constexpr (M > 1) {
    if (left < M) return with_registers<M - 1>(left, f);
  }
  f(std::integral_constant<int, M>());
}

template <int raw, int central, bool weighted, class T>
void fold(const Observations<T>& x, i64 first, i64 end, State<T>& s) {
  // A step waits for the one before, so some registers take theirs together. With all orders one is enough.
  constexpr int lanes = Lanes<T>::count, M = central == 4 ? 1 : one_pass_registers;
  const i64 registers = (x.p + lanes - 1) / lanes;
  const Distances<T> distances(s.matrix_room, x.p);
  Factors<T> factors;
  alignas(64) T room[M * lanes * one_pass_block];
  for (; first < end; first += one_pass_block) {
    const int count = int(std::min<i64>(one_pass_block, end - first));
    const bool is_first = central > 1 && s.weight == 0 && s.weight_2 == 0;  // W alone may cancel
    find_factors<weighted, central == 4>(x, first, count, s, factors);
    for (i64 i = 0; i < registers; i += M) {
      with_registers<M>(registers - i, [&](auto m) {
        update<raw, central, weighted, m>(factors, count, view<m>(x, first, count, i * lanes, room), i * lanes, x.p,
                                          is_first, s.cross_product ? &distances : nullptr, s);
      });
    }
    if (s.cross_product) distances.add_products(count, s.cross_product);
  }
}

template <bool weighted, class T> void fold(const Observations<T>& x, i64 first, i64 end, Orders orders, State<T>& s) {
  if (orders.central == 4) return fold<4, 4, weighted>(x, first, end, s);
  if (orders.raw == 2) return fold<2, 2, weighted>(x, first, end, s);
  if (orders.central == 2) return fold<1, 2, weighted>(x, first, end, s);
  fold<1, 1, weighted>(x, first, end, s);
}

}  // namespace

template <class T> void fold_one_pass(const Observations<T>& x, i64 first, i64 end, Orders orders, State<T>& s) {
  if (x.weights) return fold<true>(x, first_weighted(x.weights, first, end), end, orders, s);
  fold<false>(x, first, end, orders, s);
}

template void fold_one_pass(const Observations<float>&, i64, i64, Orders, State<float>&);
template void fold_one_pass(const Observations<double>&, i64, i64, Orders, State<double>&);
