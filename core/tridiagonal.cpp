// Tridiagonal systems by Gaussian elimination without pivoting, as a twisted factorisation: it goes from both ends to
// the row in the middle, since two chains of dependent divisions side by side take the time of one.
#include "named_routines.h"

namespace {

// Something of a row above the middle, and of its mirror image below.
template <class T> struct PairOf { typedef T Type __attribute__((vector_size(2 * sizeof(T)))); };
template <class T> using Pair = typename PairOf<T>::Type;

template <class T> void store(Pair<T> pair, T& above, T& below) {
  above = pair[0];
  below = pair[1];
}

// A matrix, then its factors: in d the reciprocals of the pivots, and in dl above the middle and in du below it the
// multiplier with which each row is taken off the next one towards the middle. With an even number of rows, the last
// one has no mirror image.
template <class T, class Element> struct Matrix {
  i64 n;
  Element *dl, *d, *du;

  i64 middle() const { return (n - 1) / 2; }
  bool is_even() const { return n % 2 == 0; }

  // Returns 0, or the row of a zero pivot, counted from 1. Reduces a right-hand side on the way, if there is one.
  template <bool with_side> i64 factorise(T* b) const {
    const i64 m = middle();
    Pair<T> product{}, inverse{}, multiplier{}, side{};
    if (is_even()) {
      if (d[n - 1] == 0) return n;
      product[1] = dl[n - 2] * du[n - 2];
      inverse[1] = 1 / d[n - 1];
      multiplier[1] = du[n - 2] * inverse[1];
      d[n - 1] = inverse[1];
      du[n - 2] = multiplier[1];
      if (with_side) side[1] = b[n - 1];
    }
    for (i64 top = 0, bottom = 2 * m; top < m; ++top, --bottom) {
      // From above, pivot_i = d_i - dl_(i-1) du_(i-1)/pivot_(i-1).
      const Pair<T> pivot = Pair<T>{d[top], d[bottom]} - product * inverse;
      if (pivot[0] == 0) return top + 1;
      if (pivot[1] == 0) return bottom + 1;
      if (with_side) {
        side = Pair<T>{b[top], b[bottom]} - multiplier * side;
        store(side, b[top], b[bottom]);
      }
      const Pair<T> inwards{dl[top], du[bottom - 1]}, outwards{du[top], dl[bottom - 1]};
      product = inwards * outwards;
      inverse = 1 / pivot;
      multiplier = inwards * inverse;
      store(inverse, d[top], d[bottom]);
      store(multiplier, dl[top], du[bottom - 1]);
    }
    const T pivot = d[m] - product[0] * inverse[0] - product[1] * inverse[1];
    if (pivot == 0) return m + 1;
    d[m] = 1 / pivot;
    if (with_side) b[m] = b[m] - multiplier[0] * side[0] - multiplier[1] * side[1];
    return 0;
  }

  // With the factors: takes every row of a right-hand side off the next one towards the middle.
  void reduce(T* b) const {
    const i64 m = middle();
    Pair<T> multiplier{}, side{};
    if (is_even()) {
      multiplier[1] = du[n - 2];
      side[1] = b[n - 1];
    }
    for (i64 top = 0, bottom = 2 * m; top < m; ++top, --bottom) {
      side = Pair<T>{b[top], b[bottom]} - multiplier * side;
      store(side, b[top], b[bottom]);
      multiplier = Pair<T>{dl[top], du[bottom - 1]};
    }
    b[m] = b[m] - multiplier[0] * side[0] - multiplier[1] * side[1];
  }

  // With the factors and a reduced right-hand side: solves from the middle outwards.
  void substitute(T* b) const {
    const i64 m = middle();
    b[m] *= d[m];
    Pair<T> x{b[m], b[m]};
    for (i64 top = m - 1, bottom = m + 1; top >= 0; --top, ++bottom) {
      const Pair<T> inverse{d[top], d[bottom]}, outwards{du[top], dl[bottom - 1]};
      // Above the middle, x_i = b_i/pivot_i - (du_i/pivot_i) x_(i+1).
      x = Pair<T>{b[top], b[bottom]} * inverse - outwards * inverse * x;
      store(x, b[top], b[bottom]);
    }
    if (is_even()) b[n - 1] = b[n - 1] * d[n - 1] - dl[n - 2] * d[n - 1] * x[1];
  }
};

template <class T> i64 factorise(i64 n, T* dl, T* d, T* du) {
  return n > 0 ? Matrix<T, T>{n, dl, d, du}.template factorise<false>(nullptr) : 0;
}

template <class T> void solve(i64 n, i64 sides, const T* dl, const T* d, const T* du, T* b, i64 stride) {
  const Matrix<T, const T> factors{n, dl, d, du};
  for (i64 j = 0; n > 0 && j < sides; ++j) {
    factors.reduce(b + j * stride);
    factors.substitute(b + j * stride);
  }
}

template <class T> i64 factorise_and_solve(i64 n, i64 sides, T* dl, T* d, T* du, T* b, i64 stride) {
  if (n <= 0 || sides <= 0) return 0;
  const Matrix<T, T> matrix{n, dl, d, du};
  if (const i64 zero = matrix.template factorise<true>(b)) return zero;
  matrix.substitute(b);
  solve(n, sides - 1, dl, d, du, b + stride, stride);
  return 0;
}

}  // namespace

extern "C" {
#define TRIDIAGONAL(T, p)                                                                                             \
  void qor_lapack_ps_##p##dttrfb(const i64* n, T* dl, T* d, T* du, i64* info) { *info = factorise(*n, dl, d, du); }   \
  void qor_lapack_##p##dttrsb(const char*, const i64* n, const i64* nrhs, const T* dl, const T* d, const T* du, T* b, \
                              const i64* ldb, i64* info, i64) {                                                       \
    solve(*n, *nrhs, dl, d, du, b, *ldb);                                                                             \
    *info = 0;                                                                                                        \
  }                                                                                                                   \
  void qor_lapack_ps_##p##dtsvb(const i64* n, const i64* nrhs, T* dl, T* d, T* du, T* b, const i64* ldb, i64* info) { \
    *info = factorise_and_solve(*n, *nrhs, dl, d, du, b, *ldb);                                                       \
  }
TRIDIAGONAL(float, s)
TRIDIAGONAL(double, d)
}
