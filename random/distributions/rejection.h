// Candidates made of pairs of uniform numbers, some of which are accepted.
#pragma once
#include "random/distributions/frame.h"

// x to the power of the exponent.
template <class T> void raise(int n, T* x, T exponent) {
  pux::Ln(n, x, x);
  for (int i = 0; i < n; ++i) x[i] *= exponent;
  pux::Exp(n, x, x);
}

constexpr int most_pairs = 512;
constexpr int patience = 1 << 20;  // when so many candidates fail in a row, the parameters allow none

// take(pairs, u, x) makes a candidate of each pair in u, gathers the accepted ones in x and returns their number. With
// another `width`, a candidate takes so many numbers. Whole numbers come from floats.
template <int most = most_pairs, int width = 2, class R, class Take>
int accept_some(StreamState* stream, int n, R* r, const Take& take) {
  std::conditional_t<std::is_integral_v<R>, float, R> u[width * most];
  R x[most];
  int status = KIV_OK;
  for (int failed = 0; n > 0;) {
    const int pairs = std::min(n, most);
    status = uniform(stream, width * pairs, u);
    if (status < 0) return status;
    const int accepted = take(pairs, u, x);
    r = std::copy_n(x, accepted, r);
    n -= accepted;
    failed = accepted ? 0 : failed + pairs;
    if (failed >= patience) return KIV_ERR_BAD_ARGUMENT;
  }
  return status;
}

// Adds a candidate to the accepted ones, without a branch that nobody could foresee.
template <class T> void add_if(bool accept, T candidate, T* accepted, int& count) {
  accepted[count] = candidate;
  count += accept;
}

// For candidates that are made in two ways. Each way gets the pairs that are its own as two lists, replaces the first
// numbers by candidates and the second ones by values that aren't positive for those to accept.
template <class T, class IsLeft, class Left, class Right>
int take_either(int pairs, const T* u, T* accepted, const IsLeft& is_left, const Left& left, const Right& right) {
  T x[2 * most_pairs], test[2 * most_pairs];  // for each way a half
  int place[most_pairs], lefts = 0;
  for (int i = 0; i < pairs; ++i) {
    const int goes_left = is_left(u[2 * i]), right = most_pairs + i - lefts;
    const int k = place[i] = right + goes_left * (lefts - right);  // an if would make GCC branch
    x[k] = u[2 * i];
    test[k] = u[2 * i + 1];
    lefts += goes_left;
  }
  if (lefts > 0) left(lefts, x, test);
  if (lefts < pairs) right(pairs - lefts, x + most_pairs, test + most_pairs);
  int count = 0;
  for (int i = 0; i < pairs; ++i) add_if(test[place[i]] <= 0, x[place[i]], accepted, count);
  return count;
}
