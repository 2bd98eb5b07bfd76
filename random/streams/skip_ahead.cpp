#include "random/streams/skip_ahead.h"

#include <bit>

#include "jump_tables.h"
#include "support/resources.h"

namespace {
struct Coefficients {
  const u32* bits;
  bool operator[](int i) const { return bits[i / 32] >> (i % 32) & 1; }
};

// Skips within the block, else takes the remainder x^count mod p and lets `evaluate` apply it to the stream's state:
// from the highest coefficient `top` on, in the first of `states` work states.
template <class Evaluate>
int skip_ahead(StreamState* stream, const LinearGenerator& g, u64 count, int states, Evaluate evaluate) {
  u32 residual = 0;
  if (count == 0 || g.process_idx(stream, &count, &residual) == 0) return KIV_OK;

  const i64 remainder_bytes = 2 * i64(g.rem_words) * sizeof(u32);
  const Scratch scratch(remainder_bytes + i64(states) * g.state_size);
  if (!scratch) return KIV_ERR_NO_MEMORY;
  char* const memory = scratch.as<char>();
  auto* remainder = reinterpret_cast<u32*>(memory);
  auto work = [&](int i) { return reinterpret_cast<StreamState*>(memory + remainder_bytes + i64(i) * g.state_size); };

  const int status = __kivPolyRem(count, g.degree, g.poly_terms, g.poly, g.rem_words, remainder);
  if (status < 0) return status;
  const Coefficients coefficients = {remainder};
  int top = g.degree - 1;
  while (!coefficients[top]) --top;
  evaluate(coefficients, top, work);
  g.copy_state2(stream, work(0), residual);
  return KIV_OK;
}
}  // namespace

int __kiv_SkipAheadHorner(StreamState* stream, const LinearGenerator* generator, u64 nskip) {
  const LinearGenerator& g = *generator;
  return skip_ahead(stream, g, nskip, 1, [&](Coefficients coefficients, int top, auto work) {
    StreamState* r = work(0);
    g.copy_state1(r, stream);
    for (int i = top - 1; i >= 0; --i) {
      g.update_s(r);
      if (coefficients[i]) g.add_state(r, stream);
    }
  });
}

int __kiv_SkipAheadSWin(StreamState* stream, const LinearGenerator* generator, u64 nskip) {
  constexpr int window = 7;  // the coefficients that follow a leading 1
  const LinearGenerator& g = *generator;
  return skip_ahead(stream, g, nskip, 2 + (1 << window), [&](Coefficients coefficients, int top, auto work) {
    StreamState *r = work(0), *power = work(1);
    auto advance = [&](StreamState* state, int steps) {
      while (steps-- > 0) g.update_s(state);
    };
    // Entry v is the state after seven steps, plus those after j steps for every bit j of v.
    auto entry = [&](int v) { return work(2 + v); };
    g.copy_state1(entry(0), stream);
    advance(entry(0), window);
    g.copy_state1(power, stream);
    for (int v = 1; v < 1 << window; ++v) {
      int highest = int(std::bit_floor(u32(v)));
      if (v == highest && v > 1) g.update_s(power);
      g.copy_state1(entry(v), entry(v - highest));
      g.add_state(entry(v), power);
    }

    g.zero_state(r);
    for (int i = top; i >= 0; --i) {
      g.update_s(r);
      if (!coefficients[i]) continue;
      if (i < window) {
        g.add_state(r, stream);
        continue;
      }
      int v = 0;
      for (int k = 1; k <= window; ++k) v = 2 * v + coefficients[i - k];
      advance(r, window);
      g.add_state(r, entry(v));
      i -= window;
    }
  });
}
