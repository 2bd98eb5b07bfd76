// The records that distributions keep in a stream's chunks. Saved images carry them byte for byte, so their fields stay
// as they are, needed or not, and they have no padding. f is a discrete law's probability function.
#pragma once
#include <cstddef>
#include <cstdlib>

#include "support/integers.h"

// A pair of uniform numbers whose first Gaussian number was delivered and whose second wasn't.
template <class T> struct BoxMullerPair {
  static constexpr T none = -1;
  T u1 = none, u2 = none;
};

// A candidate of Marsaglia and Tsang's method that was drawn but not needed; none while u is negative.
template <class T> struct GammaCarry {
  static constexpr T none = -1;
  T u = none, x = 0;
};

// f(mode - 1) / f(mode), f(mode - 2) / f(mode) and so on, and the same above the mode.
template <class T, int entries> struct RatioTable {
  static constexpr int reach = entries;
  T sides[2][reach];

  // f(mode + k) / f(mode), for 1 <= |k| <= reach.
  T& operator[](int k) { return sides[k > 0][std::abs(k) - 1]; }
  T operator[](int k) const { return sides[k > 0][std::abs(k) - 1]; }
};

// The hat of PTPE, with the names of Kachitvichyanukul and Schmeiser.
struct PtpeHat {
  float key;  // the mean
  float mode, inverse_mode, inverse_mode_cubed;
  float ln_mode_by_mean;
  float p1, p2, p3, p4;  // the regions' areas, summed up: triangle, parallelograms, left and right tail
  float c;               // the parallelograms' height
  float inverse_c, inverse_p1;
  float xm, xl, xr;          // the triangle's apex and its left and right end
  float lambda_l, lambda_r;  // the tails' rates
  float inverse_lambda_l, inverse_lambda_r;
  float g0;  // the terms of ln(f(x) / f(mode)) that don't depend on x
  RatioTable<float, 32> ratios;
};

// The hat for the last large mean, and the distribution function for the last small one.
struct PoissonSetup {
  PtpeHat hat;
  double cdf_key;  // the mean
  double cdf[44];
};
static_assert(sizeof(PoissonSetup) == 696 && offsetof(PoissonSetup, cdf_key) == 336);

// The hat of BTPE. Its fields mean what they do in PtpeHat.
struct BtpeHat {
  float npq;  // the variance
  float ffm;  // (n + 1) p, whose whole part is the mode
  float mode;
  float p1, p2, p3, p4;
  float share1, share2, share3;  // p1, p2 and p3 over p4
  float xm, xl, xr;
  float lambda_l, lambda_r;
  float inverse_lambda_l, inverse_lambda_r;
  float c, inverse_c, inverse_p1, inverse_npq;
  float s;  // p / q
  RatioTable<float, 32> ratios;
};
static_assert(sizeof(BtpeHat) == 344);

// f(k) / f(k - 1) = a / k - s.
struct BinomialTable {
  double a, s;
  double cdf[63];
};

struct BinomialSetup {
  enum Regime : u64 { None, Btpe, Inversion, BtpeWithExactTest };

  double key_ntrial, key_p;
  union {
    BinomialTable table;  // first, since it is the larger: {} zeroes all of the union
    BtpeHat hat;
  };
  Regime regime;  // that wrote the rest
};
static_assert(sizeof(BinomialSetup) == 544);

// Five regions: a rectangle over the mode, and on each side a parallelogram and a geometric tail.
template <class T> struct NegbinomialHat {
  struct Line {
    T slope, offset;
  };
  // With w = sqrt(scale u + shift), a pair (u, v) stands for the point (origin - c w, v w g).
  struct Parallelogram {
    T scale, shift, origin, c, g;
    Line squeeze;
  };
  // A pair stands for the point (rate ln v + start, u' v height), where u' is u's distance from the region's start.
  struct Tail {
    T rate, start, height;
  };

  T mode;
  T region_cum[5];  // the regions' probabilities, summed up
  RatioTable<T, 64> ratios;
  T log_mode_term;  // ln f(mode), but for a constant
  T centre_width, centre_start;
  Line squeeze_right, squeeze_left;  // of the rectangle
  Parallelogram par_right, par_left;
  Tail tail_right, tail_left;
};
static_assert(sizeof(NegbinomialHat<float>) == 161 * sizeof(float));

// The keys tell the regime, and with it the member in use.
struct NegbinomialSetup {
  double key_a, key_p;
  union {
    double cdf[164];  // first, since it is the largest: {} zeroes all of the union
    NegbinomialHat<float> single_hat;
    NegbinomialHat<double> double_hat;
  };
};
static_assert(sizeof(NegbinomialSetup) == 1328);

// The start of both hypergeometric set-ups: the caller's parameters, which tell the regime.
struct HypergeometricKeys {
  double key_l, key_m, key_s;
  bool operator==(const HypergeometricKeys&) const = default;
};

// It is followed by a table with room for every value of the support, which has at least two.
struct HypergeometricTableSetup {
  HypergeometricKeys keys;
  double count;  // of the entries in use
  double mode;

  double* table() { return reinterpret_cast<double*>(this + 1); }
  static constexpr i32 bytes(i64 values) { return i32(sizeof(HypergeometricTableSetup) + values * sizeof(double)); }
};

// The hat of H2PE, with the names of Kachitvichyanukul and Schmeiser.
struct HypergeometricH2peSetup {
  HypergeometricKeys keys;
  float p1, p2, p3;      // the regions' areas, summed up: rectangle, left and right tail
  float xl, xr;          // the rectangle's ends
  float xm, xn, xk, nm;  // the four numbers whose factorials divide f(mode), each plus a half
  float lamdl, lamdr;    // the tails' rates
  float inv_lamdl, inv_lamdr;
  u32 unused;
  double lnf_mode;  // the sum of those factorials' logarithms
  RatioTable<float, 64> ratios;
};
static_assert(sizeof(HypergeometricH2peSetup) == 600 && offsetof(HypergeometricH2peSetup, lnf_mode) == 80);
