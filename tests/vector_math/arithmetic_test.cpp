/*
 * Holds elementwise arithmetic and rounding functions, in float and double, against references
 * computed with Real numbers. Most tests describe a function by its reference, argument ranges,
 * error bounds and listed special points, and pass that to verify, either directly or through one
 * and two. What such a comparison of values leaves open is tested on float kernels alone: call
 * looks a kernel up by name, runs it with the exception flags cleared and returns those it raised.
 * The bit patterns of the results are then compared as integers.
 */
#include "vector_math/function_test.h"

namespace {

template <class T> constexpr T largest = std::numeric_limits<T>::max();
template <class T> constexpr T normal = std::numeric_limits<T>::min();
template <class T> constexpr T least = std::numeric_limits<T>::denorm_min();
template <class T> constexpr T ulp = std::numeric_limits<T>::epsilon();
// This is 2^23 for float and 2^52 for double. Just below it neighbours are 0.5 apart, so whole -
// 0.5 is the greatest number that still has a fraction.
template <class T> constexpr T whole = 1 / ulp<T>;  // from here on all numbers are integers

// The last bound of rounded is half of float's epsilon of 2^-23.
constexpr Bounds exact{0, 0, 0}, rounded{0.5, 0.5, 0x1p-24};
// The first range is rich in fractions. In the second nearly all numbers are beyond whole, where
// rounding must return them unchanged.
const std::vector<std::array<Range, 1>> numbers{{{{-100, 100}}}, {{{-1e18, 1e18}}}};
const std::vector<std::array<Range, 2>> pairs{{{{-100, 100}, {-100, 100}}}, {{{-1e18, 1e18}, {-1e18, 1e18}}}};

template <class T> std::string named(const char* function) {
  return std::string(sizeof(T) == 4 ? "s" : "d") + function;
}
template <class T> using One = std::vector<Listed<T, 1, 1>>;
template <class T> using Two = std::vector<Listed<T, 2, 1>>;

template <class T> void one(const char* name, std::function<Real(Real)> reference, Bounds bounds, One<T> listed) {
  verify<T>({named<T>(name), reference, numbers, bounds, listed});
}
template <class T> void two(const char* name, std::function<Real(Real, Real)> reference, Bounds bounds, Two<T> listed) {
  verify<T, 2>({named<T>(name), reference, pairs, bounds, listed});
}

template <class T> struct Arithmetic : testing::Test {};
using Precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(Arithmetic, Precisions);

TYPED_TEST(Arithmetic, Rounding) {
  using T = TypeParam;
  constexpr T below_whole = whole<T> - T(0.5);
  auto nearest = [](Real x) { return rint(x); };
  // The smallest subnormal must still round up to 1, and -0.5 must keep its sign in a result of
  // -0.
  one<T>("Ceil", [](Real x) { return ceil(x); }, exact,
         {{{-0.5}, {-0.0}}, {{1.5}, {2}}, {{below_whole}, {whole<T>}}, {{least<T>}, {1}}, {{-INFINITY}, {-INFINITY}}});
  one<T>("Floor", [](Real x) { return floor(x); }, exact,
         {{{0.3}, {0}}, {{-0.5}, {-1}}, {{below_whole}, {whole<T> - 1}}, {{-least<T>}, {-1}}, {{NAN}, {NAN}}});
  // 1e30 fits no 64-bit integer, so truncation by way of an integer conversion would fail here.
  one<T>("Trunc", [](Real x) { return trunc(x); }, exact, {{{-0.7}, {-0.0}}, {{-1.5}, {-1}}, {{1e30}, {T(1e30)}}});
  // Halves go to the even neighbour: 2.5 gives 2 and -3.5 gives -4.
  one<T>("Rint", nearest, exact, {{{2.5}, {2}}, {{-3.5}, {-4}}, {{-0.5}, {-0.0}}});
  one<T>("NearbyInt", nearest, exact, {{{2.5}, {2}}, {{-3.5}, {-4}}, {{-0.5}, {-0.0}}});
  // Halves go away from zero, unlike in Rint. T(0.5) - ulp / 4 is the greatest number below 0.5.
  // Adding 0.5 to it gives a tie that rounds to 1, so floor(x + 0.5) would return 1 instead of 0.
  one<T>("Round", [](Real x) { return round(x); }, exact,
         {{{2.5}, {3}},
          {{-0.5}, {-1}},
          {{-0.4}, {-0.0}},
          {{T(0.5) - ulp<T> / 4}, {0}},
          {{below_whole}, {whole<T>}},
          {{-INFINITY}, {-INFINITY}},
          {{NAN}, {NAN}}});
}

TYPED_TEST(Arithmetic, IntegerAndFraction) {
  using T = TypeParam;
  auto fraction = [](Real x) { return Real(x - trunc(x)); };
  // A zero fraction takes the sign of the argument, as -5 shows. For infinities x - trunc(x) would
  // be a NaN, so the expected zero is listed.
  one<T>("Frac", fraction, exact,
         {{{-2.75}, {-0.75}},
          {{-5}, {-0.0}},
          {{0.3}, {0.3}},
          {{-INFINITY}, {-0.0}},
          {{-least<T>}, {-least<T>}},
          {{NAN}, {NAN}}});
  verify<T, 1, 2>(
      {named<T>("Modf"),
       [=](Real x) {
         return std::array<Real, 2>{trunc(x), fraction(x)};
       },
       numbers,
       exact,
       {{{-0.25}, {-0.0, -0.25}}, {{-3}, {-3, -0.0}}, {{-INFINITY}, {-INFINITY, -0.0}}, {{NAN}, {NAN, NAN}}}});
}

TYPED_TEST(Arithmetic, SignsAndSums) {
  using T = TypeParam;
  // Abs, like CopySign below, works on the sign bit and leaves the rest of a NaN alone. It doesn't
  // even quiet a signalling one: BitsAndFlags expects the pattern to change in its top bit and no
  // flag.
  verify<T>({.name = named<T>("Abs"),
             .reference = [](Real x) { return abs(x); },
             .ranges = numbers,
             .bounds = exact,
             .listed = {{{-0.0}, {0}}, {{-least<T>}, {least<T>}}},
             .copies_nans = true});
  one<T>("Sqr", [](Real x) { return Real(x * x); }, rounded, {{{-largest<T>}, {INFINITY}}, {{-0.0}, {0}}});
  // The comparison b < 0 is false for -0.0, so the reference doesn't cover that sign. The first
  // listed point does.
  verify<T, 2>({.name = named<T>("CopySign"),
                .reference = [](Real a, Real b) { return b < 0 ? Real(-abs(a)) : abs(a); },
                .ranges = pairs,
                .bounds = exact,
                .listed = {{{3, -0.0}, {-3}}, {{-3, 0}, {3}}, {{3, -INFINITY}, {-3}}},
                .copies_nans = true});
  two<T>("Add", [](Real a, Real b) { return Real(a + b); }, rounded,
         {{{0, -0.0}, {0}}, {{-0.0, -0.0}, {-0.0}}, {{INFINITY, -INFINITY}, {default_nan}}});
  two<T>("Sub", [](Real a, Real b) { return Real(a - b); }, rounded, {{{-0.0, 0}, {-0.0}}, {{3, 3}, {0}}});
  // The last point is an exact product at the very bottom of the range: for float, 2^-126 times
  // 2^-23 is 2^-149.
  two<T>("Mul", [](Real a, Real b) { return Real(a * b); }, rounded,
         {{{-0.0, 5}, {-0.0}}, {{0, INFINITY}, {default_nan}}, {{normal<T>, ulp<T>}, {least<T>}}});
  // The difference is formed also where it isn't taken.
  auto flags_of_difference = [](const Case<T, 2>& c) { return c.x[0] - c.x[1] == -INFINITY ? FE_OVERFLOW : 0; };
  // With -largest and largest the result is 0, but the difference behind it overflows to -INFINITY
  // and raises a flag that the result doesn't explain.
  verify<T, 2>({.name = named<T>("Fdim"),
                .reference = [](Real a, Real b) { return a > b ? Real(a - b) : Real(0); },
                .ranges = pairs,
                .bounds = rounded,
                .listed = {{{-0.0, 0}, {0}},
                           {{largest<T>, -largest<T>}, {INFINITY}},
                           {{-largest<T>, largest<T>}, {0}},
                           {{INFINITY, INFINITY}, {0}},
                           {{1, -INFINITY}, {INFINITY}},
                           {{1, INFINITY}, {0}}},
                .unfitting_flags = flags_of_difference});
}

TYPED_TEST(Arithmetic, GreaterAndSmaller) {
  using T = TypeParam;
  // Zeros compare equal, so the second argument is returned whatever its sign. Exchanging the
  // operands inside the kernel would break the first two points. A single NaN gives way to the
  // number on either side.
  two<T>("Fmax", [](Real a, Real b) { return a > b ? a : b; }, exact,
         {{{0, -0.0}, {-0.0}},
          {{-0.0, 0}, {0}},
          {{NAN, 3}, {3}},
          {{3, NAN}, {3}},
          {{-INFINITY, NAN}, {-INFINITY}},
          {{NAN, NAN}, {NAN}}});
  two<T>("Fmin", [](Real a, Real b) { return a < b ? a : b; }, exact,
         {{{0, -0.0}, {-0.0}}, {{-0.0, 0}, {0}}, {{NAN, 3}, {3}}, {{3, NAN}, {3}}, {{INFINITY, 5}, {5}}});
  // Equal magnitudes are settled by value, so -2 and 2 give 2 in either order. For two zeros the
  // first argument is returned, the opposite of Fmax.
  two<T>("MaxMag", [](Real a, Real b) { return abs(a) == abs(b)  ? max(a, b)
                                               : abs(a) > abs(b) ? a
                                                                 : b; }, exact,
         {{{-2, 2}, {2}},
          {{2, -2}, {2}},
          {{0, -0.0}, {0}},
          {{-0.0, 0}, {-0.0}},
          {{1, -INFINITY}, {-INFINITY}},
          {{NAN, -1}, {-1}},
          {{INFINITY, NAN}, {INFINITY}}});
  two<T>("MinMag", [](Real a, Real b) { return abs(a) == abs(b)  ? min(a, b)
                                               : abs(a) < abs(b) ? a
                                                                 : b; }, exact,
         {{{-2, 2}, {-2}},
          {{2, -2}, {-2}},
          {{0, -0.0}, {0}},
          {{-0.0, 0}, {-0.0}},
          {{1, -INFINITY}, {1}},
          {{NAN, -1}, {-1}},
          {{-1, NAN}, {-1}}});
}

TYPED_TEST(Arithmetic, NextAfter) {
  using T = TypeParam;
  // The neighbour depends on the spacing of T, so the step is taken in T and not in the wider
  // Real.
  auto next = [](Real a, Real b) { return Real(std::nextafter(T(a.toDouble()), T(b.toDouble()))); };
  // Equal arguments return the second, hence -0.0 for 0 and -0.0. Below 1 the spacing halves, so
  // the step from 1 towards 0 is ulp / 2. Steps that end on a subnormal number or on zero report
  // underflow, while the step up to the smallest normal number doesn't.
  verify<T, 2>({.name = named<T>("NextAfter"),
                .reference = next,
                .ranges = pairs,
                .bounds = exact,
                .listed = {{{1, 0}, {1 - ulp<T> / 2}},
                           {{1, 1}, {1}},
                           {{0, -0.0}, {-0.0}},
                           {{-0.0, 1}, {least<T>}, PUX_STATUS_UNDERFLOW},
                           {{0, -INFINITY}, {-least<T>}, PUX_STATUS_UNDERFLOW},
                           {{-least<T>, 1}, {-0.0}, PUX_STATUS_UNDERFLOW},
                           {{normal<T>, 0}, {normal<T> - least<T>}, PUX_STATUS_UNDERFLOW},
                           {{normal<T> - least<T>, 1}, {normal<T>}},
                           {{largest<T>, INFINITY}, {INFINITY}, PUX_STATUS_OVERFLOW},
                           {{-largest<T>, 1}, {std::nextafter(-largest<T>, T(0))}},
                           {{-INFINITY, INFINITY}, {-largest<T>}},
                           {{INFINITY, INFINITY}, {INFINITY}},
                           {{1, NAN}, {NAN}},
                           {{NAN, 0}, {NAN}},
                           // Where subnormal numbers count as zeros, double precision steps from them all the same. A
                           // float is flushed as its report widens it.
                           {.x = {least<T>, 1},
                            .y = {sizeof(T) == 4 ? 0 : 2 * least<T>},
                            .status = PUX_STATUS_UNDERFLOW,
                            .flushing = true}}});
}

// What values can't tell: the bits of NaNs, the flags that the caller finds raised, and the flushing of subnormals.
// One-argument functions have no second pattern.
struct BitCase {
  const char* function;
  // Arguments are given as bits because a signalling NaN and its quieted form can't be told apart
  // by value.
  std::vector<u32> arguments;
  u32 result;
  // These are compared for equality, so a superfluous flag fails the test as a missing one does.
  unsigned flags = 0;
  bool flush = false;
};

// The flags that a call raises on n copies of the arguments, dense or with steps of 2.
unsigned call(const BitCase& c, int n, bool dense, std::vector<float>& result) {
  // The six lowest bits of MXCSR are its exception flags, including the one for denormal operands.
  constexpr unsigned all_flags = 0x3f;
  const std::string name = std::string("qor_pux_kernel_s") + c.function + (dense ? "" : "I") + "_ttab";
  // The symbol names a table of pointers, and the kernel called here is its second entry.
  void* kernel = static_cast<void**>(dlsym(RTLD_DEFAULT, name.c_str()))[1];
  // Twice n elements leave room for steps of 2. With one argument, back() is the same as the
  // first, so b is filled but not passed.
  std::vector<float> a(2 * n, std::bit_cast<float>(c.arguments[0])), b(2 * n, std::bit_cast<float>(c.arguments.back()));
  result.assign(2 * n, 0);
  u32 mode = qor_pux_kernel_SetMode(c.flush ? PUX_FTZDAZ_ENABLE : PUX_FTZDAZ_DISABLE);
  // Flags are sticky, so they are cleared after the mode is set and right before the call. They
  // are read again before the old mode is put back.
  _mm_setcsr(_mm_getcsr() & ~all_flags);
  using One = void(int, const float*, float*);
  using OneI = void(int, const float*, int, float*, int);
  using Two = void(int, const float*, const float*, float*);
  using TwoI = void(int, const float*, int, const float*, int, float*, int);
  // The pointer carries no type, so the number of arguments and the layout must pick the right
  // signature. The strided forms take a step after each array.
  if (c.arguments.size() == 1)
    dense ? ((One*)kernel)(n, a.data(), result.data()) : ((OneI*)kernel)(n, a.data(), 2, result.data(), 2);
  else
    dense ? ((Two*)kernel)(n, a.data(), b.data(), result.data())
          : ((TwoI*)kernel)(n, a.data(), 2, b.data(), 2, result.data(), 2);
  unsigned raised = _mm_getcsr() & all_flags;
  qor_pux_kernel_SetMode(mode);
  return raised;
}

constexpr unsigned invalid = 1, overflow = 8, underflow = 16, inexact = 32;

TEST(Arithmetic, BitsAndFlags) {
  constexpr u32 one = 0x3f800000, half = 0x3f000000, infinite = 0x7f800000, negative = 0x80000000, subnormal = 1;
  // Quiet NaNs have bit 0x00400000 set. The signalling one lacks it, and setting it turns
  // 0xff800003 into 0xffc00003. The standard pattern is what the processor produces for an invalid
  // operation without a NaN among its operands.
  constexpr u32 p = 0x7fc00001, q = 0xffc00002, signalling = 0xff800003, quieted = 0xffc00003, standard = 0xffc00000;
  // Add and Mul keep the first of two quiet NaNs, while Fdim and Fmax return the second and raise
  // invalid even for quiet ones. Flushing shows in the product of 2^-100 and 2^-30: 2^-130 would
  // be subnormal, so it becomes 0 with underflow and inexact. The Fdim result 0x00400000 is
  // subnormal but exact, so it raises nothing. Rint and NearbyInt differ in the inexact flag for
  // one half.
  for (const BitCase& c : std::vector<BitCase>{
           {"Add", {p, q}, p},
           {"Add", {q, p}, q},
           {"Add", {q, signalling}, q, invalid},
           {"Sub", {one, signalling}, quieted, invalid},
           {"Mul", {p, q}, p},
           {"Mul", {q, p}, q},
           {"Mul", {subnormal, infinite}, standard, invalid, true},
           {"Mul", {0x0d800000, 0x30800000}, 0, underflow | inexact, true},
           {"Sqr", {q}, q},
           {"Sqr", {0x62800000}, infinite, overflow | inexact},
           {"Abs", {signalling}, signalling - negative},
           {"Abs", {negative | subnormal}, subnormal, 0, true},
           {"CopySign", {signalling, one}, signalling - negative},
           {"Ceil", {signalling}, quieted, invalid},
           {"Ceil", {subnormal}, 0, 0, true},
           {"Rint", {half}, 0, inexact},
           {"NearbyInt", {half}, 0},
           {"Round", {infinite}, infinite, invalid},
           {"Round", {q}, q},
           {"Frac", {infinite}, 0, invalid},
           {"Frac", {signalling}, quieted, invalid},
           {"Frac", {negative | subnormal}, negative, 0, true},
           {"Fdim", {p, q}, q, invalid},
           {"Fdim", {0x00c00000, 0x00800000}, 0x00400000},
           {"Fmax", {p, q}, q, invalid},
           {"Fmax", {p, signalling}, quieted, invalid},
           {"Fmin", {p, one}, one, invalid},
           {"Fmax", {subnormal, negative}, negative, 0, true},
           {"MaxMag", {p, signalling}, quieted, invalid},
           {"MaxMag", {p, negative | subnormal}, negative, invalid, true},
           {"MinMag", {subnormal, one}, subnormal, 0, true},
           {"MinMag", {subnormal, subnormal + 1}, 0, 0, true},
           {"NextAfter", {p, q}, p},
           {"NextAfter", {one, signalling}, quieted, invalid},
           {"NextAfter", {0, subnormal}, subnormal, 0, true},
       })
    for (bool dense : {true, false}) {
      std::vector<float> y;
      // Eight elements leave no tail in the dense form, so the flags come from the arguments
      // alone. The next test shows what a ninth element can add.
      EXPECT_EQ(call(c, 8, dense, y), c.flags) << c.function << ' ' << std::hex << c.arguments[0];
      EXPECT_EQ(std::bit_cast<u32>(y[0]), c.result) << c.function << ' ' << std::hex << c.arguments[0];
    }
}

TEST(Arithmetic, IdleLanesOfDenseTailsAreInexact) {
  // Three is whole, so rounding it is exact, and an inexact flag can't come from the elements
  // themselves.
  constexpr u32 three = 0x40400000;
  std::vector<float> y;
  for (const char* function : {"Ceil", "Floor", "Trunc", "Rint", "Round", "Frac"}) {
    // The expected result of 0 is a filler, since call doesn't read it and only flags are compared
    // here.
    BitCase integers{function, {three}, 0};
    EXPECT_EQ(call(integers, 8, true, y), 0u) << function;
    EXPECT_EQ(call(integers, 9, true, y), inexact) << function;
    EXPECT_EQ(call(integers, 9, false, y), 0u) << function;
  }
  EXPECT_EQ(call({"NearbyInt", {three}, 0}, 9, true, y), 0u);
  EXPECT_EQ(call({"Add", {three, three}, 0}, 9, true, y), 0u);
}

}  // namespace
