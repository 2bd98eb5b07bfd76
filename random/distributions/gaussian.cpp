// Gaussian numbers: by Box and Muller's transform, or by the inverse distribution function.
#include "random/distributions/box_muller.h"
#include "random/distributions/chunk_records.h"

namespace {

// The error callback, which keeps results finite. The kernels work in place, so that a1 holds their result. The inverse
// error function's infinities become what it gives next to -1 and 1: at 1 - 2^-24, or 1 - 2^-53.
//
// The logarithm of 0 is an infinity too, and becomes -5.9 as a double. Its Gaussian number lies within sqrt(2 * 5.9) =
// 3.4 deviations. With ln_zero it could lie at 38, and outweigh all others in a sum of lognormal numbers.
template <class T> i32 finite_result(PuxErrorContext* report) {
  constexpr double largest_erfinv = sizeof(T) == 4 ? 0x1.ea8f96p+1 : 0x1.7744f8f74e94ap+2;
  if (report->code == PUX_STATUS_SINGULARITY || report->code == PUX_STATUS_DOMAIN)
    report->r1 = report->r2 = report->a1 < 0 ? -largest_erfinv : largest_erfinv;
  return 0;
}

// Only the sine's number of each pair.
template <class T> int _vRngGaussianBoxMuller(StreamState* stream, int n, T* r, T a, T sigma) {
  constexpr int batch = 1024;
  T u[2 * batch], radius[batch], sines[batch];
  int status = KIV_OK;
  for (int count; n > 0; n -= count, r += count) {
    count = std::min(n, batch);
    status = uniform(stream, 2 * count, u);
    if (status < 0) return status;
    split(count, u, radius, sines);
    for (int i = 0; i < count; ++i) sines[i] *= two_pi<T>;
    pux::Sin(count, sines, sines);
    radii(count, radius);
    for (int i = 0; i < count; ++i) r[i] = std::fma(sigma * radius[i], sines[i], a);
  }
  return status;
}

enum class Half { Sine, Cosine };

// One of a pair's two Gaussian numbers. The kernels for a sine or a cosine alone round otherwise than that for both.
template <class T> T half_of(BoxMullerPair<T> pair, Half half) {
  T radius = pair.u1, factor = pair.u2 * two_pi<T>;
  if (half == Half::Sine) {
    pux::Sin(1, &factor, &factor);
  } else {
    pux::Cos(1, &factor, &factor);
  }
  radii(1, &radius);
  return radius * factor;
}

// Both numbers of each pair. A pair that the call's end cuts stays with the stream.
template <class T> int _vRngGaussianBoxMuller2(StreamState* stream, int n, T* r, T a, T sigma) {
  auto* kept = kept_record<BoxMullerPair<T>>(stream, sizeof(T) == 4 ? CHUNK_SGAUSSIAN : CHUNK_DGAUSSIAN);
  if (!kept) return KIV_ERR_NO_MEMORY;
  if (n <= 0) return KIV_OK;

  int done = 0, status = KIV_OK;
  if (kept->u1 != kept->none) r[done++] = half_of(*kept, Half::Cosine);
  while (n - done > 1) {
    constexpr int batch = 512;
    T u[batch], angles[batch], sines[batch];
    const int pairs = std::min((n - done) / 2, batch);
    status = uniform(stream, 2 * pairs, r + done);
    if (status < 0) return status;
    split(pairs, r + done, u, angles);
    for (int i = 0; i < pairs; ++i) angles[i] *= two_pi<T>;
    box_muller(pairs, u, angles, sines, r + done);
    done += 2 * pairs;
  }
  BoxMullerPair<T> cut;
  if (done < n) {
    T u[2];
    status = uniform(stream, 2, u);
    if (status < 0) return status;
    cut = {u[0], u[1]};
    r[done] = half_of(cut, Half::Sine);
  }
  *kept = cut;
  scale(n, r, sigma, a);
  return status;
}

// a + sigma sqrt(2) erfinv(U), with U on [-1, 1).
template <class T> int _vRngGaussianICDF(StreamState* stream, int n, T* r, T a, T sigma) {
  const int status = uniform(stream, n, r, -1, 1);
  if (status < 0) return status;
  pux::ErfInv(n, r, r);
  scale(n, r, sigma * std::numbers::sqrt2_v<T>, a);
  return status;
}

template <class T> int gaussian(int method, StreamState* stream, int n, T* r, T a, T sigma) {
  using Method = int(StreamState*, int, T*, T, T);
  static constexpr Method* Dispatch[] = {_vRngGaussianBoxMuller, _vRngGaussianBoxMuller2, _vRngGaussianICDF};
  DistributionFrame frame(finite_result<T>);
  return dispatch(Dispatch, method, stream, n, r, a, sigma);
}

}  // namespace

int _kivsRngGaussian(int method, StreamState* stream, int n, float* r, float a, float sigma) {
  return gaussian(method, stream, n, r, a, sigma);
}
int _kivdRngGaussian(int method, StreamState* stream, int n, double* r, double a, double sigma) {
  return gaussian(method, stream, n, r, a, sigma);
}
