// Observations with missing values, grouped by the variables that they miss.
#pragma once
#include <bit>
#include <cstring>
#include <span>

#include "statistics/task/task.h"
#include "statistics/workspace.h"
#include "vector_math/scalar.h"

// Negative quiet NaNs stand for missing values. Other NaNs are values like any.
template <class T> bool is_missing(const T& value) { return pattern(value) >= pattern(SS_MISSING_VALUE<T>); }

// Observations that miss the same variables: rows of the data.
struct SSImputationPattern {
  const u64* observed;  // a bit for each variable
  i64 first_observation, first_row, count;
  i64 known;  // the values that begin each row: 1 and the observed ones

  bool observes(i64 variable) const { return observed[variable / 64] >> variable % 64 & 1; }
};

// Where a row of the data comes from.
struct SSImputationNode {
  const u64* observed;
  i64 observation, missing_before;  // how many values earlier observations miss
};

// A copy of the observations, where each is a row: 1, its observed values, and its missing ones as they are imputed.
// Every variable is centred on the mean of what is observed of it, so that sums of squares keep their digits.
template <class T> class IncompleteData {
  const i64 p_, n_, words_;
  const bool by_variable_;
  T* const x_;
  u64* masks_;
  SSImputationNode* nodes_;
  SSImputationPattern* patterns_;
  T* rows_;
  double* centres_;
  i64* counts_;  // of what is observed of each variable
  const Workspace workspace_;
  i64 pattern_count_ = 0;

  T& x(i64 variable, i64 observation) const {
    return x_[by_variable_ ? variable * n_ + observation : observation * p_ + variable];
  }

  void take_census() {
    i64 missing = 0;
    std::fill_n(centres_, p_, 0);
    std::fill_n(counts_, p_, 0);
    for (i64 j = 0; j < n_; ++j) {
      u64* const mask = masks_ + j * words_;
      std::fill_n(mask, words_, 0);
      nodes_[j] = {mask, j, missing};
      for (i64 i = 0; i < p_; ++i) {
        const T& value = x(i, j);
        if (is_missing(value)) {
          ++missing;
        } else {
          mask[i / 64] |= u64(1) << i % 64;
          centres_[i] += value;
          ++counts_[i];
        }
      }
    }
    for (i64 i = 0; i < p_; ++i) centres_[i] /= double(std::max<i64>(counts_[i], 1));
  }

  // The mean of equal values is rounded. A constant variable is centred on its value, so that nothing is left of it.
  void correct_constants() {
    for (i64 i = 0; i < p_; ++i) {
      const T* first = nullptr;
      bool is_constant = true;
      for (i64 j = 0; j < n_ && is_constant; ++j) {
        const T& value = x(i, j);
        if (is_missing(value)) continue;
        if (!first) first = &value;
        is_constant = value == *first;
      }
      if (first && is_constant) centres_[i] = *first;
    }
  }

  // Sorts the observations by what they miss. The patterns come in the order in which the data show them.
  void find_patterns() {
    auto compare = [this](const u64* a, const u64* b) { return std::memcmp(a, b, words_ * sizeof(u64)); };
    std::sort(nodes_, nodes_ + n_, [=](const SSImputationNode& a, const SSImputationNode& b) {
      const int order = compare(a.observed, b.observed);
      return order ? order < 0 : a.observation < b.observation;
    });
    for (i64 row = 0; row < n_; ++row) {
      const SSImputationNode& node = nodes_[row];
      if (row == 0 || compare(node.observed, nodes_[row - 1].observed)) {
        i64 known = 1;
        for (i64 word = 0; word < words_; ++word) known += std::popcount(node.observed[word]);
        patterns_[pattern_count_++] = {node.observed, node.observation, row, 0, known};
      }
      ++patterns_[pattern_count_ - 1].count;
    }
    std::sort(patterns_, patterns_ + pattern_count_,
              [](const auto& a, const auto& b) { return a.first_observation < b.first_observation; });
  }

  void fill_rows() {
    for (const SSImputationPattern& pattern : patterns()) {
      for (i64 k = pattern.first_row; k < pattern.first_row + pattern.count; ++k) {
        T* value = row(k);
        *value++ = 1;
        for (i64 i = 0; i < p_; ++i) {
          if (pattern.observes(i)) *value++ = T(x(i, nodes_[k].observation) - centre(i));
        }
      }
    }
  }

  // Calls f(number, variable, observation, value) for each missing value as it is imputed. They are numbered by
  // observation, then by variable.
  template <class F> void for_each_missing(F f) const {
    for (const SSImputationPattern& pattern : patterns()) {
      for (i64 k = pattern.first_row; k < pattern.first_row + pattern.count; ++k) {
        const SSImputationNode& node = nodes_[k];
        i64 number = node.missing_before;
        const T* imputed = row(k) + pattern.known;
        for (i64 i = 0; i < p_; ++i) {
          if (!pattern.observes(i)) f(number++, i, node.observation, T(*imputed++ + centre(i)));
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
        workspace_(Array(masks_, n_ * words_), Array(nodes_, n_), Array(patterns_, n_), Array(rows_, n_ * (p_ + 1)),
                   Array(centres_, p_), Array(counts_, p_)) {
    if (!workspace_) return;
    take_census();
    correct_constants();
    find_patterns();
    fill_rows();
  }

  // False when there was no memory for the data.
  explicit operator bool() const { return bool(workspace_); }

  i64 variable_count() const { return p_; }
  i64 observation_count() const { return n_; }
  double centre(i64 variable) const { return centres_[variable]; }
  i64 observed_count(i64 variable) const { return counts_[variable]; }
  T* row(i64 k) const { return rows_ + k * (p_ + 1); }
  std::span<const SSImputationPattern> patterns() const { return {patterns_, std::size_t(pattern_count_)}; }

  void copy_missing(T* values) const {
    for_each_missing([=](i64 number, i64, i64, T value) { values[number] = value; });
  }
  void complete_observations() const {
    for_each_missing([this](i64, i64 variable, i64 observation, T value) { x(variable, observation) = value; });
  }
};
