// The tests that compare a candidate's height v with f(x) / f(mode).
#pragma once
#include <utility>

#include "random/distributions/chunk_records.h"
#include "random/distributions/regions.h"

// ln(f(x) / f(mode)) in double precision, for a law of the form f(x) = C base^x Gamma(z1)^(+-1) Gamma(z2)^(+-1) ...,
// where each z is a constant plus or minus x. No large terms cancel in it, whatever the parameters are: it serves where
// they do in a method's own test.
template <int factors> class ExactLaw {
 public:
  struct GammaFactor {
    double z_at_0;
    int direction, power;  // each 1 or -1: Gamma(z_at_0 + direction x)^power
  };

  ExactLaw(double mode, double base, const GammaFactor (&gammas)[factors]) : mode_(mode), slope_(__kivdLn(base)) {
    for (int j = 0; j < factors; ++j) {
      const auto [z_at_0, direction, power] = gammas[j];
      const double z0 = z_at_0 + direction * mode;
      terms_[j] = {z0, 1 / z0, double(direction), double(power)};
      slope_ += power * direction * (__kivdLn(z0) - 1);
      constant_ -= power * stirling_correction(z0);
    }
  }

  // With z = z0 + d, z0 belonging to the mode, Stirling's series gives
  // ln Gamma(z) - ln Gamma(z0) = (z - 1/2) ln(1 + d / z0) + d (ln z0 - 1) + S(z) - S(z0).
  void ln_ratios(int count, const double* x, double* r) const {
    double ln[max_candidates];
    const double mode = mode_, slope = slope_, constant = constant_;
    for (int i = 0; i < count; ++i) r[i] = slope * (x[i] - mode) + constant;
    for (const auto [z0, inverse_z0, direction, power] : terms_) {
      for (int i = 0; i < count; ++i) ln[i] = direction * (x[i] - mode) * inverse_z0;
      pux::Log1p<pux::LA>(count, ln, ln);
      for (int i = 0; i < count; ++i) {
        const double z = z0 + direction * (x[i] - mode);
        r[i] += power * ((z - 0.5) * ln[i] + stirling_correction(z));
      }
    }
  }

 private:
  // S(z) = 1 / (12 z) - 1 / (360 z^3) + 1 / (1260 z^5)
  static double stirling_correction(double z) {
    const double t = 1 / z;
    return t * (1. / 12 - t * t * (1. / 360 - t * t * (1. / 1260)));
  }

  struct Term {
    double z0, inverse_z0, direction, power;
  } terms_[factors];
  double mode_, slope_, constant_ = 0;
};

// The candidates of a list that still await their test. Each test rejects some, and leaves those that it can't judge.
class Undecided {
  Candidates list_;
  int count_ = 0, index_[max_candidates];

 public:
  // The candidates i that are alive and for which needs_test(i) holds.
  template <class Predicate> Undecided(Candidates list, const Predicate& needs_test) : list_(list) {
    int count = 0;
    for (int i = 0; i < list.count; ++i) add_if(list.alive[i] & needs_test(i), i, index_, count);
    count_ = count;
  }
  explicit Undecided(Candidates list) : Undecided(list, [](int) { return true; }) {}

  // Judges those within `reach` of the mode. The mode itself is always accepted.
  template <class T, int entries>
  void test_by_table(const RatioTable<T, entries>& ratios, T mode, int reach = entries) {
    const Candidates list = list_;
    int left = 0;
    for (int j = 0, count = count_; j < count; ++j) {  // without branches, which no processor could foresee
      const int i = index_[j];
      const i64 k = i64(list.x[i] - mode), distance = std::abs(k);
      const bool is_far = distance > reach, is_near = !is_far & (k != 0);
      const T ratio = ratios.sides[k > 0][is_near * (distance - 1)];
      list.alive[i] = (!is_near) | (list.v[i] <= ratio);
      add_if(is_far, i, index_, left);
    }
    count_ = left;
  }

  // Judges all, by accepts(x, v).
  template <class Test> void test_each(const Test& accepts) {
    for (int j = 0, count = std::exchange(count_, 0); j < count; ++j) {
      const int i = index_[j];
      list_.alive[i] = accepts(list_.x[i], list_.v[i]);
    }
  }

  // Judges all.
  template <int factors> void test_by_law(const ExactLaw<factors>& law) {
    const int count = std::exchange(count_, 0);
    if (count <= 0) return;
    double x[max_candidates], ln_ratio[max_candidates];
    float ln_v[max_candidates];
    for (int j = 0; j < count; ++j) {
      x[j] = list_.x[index_[j]];
      ln_v[j] = std::max(list_.v[index_[j]], std::numeric_limits<float>::min());  // a height of 0 is no error
    }
    law.ln_ratios(count, x, ln_ratio);
    pux::Ln(count, ln_v, ln_v);
    for (int j = 0; j < count; ++j) list_.alive[index_[j]] = ln_v[j] <= ln_ratio[j];
  }
};
