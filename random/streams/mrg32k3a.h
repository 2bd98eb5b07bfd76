// Long jumps of recurrences x[n] = c[0] x[n-1] + c[1] x[n-2] + c[2] x[n-3] modulo m, by powers of their matrices.
#pragma once
#include <array>

#include "qor/integers.h"

using Matrix3 = std::array<u32, 9>;  // row by row; takes the last three members, oldest first, a step on

#pragma GCC visibility push(default)
extern "C" {
// The matrices' powers 2^0 to 2^192, for the generator's first component and then for its second.
extern const std::array<Matrix3, 2 * 193> _kiv_mrg32k3a_skipahead_table;

// Each moves the members v on, by a count of any length or of 64 bits; and by one below 2^192, its words given as low
// and high halves, with the first or second component's part of the table.
int __kiviVect3PowArrayMod(u32* v, const u32* c, u32 m, int nwords, const u64* words);  // 0
void __kiviVect3PowMod(u32* v, const u32* c, u32 m, u64 count);
void __kiviVect3PowArrayMod_M1(u32* v, int nwords, const u32* words, const u32* table);
void __kiviVect3PowArrayMod_M2(u32* v, int nwords, const u32* words, const u32* table);
}
#pragma GCC visibility pop
