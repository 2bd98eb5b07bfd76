// Gamma numbers, by rejection. The shape alpha tells which.
#include "random/distributions/box_muller.h"
#include "random/distributions/marsaglia_tsang.h"
#include "random/distributions/rejection.h"

namespace {

// Below 0.6: a candidate follows x^(alpha-1) up to a point and falls exponentially from there on.
template <class T> struct LowShape {
  T alpha, rest = 1 - alpha, inverse = 1 / alpha;

  int operator()(int pairs, const T* u, T* accepted) const {
    auto near_zero = [&](int n, T* x, T* test) {
      pux::Ln(n, test, test);
      raise(n, x, inverse);
      for (int i = 0; i < n; ++i) test[i] += x[i];
    };
    auto in_the_tail = [&](int n, T* x, T* test) {
      T ln[most_pairs];
      pux::Ln(n, test, test);
      for (int i = 0; i < n; ++i) ln[i] = (1 - x[i]) * inverse;
      pux::Ln(n, ln, ln);
      for (int i = 0; i < n; ++i) x[i] = std::fma(-alpha, ln[i], rest);
      raise(n, x, inverse);
      for (int i = 0; i < n; ++i) test[i] = (ln[i] + x[i]) + test[i];
    };
    return take_either(
        pairs, u, accepted, [this](T u1) { return u1 < rest; }, near_zero, in_the_tail);
  }
};

// From 0.6 up to 1: Weibull's numbers are candidates.
template <class T> struct FromWeibull {
  T inverse, distance;

  explicit FromWeibull(T alpha) : inverse(1 / alpha) {
    T t = alpha;
    pux::Ln<pux::HA>(1, &t, &t);
    t = alpha * t / (1 - alpha);
    pux::Exp<pux::HA>(1, &t, &t);
    distance = (1 - alpha) * t;
  }

  int operator()(int pairs, T* u, T* accepted) const {
    T x[most_pairs], most[most_pairs];
    pux::Ln(2 * pairs, u, u);
    for (int i = 0; i < pairs; ++i) {
      x[i] = -u[2 * i];
      most[i] = -((u[2 * i] + u[2 * i + 1]) + distance);
    }
    raise(pairs, x, inverse);
    int count = 0;
    for (int i = 0; i < pairs; ++i) add_if(most[i] >= x[i], x[i], accepted, count);
    return count;
  }
};

// Marsaglia and Tsang, for shapes above 1: d (1 + c x)^3 with a Gaussian x and a uniform number u to decide.
template <class T> class FromGaussian {
  static constexpr int most = 512;

  MarsagliaTsang<T> method_;

  // Turns the accepted candidates into results, and returns their number.
  int take(int candidates, const T* x, const T* u, T* r) const {
    T cube[most], surely[most];  // accepted, if u is below
    for (int i = 0; i < candidates; ++i) {
      cube[i] = method_.cube(x[i]);
      surely[i] = method_.squeeze(x[i]);
    }
    int count = 0;
    for (int i = 0; i < candidates; ++i) {
      if (method_.accepts(x[i], u[i], cube[i], surely[i])) r[count++] = method_.value(cube[i]);
    }
    return count;
  }

  // Draws so many candidates, an even number.
  static int draw(StreamState* stream, int count, T* x, T* u) {
    T numbers[2 * most], radius[most / 2], sines[most / 2], cosines[most / 2];
    const int status = uniform(stream, 2 * count, numbers);
    if (status < 0) return status;
    const int groups = count / 2;
    for (int i = 0; i < groups; ++i) {
      radius[i] = numbers[4 * i];
      cosines[i] = numbers[4 * i + 2] * two_pi<T>;
    }
    pux::SinCos(groups, cosines, sines, cosines);
    radii(groups, radius);
    for (int i = 0; i < groups; ++i) {
      x[2 * i] = radius[i] * sines[i];
      x[2 * i + 1] = radius[i] * cosines[i];
    }
    for (int i = 0; i < count; ++i) u[i] = numbers[2 * i + 1];
    return status;
  }

  // A candidate that was drawn and not needed yet; none if u is negative.
  struct Kept {
    T u = -1, x = 0;
  };

 public:
  explicit FromGaussian(T alpha) : method_(alpha) {}

  int operator()(StreamState* stream, int n, T* r) const {
    Kept* kept = kept_record<Kept>(stream, sizeof(T) == 4 ? CHUNK_SGAMMA : CHUNK_DGAMMA);
    if (!kept) return KIV_ERR_NO_MEMORY;
    T x[most + 1] = {kept->x}, u[most + 1] = {kept->u};
    int left_over = kept->u >= 0, status = KIV_OK;  // it comes first
    kept->u = -1;
    if (n <= 0) return KIV_OK;

    for (int failed = 0; n > 0;) {
      const int drawn = (std::min(n - left_over, most) + 1) / 2 * 2, candidates = std::min(n, most);
      if (drawn > 0) status = draw(stream, drawn, x + left_over, u + left_over);
      if (status < 0) return status;
      left_over += drawn - candidates;
      const int accepted = take(candidates, x, u, r);
      r += accepted;
      n -= accepted;
      x[0] = x[candidates];
      u[0] = u[candidates];
      failed = accepted ? 0 : failed + candidates;
      if (failed >= patience) return KIV_ERR_BAD_ARGUMENT;
    }
    if (left_over) *kept = {u[0], x[0]};
    return status;
  }
};

template <class T> int standard_gamma(StreamState* stream, int n, T* r, T alpha) {
  if (alpha > 1) return FromGaussian<T>(alpha)(stream, n, r);
  if (alpha == 1) return by_precision<T>(_kivsRngExponential, _kivdRngExponential)(0, stream, n, r, 0, 1);
  if (alpha >= T(0.6)) return accept_some(stream, n, r, FromWeibull<T>(alpha));
  return accept_some(stream, n, r, LowShape<T>{alpha});
}

template <class T> int gamma(int method, StreamState* stream, int n, T* r, T alpha, T a, T beta) {
  DistributionFrame frame(finite_ln_zero<T>);
  const int status = standard_gamma(stream, n, r, alpha);
  if (status >= 0) scale(n, r, beta, a, method);
  return status;
}

}  // namespace

int _kivsRngGamma(int method, StreamState* stream, int n, float* r, float alpha, float a, float beta) {
  return gamma(method, stream, n, r, alpha, a, beta);
}
int _kivdRngGamma(int method, StreamState* stream, int n, double* r, double alpha, double a, double beta) {
  return gamma(method, stream, n, r, alpha, a, beta);
}
