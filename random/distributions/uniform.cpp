// Uniform numbers on [a, b), as the stream's generator makes them.
#include "random/distributions/frame.h"
#include "random/streams/registry.h"

namespace {

// The settings object must outlive the generator's call, which is why the second return stands in
// its scope and isn't merged with the first.
template <class T, class Generator> int generate(Generator* generator, StreamState* stream, int n, T* r, T a, T b) {
  if (!is_callers_own(stream->brng_id)) return generator(stream, n, r, a, b);
  const CallersSettings settings;
  return generator(stream, n, r, a, b);
}

// Rounding may have left the range.
template <class T> void clamp(int n, T* r, T a, T b) {
  for (int i = 0; i < n; ++i) {
    // Both ends pass, so b itself can remain. A NaN fails both comparisons and stays.
    if (r[i] < a || r[i] > b) r[i] = std::min(std::max(r[i], a), b);
  }
}

}  // namespace

// P also picks the row's member, sBRng or dBRng. After a negative status r isn't touched again.
#define UNIFORM(P, T)                                                                   \
  int _kiv##P##RngUniform(int method, StreamState* stream, int n, T* r, T a, T b) {     \
    const int status = generate(brng_row(stream->brng_id).P##BRng, stream, n, r, a, b); \
    if (status >= 0 && method & KIV_ACCURATE_BIT) clamp(n, r, a, b);                    \
    return status;                                                                      \
  }
UNIFORM(s, float)
UNIFORM(d, double)
