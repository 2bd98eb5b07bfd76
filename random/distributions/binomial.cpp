// The number of successes in ntrial trials, each with the chance p: by inversion, or by Kachitvichyanukul and
// Schmeiser's rejection method BTPE. For p of a half and more, the failures are drawn.
#include "random/distributions/acceptance.h"

namespace {

// The law of the rarer outcome.
struct Binomial {
  i32 ntrial;
  double p;  // at most a half
  double q = 1 - p, mean = ntrial * p;
};

BinomialSetup::Regime regime_of(const Binomial& law) {
  constexpr double least_btpe_mean = 30;
  // BTPE's final test multiplies the rounding error of a float by the number of trials. That spoils the law from
  // many_trials on, unless the mean is so large that the squeeze leaves hardly a candidate to that test.
  constexpr double many_trials = 0x1p17, large_mean = 0x1p19;
  if (law.mean < least_btpe_mean) return BinomialSetup::Inversion;
  return law.ntrial >= many_trials && law.mean < large_mean ? BinomialSetup::BtpeWithExactTest : BinomialSetup::Btpe;
}

// The numerical constants are the method's published ones.
BtpeHat btpe_hat(const Binomial& law) {
  BtpeHat hat{};
  const float q = float(law.q);
  hat.npq = float(law.mean) * q;
  hat.inverse_npq = 1 / hat.npq;
  hat.ffm = float(law.p + float(law.mean));
  hat.mode = std::trunc(hat.ffm);

  hat.p1 = std::trunc(float(2.195 * __kivdSqrt(hat.npq) - 4.6 * q)) + 0.5f;
  hat.inverse_p1 = 1 / hat.p1;
  hat.xm = hat.mode + 0.5f;
  hat.xl = hat.xm - hat.p1;
  hat.xr = hat.xm + hat.p1;

  hat.c = float(0.134 + 20.5 / (hat.mode + 15.3));
  hat.inverse_c = 1 / hat.c;
  hat.p2 = float(hat.p1 * (1 + 2.0 * hat.c));

  // A tail's rate is a (1 + a / 2), where 1 - a is the ratio of neighbouring probabilities at its start.
  const double al = (double(hat.ffm) - hat.xl) / (hat.ffm - hat.xl * law.p);
  const float ar = (hat.xr - hat.ffm) / (hat.xr * q);
  hat.lambda_l = float(al * (1 + 0.5 * al));
  hat.lambda_r = float(ar * (1 + 0.5 * ar));
  hat.inverse_lambda_l = 1 / hat.lambda_l;
  hat.inverse_lambda_r = 1 / hat.lambda_r;
  hat.p3 = hat.p2 + hat.c / hat.lambda_l;
  hat.p4 = hat.p3 + hat.c / hat.lambda_r;
  hat.share1 = hat.p1 / hat.p4;
  hat.share2 = hat.p2 / hat.p4;
  hat.share3 = hat.p3 / hat.p4;

  // f(i) / f(i - 1) = a / i - s
  hat.s = float(law.p / q);
  const float a = float(law.ntrial + 1.) * hat.s;
  float below = 1, above = 1;
  for (int j = 0; j < hat.ratios.reach; ++j) {
    const float i = hat.mode - float(j);
    below = below * i / (a - hat.s * i);
    above = above * (a / (hat.mode + float(j + 1)) - hat.s);
    hat.ratios[-(j + 1)] = below;
    hat.ratios[j + 1] = above;
  }
  return hat;
}

// BTPE's own test, in single precision, for candidates farther from the mode than table_reach.
class BtpeTest {
 public:
  static constexpr int table_reach = 20;

  BtpeTest(const BtpeHat& hat, i32 ntrial) : hat_(hat), n_(float(ntrial)), n_plus_1_(float(ntrial + 1.)) {}

  bool operator()(float y, float v) const {
    const float k = y - hat_.mode, distance = std::abs(k);
    if (distance >= hat_.npq / 2 - 1) return is_below_product(y, v);  // there the squeeze doesn't hold

    // ln(f(y) / f(mode)) lies within rho of -k^2 / (2 npq), where rho = |k| / npq ((k^2 / 3 + 5 |k| / 8 + 1/6) / npq +
    // 1/2).
    const float inverse_npq = hat_.inverse_npq;
    const float rho = distance * inverse_npq * ((distance * (distance / 3 + 0.625f) + 1 / 6.f) * inverse_npq + 0.5f);
    const float normal = k * k * -0.5f * inverse_npq, ln_v = __kivsLn(v);
    const bool is_below = ln_v < normal - rho;
    const bool is_above = ln_v > normal + rho;
    if (is_below != is_above) return is_below;
    return !(ln_v > ln_ratio(y));
  }

 private:
  // The table's products, carried on to y. They only fall, so that they can end once they are below v.
  bool is_below_product(float y, float v) const {
    constexpr int reach = decltype(hat_.ratios)::reach;
    const i64 mode = i64(hat_.mode), end = i64(y);
    const float s = hat_.s, a = n_plus_1_ * s;
    float ratio = hat_.ratios[int(std::clamp<i64>(end - mode, -reach, reach))];
    for (i64 i = mode + reach + 1; i <= end && v <= ratio; ++i) ratio *= a / float(i) - s;
    for (i64 i = mode - reach; i > end && v <= ratio; --i) ratio *= float(i) / (s * (n_plus_1_ - float(i)));
    return v <= ratio;
  }

  // ln(f(y) / f(mode)) by Stirling's series. As in the published method all four corrections are added, though two
  // of the factorials divide.
  float ln_ratio(float y) const {
    const float mode = hat_.mode, f1 = mode + 1, z = n_ + 1 - mode, x1 = y + 1, w = n_ - y + 1;
    return hat_.xm * __kivsLn(f1 / x1) + (n_ + 0.5f - mode) * __kivsLn(z / w) + (y - mode) * __kivsLn(w * hat_.s / x1) +
           correction(x1) + correction(w) + (correction(f1) + correction(z));
  }

  // 1 / (12 x) - 1 / (360 x^3) + 1 / (1260 x^5) - 1 / (1680 x^7) + 1 / (1188 x^9)
  static float correction(float x) {
    const float t = 1 / x, t2 = t * t;
    return t * (1 / 12.f + t2 * (-1 / 360.f + t2 * (1 / 1260.f + t2 * (-1 / 1680.f + t2 * (1 / 1188.f)))));
  }

  const BtpeHat& hat_;
  float n_, n_plus_1_;
};

// test(undecided) judges the candidates outside the triangle.
template <class Test>
int draw_btpe(StreamState* stream, int n, i32* r, const BtpeHat& hat, i32 ntrial, const Test& test) {
  using namespace triangle_hat;
  return draw_by_rejection(stream, n, r, [&](int pairs, const float* numbers, i32* accepted) {
    Regions<regions> batch(pairs, numbers, 1, {hat.share1, hat.share2, hat.share3});
    const Candidates all = batch.all(), triangle = batch[Triangle];
    const float xm = hat.xm, p1 = hat.p1, p4 = hat.p4;
    for (int i = 0; i < pairs; ++i) all.u[i] *= p4;
    for (int i = 0; i < triangle.count; ++i) triangle.x[i] = xm - p1 * triangle.v[i] + triangle.u[i];
    place_sides(hat, batch);
    truncate(all, float(ntrial));
    Undecided undecided(batch.from(Parallelograms));
    test(undecided);
    return batch.gather(accepted);
  });
}

constexpr int entries_from_mean = 32;  // of the distribution function's table

// f(k) from f(k - 1)
auto recurrence(const BinomialTable& table) {
  return [a = table.a, s = table.s](double f, int k) { return f * (a / k - s); };
}

// The distribution function as the total less the upper tail, which is summed from its small end.
BinomialTable inversion_table(const Binomial& law) {
  BinomialTable table{};
  table.s = law.p / law.q;
  table.a = (law.ntrial + 1.) * table.s;
  const int last = int(law.mean) + entries_from_mean - 1;
  double tail[std::size(table.cdf)];
  pux::Powx<pux::HA>(1, &law.q, double(law.ntrial), tail);
  for (int k = 1; k <= last; ++k) tail[k] = recurrence(table)(tail[k - 1], k);
  for (int k = last; k-- > 0;) tail[k] += tail[k + 1];
  for (int k = 0; k < last; ++k) table.cdf[k] = tail[0] - tail[k + 1];
  table.cdf[last] = tail[0];
  return table;
}

// `p` is the caller's. Parameters that are the same in single precision share BTPE's set-up, but not where the exact
// test serves: there they may have quite different means.
void update(BinomialSetup& setup, const Binomial& law, double p) {
  const BinomialSetup::Regime regime = regime_of(law);
  auto key = [=](double x) { return regime == BinomialSetup::Btpe ? float(x) : x; };
  if (setup.regime == regime && setup.key_ntrial == key(law.ntrial) && setup.key_p == key(p)) return;
  if (regime == BinomialSetup::Inversion) {
    setup.table = inversion_table(law);
  } else {
    setup.hat = btpe_hat(law);
  }
  setup.key_ntrial = key(law.ntrial);
  setup.key_p = key(p);
  setup.regime = regime;
}

int draw(StreamState* stream, int n, i32* r, const Binomial& law, const BinomialSetup& setup) {
  if (setup.regime == BinomialSetup::Inversion) {
    const int size = int(std::min<i64>(int(law.mean) + entries_from_mean, i64(law.ntrial) + 1));
    return invert<uniform_batch>(stream, n, r, setup.table.cdf, size, recurrence(setup.table));
  }
  const BtpeHat& hat = setup.hat;
  if (setup.regime == BinomialSetup::Btpe) {
    return draw_btpe(stream, n, r, hat, law.ntrial, [&](Undecided& undecided) {
      undecided.test_by_table(hat.ratios, hat.mode, BtpeTest::table_reach);
      undecided.test_each(BtpeTest(hat, law.ntrial));
    });
  }
  // (p / q)^x / (Gamma(1 + x) Gamma(ntrial + 1 - x))
  const ExactLaw<2> exact(hat.mode, law.p / law.q, {{1, 1, -1}, {law.ntrial + 1., -1, -1}});
  return draw_btpe(stream, n, r, hat, law.ntrial, [&](Undecided& undecided) {
    undecided.test_by_table(hat.ratios, hat.mode);
    undecided.test_by_law(exact);
  });
}

}  // namespace

int _kiviRngBinomial(int, StreamState* stream, int n, i32* r, i32 ntrial, double p) {
  if (ntrial == 0) {
    std::fill_n(r, std::max(n, 0), 0);
    return KIV_OK;
  }
  if (!(ntrial > 0 && 0 <= p && p <= 1)) return KIV_ERR_BAD_ARGUMENT;
  auto* setup = kept_record<BinomialSetup>(stream, CHUNK_BINOMIAL);
  if (!setup) return KIV_ERR_NO_MEMORY;

  const bool draws_failures = p >= 0.5;
  const Binomial law = {ntrial, draws_failures ? 1 - p : p};
  update(*setup, law, p);
  const int status = draw(stream, n, r, law, *setup);
  if (status >= 0 && draws_failures)
    for (int i = 0; i < n; ++i) r[i] = ntrial - r[i];
  return status;
}
