// The argument lists of qor/zq_kernels.h as records. A kernel gathers its parameters into one; a driver fills one by
// name and passes it to a kernel.
#pragma once
#include "qor/zq_kernels.h"
#include "support/integers.h"

// The names of a list, with commas between them.
#define ZQ_NAMES(LIST, ...) LIST(ZQ_NAME, ZQ_LAST_NAME, __VA_ARGS__)
#define ZQ_NAME(type, name) name,
#define ZQ_LAST_NAME(type, name) name

// The body of a record. From A(i64, nx) Z(T, h) it makes
//   i64 nx = {};
//   T h = {};
//   i32 pass_to(kernel) const { return kernel(nx, h); }
#define ZQ_RECORD(LIST, ...)              \
  LIST(ZQ_MEMBER, ZQ_MEMBER, __VA_ARGS__) \
  template <class Kernel> i32 pass_to(Kernel* kernel) const { return kernel(ZQ_NAMES(LIST, __VA_ARGS__)); }
#define ZQ_MEMBER(type, name) type name = {};
