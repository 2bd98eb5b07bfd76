// The hypotenuse of a and b.
#include "vector_math/kernels/square_root/hypot.h"

// Each precision gets three kernels with their own first lanes over Hypot's slow lanes and rare();
// only SHypotEP wraps the slow lanes, to keep its estimate where that holds.
PUX_BINARY(sHypot, L9LAynn, SHypotLA)
PUX_BINARY(sHypot, L9HAynn, SHypotHA)
PUX_BINARY(sHypot, L9EPnnn, SHypotEP)
PUX_RECORD(s, Hypot, L9LAynn, L9HAynn, L9EPnnn, 1.103, 2.715, 0.757)

PUX_BINARY(dHypot, L9LAynn, DHypotLA)
PUX_BINARY(dHypot, L9HAynn, DHypotHA)
PUX_BINARY(dHypot, L9EPnnn, DHypotEP)
PUX_RECORD(d, Hypot, L9LAynn, L9HAynn, L9EPnnn, 3.696, 8.21, 3.322)
