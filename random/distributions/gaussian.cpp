// Gaussian numbers.
#include "random/distributions/box_muller.h"

namespace {

// Keeps results finite. At the end of its range the inverse error function gives what it gives next to it.
template <class T> i32 finite_result(PuxErrorContext* report) {
  constexpr double most = sizeof(T) == 4 ? 0x1.ea8f96p+1 : 0x1.7744f8f74e94ap+2;
  if (report->code == PUX_STATUS_SINGULARITY && std::strcmp(report->func_name + 2, "Ln") == 0)
    return finite_ln_zero<T>(report);
  if (report->code == PUX_STATUS_SINGULARITY || report->code == PUX_STATUS_DOMAIN)
    report->r1 = report->r2 = report->a1 < 0 ? -most : most;
  return 0;
}

template <class T> int box_muller(StreamState* stream, int n, T* r, T a, T sigma) {
  constexpr int most = 1024;
  T u[2 * most], x[most], y[most];
  int status = KIV_OK;
  for (int count; n > 0; n -= count, r += count) {
    count = std::min(n, most);
    status = uniform(stream, 2 * count, u);
    if (status < 0) return status;
    split(count, u, x, y);
    for (int i = 0; i < count; ++i) y[i] *= two_pi<T>;
    pux::Sin(count, y, y);
    radii(count, x);
    for (int i = 0; i < count; ++i) r[i] = std::fma(sigma * x[i], y[i], a);
  }
  return status;
}

constexpr int most_pairs = 512;

// Turns pairs of uniform numbers into pairs of Gaussian ones.
template <class T> void transform_pairs(int pairs, T* r) {
  T x[most_pairs], sines[most_pairs], cosines[most_pairs];
  split(pairs, r, x, cosines);
  for (int i = 0; i < pairs; ++i) cosines[i] *= two_pi<T>;
  pux::SinCos(pairs, cosines, sines, cosines);
  radii(pairs, x);
  for (int i = 0; i < pairs; ++i) {
    r[2 * i] = x[i] * sines[i];
    r[2 * i + 1] = x[i] * cosines[i];
  }
}

// A pair of uniform numbers whose first Gaussian number was delivered and the second not. None: -1.
template <class T> struct KeptPair {
  T u[2] = {-1, -1};
};

// One of a pair's two Gaussian numbers. The kernels for a sine or a cosine alone round otherwise than that for both.
template <class T> T half_of(KeptPair<T> pair, void sine_or_cosine(int, const T*, T*)) {
  T radius = pair.u[0], factor = pair.u[1] * two_pi<T>;
  sine_or_cosine(1, &factor, &factor);
  radii(1, &radius);
  return radius * factor;
}

template <class T> int box_muller_both(StreamState* stream, int n, T* r, T a, T sigma) {
  auto* kept = kept_record<KeptPair<T>>(stream, sizeof(T) == 4 ? CHUNK_SGAUSSIAN : CHUNK_DGAUSSIAN);
  if (!kept) return KIV_ERR_NO_MEMORY;
  if (n <= 0) return KIV_OK;

  int done = 0, status = KIV_OK;
  if (kept->u[0] != -1) r[done++] = half_of(*kept, pux::Cos);
  while (n - done > 1) {
    const int pairs = std::min((n - done) / 2, most_pairs);
    status = uniform(stream, 2 * pairs, r + done);
    if (status < 0) return status;
    transform_pairs(pairs, r + done);
    done += 2 * pairs;
  }
  KeptPair<T> last;
  if (done < n) {
    status = uniform(stream, 2, last.u);
    if (status < 0) return status;
    r[done] = half_of(last, pux::Sin);
  }
  *kept = last;
  scale(n, r, sigma, a);
  return status;
}

template <class T> int inverse(StreamState* stream, int n, T* r, T a, T sigma) {
  const int status = uniform(stream, n, r, -1, 1);
  if (status < 0) return status;
  pux::ErfInv(n, r, r);
  scale(n, r, sigma * T(1.4142135623730951), a);
  return status;
}

template <class T> int gaussian(int method, StreamState* stream, int n, T* r, T a, T sigma) {
  static constexpr decltype(&box_muller<T>) methods[] = {box_muller<T>, box_muller_both<T>, inverse<T>};
  DistributionFrame frame(finite_result<T>);
  return dispatch(methods, method, stream, n, r, a, sigma);
}

}  // namespace

int _kivsRngGaussian(int method, StreamState* stream, int n, float* r, float a, float sigma) {
  return gaussian(method, stream, n, r, a, sigma);
}
int _kivdRngGaussian(int method, StreamState* stream, int n, double* r, double a, double sigma) {
  return gaussian(method, stream, n, r, a, sigma);
}
