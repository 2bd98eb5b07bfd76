#include "vector_math/function_test.h"

extern "C" {
void _puxcConj(int, const PuxComplex8*, PuxComplex8*);
void _puxzConj(int, const PuxComplex16*, PuxComplex16*);
}

namespace {

constexpr float inf = INFINITY, nan = NAN;
using Z = RealComplex;

template <class C> using Pairs = std::vector<Listed<C, 2, 1>>;

// What both precisions have in common. Enhanced performance reports nothing.
template <class C> struct Operation {
  std::string name;
  std::function<Z(Z, Z)> reference;
  Bounds bounds;
  Pairs<C> listed;
  std::array<bool, 3> by_magnitude = {};
};
template <class C> void verify_operation(Operation<C> operation, Pairs<C> more) {
  operation.listed.insert(operation.listed.end(), more.begin(), more.end());
  std::vector<std::array<Range, 2>> ranges = {{{{-1e4, 1e4}, {-1e4, 1e4}}}};
  verify<C, 2>({(sizeof(C) == 8 ? "c" : "z") + operation.name,
                operation.reference,
                ranges,
                operation.bounds,
                operation.listed,
                {},
                operation.by_magnitude,
                false});
}

constexpr Bounds exact_sum = {.la = 0.5, .ha = 0.5, .ep = 0};

template <class C> void verify_sums(double large) {
  decltype(C::re) x = large;
  verify_operation<C>({"Add",
                       [](Z a, Z b) {
                         return Z{a.re + b.re, a.im + b.im};
                       },
                       exact_sum,
                       {}},
                      {
                          {{{{x, 1}, {x, 1}}}, {{{inf, 2}}}, PUX_STATUS_OVERFLOW},
                          {{{{x, -x}, {x, -x}}}, {{{inf, -inf}}}, PUX_STATUS_OVERFLOW},
                          {{{{nan, x}, {0, x}}}, {{{nan, inf}}}, PUX_STATUS_OVERFLOW},
                          {{{{inf, x}, {1, x}}}, {{{inf, inf}}}},
                          {{{{inf, 0}, {-inf, 0}}}, {{{nan, 0}}}},
                          {{{{-0.0, 0}, {-0.0, -0.0}}}, {{{-0.0, 0}}}},
                      });
  verify_operation<C>({"Sub",
                       [](Z a, Z b) {
                         return Z{a.re - b.re, a.im - b.im};
                       },
                       exact_sum,
                       {}},
                      {
                          {{{{1, 2}, {3, 5}}}, {{{-2, -3}}}},
                          {{{{x, 0}, {-x, 0}}}, {{{inf, 0}}}, PUX_STATUS_OVERFLOW},
                          {{{{inf, 1}, {1, 1}}}, {{{inf, 0}}}},
                          {{{{inf, 0}, {inf, 0}}}, {{{nan, 0}}}},
                      });
}

TEST(ComplexArithmetic, AddSub) {
  verify_sums<PuxComplex8>(3e38);
  verify_sums<PuxComplex16>(1e308);
}

// An infinite factor counts with its direction, unless the other one is zero or not a number.
template <class C>
const Pairs<C> products = {
    {{{{3, 4}, {5, 6}}}, {{{-9, 38}}}},        {{{{1, 1}, {1, 1}}}, {{{0, 2}}}},
    {{{{0, 0}, {-0.0, 0}}}, {{{-0.0, 0}}}},    {{{{-0.0, 0}, {3, 4}}}, {{{-0.0, 0}}}},
    {{{{inf, 0}, {2, 0}}}, {{{inf, nan}}}},    {{{{inf, 0}, {1, 1}}}, {{{inf, inf}}}},
    {{{{inf, inf}, {1, 1}}}, {{{nan, inf}}}},  {{{{inf, nan}, {2, 3}}}, {{{inf, inf}}}},
    {{{{2, 3}, {-inf, 5}}}, {{{-inf, -inf}}}}, {{{{1.5, inf}, {3, inf}}}, {{{-inf, nan}}}},
    {{{{0, 0}, {inf, 1}}}, {{{nan, nan}}}},    {{{{inf, nan}, {0, 0}}}, {{{nan, nan}}}},
    {{{{inf, 0}, {nan, 1}}}, {{{nan, nan}}}},  {{{{1, 1}, {1, nan}}}, {{{nan, nan}}}},
};
template <class C> void verify_products(Bounds bounds, Pairs<C> listed) {
  verify_operation<C>({"Mul",
                       [](Z a, Z b) {
                         return Z{a.re * b.re - a.im * b.im, a.im * b.re + a.re * b.im};
                       },
                       bounds, products<C>},
                      listed);
  Pairs<C> conjugates = products<C>;
  conjugates.insert(conjugates.end(), listed.begin(), listed.end());
  for (auto& [x, y, status, accurate_only, raises, flushing] : conjugates) x[1].im = -x[1].im;
  verify_operation<C>({"MulByConj",
                       [](Z a, Z b) {
                         return Z{a.re * b.re + a.im * b.im, a.im * b.re - a.re * b.im};
                       },
                       bounds,
                       {}},
                      conjugates);
}

TEST(ComplexArithmetic, MulMulByConj) {
  verify_products<PuxComplex8>({.la = 0.51, .ha = 0.51, .ep = 7e-5},
                               {
                                   {{{{1e20f, 1e20f}, {1e20f, -1e20f}}}, {{{inf, 0}}}, PUX_STATUS_OVERFLOW},
                                   {{{{0x1p+64, 0x1p+64}, {0x1p+64, 0x1p+64}}}, {{{0, inf}}}, PUX_STATUS_OVERFLOW},
                                   {{{{0x1p-70, 0}, {0x1p-70, 0}}}, {{{0x1p-140, 0}}}},
                                   {{{{0x1.001p+0, 0x1.001p+0}, {0x1.001p+0, 0x1.001p+0}}}, {{{0, 0x1.002001p+1}}}},
                               });
  constexpr double least = 0x1p-1074, most = 0x1.fffffffffffffp+1023;
  verify_products<PuxComplex16>(
      {.la = 0.51, .ha = 0.51, .ep = 2e-10},
      {
          {{{{0x1p+1000, 0x1p+1000}, {0x1p+30, 0x1p+30}}}, {{{0, inf}}}, PUX_STATUS_OVERFLOW},
          {{{{0x1p+1000, 0x1p-1000}, {0x1p+30, 0x1p+30}}}, {{{inf, inf}}}, PUX_STATUS_OVERFLOW},
          {{{{0, 1e200}, {1e200, 0}}}, {{{0, inf}}}, PUX_STATUS_OVERFLOW},
          {{{{most, most}, {0.5, 0.5}}}, {{{0, most}}}},
          {{{{0x1p+511, 0x1p+511}, {0x1p+511, -0x1p+511}}}, {{{0x1p+1023, 0}}}},
          {{{{0x1p-537, 0x1p-600}, {0x1p-537, 0x1p-600}}}, {{{least, 0}}}},
          {{{{least, 1}, {1, least}}}, {{{0, 1}}}},
          {{{{least, 1}, {1, -least}}}, {{{2 * least, 1}}}},
      });
}

template <class C>
const Pairs<C> quotients = {
    {{{{1, 0}, {0, 0}}}, {{{inf, nan}}}},
    {{{{1, 0}, {-0.0, 0}}}, {{{-inf, nan}}}},
    {{{{1, 2}, {0, 0}}}, {{{inf, inf}}}},
    {{{{0, 0}, {0, 0}}}, {{{nan, nan}}}},
    {{{{inf, nan}, {0, 0}}}, {{{inf, nan}}}},
    {{{{inf, 0}, {1, 1}}}, {{{inf, -inf}}}},
    {{{{inf, inf}, {1, 1}}}, {{{inf, nan}}}},
    {{{{inf, 0}, {inf, 0}}}, {{{nan, nan}}}},
    {{{{1, 1}, {-inf, 0}}}, {{{-0.0, -0.0}}}},
    {{{{1, 1}, {inf, nan}}}, {{{0, 0}}}},
    {{{{1, nan}, {inf, 0}}}, {{{nan, nan}}}},
    {{{{1, 1}, {nan, 0}}}, {{{nan, nan}}}},
    {{{{0, 0}, {-1, 0}}}, {{{0, -0.0}}}, PUX_STATUS_OK, true},
};
Z quotient(Z a, Z b) {
  Real norm = b.re * b.re + b.im * b.im;
  return {(a.re * b.re + a.im * b.im) / norm, (a.im * b.re - a.re * b.im) / norm};
}

// Quick quotients whose square sizes would leave the range of numbers are as good as the others.
TEST(ComplexArithmetic, Div) {
  verify_operation<PuxComplex8>(
      {"Div", quotient, {.la = 0.51, .ha = 0.51, .ep = 3.7e-4}, quotients<PuxComplex8>, {false, false, true}},
      {
          {{{{3e38f, 3e38f}, {0.5, 0}}}, {{{inf, inf}}}, PUX_STATUS_OVERFLOW},
          {{{{1e30f, 0}, {1e-30f, 0}}}, {{{inf, 0}}}, PUX_STATUS_OVERFLOW},
          {{{{3.4e38f, 3.4e38f}, {inf, inf}}}, {{{0, 0}}}},
          {{{{0x1p+100f, 0}, {0x1p+90f, 0}}}, {{{1024, 0}}}},
          {{{{0x1p-100f, 0}, {0x1p-90f, 0}}}, {{{0x1p-10f, 0}}}},
      });
  verify_operation<PuxComplex16>(
      {"Div", quotient, {.la = 0.51, .ha = 0.51, .ep = 7e-16}, quotients<PuxComplex16>, {false, false, true}},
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
}

// Every bit but the imaginary part's sign stays, in signalling NaNs and in flushed subnormals too.
template <class C> void verify_conjugates(std::string name, void (*conjugate)(int, const C*, C*)) {
  using T = decltype(C::re);
  verify<C>({name, [](Z z) { return Z{z.re, -z.im}; }, {{{{-1e30, 1e30}}}}, {}, {{{{{2, -inf}}}, {{{2, inf}}}}}});

  T signalling = std::numeric_limits<T>::signaling_NaN(), least = std::numeric_limits<T>::denorm_min();
  C x[] = {{signalling, signalling}, {-least, least}, {-0.0, -0.0}}, y[3];
  u32 before = qor_pux_kernel_SetMode(PUX_FTZDAZ_ENABLE);
  conjugate(3, x, y);
  qor_pux_kernel_SetMode(before);
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(pattern(y[i].re), pattern(x[i].re));
    EXPECT_EQ(pattern(y[i].im), pattern(x[i].im) ^ pattern(T(-0.0)));
  }
}

TEST(ComplexArithmetic, Conj) {
  verify_conjugates("cConj", _puxcConj);
  verify_conjugates("zConj", _puxzConj);
}

}  // namespace
