// sin x and cos x together.
#include "vector_math/kernels/trigonometric/ssincos.h"

PUX_TWO_RESULTS(sSinCos, L9LAynn, SSinCosLA)
PUX_TWO_RESULTS(sSinCos, L9HAynn, SSinCosHA)
PUX_TWO_RESULTS(sSinCos, L9EPnnn, SSinCosLA)
PUX_RECORD(s, SinCos, L9LAynn, L9HAynn, L9EPnnn, 2.725, 4.802, 2.66)
