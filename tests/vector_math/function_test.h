// What every elementwise function must hold. A function joins by a call in its family's test:
//
//   verify<double>({"dExp", [](Real x) { return exp(x); }, {{-745, 709.7}}, {.la = 4, .ha = 1, .ep = 4e-9},
//                   {{{0}, {1}}, {{710}, {INFINITY}, PUX_STATUS_OVERFLOW}}});
//
// Its errors against MPFR stay within the bounds, in the given ranges and in every binade, also with flushing. The
// listed elements give their results and statuses. Neither an element's neighbours nor the layout changes a bit, NaNs
// come out quiet, flags fit the results, and only a report sets errno. Reports come in order and obey the callback, and
// the caller's floating-point settings survive.
//
// With QOR_ROUNDS=100 in the environment, errors are measured on a hundred times as many arguments, most of them near
// the worst so far of each part of the range, and the largest are printed with their arguments.
#pragma once
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <immintrin.h>
#include <mpreal.h>

#include <cfenv>
#include <functional>
#include <optional>
#include <random>
#include <string>
#include <vector>

#include "qor/pux_service.h"
#include "vector_math/elements.h"

using Real = mpfr::mpreal;

// An exact element: a number or, for complex elements, a pair.
struct RealComplex {
  Real re, im;
};
template <class T> using Exact = std::conditional_t<is_complex<T>, RealComplex, Real>;
template <class T> Exact<T> exact(const T& x) {
  if constexpr (is_complex<T>)
    return {x.re, x.im};
  else
    return x;
}

template <class T, int Args, int Results, class R> struct ReferenceOf;
template <class T, class R> struct ReferenceOf<T, 1, 1, R> { using type = std::function<Exact<R>(Exact<T>)>; };
template <class T, class R> struct ReferenceOf<T, 2, 1, R> {
  using type = std::function<Exact<R>(Exact<T>, Exact<T>)>;
};
template <class T, class R> struct ReferenceOf<T, 1, 2, R> {
  using type = std::function<std::array<Exact<R>, 2>(Exact<T>)>;
};

enum Accuracy { LA, HA, EP };  // in the order of a record's slots

// Largest errors: units in the last place for low and high accuracy, relative for enhanced performance. A kernel that
// serves several accuracies is measured for the first of them.
struct Bounds {
  double la, ha, ep;
};

// One element with what must come out.
template <class T, int Args, int Results, class R = T> struct Listed {
  std::array<T, Args> x;
  std::array<R, Results> y;
  int status = PUX_STATUS_OK;
  bool accurate_only = false;  // the other accuracies may differ in the last bits
  int raises = 0;              // FE_ flags that come up even when nothing is reported
  bool flushing = false;       // in the mode that flushes subnormal numbers
};

// One element as a kernel meets it.
template <class T, int Args> struct Case {
  Accuracy accuracy;
  bool flushing;
  std::array<T, Args> x;
};

// Arguments are of type T, results of type R. Ranges and bounds hold for each part of a complex element.
template <class T, int Args = 1, int Results = 1, class R = T> struct Subject {
  std::string name;
  typename ReferenceOf<T, Args, Results, R>::type reference;  // a NaN where the function isn't defined
  std::vector<std::array<Range, Args>> ranges;                // where samples lie densely
  Bounds bounds;
  std::vector<Listed<T, Args, Results, R>> listed;  // with every status that the function reports

  std::optional<T> scalar = {};           // an argument that all elements share
  std::array<bool, 3> by_magnitude = {};  // for each accuracy: errors count by the modulus, not by each part's own size
  bool ep_reports = true;
  std::string reported_as = "v" + name;
  int samples = 20000;       // in the ranges
  bool errors_only = false;  // nothing else is tried
  std::string ha_strided_as = reported_as;

  // Errors are measured over all finite arguments, unless the reference can follow only so far.
  std::optional<std::array<Range, Args>> domain = {};
  // Where the function is known to miss its bound, another one; elsewhere 0.
  std::function<double(const Case<T, Args>&)> wider_bound = {};
  // For a part that can't be accurate in its own terms: the size by which each part's error counts.
  std::function<Exact<R>(const Case<T, Args>&, const Exact<R>& due)> error_scale = {};
  // The FE_ flags that are known not to fit the result: raised though it's finite, or left out though it isn't.
  std::function<int(const Case<T, Args>&)> unfitting_flags = {};

  std::array<bool, 3> extended_environment = {};  // for each accuracy: the dense kernel doesn't read the mode, and
                                                  // rounds as the caller does
  std::array<bool, 3> strided_differs = {};       // for each accuracy: the strided kernel has other last bits
  bool copies_nans = false;                       // signaling ones stay so
};

template <class T, int Args = 1, int Results = 1, class R = T> void verify(const Subject<T, Args, Results, R>& subject);
