// Between complex numbers and their polar form. None of these functions reports anything.
#include "vector_math/function_test.h"

namespace {

constexpr float inf = INFINITY, nan = NAN;
using Z = RealComplex;

// Both precisions give these moduli, however far beyond the range of numbers the squares are.
template <class C> std::vector<Listed<C, 1, 1, decltype(C::re)>> moduli(decltype(C::re) least, decltype(C::re) most) {
  return {
      {{{{3, 4}}}, {5}, PUX_STATUS_OK, true},
      {{{{-0.0, 0}}}, {0}},
      {{{{nan, -inf}}}, {inf}},
      {{{{inf, nan}}}, {inf}},
      {{{{nan, 1}}}, {nan}},
      {{{{0, least}}}, {least}},
      {{{{least, -least}}}, {least}},
      {{{{-most, 0}}}, {most}},
      {{{{most, most}}}, {inf}},
      {{{{most / 8, most / 8 * 0.75f}}}, {most / 8 * 1.25f}},
  };
}

TEST(ComplexPolar, Abs) {
  auto reference = [](Z z) { return hypot(z.re, z.im); };
  verify<PuxComplex8, 1, 1, float>({"cAbs",
                                    reference,
                                    {{{{-1e38, 1e38}}}, {{{-4, 4}}}},
                                    {.la = 1.2, .ha = 0.64, .ep = 2.6e-4},
                                    moduli<PuxComplex8>(0x1p-149f, 0x1.fffffep+127f)});
  verify<PuxComplex16, 1, 1, double>({"zAbs",
                                      reference,
                                      {{{{-1e307, 1e307}}}, {{{-4, 4}}}},
                                      {.la = 1.2, .ha = 0.87, .ep = 4.4e-11},
                                      moduli<PuxComplex16>(0x1p-1074, 0x1.fffffffffffffp+1023)});
}

TEST(ComplexPolar, CIS) {
  auto reference = [](Real x) { return Z{cos(x), sin(x)}; };
  verify<float, 1, 1, PuxComplex8>(
      {"cCIS",
       reference,
       {{{{-3.4e38, 3.4e38}}}, {{{-10, 10}}}},
       {.la = 2, .ha = 0.56, .ep = 1e-7},
       {
           {{0}, {{{1, 0}}}},
           {{-0.0f}, {{{1, -0.0f}}}},
           {{0x1p-149f}, {{{1, 0x1p-149f}}}},
           {{0x1.fffffep+18f}, {{{0x1.fb30f6p-1f, 0x1.1807a4p-3f}}}},
           {{0x1.fffffep+127f}, {{{0x1.b4bf2cp-1f, -0x1.0b3366p-1f}}}, PUX_STATUS_OK, true},
           {{inf}, {{{nan, nan}}}},
           {{nan}, {{{nan, nan}}}},
       }});
  verify<double, 1, 1, PuxComplex16>(
      {"zCIS",
       reference,
       {{{{-1.7e308, 1.7e308}}}, {{{-10, 10}}}},
       {.la = 3.3, .ha = 0.51, .ep = 7e-9},
       {
           {{0}, {{{1, 0}}}},
           {{-0.0}, {{{1, -0.0}}}},
           {{1}, {{{0x1.14a280fb5068cp-1, 0x1.aed548f090ceep-1}}}, PUX_STATUS_OK, true},
           {{1e22}, {{{0x1.0be2cef01c8f4p-1, -0x1.b453ab76bf397p-1}}}},
           {{0x1.fffffffffffffp+1023}, {{{-0x1.fffe62ecfab75p-1, 0x1.452fc98b34e97p-8}}}},
           {{-inf}, {{{nan, nan}}}},
           {{nan}, {{{nan, nan}}}},
       }});
}

// Angles where rounding leaves no choice, to the last bit in every accuracy.
template <class C> std::vector<Listed<C, 1, 1, decltype(C::re)>> angles() {
  using T = decltype(C::re);
  constexpr T pi = T(0x1.921fb54442d18p+1), least = std::numeric_limits<T>::denorm_min();
  constexpr T most = std::numeric_limits<T>::max();
  return {
      {{{{0, 0}}}, {0}},
      {{{{-0.0, 0}}}, {pi}},
      {{{{-0.0, -0.0}}}, {-pi}},
      {{{{5, -0.0}}}, {-0.0}},
      {{{{-inf, -0.0}}}, {-pi}},
      {{{{-0.0, 5}}}, {pi / 2}},
      {{{{0, -inf}}}, {-pi / 2}},
      {{{{inf, -1}}}, {-0.0}},
      {{{{-7, inf}}}, {pi / 2}},
      {{{{inf, inf}}}, {pi / 4}},
      {{{{-inf, -inf}}}, {-pi / 4 * 3}},
      {{{{nan, 0}}}, {nan}},
      {{{{inf, nan}}}, {nan}},
      {{{{1, least}}}, {least}},
      {{{{-least, least}}}, {pi / 4 * 3}},
      {{{{most, most}}}, {pi / 4}},
  };
}

TEST(ComplexPolar, Arg) {
  auto reference = [](Z z) { return atan2(z.im, z.re); };
  verify<PuxComplex8, 1, 1, float>({"cArg",
                                    reference,
                                    {{{{-1e38, 1e38}}}, {{{-4, 4}}}},
                                    {.la = 3.4, .ha = 0.9, .ep = 2.4e-4},
                                    angles<PuxComplex8>()});
  verify<PuxComplex16, 1, 1, double>({"zArg",
                                      reference,
                                      {{{{-1e307, 1e307}}}, {{{-4, 4}}}},
                                      {.la = 2.7, .ha = 0.8, .ep = 2.6e-9},
                                      angles<PuxComplex16>()});
}

}  // namespace
