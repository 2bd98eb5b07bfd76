// The number of marked elements in a sample drawn without replacement: by inversion, or by Kachitvichyanukul and
// Schmeiser's rejection method H2PE.
#include <array>

#include "log_factorial_tables.h"
#include "random/distributions/acceptance.h"
#include "support/qor_core.h"

namespace {

constexpr i64 largest_inversion_mode = 39;
constexpr i64 widest_product_support = 16000;  // for wider ones, the products of ratios would be long

// The same law for less work: of the sample and the rest, and of the marked elements and the others, it takes those
// that are fewer. Its values x go from 0 to `upper`, and
// f(x + 1) / f(x) = (marked - x) (sample - x) / ((x + 1) (others - sample + x + 1)).
struct Reduced {
  i64 population, marked, others, sample, upper, mode;

  Reduced(i64 l, i64 s, i64 m)
      : population(l),
        marked(std::min(m, l - m)),
        others(l - marked),
        sample(2 * s < l ? s : l - s),
        upper(std::min(marked, sample)),
        mode(i64(float(sample + 1) * float(marked + 1) / float(l + 2))) {}

  // f(x) is a constant over the factorials of these. Their sum is the population.
  std::array<i64, 4> counts(i64 x) const { return {x, marked - x, sample - x, others - sample + x}; }
};

// Stirling's series: ln k! = (k + 1/2) ln k - k + ln sqrt(2 pi) + 1 / (12 k) - 1 / (360 k^3).
constexpr i64 least_stirling_count = std::size(dbLogFact);
constexpr double ln_sqrt_2pi = 0.9189385332, stirling_1 = 1. / 12, stirling_3 = 1. / 360;

double ln_factorial(i64 k) {
  if (k < least_stirling_count) return dbLogFact[k];
  const double x = double(k);
  return (x + 0.5) * __kivdLn(x) - x + ln_sqrt_2pi + stirling_1 / x - stirling_3 / (x * x * x);
}

// The sum of ln k! over law.counts(x): -ln f(x), but for a constant.
double sum_lfact(const Reduced& law, i64 x) {
  const std::array<i64, 4> k = law.counts(x);
  if (std::ranges::min(k) < least_stirling_count)
    return ln_factorial(k[0]) + ln_factorial(k[1]) + ln_factorial(k[2]) + ln_factorial(k[3]);

  double count[4], ln[4];
  std::ranges::copy(k, count);
  pux::Ln<pux::HA>(4, count, ln);
  double leading = 0, inverses = 0, inverse_cubes = 0;
  for (int i = 0; i < 4; ++i) {
    leading += (count[i] + 0.5) * ln[i];
    inverses += 1 / count[i];
    inverse_cubes += 1 / (count[i] * count[i] * count[i]);
  }
  return leading + 4 * ln_sqrt_2pi - double(law.population) + stirling_1 * inverses - stirling_3 * inverse_cubes;
}

// The distribution function is summed from below as far as the mode, and from above beyond it.
void set_up(HypergeometricTableSetup& setup, const Reduced& law) {
  constexpr double negligible = 0x1p-52;  // the table ends before the first probability below it
  auto next = [&](double f, i64 x) {      // f(x + 1) from f(x)
    const auto [drawn, marked_left, others_drawn, others_left] = law.counts(x);
    return double(marked_left) * double(others_drawn) * f / (double(drawn + 1) * double(others_left + 1));
  };
  // f(0) = others! (population - sample)! / ((others - sample)! population!)
  double f = ln_factorial(law.others) + ln_factorial(law.population - law.sample) -
             ln_factorial(law.others - law.sample) - ln_factorial(law.population);
  pux::Exp<pux::HA>(1, &f, &f);

  double* const table = setup.table();
  table[0] = f;
  i64 count = 1;
  for (; count <= law.mode; ++count) {
    f = next(f, count - 1);
    table[count] = table[count - 1] + f;
  }
  for (; count <= law.upper; ++count) {
    f = next(f, count - 1);
    if (f < negligible) break;
    table[count] = f;
  }
  f = std::exchange(table[count - 1], 1);
  for (i64 x = count - 2; x > law.mode; --x) f = std::exchange(table[x], table[x + 1] - f);
  setup.count = double(count);
  setup.mode = double(law.mode);
}

// The table serves this call even if the stream couldn't take it.
int draw(StreamState* stream, int n, i32* r, HypergeometricTableSetup& setup, const Reduced&, int attach_status) {
  if (n <= 0) return attach_status;
  return invert<inversion_batch>(stream, n, r, setup.table(), int(setup.count), [](double, int) { return 0.; });
}

// The law's parameters as H2PE computes with them.
struct SinglePrecision {
  float marked, sample, mode;
  float spare;  // others - sample

  explicit SinglePrecision(const Reduced& law)
      : marked(float(law.marked)),
        sample(float(law.sample)),
        mode(float(law.mode)),
        spare(float(law.others) - sample) {}

  // f(x) / f(x - 1) = rise(x) / fall(x)
  float rise(float x) const { return (marked + 1 - x) * (sample + 1 - x); }
  float fall(float x) const { return x * (x + spare); }
};

void set_up(HypergeometricH2peSetup& hat, const Reduced& law) {
  const SinglePrecision single(law);
  const auto [marked, sample, mode, spare] = single;

  // The rectangle reaches 1.5 standard deviations from the mode.
  const float population = float(law.population);
  const float scaled_variance = (population - sample) * sample * (float(law.others) * marked) / (population - 1);
  const float half_width = std::trunc(1.5f * float(__kivdSqrt(scaled_variance) / population));
  hat.xl = mode - half_width;
  hat.xr = (mode + 0.5f) + (half_width + 0.5f);
  hat.p1 = 2 * (half_width + 0.5f);

  // Each tail starts at the law's height at the rectangle's end, and falls as the law does there.
  hat.lnf_mode = sum_lfact(law, law.mode);
  float height[] = {float(hat.lnf_mode - sum_lfact(law, i64(hat.xl))),
                    float(hat.lnf_mode - sum_lfact(law, i64(hat.xr) - 1))};
  pux::Exp<pux::HA>(2, height, height);
  hat.lamdl = -float(__kivdLn(single.fall(hat.xl) / single.rise(hat.xl)));
  hat.lamdr = -float(__kivdLn(single.rise(hat.xr) / single.fall(hat.xr)));
  hat.inv_lamdl = 1 / hat.lamdl;
  hat.inv_lamdr = 1 / hat.lamdr;
  hat.p2 = std::fma(hat.inv_lamdl, height[0], hat.p1);
  hat.p3 = std::fma(hat.inv_lamdr, height[1], hat.p2);

  hat.xm = mode + 0.5f;
  hat.xn = (marked + 0.5f) - mode;
  hat.xk = (sample + 0.5f) - mode;
  hat.nm = spare + hat.xm;

  float below = 1, above = 1;
  for (int j = 0; j < hat.ratios.reach; ++j) {
    const float left = mode - float(j), right = mode + float(j);
    below = single.fall(left) * below / single.rise(left);
    above = above * (sample - right) * (marked - right) / ((right + 1) * ((spare + 1) + right));
    hat.ratios[-(j + 1)] = below;
    hat.ratios[j + 1] = above;
  }
}

// f(x) / f(mode) beyond the hat's table of ratios. Each follows from the one before. They are found as far as
// candidates need them, and kept.
class FarRatios {
  static constexpr int reach = decltype(HypergeometricH2peSetup::ratios)::reach, entries = 1024;

  const SinglePrecision& law_;
  float ratios_[2][entries];  // below and above the mode. Entry k is for the distance reach + k.
  int last_[2] = {};          // of the entries that are known

  // Entry k + 1, from entry k.
  float next(bool is_above, int k, float ratio) const {
    if (is_above) {
      const float x = law_.mode + float(reach + k);
      return (law_.sample - x) * ratio * (law_.marked - x) / ((x + 1) * (x + (law_.spare + 1)));
    }
    const float x = law_.mode - float(reach + k);
    return x * ratio * (law_.spare + x) / law_.rise(x);
  }

 public:
  FarRatios(const HypergeometricH2peSetup& hat, const SinglePrecision& law) : law_(law) {
    ratios_[0][0] = hat.ratios[-reach];
    ratios_[1][0] = hat.ratios[reach];
  }

  // The ratios only fall, so that the search can end once they are below v.
  bool is_below(float y, float v) {
    const bool is_above = y > law_.mode;
    const int distance = int(std::abs(y - law_.mode)) - reach;
    float* const ratios = ratios_[is_above];
    int& last = last_[is_above];
    int k = std::min(distance, last);
    float ratio = ratios[k];
    while (k < distance && v <= ratio) {
      ratio = next(is_above, k, ratio);
      ++k;
      if (k < entries) {
        ratios[k] = ratio;
        last = k;
      }
    }
    return v <= ratio;
  }
};

// H2PE's squeeze: bounds of ln(f(y) / f(mode)), from Stirling's series with three terms of each logarithm's series.
struct Squeeze {
  float lower, upper;

  Squeeze(const HypergeometricH2peSetup& hat, const SinglePrecision& law, float y) {
    constexpr float third = 1 / 3.f, delta_upper = 0.0034f, delta_lower = 0.0078f;  // for Stirling's corrections
    const float y1 = y + 1, yn = (law.marked + 1) - y, yk = (law.sample - y) + 1, nk = law.spare + y1;

    // ln(1 + g) lies between gu - gq and gu.
    const float q = (yk * yn) / (nk * y1), g = q - 1, g2 = g * g;
    const float gu = g * (1 - 0.5f * g + g2 * third), gq = 0.25f * (g2 * g2) / (g < 0 ? q : 1);

    // The same for four terms w ln(1 + t): their sum lies between series - remainder / 4 and series.
    float series = 0, remainder = 0;
    auto add_term = [&](float w, float t) {
      series += w * t * (1 + t * (-0.5f + t * third));
      remainder += w * ((t * t) * (t * t)) / (t < 0 ? 1 + t : 1);
    };
    const float ym = y - law.mode;
    add_term(hat.xm, -ym / y1);
    add_term(hat.xn, ym / yn);
    add_term(hat.xk, ym / yk);
    add_term(hat.nm, -ym / nk);

    upper = y * gu - law.mode * (gu - gq) + delta_upper + series;
    lower = upper - delta_lower - (y + law.mode) * gq - 0.25f * remainder;
  }
};

void test_by_squeeze(const HypergeometricH2peSetup& hat, const Reduced& law, Candidates list) {
  const SinglePrecision single(law);
  float lower[max_candidates], upper[max_candidates];
  for (int i = 0; i < list.count; ++i) {
    const Squeeze squeeze(hat, single, list.x[i]);
    lower[i] = squeeze.lower;
    upper[i] = squeeze.upper;
  }
  float* const ln_v = list.v;
  for (int i = 0; i < list.count; ++i) ln_v[i] = __kivsLn(list.v[i]);
  for (int i = 0; i < list.count; ++i) list.alive[i] &= !(ln_v[i] > upper[i]);
  Undecided(list, [&](int i) { return !(ln_v[i] < lower[i]); }).test_each([&](float y, float ln_height) {
    return i64(y) <= law.upper && ln_height <= hat.lnf_mode - sum_lfact(law, i64(y));  // float(upper) may be larger
  });
}

// An exponential tail that begins at x = edge, and at u = start. `step` is 1 / rate, with the sign of ln v's effect.
void place_tail(Candidates tail, float start, float rate, float step, float edge, float upper) {
  take_ln_v(tail);
  for (int i = 0; i < tail.count; ++i) {
    const float x = std::fma(tail.x[i], step, edge);
    tail.x[i] = x;
    tail.v[i] = tail.v[i] * rate * (tail.u[i] - start);
    tail.alive[i] &= (0 <= x) & (x <= upper);
  }
}

int draw(StreamState* stream, int n, i32* r, const HypergeometricH2peSetup& hat, const Reduced& law,
         int attach_status) {
  if (attach_status < 0) return attach_status;
  enum Region { Rectangle, LeftTail, RightTail, regions };
  const SinglePrecision single(law);
  FarRatios far_ratios(hat, single);
  return draw_by_rejection<max_candidates>(stream, n, r, [&](int pairs, const float* numbers, i32* accepted) {
    Regions<regions> batch(pairs, numbers, hat.p3, {hat.p1, hat.p2});
    const Candidates rectangle = batch[Rectangle];
    const float xl = hat.xl, upper = float(law.upper);
    for (int i = 0; i < rectangle.count; ++i) rectangle.x[i] = xl + rectangle.u[i];
    place_tail(batch[LeftTail], hat.p1, hat.lamdl, hat.inv_lamdl, hat.xl, upper);
    place_tail(batch[RightTail], hat.p2, hat.lamdr, -hat.inv_lamdr, hat.xr, upper);
    truncate(batch.all(), upper);
    if (law.upper <= widest_product_support) {
      Undecided undecided(batch.all());
      undecided.test_by_table(hat.ratios, single.mode);
      undecided.test_each([&](float y, float v) { return far_ratios.is_below(y, v); });
    } else {
      test_by_squeeze(hat, law, batch.all());
    }
    return batch.gather(accepted);
  });
}

// With the set-up that the stream keeps. One for other parameters is replaced, since the size may differ.
template <class Setup>
int draw_with_setup(StreamState* stream, int n, i32* r, const HypergeometricKeys& keys, const Reduced& law, i32 bytes) {
  if (void* const kept = __kivSearchChunk(stream, CHUNK_HYPERGEOMETRIC)) {
    if (*static_cast<HypergeometricKeys*>(kept) == keys)
      return draw(stream, n, r, *static_cast<Setup*>(kept), law, KIV_OK);
    __kivDeleteChunksById(stream, CHUNK_HYPERGEOMETRIC);
  }
  void* const block = new_chunk_data(bytes);
  if (!block) return KIV_ERR_NO_MEMORY;
  Setup& setup = *new (block) Setup{};
  setup.keys = keys;
  set_up(setup, law);
  const int attach_status = __kivAddChunk(stream, CHUNK_HYPERGEOMETRIC, nullptr, block, bytes);
  const int status = draw(stream, n, r, setup, law, attach_status);
  if (attach_status < 0) qor_serv_deallocate(block);
  return status;
}

}  // namespace

int _kiviRngHypergeometric(int, StreamState* stream, int n, i32* r, i32 l, i32 s, i32 m) {
  if (!(0 <= s && s <= l && 0 <= m && m <= l)) return KIV_ERR_BAD_ARGUMENT;
  DistributionFrame frame(finite_ln_zero<float>);
  const Reduced law(l, s, m);
  const HypergeometricKeys keys = {double(l), double(m), double(s)};
  int status = KIV_OK;
  if (law.upper == 0) {
    std::fill_n(r, std::max(n, 0), 0);
  } else if (law.mode <= largest_inversion_mode) {
    const i32 bytes = HypergeometricTableSetup::bytes(law.upper + 1);
    status = draw_with_setup<HypergeometricTableSetup>(stream, n, r, keys, law, bytes);
  } else {
    status = draw_with_setup<HypergeometricH2peSetup>(stream, n, r, keys, law, sizeof(HypergeometricH2peSetup));
  }
  if (status < 0) return status;

  // Back from the reduced law: x, s - x, m - x or x + m + s - l.
  const bool of_the_rest = 2 * i64(s) >= l, of_the_others = law.marked != m;
  const i32 offset = of_the_rest ? (of_the_others ? m - l + s : m) : (of_the_others ? s : 0);
  const i32 sign = of_the_rest == of_the_others ? 1 : -1;
  for (int i = 0; i < n; ++i) r[i] = offset + sign * r[i];
  return status;
}
