// How observations come into registers, by their layout.
#pragma once
#include <cmath>
#include <limits>

#include "statistics/basic/state.h"
#include "statistics/registers.h"

// Reads the variables of M registers, K observations at a time. Idle lanes repeat the last variable.
template <class T, int M, bool whole> struct RowReader {
  using Variables = Elements<T, whole>;
  static constexpr int registers = M, lanes = Lanes<T>::count, K = lanes / 2;
  const T* row[M][lanes];

  RowReader(const Observations<T>& x, Variables first) {
    for (int i = 0; i < M * lanes; ++i) {
      row[i / lanes][i % lanes] = x.x + (first.i + (whole ? i : std::min(i, first.live - 1))) * x.n;
    }
  }
  Register<T> one(int m, i64 j) const {
    return Lanes<T>::gather([&](int lane) { return row[m][lane][j]; });
  }
  // Half a register comes from each row, and these are transposed.
  void read(int m, i64 j, D4 (&v)[2]) const {
    auto at = [&](int lane) { return _mm_loadu_pd(row[m][lane] + j); };
    const D4 even = _mm256_set_m128d(at(2), at(0)), odd = _mm256_set_m128d(at(3), at(1));
    v[0] = _mm256_unpacklo_pd(even, odd);
    v[1] = _mm256_unpackhi_pd(even, odd);
  }
  void read(int m, i64 j, F8 (&v)[4]) const {
    auto at = [&](int lane) {
      return _mm256_set_m128(_mm_loadu_ps(row[m][lane + 4] + j), _mm_loadu_ps(row[m][lane] + j));
    };
    const D4 a = D4(_mm256_unpacklo_ps(at(0), at(1))), b = D4(_mm256_unpacklo_ps(at(2), at(3)));
    const D4 c = D4(_mm256_unpackhi_ps(at(0), at(1))), d = D4(_mm256_unpackhi_ps(at(2), at(3)));
    v[0] = F8(_mm256_unpacklo_pd(a, b));
    v[1] = F8(_mm256_unpackhi_pd(a, b));
    v[2] = F8(_mm256_unpacklo_pd(c, d));
    v[3] = F8(_mm256_unpackhi_pd(c, d));
  }
};

template <class T, int M, bool whole> struct ColumnReader {
  using Variables = Elements<T, whole>;
  static constexpr int registers = M, K = 1;
  const T* x;
  i64 p;
  Variables first;

  ColumnReader(const Observations<T>& x, Variables first) : x(x.x), p(x.p), first(first) {}
  Register<T> one(int m, i64 j) const { return first.next(m).load(x + j * p); }
  void read(int m, i64 j, Register<T> (&v)[1]) const { v[0] = one(m, j); }
};

// Weights begin to count with the first that has an inverse: one that is neither zero nor subnormal.
template <class T> i64 first_weighted(const T* weights, i64 first, i64 end) {
  while (first < end && std::abs(weights[first]) < std::numeric_limits<T>::min()) ++first;
  return first;
}
