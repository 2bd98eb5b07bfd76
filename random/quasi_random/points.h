// Antonov and Saleev's Gray-code order.
//
// Sequences of points whose components are 32-bit fractions. Every dimension has 32 direction numbers, and plane c
// holds number c of all dimensions. Point i becomes point i + 1 when plane c is added modulo 2 (XOR), c being how many
// trailing ones i has. So point i is the sum of the planes at the one bits of its Gray code, i ^ (i >> 1).
#pragma once
#include <algorithm>
#include <bit>

#include "random/streams/output.h"

// A sequence and the place that its numbers have been taken up to.
struct Points {
  u32 dimen;
  u32* x;       // the current point
  u32* planes;  // the first one
  std::size_t plane_words;
  u32 index = 1;  // of the current point
  u32 taken = 0;  // how many of its components were delivered, less than `dimen`

  u32* plane(int c) const { return planes + c * plane_words; }
  const u32* plane_after(u32 i) const { return plane(std::countr_one(i)); }
  void move_to(u32 i);
  Points part(u32 first, u32 n) const { return {n, x + first, planes + first, plane_words, index, 0}; }
};

template <class Out> void put(const Out& out, u32 at, const u32* words, u32 n) {
  u32 j = 0;
  for (; j + 8 <= n; j += 8) out.finish(at + j, _mm256_loadu_si256(reinterpret_cast<const __m256i_u*>(words + j)));
  for (; j < n; ++j) out.finish(at + j, words[j]);
}

// Delivers the next n points, `stride` values apart, and leaves p.x at the point after these.
template <class Out> void put_points(const Points& p, u32 n, const Out out, u32 at, u32 stride) {
  u32* const x = p.x;
  const u32 dimen = p.dimen, end = p.index + n;
  for (u32 i = p.index; i != end; ++i, at += stride) {
    const u32* plane = p.plane_after(i);
    u32 j = 0;
    for (; j + 8 <= dimen; j += 8) {
      auto* words = reinterpret_cast<__m256i_u*>(x + j);
      __m256i word = _mm256_loadu_si256(words);
      out.finish(at + j, word);
      _mm256_storeu_si256(words, word ^ _mm256_loadu_si256(reinterpret_cast<const __m256i_u*>(plane + j)));
    }
    for (; j < dimen; ++j) {
      out.finish(at + j, x[j]);
      x[j] ^= plane[j];
    }
  }
}

// The core library's threaded loop, if this many points are worth one and there are threads; else null.
constexpr u32 least_threaded_dimen = 64;
using ThreadedLoop = void(int items, int zero, void* context, void (*worker)(int item, int, int, void* context));
ThreadedLoop* loop_for(u32 dimen, u32 points);

// An item has the work of 32 dimensions. But short pieces of many points would be slow to write, so the items of a
// band share its dimensions and each takes some of the points.
template <class Out> struct QrngThreadContext {
  Points points;
  u32 nvec;  // whole points
  Out out;
  u32 offset;  // of their first value

  static constexpr u32 item_dimen = 32, band_items = 32, band_dimen = item_dimen * band_items;
  static u32 items(u32 dimen) { return (dimen + item_dimen - 1) / item_dimen; }

  static void put_item(int item, int, int, void* context) {
    const auto& c = *static_cast<const QrngThreadContext*>(context);
    const u32 dimen = c.points.dimen, first = item / band_items * band_dimen;
    Points p = c.points.part(first, std::min(band_dimen, dimen - first));
    const u64 k = item % band_items, parts = items(p.dimen);
    const u32 begin = c.nvec * k / parts, end = c.nvec * (k + 1) / parts;
    if (begin == end) return;
    u32 x[band_dimen];
    std::copy_n(p.x, p.dimen, x);
    p.x = x;
    p.move_to(p.index + begin);
    put_points(p, end - begin, c.out, c.offset + begin * dimen + first, dimen);
  }
};

// As put_points, if the points are worth threads and there are any. Says whether that was so.
template <class Out> bool put_points_threaded(const Points& p, u32 n, const Out& out, u32 at) {
  ThreadedLoop* loop = p.dimen < least_threaded_dimen ? nullptr : loop_for(p.dimen, n);
  if (!loop) return false;
  using Context = QrngThreadContext<Out>;
  Context context = {p, n, out, at};
  loop(Context::items(p.dimen), 0, &context, Context::put_item);
  Points(p).move_to(p.index + n);
  return true;
}

// Delivers the next out.n components, whole points through `put_whole`, which does as put_points.
template <class Out, class PutWhole> void deliver(Points& p, const Out& out, PutWhole put_whole) {
  u32 done = 0;
  if (p.taken > 0) {
    done = std::min<u32>(out.n, p.dimen - p.taken);
    put(out, 0, p.x + p.taken, done);
    p.taken += done;
    if (p.taken < p.dimen) return;
    p.move_to(p.index + 1);
  }
  u32 whole = (out.n - done) / p.dimen;
  if (whole > 0) put_whole(p, whole, out, done);
  p.index += whole;
  done += whole * p.dimen;
  p.taken = out.n - done;
  put(out, done, p.x, p.taken);
}

// Delivers points of few dimensions in full registers: a group of them, from a multiple of its size on, is taken for
// one point of many dimensions. Groups are a sequence as well. Of 2^b points each, group m + 1 differs from group m by
// the planes b - 1 and b + c, where c is how many trailing ones m has.
constexpr u32 max_grouped_dimen = 15;
template <class Out> void deliver_groups(Points& p, const Out& out) {
  constexpr int least_bits = 3, max_words = max_grouped_dimen << least_bits;
  int bits = least_bits;
  while (p.dimen << bits < 32) ++bits;  // so that there are registers which don't wait for each other
  const u32 width = p.dimen << bits, first = p.index >> bits << bits;
  alignas(32) u32 x[max_words], planes[32 - least_bits][max_words];
  Points groups = {width, x, planes[0], max_words, p.index >> bits, (p.index - first) * p.dimen + p.taken};

  p.move_to(first);
  std::copy_n(p.x, p.dimen, x);
  for (u32 i = 0, j = 0; j < width - p.dimen; ++i) {
    const u32* plane = p.plane_after(i);
    for (u32 d = 0; d < p.dimen; ++d, ++j) x[j + p.dimen] = x[j] ^ plane[d];
  }
  const u32 end = groups.index + (groups.taken + out.n) / width;
  for (int c = 0; end >> c != groups.index >> c; ++c) {
    const u32 *one = p.plane(bits - 1), *other = p.plane(bits + c);
    for (u32 j = 0; j < width;) {
      for (u32 d = 0; d < p.dimen; ++d, ++j) planes[c][j] = one[d] ^ other[d];
    }
  }

  deliver(groups, out, [](const Points& g, u32 n, const Out& out, u32 at) { put_points(g, n, out, at, g.dimen); });
  p.index = (groups.index << bits) + groups.taken / p.dimen;
  p.taken = groups.taken % p.dimen;
  std::copy_n(x + groups.taken - p.taken, p.dimen, p.x);
}
