/*
 * Reads the parameters of quasi-random engines and moves their streams through the points. A
 * stream's place is the current point's index and how many of its components are pending, which
 * must agree with x. Both moves test their limits before changing the state.
 */
#include "random/quasi_random/quasi_random.h"

#include <utility>

u32 built_in_dimension(int n, const u32* params, u32 capacity) {
  return n > 0 && params[0] >= 1 && params[0] <= capacity ? params[0] : 1;
}

UserParams::UserParams(int n, const u32* params) {
  if (n < 3 || i32(params[0]) <= 0 || params[1] != QRNG_USER_PARAMS) return;
  dimen = params[0];
  format = params[2];
  next = params + 3;
  left = n - 3;
}

const u32* UserParams::take(u64 n) {
  if (n > left) {
    // With both cleared, later takes of one or more words fail too, so callers can test the format
    // once at the end.
    format = 0;
    left = 0;
    return nullptr;
  }
  left -= n;
  return std::exchange(next, next + n);
}

int start(QrngCounters& s, const Points& p) {
  std::copy_n(p.plane(0), p.dimen, p.x);
  s.index = 1;
  s.dimen = p.dimen;
  s.selected_dim = s.all;
  s.pending = 0;
  return KIV_OK;
}

int select_dimension(QrngCounters& s, Points points, u32 k) {
  if (k >= s.dimen) return KIV_ERR_NO_LEAPFROG;
  if (k == s.selected_dim) return KIV_OK;
  Points selected = points.part(k, 1);
  bool first_selection = s.selected_dim == s.all;
  // If component k of the current point was already taken, its next number lies in the next point.
  if (!first_selection || k < points.taken) {
    if (s.index == UINT32_MAX) return KIV_ERR_NO_LEAPFROG;  // no point is left
    if (!first_selection) {                                 // x[k] was left behind: start from point 0
      *selected.x = 0;
      selected.index = 0;
    }
    ++s.index;
    selected.move_to(s.index);
  }
  s.selected_dim = k;
  s.pending = 0;
  return KIV_OK;
}

int skip_numbers(QrngCounters& s, Points points, u64 count) {
  constexpr u64 last = UINT32_MAX - 1;  // point that can be delivered
  u64 whole = count / s.dimen;
  // Testing `whole` alone first keeps the sum from wrapping.
  if (whole > last || s.index + whole > last) return KIV_ERR_NO_SKIPAHEAD;
  u64 place = points.taken + count;
  points.move_to(u32(s.index + place / s.dimen));
  s.index = points.index;
  // With 5 dimensions, 2 taken and count 9, place is 11: two points on, 1 taken, 4 pending.
  u32 taken = place % s.dimen;
  s.pending = taken ? s.dimen - taken : 0;
  return KIV_OK;
}
