// Kirkpatrick and Stoll's shift-register generator x[k] = x[k - 250] ^ x[k - 147].
#include <algorithm>

#include "random/streams/engine_frame.h"

namespace {
struct R250 {
  static constexpr int size = 250, lag = 147;
  struct State : StreamState {
    u32 w[size];  // the last words
    u32 i, j;     // where the words `size` and `lag` back from the next one are
  };

  // In double precision with two roundings, whatever the result's type. The ends are reached as by UnsignedMap.
  template <class T> struct Map {
    double scale, base;
    Map(T a, T b) : scale((double(b) - a) * 0x1p-32), base(a) {}
    T operator()(u32 w) const { return T(w * scale + base); }
    void store(T* r, __m256i w) const {
      store_as(r, unsigned_to_double(_mm256_castsi256_si128(w)) * scale + base);
      store_as(r + 4, unsigned_to_double(_mm256_extracti128_si256(w, 1)) * scale + base);
    }
  };

  static int seed(State& s, int n, const u32* params) {
    if (n >= size) {
      std::copy_n(params, size, s.w);
    } else {
      u32 x = n >= 1 && params[0] != 0 ? params[0] : 1;
      constexpr u32 seed_multiplier = 69069;
      for (u32& word : s.w) {
        x *= seed_multiplier;
        word = x;
      }
      for (int c = 0; c < 32; ++c) {  // every seventh word becomes a row of a triangular matrix, of full rank
        const u32 diagonal = 0x80000000 >> c;
        u32& word = s.w[3 + 7 * c];
        word = (word & (diagonal - 1)) | diagonal;
      }
    }
    s.i = 0;
    s.j = size - lag;
    return KIV_OK;
  }

  template <class Out> static int deliver(State& s, Out out) {
    for (int done = 0; done < out.n;) {
      int count = std::min<int>(out.n - done, size - std::max(s.i, s.j));
      run(s.w + s.i, s.w + s.j, count, out, done);
      s.i = (s.i + count) % size;
      s.j = (s.j + count) % size;
      done += count;
    }
    if (out.n >= size) {  // long requests leave the words in order
      std::rotate(s.w, s.w + s.i, s.w + size);
      s.i = 0;
      s.j = size - lag;
    }
    return KIV_OK;
  }

  static bool valid(const State& s, int) { return s.i < size && s.j == (s.i + size - lag) % size; }

 private:
  template <class Out> static void run(u32* x, const u32* later, int count, const Out& out, int done) {
    int k = 0;
    for (; k + 8 <= count; k += 8) {
      auto at = reinterpret_cast<__m256i_u*>(x + k);
      __m256i next = _mm256_loadu_si256(at) ^ _mm256_loadu_si256(reinterpret_cast<const __m256i_u*>(later + k));
      _mm256_storeu_si256(at, next);
      out.finish(done + k, next);
    }
    for (; k < count; ++k) {
      x[k] ^= later[k];
      out.finish(done + k, x[k]);
    }
  }
};
}  // namespace

EXPORT_ENGINE(R250, R250);
