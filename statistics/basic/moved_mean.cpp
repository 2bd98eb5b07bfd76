// The mean of a series moves with each portion. Its earlier observations, of weight W and mean c, hold the new mean
// back as much as the new ones pull it on:
//
//   W (mean - c) = the sum of w (x - mean)
//
// For {1, 3} and then 5 it goes from 2 to 3, and 2 * (3 - 2) = 5 - 3. The mean of another series fits only by chance.
// So one variable tells, that whose mean has moved furthest.
#include "statistics/basic/moved_mean.h"

#include <algorithm>

#include "statistics/register_sum.h"
#include "statistics/task/observations.h"

namespace {

template <class T> struct Means {
  const Observations<T>& x;
  const T *const now, *const before, *const variances;  // there are none after a single observation

  // The square of a variable's size, which is that of its values or of its deviation. New values tell it, too: a mean
  // that should be 0 is but roundings. Where the deviation is a NaN, so is this, and the variable can't tell.
  double square(i64 i) const {
    const double size = std::max({std::abs(now[i]), std::abs(before[i]), std::abs(x(i, 0)), std::abs(x(i, x.n - 1))});
    return std::max(variances ? double(variances[i]) : 0, size * size);
  }

  // The variable whose mean has moved furthest for its size, or -1 if none has.
  i64 find_furthest(const SSTask& task, i64 p) const {
    i64 furthest = -1;
    double longest = 0;
    for (i64 i = 0; i < p; ++i) {
      const double way = double(now[i]) - before[i], share = is_selected(task, i) ? way * way / square(i) : 0;
      furthest = share > longest ? i : furthest;
      longest = share > longest ? share : longest;
    }
    return furthest;
  }
};

// The sums of w and of w (x - mean) over a variable's observations.
struct Pull {
  double weight, pull;
};
template <class T> Pull find_pull(const Observations<T>& x, i64 i, T mean) {
  RegisterSum<T> weights, pulls;
  for_elements<T>(x.n, [&](auto at) {
    const Register<T> distance = x.load(i, at) - all(mean);
    if (!x.weights) return pulls.add(at, distance);
    const Register<T> w = at.load(x.weights);
    weights.add(at, w);
    pulls.add(at, if_weighted(w, w * distance));
  });
  return {x.weights ? weights.total() : double(x.n), pulls.total()};
}

}  // namespace

template <class T> bool has_followed(const SSTask& task, const LastCall<T>& last) {
  constexpr double epsilon = std::numeric_limits<T>::epsilon();
  const bool is_single = last.weights.are_single();
  const Observations<T> x = observations_of<T>(task, task.weights);
  const Means<T> means{x, task.mean, last.centre(), is_single ? nullptr : last.variances()};
  const i64 i = means.find_furthest(task, last.p);
  if (i < 0) return true;
  const T mean = means.now[i], c = means.before[i];
  // A single observation was its own mean. If that wasn't given, it was the mean of all data, which stays.
  if (is_single && std::abs(last.mean()[i] - c) > 4 * epsilon * std::abs(c)) return false;

  const auto [weight, pull] = find_pull(x, i, mean);
  const double W = last.weights.sum, hold = W * (double(mean) - c), error = std::abs(pull - hold);
  const double roundings = 16 * epsilon * std::sqrt(means.square(i)) * (W + weight);
  const double if_pulled = 2 * std::abs(pull);  // the observations of another, steady series don't pull
  // Many observations after a single one add up what the mean is off by. So they tell only whether they pull.
  if (is_single) return !(error > std::max(if_pulled, roundings));
  // Otherwise callers may have rounded the mean by up to a quarter of its way.
  return !(error > std::max(std::abs(hold) / 4, std::min(if_pulled, roundings)));
}

template bool has_followed(const SSTask&, const LastCall<float>&);
template bool has_followed(const SSTask&, const LastCall<double>&);
