// What the quasi-random engines share: their state, and all that follows from where a stream keeps its points.
#pragma once
#include "random/quasi_random/points.h"
#include "random/streams/chunks.h"
#include "random/streams/engine_frame.h"

struct QrngCounters : StreamState {
  static constexpr u32 all = 0xFFFFFFFF;
  u32 index;         // of the current point
  u32 dimen;         // of the points
  u32 selected_dim;  // the one dimension that is delivered, or `all`
  u32 pending;       // components of the current point that are left; 0 before the first was delivered
};

// Of a polynomial over GF(2), whose bit j stands for x^j.
constexpr i32 degree(u32 polynomial) { return std::bit_width(polynomial) - 1; }

// A plane has room for its dimensions, in whole cache lines, and for at least one word more.
constexpr u32 plane_words(u32 dimen) { return dimen / 16 * 16 + 16; }

// Callers' direction numbers may lie in chunks instead.
template <u32 capacity> struct QrngState : QrngCounters {
  alignas(64) u32 x[capacity];               // the current point
  alignas(64) u32 directions[capacity][33];  // by dimension, for who reads saved streams; the last word is unused
  alignas(64) u32 planes[32][plane_words(capacity)];  // the same numbers
};

// The dimension asked for by parameters that bring no numbers of their own.
u32 built_in_dimension(int n, const u32* params, u32 capacity);

// Parameters that do: the dimension, QRNG_USER_PARAMS, a QrngFormat, and its words. Without these there is no format.
class UserParams {
 public:
  u32 dimen = 0, format = 0;

  UserParams(int n, const u32* params);
  const u32* take(u64 n);  // the next n words, or null

 private:
  const u32* next = nullptr;
  u64 left = 0;
};

int select_dimension(QrngCounters& s, Points points, u32 k);
int skip_numbers(QrngCounters& s, Points points, u64 count);

// Fills the planes with what `numbers(dimension, v)` writes to v[0] to v[31]. The same goes to `rows`, dimension by
// dimension, unless it is null.
template <class Numbers> void fill_planes(const Points& p, const Numbers& numbers, u32* rows, u32 row_words) {
  for (u32 d = 0; d < p.dimen; ++d) {
    u32 v[32] = {};
    numbers(d, v);
    for (int c = 0; c < 32; ++c) p.plane(c)[d] = v[c];
    if (rows) std::copy_n(v, 32, rows + std::size_t(d) * row_words);
  }
}

// Puts a stream before point 1.
int start(QrngCounters& s, const Points& p);

// A word's upper 31 bits, from the unit interval. If they are all 0, so is the number. Doubles stay below 1, and one
// float in 2^25 rounds to it.
template <class T> struct FractionMap : SignedMap<T> {
  FractionMap(T a, T b) : SignedMap<T>(a, b) {
    this->scale = T((double(b) - a) * 0x1p-31);
    this->base = a;
  }
  T operator()(u32 w) const { return SignedMap<T>::operator()(w >> 1); }
  void store(T* r, __m256i w) const { SignedMap<T>::store(r, _mm256_srli_epi32(w, 1)); }
};

// Engine: user_points(s), which are those in the stream's chunks, or have no x when it has none.
template <class Engine, u32 dimensions> struct QuasiRandom {
  static constexpr u32 capacity = dimensions;
  using State = QrngState<capacity>;
  template <class T> struct Map { T a, b; };

  static int refusal(int method, int n) {
    if (method == InitLeapfrog && n != QRNG_SELECT_DIMENSION) return KIV_ERR_NO_LEAPFROG;
    return method == InitSkipAhead && n <= 0 ? KIV_ERR_NO_SKIPAHEAD : KIV_OK;
  }
  static int leapfrog(State& s, int, u32 k) { return select_dimension(s, points(s), k); }
  static int skip(State& s, u64 count) { return skip_numbers(s, points(s), count); }

  // As if every number took a point: callers may rely on where streams end.
  static int exhaustion(const State& s, int n) { return (i64(s.index) + n) >> 32 ? KIV_ERR_QRNG_EXHAUSTED : KIV_OK; }

  // Floats and doubles take a word's upper 31 bits, but all 32 in the points that threads deliver.
  template <class T> static int deliver(State& s, RealOut<T, Map<T>> out) {
    const auto [a, b] = out.map;
    return deliver(s, RealOut<T, FractionMap<T>>{out.r, out.n, {a, b}},
                   RealOut<T, UnsignedMap<T, double>>{out.r, out.n, {a, b}});
  }
  static int deliver(State& s, RawOut<> out) { return deliver(s, out, out); }

  template <class Out, class ThreadedOut> static int deliver(State& s, Out out, const ThreadedOut& threaded_out) {
    if (out.n == 0) return KIV_OK;
    Points p = points(s);
    if (s.selected_dim != State::all) p = p.part(s.selected_dim, 1);
    constexpr u32 worth_groups = 64;  // points
    if (p.dimen <= max_grouped_dimen && u32(out.n) / worth_groups >= p.dimen) {
      deliver_groups(p, out);
    } else {
      ::deliver(p, out, [&](const Points& p, u32 n, const Out& out, u32 at) {
        if (!put_points_threaded(p, n, threaded_out, at)) put_points(p, n, out, at, p.dimen);
      });
    }
    s.index = p.index;
    if (s.selected_dim == State::all) s.pending = p.taken ? p.dimen - p.taken : 0;
    return KIV_OK;
  }

  static bool valid(const State& s, int) {
    return s.dimen > 0 && (s.dimen <= capacity || Engine::user_points(s).x) &&
           (s.selected_dim == State::all || s.selected_dim < s.dimen) && s.pending < s.dimen;
  }

 protected:
  static Points state_points(State& s, u32 dimen) { return {dimen, s.x, s.planes[0], plane_words(capacity)}; }

  template <class Numbers> static int start_in_state(State& s, u32 dimen, const Numbers& numbers) {
    Points p = state_points(s, dimen);
    fill_planes(p, numbers, s.directions[0], std::size(s.directions[0]));
    return start(s, p);
  }

 private:
  static Points points(State& s) {
    Points p = Engine::user_points(s);
    if (!p.x) p = state_points(s, s.dimen);
    p.index = s.index;
    p.taken = s.pending ? s.dimen - s.pending : 0;
    return p;
  }
};
