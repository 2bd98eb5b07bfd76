/*
 * Checks the kernels for sums, differences, products, quotients and conjugates of complex numbers,
 * in floats and in doubles. A test builds a Subject from a formula in Real, error bounds and
 * listed operands with their results, sets what departs from the defaults, and only then hands it
 * to verify(). Lists of special products and quotients are templates for both precisions and are
 * joined to rows that fit just one. Conjugates and one strided quotient are also checked by direct
 * calls.
 */
#include "qor/pux_functions.h"
#include "vector_math/function_test.h"

namespace {

// Floats widen to either precision without narrowing, so the shared lists can use them in braces.
constexpr float inf = INFINITY, nan = NAN;
using Z = RealComplex;

template <class C> using Pairs = std::vector<Listed<C, 2, 1>>;

// Enhanced performance reports nothing.
template <class C> Subject<C, 2> operation(std::string name, Z reference(Z, Z), Bounds bounds, Pairs<C> listed) {
  // Eight bytes are two floats, so "Add" becomes "cAdd" for PuxComplex8 and "zAdd" for
  // PuxComplex16.
  return {.name = (sizeof(C) == 8 ? "c" : "z") + name,
          .reference = reference,
          .ranges = {{{{-1e4, 1e4}, {-1e4, 1e4}}}},
          .bounds = bounds,
          .listed = listed,
          .ep_reports = false};
}
// Quick products may underflow beside a larger one.
template <class C> int flags_of_products(const Case<C, 2>& element) {
  const auto [a, b] = element.x;
  // The factor 1.0L makes the products long doubles. For floats, 0x1p-70 * 0x1p-70 is 0x1p-140,
  // below the least normal 0x1p-126, so the quick accuracy may raise underflow there.
  for (long double product : {1.0L * a.re * b.re, 1.0L * a.im * b.im, 1.0L * a.re * b.im, 1.0L * a.im * b.re})
    if (product != 0 && std::abs(product) < std::numeric_limits<PartOf<C>>::min())
      return element.accuracy == EP ? FE_UNDERFLOW : 0;
  return 0;
}
template <class C> Pairs<C> joined(Pairs<C> some, const Pairs<C>& more) {
  some.insert(some.end(), more.begin(), more.end());
  return some;
}

Z sum(Z a, Z b) { return {a.re + b.re, a.im + b.im}; }
Z difference(Z a, Z b) { return {a.re - b.re, a.im - b.im}; }
Z product(Z a, Z b) { return {a.re * b.re - a.im * b.im, a.im * b.re + a.re * b.im}; }
Z conjugate(Z z) { return {z.re, -z.im}; }
Z product_by_conjugate(Z a, Z b) { return product(a, conjugate(b)); }
// Multiplies by the conjugate and divides by the squared size of b: (1 + 2i) / (3 + 4i) is (11 +
// 2i) / 25, or 0.44 + 0.08i.
Z quotient(Z a, Z b) {
  auto [re, im] = product_by_conjugate(a, b);
  Real norm = b.re * b.re + b.im * b.im;
  return {re / norm, im / norm};
}

// One rounding is off by half a unit at most. The bound for EP is relative instead: 0x1p-24 is
// half the float epsilon.
constexpr Bounds exact_sum = {.la = 0.5, .ha = 0.5, .ep = 0x1p-24};

template <class C> void verify_sums(double large) {
  // large must fit this type while twice large doesn't: 6e38 is beyond floats and 2e308 beyond
  // doubles.
  decltype(C::re) x = large;
  // A part that overflows is reported also beside a NaN, but not beside an operand that is
  // infinite already.
  verify(operation<C>("Add", sum, exact_sum,
                      {
                          {{{{x, 1}, {x, 1}}}, {{{inf, 2}}}, PUX_STATUS_OVERFLOW},
                          {{{{x, -x}, {x, -x}}}, {{{inf, -inf}}}, PUX_STATUS_OVERFLOW},
                          {{{{nan, x}, {0, x}}}, {{{nan, inf}}}, PUX_STATUS_OVERFLOW},
                          {{{{inf, x}, {1, x}}}, {{{inf, inf}}}},
                          {{{{inf, 0}, {-inf, 0}}}, {{{default_nan, 0}}}},
                          {{{{-0.0, 0}, {-0.0, -0.0}}}, {{{-0.0, 0}}}},
                      }));
  verify(operation<C>("Sub", difference, exact_sum,
                      {
                          {{{{1, 2}, {3, 5}}}, {{{-2, -3}}}},
                          {{{{x, 0}, {-x, 0}}}, {{{inf, 0}}}, PUX_STATUS_OVERFLOW},
                          {{{{inf, 1}, {1, 1}}}, {{{inf, 0}}}},
                          {{{{inf, 0}, {inf, 0}}}, {{{default_nan, 0}}}},
                      }));
}

TEST(ComplexArithmetic, AddSub) {
  verify_sums<PuxComplex8>(3e38);
  verify_sums<PuxComplex16>(1e308);
}

// An infinite factor counts with its direction, unless the other one is zero or not a number.
template <class C>
const Pairs<C> products = {
    {{{{3, 4}, {5, 6}}}, {{{-9, 38}}}},
    {{{{1, 1}, {1, 1}}}, {{{0, 2}}}},
    {{{{0, 0}, {-0.0, 0}}}, {{{-0.0, 0}}}},
    {{{{-0.0, 0}, {3, 4}}}, {{{-0.0, 0}}}},
    {{{{inf, 0}, {2, 0}}}, {{{inf, any_nan}}}},
    {{{{inf, 0}, {1, 1}}}, {{{inf, inf}}}},
    {{{{inf, inf}, {1, 1}}}, {{{any_nan, inf}}}},
    {{{{inf, nan}, {2, 3}}}, {{{inf, inf}}}},
    {{{{2, 3}, {-inf, 5}}}, {{{-inf, -inf}}}},
    {{{{1.5, inf}, {3, inf}}}, {{{-inf, any_nan}}}},
    {{{{0, 0}, {inf, 1}}}, {{{any_nan, any_nan}}}},
    {{{{inf, nan}, {0, 0}}}, {{{any_nan, any_nan}}}},
    {{{{inf, 0}, {nan, 1}}}, {{{any_nan, any_nan}}}},
    {{{{1, 1}, {1, nan}}}, {{{any_nan, any_nan}}}},
};
template <class C> void verify_products(Bounds bounds, Pairs<C> listed) {
  listed = joined(listed, products<C>);
  auto subject = operation<C>("Mul", product, bounds, listed);
  // The products are compared by absolute size, so one function serves both operations, whose
  // second operands differ by a sign.
  subject.unfitting_flags = flags_of_products<C>;
  verify(subject);
  // Conjugating the second factor undoes what MulByConj does to it, so the expected results stay
  // as they are: 3 + 4i with 5 + 6i, and now with 5 - 6i, gives -9 + 38i.
  for (auto& element : listed) element.x[1].im = -element.x[1].im;
  subject = operation<C>("MulByConj", product_by_conjugate, bounds, listed);
  subject.unfitting_flags = flags_of_products<C>;
  verify(subject);
}

TEST(ComplexArithmetic, MulMulByConj) {
  // 1e20f squared is 1e40, beyond the largest float of about 3.4e38. The part where such products
  // cancel must still be 0, not the NaN of inf - inf. 0x1p-140 is subnormal but exact, so no
  // status is expected.
  verify_products<PuxComplex8>({.la = 0.51, .ha = 0.51, .ep = 6.2e-5},
                               {
                                   {{{{1e20f, 1e20f}, {1e20f, -1e20f}}}, {{{inf, 0}}}, PUX_STATUS_OVERFLOW},
                                   {{{{0x1p+64, 0x1p+64}, {0x1p+64, 0x1p+64}}}, {{{0, inf}}}, PUX_STATUS_OVERFLOW},
                                   {{{{0x1p-70, 0}, {0x1p-70, 0}}}, {{{0x1p-140, 0}}}},
                                   {{{{0x1.001p+0, 0x1.001p+0}, {0x1.001p+0, 0x1.001p+0}}}, {{{0, 0x1.002001p+1}}}},
                               });
  constexpr double least = 0x1p-1074, most = 0x1.fffffffffffffp+1023;
  // 0x1p+1000 * 0x1p+30 is past the range, yet in the real part of the first row two such products
  // cancel. In the row next to a middle the real part is 0x1p-1022 - 0x1p-1075 less 0x1p-1120, a
  // little below the middle, so it rounds down to 0x1p-1022 - least.
  verify_products<PuxComplex16>(
      {.la = 0.51, .ha = 0.51, .ep = 1.2e-10},
      {
          {{{{0x1p+1000, 0x1p+1000}, {0x1p+30, 0x1p+30}}}, {{{0, inf}}}, PUX_STATUS_OVERFLOW},
          {{{{0x1p+1000, 0x1p-1000}, {0x1p+30, 0x1p+30}}}, {{{inf, inf}}}, PUX_STATUS_OVERFLOW},
          {{{{0, 1e200}, {1e200, 0}}}, {{{0, inf}}}, PUX_STATUS_OVERFLOW},
          {{{{most, most}, {0.5, 0.5}}}, {{{0, most}}}},
          {{{{0x1p+511, 0x1p+511}, {0x1p+511, -0x1p+511}}}, {{{0x1p+1023, 0}}}},
          {{{{0x1p-537, 0x1p-600}, {0x1p-537, 0x1p-600}}}, {{{least, 0}}}},
          // Next to the middle between two results. Rounded twice, these would be 0x1p-1022 and 0.
          {{{{0x1.fffffffffffffp-512, 0x1p-560}, {0x1p-511, 0x1p-560}}},
           {{{0x1p-1022 - least, 16 * least}}},
           PUX_STATUS_OK,
           true},
          {{{{0x1p-537, 0x1p-570}, {0x1p-538, -0x1p-570}}}, {{{least, -0.0}}}, PUX_STATUS_OK, true},
          {{{{least, 1}, {1, least}}}, {{{0, 1}}}},
          {{{{least, 1}, {1, -least}}}, {{{2 * least, 1}}}},
      });
}

// A divisor with an infinite part counts as infinite even beside a NaN, so 1 + 1i over it is 0. A
// number other than 0 over a zero gives infinities whose signs follow the operands.
template <class C>
const Pairs<C> quotients = {
    {{{{1, 0}, {0, 0}}}, {{{inf, any_nan}}}},
    {{{{1, 0}, {-0.0, 0}}}, {{{-inf, any_nan}}}},
    {{{{1, 2}, {0, 0}}}, {{{inf, inf}}}},
    {{{{0, 0}, {0, 0}}}, {{{any_nan, any_nan}}}},
    {{{{inf, nan}, {0, 0}}}, {{{inf, any_nan}}}},
    {{{{inf, 0}, {1, 1}}}, {{{inf, -inf}}}},
    {{{{inf, inf}, {1, 1}}}, {{{inf, any_nan}}}},
    {{{{inf, 0}, {inf, 0}}}, {{{any_nan, any_nan}}}},
    {{{{1, 1}, {-inf, 0}}}, {{{-0.0, -0.0}}}},
    {{{{1, 1}, {inf, nan}}}, {{{0, 0}}}},
    {{{{1, nan}, {inf, 0}}}, {{{any_nan, any_nan}}}},
    {{{{1, 1}, {nan, 0}}}, {{{any_nan, any_nan}}}},
    {{{{0, 0}, {-1, 0}}}, {{{0, -0.0}}}, PUX_STATUS_OK, true},
};

// Quick quotients whose square sizes would leave the range of numbers are as good as the others.
TEST(ComplexArithmetic, Div) {
  auto floats = operation<PuxComplex8>("Div", quotient, {.la = 0.51, .ha = 0.51, .ep = 3.2e-4},
                                       {
                                           {{{{3e38f, 3e38f}, {0.5, 0}}}, {{{inf, inf}}}, PUX_STATUS_OVERFLOW},
                                           {{{{1e30f, 0}, {1e-30f, 0}}}, {{{inf, 0}}}, PUX_STATUS_OVERFLOW},
                                           {{{{3.4e38f, 3.4e38f}, {inf, inf}}}, {{{0, 0}}}},
                                           {{{{0x1p+100f, 0}, {0x1p+90f, 0}}}, {{{1024, 0}}}},
                                           {{{{0x1p-100f, 0}, {0x1p-90f, 0}}}, {{{0x1p-10f, 0}}}},
                                       });
  floats.listed = joined(floats.listed, quotients<PuxComplex8>);
  floats.by_magnitude[EP] = true;
  floats.strided_differs[EP] = true;
  // Its lanes go through their steps in single precision also for the operands that they then leave.
  floats.unfitting_flags = [](Case<PuxComplex8, 2> element) {
    const auto [a, b] = element.x;
    // Sizes within these limits can be squared in floats: 0x1p+63 gives 0x1p+126 and 0x1p-62 gives
    // 0x1p-124, both normal. 0x1p+100 / 0x1p+90 counts as extreme although the quotient is just
    // 1024.
    const bool extreme = std::hypot(a.re, a.im) > 0x1p+63 || !Range{0x1p-62, 0x1p+63}.holds(std::hypot(b.re, b.im));
    if (element.accuracy != EP) return 0;
    return extreme ? FE_INVALID | FE_OVERFLOW | FE_UNDERFLOW : FE_UNDERFLOW;
  };
  verify(floats);

  // The square of 1e200 is beyond doubles while the quotient isn't: (1 + i) / (1e-200 + 1e200i) is
  // 1e-200 - 1e-200i.
  auto doubles = operation<PuxComplex16>(
      "Div", quotient, {.la = 0.51, .ha = 0.51, .ep = 6.1e-16},
      {
          {{{{1, 2}, {3, 4}}}, {{{0.44, 0.08}}}},
          {{{{6, 0}, {3, 0}}}, {{{2, 0}}}},
          {{{{1e300, 1e300}, {1e-300, 1e-300}}}, {{{inf, 0}}}, PUX_STATUS_OVERFLOW},
          {{{{1e308, 1}, {0, 0.5}}}, {{{2, -inf}}}, PUX_STATUS_OVERFLOW},
          {{{{3, 4}, {1e-310, 0}}}, {{{inf, inf}}}, PUX_STATUS_OVERFLOW},
          {{{{1.7e308, 1.7e308}, {inf, inf}}}, {{{0, 0}}}},
          {{{{1e-300, 0}, {1e10, 1e10}}}, {{{5e-311, -5e-311}}}},
          {{{{1e150, 0}, {1e-150, 1e-150}}}, {{{4.9999999999999995e299, -4.9999999999999995e299}}}},
          {{{{1, 1}, {1e-200, 1e200}}}, {{{1e-200, -1e-200}}}},
      });
  doubles.listed = joined(doubles.listed, quotients<PuxComplex16>);
  verify(doubles);
}

// The products in the imaginary part are 4097^2 and 4097^2 - 1, which are the same float.
TEST(ComplexArithmetic, StridedQuickQuotientsHaveExactNumerators) {
  const PuxComplex8 a = {4097, 4098}, b = {4096, 4097};
  PuxComplex8 y;
  _puxcDivI_11(1, &a, 2, &b, 2, &y, 2);
  // The exact value is (4098 * 4096 - 4097 * 4097) / (4096^2 + 4097^2), or -1 / 33562625. Products
  // rounded to floats would cancel to 0.
  EXPECT_NEAR(y.im, -2.9795e-8, 2e-11);
}

// Every bit but the imaginary part's sign stays, in signaling NaNs and in flushed subnormals too.
template <class C> void verify_conjugates(std::string name, void (*entry)(int, const C*, C*)) {
  using T = decltype(C::re);
  verify<C>({.name = name,
             .reference = conjugate,
             .ranges = {{{{-1e30, 1e30}}}},
             .bounds = {},
             .listed = {{{{{2, -inf}}}, {{{2, inf}}}}},
             .copies_nans = true});

  // Arithmetic would quiet a signaling NaN, and with flushing on it would turn least into 0.
  // Flipping a bit does neither.
  T signaling = std::numeric_limits<T>::signaling_NaN(), least = std::numeric_limits<T>::denorm_min();
  C x[] = {{signaling, signaling}, {-least, least}, {-0.0, -0.0}}, y[3];
  u32 before = qor_pux_kernel_SetMode(PUX_FTZDAZ_ENABLE);
  entry(3, x, y);
  qor_pux_kernel_SetMode(before);
  for (int i = 0; i < 3; ++i) {
    // Bits are compared because a NaN equals nothing and -0.0 equals 0. In the next check
    // pattern(T(-0.0)) is the sign bit alone.
    EXPECT_EQ(pattern(y[i].re), pattern(x[i].re));
    EXPECT_EQ(pattern(y[i].im), pattern(x[i].im) ^ pattern(T(-0.0)));
  }
}

TEST(ComplexArithmetic, Conj) {
  verify_conjugates("cConj", _puxcConj);
  verify_conjugates("zConj", _puxzConj);
}

}  // namespace
