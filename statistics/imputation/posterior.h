// What the mean and covariance of normal variables can be, given completed observations and what was known before.
#pragma once
#include "statistics/imputation/normal_model.h"

// A count given as any number. What 64 bits can't hold gives the least of them.
template <class T> i64 truncated(T x) { return std::abs(x) < T(0x1p63) ? i64(x) : INT64_MIN; }

template <class T> class Posterior {
  const IncompleteData<T>& data_;
  const i64 p_ = data_.variable_count();
  T *const scale_, *const factor_ = scale_ + p_ * p_, *const bartlett_ = factor_ + p_ * p_;
  T *const mean_ = bartlett_ + p_ * p_, *const normals_ = mean_ + p_;
  T weight_ = 0;  // of the mean, in observations
  i64 degrees_ = p_;

  // Of the scale's columns, only what lies on and below the diagonal.
  T& scale(i64 i, i64 j) { return scale_[j * p_ + i]; }

  void learn(const SweptMatrix<T>& moments) {
    const T n = T(data_.observation_count()), share = 1 / (weight_ + n);
    auto distance = [=, this](i64 i) { return moments(i + 1, 0) - mean_[i]; };
    for_lower_triangle(p_, [=, this](i64 i, i64 j) {
      const T squares = std::fma(n, moments(i + 1, j + 1), scale(i, j));
      scale(i, j) = std::fma(share * (weight_ * n * distance(i)), distance(j), squares);
    });
    for (i64 i = 0; i < p_; ++i) mean_[i] = (n * moments(i + 1, 0) + weight_ * mean_[i]) * share;
    weight_ += n;
    degrees_ += data_.observation_count();
  }

  static bool draw_normals(StreamState* stream, i64 count, T* r) {
    return by_precision<T>(_kivsRngGaussian, _kivdRngGaussian)(GaussianInverse, stream, int(count), r, 0, 1) >= 0;
  }

  // The root of a sum of squares of normal numbers, or less than 0 when they can't be had.
  static T draw_chi(StreamState* stream, i64 degrees) {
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

  // Draws the triangular factor of a Wishart matrix.
  bool draw_bartlett(StreamState* stream) {
    for (i64 i = 0; i < p_; ++i) {
      T& diagonal = bartlett_[i * p_ + i] = draw_chi(stream, degrees_ - i);
      if (diagonal < 0) return false;
    }
    for (i64 i = 1; i < p_; ++i) {
      if (!draw_normals(stream, i, bartlett_ + i * p_)) return false;
    }
    return true;
  }

 public:
  // The memory that it needs.
  static std::size_t bytes(i64 p) { return (3 * p + 2) * p * sizeof(T); }

  // The prior: mean, its weight, degrees of freedom, and the scale's upper triangle by rows. Null for none.
  Posterior(const IncompleteData<T>& data, const T* prior, const Scratch& memory)
      : data_(data), scale_(memory.as<T>()) {
    std::fill_n(scale_, p_ * p_, 0), std::fill_n(mean_, p_, 0);
    if (!prior) return;
    for (i64 i = 0; i < p_; ++i) mean_[i] = T(prior[i] - data.centre(i));
    weight_ = std::max(T(0), prior[p_]);
    degrees_ = std::max(p_, truncated(prior[p_ + 1]));
    const SymmetricMatrix<const T> matrix(prior + p_ + 2, p_, SS_MATRIX_PACKED_U);
    for_lower_triangle(p_, [&](i64 i, i64 j) { scale(i, j) = matrix(i, j); });
  }

  // Takes a mean and covariance of completed observations, and replaces them by some that may lie behind them. The
  // next draw knows all that this one did.
  i32 draw(StreamState* stream, const SweptMatrix<T>& parameters) {
    learn(parameters);
    if (!draw_bartlett(stream) || !draw_normals(stream, p_, normals_)) return SS_ERR_POSTERIOR_DRAW;

    // The covariance is F F', where F is the scale's factor over the Wishart matrix's.
    i64 info = 0;
    std::copy_n(scale_, p_ * p_, factor_);
    by_precision<T>(qor_lapack_spotrf, qor_lapack_dpotrf)("L", &p_, factor_, &p_, &info);
    if (info) return SS_ERR_POSTERIOR_SCALE;
    by_precision<T>(qor_lapack_strtri, qor_lapack_dtrtri)("U", "N", &p_, bartlett_, &p_, &info);
    if (info) return SS_ERR_POSTERIOR_INVERSE;
    const i64 stride = p_ + 1, step = 1;
    const T one = 1, zero = 0, deviation = T(1 / std::sqrt(double(weight_)));
    by_precision<T>(qor_blas_strmm, qor_blas_dtrmm)("R", "U", "N", "N", &p_, &p_, &one, bartlett_, &p_, factor_, &p_);
    by_precision<T>(qor_blas_ssyrk, qor_blas_dsyrk)("U", "N", &p_, &p_, &one, factor_, &p_, &zero, &parameters(1, 1),
                                                    &stride);
    for (i64 i = 0; i < p_; ++i) parameters(i + 1, 0) = mean_[i];
    by_precision<T>(qor_blas_sgemv, qor_blas_dgemv)("N", &p_, &p_, &deviation, factor_, &p_, normals_, &step, &one,
                                                    &parameters(1, 0), &stride);
    parameters(0, 0) = -1;
    return SS_OK;
  }
};
