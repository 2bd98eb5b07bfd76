// The built-in generator families in registry order.
#pragma once
#include "qor/kiv_engines.h"
#include "support/integers.h"

// engine, state_bytes, seed_words, zero_possible, word_bytes, word_bits, members
#define KIV_ENGINES(X)                              \
  X(MCG31M1, 24, 1, 0, 4, 31, 1)                    \
  X(R250, 1024, 252, 1, 4, 32, 1)                   \
  X(MRG32K3A, 40, 6, 1, 4, 32, 1)                   \
  X(MCG59, 32, 1, 0, 8, 59, 1)                      \
  X(WH, 48, 4, 1, 16, 24, BRNG_WH_MEMBERS)          \
  X(Sobol, 11712, 2604, 0, 4, 32, 1)                \
  X(Niederr, 84288, 10498, 0, 4, 32, 1)             \
  X(MT19937, 2520, 625, 1, 4, 32, 1)                \
  X(MT2203, 312, 70, 1, 4, 32, BRNG_MT2203_MEMBERS) \
  X(iAbstract, 48, 0, 1, 4, 32, 1)                  \
  X(dAbstract, 64, 0, 1, 4, 32, 1)                  \
  X(sAbstract, 56, 0, 1, 4, 32, 1)                  \
  X(SFMT19937, 2536, 625, 1, 4, 32, 1)              \
  X(TRNG, 24, 1, 1, 4, 32, 1)                       \
  X(ARS5, 72, 8, 1, 4, 32, 1)                       \
  X(PHILOX4X32X10, 64, 8, 1, 4, 32, 1)

// What the loader needs of an engine, since states and chunks come from outside.
struct EngineChecks {
  i64 (*chunk_size)(const StreamState& stream, u32 id);  // bytes of the engine's own chunk `id`, -1 if it has none
  bool (*valid)(const StreamState& stream, int member);  // can the engine run on the state and its chunks?
  int (*restore)(StreamState& stream);  // rebuilds what derives from the state, and forgets addresses; a status
};

#define KIV_DECLARE_ENGINE(Engine, bytes, ...) \
  extern const EngineChecks checks_##Engine;   \
  constexpr int state_bytes_##Engine = bytes;
KIV_ENGINES(KIV_DECLARE_ENGINE)
#undef KIV_DECLARE_ENGINE
