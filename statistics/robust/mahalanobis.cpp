/*
 * Turns observations into Mahalanobis distances, for a task entry point and for other callers of
 * find_distances. The task path checks the request, provides room and passes on the range [first,
 * end). That range is cut into blocks of several registers while the room allows it, and the rest
 * goes one register at a time. For each block, the deviations from the centre are written to the
 * room, and their quadratic form with the inverse covariance is summed from them.
 */
#include "statistics/robust/mahalanobis.h"

#include "statistics/registers.h"
#include "statistics/task/checks.h"

namespace {

// The square of the distance, for the observations in M registers; d holds theirs from the centre, variable by
// variable. S is symmetric, so each pair of variables is taken once:
//   q = sum over i of 2 d_i (S_ii d_i / 2 + sum over k > i of S_ik d_k)
template <class T, int M> void find_squares(i64 p, const T* S, const Register<T> (*d)[M], Register<T> (&q)[M]) {
  auto for_registers = [](auto f) {
#pragma GCC unroll 8
    for (int m = 0; m < M; ++m) f(m);
  };
  if (p == 1) return for_registers([&](int m) { q[m] = d[0][m] * d[0][m] * all(S[0]); });
  for_registers([&](int m) { q[m] = Register<T>{}; });
  for (i64 i = 0; i < p; ++i) {
    const T* const row = S + i * p;
    Register<T> sum[M];
    // The diagonal is halved because the whole sum is doubled below. With S = [2 1; 1 3] and d =
    // (1, 2), i = 0 gives 2 * 1 * (1 + 2) = 6, i = 1 adds 2 * 2 * 3 = 12, and q is 18.
    for_registers([&](int m) { sum[m] = T(0.5) * d[i][m] * all(row[i]); });
    for (i64 k = i + 1; k < p; ++k) {
      const Register<T> s = all(row[k]);
      for_registers([&](int m) { sum[m] = fma(s, d[k][m], sum[m]); });
    }
    for_registers([&](int m) { q[m] = fma(d[i][m] + d[i][m], sum[m], q[m]); });
  }
}

// The distances of M registers of observations, the first of which are `at`.
template <class T, int M, bool whole>
void find_block(const Observations<T>& x, Metric<T> metric, i64 first, Elements<T, whole> at, T* room, T* distances) {
  auto d = reinterpret_cast<Register<T>(*)[M]>(room);
  for (i64 i = 0; i < x.p; ++i) {
    // In rows, a variable's values are adjacent; otherwise they lie p apart, so the load takes a
    // stride.
    const T* const values = x.rows ? x.x + i * x.n + first : x.x + first * x.p + i;
    for (int m = 0; m < M; ++m) {
      const auto part = at.next(m);
      d[i][m] = (x.rows ? part.load(values) : part.load(values, x.p)) - all(metric.centre[i]);
    }
  }
  Register<T> q[M];
  find_squares<T, M>(x.p, metric.inverse, d, q);
  // Element 0 of the distances belongs to observation `first`, not to observation 0.
  for (int m = 0; m < M; ++m) at.next(m).store(distances, sqrt(q[m]));
}

}  // namespace

template <class T>
void find_distances(const Observations<T>& x, Metric<T> metric, i64 first, i64 end, T* room, i64 room_length,
                    T* distances) {
  constexpr int lanes = Lanes<T>::count;
  const i64 n = end - first;
  i64 j = 0;
  if (room_length >= good_room<T>(x.p)) {
    // With 4 lanes, a block is 32 observations: of 70, two blocks take 64 and the loop below takes
    // 6.
    for (; j + distance_registers * lanes <= n; j += distance_registers * lanes) {
      find_block<T, distance_registers>(x, metric, first, Elements<T, true>{j, lanes}, room, distances);
    }
  }
  if (j < n) {
    for_elements<T>(n - j, [&](auto at) { find_block<T, 1>(x, metric, first + j, at, room, distances + j); });
  }
}

namespace {

i32 check(const SSTask* task) {
  using enum Check;
  if (const i32 status = check_observations(task, {dimension, count_or_zero, values, storage_pointer})) return status;
  const SSMahalanobisFields& request = task->mahalanobis;
  if (!request.first_observation || !request.end_observation) return SS_ERR_OBSERVATION_COUNT;
  const i64 first = integer(*task, request.first_observation), end = integer(*task, request.end_observation);
  // An empty range succeeds before its bounds and the other pointers are looked at.
  if (first >= end) return SS_OK;
  if (first < 0 || end > observation_count(*task)) return SS_ERR_OBSERVATION_COUNT;
  if (!request.centre) return SS_ERR_MEAN;
  if (!request.inverse_covariance) return SS_ERR_COVARIANCE;
  return request.distances ? SS_OK : SS_ERR_OUTLIER_WEIGHTS;
}

template <class T> i32 distances(const SSTask& task) {
  const SSMahalanobisFields& request = task.mahalanobis;
  const i64 p = variable_count(task), n = observation_count(task);
  const i64 first = integer(task, request.first_observation), end = integer(task, request.end_observation);
  const bool rows = integer(task, task.observation_storage) == SS_STORAGE_ROWS;
  constexpr i64 registers_on_stack = 1024;
  // Aligned because find_block treats the room as registers. The length passed below allows full
  // blocks while 8 p <= 1024, so up to 128 variables.
  alignas(Register<T>) Buffer<T, registers_on_stack * Lanes<T>::count> room(p * Lanes<T>::count);
  if (!room.data()) return SS_ERR_NO_MEMORY;
  find_distances<T>({task.observations, p, n, rows, nullptr}, {request.centre, request.inverse_covariance}, first, end,
                    room.data(), std::max<i64>(p, registers_on_stack) * Lanes<T>::count, request.distances);
  return SS_OK;
}

}  // namespace

// The template's body is only here, so other files need these instantiations.
#define SS_DEFINE(P, T)                                                                      \
  template void find_distances<T>(const Observations<T>&, Metric<T>, i64, i64, T*, i64, T*); \
  i32 _kiv##P##SSMahDistance(SSTask* task, u64, u64, const SSServices*) {                    \
    if (const i32 status = check(task)) return status;                                       \
    return distances<T>(*task);                                                              \
  }
SS_PRECISIONS(SS_DEFINE)
