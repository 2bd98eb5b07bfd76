// Inverts covariances in place. Both routines take a full p by p matrix and return an SSStatus.
#pragma once
#include "statistics/ss_exports.h"

#pragma GCC visibility push(default)
extern "C" {
#define SS_DECLARE(P, T)                                                                                           \
  /* Makes sure that the matrix can be inverted, if need be by a larger diagonal. Elements below that are lost. */ \
  i32 __kiv##P##TestCovRank(i64 p, T* matrix);                                                                     \
  /* Reads and writes only the diagonal and what is above it: elements (i, k) at i p + k for k >= i. */            \
  i32 __kiv##P##InvCov(i64 p, T* matrix);
SS_PRECISIONS(SS_DECLARE)
#undef SS_DECLARE
}
#pragma GCC visibility pop
