#include "statistics/basic/power_sums.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "statistics/basic/readers.h"
#include "statistics/ranges.h"

namespace {

// Only weights that may be zero need their observations masked. Each variable may have weights of its own, which lie as
// its observations do.
enum class Weights { none, positive, any, own };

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

  template <class S, class M> static std::array<S*, count> arrays(const State<S, M>& s) {
    std::array<S*, count> arrays;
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

  template <class S, class M> static std::array<S*, count> arrays(const State<S, M>& s) {
    std::array<S*, count> arrays;
    for (int k = 2; k <= highest; ++k) arrays[k - 2] = s.central(k);
    return arrays;
  }
  template <bool weighted, class V> static void add(V x, V w, V mean, V* sums) {
    add_powers<2, highest, weighted>(x - mean, w, sums);
  }
};

// or both kinds from order 2 to 4,
struct RawAndCentralSums {
  static constexpr int count = 6;

  template <class S, class M> static std::array<S*, count> arrays(const State<S, M>& s) {
    return {s.raw(2), s.raw(3), s.raw(4), s.central(2), s.central(3), s.central(4)};
  }
  template <bool weighted, class V> static void add(V x, V w, V mean, V* sums) {
    add_powers<2, 4, weighted>(x, w, sums);
    add_powers<2, 4, weighted>(x - mean, w, sums + 3);
  }
};

// or the distances x - mean, with the powers of x from order 2 to 4 if raw moments are asked for.
template <bool has_raw> struct Distances {
  static constexpr int raw_count = has_raw ? 3 : 0, count = raw_count + 1;

  template <class S, class M> static std::array<S*, count> arrays(const State<S, M>& s) {
    if constexpr (has_raw) return {s.raw(2), s.raw(3), s.raw(4), s.distances()};
    return {s.distances()};
  }
  template <bool weighted, class V> static void add(V x, V w, V mean, V* sums) {
    if constexpr (has_raw) add_powers<2, 4, weighted>(x, w, sums);
    add_powers<1, 1, weighted>(x - mean, w, sums + raw_count);
  }
};

// Adds up the variables that fill a reader's registers.
template <class Sums, Weights weights, class Reader, class T>
void add_variables(const Observations<T>& x, i64 first, i64 end, typename Reader::Variables variables, State<T>& s) {
  using V = Register<T>;
  constexpr int R = Reader::registers, K = Reader::K;
  constexpr bool weighted = weights != Weights::none, own = weights == Weights::own;
  const Reader reader(x, variables);
  const Reader weight_reader({own ? x.weights : x.x, x.p, x.n, x.rows, nullptr}, variables);  // only for own weights
  const auto arrays = Sums::arrays(s);
  V sums[R][Sums::count], mean[R];
  for (int m = 0; m < R; ++m) {
    for (int i = 0; i < Sums::count; ++i) sums[m][i] = variables.next(m).load(arrays[i]);
    mean[m] = variables.next(m).load(s.mean());
  }
  auto add = [&](V v, V own_weight, i64 j, int m) {
    const V weight = own ? own_weight : weighted ? all(x.weights[j]) : V{};
    if constexpr (own || weights == Weights::any) v = if_weighted(weight, v);
    Sums::template add<weighted>(v, weight, mean[m], sums[m]);
  };

  i64 j = first;
  for (; j + K <= end; j += K) {
    V v[R][K], w[R][K];
#pragma GCC unroll 2
    for (int m = 0; m < R; ++m) {
      reader.read(m, j, v[m]);
      if constexpr (own) weight_reader.read(m, j, w[m]);
    }
    for (int k = 0; k < K; ++k) {
#pragma GCC unroll 2
      for (int m = 0; m < R; ++m) add(v[m][k], own ? w[m][k] : V{}, j + k, m);
    }
  }
  for (; j < end; ++j) {
#pragma GCC unroll 2
    for (int m = 0; m < R; ++m) add(reader.one(m, j), own ? weight_reader.one(m, j) : V{}, j, m);
  }
  for (int m = 0; m < R; ++m) {
    for (int i = 0; i < Sums::count; ++i) variables.next(m).store(arrays[i], sums[m][i]);
  }
}

// An addition waits for the one before to the same sum. So two registers of variables take turns, if the processor has
// enough registers for their sums.
template <class Sums, Weights weights, template <class, int, bool> class Reader, class T>
void add_by_blocks(const Observations<T>& x, i64 first, i64 end, State<T>& s) {
  constexpr int lanes = Lanes<T>::count, R = Sums::count > 4 ? 1 : 2;
  // If a column's length is a multiple of 4 KiB, a variable's values all fall into one set of the first cache, which
  // holds 8 lines. With more sums, longer blocks pay all the same.
  const bool share_place = Sums::count <= 2 && x.p * sizeof(T) % 4096 == 0;
  const i64 block = x.rows ? end - first : share_place ? 8 : x.cached_columns();
  for (i64 next; first < end; first = next) {
    next = std::min(first + block, end);
    i64 i = 0;
    for (; i + R * lanes <= x.p; i += R * lanes) {
      add_variables<Sums, weights, Reader<T, R, true>>(x, first, next, {i, lanes}, s);
    }
    for (; i < x.p; i += lanes) {
      const int live = int(std::min<i64>(lanes, x.p - i));
      add_variables<Sums, weights, Reader<T, 1, false>>(x, first, next, {i, live}, s);
    }
  }
}

template <class Sums, Weights weights, class T>
void add_all(const Observations<T>& x, i64 first, i64 end, State<T>& s) {
  (x.rows ? add_by_blocks<Sums, weights, RowReader, T> : add_by_blocks<Sums, weights, ColumnReader, T>)(x, first, end,
                                                                                                        s);
}

// Finds the sums of one part alone, and returns them, one array behind the other.
template <class Sums, Weights weights>
const float* find_part(const Observations<float>& x, i64 first, i64 end, State<float>& part) {
  float* const sums = Sums::arrays(part)[0];
  std::fill_n(sums, Sums::count * x.p, 0.0f);
  add_all<Sums, weights>(x, first, end, part);
  return sums;
}

// Adds the parts of one long variable side by side. 20,000 floats are 78 parts of 256, of which two registers take 16
// at a time, and a rest of 32. Returns where that begins.
template <class Sums, Weights weights>
i64 add_side_by_side(const Observations<float>& x, i64 first, i64 end, const State<double, float>& s) {
  constexpr i64 length = longest_sum_of_powers<float>, most = 2 * Lanes<float>::count;
  float values[State<float>::arrays * most];
  State<float> side{};
  for (i64 parts; first + 2 * length <= end; first += parts * length) {
    parts = std::min((end - first) / length, most);
    side.set_arrays(values, parts);
    std::fill_n(side.mean(), parts, float(s.mean()[0]));
    const Observations<float> as_variables{x.x + first, parts, length, true, x.weights ? x.weights + first : nullptr};
    const float* next = find_part<Sums, weights>(as_variables, 0, length, side);
    for (double* sum : Sums::arrays(s)) {
      for (i64 i = 0; i < parts; ++i) *sum += *next++;
    }
  }
  return first;
}

// Adds floats to doubles.
void add_as_doubles(const float* terms, i64 n, double* sums) {
  constexpr i64 half = Lanes<double>::count;
  i64 i = 0;
  for (; i + 2 * half <= n; i += 2 * half) {
    const F8 both = Lanes<float>::load(terms + i);
    Lanes<double>::store(sums + i, Lanes<double>::load(sums + i) + lower(both));
    Lanes<double>::store(sums + i + half, Lanes<double>::load(sums + i + half) + upper(both));
  }
  for (; i < n; ++i) sums[i] += terms[i];
}

// Doubles take floats in parts, whose plain sums are added. Rows take turns, as many at once as registers hold, so that
// each is read in one go.
template <class Sums, Weights weights>
void add_all(const Observations<float>& x, i64 first, i64 end, State<double, float>& s) {
  if (x.is_faster_side_by_side(end - first, longest_sum_of_powers<float>)) {
    constexpr Weights of_each = weights == Weights::none ? weights : Weights::own;
    i64 rest = first;
    for (i64 i = 0; i < x.p; ++i) {
      const Observations<float> variable = one_variable(x.x + i * x.n, x.n, x.weights);
      rest = add_side_by_side<Sums, of_each>(variable, first, end, s.variable(i));
    }
    first = rest;
  }
  const i64 most = x.rows ? 2 * Lanes<float>::count : x.p;
  for (i64 i = 0; i < x.p; i += most) {
    const i64 p = std::min(most, x.p - i);
    const Observations<float> some{x.x + i * x.n, p, x.n, x.rows, x.weights};
    State<float> part{};
    part.set_arrays(s.part, p);
    std::copy_n(s.mean() + i, p, part.mean());
    for (i64 j = first, next; j < end; j = next) {
      next = std::min(j + longest_sum_of_powers<float>, end);
      const float* sums = find_part<Sums, weights>(some, j, next, part);
      for (double* total : Sums::arrays(s)) add_as_doubles(std::exchange(sums, sums + p), p, total + i);
    }
  }
}

template <class S, class M> void scale_raw_moments(i64 p, Orders orders, S factor, State<S, M>& s) {
  for (int k = orders.mean_is_given ? 2 : 1; k <= orders.raw; ++k) {
    S* const moment = s.raw(k);
    for_elements<S>(p, [=](auto at) { at.store(moment, at.load(moment) * all(factor)); });
  }
}

// Adds weights and their squares, and returns the least weight, or 1.
template <class T, class S, class M> T add_weights(const T* weights, i64 first, i64 end, State<S, M>& s) {
  S sum = s.weight, sum_2 = s.weight_2;
  T least = 1;
  if constexpr (sizeof(T) < sizeof(S)) {  // doubles lose next to nothing of floats, so each lane has sums
    constexpr int lanes = Lanes<T>::count;
    D4 sums[2]{}, squares[2]{};
    F8 least_of_lanes = all(least);
    for (; first + lanes <= end; first += lanes) {
      const F8 w = Lanes<T>::load(weights + first);
      const D4 halves[] = {lower(w), upper(w)};
      for (int i = 0; i < 2; ++i) {
        sums[i] += halves[i];
        squares[i] = fma(halves[i], halves[i], squares[i]);
      }
      least_of_lanes = min(w, least_of_lanes);
    }
    for (int lane = 0; lane < lanes; ++lane) {
      sum += sums[lane / 4][lane % 4];
      sum_2 += squares[lane / 4][lane % 4];
      least = std::min(least, least_of_lanes[lane]);
    }
  }
  for (; first < end; ++first) {
    const S w = weights[first];
    sum += w;
    sum_2 = std::fma(w, w, sum_2);
    least = std::min(least, weights[first]);
  }
  s.weight = sum;
  s.weight_2 = sum_2;
  return least;
}

// The state holds raw moments as averages. They are sums while terms are added.
template <class Sums, class T, class S, class M>
void fold(const Observations<T>& x, i64 first, i64 end, Orders orders, State<S, M>& s) {
  if (s.weight != 0) scale_raw_moments(x.p, orders, s.weight, s);
  if (x.weights) {
    first = first_weighted(x.weights, first, end);
    const T least = add_weights(x.weights, first, end, s);
    least > 0 ? add_all<Sums, Weights::positive>(x, first, end, s) : add_all<Sums, Weights::any>(x, first, end, s);
  } else {
    s.weight += S(end - first);
    s.weight_2 += S(end - first);
    add_all<Sums, Weights::none>(x, first, end, s);
  }
  if (s.weight != 0) scale_raw_moments(x.p, orders, 1 / s.weight, s);
}

}  // namespace

template <class T, class State> void fold_fast(const Observations<T>& x, i64 first, i64 end, Orders orders, State& s) {
  static constexpr SSBasicKernel<T, State>* kernel_fast_funcs_table[] = {fold<RawSums<1>>, fold<RawSums<2>>,
                                                                         fold<RawSums<3>>, fold<RawSums<4>>};
  kernel_fast_funcs_table[orders.raw - 1](x, first, end, orders, s);
}

template <class T, class State>
void fold_two_pass(const Observations<T>& x, i64 first, i64 end, Orders orders, State& s) {
  static constexpr SSBasicKernel<T, State>* kernel_2pass_funcs_table[] = {
      fold<CentralSums<2>>, fold<CentralSums<3>>, fold<CentralSums<4>>, fold<RawAndCentralSums>};
  kernel_2pass_funcs_table[orders.raw > 1 ? 3 : orders.central - 2](x, first, end, orders, s);
}

template <class T, class State>
void fold_distances(const Observations<T>& x, i64 first, i64 end, Orders orders, State& s) {
  if (orders.raw > 1) return fold<Distances<true>>(x, first, end, orders, s);
  fold<Distances<false>>(x, first, end, orders, s);
}

template void fold_fast(const Observations<float>&, i64, i64, Orders, State<float>&);
template void fold_fast(const Observations<float>&, i64, i64, Orders, State<double, float>&);
template void fold_fast(const Observations<double>&, i64, i64, Orders, State<double>&);
template void fold_two_pass(const Observations<float>&, i64, i64, Orders, State<float>&);
template void fold_two_pass(const Observations<float>&, i64, i64, Orders, State<double, float>&);
template void fold_two_pass(const Observations<double>&, i64, i64, Orders, State<double>&);
template void fold_distances(const Observations<float>&, i64, i64, Orders, State<float>&);
template void fold_distances(const Observations<float>&, i64, i64, Orders, State<double, float>&);
template void fold_distances(const Observations<double>&, i64, i64, Orders, State<double>&);
