// The orders in which integrals of pieces are added up. They are part of the results, as are the lengths from which a
// run is long. F means floats, D doubles:
//
//   kind                          grid          between two limits                         beside callbacks
//   lines, cubics, D quadratics   non-uniform   add_long_run                               add_long_run
//   F quadratics                  non-uniform   add_up                                     add_up
//   F lines, quadratics, cubics   uniform       add_groups, long runs in sixteen lanes     add_in_lanes
//   D lines, quadratics           uniform       add_groups                                 add_in_lanes
//   D cubics                      uniform       add_in_lanes                               add_in_lanes
//   D steps                       both          add_groups, long runs in sixteen lanes     add_up
//   F steps, Subbotin, order 5+   both          add_up                                     add_up
//
// add_whole() and accumulate_whole() in polynomials.h, steps.h and any_order.h choose them, and other orders where a
// span is known. Floats over more than 4096 pieces are cut into parts first, see long_runs.h.
//
// Most sums run in several lanes, which are added at the end. So `add(sum, k)`, which adds piece k, is called with a
// number, or with a vector for as many pieces from k on as it has lanes.
#pragma once
#include <cstring>
#include <utility>

#include "data_fitting/views.h"
#include "vector_math/lanes.h"

namespace integration {

using F4 = __m128;
template <class T> using Four = std::conditional_t<is_double<T>, D4, F4>;

using ::fma;
inline F4 fma(F4 a, F4 b, F4 c) { return _mm_fmadd_ps(a, b, c); }

// Both precisions of a number or vector. Some sums of floats round only once for several operations.
inline double widen(float v) { return v; }
inline D4 widen(F4 v) { return _mm256_cvtps_pd(v); }
inline float narrow(double v) { return float(v); }
inline F4 narrow(D4 v) { return _mm256_cvtpd_ps(v); }

template <class V, class T> constexpr i64 lane_count = sizeof(V) / sizeof(T);

// Consecutive elements, or element(lane) in each lane. V may be a single number.
template <class V, class T> V load(const T* p) {
  V v;
  std::memcpy(&v, p, sizeof v);
  return v;
}
template <class V, class At> V lanes(const At& element) {
  return [&]<i64... lane>(std::integer_sequence<i64, lane...>) { return V{element(lane)...}; }
  (std::make_integer_sequence<i64, lane_count<V, decltype(element(0))>>());
}

// The sum of four numbers or vectors, or of the lanes of one.
template <class V> V total(V a, V b, V c, V d) { return (a + c) + (b + d); }
inline double total(D4 v) { return total(v[0], v[1], v[2], v[3]); }
inline float total(F4 v) { return total(v[0], v[1], v[2], v[3]); }
inline float total(F8 v) { return total(F4(_mm256_castps256_ps128(v) + _mm256_extractf128_ps(v, 1))); }

template <class T, class Add> T add_up(T sum, i64 begin, i64 end, const Add& add) {
  for (i64 k = begin; k < end; ++k) sum = add(sum, k);
  return sum;
}
template <class T, class Add> T add_down(T sum, i64 begin, i64 end, const Add& add) {
  for (i64 k = end - 1; k >= begin; --k) sum = add(sum, k);
  return sum;
}

// In the lanes of V, then the last pieces one by one.
template <class V, class T, class Add> T add_in_lanes(T sum, i64 begin, i64 end, const Add& add) {
  V lanes = {};
  i64 k = begin;
  for (; k + lane_count<V, T> <= end; k += lane_count<V, T>) lanes = add(lanes, k);
  return add_up(sum + total(lanes), k, end, add);
}

// The same chunk by chunk, if there is more than one.
template <class V, class T, class Add> T add_long_run(T sum, i64 begin, i64 end, const Add& add) {
  constexpr i64 chunk = 64;
  if (end - begin <= chunk) return add_up(sum, begin, end, add);
  for (i64 k = begin; k < end; k += chunk) sum = add_in_lanes<V>(sum, k, std::min(k + chunk, end), add);
  return sum;
}

// In sixteen lanes, then in four, then one by one. `join` adds the four vectors of the sixteen.
template <class T, class Join, class AddWide, class Add>
T add_in_sixteen_lanes(T sum, i64 begin, i64 end, const Join& join, const AddWide& add_wide, const Add& add) {
  using V = Four<T>;
  V v[4] = {};
  i64 k = begin;
  for (; k + 16 <= end; k += 16) {
#pragma GCC unroll 4
    for (int i = 0; i < 4; ++i) v[i] = add_wide(v[i], k + 4 * i);
  }
  V lanes = join(v[0], v[1], v[2], v[3]);
  for (; k + 4 <= end; k += 4) lanes = add(lanes, k);
  return add_up(sum + total(lanes), k, end, add);
}

// By groups of `size` pieces, whose sum group(k) gives, then the last pieces from the end on.
template <class T, class Group, class Add>
T add_groups(T sum, i64 begin, i64 end, i64 size, const Group& group, const Add& add) {
  for (; begin + size <= end; begin += size) sum += group(begin);
  return add_down(sum, begin, end, add);
}
// The mirror image.
template <class T, class Group, class Add>
T add_groups_down(T sum, i64 begin, i64 end, i64 size, const Group& group, const Add& add) {
  for (; end - size >= begin; end -= size) sum += group(end - size);
  return add_up(sum, begin, end, add);
}

}  // namespace integration
