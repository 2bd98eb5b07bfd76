// What two of the inverse hyperbolic functions share.
#pragma once
#include "vector_math/service/extended/logarithm.h"

namespace extended {

// ln(a + sqrt(a^2 + sign)) for 1/2 <= a < 32, with the root to about twice the working precision.
template <auto table = minus_log> long double log_with_root(long double a, int sign) {
  const Split v = split_at<11>(a);
  const long double head = v.head * v.head + sign, rest = square(v).rest;
  const Split root = split_at<11>(qor_pux_kernel_sqrtl_scalar(head + rest));
  return log_of_sum<table>(root.head + v.head, root_rest(head, rest, root) + v.rest);
}

// x + x^3 (heads[0] + c[0]) + x^5 (heads[1] + c[1]) + c[2] x^7 + ...
struct Heads {
  float third, fifth;
};
template <std::size_t n> long double odd_series(Split x, Heads heads, const long double (&c)[n]) {
  const Split y = square(x), w = square(y);
  const long double small = TwoChains::sum(y.whole, w.whole, c) + heads.fifth * w.rest + heads.third * y.rest;
  const long double large = heads.third * y.head + heads.fifth * w.head, head = rounded<15>(large);
  return times_one_plus(x, head, small + (large - head));
}

}  // namespace extended
