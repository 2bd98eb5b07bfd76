// The entries of basic statistics.
#include <optional>

#include "statistics/basic/constants.h"
#include "statistics/basic/continuation.h"
#include "statistics/basic/merge.h"
#include "statistics/basic/power_sums.h"
#include "statistics/basic/results.h"
#include "statistics/basic/selected_variables.h"
#include "statistics/basic/states.h"
#include "statistics/one_pass/one_pass.h"
#include "statistics/task/checks.h"

namespace {

Orders choose_orders(u64 method, SSBasicNeedMask needs) {
  const int raw = highest_raw(needs);
  if (method & SS_METHOD_FAST) return {raw, 1};
  const int central = highest_central(needs);
  if (method & SS_METHOD_TWO_PASS) return raw > 1 ? Orders{4, 4, true} : Orders{1, std::max(central, 2), true};
  return std::max(raw, central) > 2 ? Orders{4, 4} : raw == 2 ? Orders{2, 2} : Orders{1, central};
}

template <class T, class State> SSBasicKernel<T, State>* choose_kernel(u64 method, SSBasicNeedMask needs) {
  if constexpr (std::is_same_v<typename State::Value, T>) {  // the one-pass method has no wider sums
    if (method & SS_METHOD_ONE_PASS) return fold_one_pass<T>;
  }
  if (kind_of_call(needs, method) == TWO_PASS_MATRICES) return fold_distances<T, State>;
  return method & SS_METHOD_FAST ? fold_fast<T, State> : fold_two_pass<T, State>;
}

// How many threads pay. Each needs some work, and more observations if it has a matrix of its own to add to the others.
template <class T> i64 useful_threads(const Observations<T>& x, bool matrix) {
  constexpr i64 least_steps = 8192;
  const i64 least_observations = matrix ? 256 : 16;
  const i64 values = x.p * x.n, by_size = std::min((matrix ? x.p : 1) * values / least_steps, x.n / least_observations);
  if (!matrix) return by_size;
  // Their matrices may take as much room as the observations, or this many values.
  constexpr i64 free_room = 1 << 25;
  return std::min(by_size, 1 + std::max(values, free_room) / (x.p * x.p));
}

// The most floats that the one-pass method takes at a time. It rounds the mean with each, which would add 0.6 % to the
// variance of two million weighted values of N(20000, 1). Negative weights may cancel where parts meet, so they get as
// few of these as sums allow.
template <class T> i64 longest_part(const Observations<T>& x, u64 method) {
  constexpr i64 longest = 512;
  if (sizeof(T) == 8 || !(method & SS_METHOD_ONE_PASS) || x.n <= longest) return longest_sum<T>;
  Register<T> least{};
  if (x.weights) for_elements<T>(x.n, [&](auto at) { least = min(least, at.load(x.weights)); });
  return bits(least < 0) ? longest_sum<T> : longest;
}

// How many observations are folded at a time when their cross-products are formed too: as many as stay in the second
// cache, but enough for BLAS to run at its speed.
template <class T> i64 block_length(const Observations<T>& x) {
  constexpr i64 bytes = 256 << 10, fewest = 64;
  const i64 bytes_each = i64(sizeof(T)) * x.p * (x.weights ? 2 : 1);
  return std::min(std::max(bytes / bytes_each, fewest), x.n);
}

// The matrix that holds the cross-products meanwhile, if it can.
template <class T> T* working_matrix(const SSTask& task, SSBasicNeedMask needs, i64 p) {
  if (!(needs & MATRICES)) return nullptr;
  const SymmetricMatrix<T> matrix = matrix_of<T>(task, main_matrix(needs), p);
  return matrix.is_full() && !task.variable_selection ? matrix.data() : nullptr;
}

// The state's weights are the caller's over `unit`.
template <class T, class State>
void write_results(const SSTask& task, SSBasicNeedMask moments, SSBasicNeedMask needs, i64 p, const State& s, T unit) {
  write_moments<T>(task, moments, p, s, unit);
  write_shape<T>(task, needs, p);
  write_matrices<T>(task, needs, p, s, unit);
}

// Adds observations to the earlier results. These are the steps of run(), with the numbers of a fast call for the
// variance that adds {2, 4, 9} to {1, 2, 6}:
//
//   1. take up the earlier observations                                 3, with mean 3 and mean square 41/3
//   2. note which variables may be constant
//   3. two-pass: move the earlier central sums to the mean that is given
//   4. fold the new observations, each thread its share, and merge      6, with mean 4 and mean square 142/6
//   5. if the weights are extreme, repeat 1, 3 and 4 with weights near 1
//   6. fast: find central sums from raw moments                         6 (142/6 - 4^2) = 46
//   7. give constant variables their exact mean, and central sums of 0
//   8. write the results, and what the next call needs                  the variance 46/5
//
// If Part isn't Total, step 4 folds the observations in parts of limited length.
template <class T, class Total, class Part = Total> class Accumulation {
  static constexpr bool in_parts = !std::is_same_v<Total, Part>;
  using Matrix = typename Total::MatrixValue;

  const SSTask& task_;
  const SSBasicNeedMask needs_;
  Observations<T> x_;
  const Continuation<T>& earlier_;
  const Threads& threads_;
  const Orders orders_;
  const i64 longest_part_;
  SSBasicKernel<T, Part>* const kernel_;
  const bool is_fast_, has_matrix_, separate_products_;  // the last: the kernel forms no cross-products
  const T* const given_mean_;                            // or null
  const i64 parts_at_once_;                              // of one variable, by the one-pass method
  T scale_ = 1;                                          // x's weights are the caller's times this
  const States<Total> totals_;                           // one for each thread
  const std::conditional_t<in_parts, States<Part>, NoStates> parts_;
  Buffer<T, 64> constant_values_;
  Constants<T> constants_;
  std::optional<Scratch> scaled_weights_;

  bool can_take_parts_side_by_side() const {
    return !x_.weights && !has_matrix_ && x_.is_faster_side_by_side(x_.n / threads_.count(), longest_part_);
  }

  // The values that cross-products take to work in.
  i64 matrix_room() const {
    if (!has_matrix_) return 0;
    return separate_products_ ? x_.p + cross_product_room(x_.p, block_length(x_)) : one_pass_room(x_.p);
  }

  // The result that can hold the cross-products meanwhile, or null. It must stay as it is if the call may start again.
  Matrix* matrix_in_place() const {
    if constexpr (in_parts) return nullptr;
    return x_.weights ? nullptr : working_matrix<Matrix>(task_, needs_, x_.p);
  }

  template <class State> void clear(State& s) const {
    s.clear_moments(x_.p, given_mean_);
    s.clear_cross_product(x_.p);
  }

  // Folds observations and their cross-products. These are summed about a centre near the mean, which is known only in
  // the end.
  void fold_with_products(i64 first, i64 end, Part& s) const {
    T* const centre = s.matrix_room;
    std::copy_n(s.mean(), x_.p, centre);
    const i64 block = block_length(x_);
    for (i64 i = first, next; i < end; i = next) {
      next = std::min(i + block, end);
      const bool was_empty = s.weight == 0 && s.weight_2 == 0;  // W alone may cancel, W2 alone underflow
      kernel_(x_, i, next, orders_, s);
      if (was_empty) std::copy_n(s.mean(), x_.p, centre);
      add_cross_products(x_, i, next, centre, centre + x_.p, s.cross_product);
    }
    // C about the mean = C about the centre - W d d', with d = centre - mean
    T* const d = centre;
    for (i64 i = 0; i < x_.p; ++i) d[i] = T(centre[i] - s.mean()[i]);
    add_product(s.cross_product, x_.p, T(-s.weight), d);
  }

  void fold(i64 first, i64 end, Part& s) const {
    separate_products_ ? fold_with_products(first, end, s) : kernel_(x_, first, end, orders_, s);
  }

  // Folds `count` parts of each variable side by side, as if each were a variable.
  void fold_side_by_side(i64 first, i64 count, i64 length, Part& part, Total& total) const {
    Total one;
    const T* const given_mean = nullptr;  // the two-pass method has no parts without matrices
    for (i64 i = 0; i < x_.p; ++i) {
      one = total.variable(i);
      part.clear_moments(parts_at_once_, given_mean);
      kernel_({x_.x + i * x_.n + first, count, length, true, nullptr}, 0, length, orders_, part);
      for (i64 k = 0; k < count; ++k) merge(part.variable(k), 1, orders_, one);
    }
    total.weight = one.weight;
    total.weight_2 = one.weight_2;
  }

  // In parts of about equal length, each of which starts from nothing. Those that are longer by one come last.
  void fold_in_parts(i64 first, i64 end, Part& part, Total& total) const {
    for (i64 parts = (end - first - 1) / longest_part_ + 1, count = 1; parts > 0; parts -= count) {
      const i64 length = (end - first) / parts, longer = (end - first) % parts;
      if (parts_at_once_ > 1) {
        count = std::min(parts - longer, parts_at_once_);
        fold_side_by_side(first, count, length, part, total);
      } else {
        clear(part);
        fold(first, first + length, part);
        merge(part, x_.p, orders_, total);
      }
      first += count * length;
    }
  }

  // Each thread folds its share into a total, and the first gets them all.
  void fold_all() const {
    threads_.on_each([&](i64 thread) {
      if (thread > 0) clear(totals_[thread]);
      const auto [first, end] = x_.share(thread, threads_.count());
      if constexpr (in_parts) {
        fold_in_parts(first, end, parts_[thread], totals_[thread]);
      } else {
        fold(first, end, totals_[thread]);
      }
    });
    for (i64 i = 1; i < threads_.count(); ++i) merge(totals_[i], x_.p, orders_, totals_[0]);
  }

  // Powers of huge or tiny weights leave the range. Then all is done once more, with weights near 1. For orders 3 and 4
  // the one-pass method forms powers of the first weights alone, which are as small as the average.
  i32 repeat_if_weights_are_extreme() {
    Total& total = totals_[0];
    const bool has_small_sums = orders_.central == 4 && !given_mean_;
    const double least_sum = has_small_sums ? double(total.weight) / double(x_.n) : double(total.weight);
    if (!x_.weights || (is_moderate_weight<T>(total.weight) && is_moderate_weight<T>(least_sum))) return SS_OK;
    scale_ = scale_to_one(std::max(largest_size(x_.weights, x_.n), earlier_.weights().sum));
    if (scale_ == 1) return SS_OK;
    if (!scaled_weights_.emplace(x_.n * sizeof(T))) return SS_ERR_NO_MEMORY;
    T* const scaled = scaled_weights_->as<T>();
    std::transform(x_.weights, x_.weights + x_.n, scaled, [=, this](T w) { return w * scale_; });
    x_.weights = scaled;
    earlier_.restore(total);
    earlier_.move_to_given_mean(total);
    total.scale_weights(x_.p, scale_);
    fold_all();
    return SS_OK;
  }

 public:
  Accumulation(const SSTask& task, SSBasicNeedMask needs, u64 method, const Observations<T>& x,
               const Continuation<T>& earlier, const Threads& threads, Orders orders, i64 longest_part)
      : task_(task),
        needs_(needs),
        x_(x),
        earlier_(earlier),
        threads_(threads),
        orders_(orders),
        longest_part_(longest_part),
        kernel_(choose_kernel<T, Part>(method, needs)),
        is_fast_(method & SS_METHOD_FAST),
        has_matrix_(needs & MATRICES),
        separate_products_(has_matrix_ && !(method & SS_METHOD_ONE_PASS)),
        given_mean_(method & SS_METHOD_TWO_PASS ? task.mean : SSArray()),
        parts_at_once_(can_take_parts_side_by_side() ? one_pass_registers * Lanes<T>::count : 1),
        totals_(x.p, threads.count(), has_matrix_, in_parts ? x.p : matrix_room(), matrix_in_place()),
        parts_(std::max(x.p, parts_at_once_), threads.count(), has_matrix_, matrix_room(), nullptr),
        constant_values_(x.p),
        constants_(constant_values_.data(), x.p) {}

  // Writes the results. None changes before all memory is there, so that a call that fails can be repeated.
  i32 run() {
    if (!totals_ || !parts_ || !constant_values_.data() || !earlier_.reserve()) return SS_ERR_NO_MEMORY;
    Total& total = totals_[0];
    earlier_.restore(total);
    constants_.begin(x_, [&](i64 i, T next) { return earlier_.constant_so_far(i, next, total); });
    earlier_.move_to_given_mean(total);
    fold_all();
    if (const i32 status = repeat_if_weights_are_extreme()) return status;
    for (int order = 2; is_fast_ && order <= orders_.raw; ++order) central_from_raw(order, x_.p, total);
    if (constants_.may_have(total, x_.n, given_mean_ != nullptr)) {
      threads_.on_each([&](i64 thread) { constants_.check(x_, thread, threads_.count()); });
      constants_.correct(total, given_mean_ != nullptr);
    }
    write_results<T>(task_, needs_, needs_, x_.p, total, 1 / scale_);
    earlier_.leave(x_, total, scale_, constants_);
    return SS_OK;
  }
};

template <class T>
i32 compute(SSTask& task, SSBasicNeedMask requested, u64 method, const Observations<T>& x, const SSServices* services) {
  const SSBasicNeedMask needs = requested | (method & SS_METHOD_ONE_PASS ? lower_orders(task, requested) : 0);
  // The copy of the selected variables may take gigabytes. Without memory for it, all variables are computed.
  if (SelectedVariables<T>::pay(task, x, needs)) {
    const T* const given_mean = method & SS_METHOD_TWO_PASS ? task.mean : SSArray();
    SelectedVariables<T> selected(task, x, needs, given_mean, services);
    SSTask& small_task = selected.small_task();
    if (selected &&
        compute<T>(small_task, needs, method, observations_of<T>(small_task, x.weights), services) == SS_OK) {
      selected.write_results();
      return SS_OK;
    }
  }
  const Continuation<T> earlier(task, needs, method, x.p);
  if (const i32 status = earlier.check()) return status;
  const Threads threads(services, useful_threads(x, needs & MATRICES));

  const Orders orders = choose_orders(method, needs);
  const i64 longest = longest_part(x, method), share = x.n / threads.count();
  auto run_with = [&](auto... states) {
    return Accumulation<T, decltype(states)...>(task, needs, method, x, earlier, threads, orders, longest).run();
  };
  if constexpr (sizeof(T) == 4) {
    // Long series of floats are summed up as doubles. An unweighted first call on one thread takes them so:
    //
    //   one-pass          up to 512        State<float>
    //                     more             State<double>, from parts that are each a State<float>
    //   fast, two-pass    up to 256        State<float>
    //                     more             State<double, float>
    //     with matrices   more than 8192   State<double>, from parts that are each a State<double, float>
    const double count = earlier.weights().count() + double(share);
    const bool is_long = share > longest || count >= double(longest_sum<T>) + 1;
    if (method & SS_METHOD_ONE_PASS) return is_long ? run_with(State<double>(), State<T>()) : run_with(State<T>());
    if (is_long && needs & MATRICES) return run_with(State<double>(), State<double, T>());
    if (count >= double(longest_sum_of_powers<T>) + 1) return run_with(State<double, T>());
  }
  return run_with(State<T>());
}

// Finds moments and matrices from the sums and cross-products that the task holds.
template <class T> i32 convert(const SSTask& task, SSBasicNeedMask needs, i64 p) {
  const T* const weights = task.accumulated_weights;
  if (!weights && observation_count(task) < 1) return SS_ERR_OBSERVATION_COUNT;
  const bool matrix = needs & MATRICES, has_variances = matrix || needs & CENTRAL_MOMENT_2;
  if (weights && weights[0] > 0 && has_variances && has_lost_squares(weights[0], weights[1])) {
    return SS_ERR_ACCUMULATED_WEIGHTS;
  }
  // Covariances or correlations may take the place of the cross-products, which aren't written back then.
  auto replaces_products = [&](Need what) {
    return needs & what && array_of<T>(task, what) == array_of<T>(task, CROSS_PRODUCT);
  };
  const bool are_replaced = replaces_products(COVARIANCE) || replaces_products(CORRELATION);
  const States<State<T>> states(p, 1, matrix, p, are_replaced ? nullptr : working_matrix<T>(task, needs, p));
  if (!states) return SS_ERR_NO_MEMORY;
  State<T>& s = states[0];
  s.weight = weights ? weights[0] : T(observation_count(task));
  s.weight_2 = weights ? weights[1] : s.weight;

  // Moments whose sum isn't there stay as they are. A central sum counts also if only a shape needs its moment.
  SSBasicNeedMask moments = 0, sums = 0;
  auto take_if = [&](bool has_sum, Moment which) {
    if (!has_sum || !(needs & which.moment)) return;
    moments |= which.moment;
    sums |= which.sum;
  };
  for (Moment raw : raw_moments) take_if(needs & raw.sum, raw);
  for (Moment central : central_moments) take_if(array_of<T>(task, central.sum) != nullptr, central);
  restore_moments<T>(task, sums, p, s);
  if (matrix) restore_cross_product<T>(task, needs, p, s);
  write_results<T>(task, moments, are_replaced ? needs & ~CROSS_PRODUCT : needs, p, s, T(1));
  return SS_OK;
}

template <class T> i32 basic(SSTask* task, u64 estimates, u64 method, const SSServices* services) {
  if (!task) return SS_ERR_NULL_TASK;
  const int methods = std::popcount(method & (SS_METHOD_FAST | SS_METHOD_ONE_PASS | SS_METHOD_TWO_PASS));
  const bool from_sums = method & SS_METHOD_SUMS;
  if (methods > 1 || (methods == 0 && !from_sums)) return SS_ERR_METHOD;
  const SSBasicNeedMask needs = find_needs(estimates, method);
  if (const i32 missing = _vSSBasicArraysCheck(*task, needs)) return missing;

  if (from_sums) {
    if (!task->accumulated_weights && (!task->observation_count || task->weights)) return SS_ERR_ACCUMULATED_WEIGHTS;
  } else {
    using enum Check;
    if (const i32 status = check_observations(task, {count, values, storage_pointer, storage_bit})) return status;
    if (method & SS_METHOD_TWO_PASS && !task->mean) return SS_ERR_MEAN;
  }
  for (Need what : {CROSS_PRODUCT, COVARIANCE, CORRELATION}) {
    if (needs & what && !matrix_storage(*task, what)) return SS_ERR_STORAGE_POINTER;
  }

  if (const i32 status = check_observations(task, {Check::dimension})) return status;
  if (from_sums) return convert<T>(*task, needs, variable_count(*task));
  return compute<T>(*task, needs, method, observations_of<T>(*task, task->weights), services);
}

}  // namespace

#define SS_DEFINE(P, T)                                                                       \
  i32 _kiv##P##SSBasic(SSTask* task, u64 estimates, u64 method, const SSServices* services) { \
    return basic<T>(task, estimates, method, services);                                       \
  }
SS_PRECISIONS(SS_DEFINE)
