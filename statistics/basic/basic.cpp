// The entries of basic statistics. A call continues from the results that the task holds if the task also tells how
// much they count, by its accumulated weights.
#include "statistics/basic/merge.h"
#include "statistics/basic/power_sums.h"
#include "statistics/basic/results.h"
#include "statistics/basic/states.h"
#include "statistics/one_pass/one_pass.h"
#include "statistics/task/task.h"

namespace {

// How observations are folded into a state, and which orders it then has.
template <class T> struct Method {
  void (*fold)(const Observations<T>&, i64 first, i64 end, Orders, State<T>&);
  Orders orders;
};

template <class T> Method<T> choose_method(u64 method, u32 needs) {
  auto any = [=](u32 moments) { return (needs & (moments | moments << sums_above)) != 0; };
  const int highest_raw = any(RAW_MOMENT_4) ? 4 : any(RAW_MOMENT_3) ? 3 : any(RAW_MOMENT_2) ? 2 : 1;
  const int highest_central = any(CENTRAL_MOMENT_4) ? 4 : any(CENTRAL_MOMENT_3) ? 3 : any(CENTRAL_MOMENT_2) ? 2 : 1;
  if (method & SS_METHOD_FAST) return {fold_fast<T>, {highest_raw, 1}};
  if (method & SS_METHOD_TWO_PASS) {
    return {fold_two_pass<T>, highest_raw > 1 ? Orders{4, 4} : Orders{1, std::max(highest_central, 2)}};
  }
  const Orders orders = std::max(highest_raw, highest_central) > 2 ? Orders{4, 4}
                        : highest_raw == 2                         ? Orders{2, 2}
                                                                   : Orders{1, highest_central};
  return {fold_one_pass<T>, orders};
}

// How many threads pay: each wants some 8192 steps of work and 16 observations. Their matrices shall not take much more
// room than the observations.
template <class T> i64 useful_threads(const Observations<T>& x, bool matrix) {
  const i64 values = x.p * x.n, by_size = std::min((matrix ? x.p : 1) * values >> 13, x.n >> 4);
  return matrix ? std::min(by_size, 1 + std::max(values, i64(1) << 25) / (x.p * x.p)) : by_size;
}

// How many observations are folded at a time when their cross-products are formed too, so that they are still at hand.
template <class T> i64 block_length(const Observations<T>& x) {
  const i64 room = i64(sizeof(T)) * x.p * (x.weights ? 2 : 1);
  return std::min(std::max<i64>(0x40000 / room, 64), x.n);
}

// Folds observations and their cross-products. These are summed round a centre near the mean, which is known only in
// the end.
template <class T>
void fold_with_products(const Method<T>& method, const Observations<T>& x, i64 first, i64 end, State<T>& s) {
  T* const centre = s.room;
  std::copy_n(s.mean(), x.p, centre);
  const i64 block = block_length(x);
  for (i64 i = first, next; i < end; i = next) {
    next = std::min(i + block, end);
    const bool no_mean = !(s.weight_2 > 0);
    method.fold(x, i, next, method.orders, s);
    if (no_mean) std::copy_n(s.mean(), x.p, centre);
    add_cross_products(x, i, next, centre, centre + x.p, s.cross_product);
  }
  for (i64 i = 0; i < x.p; ++i) centre[i] -= s.mean()[i];
  add_product(s.cross_product, x.p, -s.weight, centre);
}

// Starts from the results of earlier calls, or with zeros if these have no weight. The two-pass method's mean is given.
template <class T> void start(const SSTask& task, u32 needs, u64 method, i64 p, State<T>& s) {
  const int first = method & SS_METHOD_TWO_PASS ? 1 : 0;
  const T* const weights = task.accumulated_weights;
  if (weights && weights[0] > 0) {
    s.weight = weights[0], s.weight_2 = weights[1];
    restore_moments(task, needs, p, first, s);
    if (s.cross_product) restore_cross_product(task, needs, p, s);
  } else {
    for (int i = first; i < 7; ++i) std::fill_n(s.moment[i], p, T(0));
    if (s.cross_product) std::fill_n(s.cross_product, p * p, T(0));
  }
}

// Folds all observations into the first state, with the help of the others.
template <class T>
void fold_all(const Method<T>& method, const Observations<T>& x, bool products, const Threads& threads,
              const States<T>& states) {
  const i64 share = x.n / threads.count();
  threads.on_each([&](i64 thread) {
    State<T>& s = states[thread];
    if (thread > 0) {
      for (T* moment : s.moment) {
        if (moment != states[0].mean()) std::fill_n(moment, x.p, T(0));
      }
      if (s.cross_product) std::fill_n(s.cross_product, x.p * x.p, T(0));
    }
    const i64 first = thread * share, end = thread + 1 == threads.count() ? x.n : first + share;
    products ? fold_with_products(method, x, first, end, s) : method.fold(x, first, end, method.orders, s);
  });
  for (i64 i = 1; i < threads.count(); ++i) merge(states[i], x.p, method.orders, states[0]);
}

// The matrix that holds the cross-products meanwhile, if it can.
template <class T> T* working_matrix(const SSTask& task, u32 needs, i64 p) {
  if (!(needs & MATRICES)) return nullptr;
  const SymmetricMatrix<T> matrix = matrix_of<T>(task, main_matrix(needs), p);
  return matrix.is_full() && !task.variable_selection ? matrix.data() : nullptr;
}

// The two-pass method leaves behind the mean that its cross-products are round. False without memory for it.
template <class T> bool has_saved_mean(SSTask& task, i64 p) {
  if (task.saved_mean) return true;
  task.saved_mean = qor_serv_allocate(p * sizeof(T), 128);
  if (task.saved_mean) std::copy_n(static_cast<const T*>(task.mean), p, static_cast<T*>(task.saved_mean));
  return bool(task.saved_mean);
}

// Moves cross-products that are round the saved mean to the one given now, and saves that.
template <class T> void move_to_mean(T* saved, i64 p, State<T>& s) {
  for (i64 i = 0; i < p; ++i) s.room[i] = saved[i] - s.mean()[i];
  if (s.cross_product && s.weight > 0) add_product(s.cross_product, p, s.weight, s.room);
  std::copy_n(s.mean(), p, saved);
}

template <class T> void write_results(const SSTask& task, u32 moments, u32 needs, i64 p, const State<T>& s) {
  write_moments(task, moments, p, s);
  write_shape<T>(task, needs, p);
  write_matrices(task, needs, p, s);
}

template <class T>
i32 compute(SSTask& task, u32 needs, u64 method, const Observations<T>& x, const SSServices* services) {
  const i64 p = x.p;
  const bool two_pass = method & SS_METHOD_TWO_PASS, one_pass = method & SS_METHOD_ONE_PASS, matrix = needs & MATRICES;
  // The higher central sums can be continued only with the lower ones.
  if (one_pass && needs & (CENTRAL_SUM_3 | CENTRAL_SUM_4)) {
    needs |= present_arrays(task) & (CENTRAL_SUM_2 | CENTRAL_SUM_3);
  }
  const Method<T> how = choose_method<T>(method, needs);
  const bool products = matrix && !one_pass;
  const Threads threads(services, useful_threads(x, matrix));

  // All memory comes first, so that a call that fails has changed nothing.
  const i64 room = products ? p + cross_product_room(p, block_length(x)) : matrix ? one_pass_room(p) : p;
  const States<T> states(p, threads.count(), room, matrix, working_matrix<T>(task, needs, p));
  if (!states || (two_pass && !has_saved_mean<T>(task, p))) return SS_ERR_NO_MEMORY;
  for (i64 i = 0; two_pass && i < threads.count(); ++i) states[i].moment[0] = task.mean;

  State<T>& s = states[0];
  start(task, needs, method, p, s);
  if (two_pass) move_to_mean<T>(task.saved_mean, p, s);
  fold_all(how, x, products, threads, states);
  for (int order = 2; method & SS_METHOD_FAST && order <= how.orders.raw; ++order) central_from_raw(order, p, s);
  write_results(task, needs, needs, p, s);
  if (T* const weights = task.accumulated_weights) weights[0] = s.weight, weights[1] = s.weight_2;
  return SS_OK;
}

// Finds moments and matrices from the sums and cross-products that the task holds.
template <class T> i32 convert(const SSTask& task, u32 needs, i64 p) {
  const bool matrix = needs & MATRICES;
  States<T> states(p, 1, p, matrix, working_matrix<T>(task, needs, p));
  if (!states) return SS_ERR_NO_MEMORY;
  State<T>& s = states[0];
  const T* const weights = task.accumulated_weights;
  s.weight = weights ? weights[0] : T(integer(task, task.observation_count));
  s.weight_2 = weights ? weights[1] : s.weight;

  // Moments whose sum isn't there stay as they are.
  const u32 sums = needs | (present_arrays(task) & (CENTRAL_SUM_2 | CENTRAL_SUM_3 | CENTRAL_SUM_4));
  const u32 moments = needs & sums >> sums_above & MOMENTS;
  restore_moments(task, moments << sums_above, p, 0, s);
  if (matrix) restore_cross_product(task, needs, p, s);
  write_results(task, moments, needs, p, s);
  return SS_OK;
}

template <class T> i32 basic(SSTask* task, u64 estimates, u64 method, const SSServices* services) {
  if (!task) return SS_ERR_NULL_TASK;
  const int methods = std::popcount(method & (SS_METHOD_FAST | SS_METHOD_ONE_PASS | SS_METHOD_TWO_PASS));
  const bool from_sums = method & SS_METHOD_SUMS;
  if (methods > 1 || (methods == 0 && !from_sums)) return SS_ERR_METHOD;
  const u32 needs = find_needs(estimates, method);
  if (const i32 missing = check_arrays(*task, needs)) return missing;

  i64 storage = 0;
  if (from_sums) {
    if (!task->accumulated_weights && (!task->observation_count || task->weights)) return SS_ERR_ACCUMULATED_WEIGHTS;
  } else {
    if (!task->observation_count || integer(*task, task->observation_count) < 1) return SS_ERR_OBSERVATION_COUNT;
    if (!task->observations) return SS_ERR_OBSERVATIONS;
    if (!task->observation_storage) return SS_ERR_STORAGE_POINTER;
    storage = integer(*task, task->observation_storage);
    if (!(storage & (SS_STORAGE_ROWS | SS_STORAGE_COLUMNS))) return SS_ERR_STORAGE;
    if (method & SS_METHOD_TWO_PASS && !task->mean) return SS_ERR_MEAN;
  }
  for (Need what : {CROSS_PRODUCT, COVARIANCE, CORRELATION}) {
    if (needs & what && !matrix_storage(*task, what)) return SS_ERR_STORAGE_POINTER;
  }

  const i64 p = integer(*task, task->dimension);
  if (p < 1) return SS_ERR_DIMENSION;
  if (from_sums) return convert<T>(*task, needs, p);
  const bool rows = storage & SS_STORAGE_ROWS || p == 1;
  return compute<T>(*task, needs, method,
                    {task->observations, p, integer(*task, task->observation_count), rows, task->weights}, services);
}

}  // namespace

#define SS_DEFINE(P, T)                                                                       \
  i32 _kiv##P##SSBasic(SSTask* task, u64 estimates, u64 method, const SSServices* services) { \
    return basic<T>(task, estimates, method, services);                                       \
  }
SS_PRECISIONS(SS_DEFINE)
