// sin x and cos x together.
#include "vector_math/kernels/trigonometric/dsincos.h"

PUX_TWO_RESULTS(dSinCos, L9LAynn, DSinCosLA)
PUX_TWO_RESULTS(dSinCos, L9HAynn, DSinCosHA)
PUX_TWO_RESULTS(dSinCos, L9EPnnn, DSinCosEP)
PUX_RECORD(d, SinCos, L9LAynn, L9HAynn, L9EPnnn, 4.5, 9.0, 3.5)
