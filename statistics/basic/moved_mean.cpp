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
  const T *const now, *const before, *const variances;  // there are none after a single observation

  // The square of a variable's size, which is that of its mean or of its deviation.
  T square(i64 i) const {
    const T of_mean = std::max(now[i] * now[i], before[i] * before[i]);
    return variances ? std::max(of_mean, variances[i]) : of_mean;
  }

  // The variable whose mean has moved furthest for its size, or -1 if none has.
  i64 find_furthest(const SSTask& task, i64 p) const {
    i64 furthest = -1;
    T longest = 0;
    for (i64 i = 0; i < p; ++i) {
      const T way = now[i] - before[i], share = is_selected(task, i) ? way * way / square(i) : T(0);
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
  const Means<T> means{task.mean, last.centre(), is_single ? nullptr : last.variances()};
  const i64 i = means.find_furthest(task, last.p);
  if (i < 0) return true;
  const T mean = means.now[i], c = means.before[i];
  // A single observation was its own mean. If that wasn't given, it was the mean of all data, which stays.
  if (is_single && std::abs(last.mean()[i] - c) > 4 * epsilon * std::abs(c)) return false;

  const Observations<T> x = observations_of<T>(task, task.weights);
  const auto [weight, pull] = find_pull(x, i, mean);
  const double W = last.weights.sum, hold = W * (double(mean) - c);
  // The mean may be a plain sum over the count, which has a rounding for each term. For many floats that is so much
  // that the new observations must also pull at all: those of another, steady series don't.
  const double size =
      std::max({std::sqrt(double(means.square(i))), std::abs(double(x(i, 0))), std::abs(double(x(i, x.n - 1)))});
  const double rounding = epsilon * size * (W + weight);
  const double of_plain_sum = (16 + last.weights.count() + double(x.n)) * rounding;
  return !(std::abs(pull - hold) > std::min(of_plain_sum, std::max(2 * std::abs(pull), 16 * rounding)));
}

template bool has_followed(const SSTask&, const LastCall<float>&);
template bool has_followed(const SSTask&, const LastCall<double>&);
