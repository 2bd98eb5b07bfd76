// The values and derivatives of piecewise polynomials. Which operations are fused is part of the results.
#pragma once
#include <array>

#include "data_fitting/evaluation/block.h"
#include "vector_math/lanes.h"

namespace evaluation {

// A polynomial of fixed order has its coefficients c in ascending powers of t. `all` gives the value and every
// derivative. When value and slope alone are asked for, `pair` gives them for whole groups of eight sites and `rest`
// for the sites after those; they may differ in the last bit.
struct Linear {
  static constexpr i64 size = 2;
  template <class T> static std::array<T, 2> all(const T* c, T t) { return {std::fma(t, c[1], c[0]), c[1]}; }
  template <class T> static std::array<T, 2> pair(const T* c, T t) { return all(c, t); }
  template <class T> static std::array<T, 2> rest(const T* c, T t) { return all(c, t); }
};

struct Quadratic {
  static constexpr i64 size = 3;
  template <class T> static std::array<T, 3> all(const T* c, T t) {
    const T twice = c[2] + c[2];
    return {std::fma(std::fma(c[2], t, c[1]), t, c[0]), std::fma(twice, t, c[1]), twice};
  }
  template <class T> static std::array<T, 3> pair(const T* c, T t) { return all(c, t); }
  template <class T> static std::array<T, 2> rest(const T* c, T t) {
    const T product = c[2] * t;
    return {std::fma(product + c[1], t, c[0]), std::fma(product, T(2), c[1])};
  }
};

struct QuadSubb : Quadratic {};

struct Cubic {
  static constexpr i64 size = 4;
  template <class T> static std::array<T, 4> all(const T* c, T t) {
    const T product = t * c[3], twice = c[2] + c[2];
    return {std::fma(std::fma(product + c[2], t, c[1]), t, c[0]), std::fma(std::fma(product, T(3), twice), t, c[1]),
            std::fma(product, T(6), twice), 6 * c[3]};
  }
  template <class T> static std::array<T, 2> pair(const T* c, T t) {
    return {std::fma(std::fma(std::fma(t, c[3], c[2]), t, c[1]), t, c[0]),
            std::fma(std::fma(t, 3 * c[3], c[2] + c[2]), t, c[1])};
  }
  template <class T> static std::array<T, 4> rest(const T* c, T t) { return all(c, t); }
};

// Stores the values of four cubics, which come by rows of coefficients and are computed by columns.
inline void store_four_values(const Piece<double> (&p)[4], double* r) {
  using L = Lanes<double>;
  const D4 a = L::load(p[0].c), b = L::load(p[1].c), c = L::load(p[2].c), d = L::load(p[3].c);
  const D4 ab02 = _mm256_unpacklo_pd(a, b), cd02 = _mm256_unpacklo_pd(c, d);
  const D4 ab13 = _mm256_unpackhi_pd(a, b), cd13 = _mm256_unpackhi_pd(c, d);
  const D4 c0 = _mm256_permute2f128_pd(ab02, cd02, 0x20), c1 = _mm256_permute2f128_pd(ab13, cd13, 0x20);
  const D4 c2 = _mm256_permute2f128_pd(ab02, cd02, 0x31), c3 = _mm256_permute2f128_pd(ab13, cd13, 0x31);
  const D4 t = {p[0].t, p[1].t, p[2].t, p[3].t};
  L::store(r, fma(fma(fma(t, c3, c2), t, c1), t, c0));
}
inline void store_four_values(const Piece<float> (&p)[4], float* r) {
  __m128 c0 = _mm_loadu_ps(p[0].c), c1 = _mm_loadu_ps(p[1].c), c2 = _mm_loadu_ps(p[2].c), c3 = _mm_loadu_ps(p[3].c);
  _MM_TRANSPOSE4_PS(c0, c1, c2, c3);
  const __m128 t = {p[0].t, p[1].t, p[2].t, p[3].t};
  _mm_storeu_ps(r, _mm_fmadd_ps(_mm_fmadd_ps(_mm_fmadd_ps(t, c3, c2), t, c1), t, c0));
}

// A polynomial of any order from 5 on, which only the task tells.
struct Arbitr {
  static constexpr i64 size = 0;

  template <class T> static T value(const T* c, i64 order, T t) {
    T v = c[order - 1];
    for (i64 k = order - 2; k >= 0; --k) v = std::fma(v, t, c[k]);
    return v;
  }

  template <class T> static T slope(const T* c, i64 order, T t, bool rest) {
    T s = T(order - 1) * c[order - 1];
    for (i64 k = order - 2; k > 0; --k) s = rest ? std::fma(T(k), c[k], s * t) : std::fma(s, t, T(k) * c[k]);
    return s;
  }

  // Stores the asked derivatives. `w` has room for the coefficients, which it holds from the highest power down.
  template <class T, class Cell> static void derivatives(const Block<T, Cell>& b, const T* c, T t, T* w, T* r) {
    std::reverse_copy(c, c + b.order, w);
    const i64 orders = std::min(b.order, std::max<i64>(b.ndorder, 4));
    for (i64 order = 0; order < orders; ++order) {
      const i64 last = b.order - 1 - order;
      if (b.asked(order)) {
        T v = w[0];
        for (i64 k = 1; k <= last; ++k) v = std::fma(v, t, w[k]);
        *r++ = v;
      }
      for (i64 k = 0; k < last; ++k) w[k] *= T(last - k);
    }
  }
};

// The two most frequent requests have loops of their own, except on the largest grids.
enum class Request { value, pair, any };

template <class T, class Cell> Request request(const Block<T, Cell>& b) {
  if (b.nx > 0x7ffffffe || !b.der4[0]) return Request::any;
  if (b.nder == 1) return Request::value;
  return b.nder == 2 && b.der4[1] ? Request::pair : Request::any;
}

// These evaluate one function, where find(i) is the piece of site i.

template <class Kind, bool callback_form, class T, class Cell, class Find>
i32 evaluate_polynomials(const Block<T, Cell>& b, const Rows<T> rows, const Find find) {
  const i64 n = b.n;
  // The frequent requests know the width of a row, and in the plain form that the rows follow one another.
  const i64* const row = callback_form ? rows.row : nullptr;
  switch (request(b)) {
    case Request::value: {
      i64 i = 0;
      if constexpr (std::is_same_v<Kind, Cubic> && !callback_form) {
        for (; i + 4 <= n; i += 4) store_four_values({find(i), find(i + 1), find(i + 2), find(i + 3)}, rows.r + i);
      }
      for (; i < n; ++i) {
        const auto [c, t] = find(i);
        *Rows<T>{rows.r, 1, row}[i] = Kind::pair(c, t)[0];
      }
      break;
    }
    case Request::pair: {
      const auto store = [=](i64 i, const auto& derivatives) {
        T* const r = Rows<T>{rows.r, 2, row}[i];
        r[0] = derivatives[0];
        r[1] = derivatives[1];
      };
      constexpr bool one_form = callback_form && Prec<T>::is_double && std::is_base_of_v<Quadratic, Kind>;
      const i64 eights = one_form ? n : n - n % 8;
      for (i64 i = 0; i < eights; ++i) {
        const auto [c, t] = find(i);
        store(i, Kind::pair(c, t));
      }
      for (i64 i = eights; i < n; ++i) {
        const auto [c, t] = find(i);
        store(i, Kind::rest(c, t));
      }
      break;
    }
    case Request::any:
      for (i64 i = 0; i < n; ++i) {
        const auto [c, t] = find(i);
        const auto derivatives = Kind::all(c, t);
        T* r = rows[i];
        for (i64 order = 0; order < Kind::size; ++order) {
          if (b.der4[order]) *r++ = derivatives[order];
        }
      }
  }
  return ZQ_OK;
}

template <bool callback_form, class T, class Cell, class Find>
i32 evaluate_any_order(const Block<T, Cell>& b, const Rows<T> rows, const Find find) {
  const Request asked = callback_form ? Request::any : request(b);
  Buffer<T, 10> w(asked == Request::any ? b.order : 0);
  if (!w.data()) return ZQ_ERR_NO_MEMORY;
  for (i64 i = 0; i < b.n; ++i) {
    const auto [c, t] = find(i);
    if (asked == Request::any) {
      Arbitr::derivatives(b, c, t, w.data(), rows[i]);
      continue;
    }
    rows[i][0] = Arbitr::value(c, b.order, t);
    if (asked == Request::pair) {
      rows[i][1] = Arbitr::slope(c, b.order, t, Prec<T>::is_double && i >= b.n - b.n % 8);
    }
  }
  return ZQ_OK;
}

}  // namespace evaluation
