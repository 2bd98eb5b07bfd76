// A generator's words as they are, and words whose bits are all random.
#include "random/distributions/frame.h"
#include "random/streams/registry.h"

namespace {

// MCG59's words have 59 bits, of which the upper 32 are good.
constexpr int mcg59_batch = 2048;
int upper_halves(int method, StreamState* stream, int n, u32* r) {
  u64 words[mcg59_batch];
  const int status = _kiviRngUniformBits(method, stream, n, reinterpret_cast<u32*>(words));
  if (status < 0) return status;
  for (int i = 0; i < n; ++i) r[i] = u32(words[i] >> (59 - 32));
  return status;
}

// A count that no int holds, or no buffer, goes to the generator in portions.
template <class Draw> int in_portions(StreamState* stream, i64 n, u32* r, int portion, const Draw& draw) {
  int status, count;
  do {
    count = int(std::clamp<i64>(n, 0, portion));
    status = draw(KIV_METHOD_DEFAULT, stream, count, r);
    if (status < 0) return status;
    n -= count;
    r += count;
  } while (n > 0);
  return status;
}

int random_words(StreamState* stream, i64 n, u32* r) {
  i32 family, member;
  __kivGetBrngBaseOffset(stream->brng_id, &family, &member);
  switch (family) {
    case family_of(BRNG_MCG59):
      return in_portions(stream, n, r, mcg59_batch, upper_halves);
    case family_of(BRNG_MT19937):
    case family_of(BRNG_MT2203):
    case family_of(BRNG_SFMT19937):
    case family_of(BRNG_TRNG):
    case family_of(BRNG_ARS5):
    case family_of(BRNG_PHILOX4X32X10):
      return in_portions(stream, n, r, 1 << 30, _kiviRngUniformBits);
    default:
      return KIV_ERR_NO_UNIFORM_BITS;
  }
}

}  // namespace

int _kiviRngUniformBits(int, StreamState* stream, int n, u32* r) {
  return brng_row(stream->brng_id).iBRng(stream, n, r);
}
int _kiviRngUniformBits32(int, StreamState* stream, int n, u32* r) { return random_words(stream, n, r); }
int _kiviRngUniformBits64(int, StreamState* stream, int n, u64* r) {
  return random_words(stream, 2 * i64(n), reinterpret_cast<u32*>(r));  // the lower half comes first
}
