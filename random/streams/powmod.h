// Modular powers a^n: 1 for n = 0.
#pragma once
#include "qor/integers.h"

#pragma GCC visibility push(default)
extern "C" {
u32 __kiviPowMod(u32 a, u64 n, u32 m);
u32 __kiviPowMod2P31M1(u32 a, u64 n);  // modulo 2^31 - 1
u64 __kiviPowMod2P59(u64 a, u64 n);    // modulo 2^59
}
#pragma GCC visibility pop
