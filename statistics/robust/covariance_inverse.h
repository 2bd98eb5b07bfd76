// The inverse of covariances, from which the robust methods find distances.
#pragma once
#include "support/integers.h"

// Replaces a full covariance by its inverse, in the upper triangle. One that is nearly singular gets a ridge first, and
// `has_ridge` tells so, unless it is null. Returns an SSStatus.
i32 invert_covariance(i64 p, float* covariance, bool* has_ridge);
i32 invert_covariance(i64 p, double* covariance, bool* has_ridge);
