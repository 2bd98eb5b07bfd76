// Rejection methods: candidates are made of uniform numbers a batch at a time, and some of them are accepted.
#pragma once
#include "random/distributions/frame.h"

constexpr int max_pairs = 512;  // of a batch

// When so many candidates fail in a row, the parameters or the stream allow none.
constexpr int max_failures = 1 << 20;

// x[i] = e^x[i]. Where x[i] is the logarithm of a uniform number times a large exponent, most results are 0. Without
// the distribution's callback, which has no use for them, such results take a tenth of the time.
template <class T> void take_exponentials(int n, T* x) {
  const PuxErrorCallBack callback = qor_pux_kernel_ClearErrorCallBack();
  pux::Exp(n, x, x);
  qor_pux_kernel_SetErrorCallBack(callback);
}

// x[i] = exp(exponent ln x[i])
template <class T> void take_powers(int n, T* x, T exponent) {
  pux::Ln(n, x, x);
  for (int i = 0; i < n; ++i) x[i] *= exponent;
  take_exponentials(n, x);
}

// Fills r with accepted candidates. method(count, u, accepted) makes `count` candidates, each of `width` numbers in u,
// gathers the accepted ones and returns their number. Integers are made of floats. A batch has no more candidates than
// results are missing, so that the sequence doesn't depend on how it is cut into calls.
template <int batch = max_pairs, int width = 2, class R, class Method>
int draw_by_rejection(StreamState* stream, int n, R* r, const Method& method) {
  std::conditional_t<std::is_integral_v<R>, float, R> u[width * batch];
  R x[batch];
  int status = KIV_OK;
  for (int failures = 0; n > 0;) {
    const int candidates = std::min(n, batch);
    status = uniform(stream, width * candidates, u);
    if (status < 0) return status;
    const int accepted = method(candidates, u, x);
    r = std::copy_n(x, accepted, r);
    n -= accepted;
    failures = accepted ? 0 : failures + candidates;
    if (failures >= max_failures) return KIV_ERR_BAD_ARGUMENT;
  }
  return status;
}

// Appends an item to a list if the condition holds, without a branch that no processor could foresee. The list must
// have room for it either way.
template <class T> void add_if(bool condition, T item, T* list, int& count) {
  list[count] = item;
  count += condition;
}

// A batch under a hat of two pieces, of which a pair's first number chooses one. left(n, x, test) and right(n, x, test)
// each get their own pairs as two lists. They replace the first numbers by candidates, and the second ones by values
// that are at most 0 for those to accept.
template <class T, class IsLeft, class Left, class Right>
int accept_from_two_pieces(int pairs, const T* u, T* accepted, const IsLeft& is_left, const Left& left,
                           const Right& right) {
  T x[2 * max_pairs], test[2 * max_pairs];  // for each piece a half
  int place[max_pairs], lefts = 0;
  for (int i = 0; i < pairs; ++i) {
    const int goes_left = is_left(u[2 * i]), next_right = max_pairs + i - lefts;
    const int k = next_right + goes_left * (lefts - next_right);  // an if would make GCC branch
    place[i] = k;
    x[k] = u[2 * i];
    test[k] = u[2 * i + 1];
    lefts += goes_left;
  }
  if (lefts > 0) left(lefts, x, test);
  if (lefts < pairs) right(pairs - lefts, x + max_pairs, test + max_pairs);
  int count = 0;
  for (int i = 0; i < pairs; ++i) add_if(test[place[i]] <= 0, x[place[i]], accepted, count);
  return count;
}
