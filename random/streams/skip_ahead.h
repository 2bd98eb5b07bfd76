// Skipping far ahead in generators whose step is linear over GF(2). With p the step's characteristic polynomial,
// after Haramoto and others, n steps equal x^n mod p evaluated at the step.
#pragma once
#include <algorithm>
#include <type_traits>

#include "qor/kiv_engines.h"
#include "support/integers.h"

// The operations that look alike for every State with a `state_vector` and an `idx`. A work state's words lie in a
// ring, of which `idx` marks the oldest.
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
    add(words - shift, s.state_vector, o.state_vector + shift);
    add(shift, s.state_vector + words - shift, o.state_vector);
  }
  static void _CopyState2(StreamState* stream, const StreamState* work, u32 = 0) {
    auto& s = static_cast<State&>(*stream);
    auto& w = static_cast<const State&>(*work);
    std::rotate_copy(w.state_vector, w.state_vector + w.idx, w.state_vector + words, s.state_vector);
    s.idx = words;
  }

 private:
  static void add(int count, u32* to, const u32* from) {
    using EightWords = u32 __attribute__((vector_size(32), aligned(4), may_alias));
    int i = 0;
    for (; i + 8 <= count; i += 8)
      *reinterpret_cast<EightWords*>(to + i) ^= *reinterpret_cast<const EightWords*>(from + i);
    for (; i < count; ++i) to[i] ^= from[i];
  }
};
