// Elementary functions of one number in x87 extended precision, and the tables that they read.
//
// They expect 64-bit precision, rounding to nearest and masked exceptions in the x87 control word, and report nothing:
// an argument outside a function's domain gives a NaN. Errors stay within about half a unit in the last place.
#pragma once

#pragma GCC visibility push(default)
extern "C" {
long double qor_pux_kernel_sqrtl_scalar(long double x);
long double qor_pux_kernel_fabsl_scalar(long double x);
float qor_pux_kernel__sabs_scalar(float x);
double qor_pux_kernel__dabs_scalar(double x);

long double qor_pux_kernel_expl_scalar(long double x);
long double qor_pux_kernel_logl_scalar(long double x);
long double qor_pux_kernel_log1pl_scalar(long double x);

long double qor_pux_kernel_sinl_scalar(long double x);
long double qor_pux_kernel_cosl_scalar(long double x);
void qor_pux_kernel_sincosl_scalar(long double x, long double* sine, long double* cosine);
long double qor_pux_kernel_tanl_scalar(long double x);
long double qor_pux_kernel_asinl_scalar(long double x);
long double qor_pux_kernel_acosl_scalar(long double x);
long double qor_pux_kernel_atanl_scalar(long double x);
long double qor_pux_kernel_atan2l_scalar(long double y, long double x);

long double qor_pux_kernel_sinhl_scalar(long double x);
long double qor_pux_kernel_coshl_scalar(long double x);
void qor_pux_kernel_sinhcoshl_scalar(long double x, long double* sine, long double* cosine);
long double qor_pux_kernel_tanhl_scalar(long double x);
long double qor_pux_kernel_asinhl_scalar(long double x);
long double qor_pux_kernel_acoshl_scalar(long double x);
long double qor_pux_kernel_atanhl_scalar(long double x);

// The count n = floor(x / (pi/4)) + offset, modulo 8 from x = 2^30 on, and r[0] + r[1] = x - j pi/4 for the j that
// makes j + offset the even one of n and n + 1. x must be finite and at least pi/4.
int qor_pux_kernel_reduce_pi04l(long double x, int offset, double* r);

// Values as a head of few bits and what is left of them.
extern const double qor_pux_core_expl_table_256[257][2];   // 2^((i - 128)/256)
extern const double qor_pux_core_atanl_table_128[513][2];  // the angle whose tangent is i/128, and on to pi

// Short reciprocals c of the middles of 256 intervals in [1, 2), and -ln c.
extern const float qor_pux_core_rcp_table_256[256];
extern const double qor_pux_core_double_rcp_table_256[256];
extern const double qor_pux_core_logl_table_256[256][2];
extern const double qor_pux_core_log_table_256[256][2];  // what is left comes first here
}
#pragma GCC visibility pop
