// Turns an engine into the routines of its registry row.
//
// An engine E is a struct of static members:
//   State                        struct State : StreamState, with the engine's fields; all of it but the head is saved
//   Map<T>                       how a word becomes a float or double between a and b (output.h)
//   Word                         one raw output; u32 if left out
//   int seed(State&, int n, const u32* params)
//   int deliver(State&, Out out)                    a template: the next out.n values (output.h), 0 or more
// and, each left out when the engine refuses it:
//   int leapfrog(State&, int nstreams, u32 k)
//   int skip(State&, u64 count)
//   int skip_ex(State&, int n, const u64* words)
//   int refusal(int method, int n)                  a status for a count of words that the method doesn't take
//   int exhaustion(const State&, int n)             a status for a request that the sequence has no room for
// and for loading:
//   i64 chunk_size(const State&, u32 id)            bytes of the engine's own chunk, or -1; left out without chunks
//   bool valid(const State&, int member)            can the engine run on this state? Left out when it can on any
//   int restore(State&)                             rebuilds what derives from a valid state, and clears addresses
// followed by EXPORT_ENGINE(name in engines.h, E).
#pragma once
#include <algorithm>
#include <cstring>

#include "random/streams/engines.h"
#include "random/streams/output.h"

inline int member_of(const StreamState& stream) {
  i32 family, member;
  __kivGetBrngBaseOffset(stream.brng_id, &family, &member);
  return member;
}

template <class E> int init_stream(int method, StreamState* stream, int n, const u32* params) {
  auto& state = static_cast<typename E::State&>(*stream);
  [[maybe_unused]] auto words = reinterpret_cast<const u64*>(params);
  if constexpr (requires { E::refusal(method, n); }) {
    if (int status = E::refusal(method, n); status < 0) return status;
  }
  switch (method) {
    case InitFromSeeds:
      return E::seed(state, n, params);
    case InitLeapfrog:
      if constexpr (requires { E::leapfrog(state, n, *params); }) return E::leapfrog(state, n, *params);
      return KIV_ERR_NO_LEAPFROG;
    case InitSkipAhead:
      if constexpr (requires { E::skip(state, u64()); }) {
        u64 count;
        std::memcpy(&count, params, sizeof count);
        return E::skip(state, count);
      }
      return KIV_ERR_NO_SKIPAHEAD;
    case InitSkipAheadEx:
      if constexpr (requires { E::skip_ex(state, n, words); }) return E::skip_ex(state, n, words);
      return KIV_ERR_NO_SKIPAHEAD_EX;
    default:
      return KIV_ERR_BAD_METHOD;
  }
}

// A negative count asks for nothing.
template <class E, class Out> int deliver_to(StreamState* stream, Out out) {
  auto& state = static_cast<typename E::State&>(*stream);
  if constexpr (requires { E::exhaustion(state, out.n); }) {
    if (int status = E::exhaustion(state, out.n); status < 0) return status;
  }
  out.n = std::max(out.n, 0);
  return E::deliver(state, out);
}

template <class E, class T> int draw(StreamState* stream, int n, T* r, T a, T b) {
  using Map = typename E::template Map<T>;
  return deliver_to<E>(stream, RealOut<T, Map>{r, n, Map{a, b}});
}

template <class E> int draw_raw(StreamState* stream, int n, u32* r) {
  if constexpr (requires { typename E::Word; }) {
    return deliver_to<E>(stream, RawOut<typename E::Word>{reinterpret_cast<typename E::Word*>(r), n});
  } else {
    return deliver_to<E>(stream, RawOut<>{r, n});
  }
}

template <class E> i64 engine_chunk_size(const StreamState& stream, [[maybe_unused]] u32 id) {
  [[maybe_unused]] auto& state = static_cast<const typename E::State&>(stream);
  if constexpr (requires { E::chunk_size(state, id); }) return E::chunk_size(state, id);
  return -1;
}

template <class E> bool valid_state(const StreamState& stream, [[maybe_unused]] int member) {
  [[maybe_unused]] auto& state = static_cast<const typename E::State&>(stream);
  if constexpr (requires { E::valid(state, member); }) return E::valid(state, member);
  return true;
}

template <class E> int restore_state(StreamState& stream) {
  [[maybe_unused]] auto& state = static_cast<typename E::State&>(stream);
  if constexpr (requires { E::restore(state); }) return E::restore(state);
  return KIV_OK;
}

#define EXPORT_ENGINE(Name, E)                                                                                         \
  static_assert(sizeof(E::State) == state_bytes_##Name);                                                               \
  int __kivBRng##Name##InitStream(int method, StreamState* stream, int n, const u32* params) {                         \
    return init_stream<E>(method, stream, n, params);                                                                  \
  }                                                                                                                    \
  int __kivsBRng##Name(StreamState* stream, int n, float* r, float a, float b) { return draw<E>(stream, n, r, a, b); } \
  int __kivdBRng##Name(StreamState* stream, int n, double* r, double a, double b) {                                    \
    return draw<E>(stream, n, r, a, b);                                                                                \
  }                                                                                                                    \
  int __kiviBRng##Name(StreamState* stream, int n, u32* r) { return draw_raw<E>(stream, n, r); }                       \
  const EngineChecks checks_##Name = {engine_chunk_size<E>, valid_state<E>, restore_state<E>}
