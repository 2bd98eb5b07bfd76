/*
 * Binds the three accuracies of double-precision e^x to their kernel codes.
 */
#include "vector_math/kernels/exponential/dexp.h"

PUX_UNARY(dExp, L9LAynn, DExpLA)
PUX_UNARY(dExp, L9HAynn, DExpHA)
PUX_UNARY(dExp, L9EPnnn, DExpEP)
PUX_RECORD(d, Exp, L9LAynn, L9HAynn, L9EPnnn, 3.444, 4.628, 3.237)
