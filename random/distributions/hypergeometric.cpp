// The number of marked elements in a sample drawn without replacement.
#include <cstddef>

#include "log_factorial_tables.h"
#include "random/distributions/regions.h"

namespace {

// The same law for less work: of the sample and the rest, and of the marked elements and the others, those that are
// fewer. Results x then go from 0 to `most`.
struct Reduced {
  i64 all, marked, others, sample, most, mode;

  Reduced(i64 l, i64 s, i64 m)
      : all(l),
        marked(std::min(m, l - m)),
        others(l - marked),
        sample(2 * s < l ? s : l - s),
        most(std::min(marked, sample)),
        mode(i64(float(sample + 1) * float(marked + 1) / float(l + 2))) {}

  // f(x + 1) / f(x) is gain(x) / loss(x + 1).
  template <class T> T gain(T x) const { return (T(marked) - x) * (T(sample) - x); }
  template <class T> T loss(T x) const { return x * (T(others - sample) + x); }

  Law<4> law() const {
    return {0, {{0, 1, -1}, {double(marked), -1, -1}, {double(sample), -1, -1}, {double(others - sample), 1, -1}}};
  }
};

constexpr double half_ln_2pi = 0.9189385332;

double ln_factorial(i64 k) {
  if (k < 16) return log_factorials[k];
  const double x = double(k), inverse = 1 / x;
  return (x + 0.5) * __kivdLn(x) - x + half_ln_2pi + inverse / 12 - inverse * inverse * inverse / 360;
}

struct Keys {
  double l, m, s;
  bool operator==(const Keys&) const = default;
};

// The distribution function, for a mode up to 39.
struct Table {
  Keys keys;
  double count, mode;

  static constexpr int largest_mode = 39;
  static i32 bytes(const Reduced& r) { return i32(sizeof(Table) + sizeof(double) * (r.most + 1)); }
  double* cdf() { return reinterpret_cast<double*>(this + 1); }

  // It is summed up from below as far as the mode, and from above beyond, where it ends with negligible probabilities.
  void set_up(const Reduced& r) {
    const i64 rest = r.all - r.sample;
    double f = ln_factorial(r.others) + ln_factorial(rest) - ln_factorial(r.others - r.sample) - ln_factorial(r.all);
    pux::Exp<pux::HA>(1, &f, &f);
    double* const table = cdf();
    table[0] = f;
    i64 k = 1;
    for (; k <= r.mode; ++k) {
      f = r.gain(k - 1.) * f / r.loss(double(k));
      table[k] = table[k - 1] + f;
    }
    for (; k <= r.most; ++k) {
      f = r.gain(k - 1.) * f / r.loss(double(k));
      if (f < 0x1p-52) break;
      table[k] = f;
    }
    count = double(k);
    mode = double(r.mode);
    i64 end = k - 1;
    f = table[end];
    table[end] = 1;
    while (--end > r.mode) {
      const double own = table[end];
      table[end] = table[end + 1] - f;
      f = own;
    }
  }

  // It serves this call also if the stream couldn't take it.
  int draw(StreamState* stream, int n, i32* r, const Reduced&, int kept) {
    if (n <= 0) return kept;
    return invert<2048>(stream, n, r, cdf(), int(count), [](double, int) { return 0.; });
  }
};

// Kachitvichyanukul and Schmeiser's H2PE, for larger modes: rejection with a hat that is flat over the mode and has
// exponential tails.
struct Hat {
  Keys keys;
  float p1, p2, p3;   // the areas of the hat's regions, summed up
  float left, right;  // of the flat part
  float at_mode[4];   // the numbers whose factorials are in f(mode), and a half
  float left_slope, right_slope, inverse_left_slope, inverse_right_slope;
  double ln_mode;  // the sum of these factorials' logarithms
  Neighbours<float, 64> next_to_mode;

  static i32 bytes(const Reduced&) { return sizeof(Hat); }

  void set_up(const Reduced& r) {
    const float all = float(r.all), sample = float(r.sample), mode = float(r.mode);
    const float variance = (all - sample) * sample * (float(r.others) * float(r.marked)) / (all - 1);
    const float half_width = std::trunc(1.5f * float(__kivdSqrt(variance) / all));
    left = mode - half_width;
    right = (mode + 0.5f) + (half_width + 0.5f);
    const double x[] = {double(mode), left, double(right) - 1};
    double ln_f[3];
    r.law().ln(3, x, ln_f);
    ln_mode = 4 * half_ln_2pi - ln_f[0];
    float height[] = {float(ln_f[1] - ln_f[0]), float(ln_f[2] - ln_f[0])};
    pux::Exp<pux::HA>(2, height, height);
    left_slope = float(-__kivdLn(r.loss(left) / r.gain(left - 1)));
    right_slope = float(-__kivdLn(r.gain(right - 1) / r.loss(right)));
    inverse_left_slope = 1 / left_slope;
    inverse_right_slope = 1 / right_slope;
    p1 = 2 * (half_width + 0.5f);
    p2 = std::fma(inverse_left_slope, height[0], p1);
    p3 = std::fma(inverse_right_slope, height[1], p2);
    for (int i = 0; i < 4; ++i) {
      const auto [offset, sign, power] = r.law().factorial[i];
      at_mode[i] = float(offset + sign * x[0]) + 0.5f;
    }
    next_to_mode.set(Steps{r, mode});
  }

  int draw(StreamState* stream, int n, i32* r, const Reduced& reduced, int kept) {
    if (kept < 0) return kept;
    const Peak peak(next_to_mode, double(reduced.mode), reduced.law());
    return accept_some<most_candidates>(stream, n, r, [&](int pairs, const float* numbers, i32* accepted) {
      Regions<3> regions(pairs, numbers, p3, {p1, p2});
      const PairList all = regions.from(0), centre = regions[0];
      for (int i = 0; i < centre.count; ++i) centre.x[i] = left + centre.u[i];
      exponential_tail(regions[1], p1, left_slope, inverse_left_slope, left);
      exponential_tail(regions[2], p2, right_slope, -inverse_right_slope, right);
      truncate(all, float(reduced.most));
      peak.test(all);
      return regions.gather(accepted);
    });
  }

 private:
  struct Steps {
    const Reduced& r;
    float mode;

    float up(float f, int j) const {
      const float x = mode + float(j - 1);
      return r.gain(x) * f / r.loss(x + 1);
    }
    float down(float f, int j) const {
      const float x = mode - float(j);
      return r.loss(x + 1) * f / r.gain(x);
    }
  };
};
static_assert(offsetof(Hat, ln_mode) == 80 && sizeof(Hat) == 600);

// With the set-up that the stream keeps, made anew for other parameters.
template <class Setup> int draw(StreamState* stream, int n, i32* r, const Keys& keys, const Reduced& reduced) {
  void* const last = __kivSearchChunk(stream, CHUNK_HYPERGEOMETRIC);
  if (last && *static_cast<Keys*>(last) == keys) return static_cast<Setup*>(last)->draw(stream, n, r, reduced, KIV_OK);
  if (last) __kivDeleteChunksById(stream, CHUNK_HYPERGEOMETRIC);

  const i32 bytes = Setup::bytes(reduced);
  void* const block = qor_serv_allocate(bytes, 128);
  if (!block) return KIV_ERR_NO_MEMORY;
  std::memset(block, 0, bytes);
  auto* setup = new (block) Setup;
  setup->keys = keys;
  setup->set_up(reduced);
  const int kept = __kivAddChunk(stream, CHUNK_HYPERGEOMETRIC, nullptr, block, bytes);
  const int status = setup->draw(stream, n, r, reduced, kept);
  if (kept < 0) qor_serv_deallocate(block);
  return status;
}

}  // namespace

int _kiviRngHypergeometric(int, StreamState* stream, int n, i32* r, i32 l, i32 s, i32 m) {
  if (!(0 <= s && s <= l && 0 <= m && m <= l)) return KIV_ERR_BAD_ARGUMENT;
  DistributionFrame frame(finite_ln_zero<float>);
  const Reduced reduced(l, s, m);
  const Keys keys = {double(l), double(m), double(s)};
  int status = KIV_OK;
  if (reduced.most == 0)
    std::fill_n(r, std::max(n, 0), 0);
  else if (reduced.mode <= Table::largest_mode)
    status = draw<Table>(stream, n, r, keys, reduced);
  else
    status = draw<Hat>(stream, n, r, keys, reduced);
  if (status < 0) return status;

  const bool of_the_rest = 2 * i64(s) >= l, of_the_others = reduced.marked != m;
  const i32 most = of_the_rest ? (of_the_others ? m - l + s : m) : (of_the_others ? s : 0);
  const i32 sign = of_the_rest == of_the_others ? 1 : -1;
  for (int i = 0; i < n; ++i) r[i] = most + sign * r[i];
  return status;
}
