// Streams of the caller's own numbers, read from a circular buffer that the caller's callback refills.
#include <algorithm>

#include "random/streams/engine_frame.h"

namespace {
template <class T> struct Range { T range_lo, range_hi; };
template <> struct Range<u32> {};

// Numbers between the range's ends to numbers between a and b. These reach a and b as the caller's reach the ends.
template <class T> struct Rescale : Affine<T> {
  T lo;
  Rescale(T a, T b, Range<T> from) : Affine<T>{(b - a) / (from.range_hi - from.range_lo), a}, lo(from.range_lo) {}
  void operator()(T* r, const T* u, int n) const {
    int i = 0;
    for (; i + 8 <= n; i += 8) store(r + i, u + i);
    for (; i < n; ++i) r[i] = std::fma(u[i] - lo, this->scale, this->base);
  }

 private:
  void store(float* r, const float* u) const { this->put(r, *this, _mm256_loadu_ps(u) - lo); }
  void store(double* r, const double* u) const {
    this->put(r, *this, _mm256_loadu_pd(u) - lo, _mm256_loadu_pd(u + 4) - lo);
  }
};

// The available numbers are those from buffer[read_pos] on, wrapping at the end; the other `consumed` ones may be
// overwritten.
template <class T> struct Abstract {
  struct State : StreamState {
    i32 buf_size, read_pos, consumed;
    [[no_unique_address]] Range<T> range;
    T* buffer;
    AbstractStreamCallback<T>* callback;
  };

  template <class U> struct Map { U a, b; };

  // The parameters are pointers: to the buffer's length, the buffer, the range's ends unless T is u32, and the
  // callback.
  static int seed(State& s, int, const u32* params) {
    auto record = reinterpret_cast<const void* const*>(params);
    s.buf_size = s.consumed = *static_cast<const int*>(*record++);
    s.read_pos = 0;
    s.buffer = static_cast<T*>(const_cast<void*>(*record++));
    if constexpr (!std::is_same_v<T, u32>) {
      s.range = {*static_cast<const T*>(record[0]), *static_cast<const T*>(record[1])};
      record += 2;
    }
    s.callback = reinterpret_cast<AbstractStreamCallback<T>*>(const_cast<void*>(*record));
    return KIV_OK;
  }

  template <class Out> static int deliver(State&, Out) { return KIV_ERR_ABSTRACT_TYPE; }
  static int deliver(State& s, RawOut<T> out) {
    return copy(s, out.n, [&](int i, const T* from, int count) { std::copy_n(from, count, out.r + i); });
  }
  static int deliver(State& s, RealOut<T, Map<T>> out) {
    const Rescale<T> rescale(out.map.a, out.map.b, s.range);
    return copy(s, out.n, [&](int i, const T* from, int count) { rescale(out.r + i, from, count); });
  }

  // Taken from an image, the addresses would decide what code runs. Without a buffer, no number is delivered.
  static int restore(State& s) {
    s.buffer = nullptr;
    s.callback = nullptr;
    return KIV_OK;
  }

 private:
  // Calls put(i, from, count) for each run of numbers in the buffer that become the values from i on.
  template <class Put> static int copy(State& s, int n, Put put) {
    if (!s.buffer) return KIV_ERR_NULL_POINTER;
    int position = s.read_pos, available = s.buf_size - s.consumed;
    for (int done = 0; done < n;) {
      if (available == 0) {
        int size = s.buf_size, room = size, needed = std::min(n - done, size), write_position = position;
        available = s.callback(&s, &size, s.buffer, &needed, &room, &write_position);
        if (available < 0 || available > s.buf_size) return KIV_ERR_REFILL_COUNT;
        if (available == 0) return KIV_ERR_REFILL_EMPTY;
      }
      int count = std::min({n - done, available, s.buf_size - position});
      put(done, s.buffer + position, count);
      position = (position + count) % s.buf_size;
      available -= count;
      done += count;
    }
    s.read_pos = position;
    s.consumed = s.buf_size - available;
    return KIV_OK;
  }
};
}  // namespace

EXPORT_ENGINE(iAbstract, Abstract<u32>);
EXPORT_ENGINE(dAbstract, Abstract<double>);
EXPORT_ENGINE(sAbstract, Abstract<float>);
