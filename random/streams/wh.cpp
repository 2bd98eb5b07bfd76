// Wichmann-Hill generators: four congruential sequences x -> a x mod m, whose quotients x / m are added up modulo 1.
#include <algorithm>
#include <bit>

#include "random/streams/engine_frame.h"
namespace {
// Runs the four sequences as whole numbers in double lanes, with multipliers, moduli and
// reciprocals that are tabulated at compile time for each member. A state keeps the four values
// that are due next and its own multipliers, while the moduli are looked up by member. Seeding
// sets both, and so must come before a leapfrog, which changes the multipliers. Skipping and both
// forms of delivery start from the state and leave in it the first value not yet delivered.
struct Member {
  u32 a[4], m[4];
};
constexpr Member members[] = {
#include "random/streams/wh_members.inc"
};

// The rows start uninitialised, so the list must fill all 273 of them. The cast drops high bits
// silently: multipliers must stay below 256.
template <class T, class Value> constexpr WhTable<T> table(Value value) {
  WhTable<T> rows;
  for (int k = 0; k < int(std::size(members)); ++k) {
    for (int c = 0; c < 4; ++c) rows[k][c] = T(value(members[k], c));
  }
  return rows;
}
}  // namespace

constinit const WhTable<unsigned char> _kiv_WH_A = table<unsigned char>([](const Member& w, int c) { return w.a[c]; });
constinit const WhTable<u32> _kiv_WH_M = table<u32>([](const Member& w, int c) { return w.m[c]; });
constinit const WhTable<double> _kivdWH_IM_Tab = table<double>([](const Member& w, int c) { return 1.0 / w.m[c]; });

namespace {
// Remainders in lanes. They are exact: products stay below 2^48 and are no multiples of m, so that the rounding of a
// quotient never takes it to the next integer.
struct Modulus {
  __m256d m, inverse;
  // With m = 7, 5 * 4 = 20 gives the quotient 2.86, truncated to 2, and the remainder 20 - 14 = 6.
  __m256d multiply(__m256d x, __m256d y) const {
    __m256d product = x * y;
    return _mm256_fnmadd_pd(m, truncated(product * inverse), product);
  }
  static __m256d truncated(__m256d x) { return _mm256_round_pd(x, _MM_FROUND_TO_ZERO | _MM_FROUND_NO_EXC); }
};

struct WH {
  struct State : StreamState {
    u32 x[4], a[4];
  };
  struct Word {
    u32 x[4];
  };

  // From the unit interval, where the doubles lie below 1 and are hardly ever 0. One float in 2^25 rounds to 1.
  template <class T> struct Map {
    double width, base;
    // The width is taken in double, where the difference of two floats can't overflow.
    Map(T a, T b) : width(double(b) - a), base(a) {}
    T operator()(double u) const { return T(std::fma(width, u, base)); }
    void store(T* r, __m256d u) const { store_as(r, _mm256_fmadd_pd(_mm256_set1_pd(width), u, _mm256_set1_pd(base))); }
  };

  static int seed(State& s, int n, const u32* params) {
    int member = member_of(s);
    for (int c = 0; c < 4; ++c) {
      // Zero would reproduce itself for ever, so it becomes 1, as do parameters beyond n, which
      // aren't read.
      s.x[c] = c < n ? std::max(params[c] % _kiv_WH_M[member][c], 1u) : 1;
      s.a[c] = _kiv_WH_A[member][c];
    }
    return KIV_OK;
  }

  static int leapfrog(State& s, int nstreams, u32 k) {
    // This must precede the change of multipliers, as k counts steps of the old sequence. With
    // nstreams = 3 and k = 1, the stream gets x1, x4, x7.
    skip(s, k);
    for (int c = 0; c < 4; ++c) s.a[c] = __kiviPowMod(s.a[c], nstreams, _kiv_WH_M[member_of(s)][c]);
    return KIV_OK;
  }

  static int skip(State& s, u64 count) {
    for (int c = 0; c < 4; ++c) {
      u32 m = _kiv_WH_M[member_of(s)][c];
      s.x[c] = u32(u64(s.x[c]) * __kiviPowMod(s.a[c], count, m) % m);
    }
    return KIV_OK;
  }

  template <class Out> static int deliver(State& s, Out out) {
    const Modulus component = modulus_of(s);
    __m256d x = load(s.x), a = load(s.a);
    __m256d a2 = component.multiply(a, a), a4 = component.multiply(a2, a2), a8 = component.multiply(a4, a4);
    Modulus modulus[4];
    // The first index is the half: next[0] holds values 0 to 3 and next[1] values 4 to 7, so each
    // half advances by a^8 on its own.
    __m256d next[2][4], power[4];  // for each component, the next eight values and a^8
    for (int c = 0; c < 4; ++c) {
      modulus[c] = {_mm256_set1_pd(component.m[c]), _mm256_set1_pd(component.inverse[c])};
      power[c] = _mm256_set1_pd(a8[c]);
    }
    for (int k = 0; k < 4; ++k, x = component.multiply(x, a)) {
      for (int c = 0; c < 4; ++c) next[0][c][k] = x[c];
    }
    for (int c = 0; c < 4; ++c) next[1][c] = modulus[c].multiply(next[0][c], _mm256_set1_pd(a4[c]));

    int i = 0;
    for (; i + 8 <= out.n; i += 8) {
      for (int half = 0; half < 2; ++half) {
        out.finish(i + 4 * half, fraction(next[half], modulus));
        for (int c = 0; c < 4; ++c) next[half][c] = modulus[c].multiply(next[half][c], power[c]);
      }
    }
    const __m256d* rest = next[0];
    if (i + 4 <= out.n) {
      out.finish(i, fraction(rest, modulus));
      rest = next[1];
      i += 4;
    }
    __m256d u = fraction(rest, modulus);
    for (int k = 0; i + k < out.n; ++k) out.finish(i + k, u[k]);
    // Between 0 and 3 values were taken from rest, so this lane is the first unused one. For n =
    // 7, next[0] gives four values, next[1] three, and its lane 3 holds x7.
    for (int c = 0; c < 4; ++c) s.x[c] = u32(rest[c][out.n - i]);
    return KIV_OK;
  }

  // A raw word holds the four components.
  static int deliver(State& s, RawOut<Word> out) {
    const Modulus component = modulus_of(s);
    __m256d x = load(s.x), a = load(s.a);
    for (int i = 0; i < out.n; ++i, x = component.multiply(x, a)) out.finish(i, words(x));
    std::copy_n(words(x).x, 4, s.x);
    return KIV_OK;
  }

  static bool valid(const State& s, int member) {
    auto in_range = [](u32 x, u32 m) { return x > 0 && x < m; };
    for (int c = 0; c < 4; ++c) {
      u32 m = _kiv_WH_M[member][c];
      if (!in_range(s.x[c], m) || !in_range(s.a[c], m)) return false;
    }
    return true;
  }

 private:
  static __m256d load(const u32* x) {
    // The conversion is signed, which suits values below 2^24.
    return _mm256_cvtepi32_pd(_mm_loadu_si128(reinterpret_cast<const __m128i_u*>(x)));
  }
  static Word words(__m256d x) { return std::bit_cast<Word>(_mm256_cvttpd_epi32(x)); }
  static Modulus modulus_of(const State& s) {
    int member = member_of(s);
    return {load(_kiv_WH_M[member].data()), _mm256_loadu_pd(_kivdWH_IM_Tab[member].data())};
  }
  static __m256d fraction(const __m256d* x, const Modulus* m) {
    // Four quotients below 1 add up to less than 4, and dropping the whole part reduces them
    // modulo 1: 2.3 becomes 0.3.
    __m256d sum = x[0] * m[0].inverse + x[1] * m[1].inverse + x[2] * m[2].inverse + x[3] * m[3].inverse;
    return sum - Modulus::truncated(sum);
  }
};
}  // namespace

EXPORT_ENGINE(WH, WH);
