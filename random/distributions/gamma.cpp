// Gamma numbers, of the density x^(alpha-1) e^-x / Gamma(alpha). The shape alpha chooses the method.
#include "random/distributions/box_muller.h"
#include "random/distributions/chunk_records.h"
#include "random/distributions/marsaglia_tsang.h"
#include "random/distributions/rejection.h"

namespace {

// By way of the exponential power distribution: Z = X^alpha has the density exp(-z^(1/alpha)), but for a constant. Its
// hat is flat up to q = 1 - alpha, and falls exponentially from there on. Each pair (U1, U2) makes a candidate.
template <class T> struct ExponentialPower {
  T alpha, q = 1 - alpha, inverse_alpha = 1 / alpha;

  int operator()(int pairs, const T* u, T* accepted) const {
    // x = U1^(1/alpha), accepted if ln U2 + x <= 0
    auto flat = [&](int n, T* x, T* test) {
      pux::Ln(n, test, test);
      take_powers(n, x, inverse_alpha);
      for (int i = 0; i < n; ++i) test[i] += x[i];
    };
    // With L = ln((1 - U1) / alpha), x = (q - alpha L)^(1/alpha), accepted if L + x + ln U2 <= 0
    auto tail = [&](int n, T* x, T* test) {
      T ln[max_pairs];
      pux::Ln(n, test, test);
      for (int i = 0; i < n; ++i) ln[i] = (1 - x[i]) * inverse_alpha;
      pux::Ln(n, ln, ln);
      for (int i = 0; i < n; ++i) x[i] = std::fma(-alpha, ln[i], q);
      take_powers(n, x, inverse_alpha);
      for (int i = 0; i < n; ++i) test[i] = (ln[i] + x[i]) + test[i];
    };
    auto is_flat = [this](T u1) { return u1 < q; };
    return accept_from_two_pieces(pairs, u, accepted, is_flat, flat, tail);
  }
};

// Vaduva's rejection from Weibull's law, for alpha < 1. With E1 = -ln U1 and E2 = -ln U2, x = E1^(1/alpha) is accepted
// if x <= E1 + E2 - d.
template <class T> struct Vaduva {
  T inverse_alpha, d;

  // d = (1 - alpha) alpha^(alpha / (1 - alpha))
  explicit Vaduva(T alpha) : inverse_alpha(1 / alpha) {
    T power = alpha;
    pux::Ln<pux::HA>(1, &power, &power);
    power = alpha * power / (1 - alpha);
    pux::Exp<pux::HA>(1, &power, &power);
    d = (1 - alpha) * power;
  }

  int operator()(int pairs, T* u, T* accepted) const {
    T x[max_pairs], bound[max_pairs];
    pux::Ln(2 * pairs, u, u);
    for (int i = 0; i < pairs; ++i) {
      x[i] = -u[2 * i];
      bound[i] = -((u[2 * i] + u[2 * i + 1]) + d);
    }
    take_powers(pairs, x, inverse_alpha);
    int count = 0;
    for (int i = 0; i < pairs; ++i) add_if(bound[i] >= x[i], x[i], accepted, count);
    return count;
  }
};

// An even number of candidates (x, u) for Marsaglia and Tsang's method. Of four uniform numbers, the first and the
// third make two Gaussian numbers x, and the others are their u.
template <class T> int draw_candidates(StreamState* stream, int count, T* x, T* u) {
  T numbers[2 * max_pairs], radius[max_pairs / 2], sines[max_pairs / 2], cosines[max_pairs / 2];
  const int status = uniform(stream, 2 * count, numbers);
  if (status < 0) return status;
  const int groups = count / 2;
  for (int i = 0; i < groups; ++i) {
    radius[i] = numbers[4 * i];
    cosines[i] = numbers[4 * i + 2] * two_pi<T>;
  }
  box_muller(groups, radius, cosines, sines, x);
  for (int i = 0; i < count; ++i) u[i] = numbers[2 * i + 1];
  return status;
}

// Turns the accepted candidates into results, and returns their number.
template <class T> int accept(const MarsagliaTsang<T>& method, int candidates, const T* x, const T* u, T* r) {
  T v[max_pairs], squeeze[max_pairs];
  for (int i = 0; i < candidates; ++i) {
    v[i] = method.cube(x[i]);
    squeeze[i] = method.squeeze(x[i]);
  }
  int count = 0;
  for (int i = 0; i < candidates; ++i) {
    if (method.accepts(x[i], u[i], v[i], squeeze[i])) r[count++] = method.value(v[i]);
  }
  return count;
}

// Candidates come in twos. One that is left over is carried to the front of the next batch, or of the next call.
template <class T> int marsaglia_tsang(StreamState* stream, int n, T* r, T alpha) {
  const MarsagliaTsang<T> method(alpha);
  auto* carry = kept_record<GammaCarry<T>>(stream, sizeof(T) == 4 ? CHUNK_SGAMMA : CHUNK_DGAMMA);
  if (!carry) return KIV_ERR_NO_MEMORY;
  T x[max_pairs + 1], u[max_pairs + 1];
  x[0] = carry->x;
  u[0] = carry->u;
  int carried = carry->u >= 0, status = KIV_OK;
  carry->u = carry->none;
  if (n <= 0) return KIV_OK;

  for (int failures = 0; n > 0;) {
    const int drawn = (std::min(n - carried, max_pairs) + 1) / 2 * 2, candidates = std::min(n, max_pairs);
    if (drawn > 0) status = draw_candidates(stream, drawn, x + carried, u + carried);
    if (status < 0) return status;
    carried += drawn - candidates;
    const int accepted = accept(method, candidates, x, u, r);
    r += accepted;
    n -= accepted;
    x[0] = x[candidates];
    u[0] = u[candidates];
    failures = accepted ? 0 : failures + candidates;
    if (failures >= max_failures) return KIV_ERR_BAD_ARGUMENT;
  }
  if (carried) *carry = {.u = u[0], .x = x[0]};
  return status;
}

template <class T> int standard_gamma(StreamState* stream, int n, T* r, T alpha) {
  constexpr T least_vaduva_shape = T(0.6);  // towards 1, ever fewer of Weibull's candidates fail
  constexpr auto exponential = by_precision<T>(_kivsRngExponential, _kivdRngExponential);
  if (alpha > 1) return marsaglia_tsang(stream, n, r, alpha);
  if (alpha == 1) return exponential(KIV_METHOD_DEFAULT, stream, n, r, 0, 1);
  if (alpha >= least_vaduva_shape) return draw_by_rejection(stream, n, r, Vaduva<T>(alpha));
  return draw_by_rejection(stream, n, r, ExponentialPower<T>{alpha});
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
