// The multivariate normal model of incomplete data: the EM algorithm of Dempster, Laird and Rubin, and the imputation
// step of data augmentation. Both regress missing values on observed ones by sweeps, as in Schafer's "Analysis of
// Incomplete Multivariate Data".
#pragma once
#include "qor/kiv_distributions.h"
#include "statistics/imputation/incomplete_data.h"
#include "statistics/imputation/swept_matrix.h"
#include "statistics/ranges.h"
#include "statistics/symmetric_matrix.h"
#include "support/qor_blas.h"

// A record of the mean, then the covariance's upper triangle by rows.
constexpr i64 record_length(i64 p) { return p + packed_size(p); }

// Makes the p variances of a covariance, which lie `step` apart, a little larger. Where variables determine each other,
// what they leave of one another is rounding, which may be negative. Now it is a small variance, with an inverse even
// if the variables are constant.
template <class T> void widen(T* variances, i64 p, i64 step, i64 n) {
  // The sums over n observations are doubles, whose roundings add up. For 20,000 and for 100,000 observations, a third
  // of this makes up for them.
  const double of_sums = 2 * std::sqrt(double(n)) * std::numeric_limits<double>::epsilon();
  const T share = std::max(32 * std::numeric_limits<T>::epsilon(), T(of_sums));
  const T factor = 1 + share * std::sqrt(T(p));
  for (i64 i = 0; i < p; ++i) variances[i * step] = variances[i * step] * factor + std::numeric_limits<T>::min();
}

template <class T> class NormalModel {
  static constexpr i64 block_values = 1 << 15;  // observations are imputed in blocks that fit the cache

  const IncompleteData<T>& data_;
  const i64 p_ = data_.variable_count(), size_ = p_ + 1, elements_ = size_ * size_;
  const i64 block_rows_ = std::clamp<i64>(block_values / p_, 1, std::min(data_.observation_count(), longest_sum<T>));
  // Products are summed up as T within a part of a pattern's rows, and as doubles from part to part. Only long data
  // have patterns of several parts.
  const i64 part_rows_ = data_.observation_count() > longest_sum<T> ? block_rows_ : data_.observation_count();

  // Position 0 of these matrices stands for a constant 1, position i + 1 for variable i.
  SweptMatrix<T> parameters_{size_};  // the mean beside the covariance; swept, coefficients and residuals
  SweptMatrix<T> previous_{size_};
  SweptMatrix<double> products_{size_};  // sums over the completed observations
  SweptMatrix<double> observed_{size_};  // and over what is observed
  i64* positions_;
  T *residual_, *coefficients_, *part_products_, *zeros_, *noise_;
  const Workspace workspace_;

  // Lists the positions of a row's values. The rows of observations that miss variables 1 and 3 of four are
  //   value     1  x0  x2  x1  x3    the last two imputed
  //   position  0   1   3   2   4
  const i64* positions(const SSImputationPattern& pattern) const {
    i64 *known = positions_, *missing = known + pattern.known;
    *known++ = 0;
    for (i64 i = 0; i < p_; ++i) *(pattern.observes(i) ? known : missing)++ = i + 1;
    return positions_;
  }

  // The part of the sums of products that never changes.
  void sum_observed() {
    const T one = 1, zero = 0;
    for (const SSImputationPattern& pattern : data_.patterns()) {
      const i64 *const at = positions(pattern), known = pattern.known;
      for (i64 done = 0, rows; done < pattern.count; done += rows) {
        rows = std::min(pattern.count - done, longest_sum<T>);
        // sum over the rows of (known values) (known values)'
        by_precision<T>(qor_blas_ssyrk, qor_blas_dsyrk)(
            "U", "N", &known, &rows, &one, data_.row(pattern.first_row + done), &size_, &zero, part_products_, &known);
        for_lower_triangle(known,
                           [=, this](i64 i, i64 j) { observed_(at[i], at[j]) += part_products_[i * known + j]; });
      }
    }
  }

  // Regresses the variables that a pattern misses on those that it has.
  void regress(const SSImputationPattern& pattern) {
    for (i64 i = 0; i < p_; ++i) {
      const T diagonal = parameters_(i + 1, i + 1);
      if (pattern.observes(i) ? diagonal > 0 : diagonal < 0) {
        _vSSSweepOperator(parameters_, i + 1, !pattern.observes(i));
      }
    }
  }

  // Reads the regression that `parameters_` hold of the values that are missing at the end of a row.
  void read_regression(const i64* at, i64 known) {
    const i64 missing = size_ - known;
    for (i64 i = 0; i < missing; ++i) {
      for (i64 k = 0; k < known; ++k) coefficients_[i * known + k] = parameters_(at[known + i], at[k]);
    }
    for_lower_triangle(
        missing, [=, this](i64 i, i64 j) { residual_[i * missing + j] = parameters_(at[known + i], at[known + j]); });
  }

  // Some rows of one pattern.
  struct Block {
    T* row;
    i64 rows, known;  // the number of values that begin each row
  };

  // imputed values = noise of the residual covariance, whose factor is `residual_`
  i32 draw_noise(StreamState* stream, Block block) {
    const i64 missing = size_ - block.known;
    constexpr auto gaussian = by_precision<T>(_kivsRngGaussianMV, _kivdRngGaussianMV);
    if (gaussian(GaussianInverse, stream, int(block.rows), noise_, int(missing), MatrixFull, zeros_, residual_) < 0) {
      return SS_ERR_IMPUTATION_DRAW;
    }
    for (i64 k = 0; k < block.rows; ++k) {
      std::copy_n(noise_ + k * missing, missing, block.row + k * size_ + block.known);
    }
    return SS_OK;
  }

  // imputed values = coefficients (known values) + noise, or without it
  void predict(Block block, bool has_noise) {
    const i64 missing = size_ - block.known;
    const T one = 1, old_share = has_noise;
    by_precision<T>(qor_blas_sgemm, qor_blas_dgemm)("T", "N", &missing, &block.rows, &block.known, &one, coefficients_,
                                                    &block.known, block.row, &size_, &old_share,
                                                    block.row + block.known, &size_);
  }

  // part_products = sum over the rows of (all values) (imputed values)', or that much more
  void multiply(Block block, bool goes_on) {
    const i64 missing = size_ - block.known;
    const T one = 1, old_share = goes_on;
    by_precision<T>(qor_blas_sgemm, qor_blas_dgemm)("N", "T", &size_, &missing, &block.rows, &one, block.row, &size_,
                                                    block.row + block.known, &size_, &old_share, part_products_,
                                                    &size_);
  }

  // products += part_products
  void add_products(const i64* at, i64 known) {
    const i64* const gaps = at + known;
    for (i64 i = 0; i < size_ - known; ++i) {
      for (i64 k = 0; k <= known + i; ++k) products_(gaps[i], at[k]) += part_products_[i * size_ + k];
    }
  }

  // Imputes a pattern's missing values: what is to be expected, and with a stream also noise about it.
  i32 impute_pattern(const SSImputationPattern& pattern, StreamState* stream) {
    regress(pattern);
    const i64 known = pattern.known, missing = size_ - known;
    if (missing == 0) return SS_OK;

    const i64 *const at = positions(pattern), *const gaps = at + known;
    read_regression(at, known);
    if (stream) {
      i64 info = 0;
      by_precision<T>(qor_lapack_spotrf, qor_lapack_dpotrf)("U", &missing, residual_, &missing, &info);
      if (info) return SS_ERR_IMPUTATION_LAPACK;
    } else {
      for_lower_triangle(missing, [=, this](i64 i, i64 j) {
        products_(gaps[i], gaps[j]) += T(pattern.count) * residual_[i * missing + j];
      });
    }

    for (i64 start = 0, end; start < pattern.count; start = end) {
      end = std::min(start + part_rows_, pattern.count);
      for (i64 first = start; first < end; first += block_rows_) {
        const Block block{data_.row(pattern.first_row + first), std::min(end - first, block_rows_), known};
        if (stream) {
          if (const i32 status = draw_noise(stream, block)) return status;
        }
        predict(block, stream);
        multiply(block, first > start);
      }
      add_products(at, known);
    }
    return SS_OK;
  }

  // A constant's variance is 0, or shrinks towards it with every step of EM. It must have an inverse.
  void keep_variances() {
    constexpr T least = 0x1p8 * std::numeric_limits<T>::min();
    for (i64 i = 1; i < size_; ++i) parameters_(i, i) = std::max(parameters_(i, i), least);
  }

  // Whether every mean and covariance has changed by less than the accuracy since `previous_`. For the small numbers of
  // some units any change is less, so it mustn't exceed a hundredth of the deviations either.
  bool has_settled(T accuracy) const {
    constexpr T share = T(0.01);
    auto deviation = [this](i64 i) { return i == 0 ? T(1) : std::sqrt(parameters_(i, i)); };
    bool is_settled = !std::isnan(accuracy);
    for_lower_triangle(size_, [&](i64 i, i64 j) {
      const T change = std::abs(parameters_(i, j) - previous_(i, j));
      if (i > 0 && (change >= accuracy || change > share * deviation(i) * deviation(j))) is_settled = false;
    });
    return is_settled;
  }

 public:
  explicit NormalModel(const IncompleteData<T>& data)
      : data_(data),
        workspace_(Array(parameters_.data, elements_), Array(previous_.data, elements_),
                   Array(products_.data, elements_), Array(observed_.data, elements_), Array(residual_, elements_),
                   Array(coefficients_, elements_), Array(part_products_, elements_), Array(positions_, size_),
                   Array(zeros_, p_), Array(noise_, block_rows_ * p_)) {
    if (!workspace_) return;
    std::fill_n(zeros_, p_, 0);
    std::fill_n(observed_.data, elements_, 0);
    sum_observed();
  }

  // False when there was no memory for the model.
  explicit operator bool() const { return bool(workspace_); }

  const SweptMatrix<T>& parameters() const { return parameters_; }

  // Starts from a record's mean and covariance.
  void read(const T* record) {
    const SymmetricMatrix<const T> covariance(record + p_, p_, SS_MATRIX_PACKED_U);
    for_lower_triangle(p_, [&](i64 i, i64 j) { parameters_(i + 1, j + 1) = covariance(i, j); });
    for (i64 i = 0; i < p_; ++i) parameters_(i + 1, 0) = T(record[i] - data_.centre(i));
    parameters_(0, 0) = -1;
  }

  // Starts from the mean and variance of what is observed of each variable, without correlations. A variable that
  // doesn't vary gets the variance 1.
  void read_observed() {
    std::fill_n(parameters_.data, elements_, 0);
    for (i64 i = 0; i < p_; ++i) {
      const T variance = T(observed_(i + 1, i + 1) / double(std::max<i64>(data_.observed_count(i), 1)));
      parameters_(i + 1, i + 1) = variance > 0 ? variance : 1;
    }
    parameters_(0, 0) = -1;
  }
  void write(T* record) const {
    SymmetricMatrix<T> covariance(record + p_, p_, SS_MATRIX_PACKED_U);
    for_lower_triangle(p_, [&](i64 i, i64 j) { covariance.set(i, j, parameters_(i + 1, j + 1)); });
    for (i64 i = 0; i < p_; ++i) record[i] = T(parameters_(i + 1, 0) + data_.centre(i));
  }

  // Imputes all missing values, and sums up. Without a stream this is the E-step of EM, with one the I-step of data
  // augmentation.
  i32 impute(StreamState* stream) {
    widen(&parameters_(1, 1), p_, size_ + 1, data_.observation_count());
    std::copy_n(observed_.data, elements_, products_.data);
    for (const SSImputationPattern& pattern : data_.patterns()) {
      if (const i32 status = impute_pattern(pattern, stream)) return status;
    }
    return SS_OK;
  }

  // The M-step: takes the mean and covariance of the completed observations.
  void fit() {
    const T share = 1 / T(data_.observation_count());
    for_lower_triangle(size_, [=, this](i64 i, i64 j) { parameters_(i, j) = T(products_(i, j)) * share; });
    _vSSSweepOperator(parameters_, 0);
    keep_variances();
  }

  // The EM algorithm: E-steps and M-steps in turns, until little changes.
  void maximize_likelihood(i64 iterations, T accuracy) {
    do {
      std::copy_n(parameters_.data, elements_, previous_.data);
      impute(nullptr);
      fit();
    } while (!has_settled(accuracy) && --iterations > 0);
  }
};
