// The parameters of the WH generators, by member.
#pragma once
#include <array>

#include "qor/integers.h"

template <class T> using WhTable = std::array<std::array<T, 4>, 273>;

#pragma GCC visibility push(default)
extern "C" {
extern const WhTable<unsigned char> _kiv_WH_A;  // multipliers
extern const WhTable<u32> _kiv_WH_M;            // moduli, primes below 2^24
extern const WhTable<double> _kivdWH_IM_Tab;    // their reciprocals
}
#pragma GCC visibility pop
