// The posterior step of Tanner and Wong's data augmentation: it draws a mean and a covariance from their
// normal-inverse-Wishart distribution, given completed observations.
#pragma once
#include "statistics/imputation/normal_model.h"

// A count given as any number. What 64 bits can't hold gives the least of them.
template <class T> i64 truncated(T x) { return std::abs(x) < T(INT64_MAX) ? i64(x) : INT64_MIN; }

template <class T> class Posterior {
  const IncompleteData<T>& data_;
  const i64 p_ = data_.variable_count();
  T *scale_, *excess_, *factor_, *bartlett_, *mean_, *normals_;
  const Workspace workspace_;
  T weight_ = 0;  // of the mean, in observations
  i64 degrees_ = p_;

  // Of the scale's columns, only what lies on and below the diagonal.
  T& scale(i64 i, i64 j) { return scale_[j * p_ + i]; }
  T& excess(i64 i, i64 j) { return excess_[j * p_ + i]; }  // what roundings have added to it

  // The conjugate update by n observations of mean m and covariance S. With t the weight and d = m - mean:
  //   scale += n S + t n / (t + n) d d',  mean = (n m + t mean) / (t + n),  t += n,  degrees += n
  // Thousands of draws may add nearly the same, so the scale is summed up by Kahan's method.
  void update(const SweptMatrix<T>& moments) {
    const T n = T(data_.observation_count()), share = 1 / (weight_ + n);
    auto distance = [=, this](i64 i) { return moments(i + 1, 0) - mean_[i]; };
    for_lower_triangle(p_, [=, this](i64 i, i64 j) {
      const T shift = share * (weight_ * n * distance(i)) * distance(j);
      const T term = std::fma(n, moments(i + 1, j + 1), shift) - excess(i, j);
      const T sum = scale(i, j) + term;
      excess(i, j) = (sum - scale(i, j)) - term;
      scale(i, j) = sum;
    });
    for (i64 i = 0; i < p_; ++i) mean_[i] = (n * moments(i + 1, 0) + weight_ * mean_[i]) * share;
    weight_ += n;
    degrees_ += data_.observation_count();
  }

  static bool draw_normals(StreamState* stream, i64 count, T* r) {
    return by_precision<T>(_kivsRngGaussian, _kivdRngGaussian)(GaussianInverse, stream, int(count), r, 0, 1) >= 0;
  }

  // A chi variate: the root of a sum of squares of normal numbers, or of many from a gamma number. Less than 0 when
  // these can't be had.
  static T draw_chi(StreamState* stream, i64 degrees) {
    constexpr i64 most_squares = 65'536;
    if (degrees > most_squares) {
      double square;
      if (_kivdRngGamma(KIV_METHOD_DEFAULT, stream, 1, &square, double(degrees) / 2, 0, 2) < 0) return -1;
      return T(std::sqrt(square));
    }
    T values[1024];
    double sum = 0;  // a float would stop growing
    for (i64 count; degrees > 0; degrees -= count) {
      count = std::min<i64>(degrees, std::size(values));
      if (!draw_normals(stream, count, values)) return -1;
      Register<T> squares{};
      for_elements<T>(count, [&](auto at) { squares = fma(at.load(values), at.load(values), squares); });
      for (int lane = 0; lane < Lanes<T>::count; ++lane) sum += squares[lane];
    }
    return T(std::sqrt(sum));
  }

  // Bartlett's triangular factor of a Wishart matrix: chi variates on its diagonal, normal ones beside it.
  bool draw_bartlett(StreamState* stream) {
    for (i64 i = 0; i < p_; ++i) {
      const T chi = draw_chi(stream, degrees_ - i);
      if (chi < 0) return false;
      bartlett_[i * p_ + i] = chi;
    }
    for (i64 i = 1; i < p_; ++i) {
      if (!draw_normals(stream, i, bartlett_ + i * p_)) return false;
    }
    return true;
  }

 public:
  // The prior: mean, its weight, degrees of freedom, and the scale's upper triangle by rows. Null for none.
  Posterior(const IncompleteData<T>& data, const T* prior)
      : data_(data),
        workspace_(Array(scale_, p_ * p_), Array(excess_, p_ * p_), Array(factor_, p_ * p_), Array(bartlett_, p_ * p_),
                   Array(mean_, p_), Array(normals_, p_)) {
    if (!workspace_) return;
    std::fill_n(scale_, p_ * p_, 0);
    std::fill_n(excess_, p_ * p_, 0);
    std::fill_n(mean_, p_, 0);
    if (!prior) return;
    for (i64 i = 0; i < p_; ++i) mean_[i] = T(prior[i] - data.centre(i));
    weight_ = std::max(T(0), prior[p_]);
    constexpr i64 most_degrees = INT64_MAX - (i64(1) << 40);  // draws add some
    degrees_ = std::clamp(truncated(prior[p_ + 1]), p_, most_degrees);
    const SymmetricMatrix<const T> matrix(prior + p_ + 2, p_, SS_MATRIX_PACKED_U);
    for_lower_triangle(p_, [&](i64 i, i64 j) { scale(i, j) = matrix(i, j); });
  }

  // False when there was no memory for it.
  explicit operator bool() const { return bool(workspace_); }

  // Takes a mean and covariance of completed observations, and replaces them by some that may lie behind them. The
  // posterior of this draw is the prior of the next.
  i32 draw(StreamState* stream, const SweptMatrix<T>& parameters) {
    update(parameters);
    if (!draw_bartlett(stream) || !draw_normals(stream, p_, normals_)) return SS_ERR_POSTERIOR_DRAW;

    // The covariance is F F', where F is the scale's factor over the Wishart matrix's.
    i64 info = 0;
    std::copy_n(scale_, p_ * p_, factor_);
    widen(factor_, p_, p_ + 1, data_.observation_count());
    by_precision<T>(qor_lapack_spotrf, qor_lapack_dpotrf)("L", &p_, factor_, &p_, &info);
    if (info) return SS_ERR_POSTERIOR_SCALE;
    by_precision<T>(qor_lapack_strtri, qor_lapack_dtrtri)("U", "N", &p_, bartlett_, &p_, &info);
    if (info) return SS_ERR_POSTERIOR_INVERSE;
    const i64 stride = p_ + 1, step = 1;
    const T one = 1, zero = 0, deviation = T(1 / std::sqrt(double(weight_)));
    by_precision<T>(qor_blas_strmm, qor_blas_dtrmm)("R", "U", "N", "N", &p_, &p_, &one, bartlett_, &p_, factor_, &p_);
    by_precision<T>(qor_blas_ssyrk, qor_blas_dsyrk)("U", "N", &p_, &p_, &one, factor_, &p_, &zero, &parameters(1, 1),
                                                    &stride);

    // The mean is that of the posterior plus F normals / sqrt(weight).
    for (i64 i = 0; i < p_; ++i) parameters(i + 1, 0) = mean_[i];
    by_precision<T>(qor_blas_sgemv, qor_blas_dgemv)("N", &p_, &p_, &deviation, factor_, &p_, normals_, &step, &one,
                                                    &parameters(1, 0), &stride);
    parameters(0, 0) = -1;
    return SS_OK;
  }
};
