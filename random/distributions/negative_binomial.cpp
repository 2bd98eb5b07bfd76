// The number of failures before success number a, for any positive a, where each trial has the chance p.
#include <cstddef>

#include "random/distributions/regions.h"

namespace {

struct Trials {
  double a, p, q = 1 - p;

  double mean() const { return q * a / p; }
  double mode() const { return (a - 1) * q / p; }               // its whole part is the mode
  double ratio(double k) const { return (k + a - 1) * q / k; }  // f(k) / f(k - 1)
  Law<2> law() const { return {__kivdLn(q), {{0, 1, -1}, {a - 1, 1, 1}}}; }
};

// How the probabilities next to the mode follow from each other.
struct Steps {
  Trials trials;
  double mode;

  double up(double f, int j) const { return f * trials.ratio(mode + j); }
  double down(double f, int j) const { return f / trials.ratio(mode - j + 1); }
};

// A hat with a flat part over the mode, slopes beside it and exponential tails, in single or double precision. Straight
// lines fall from the mode's top to the flat part's ends, and from there to zero; what lies below is accepted at once.
template <class T> struct Hat {
  static constexpr int near = 64;

  struct Line {
    T slope, offset;
    float operator()(float x) const { return float(std::fma(slope, T(x), offset)); }
  };
  struct Slope {
    T scale, shift, origin, length, height;
    Line line;  // the hat is parallel to it
  };
  struct Tail {
    T scale, start, height;
  };

  T mode;
  T shares[5];  // of the regions in the hat's area, summed up
  Neighbours<T, near> next_to_mode;
  T ln_mode;       // of f there, but for a constant
  T width, start;  // of the flat part
  Line right_line, left_line;
  Slope right_slope, left_slope;
  Tail right_tail, left_tail;

  Hat() = default;
  explicit Hat(const Trials& trials);

  // The formulas of the hat hold for a from 2 on, and not for all of these.
  bool is_valid() const { return start >= 2 && left_tail.start >= 1; }
};

// One side of a hat, as its formulas take it: from `edge`, where f is `height`, a line falls to zero at `foot`.
struct Side {
  double edge, height, length, foot;
  double distance;           // from the line to the hat above it
  double ln_ratio, at_foot;  // of the tail

  template <class F>
  Side(const Trials& trials, const F& f, double flat_end, bool right) : edge(right ? flat_end : flat_end + 1) {
    const double last = trials.ratio(right ? flat_end + 1 : flat_end);
    height = f(flat_end);
    length = (right ? 1 : last) / (1 - last);
    foot = edge + length;
    const double k = std::trunc(foot), f_k = f(k), ratio = trials.ratio(right ? k + 1 : k), exponent = foot - k - right;
    distance = right ? f_k / trials.ratio(k) : f_k * trials.ratio(k + 1);
    pux::Pow<pux::HA>(1, &ratio, &exponent, &at_foot);
    at_foot *= f_k;
    ln_ratio = __kivdLn(ratio);
  }
  double slope_area() const { return (0.5 * height + distance) * std::abs(length); }
  double tail_area() const { return at_foot / std::abs(ln_ratio); }
};

template <class T> Hat<T>::Hat(const Trials& trials) {
  const double real_mode = sizeof(T) == 8 ? trials.mode() : float(float(trials.q) * float(trials.a - 1) / trials.p);
  const double m = std::trunc(real_mode), middle = real_mode - 0.5, reach = __kivdSqrt(real_mode / trials.p + 0.25);
  mode = T(m);
  next_to_mode.set(Steps{trials, m});
  auto f = [&](double k) {  // relative to the mode's
    if (std::abs(k - m) <= near) return double(next_to_mode.at(int(k - m)));
    const double x[] = {k, m};
    double ln_f[2];
    trials.law().ln(2, x, ln_f);
    ln_f[0] -= ln_f[1];
    pux::Exp<pux::HA>(1, ln_f, ln_f);
    return ln_f[0];
  };
  const double left_end = std::trunc(middle - reach), right_end = std::ceil(middle + reach);
  const Side left(trials, f, left_end, false), right(trials, f, right_end, true);

  const double areas[] = {right.edge - left.edge, right.slope_area(), left.slope_area(), right.tail_area(),
                          left.tail_area()};
  double total = 0, sum = 0;
  for (double area : areas) total += T(area);
  for (int i = 0; i < 5; ++i) shares[i] = T(T(sum += T(areas[i])) / total);

  width = T((right.edge - left.edge) / shares[0]);
  start = T(left.edge);
  const double right_fall = (1 - right.height) / (m - right_end), left_fall = (1 - left.height) / (m - left_end);
  right_line = {T(right_fall), T(1 - right_fall * m)};
  left_line = {T(left_fall), T(1 - left_fall * (m + 1))};
  auto slope = [this](const Side& side, int region) -> Slope {
    const double b = side.distance / side.height, scale = (2 * b + 1) / (shares[region] - shares[region - 1]);
    const double fall = side.height / -side.length;
    return {T(scale),       T(b * b - scale * shares[region - 1]), T(side.foot + side.length * b), T(side.length),
            T(side.height), {T(fall), T(fall * -side.foot)}};
  };
  right_slope = slope(right, 1);
  left_slope = slope(left, 2);
  auto tail = [this](const Side& side, int region) -> Tail {
    return {T(1 / side.ln_ratio), T(side.foot), T(side.at_foot / (shares[region] - shares[region - 1]))};
  };
  right_tail = tail(right, 3);
  left_tail = tail(left, 4);
}

// Candidates of the flat part and of the slopes. Those below a line get a second number that is always low enough.
template <class T> void take_flat_part(PairList list, const Hat<T>& hat) {
  const T middle = hat.mode + T(0.5);
  for (int i = 0; i < list.count; ++i) {
    const float x = float(std::fma(T(list.u[i]), hat.width, hat.start));
    const float line = x > middle ? hat.right_line(x) : hat.left_line(x);
    list.x[i] = x;
    list.v[i] = list.v[i] <= line ? -1 : list.v[i];
  }
}
template <class Slope> void take_slope(PairList list, const Slope slope) {
  using T = decltype(slope.scale);
  for (int i = 0; i < list.count; ++i) list.x[i] = float(std::fma(T(list.u[i]), slope.scale, slope.shift));
  pux::Sqrt(list.count, list.x, list.x);
  for (int i = 0; i < list.count; ++i) {
    const float root = list.x[i], x = float(std::fma(-slope.length, T(root), slope.origin));
    const float v = float(list.v[i] * root * slope.height);
    list.x[i] = x;
    list.v[i] = v <= slope.line(x) ? -1 : v;
  }
}
template <class T, class Tail> void take_tail(PairList list, T start, const Tail& tail) {
  exponential_tail(list, start, tail.height, tail.scale, tail.start);
}

template <class T> int from_hat(StreamState* stream, int n, i32* r, const Trials& trials, const Hat<T>& hat) {
  const Peak peak(hat.next_to_mode, hat.mode, trials.law());
  const T(&shares)[5] = hat.shares;
  return accept_some<most_candidates>(stream, n, r, [&](int pairs, const float* numbers, i32* accepted) {
    Regions<5> regions(pairs, numbers, 1, {shares[0], shares[1], shares[2], shares[3]});
    take_flat_part(regions[0], hat);
    take_slope(regions[1], hat.right_slope);
    take_slope(regions[2], hat.left_slope);
    take_tail(regions[3], shares[2], hat.right_tail);
    take_tail(regions[4], shares[3], hat.left_tail);
    truncate(regions.from(0));
    peak.test(regions.from(0));
    return regions.gather(accepted);
  });
}

struct Record {
  double a = 0, p = 0;
  union {
    double cdf[164];
    Hat<float> single_hat;
    Hat<double> double_hat;
  };
  Record() {}
};
static_assert(sizeof(Record) == 1328 && sizeof(Hat<float>) == 161 * sizeof(float));

// Poisson numbers whose means follow a gamma law. One by one, so that the stream doesn't tell how many were asked for.
int mix(StreamState* stream, int n, i32* r, const Trials& trials) {
  int status = KIV_OK;
  for (int i = 0; i < n && status >= 0; ++i) {
    double mean;
    status = _kivdRngGamma(0, stream, 1, &mean, trials.a, 0, trials.q / trials.p);
    if (status >= 0) status = _kiviRngPoissonV(0, stream, 1, r + i, &mean);
  }
  return status;
}

template <class T> int reject(StreamState* stream, int n, i32* r, const Trials& trials, Hat<T>& hat, bool is_set_up) {
  OwnCallback callback(finite_ln_zero<float>);
  if (!is_set_up) hat = Hat<T>(trials);
  if (!hat.is_valid()) return mix(stream, n, r, trials);
  return from_hat(stream, n, r, trials, hat);
}

int invert_law(StreamState* stream, int n, i32* r, const Trials& trials, double* cdf, bool is_set_up) {
  const int mode = int(std::max(trials.mode(), 0.)), size = mode + 64;
  auto next = [trials](double f, int k) { return (trials.a + (k - 1)) * trials.q * f / k; };
  if (!is_set_up) {
    double f;
    pux::Powx<pux::HA>(1, &trials.p, trials.a, &f);
    accumulate(f, size, cdf, next);
  }
  // Below the mode, a number equal to an entry belongs to it.
  double limits[164];
  std::copy_n(cdf, size, limits);
  for (int k = 0; k < mode; ++k) limits[k] = std::bit_cast<double>(std::bit_cast<u64>(limits[k]) + 1);
  return invert<2048>(stream, n, r, limits, size, next);
}

}  // namespace

int _kiviRngNegbinomial(int, StreamState* stream, int n, i32* r, double a, double p) {
  if (!(a > 0 && p > 0 && p <= 1)) return KIV_ERR_BAD_ARGUMENT;
  Record* record = kept_record<Record>(stream, CHUNK_NEGBINOMIAL);
  if (!record) return KIV_ERR_NO_MEMORY;
  MaskedExceptions masked;
  const Trials trials = {a, p};
  const bool is_set_up = record->a == a && record->p == p;
  record->a = a, record->p = p;
  if (trials.mode() >= 0x1p31) return KIV_ERR_BAD_ARGUMENT;  // hardly a result would fit
  if (trials.mean() >= 10737418.24) return reject(stream, n, r, trials, record->double_hat, is_set_up);
  if (trials.mode() >= 100) return reject(stream, n, r, trials, record->single_hat, is_set_up);
  return invert_law(stream, n, r, trials, record->cdf, is_set_up);
}
