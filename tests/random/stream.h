// Streams for tests, drawn through their registry row.
#pragma once
#include <gtest/gtest.h>

#include <algorithm>
#include <utility>
#include <vector>

#include "qor/kiv_engines.h"
#include "qor/kiv_streams.h"
#include "random/streams/registry.h"

class Stream {
 public:
  Stream() = default;
  Stream(u32 id, const std::vector<u32>& seeds) {
    status = __kivNewStreamEx(&state, id, int(seeds.size()), seeds.data());
  }
  Stream(const Stream& other) { status = __kivCopyStream(&state, other.state); }
  Stream(Stream&& other) : state(std::exchange(other.state, nullptr)), status(other.status) {}
  ~Stream() {
    if (state) __kivDeleteStream(&state);
  }
  Stream& operator=(const Stream&) = delete;

  // The next n values: doubles or floats between a and b, or raw words as the bytes of u32 (word_bytes / 4 to a value).
  template <class T> std::vector<T> draw(int n, T a = 0, T b = 1) {
    const BrngProperties& row = brng_row(state->brng_id);
    std::vector<T> r;
    if constexpr (std::is_same_v<T, u32>) {
      r.resize(std::size_t(n) * row.word_bytes / 4);
      EXPECT_EQ(row.iBRng(state, n, r.data()), 0);
    } else {
      r.resize(n);
      if constexpr (std::is_same_v<T, double>) {
        EXPECT_EQ(row.dBRng(state, n, r.data(), a, b), 0);
      } else {
        EXPECT_EQ(row.sBRng(state, n, r.data(), a, b), 0);
      }
    }
    return r;
  }

  std::vector<char> image() const {
    std::vector<char> bytes(__kivGetStreamSize(state));
    EXPECT_EQ(__kivSaveStreamM(state, bytes.data()), 0);
    return bytes;
  }

  // Goes on as a copy of itself, or from its saved image.
  void replace(bool from_image) {
    Stream next;
    next.status = from_image ? __kivLoadStreamM(&next.state, image().data()) : __kivCopyStream(&next.state, state);
    ASSERT_EQ(next.status, 0);
    std::swap(state, next.state);
  }

  StreamState* state = nullptr;
  int status = 0;
};

// Gives one float or double for ever or, if it is empty, none.
template <class T> class ConstantStream : public Stream {
  static constexpr int size = 64;
  T buffer_[size];

  static int keep_all(StreamState*, int*, T*, int*, int*, int*) { return size; }
  static int give_none(StreamState*, int*, T*, int*, int*, int*) { return 0; }

 public:
  explicit ConstantStream(double number, bool is_empty = false) {
    std::fill_n(buffer_, size, T(number));
    if constexpr (std::is_same_v<T, float>) {
      status = __kivsNewAbstractStream(&state, size, buffer_, 0, 1, is_empty ? give_none : keep_all);
    } else {
      status = __kivdNewAbstractStream(&state, size, buffer_, 0, 1, is_empty ? give_none : keep_all);
    }
  }
};
