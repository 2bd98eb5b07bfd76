// The values and derivatives of piecewise polynomials. Which operations are fused is part of the results.
#pragma once
#include <array>

#include "data_fitting/evaluation/block.h"
#include "vector_math/lanes.h"

namespace evaluation {

// A polynomial of fixed order has its coefficients c in ascending powers of t, and is evaluated by Horner's scheme.
// `all` gives the value and every derivative. When value and slope alone are asked for, `in_group` gives them for whole
// groups of sites and `in_tail` for the sites after those; they may differ in the last bit.
inline constexpr i64 group_size = 8;

struct Linear {
  static constexpr i64 order = ZQ_ORDER_LINEAR;
  template <class T> static std::array<T, 2> all(const T* c, T t) { return {std::fma(t, c[1], c[0]), c[1]}; }
  template <class T> static std::array<T, 2> in_group(const T* c, T t) { return all(c, t); }
  template <class T> static std::array<T, 2> in_tail(const T* c, T t) { return all(c, t); }
};

// p = (c2 t + c1) t + c0, p' = 2 c2 t + c1, p'' = 2 c2.
struct Quadratic {
  static constexpr i64 order = ZQ_ORDER_QUADRATIC;
  template <class T> static std::array<T, 3> all(const T* c, T t) {
    const T two_c2 = c[2] + c[2];
    return {std::fma(std::fma(c[2], t, c[1]), t, c[0]), std::fma(two_c2, t, c[1]), two_c2};
  }
  template <class T> static std::array<T, 3> in_group(const T* c, T t) { return all(c, t); }
  template <class T> static std::array<T, 2> in_tail(const T* c, T t) {
    const T c2_t = c[2] * t;
    return {std::fma(c2_t + c[1], t, c[0]), std::fma(c2_t, T(2), c[1])};
  }
};

struct QuadSubb : Quadratic {};

// p = ((c3 t + c2) t + c1) t + c0, p' = (3 c3 t + 2 c2) t + c1, p'' = 6 c3 t + 2 c2, p''' = 6 c3.
struct Cubic {
  static constexpr i64 order = ZQ_ORDER_CUBIC;
  template <class T> static std::array<T, 4> all(const T* c, T t) {
    const T c3_t = t * c[3], two_c2 = c[2] + c[2];
    return {std::fma(std::fma(c3_t + c[2], t, c[1]), t, c[0]), std::fma(std::fma(c3_t, T(3), two_c2), t, c[1]),
            std::fma(c3_t, T(6), two_c2), 6 * c[3]};
  }
  template <class T> static std::array<T, 2> in_group(const T* c, T t) {
    return {std::fma(std::fma(std::fma(t, c[3], c[2]), t, c[1]), t, c[0]),
            std::fma(std::fma(t, 3 * c[3], c[2] + c[2]), t, c[1])};
  }
  template <class T> static std::array<T, 4> in_tail(const T* c, T t) { return all(c, t); }
};

// Stores the values of four cubics. Their coefficients are transposed, so that Horner's scheme has one in each lane.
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
  static constexpr i64 order = 0;

  template <class T> static T value(const T* c, i64 order, T t) {
    T v = c[order - 1];
    for (i64 k = order - 2; k >= 0; --k) v = std::fma(v, t, c[k]);
    return v;
  }

  // p' = sum of k c[k] t^(k - 1).
  template <class T> static T slope(const T* c, i64 order, T t, bool in_tail) {
    T s = T(order - 1) * c[order - 1];
    for (i64 k = order - 2; k > 0; --k) s = in_tail ? std::fma(T(k), c[k], s * t) : std::fma(s, t, T(k) * c[k]);
    return s;
  }

  // Stores the asked derivatives. `w` has room for the coefficients of each in turn, from the highest power down.
  template <class T, class Cell> static void derivatives(const Block<T, Cell>& b, const T* c, T t, T* w, T* r) {
    std::reverse_copy(c, c + b.order, w);
    const i64 orders = std::min(b.order, std::max<i64>(b.ndorder, 4));
    for (i64 order = 0; order < orders; ++order) {
      const i64 degree = b.order - 1 - order;
      if (b.asked(order)) {
        T v = w[0];
        for (i64 k = 1; k <= degree; ++k) v = std::fma(v, t, w[k]);
        *r++ = v;
      }
      for (i64 k = 0; k < degree; ++k) w[k] *= T(degree - k);
    }
  }
};

// The two most frequent requests have loops of their own, on grids whose cells fit an i32 with one to spare.
enum class Request { value, value_and_slope, any };

template <class T, class Cell> Request request(const Block<T, Cell>& b) {
  if (b.nx >= INT32_MAX || !b.der4[0]) return Request::any;
  if (b.nder == 1) return Request::value;
  return b.nder == 2 && b.der4[1] ? Request::value_and_slope : Request::any;
}

// These evaluate one function, where find(i) is the piece of site i.

template <class Kind, bool callback_form, class T, class Cell, class Find>
[[gnu::flatten]] i32 evaluate_polynomials(const Block<T, Cell>& b, const Rows<T> rows, const Find find) {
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
        *Rows<T>{rows.r, 1, row}[i] = Kind::in_group(c, t)[0];
      }
      break;
    }
    case Request::value_and_slope: {
      const auto store = [=](i64 i, const auto& derivatives) {
        T* const r = Rows<T>{rows.r, 2, row}[i];
        r[0] = derivatives[0];
        r[1] = derivatives[1];
      };
      // Quadratics of doubles have but one form beside callbacks.
      constexpr bool has_no_tail = callback_form && is_double<T> && std::is_base_of_v<Quadratic, Kind>;
      const i64 tail = has_no_tail ? n : n - n % group_size;
      for (i64 i = 0; i < tail; ++i) {
        const auto [c, t] = find(i);
        store(i, Kind::in_group(c, t));
      }
      for (i64 i = tail; i < n; ++i) {
        const auto [c, t] = find(i);
        store(i, Kind::in_tail(c, t));
      }
      break;
    }
    case Request::any:
      for (i64 i = 0; i < n; ++i) {
        const auto [c, t] = find(i);
        const auto derivatives = Kind::all(c, t);
        T* r = rows[i];
#pragma GCC unroll 4
        for (i64 order = 0; order < Kind::order; ++order) {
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
    if (asked == Request::value_and_slope) {
      rows[i][1] = Arbitr::slope(c, b.order, t, is_double<T> && i >= b.n - b.n % group_size);
    }
  }
  return ZQ_OK;
}

}  // namespace evaluation
