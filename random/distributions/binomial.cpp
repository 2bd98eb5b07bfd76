// The number of successes in so many trials, each with the chance p. For p of a half and more, failures are drawn.
#include <cstddef>

#include "random/distributions/regions.h"

namespace {

// Kachitvichyanukul and Schmeiser's BTPE, for means of 30 and more: rejection with a hat over the mode.
struct Btpe {
  float variance, centre, mode;   // the mode is the centre's whole part
  float p1, p2, p3, p4;           // the areas of the hat's regions, summed up
  float share1, share2, share3;   // as parts of the whole area
  float middle, left, right;      // of the triangle
  float left_slope, right_slope;  // of the tails' logarithms
  float inverse_left_slope, inverse_right_slope;
  float c, inverse_c, inverse_p1, inverse_variance;
  float odds;  // of a success
  Neighbours<float, 32> next_to_mode;

  Btpe() = default;
  Btpe(i32 trials, double p, double mean) {
    const double q = 1 - p;
    const float q1 = float(q);
    variance = float(mean) * q1;
    inverse_variance = 1 / variance;
    centre = float(p + float(mean));
    mode = std::trunc(centre);
    odds = float(p / q1);

    p1 = std::trunc(float(2.195 * __kivdSqrt(variance) - 4.6 * q1)) + 0.5f;
    middle = mode + 0.5f;
    left = middle - p1;
    right = middle + p1;
    c = float(0.134 + 20.5 / (mode + 15.3));
    const double to_left = (double(centre) - left) / (centre - left * p);
    const float to_right = (right - centre) / (right * q1);
    left_slope = float(to_left * (1 + 0.5 * to_left));
    right_slope = float(to_right * (1 + 0.5 * to_right));
    p2 = float(p1 * (1 + 2.0 * c));
    p3 = p2 + c / left_slope;
    p4 = p3 + c / right_slope;
    share1 = p1 / p4;
    share2 = p2 / p4;
    share3 = p3 / p4;
    inverse_left_slope = 1 / left_slope;
    inverse_right_slope = 1 / right_slope;
    inverse_c = 1 / c;
    inverse_p1 = 1 / p1;

    next_to_mode.set(Steps{mode, float(trials + 1.) * odds, odds});
  }

 private:
  struct Steps {
    float mode, scale, odds;

    float up(float f, int j) const { return f * (scale / (mode + float(j)) - odds); }
    float down(float f, int j) const {
      const float i = mode - float(j - 1);
      return f * i / (scale - odds * i);
    }
  };
};

int from_hat(StreamState* stream, int n, i32* r, const Btpe& hat, i32 trials, double p) {
  const Law<2> law = {__kivdLn(p / (1 - p)), {{0, 1, -1}, {double(trials), -1, -1}}};
  const Peak peak(hat.next_to_mode, hat.mode, law);
  return accept_some<512>(stream, n, r, [&](int pairs, const float* numbers, i32* accepted) {
    Regions<4> regions(pairs, numbers, 1, {hat.share1, hat.share2, hat.share3});
    const PairList all = regions.from(0);
    for (int i = 0; i < pairs; ++i) all.u[i] *= hat.p4;
    place_candidates(hat, regions);
    truncate(all, float(trials));
    peak.test(regions.from(1));
    return regions.gather(accepted);
  });
}

// The distribution function's table, for smaller means.
struct Table {
  double scale, odds;
  double cdf[63];

  auto next() const {
    return [this](double f, int k) { return f * (scale / k - odds); };
  }
  // So many values are ever needed.
  static int size(i32 trials, double mean) { return int(std::min(std::trunc(mean) + 32, trials + 1.)); }

  Table() = default;
  Table(i32 trials, double p, double mean) {
    const double q = 1 - p;
    odds = p / q;
    scale = (trials + 1.) * odds;
    double f[64];
    pux::Powx<pux::HA>(1, &q, double(trials), f);
    const int last = int(mean) + 31;
    for (int k = 1; k <= last; ++k) f[k] = next()(f[k - 1], k);
    for (int k = last; k-- > 0;) f[k] += f[k + 1];  // small ones first
    for (int k = 0; k < last; ++k) cdf[k] = f[0] - f[k + 1];
    cdf[last] = f[0];
  }
};

enum Regime : u64 { None, Rejection, Inversion };
struct Record {
  double trials = 0, p = 0;
  union {
    Btpe btpe;
    Table table;
  };
  Regime regime = None;

  Record() {}
  bool is_for(Regime r, double t, double s) const { return regime == r && trials == t && p == s; }
};
static_assert(sizeof(Record) == 544 && offsetof(Btpe, next_to_mode) == 104 - 16);

}  // namespace

int _kiviRngBinomial(int, StreamState* stream, int n, i32* r, i32 ntrial, double p) {
  if (ntrial == 0) {
    std::fill_n(r, std::max(n, 0), 0);
    return KIV_OK;
  }
  if (!(ntrial > 0 && 0 <= p && p <= 1)) return KIV_ERR_BAD_ARGUMENT;
  Record* record = kept_record<Record>(stream, CHUNK_BINOMIAL);
  if (!record) return KIV_ERR_NO_MEMORY;

  const double rarer = p < 0.5 ? p : 1 - p, mean = ntrial * rarer;
  int status;
  if (mean >= 30) {
    const double trials = float(ntrial), single_p = float(p);
    if (!record->is_for(Rejection, trials, single_p)) {
      record->btpe = Btpe(ntrial, rarer, mean);
      record->trials = trials, record->p = single_p, record->regime = Rejection;
    }
    status = from_hat(stream, n, r, record->btpe, ntrial, rarer);
  } else {
    if (!record->is_for(Inversion, ntrial, p)) {
      record->table = Table(ntrial, rarer, mean);
      record->trials = ntrial, record->p = p, record->regime = Inversion;
    }
    const Table& table = record->table;
    status = invert<1024>(stream, n, r, table.cdf, Table::size(ntrial, mean), table.next());
  }
  if (status >= 0 && p >= 0.5)
    for (int i = 0; i < n; ++i) r[i] = ntrial - r[i];
  return status;
}
