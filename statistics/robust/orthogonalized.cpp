// The directions are the eigenvectors of the variables' correlations, which come from the scales of sums and
// differences.
#include "statistics/robust/orthogonalized.h"

#include <atomic>
#include <cmath>

#include "statistics/basic/matrix.h"
#include "statistics/robust/deviation.h"
#include "statistics/robust/register_sum.h"
#include "support/resources.h"

namespace {

// Where values lie and how far they scatter. Those far from the median count less or not at all.
template <class T> struct Scatter {
  T location, scale;

  // A scale of 0 gives 0 instead of infinity, so a variable or direction without spread adds
  // nothing to a distance.
  T inverse_scale() const { return scale > 0 ? 1 / scale : T(0); }
};

// The location is a mean with weights (1 - t^2)^2, where t is the distance from the median in
// units of 4.5 deviations. With median 10 and deviation 2, 14.5 has t = 0.5 and weight 0.5625, and
// from 19 on the weight is 0.
template <class T> Scatter<T> find_scatter(const T* v, i64 n, T median, T deviation) {
  constexpr T reach = T(4.5), limit = 3;
  // If the deviation is 0, each finite value gets t = 0 and full weight: the location is then the
  // plain mean, and the scale 0.
  const T inverse = deviation > 0 ? 1 / deviation : T(0);
  RegisterSum<T> weights, sum, squares;
  for_elements<T>(n, [&](auto at) {
    const Register<T> x = at.load(v), t = abs(x - all(median)) * all(inverse * (1 / reach));
    const Register<T> falling = fma(-t, t, all(T(1))), weight = t <= 1 ? falling * falling : Register<T>{};
    weights.add(at, weight), sum.add(at, if_weighted(weight, weight * x));
  });
  const T location = weights.total() == 0 ? T(0) : sum.total() / weights.total();
  for_elements<T>(n, [&](auto at) {
    const Register<T> r = (at.load(v) - all(location)) * all(inverse);
    // An observation 100 deviations away adds 9, not 10000, so a few outliers can't inflate the
    // scale.
    squares.add(at, abs(r) <= limit ? r * r : all(limit * limit));
  });
  return {location, deviation * T(std::sqrt(double(squares.total() / T(n))))};
}

template <class T> class Orthogonalization {
  const Observations<T> x_;
  const SSServices* const services_;
  // Members are initialized in the order of their declaration, and each size here feeds those
  // below. The last two are the least workspaces that spevd accepts when it finds eigenvectors.
  const i64 p_ = x_.p, n_ = x_.n, eigen_work_ = p_ * p_ + 6 * p_ + 1, eigen_integers_ = 5 * p_ + 3;

  // A thread's room is for three arrays of observations.
  const i64 affordable_ = std::max<i64>((i64(1) << 30) / (3 * n_ * i64(sizeof(T))), 1);
  // All rooms together stay within 2^30 bytes, unless a single one needs more. For 10 million
  // doubles a room takes 240 million bytes, so at most 4 threads run.
  const Threads threads_{services_, std::min(p_, affordable_)};
  const Scratch scratch_{sizeof(i64) * eigen_integers_ +
                         sizeof(T) * (3 * n_ * threads_.count() + eigen_work_ + 2 * p_ * p_ + 3 * p_)};
  i64* const integers_ = scratch_.template as<i64>();
  T* const rooms_ = reinterpret_cast<T*>(integers_ + eigen_integers_);
  T* const inverse_scales_ = rooms_ + 3 * n_ * threads_.count();
  T* const eigenvalues_ = inverse_scales_ + p_;
  T* const directions_ = eigenvalues_ + p_;
  T* const correlations_ = directions_ + p_ * p_;
  T* const work_ = correlations_ + p_ * (p_ + 1) / 2;
  std::atomic<i32> status_ = SS_OK;

  // The first third holds the values, the second a thread's sum in add_squares, and the last is
  // working space for find_deviation.
  T* room(i64 thread) const { return rooms_ + 3 * n_ * thread; }

  // Of observations that stand at the start of a room; its end gets overwritten.
  Scatter<T> scatter(T* values) {
    T median = 0, deviation = 0;
    const i32 status = find_deviation<T>({values, 1, n_, true, nullptr}, find_medians<T>, false, values + 2 * n_,
                                         median, deviation, services_);
    // Threads may fail at the same time, hence the atomic. Success is not stored, as it could hide
    // another thread's failure.
    if (status < 0) status_ = status;
    return find_scatter(values, n_, median, deviation);
  }

  // Writes the sum of the variables, each times its factor.
  void combine(const T* factors, T* results) const {
    for_elements<T>(n_, [=, this](auto at) {
      Register<T> sum{};
      for (i64 j = 0; j < p_; ++j) sum = fma(variable(at, j), all(factors[j]), sum);
      at.store(results, sum);
    });
  }

  template <class At> Register<T> variable(At at, i64 j) const {
    return x_.rows ? at.load(x_.x + j * n_) : at.load(x_.x + j, p_);
  }

  void find_scales() {
    threads_.for_each(p_, [&](i64 j, i64 thread) {
      T* const values = room(thread);
      for_elements<T>(n_, [=, this](auto at) { at.store(values, variable(at, j)); });
      inverse_scales_[j] = scatter(values).inverse_scale();
    });
  }

  void find_correlations() {
    SymmetricMatrix<T> correlations(correlations_, p_, SS_MATRIX_PACKED_U);
    threads_.for_each(p_ * p_, [&](i64 pair, i64 thread) {
      const i64 j = pair / p_, k = pair % p_;
      if (j == k) correlations.set(j, j, T(1));
      // Only pairs below the diagonal are computed, each by one thread: for p = 3, pair 7 is (2,
      // 1), while pair 5, (1, 2), returns here.
      if (j <= k) return;
      auto square_scale = [&](T sign) {
        T* const values = room(thread);
        const Register<T> scale = all(inverse_scales_[j]), other = all(sign * inverse_scales_[k]);
        for_elements<T>(n_,
                        [=, this](auto at) { at.store(values, fma(scale, variable(at, j), other * variable(at, k))); });
        const T found = scatter(values).scale;
        return found * found;
      };
      const T of_sum = square_scale(1);
      // For variables a and b of scale 1, var(a + b) - var(a - b) = 4 cov(a, b). If they are
      // equal, the scales are 2 and 0, which gives 4 / 4 = 1.
      correlations.set(j, k, (of_sum - square_scale(-1)) / 4);
    });
  }

  i32 find_directions() {
    i64 info = 0;
    // An upper triangle packed by rows has the layout of a lower one packed by columns, hence "L".
    // The call overwrites the correlations.
    by_precision<T>(qor_lapack_sspevd, qor_lapack_dspevd)("V", "L", &p_, correlations_, eigenvalues_, directions_, &p_,
                                                          work_, &eigen_work_, integers_, &eigen_integers_, &info);
    for (i64 k = 0; k < p_; ++k) {
      // The eigenvectors belong to scaled variables. With the scales multiplied in, combine can
      // take the observations as they are.
      for (i64 j = 0; j < p_; ++j) directions_[k * p_ + j] *= inverse_scales_[j];
    }
    return info == 0 ? SS_OK : SS_ERR_EIGEN_OGK;
  }

  // Each thread adds up the squares along some of the directions.
  void add_squares(T* results) {
    // Separate sums need no locks. Thread 0 writes straight to the results, so only the others
    // remain to be added.
    auto sums = [=, this](i64 thread) { return thread == 0 ? results : room(thread) + n_; };
    threads_.on_each([&](i64 thread) {
      T *const values = room(thread), *const sum = sums(thread);
      std::fill_n(sum, n_, T(0));
      // For 5 directions and 2 threads, the first takes 0 and 1, the second 2 to 4.
      for (i64 k = p_ * thread / threads_.count(); k < p_ * (thread + 1) / threads_.count(); ++k) {
        combine(directions_ + k * p_, values);
        const Scatter<T> found = scatter(values);
        for_elements<T>(n_, [=](auto at) {
          const Register<T> d = (at.load(values) - all(found.location)) * all(found.inverse_scale());
          at.store(sum, fma(d, d, at.load(sum)));
        });
      }
    });
    for (i64 thread = 1; thread < threads_.count(); ++thread) {
      const T* const sum = sums(thread);
      for_elements<T>(n_, [=](auto at) { at.store(results, at.load(results) + at.load(sum)); });
    }
  }

 public:
  Orthogonalization(const Observations<T>& x, const SSServices* services) : x_(x), services_(services) {}

  // Each step reads what the one before left in the scratch memory, so a failure ends the
  // sequence. If the last step fails, `squares` has already been written to.
  i32 find(T* squares) {
    if (!scratch_) return SS_ERR_NO_MEMORY;
    find_scales();
    if (!status_) find_correlations();
    if (!status_) status_ = find_directions();
    if (!status_) add_squares(squares);
    return status_;
  }
};

}  // namespace

template <class T> i32 find_orthogonalized_distances(const Observations<T>& x, T* squares, const SSServices* services) {
  return Orthogonalization<T>(x, services).find(squares);
}
template i32 find_orthogonalized_distances(const Observations<float>&, float*, const SSServices*);
template i32 find_orthogonalized_distances(const Observations<double>&, double*, const SSServices*);
