// Elementary functions of one complex number. They compute in x87 extended precision and round each part once; what
// they expect and what they don't report is as in pux_extended.h.
#pragma once
#include "qor/pux_types.h"

#pragma GCC visibility push(default)
extern "C" {
PuxComplex16 qor_pux_kernel_cexp_scalar(PuxComplex16 z);
PuxComplex16 qor_pux_kernel_clog_scalar(PuxComplex16 z);
PuxComplex16 qor_pux_kernel_clog10_scalar(PuxComplex16 z);
PuxComplex16 qor_pux_kernel_cpow_scalar(PuxComplex16 a, PuxComplex16 b);
PuxComplex16 qor_pux_kernel_csqrt_scalar(PuxComplex16 z);

PuxComplex16 qor_pux_kernel_ccos_scalar(PuxComplex16 z);
PuxComplex16 qor_pux_kernel_csin_scalar(PuxComplex16 z);
PuxComplex16 qor_pux_kernel_ctan_scalar(PuxComplex16 z);
PuxComplex16 qor_pux_kernel_cacos_scalar(PuxComplex16 z);
PuxComplex16 qor_pux_kernel_casin_scalar(PuxComplex16 z);
PuxComplex16 qor_pux_kernel_catan_scalar(PuxComplex16 z);

PuxComplex16 qor_pux_kernel_ccosh_scalar(PuxComplex16 z);
PuxComplex16 qor_pux_kernel_csinh_scalar(PuxComplex16 z);
PuxComplex16 qor_pux_kernel_ctanh_scalar(PuxComplex16 z);
PuxComplex16 qor_pux_kernel_cacosh_scalar(PuxComplex16 z);
PuxComplex16 qor_pux_kernel_casinh_scalar(PuxComplex16 z);
PuxComplex16 qor_pux_kernel_catanh_scalar(PuxComplex16 z);
}
#pragma GCC visibility pop
