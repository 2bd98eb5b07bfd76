#include "statistics/basic/power_sums.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "statistics/basic/readers.h"

namespace {

// Only weights that may be zero need their observations masked.
enum class Weights { none, positive, any };

// Adds w v^First ... w v^Last to the sums. Each term is the rounded product of v and the one before; the last is
// rounded only with its sum.
template <int First, int Last, bool weighted, class V> void add_powers(V v, V w, V* sums) {
  V term = weighted ? w * v : v;
  if constexpr (First == 1 && Last == 1) {
    sums[0] = weighted ? fma(w, v, sums[0]) : sums[0] + v;
  } else if constexpr (First == 1) {
    sums[0] += term;
  }
#pragma GCC unroll 2
  for (int k = 2; k < Last; ++k) {
    term *= v;
    sums[k - First] += term;
  }
  if constexpr (Last > 1) sums[Last - First] = fma(term, v, sums[Last - First]);
}

// The sums that a method keeps of every variable: raw ones of some orders, then central ones from order 2 on.
template <int RawFirst, int RawLast, int CentralLast> struct Powers {
  static constexpr int raw = RawLast - RawFirst + 1, central = CentralLast - 1, count = raw + central;

  template <class T> static std::array<T*, count> arrays(const State<T>& s) {
    std::array<T*, count> arrays;
    for (int i = 0; i < raw; ++i) arrays[i] = s.raw(RawFirst + i);
    for (int i = 0; i < central; ++i) arrays[raw + i] = s.central(2 + i);
    return arrays;
  }
  template <Weights weights, class V> static void add(V x, V w, V mean, V* sums) {
    constexpr bool weighted = weights != Weights::none;
    if constexpr (weights == Weights::any) x = if_weighted(w, x);
    if constexpr (raw > 0) add_powers<RawFirst, RawLast, weighted>(x, w, sums);
    if constexpr (central > 0) add_powers<2, CentralLast, weighted>(x - mean, w, sums + raw);
  }
};
template <int order> using Raw = Powers<1, order, 1>;
template <int order> using Central = Powers<1, 0, order>;
using RawAndCentral = Powers<2, 4, 4>;

// Adds the powers of the variables in M registers.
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
    mean[m] = Sums::central > 0 ? variables.next(m).load(s.mean()) : V{};
  }
  auto weight = [&](i64 j) { return weights != Weights::none ? all(x.weights[j]) : V{}; };

  i64 j = first;
  for (; j + K <= end; j += K) {
    V v[M][K];
#pragma GCC unroll 2
    for (int m = 0; m < M; ++m) reader.read(m, j, v[m]);
    for (int k = 0; k < K; ++k) {
#pragma GCC unroll 2
      for (int m = 0; m < M; ++m) Sums::template add<weights>(v[m][k], weight(j + k), mean[m], sums[m]);
    }
  }
  for (; j < end; ++j) {
#pragma GCC unroll 2
    for (int m = 0; m < M; ++m) Sums::template add<weights>(reader.one(m, j), weight(j), mean[m], sums[m]);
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

template <class Sums, class T> void scale_raw(const Observations<T>& x, State<T>& s, T factor) {
  for (int i = 0; i < Sums::raw; ++i) {
    T* const array = Sums::arrays(s)[i];
    for_elements<T>(x.p, [=](auto at) { at.store(array, at.load(array) * all(factor)); });
  }
}

// The state holds raw moments as averages. They are sums while terms are added.
template <class Sums, class T> void fold(const Observations<T>& x, i64 first, i64 end, State<T>& s) {
  if (s.weight != 0) scale_raw<Sums>(x, s, s.weight);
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
  if (s.weight != 0) scale_raw<Sums>(x, s, 1 / s.weight);
}

}  // namespace

template <class T> void fold_fast(const Observations<T>& x, i64 first, i64 end, Orders orders, State<T>& s) {
  static constexpr std::array kernel_fast_funcs_table = {fold<Raw<1>, T>, fold<Raw<2>, T>, fold<Raw<3>, T>,
                                                         fold<Raw<4>, T>};
  kernel_fast_funcs_table[orders.raw - 1](x, first, end, s);
}

template <class T> void fold_two_pass(const Observations<T>& x, i64 first, i64 end, Orders orders, State<T>& s) {
  static constexpr std::array kernel_2pass_funcs_table = {fold<Central<2>, T>, fold<Central<3>, T>,
                                                          fold<Central<4>, T>};
  (orders.raw > 1 ? fold<RawAndCentral, T> : kernel_2pass_funcs_table[orders.central - 2])(x, first, end, s);
}

template void fold_fast(const Observations<float>&, i64, i64, Orders, State<float>&);
template void fold_fast(const Observations<double>&, i64, i64, Orders, State<double>&);
template void fold_two_pass(const Observations<float>&, i64, i64, Orders, State<float>&);
template void fold_two_pass(const Observations<double>&, i64, i64, Orders, State<double>&);
