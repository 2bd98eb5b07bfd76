// The second method for Poisson numbers.
#pragma once
#include "qor/kiv_types.h"
#include "support/integers.h"

// One result of each Gaussian number; of each uniform one, if the mean is below 1.
int _viRngPoissonPoisNorm(StreamState* stream, int n, i32* r, double lambda);
