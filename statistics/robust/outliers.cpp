// BACON, the "blocked adaptive computationally efficient outlier nominators" of Billor, Hadi and Velleman. A basic
// subset of the observations, taken to be free of outliers, grows until its size hardly changes. The results are the
// weights of its members, and 0 for the others.
//
// Of 6 7 8 8 9 10 10 10 10 10 11 12 12 13 14 30, the five nearest to the median are all 10, so 9 and 11 join at once:
//
//   first search    9 to 11                         grows no further, and has no majority
//   second search   8 to 12    7 to 13    6 to 14   grows no further: 30 is an outlier
#include <algorithm>
#include <bit>
#include <cmath>

#include "qor/ss_primitives.h"
#include "statistics/registers.h"
#include "statistics/robust/constant_variables.h"
#include "statistics/robust/mahalanobis.h"
#include "statistics/task/checks.h"
#include "statistics/workspace.h"

namespace {

// The sizes of the basic subset, for each variable: it starts with the first, and must end above the second.
constexpr i64 first_size_factor = 5, least_size_factor = 4;
constexpr int free_iterations = 50;  // after these, a subset that shrinks gets no new members

// The defaults, or what the task gives in their place if that is in range.
template <class T> struct Parameters {
  bool starts_from_mean = false;  // or from the medians
  T alpha = T(0.05), least_change = T(0.005);

  explicit Parameters(const SSTask& task) {
    const T* const given = task.outlier_params;
    if (!given || !task.outlier_param_count || integer(task, task.outlier_param_count) != 3) return;
    starts_from_mean = std::trunc(given[0]) == SS_BACON_INIT_MAHALANOBIS;
    if (!(given[1] > 1 || given[1] < 0)) alpha = given[1];
    if (!(given[2] <= 0)) least_change = given[2];
  }
};

i32 check(const SSTask* task, u64 method) {
  using enum Check;
  if (const i32 status = check_observations(task, {dimension})) return status;
  if (observation_count(*task) / first_size_factor < variable_count(*task)) return SS_ERR_OBSERVATION_COUNT;
  if (const i32 status = check_observations(task, {storage_code})) return status;
  if (!task->outlier_weights) return SS_ERR_OUTLIER_WEIGHTS;
  if (!(method & SS_METHOD_BACON)) return SS_ERR_METHOD;
  return check_observations(task, {values});
}

template <class T> struct Candidate {
  i64 observation;
  T distance;

  bool operator<(const Candidate& other) const { return distance < other.distance; }
};

// Lists the `count` observations that have the least distances.
template <class T> void list_nearest(const T* distances, i64 n, Candidate<T>* list, i64 count) {
  Candidate<T>* farthest = list;
  T limit = 0;
  for (i64 i = 0; i < count; ++i) {
    list[i] = {i, distances[i]};
    if (distances[i] > limit) {
      farthest = list + i;
      limit = distances[i];
    }
  }
  for (i64 i = count; i < n; ++i) {
    if (!(distances[i] < limit)) continue;
    *farthest = {i, distances[i]};
    farthest = std::max_element(list, list + count);
    limit = farthest->distance;
  }
}

template <class T> void find_euclidean_distances(const Observations<T>& x, const T* centre, T* distances) {
  for_elements<T>(x.n, [&](auto at) {
    Register<T> sum{};
    for (i64 i = 0; i < x.p; ++i) {
      const Register<T> d = x.load(i, at) - all(centre[i]);
      sum = fma(d, d, sum);
    }
    at.store(distances, sqrt(sum));
  });
}

// How near the members of the next subset must lie: below (c_hr + c_np) chi, where chi^2 is the chi-square quantile at
// 1 - alpha, and for a subset of size r, with h = (n + p + 1) / 2:
//   c_hr = max(0, (h - r) / (h + r)),  c_np = 1 + (p + 1) / (n - p) + 2 / (n - 1 - 3 p)
template <class T> class Limit {
  const T h_, c_np_, chi_;

 public:
  Limit(T p, T n, T alpha)
      : h_(std::fma(T(0.5), n + p, T(0.5))),
        c_np_(((p + 1) / (n - p) + 1) + 2 / std::fma(p, T(-3), n - 1)),
        chi_(T(std::sqrt(double(T(__kivdChi2ICDF(double(p), 1 - double(alpha))))))) {}

  T of_subset(T r) const { return (std::max((h_ - r) / (h_ + r), T(0)) + c_np_) * chi_; }
};

template <class T> class Bacon {
  const Observations<T> x_;
  Parameters<T> parameters_;
  const SSServices* const services_;
  T* const weights_;  // the results: those of the subset's members, and 0 for the others

  const i64 n_ = x_.weights ? x_.n - std::count(x_.weights, x_.weights + x_.n, T(0)) : x_.n;  // those that count
  const i64 first_size_ = std::min(first_size_factor * x_.p, n_);
  // If fewer than 5 p observations have weight, the sizes make up for the others.
  const i64 lacking_ = first_size_factor * x_.p - first_size_;
  const Limit<T> limit_{T(x_.p), T(n_ + lacking_), parameters_.alpha};
  const Threads threads_ = distance_threads(x_, services_);
  T *rooms_, *distances_, *centre_, *matrix_;
  bool *is_constant_, *has_varied_;  // each variable, among the members: now, and in the search so far
  Candidate<T>* list_;
  const Workspace workspace_;
  i64 size_ = 0;            // of the subset
  bool has_ridge_ = false;  // of the matrix that was inverted last

  T weight(i64 i) const { return x_.weights ? x_.weights[i] : T(1); }

  // The mean and covariance of the observations under these weights.
  i32 estimate(const T* weights) {
    return find_covariance<T>(x_.with_weights(weights), SS_METHOD_ONE_PASS, centre_, matrix_, nullptr, services_);
  }

  // Of all observations, by the mean and covariance estimated last.
  i32 find_mahalanobis_distances() {
    if (const i32 status = invert_covariance(x_.p, is_constant_, matrix_, &has_ridge_)) return status;
    find_distances<T>(x_, {centre_, matrix_}, threads_, rooms_, distances_);
    return SS_OK;
  }

  // From the mean or the medians. An outlier may be so large that the covariance of all observations is no number. It
  // doesn't harm the medians.
  i32 find_first_distances() {
    if (parameters_.starts_from_mean) {
      find_constants(x_, is_constant_);
      if (const i32 status = estimate(x_.weights)) return status;
      const bool is_finite = std::all_of(matrix_, matrix_ + x_.p * x_.p, [](T c) { return std::isfinite(c); });
      if (is_finite) return find_mahalanobis_distances();
    }
    parameters_.starts_from_mean = false;
    if (const i32 status = find_medians(x_, centre_, services_)) return status;
    find_euclidean_distances(x_, centre_, distances_);
    return SS_OK;
  }

  // Makes members of all that have one of these weights and are near enough.
  template <class IsNear> void choose(const T* weights, IsNear is_near) {
    size_ = 0;
    for_elements<T>(x_.n, [&](auto at) {
      const Register<T> weight = weights ? at.load(weights) : all(T(1));
      const auto is_member = is_near(at.load(distances_)) & (weight != 0);
      at.store(weights_, is_member ? weight : Register<T>{});
      size_ += std::popcount(bits(is_member) & ((1u << at.live) - 1));
    });
  }

  // How much farther from the medians others can seem that are as near as observation j: 21.2 and 21.4 lie equally far
  // from 21.3, but for the rounding errors of these three. Where it has the median itself, there are none.
  T rounding_error(i64 j) const {
    T error = 0;
    for (i64 i = 0; i < x_.p; ++i) {
      const T x = x_(i, j), median = centre_[i];
      if (x != median) error = std::max(error, std::numeric_limits<T>::epsilon() * (std::abs(x) + std::abs(median)));
    }
    return error;
  }

  void choose_up_to(T limit) {
    const i64 last = std::find(distances_, distances_ + x_.n, limit) - distances_;
    const T farthest = parameters_.starts_from_mean ? limit : limit + rounding_error(last);
    choose(x_.weights, [=](Register<T> distance) { return distance <= farthest; });
  }

  // Makes members of the nearest observations: of first_size_ just as many, of more also those that are as near as the
  // last one.
  i32 choose_nearest(i64 size) {
    if (size == first_size_) {
      list_nearest(distances_, x_.n, list_, size);
      std::fill_n(weights_, x_.n, T(0));
      for (i64 k = 0; k < size; ++k) weights_[list_[k].observation] = weight(list_[k].observation);
      size_ = size;
      return SS_OK;
    }
    T* sorted;
    const Workspace workspace(Array(sorted, x_.n));
    if (!workspace) return SS_ERR_NO_MEMORY;
    std::copy_n(distances_, x_.n, sorted);
    choose_up_to(by_precision<T>(__kivsQSortSelect, __kivdQSortSelect)(x_.n, sorted, size - 1));
    return SS_OK;
  }

  // The first subset: the nearest observations. In rounded data these may all be the same, and a subset without spread
  // could never grow: it takes in those at the next distance too.
  i32 choose_first(i64 size) {
    if (const i32 status = find_first_distances()) return status;
    for (i64 j = 0; j < x_.n; ++j) {
      distances_[j] = weight(j) == 0 ? std::numeric_limits<T>::infinity() : infinite_if_nan(distances_[j]);
    }
    if (const i32 status = choose_nearest(size)) return status;
    const Observations<T> members = x_.with_weights(weights_);
    if (!are_equal(members)) return SS_OK;
    const T distance = distances_[next_weighted(members, 0)];
    T next = std::numeric_limits<T>::infinity();
    for (i64 j = 0; j < x_.n; ++j) {
      if (distances_[j] > distance) next = std::min(next, distances_[j]);
    }
    if (std::isfinite(next)) choose_up_to(next);
    return SS_OK;
  }

  // Lets a first subset of this size grow.
  //
  // Where totals follow from their parts, a subset without wrong totals has a singular covariance. The ridge that this
  // gets lets the wrong ones in. Without a ridge they leave again, and so on for ever, unless nobody joins any more.
  // The search could also end just after they came in, so members that a ridge let in last are judged once more. So are
  // those among whom a variable varies for the first time, as it hasn't judged anybody yet.
  i32 search(i64 first_size) {
    if (const i32 status = choose_first(first_size)) return status;
    std::fill_n(has_varied_, x_.p, false);
    find_constants(x_.with_weights(weights_), is_constant_);
    const T* candidates = x_.weights;  // or weights_, when nobody joins any more
    for (int iteration = 0;; ++iteration) {
      if (const i32 status = estimate(weights_)) return status;
      if (const i32 status = find_mahalanobis_distances()) return status;
      // A variable that has always been the same in all members tells nothing yet. In one where they come to agree, the
      // others are outliers.
      for (i64 i = 0; i < x_.p; ++i) {
        if (is_constant_[i] && has_varied_[i]) put_others_beyond(x_, i, centre_[i], distances_);
        has_varied_[i] |= !is_constant_[i];
      }
      const T r = T(size_), limit = limit_.of_subset(r);
      choose(candidates, [=](Register<T> distance) { return distance < limit; });
      find_constants(x_.with_weights(weights_), is_constant_);
      bool are_judged = true;
      for (i64 i = 0; i < x_.p; ++i) are_judged &= is_constant_[i] || has_varied_[i];
      const bool has_settled = are_judged && (size_ >= n_ || !(std::abs(T(size_) - r) / r >= parameters_.least_change));
      if (size_ == 0 || (has_settled && (!has_ridge_ || candidates == weights_))) break;
      if (has_settled || (iteration >= free_iterations && T(size_) < r)) candidates = weights_;
    }
    return size_ + lacking_ > least_size_factor * x_.p ? SS_OK : SS_ERR_TOO_FEW_INLIERS;
  }

 public:
  Bacon(const SSTask& task, T* results, const SSServices* services)
      : x_(observations_of<T>(task, task.weights)),
        parameters_(task),
        services_(services),
        weights_(results),
        workspace_(Array(rooms_, threads_.count() * good_room<T>(x_.p)), Array(distances_, x_.n), Array(centre_, x_.p),
                   Array(matrix_, x_.p * x_.p), Array(is_constant_, x_.p), Array(has_varied_, x_.p),
                   Array(list_, first_size_)) {}

  // The first members may be neighbours that hardly differ, so that nobody else can join or their covariance has no
  // inverse. Unless a search ends with a majority, the next one starts with twice as many as it began or ended with, up
  // to the nearest half.
  i32 find() {
    if (!workspace_) return SS_ERR_NO_MEMORY;
    std::fill_n(weights_, x_.n, T(0));
    if (n_ <= x_.p) return SS_ERR_TOO_FEW_INLIERS;
    if (are_equal(x_)) return SS_ERR_COVARIANCE_RANK;
    const i64 majority = (n_ + x_.p + 1) / 2;
    i64 first_size = first_size_;
    for (;;) {
      const i32 status = search(first_size);
      const bool holds_majority = status == SS_OK && 2 * size_ > n_;
      if (holds_majority || first_size >= majority || status == SS_ERR_NO_MEMORY) return status;
      first_size = std::min(2 * std::max(first_size, size_), majority);
    }
  }
};

// The results may take the place of the weights, which are read until the end, and stay if the call fails.
template <class T> i32 find_outliers(const SSTask& task, const SSServices* services) {
  T* const results = task.outlier_weights;
  if (results != static_cast<const T*>(task.weights)) return Bacon<T>(task, results, services).find();
  const i64 n = observation_count(task);
  T* found;
  const Workspace workspace(Array(found, n));
  if (!workspace) return SS_ERR_NO_MEMORY;
  const i32 status = Bacon<T>(task, found, services).find();
  if (status == SS_OK) std::copy_n(found, n, results);
  return status;
}

}  // namespace

#define SS_DEFINE(P, T)                                                                         \
  i32 _kiv##P##SSOutliersDetection(SSTask* task, u64, u64 method, const SSServices* services) { \
    if (const i32 status = check(task, method)) return status;                                  \
    return find_outliers<T>(*task, services);                                                   \
  }
SS_PRECISIONS(SS_DEFINE)
