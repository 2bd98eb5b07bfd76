// The reduction of an angle by multiples of pi/4, for the sine, cosine and tangent.
#pragma once
#include <iterator>

#include "vector_math/service/extended/extended.h"

namespace extended {

constexpr double four_over_pi_rounded = 4 * inverse_pi<double>;
constexpr double quarter_pi_head = 0x1.921fb544p-1, quarter_pi_rest = 0x1.0b4611a626331p-35;

// x = multiple pi/4 + rest for x < 2^30, after Cody and Waite: pi/4 is subtracted in parts so short that their products
// are exact.
inline CompensatedSum subtract_multiple(long double x, u32 multiple) {
  constexpr double three[] = {0x1.921fb54442dp-1, 0x1.8469898cc518p-49, -0x1.fc8f8cbb5bf6cp-98};
  constexpr double five[] = {0x1.921fb544p-1, 0x1.0b4611a6p-35, 0x1.3198a2ep-70, 0x1.b839a252p-105,
                             0x1.27044533e63ap-143};
  const long double j = multiple;
  auto subtract = [=](const auto& parts) {
    const Split first = split<32>(x - j * parts[0]);
    CompensatedSum rest = {first.head, first.rest};
    for (int i = 1; i < int(std::size(parts)); ++i) rest.add(-(j * parts[i]));
    return rest;
  };
  return x < 0x1p17L ? subtract(three) : subtract(five);
}

struct Angle {
  u32 octants;  // floor(x / (pi/4)), at least its low bits
  Split rest;   // x without so many of them, or without one more if that is odd
};
// The rest's head gets `bits` bits.
template <int bits> Angle reduce(long double x) {
  const long double count = x * four_over_pi_rounded;
  if (count < 1) return {0, split<bits>(x)};

  u32 octants;
  long double head, rest;
  if (x < 0x1p30L) {
    octants = u32(int(count));
    const CompensatedSum r = subtract_multiple(x, (octants + 1) & ~1u);
    head = leading<bits>(r.high);
    rest = (r.high - head) + r.low;
  } else {
    double r[2];
    octants = u32(qor_pux_kernel_reduce_pi04l(x, 0, r));
    head = leading<bits>(r[0]);
    rest = (r[0] - head) + r[1];
  }
  return {octants, {head + rest, head, rest}};
}

}  // namespace extended
