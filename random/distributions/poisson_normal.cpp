// Poisson numbers by one formula each, without rejection: a Gaussian number with corrections that follow Poisson's law
// closely. Small means are served by inversion.
#include "poisson_tables.h"
#include "random/distributions/poisson.h"
#include "random/distributions/whole_numbers.h"

namespace {

// Where the Gaussian numbers lie in the array of results.
float gaussian_at(const i32* r) { return std::bit_cast<float>(*r); }
float* as_floats(i32* r) { return reinterpret_cast<float*>(r); }

// The whole part, or the nearest number that is a result.
template <class T> i32 result(T x) { return i32(std::min(std::max(T(0), x), largest_result<T>)); }

// The least k up to which the terms mean^k / k! reach u, a uniform number below e^mean. None is above 11.
i32 invert_small(double mean, double u) {
  constexpr double inverse[] = {0, 1, 1. / 2, 1. / 3, 1. / 4, 1. / 5, 1. / 6, 1. / 7, 1. / 8, 1. / 9, 1. / 10, 1. / 11};
  double term = 1, sum = 1;
  i32 k = 0;
  while (u > float(sum) && k < 11) {
    ++k;
    term = term * mean * inverse[k];
    sum += term;
  }
  return k;
}

template <std::size_t n> double polynomial(const double (&c)[n], double x) {
  double sum = c[n - 1];
  for (int i = n - 1; i-- > 0;) sum = sum * x + c[i];
  return sum;
}
double cubic(const double* c, double t) { return ((c[3] * t + c[2]) * t + c[1]) * t + c[0]; }

// A mean as (1 + fraction) 2^exponent.
int exponent_of(double mean) { return int(std::bit_cast<u64>(mean) >> 52) - 1023; }
double fraction_of(double mean) {
  return std::bit_cast<double>((std::bit_cast<u64>(mean) & 0x000FFFFFFFFFFFFF) | std::bit_cast<u64>(1.0)) - 1;
}

int below_1(StreamState* stream, int n, i32* r, double mean) {
  constexpr double exponential[] = {0.9999999978976929,    1.000000235204182,    0.49999555884885266,
                                    0.16669916415448055,   0.0415487961378904,   0.008565930750590653,
                                    0.0011369805324212754, 0.0003351641595394528};
  const int status = _kivsRngUniform(0, stream, n, as_floats(r), 0, float(polynomial(exponential, mean)));
  if (status < 0) return status;
  for (int i = 0; i < n; ++i) r[i] = invert_small(mean, gaussian_at(r + i));
  return status;
}

int below_100(StreamState* stream, int n, i32* r, double mean) {
  const int status = _kivsRngGaussian(GaussianInverse, stream, n, as_floats(r), 0, 1);
  if (status < 0) return status;
  const double* row = common_mean[exponent_of(mean)];
  const double t = float(fraction_of(mean));
  const float centre = float(row[0] + 1 + t * (row[1] + t * row[2]));
  float c[5];
  for (int i = 0; i < 5; ++i) c[i] = float(cubic(row + 3 + 4 * i, t));
  for (int i = 0; i < n; ++i) {
    const float g = gaussian_at(r + i);
    const float factor = std::fma(g, std::fma(g, std::fma(g, c[4], c[3]), c[2]), c[1]);
    r[i] = result(std::fma(g * c[0], factor, centre));
  }
  return status;
}

int from_100(StreamState* stream, int n, i32* r, double lambda) {
  constexpr double mean_terms[] = {-0.01941020862, -0.001288719308, 0.001645153709},
                   variance_terms[] = {-0.000975814817, -0.005534854444, 0.00519830812};
  constexpr double correction[3][6] = {
      {0, 0.00774710541609, -0.443911391797447, 2.29098262740971, -3.85841212878712, 2.02847035732762},
      {0, 0.168577008904505, 0.0472242348292688, -0.228162379800275, 0.358642226989579, -0.185436433294704},
      {0, -0.0001145865551857, -0.0126559989233446, 0.0232257954288354, -0.0291113093667918, 0.014389264627966},
  };
  const double w = 1 / lambda;
  const float mean = float(lambda - 0.6666957198 + w * polynomial(mean_terms, w));
  const float sigma = float(__kivdSqrt(lambda - 0.05580667628 + w * polynomial(variance_terms, w)));
  const int status = _kivsRngGaussian(GaussianInverse, stream, n, as_floats(r), mean, sigma);
  if (status < 0) return status;
  float c[3];
  for (int i = 0; i < 3; ++i) c[i] = float(polynomial(correction[i], w));
  for (int i = 0; i < n; ++i) {
    const float y = gaussian_at(r + i), d = y - mean;
    r[i] = result((y + 1) + d * (c[0] + d * (c[1] + d * c[2])));
  }
  return status;
}

// As `below_100`, with a mean from 1/16 on and in double precision.
i32 from_gaussian(double mean, double g) {
  const int exponent = exponent_of(mean);
  const double* row = varying_mean[std::min(exponent + 4, 17)];
  const double t = fraction_of(mean);
  const double centre = (1 + mean) + row[0] + t * row[1], root = std::sqrt(mean) + row[2] + t * row[3];
  double factor = cubic(row + 16, t);
  for (int i = 3; i > 0; --i) factor = factor * g + cubic(row + 4 * i, t);
  return result(centre + root * g * factor);
}

// Turns the Gaussian numbers in r into results.
constexpr int most = 2048;
void transform(int n, i32* r, const double* means) {
  constexpr double least = 0.0625;
  constexpr double exponential[] = {0.9999999978976929, 1.000000235204182, 0.49999555884885266, 0.16669916415448055};
  float erf[most];
  int small[most], count = 0;
  for (int i = 0; i < n; ++i) {
    if (means[i] >= least) {
      r[i] = from_gaussian(means[i], gaussian_at(r + i));
    } else {
      small[count] = i;
      erf[count++] = gaussian_at(r + i) * 0.70710677f;
    }
  }
  if (count > 0) pux::Erf(count, erf, erf);
  for (int k = 0; k < count; ++k) {
    const double mean = means[small[k]];
    r[small[k]] = invert_small(mean, polynomial(exponential, mean) * std::abs(erf[k]));
  }
}

}  // namespace

int poisson_normal(StreamState* stream, int n, i32* r, double mean) {
  return (mean < 1 ? below_1 : mean < 100 ? below_100 : from_100)(stream, n, r, mean);
}

int _kiviRngPoissonV(int, StreamState* stream, int n, i32* r, const double* lambda) {
  const int status = _kivsRngGaussian(GaussianInverse, stream, n, as_floats(r), 0, 1);
  if (status < 0) return status;
  for (i64 done = 0; done < n; done += most) transform(int(std::min<i64>(n - done, most)), r + done, lambda + done);
  return status;
}
