// Skipping far ahead in generators whose step is linear over GF(2). With p the step's characteristic polynomial,
// n steps equal x^n mod p evaluated at the step.
#pragma once
#include <algorithm>
#include <type_traits>

#include "qor/kiv_types.h"

// What a generator offers for it. Work states are blocks of `state_size` bytes laid out like its streams; their
// sequence words lie in a ring, of which `idx` marks the oldest.
struct LinearGenerator {
  // Moves the stream within its block. 0 when that was all; else `count` becomes the number of steps left, and
  // `residual` what copy_state2 is to know.
  int (*process_idx)(StreamState* stream, u64* count, u32* residual);
  void (*zero_state)(StreamState* work);
  void (*copy_state1)(StreamState* work, const StreamState* from);
  void (*add_state)(StreamState* work, const StreamState* other);
  void (*update_s)(StreamState* work);  // one step
  void (*copy_state2)(StreamState* stream, const StreamState* work, u32 residual);
  int rem_words, degree, state_size;
  int poly_terms;
  const u32* poly;
};

#pragma GCC visibility push(default)
extern "C" {
// Exponents of the characteristic polynomials, ascending.
extern const u32 _kiv_mt19937_poly[135];
extern const u32 _kiv_sfmt19937_poly[6711];

// x^nskip modulo the polynomial, in the first `degree` bits of `result`, which has room for 2 * rem_words words.
int __kivPolyRem(u64 nskip, i64 degree, int poly_terms, const u32* poly, int rem_words, u32* result);

// Both lead to the same state; the second takes eight coefficients at a time, from a table that it makes first.
int __kiv_SkipAheadHorner(StreamState* stream, const LinearGenerator* generator, u64 nskip);
int __kiv_SkipAheadSWin(StreamState* stream, const LinearGenerator* generator, u64 nskip);
}
#pragma GCC visibility pop

// The operations that look alike for every State with a `state_vector` and an `idx`.
template <class State> struct Ring {
  static constexpr int words = std::extent_v<decltype(State::state_vector)>;

  static void _ZeroState(StreamState* work) {
    auto& s = static_cast<State&>(*work);
    std::fill_n(s.state_vector, words, 0);
    s.idx = 0;
  }
  static void _CopyState1(StreamState* work, const StreamState* from) {
    auto& s = static_cast<State&>(*work);
    auto& f = static_cast<const State&>(*from);
    std::copy_n(f.state_vector, words, s.state_vector);
    s.idx = f.idx;
  }
  static void _AddState(StreamState* work, const StreamState* other) {
    auto& s = static_cast<State&>(*work);
    auto& o = static_cast<const State&>(*other);
    int shift = (o.idx - s.idx + words) % words;  // words of the same age meet
    for (int i = 0; i < words - shift; ++i) s.state_vector[i] ^= o.state_vector[i + shift];
    for (int i = words - shift; i < words; ++i) s.state_vector[i] ^= o.state_vector[i + shift - words];
  }
  static void _CopyState2(StreamState* stream, const StreamState* work, u32 = 0) {
    auto& s = static_cast<State&>(*stream);
    auto& w = static_cast<const State&>(*work);
    std::rotate_copy(w.state_vector, w.state_vector + w.idx, w.state_vector + words, s.state_vector);
    s.idx = words;
  }
};
