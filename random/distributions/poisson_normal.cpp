// Poisson numbers by one formula each, without rejection: the whole part of a polynomial in a Gaussian number, like the
// Cornish-Fisher expansion of the law's quantile but fitted to it. Small means are served by inversion.
#include <numbers>

#include "poisson_tables.h"
#include "random/distributions/poisson.h"
#include "random/distributions/poisson_columns.h"
#include "random/distributions/whole_numbers.h"

namespace {

// The uniform or Gaussian numbers are drawn into the array of results, and replaced there.
float* as_floats(i32* r) { return reinterpret_cast<float*>(r); }
float float_at(const i32* r) { return std::bit_cast<float>(*r); }

// The whole part, or the nearest number that is a result.
template <class T> i32 to_result(T x) { return i32(std::min(std::max(T(0), x), largest_result<T>)); }

// c[0] + c[1] x + ..., by Horner's scheme and not fused.
template <int terms, class Coefficient> Coefficient polynomial(const Coefficient* c, double x) {
  if constexpr (terms == 1) {
    return c[0];
  } else {
    return c[0] + x * polynomial<terms - 1>(c + 1, x);
  }
}

// e^x on [0, 1]. Below 1/16 the first four terms serve.
constexpr double exp_terms[] = {0.9999999978976929, 1.000000235204182,    0.49999555884885266,   0.16669916415448055,
                                0.0415487961378904, 0.008565930750590653, 0.0011369805324212754, 0.0003351641595394528};

// The series of e^mean, summed up term by term. For a mean below 1, the terms from k = 11 on are less than a float's
// last bit.
struct ExpSeries {
  static constexpr int terms = 11;

  double mean, term = 1, sum = 1;  // mean^k / k!, and the sum up to it
  i32 k = 0;

  void advance() {
    constexpr double inverse[] = {0,      1,      1. / 2, 1. / 3, 1. / 4,  1. / 5,
                                  1. / 6, 1. / 7, 1. / 8, 1. / 9, 1. / 10, 1. / 11};
    ++k;
    term = term * mean * inverse[k];
    sum += term;
  }
};

// The least k up to which the terms reach u, a uniform number below e^mean.
i32 invert_small(double mean, double u) {
  ExpSeries series{mean};
  while (u > float(series.sum) && series.k < series.terms) series.advance();
  return series.k;
}

// A positive mean as (1 + t) 2^exponent.
struct Binade {
  int exponent;
  double t;

  explicit Binade(double mean) {
    constexpr int fraction_bits = 52, bias = 1023;
    const u64 bits = std::bit_cast<u64>(mean), fraction = bits & ((u64(1) << fraction_bits) - 1);
    exponent = int(bits >> fraction_bits) - bias;
    t = std::bit_cast<double>(fraction | std::bit_cast<u64>(1.0)) - 1;
  }
};

int by_inversion(StreamState* stream, int n, i32* r, double mean) {
  const float exp_mean = float(polynomial<std::size(exp_terms)>(exp_terms, mean));
  const int status = _kivsRngUniform(KIV_METHOD_DEFAULT, stream, n, as_floats(r), 0, exp_mean);
  if (status < 0) return status;
  // A uniform number may round to exp_mean, which for some means is a float above the sum of all terms.
  const float largest = float(std::exp(mean));
  ExpSeries series{mean};
  float sums[series.terms];
#pragma GCC unroll 11
  for (float& sum : sums) {
    sum = float(series.sum);
    series.advance();
  }
  // As invert_small, but without a branch that no processor could foresee: k is the number of sums below u.
  for (int i = 0; i < n; ++i) {
    const float u = std::min(float_at(r + i), largest);
    i32 k = 0;
#pragma GCC unroll 11
    for (float sum : sums) k += u > sum;
    r[i] = k;
  }
  return status;
}

int by_table(StreamState* stream, int n, i32* r, double mean) {
  using namespace common_mean;
  const int status = _kivsRngGaussian(GaussianInverse, stream, n, as_floats(r), 0, 1);
  if (status < 0) return status;
  const Binade binade(mean);
  const double *row = iPoissC[binade.exponent], *k = row + k_column;
  const double t = float(binade.t);
  const float centre = float(k[0] + 1 + t * (k[1] + t * k[2]));
  float c[cubics];
  for (int i = 0; i < cubics; ++i) c[i] = float(polynomial<cubic_terms>(row + c_column + cubic_terms * i, t));
  for (int i = 0; i < n; ++i) {
    // x = 1 + K + C0 g (C1 + C2 g + C3 g^2 + C4 g^3)
    const float g = float_at(r + i);
    const float factor = std::fma(g, std::fma(g, std::fma(g, c[4], c[3]), c[2]), c[1]);
    r[i] = to_result(std::fma(g * c[0], factor, centre));
  }
  return status;
}

// All coefficients are polynomials in w = 1 / lambda.
int by_asymptotic_series(StreamState* stream, int n, i32* r, double lambda) {
  constexpr double mean_terms[] = {-0.6666957198, -0.01941020862, -0.001288719308, 0.001645153709};
  constexpr double variance_terms[] = {-0.05580667628, -0.000975814817, -0.005534854444, 0.00519830812};
  constexpr double q_terms[3][5] = {
      {0.00774710541609, -0.443911391797447, 2.29098262740971, -3.85841212878712, 2.02847035732762},
      {0.168577008904505, 0.0472242348292688, -0.228162379800275, 0.358642226989579, -0.185436433294704},
      {-0.0001145865551857, -0.0126559989233446, 0.0232257954288354, -0.0291113093667918, 0.014389264627966},
  };
  const double w = 1 / lambda;
  auto near_lambda = [=](const double* c) { return lambda + c[0] + w * polynomial<3>(c + 1, w); };
  const float mu = float(near_lambda(mean_terms)), sigma = float(__kivdSqrt(near_lambda(variance_terms)));
  const int status = _kivsRngGaussian(GaussianInverse, stream, n, as_floats(r), mu, sigma);
  if (status < 0) return status;
  float q[3];
  for (int i = 0; i < 3; ++i) q[i] = float(w * polynomial<5>(q_terms[i], w));
  for (int i = 0; i < n; ++i) {
    // x = y + 1 + Q1 d + Q2 d^2 + Q3 d^3, with d = y - mu
    const float y = float_at(r + i), d = y - mu;
    r[i] = to_result((y + 1) + d * (q[0] + d * (q[1] + d * q[2])));
  }
  return status;
}

// x = 1 + mean + A + (sqrt(mean) + B) g (C + H g + D g^2 + G g^3)
i32 from_gaussian(double mean, double g) {
  using namespace varying_mean;
  const auto [exponent, t] = Binade(mean);
  const double* row = iPoissvC[std::min(exponent - least_exponent, rows - 1)];
  __m256d by_power[cubic_terms];
  for (int i = 0; i < cubic_terms; ++i) by_power[i] = _mm256_loadu_pd(row + c_column + cubics * i);
  const __m256d c = polynomial<cubic_terms>(by_power, t);
  const double centre = (1 + mean) + row[a_column] + t * row[a_column + 1];
  const double root = std::sqrt(mean) + row[b_column] + t * row[b_column + 1];
  return to_result(centre + root * g * (c[0] + g * (c[1] + g * (c[2] + g * c[3]))));
}

// Turns the Gaussian numbers in r into results. For a mean below the table's, |erf(g / sqrt(2))| is the uniform number.
constexpr int batch = 2048;
void transform(int n, i32* r, const double* means) {
  constexpr double least_table_mean = 1. / (1 << -varying_mean::least_exponent);
  float erf[batch];
  int small[batch], count = 0;
  for (int i = 0; i < n; ++i) {
    if (means[i] >= least_table_mean) {
      r[i] = from_gaussian(means[i], float_at(r + i));
    } else {
      small[count] = i;
      erf[count++] = float_at(r + i) * (std::numbers::sqrt2_v<float> / 2);
    }
  }
  if (count > 0) pux::Erf(count, erf, erf);
  for (int k = 0; k < count; ++k) {
    const double mean = means[small[k]];
    r[small[k]] = invert_small(mean, polynomial<4>(exp_terms, mean) * std::abs(erf[k]));
  }
}

}  // namespace

int _viRngPoissonPoisNorm(StreamState* stream, int n, i32* r, double lambda) {
  constexpr double least_asymptotic_mean = 100;
  if (lambda < 1) return by_inversion(stream, n, r, lambda);
  if (lambda < least_asymptotic_mean) return by_table(stream, n, r, lambda);
  return by_asymptotic_series(stream, n, r, lambda);
}

int _kiviRngPoissonV(int, StreamState* stream, int n, i32* r, const double* lambda) {
  const int status = _kivsRngGaussian(GaussianInverse, stream, n, as_floats(r), 0, 1);
  if (status < 0) return status;
  for (i64 done = 0; done < n; done += batch) transform(int(std::min<i64>(n - done, batch)), r + done, lambda + done);
  return status;
}
