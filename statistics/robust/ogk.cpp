// With s the tau estimate of scale:
//  1. Each variable is standardized: y_j = x_j / s(x_j).
//  2. Their correlations come from Gnanadesikan and Kettenring's identity:
//     U_jk = (s(y_j + y_k)^2 - s(y_j - y_k)^2) / 4.
//  3. The y are projected on the eigenvectors of U. The projections z_k hardly correlate.
//  4. An observation's squared distance is the sum of ((z_k - location(z_k)) / s(z_k))^2. It leaves out the k where
//     s(z_k) is but a rounding error, as in K - C of temperatures K in Kelvin and C in Celsius.
#include "statistics/robust/ogk.h"

#include <atomic>

#include "statistics/definite_matrix.h"
#include "statistics/robust/deviation.h"
#include "statistics/robust/tau.h"
#include "statistics/symmetric_matrix.h"
#include "statistics/workspace.h"
#include "support/qor_blas.h"

namespace {

template <class T> class Ogk {
  const Observations<T> x_;
  const SSServices* const services_;
  const i64 p_ = x_.p, n_ = x_.n;
  const i64 work_length_ = p_ * p_ + 6 * p_ + 1, integer_work_length_ = 5 * p_ + 3;  // what spevd asks for
  const Threads threads_ = threads_with_room(services_, p_, 3 * n_ * sizeof(T));

  T *values_, *deviations_, *partial_sums_;  // n of each for each thread
  T *inverse_scales_, *correlations_, *eigenvalues_, *directions_, *work_;
  i64* integer_work_;
  const Workspace workspace_;
  std::atomic<i32> status_ = SS_OK;

  // Fills a thread's values with value(at) for each register of observations, and returns their tau estimate.
  template <class Value> TauEstimate<T> estimate(i64 thread, Value value) {
    T* const values = values_ + thread * n_;
    for_elements<T>(n_, [=](auto at) { at.store(values, value(at)); });
    T median = 0, mad = 0;
    const i32 status = find_deviations<T>(one_variable<T>(values, n_), find_medians<T>, false,
                                          deviations_ + thread * n_, &median, &mad, services_);
    if (status) status_ = status;
    return tau_estimate(values, n_, median, mad);
  }

  void find_scales() {
    threads_.for_each(p_, [&](i64 j, i64 thread) {
      inverse_scales_[j] = estimate(thread, [=, x = x_](auto at) { return x.load(j, at); }).inverse_scale();
    });
  }

  void find_correlations() {
    SymmetricMatrix<T> correlations(correlations_, p_, SS_MATRIX_PACKED_U);
    threads_.for_each(p_ * p_, [&](i64 pair, i64 thread) {
      const i64 j = pair / p_, k = pair % p_;
      if (j == k) correlations.set(j, j, T(1));
      if (j <= k) return;
      // s(y_j + sign y_k)^2
      auto squared_scale = [&](T sign) {
        const Register<T> a = all(inverse_scales_[j]), b = all(sign * inverse_scales_[k]);
        const T scale =
            estimate(thread, [=, x = x_](auto at) { return fma(a, x.load(j, at), b * x.load(k, at)); }).scale;
        return scale * scale;
      };
      const T of_sum = squared_scale(1);
      correlations.set(j, k, (of_sum - squared_scale(-1)) / 4);
    });
  }

  // The eigenvectors, scaled so that they apply to the x rather than the y.
  i32 find_directions() {
    i64 info = 0;
    by_precision<T>(qor_lapack_sspevd, qor_lapack_dspevd)("V", "L", &p_, correlations_, eigenvalues_, directions_, &p_,
                                                          work_, &work_length_, integer_work_, &integer_work_length_,
                                                          &info);
    for (i64 k = 0; k < p_; ++k) {
      for (i64 j = 0; j < p_; ++j) directions_[k * p_ + j] *= inverse_scales_[j];
    }
    return info == 0 ? SS_OK : SS_ERR_EIGEN_OGK;
  }

  // Adds the squares of the standardized projections on one direction.
  void add_squares(const T* direction, i64 thread, T* sums) {
    const TauEstimate<T> tau = estimate(thread, [=, x = x_](auto at) {
      Register<T> z{};
      for (i64 j = 0; j < x.p; ++j) z = fma(x.load(j, at), all(direction[j]), z);
      return z;
    });
    const T* const projections = values_ + thread * n_;
    const bool varies = tau.scale * tau.scale > least_eigenvalue<T>;
    const T inverse_scale = varies ? 1 / tau.scale : T(0);
    for_elements<T>(n_, [=](auto at) {
      const Register<T> d = (at.load(projections) - all(tau.location)) * all(inverse_scale);
      at.store(sums, fma(d, d, at.load(sums)));
    });
  }

  // Each thread takes some of the directions.
  void find_squares(T* squares) {
    const i64 threads = threads_.count();
    threads_.on_each([&](i64 thread) {
      T* const sums = thread == 0 ? squares : partial_sums_ + thread * n_;
      std::fill_n(sums, n_, T(0));
      for (i64 k = p_ * thread / threads; k < p_ * (thread + 1) / threads; ++k) {
        add_squares(directions_ + k * p_, thread, sums);
      }
    });
    for (i64 thread = 1; thread < threads; ++thread) {
      const T* const sums = partial_sums_ + thread * n_;
      for_elements<T>(n_, [=](auto at) { at.store(squares, at.load(squares) + at.load(sums)); });
    }
  }

 public:
  Ogk(const Observations<T>& x, const SSServices* services)
      : x_(x),
        services_(services),
        workspace_(Array(values_, n_ * threads_.count()), Array(deviations_, n_ * threads_.count()),
                   Array(partial_sums_, n_ * threads_.count()), Array(inverse_scales_, p_),
                   Array(correlations_, packed_size(p_)), Array(eigenvalues_, p_), Array(directions_, p_ * p_),
                   Array(work_, work_length_), Array(integer_work_, integer_work_length_)) {}

  i32 find(T* squares) {
    if (!workspace_) return SS_ERR_NO_MEMORY;
    find_scales();
    if (!status_) find_correlations();
    if (!status_) status_ = find_directions();
    if (!status_) find_squares(squares);
    return status_;
  }
};

}  // namespace

template <class T> i32 _vSSComputeOGKMethod(const Observations<T>& x, T* squares, const SSServices* services) {
  return Ogk<T>(x, services).find(squares);
}
template i32 _vSSComputeOGKMethod(const Observations<float>&, float*, const SSServices*);
template i32 _vSSComputeOGKMethod(const Observations<double>&, double*, const SSServices*);
