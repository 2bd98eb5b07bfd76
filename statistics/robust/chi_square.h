// The chi-square distribution with nu degrees of freedom, one value at a time.
#pragma once

#pragma GCC visibility push(default)
extern "C" {
double __kivdChi2CDF(double nu, double x);
double __kivdChi2PDF(double nu, double x);
double __kivdChi2ICDF(double nu, double p);  // the x at which the CDF is p

double __kivdLGamma(double x);  // ln |gamma(x)|; infinity at its poles
}
#pragma GCC visibility pop
