// BLAS and LAPACK, handed on to OpenBLAS.
#include <cctype>
#include <cstddef>

#include "named_routines.h"
#include "support/qor_blas.h"

// The linker has OpenBLAS call __wrap_f for its function f, which is then called __real_f.
#pragma GCC visibility push(hidden)
extern "C" {

// The value of OPENBLAS_NUM_THREADS. The callers thread their work themselves, and results shall not depend on the
// number of threads. With 1, OpenBLAS starts none.
int __wrap_openblas_num_threads_env() { return 1; }
}
#pragma GCC visibility pop

namespace {

// OpenBLAS takes the same arguments, then the length of every string: its Fortran parts need them.
template <class Ours, class... Lengths> struct WithLengths;
template <class... Arguments, class... Lengths> struct WithLengths<void(Arguments...), Lengths...> {
  using Type = void(Arguments..., Lengths...);
};
template <class Ours, class... Lengths> using OpenBlas = typename WithLengths<Ours, Lengths...>::Type;
using Length = std::size_t;

}  // namespace

#define JOIN_EXPANDED(a, b, c) a##b##c
#define JOIN(a, b, c) JOIN_EXPANDED(a, b, c)
#define BLAS(name) JOIN(qor_blas_, PRECISION, name)
#define XBLAS(name) JOIN(qor_blas_x, PRECISION, name)
#define LAPACK(name) JOIN(qor_lapack_, PRECISION, name)
#define OPENBLAS(name) JOIN(, PRECISION, name##_)

#define PRECISION s
#define T float
#include "linear_algebra.inc"
#undef PRECISION
#undef T

#define PRECISION d
#define T double
#include "linear_algebra.inc"
