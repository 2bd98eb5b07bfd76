// Rejection from a hat over a discrete law f. The hat consists of several regions. The first of a pair of uniform
// numbers chooses the region, and both together a point (x, v) in it. The whole part of x is accepted if
// v <= f(x) / f(mode). Pairs are sorted by their region, so that each step is a loop over a dense list.
#pragma once
#include "random/distributions/rejection.h"
#include "random/distributions/whole_numbers.h"

constexpr int max_candidates = 1024;  // of a batch

// The candidates of one region or of several. u and v start as the pair's numbers; v ends as the point's height.
struct Candidates {
  int count;
  float *u, *v, *x;
  int* alive;  // 1 until the candidate is rejected
};

// A batch of pairs, sorted by their region.
template <int regions> class Regions {
  // The regions' counters share one register: in memory, each increment would wait for the last.
  static constexpr int counter_bits = 12;
  static_assert(regions * counter_bits <= 64 && max_candidates < 1 << counter_bits);
  static int counter(u64 counters, int shift) { return int(counters >> shift & ((1 << counter_bits) - 1)); }

  int pairs_, start_[regions + 1];
  int place_[max_candidates];  // of each pair in the lists
  float u_[max_candidates], v_[max_candidates], x_[max_candidates];
  int alive_[max_candidates];

 public:
  // u is a pair's first number times the scale, and its region is the number of bounds that u lies above.
  template <class T>
  Regions(int pairs, const float* numbers, float scale, const T (&bounds)[regions - 1]) : pairs_(pairs) {
    int shift[max_candidates];  // of the counter of each pair's region
    for (int i = 0; i < pairs; ++i) {
      int region = 0;
      for (T bound : bounds) region += !(scale * numbers[2 * i] <= bound);
      shift[i] = region * counter_bits;
      alive_[i] = 1;
    }
    u64 sizes = 0, next_places = 0;
    for (int i = 0; i < pairs; ++i) sizes += u64(1) << shift[i];
    start_[0] = 0;
    for (int k = 0; k < regions; ++k) {
      next_places |= u64(start_[k]) << k * counter_bits;
      start_[k + 1] = start_[k] + counter(sizes, k * counter_bits);
    }
    for (int i = 0; i < pairs; ++i) {
      const int place = counter(next_places, shift[i]);
      next_places += u64(1) << shift[i];
      place_[i] = place;
      u_[place] = scale * numbers[2 * i];
      v_[place] = numbers[2 * i + 1];
    }
  }

  // The regions from `first` up to the one before `end`.
  Candidates from(int first, int end = regions) {
    const int start = start_[first];
    return {start_[end] - start, u_ + start, v_ + start, x_ + start, alive_ + start};
  }
  Candidates operator[](int region) { return from(region, region + 1); }
  Candidates all() { return from(0); }

  // Writes the candidates that are alive, in the order in which they were drawn, and returns their number.
  int gather(i32* accepted) const {
    i32 value[max_candidates];
    for (int i = 0; i < pairs_; ++i) value[i] = i32(std::min(x_[i], largest_result<float>));
    int count = 0;
    for (int i = 0; i < pairs_; ++i) add_if(alive_[place_[i]], value[place_[i]], accepted, count);
    return count;
  }
};

// Takes the candidates' whole parts, and rejects those outside [0, upper]. These become 0, so that all are finite.
inline void truncate(Candidates list, float upper = std::numeric_limits<float>::max()) {
  for (int i = 0; i < list.count; ++i) {
    const float whole = std::trunc(list.x[i]);
    const bool inside = (0 <= whole) & (whole <= upper);
    list.x[i] = inside ? whole : 0;
    list.alive[i] &= inside;
  }
}

// Writes ln v to x, from which a tail's points are made. Where v is 0 the point would lie beyond all that the law can
// give, and its height of 0 would pass any test: such a candidate is rejected.
inline void take_ln_v(Candidates tail) {
  if (tail.count == 0) return;
  pux::Ln(tail.count, tail.v, tail.x);
  for (int i = 0; i < tail.count; ++i) tail.alive[i] = tail.v[i] > 0;
}

// The hat of BTPE and PTPE. The triangle lies under the law: its candidates need no test.
namespace triangle_hat {

enum Region { Triangle, Parallelograms, LeftTail, RightTail, regions };

// An exponential tail that begins at x = edge, and at u = start. `step` is 1 / rate, with the sign of ln v's effect.
inline void place_tail(Candidates tail, float start, float rate, float step, float edge) {
  take_ln_v(tail);
  for (int i = 0; i < tail.count; ++i) {
    tail.x[i] = tail.x[i] * step + edge;
    tail.v[i] = (tail.u[i] - start) * tail.v[i] * rate;
  }
}

// The points of all regions but the triangle.
template <class Hat> void place_sides(const Hat& hat, Regions<regions>& batch) {
  const Candidates sides = batch[Parallelograms];
  const float p1 = hat.p1, inverse_p1 = hat.inverse_p1, c = hat.c, inverse_c = hat.inverse_c, xl = hat.xl, xm = hat.xm;
  for (int i = 0; i < sides.count; ++i) {
    // x = xl + (u - p1) / c, and v = v c + 1 - |xm - x| / p1
    const float x = (sides.u[i] - p1) * inverse_c + xl;
    const float v = sides.v[i] * c + 1 - std::abs(xm - x) * inverse_p1;
    sides.x[i] = x;
    sides.v[i] = v;
    sides.alive[i] = !(v > 1);
  }
  place_tail(batch[LeftTail], hat.p2, hat.lambda_l, hat.inverse_lambda_l, hat.xl);
  place_tail(batch[RightTail], hat.p3, hat.lambda_r, -hat.inverse_lambda_r, hat.xr);
}

}  // namespace triangle_hat
