// Means and covariances of groups of observations, and within all groups.
#include <numeric>

#include "statistics/basic/constants.h"
#include "statistics/basic/cross_products.h"
#include "statistics/basic/power_sums.h"
#include "statistics/basic/results.h"
#include "statistics/basic/states.h"
#include "statistics/order/variables.h"

namespace {

constexpr u64 any_pooled = SS_EST_POOLED_COVARIANCE | SS_EST_POOLED_MEAN;
constexpr u64 any_of_groups = SS_EST_GROUP_COVARIANCE | SS_EST_GROUP_MEANS;
constexpr u64 any_covariance = SS_EST_POOLED_COVARIANCE | SS_EST_GROUP_COVARIANCE;

i32 check(const SSTask& task, u64 estimates, u64 method) {
  if (!task.group_indices) return SS_ERR_GROUP_INDICES;
  if (estimates & any_pooled && !task.pooled_mean) return SS_ERR_POOLED_MEAN;
  if (estimates & SS_EST_POOLED_COVARIANCE) {
    if (!task.pooled_storage) return SS_ERR_STORAGE_POINTER;
    if (!task.pooled_covariance) return SS_ERR_POOLED_COVARIANCE;
  }
  if (estimates & any_of_groups) {
    if (!task.group_selection) return SS_ERR_GROUP_INDICES;
    if (!task.group_means) return SS_ERR_GROUP_MEANS;
  }
  if (estimates & SS_EST_GROUP_COVARIANCE) {
    if (!task.group_storage) return SS_ERR_STORAGE_POINTER;
    if (!task.group_covariances) return SS_ERR_GROUP_COVARIANCES;
  }
  return method & SS_METHOD_ONE_PASS ? SS_OK : SS_ERR_METHOD;
}

// One more than the largest group number, or an error. Groups between may be empty.
i64 count_groups(const SSTask& task, i64 n) {
  constexpr i64 beyond_memory = i64(1) << 48;  // and a size that can't overflow
  i64 count = 1;
  for (i64 j = 0; j < n; ++j) {
    const i64 group = integer(task, task.group_indices, j);
    if (group < 0) return SS_ERR_GROUP_INDEX_VALUE;
    if (group >= beyond_memory) return SS_ERR_NO_MEMORY;
    count = std::max(count, group + 1);
  }
  for (i64 group = 0; task.group_selection && group < count; ++group) {
    if (u64(integer(task, task.group_selection, group)) > 1) return SS_ERR_GROUP_INDEX_VALUE;
  }
  return count;
}

// The numbers of the observations, group after group.
class Groups {
  i64 *ends_, *members_;
  const Workspace workspace_;

 public:
  // By a counting sort.
  Groups(const SSTask& task, i64 n, i64 count) : workspace_(Array(ends_, count), Array(members_, n)) {
    if (!workspace_) return;
    auto group_of = [&](i64 j) { return integer(task, task.group_indices, j); };
    std::fill_n(ends_, count, 0);
    for (i64 j = 0; j < n; ++j) ++ends_[group_of(j)];
    std::exclusive_scan(ends_, ends_ + count, ends_, i64(0));
    for (i64 j = 0; j < n; ++j) members_[ends_[group_of(j)]++] = j;
  }
  explicit operator bool() const { return bool(workspace_); }

  const i64* begin(i64 group) const { return members_ + (group > 0 ? ends_[group - 1] : 0); }
  const i64* end(i64 group) const { return members_ + ends_[group]; }
};

// How many observations are gathered at a time. They shall stay in the cache while their products are formed.
i64 block_length(i64 p) {
  constexpr i64 values = 16 << 10, shortest = 16, longest = 1024;
  return std::clamp(values / p, shortest, longest);
}

// The values of constants or else the centre of the products, a block with its weights, and the room for its products.
i64 room_length(i64 p) { return p + block_length(p) * (p + 1) + cross_product_room(p, block_length(p)); }

// The selected variables among all of a task. Nothing is computed for others.
struct Selection {
  const i64* variables;
  i64 p, all;

  template <class T, class Value> void write(T* to, Value value) const {
    for (i64 i = 0; i < p; ++i) to[variables[i]] = T(value(i));
  }
};

// The observations of a task, and how they fall into groups.
template <class T> struct SSPldCovThreadContext {
  Observations<T> x;
  const Selection& selection;
  const Groups& groups;
  T weight_scale;  // keeps the squares of the weights in range; no result depends on it
  const i64 p = selection.p;

  // Calls f with all observations of a group, a block at a time, gathered in rows of type M.
  template <class M, class F> void for_blocks(i64 group, M* room, const F& f) const {
    M* const weights = x.weights ? room + block_length(p) * p : nullptr;
    const i64* const end = groups.end(group);
    for (const i64 *first = groups.begin(group), *next; first < end; first = next) {
      next = std::min(first + block_length(p), end);
      const i64 count = next - first;
      for (i64 i = 0; i < p; ++i) {
        const Series<const T> from(x.x, x.rows, x.p, x.n, selection.variables[i]);
        for (i64 j = 0; j < count; ++j) room[i * count + j] = from[first[j]];
      }
      for (i64 j = 0; weights && j < count; ++j) weights[j] = x.weights[first[j]] * weight_scale;
      f(Observations<M>{room, p, count, true, weights});
    }
  }

  // Finds a group's mean, and then the cross-products about it.
  template <class S, class M> void _vSSPldCovThreader(i64 group, State<S, M>& s) const {
    M *const centre = s.matrix_room, *const gathered = centre + p;
    M* const constant_values = centre;  // in its place until the mean is known
    M* const room = gathered + block_length(p) * (p + 1);
    s.weight = s.weight_2 = 0;
    std::fill_n(s.mean(), p, S(0));
    Constants<M> constants(constant_values, p);
    bool is_first = true;
    for_blocks(group, gathered, [&](const Observations<M>& block) {
      fold_fast(block, 0, block.n, {1, 1}, s);
      if (std::exchange(is_first, false)) constants.begin(block, [](i64, M value) { return value; });
      constants.check(block, 0, 1);
    });
    constants.correct(s, false);
    if (!s.cross_product) return;
    std::copy_n(s.mean(), p, centre);
    s.clear_cross_product(p);
    for_blocks(group, gathered, [&](const Observations<M>& block) {
      add_cross_products(block, 0, block.n, centre, room, s.cross_product);
    });
  }
};

template <class T> T weight_scale(const Observations<T>& x) {
  const T largest = x.weights ? largest_size(x.weights, x.n) : T(1);
  return is_moderate_weight<T>(largest) ? T(1) : scale_to_one(largest);
}

// Writes the selected variables' covariances. In a packed matrix they stand without gaps.
template <class T, class S>
void _vSSPldCovSaveCov(const Selection& selection, const S* products, S factor, T* covariance, i64 form) {
  const auto [variables, p, all] = selection;
  const bool full = matrix_form(form) == SS_MATRIX_FULL;
  SymmetricMatrix<T> matrix(covariance, full ? all : p, form);
  for_lower_triangle(p, [&](i64 i, i64 j) {
    matrix.set(full ? variables[i] : i, full ? variables[j] : j, T(factor * products[i * p + j]));
  });
}

// Writes the results of a group that stand at some place among those of all groups. Without weight they are NaNs.
template <class T, class State>
void write_group(const SSTask& task, u64 estimates, i64 place, const Selection& selection, const State& s) {
  const i64 all = selection.all;
  const auto mean_factor = s.weight / s.weight;
  selection.write(static_cast<T*>(task.group_means) + place * all, [&](i64 i) { return mean_factor * s.mean()[i]; });
  if (!(estimates & SS_EST_GROUP_COVARIANCE)) return;
  const i64 form = integer(task, task.group_storage),
            size = matrix_form(form) == SS_MATRIX_FULL ? all * all : packed_size(all);
  using M = typename State::MatrixValue;
  _vSSPldCovSaveCov<T>(selection, s.cross_product, M(1 / divisor<T>(s)),
                       static_cast<T*>(task.group_covariances) + place * size, form);
}

// Finds the results of each group, and adds the groups up in their order.
template <class State, class T>
i32 pool(const SSTask& task, u64 estimates, const Observations<T>& x, i64 count, const SSServices* services) {
  using S = typename State::Value;
  using M = typename State::MatrixValue;
  i64* variables;
  const Workspace list(Array(variables, x.p));
  if (!list) return SS_ERR_NO_MEMORY;
  const Selection selection{variables, list_selected(task, variables), x.p};
  const i64 p = selection.p;
  if (p == 0) return SS_OK;
  constexpr i64 fewest_threaded_variables = 11;
  const Threads threads(services, x.p >= fewest_threaded_variables ? count : 1);
  const Groups groups(task, x.n, count);
  const States<State> states(p, threads.count() + 1, estimates & any_covariance, room_length(p), nullptr);
  if (!groups || !states) return SS_ERR_NO_MEMORY;
  const SSPldCovThreadContext<T> grouped{x, selection, groups, weight_scale(x)};
  S* const sums = states[threads.count()].mean();
  M* const products = states[threads.count()].cross_product;
  std::fill_n(sums, p, S(0));
  if (products) std::fill_n(products, p * p, M(0));
  S sum_of_weights = 0, sum_of_divisors = 0;
  i64 place = 0;

  threads.for_each_ordered(
      count, [&](i64 group, i64 thread) { grouped._vSSPldCovThreader(group, states[thread]); },
      [&](i64 group, i64 thread) {
        const State& s = states[thread];
        if (estimates & any_of_groups && integer(task, task.group_selection, group)) {
          write_group<T>(task, estimates, place++, selection, s);
        }
        if (s.weight == 0) return;
        for (i64 i = 0; i < p; ++i) sums[i] += s.weight * s.mean()[i];
        for (i64 i = 0; products && i < p * p; ++i) products[i] += s.cross_product[i];
        sum_of_weights += s.weight;
        sum_of_divisors += divisor<T>(s);
      });

  // mean = sum of W_g mean_g / sum of W_g, covariance = sum of C_g / sum of (W_g - W2_g / W_g)
  if (estimates & any_pooled) {
    const S factor = 1 / sum_of_weights;
    selection.write<T>(task.pooled_mean, [&](i64 i) { return factor * sums[i]; });
  }
  if (estimates & SS_EST_POOLED_COVARIANCE) {
    _vSSPldCovSaveCov<T>(selection, products, M(1 / sum_of_divisors), task.pooled_covariance,
                         integer(task, task.pooled_storage));
  }
  return SS_OK;
}

template <class T> i32 pooled_covariance(const SSTask* task, u64 estimates, u64 method, const SSServices* services) {
  using enum Check;
  if (const i32 status = check_observations(task, {count_or_zero, dimension, values, storage_pointer, storage_bit})) {
    return status;
  }
  if (const i32 status = check(*task, estimates, method)) return status;
  const Observations<T> x = observations_of<T>(*task, task->weights);
  const i64 groups = count_groups(*task, x.n);
  if (groups < 0) return i32(groups);
  auto pool_with = [&](auto state) { return pool<decltype(state)>(*task, estimates, x, groups, services); };
  if (x.n > longest_sum<T>) return pool_with(State<double>());
  if (x.n > longest_sum_of_powers<T>) return pool_with(State<double, T>());
  return pool_with(State<T>());
}

}  // namespace

#define SS_DEFINE(P, T)                                                                                  \
  i32 _kiv##P##SSPooledCovariance(SSTask* task, u64 estimates, u64 method, const SSServices* services) { \
    return pooled_covariance<T>(task, estimates, method, services);                                      \
  }
SS_PRECISIONS(SS_DEFINE)
