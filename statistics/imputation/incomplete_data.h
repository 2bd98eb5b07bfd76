// Observations with missing values, grouped by the variables that they miss.
#pragma once
#include <bit>
#include <cstring>
#include <limits>
#include <span>
#include <type_traits>

#include "statistics/task/task.h"
#include "support/resources.h"

// Negative quiet NaNs stand for missing values. Other NaNs are values like any.
template <class T> bool is_missing(const T& value) {
  using Bits = std::conditional_t<sizeof(T) == 4, u32, u64>;
  return std::bit_cast<Bits>(value) >= ~Bits(0) << (std::numeric_limits<T>::digits - 2);
}

// Observations that miss the same variables: rows of the data.
struct SSImputationPattern {
  const u64* observed;  // a bit for each variable
  i64 first_observation, first_row, count;
  i64 known;  // the values that begin each row: 1 and the observed ones

  bool observes(i64 variable) const { return observed[variable / 64] >> variable % 64 & 1; }
};

// A copy of the observations, where each is a row: 1, its observed values, and its missing ones as they are imputed.
// Every variable is centred on the mean of what is observed of it, so that sums of squares keep their digits.
template <class T> class IncompleteData {
  struct Origin {
    const u64* observed;
    i64 observation, missing_before;  // how many values earlier observations miss
  };

  const i64 p_, n_, words_;
  const bool by_variable_;
  T* const x_;
  const Scratch masks_, origins_, patterns_, rows_, centres_, counts_;
  i64 pattern_count_ = 0;

  T& x(i64 variable, i64 observation) const {
    return x_[by_variable_ ? variable * n_ + observation : observation * p_ + variable];
  }

  void take_census() {
    double* const centres = centres_.as<double>();
    i64 *const counts = counts_.as<i64>(), missing = 0;
    std::fill_n(centres, p_, 0), std::fill_n(counts, p_, 0);
    for (i64 j = 0; j < n_; ++j) {
      u64* const mask = masks_.as<u64>() + j * words_;
      std::fill_n(mask, words_, 0);
      origins_.as<Origin>()[j] = {mask, j, missing};
      for (i64 i = 0; i < p_; ++i) {
        const T& value = x(i, j);
        if (is_missing(value)) {
          ++missing;
        } else {
          mask[i / 64] |= u64(1) << i % 64;
          centres[i] += value, ++counts[i];
        }
      }
    }
    for (i64 i = 0; i < p_; ++i) centres[i] /= double(std::max<i64>(counts[i], 1));
  }

  // Sorts the observations by what they miss. The patterns come in the order in which the data show them.
  void find_patterns() {
    auto compare = [this](const u64* a, const u64* b) { return std::memcmp(a, b, words_ * sizeof(u64)); };
    Origin* const origins = origins_.as<Origin>();
    std::sort(origins, origins + n_, [=](const Origin& a, const Origin& b) {
      const int order = compare(a.observed, b.observed);
      return order ? order < 0 : a.observation < b.observation;
    });
    auto* const found = patterns_.as<SSImputationPattern>();
    for (i64 row = 0; row < n_; ++row) {
      const Origin& origin = origins[row];
      if (row == 0 || compare(origin.observed, origins[row - 1].observed)) {
        i64 known = 1;
        for (i64 word = 0; word < words_; ++word) known += std::popcount(origin.observed[word]);
        found[pattern_count_++] = {origin.observed, origin.observation, row, 0, known};
      }
      ++found[pattern_count_ - 1].count;
    }
    std::sort(found, found + pattern_count_,
              [](const auto& a, const auto& b) { return a.first_observation < b.first_observation; });
  }

  void fill_rows() {
    for (const SSImputationPattern& pattern : patterns()) {
      for (i64 k = pattern.first_row; k < pattern.first_row + pattern.count; ++k) {
        T* value = row(k);
        *value++ = 1;
        for (i64 i = 0; i < p_; ++i) {
          if (pattern.observes(i)) *value++ = T(x(i, origins_.as<Origin>()[k].observation) - centre(i));
        }
      }
    }
  }

  // Calls f(number, variable, observation, value) for each missing value as it is imputed. They are numbered by
  // observation, then by variable.
  template <class F> void for_each_missing(F f) const {
    for (const SSImputationPattern& pattern : patterns()) {
      for (i64 k = pattern.first_row; k < pattern.first_row + pattern.count; ++k) {
        const Origin& origin = origins_.as<Origin>()[k];
        i64 number = origin.missing_before;
        const T* imputed = row(k) + pattern.known;
        for (i64 i = 0; i < p_; ++i) {
          if (!pattern.observes(i)) f(number++, i, origin.observation, T(*imputed++ + centre(i)));
        }
      }
    }
  }

 public:
  IncompleteData(i64 p, i64 n, i64 storage, T* x)
      : p_(p),
        n_(n),
        words_((p + 63) / 64),
        by_variable_(storage == SS_STORAGE_ROWS),
        x_(x),
        masks_(n * words_ * sizeof(u64)),
        origins_(n * sizeof(Origin)),
        patterns_(n * sizeof(SSImputationPattern)),
        rows_(n * (p + 1) * sizeof(T)),
        centres_(p * sizeof(double)),
        counts_(p * sizeof(i64)) {
    if (!*this) return;
    take_census();
    find_patterns();
    fill_rows();
  }

  // False when there was no memory for the data.
  explicit operator bool() const { return masks_ && origins_ && patterns_ && rows_ && centres_ && counts_; }

  i64 variable_count() const { return p_; }
  i64 observation_count() const { return n_; }
  double centre(i64 variable) const { return centres_.as<double>()[variable]; }
  T* row(i64 k) const { return rows_.as<T>() + k * (p_ + 1); }
  std::span<const SSImputationPattern> patterns() const {
    return {patterns_.as<SSImputationPattern>(), std::size_t(pattern_count_)};
  }

  void copy_missing(T* values) const {
    for_each_missing([=](i64 number, i64, i64, T value) { values[number] = value; });
  }
  void complete_observations() const {
    for_each_missing([this](i64, i64 variable, i64 observation, T value) { x(variable, observation) = value; });
  }
};
