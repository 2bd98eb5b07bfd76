// |z|, the hypotenuse of the parts. The angle, arg z, stands beside atan2.
#include "vector_math/kernels/complex_arithmetic/of_parts.h"
#include "vector_math/kernels/square_root/hypot.h"

PUX_UNARY(cAbs, L9LAynn, OfParts<SHypotLA>)
PUX_UNARY(cAbs, L9HAynn, OfParts<SHypotHA>)
PUX_UNARY(cAbs, L9EPnnn, OfParts<SHypotEP>)
PUX_RECORD(c, Abs, L9LAynn, L9HAynn, L9EPnnn, 1.103, 2.715, 0.757)

PUX_UNARY(zAbs, L9LAynn, OfParts<DHypotLA>)
PUX_UNARY(zAbs, L9HAynn, OfParts<DHypotHA>)
PUX_UNARY(zAbs, L9EPnnn, OfParts<DHypotEP>)
PUX_RECORD(z, Abs, L9LAynn, L9HAynn, L9EPnnn, 3.696, 8.21, 3.322)
