// Rejection from a hat function over several regions: where a pair's first uniform number falls says how it makes a
// candidate, and the second one helps to decide on it. Include it first.
//
// Streams keep the hats, and carry them when they are saved. So their fields stay as they are, needed or not.
#pragma once

// GCC doesn't vectorise loops with a choice as long as comparisons may raise exceptions.
#pragma GCC optimize("no-trapping-math", "no-signaling-nans")

#include "random/distributions/rejection.h"
#include "random/distributions/whole_numbers.h"

constexpr int most_candidates = 1024;

// Pairs of one region or of several, with a candidate x for each. One is rejected by making it negative.
struct PairList {
  int count;
  float *u, *v, *x;
};

// Pairs sorted by their region.
template <int regions> class Regions {
  static constexpr int bits = 12;  // of a region's counter
  static_assert(regions * bits <= 64 && most_candidates < 1 << bits);

  int pairs_, start_[regions + 1];
  int place_[most_candidates];
  float u_[most_candidates], v_[most_candidates], x_[most_candidates];

 public:
  // A pair's region is the number of bounds that its first number, times the scale, is above.
  template <class T>
  Regions(int pairs, const float* numbers, float scale, const T (&bounds)[regions - 1]) : pairs_(pairs) {
    for (int i = 0; i < pairs; ++i) {
      int region = 0;
      for (T bound : bounds) region += !(scale * numbers[2 * i] <= bound);
      place_[i] = region * bits;
    }
    u64 counts = 0, next = 0;
    for (int i = 0; i < pairs; ++i) counts += u64(1) << place_[i];
    start_[0] = 0;
    for (int k = 0; k < regions; ++k) {
      next |= u64(start_[k]) << k * bits;
      start_[k + 1] = start_[k] + int(counts >> k * bits & ((1 << bits) - 1));
    }
    for (int i = 0; i < pairs; ++i) {
      const int shift = place_[i], place = int(next >> shift & ((1 << bits) - 1));
      next += u64(1) << shift;
      place_[i] = place;
      u_[place] = scale * numbers[2 * i];
      v_[place] = numbers[2 * i + 1];
    }
  }

  PairList from(int first, int end = regions) {
    const int start = start_[first];
    return {start_[end] - start, u_ + start, v_ + start, x_ + start};
  }
  PairList operator[](int region) { return from(region, region + 1); }

  // The candidates that weren't rejected, in the order in which they were drawn; the greatest i32 that a float can hold
  // stands for all above. Returns their number.
  int gather(i32* accepted) const {
    int count = 0;
    for (int i = 0; i < pairs_; ++i) {
      const float x = x_[place_[i]];
      add_if(x >= 0, i32(std::min(x, 0x1.fffffep30f)), accepted, count);
    }
    return count;
  }
};

// Takes the candidates' whole parts, and rejects those that aren't from 0 to the most.
inline void truncate(PairList list, float most = INFINITY) {
  for (int i = 0; i < list.count; ++i) {
    const float whole = std::trunc(list.x[i]);
    list.x[i] = (0 <= whole) & (whole <= most) ? whole : -1;
  }
}

// An exponential tail, which begins at `edge` and, among the first numbers, at `start`. `scale` is its mean distance
// from there, negative to the left. The second number becomes its part of the hat's height.
template <class T> void exponential_tail(PairList list, T start, T height, T scale, std::type_identity_t<T> edge) {
  if (list.count == 0) return;
  pux::Ln(list.count, list.v, list.x);
  for (int i = 0; i < list.count; ++i) {
    list.x[i] = float(std::fma(T(list.x[i]), scale, edge));
    list.v[i] = float((list.u[i] - start) * list.v[i] * height);
  }
}

// ln f(x), but for a constant: a multiple of x, and logarithms of (offset + x)! or (offset - x)!, added or subtracted.
template <int factorials> struct Law {
  double slope;
  struct {
    double offset;
    int sign, power;
  } factorial[factorials];

  void ln(int count, const double* x, double* r) const {
    double ln[most_candidates + 1];
    for (int i = 0; i < count; ++i) r[i] = slope * x[i];
    for (auto [offset, sign, power] : factorial) {
      for (int i = 0; i < count; ++i) ln[i] = offset + sign * x[i] + 1;
      pux::Ln(count, ln, ln);
      for (int i = 0; i < count; ++i) {  // Stirling's series
        const double k = offset + sign * x[i] + 1, t = 1 / k;
        r[i] += power * ((k - 0.5) * ln[i] - k + t * (1. / 12 - t * t * (1. / 360 - t * t / 1260)));
      }
    }
  }
};

// The probabilities next to the mode, relative to its own.
template <class T, int near> struct Neighbours {
  T f[2 * near];  // first those below the mode

  // down(f, j) gives f(mode - j) from the one before, up(f, j) gives f(mode + j).
  template <class Steps> void set(const Steps& steps) {
    decltype(steps.up(T(1), 1)) last = 1;
    for (int j = 1; j <= near; ++j) f[j - 1] = T(last = steps.down(last, j));
    last = 1;
    for (int j = 1; j <= near; ++j) f[near + j - 1] = T(last = steps.up(last, j));
  }

  T at(int k) const { return k == 0 ? T(1) : f[k > 0 ? near + k - 1 : -k - 1]; }
};

// Compares second numbers with f(x) / f(mode). Next to the mode a table tells it, farther away the law.
template <int near, class Law> class Peak {
  static constexpr int end = near + 1;

  double mode_;
  Law law_;
  float f_[2 * end + 1];  // infinite at both ends

  void test_far(PairList list, const int* far, int count) const {
    double x[most_candidates + 1], ln_f[most_candidates + 1];
    float ln_v[most_candidates];
    for (int i = 0; i < count; ++i) {
      x[i] = list.x[far[i]];
      ln_v[i] = list.v[far[i]];
    }
    x[count] = mode_;
    law_.ln(count + 1, x, ln_f);
    pux::Ln(count, ln_v, ln_v);
    for (int i = 0; i < count; ++i) list.x[far[i]] = ln_v[i] > ln_f[i] - ln_f[count] ? -1 : float(x[i]);
  }

 public:
  template <class T> Peak(const Neighbours<T, near>& neighbours, double mode, const Law& law) : mode_(mode), law_(law) {
    for (int k = -near; k <= near; ++k) f_[end + k] = float(neighbours.at(k));
    f_[0] = f_[2 * end] = INFINITY;
  }

  // Rejects candidates whose second number is above. Several loops, since GCC would branch in a single one.
  void test(PairList list) const {
    int place[most_candidates], far[most_candidates], count = 0;
    float most[most_candidates];
    for (int i = 0; i < list.count; ++i)
      place[i] = end + int(std::min(std::max(list.x[i] - mode_, double(-end)), double(end)));
    for (int i = 0; i < list.count; ++i) most[i] = f_[place[i]];
    for (int i = 0; i < list.count; ++i) {
      list.x[i] = list.v[i] <= most[i] ? list.x[i] : -1;
      place[i] = (most[i] > 2) & (list.x[i] >= 0) & (list.v[i] > 0);
    }
    for (int i = 0; i < list.count; ++i) {
      far[count] = i;
      count += place[i];
    }
    if (count > 0) test_far(list, far, count);
  }
};

// Kachitvichyanukul and Schmeiser's hat over a mode: a triangle whose numbers are accepted at once, parallelograms
// beside it and exponential tails. Afterwards the second numbers are the heights to compare with f(x) / f(mode).
template <class Hat> void place_candidates(const Hat hat, Regions<4>& regions) {
  const PairList triangle = regions[0], sides = regions[1];
  for (int i = 0; i < triangle.count; ++i) triangle.x[i] = std::fma(-hat.p1, triangle.v[i], hat.middle + triangle.u[i]);
  for (int i = 0; i < sides.count; ++i) {
    const float x = std::fma(sides.u[i] - hat.p1, hat.inverse_c, hat.left);
    const float v = std::fma(-std::abs(hat.middle - x), hat.inverse_p1, std::fma(sides.v[i], hat.c, 1.f));
    sides.x[i] = v > 1 ? -1 : x;
    sides.v[i] = v;
  }
  exponential_tail(regions[2], hat.p2, hat.left_slope, hat.inverse_left_slope, hat.left);
  exponential_tail(regions[3], hat.p3, hat.right_slope, -hat.inverse_right_slope, hat.right);
}
