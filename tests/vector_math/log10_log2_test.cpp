/*
 * Checks the base 10 and base 2 logarithms in both precisions. Each test combines listed cases of
 * its own with shared ones from listed, which takes the three results that depend on the base, and
 * hands them to verify with a reference and ranges. A last test bypasses verify and calls the
 * kernels of each record directly, to see flushed subnormals and the invalid flag.
 */
#include "vector_math/function_test.h"

namespace {

// Listed elements whose results don't depend on the base, and those of the precision's ends.
template <class T> struct Ends { T largest, normal, least; };
template <class T> std::vector<Listed<T, 1, 1>> listed(Ends<T> log, std::vector<Listed<T, 1, 1>> more) {
  using Limits = std::numeric_limits<T>;
  // The three results in log belong to the largest, the least normal and the least subnormal
  // argument. Both zeros are a singularity, while anything below them, down to -INFINITY, is a
  // domain error.
  more.insert(more.end(), {{{1}, {0}},
                           {{Limits::max()}, {log.largest}, PUX_STATUS_OK, true},
                           {{Limits::min()}, {log.normal}, PUX_STATUS_OK, true},
                           {{Limits::denorm_min()}, {log.least}},
                           {{0}, {-INFINITY}, PUX_STATUS_SINGULARITY},
                           {{-0.0}, {-INFINITY}, PUX_STATUS_SINGULARITY},
                           {{-1}, {NAN}, PUX_STATUS_DOMAIN},
                           {{-Limits::denorm_min()}, {NAN}, PUX_STATUS_DOMAIN},
                           {{-INFINITY}, {NAN}, PUX_STATUS_DOMAIN},
                           {{INFINITY}, {INFINITY}},
                           {{NAN}, {NAN}}});
  return more;
}

// All positive floats, then the surroundings of 1, where the logarithm passes through zero, then
// the subnormals alone.
const std::vector<std::array<Range, 1>> floats = {{{{0, 3.4e38}}}, {{{0.5, 2}}}, {{{0, 0x1p-126}}}};
const std::vector<std::array<Range, 1>> doubles = {{{{0, 1.79e308}}}, {{{0.5, 2}}}, {{{0, 0x1p-1022}}}};

// 0.1f isn't exactly a tenth, but its logarithm is off by less than 1e-8, so -1 is still the
// nearest float.
TEST(Logarithms, Log10) {
  auto reference = [](Real x) { return log10(x); };
  verify<float>({"sLog10",
                 reference,
                 floats,
                 {.la = 2.8, .ha = 0.78, .ep = 6e-5},
                 listed<float>({0x1.344136p+5f, -0x1.2f703p+5f, -0x1.66d3e8p+5f},
                               {{{0.1f}, {-1}, PUX_STATUS_OK, true}, {{1e30f}, {30}, PUX_STATUS_OK, true}})});
  verify<double>({"dLog10",
                  reference,
                  doubles,
                  {.la = 2.2, .ha = 0.52, .ep = 3.4e-10},
                  listed<double>({0x1.34413509f79ffp+8, -0x1.33a7146f72a42p+8, -0x1.434e6420f4374p+8},
                                 {{{1e7}, {7}, PUX_STATUS_OK, true}, {{1e22}, {22}, PUX_STATUS_OK, true}})});
}

// Powers of two have whole results. The largest float lies so little under 2^128 that its
// logarithm rounds to 128.
TEST(Logarithms, Log2) {
  auto reference = [](Real x) { return log2(x); };
  verify<float>({"sLog2",
                 reference,
                 floats,
                 {.la = 2.2, .ha = 0.69, .ep = 6e-5},
                 listed<float>({128, -126, -149}, {{{0x1p-50f}, {-50}}, {{0x1p+127f}, {127}}})});
  verify<double>({"dLog2",
                  reference,
                  doubles,
                  {.la = 2.2, .ha = 0.51, .ep = 3.4e-10},
                  listed<double>({1024, -1022, -1074}, {{{0x1p-50}, {-50}}, {{0x1p+1023}, {1023}}})});
}

// Where subnormals count as zeros they have no logarithm; and a quiet NaN is an invalid operation.
template <class T> void flush(const char* record) {
  const T least = std::numeric_limits<T>::denorm_min(), x[] = {least, -least, NAN};
  u32 mode = qor_pux_kernel_SetMode(PUX_FTZDAZ_ENABLE);
  // The record is found by its symbol name, so it must be visible to dlsym and hold kernels for T.
  // The loop then runs each accuracy's kernel.
  for (auto kernel : static_cast<PuxTTable<void(int, const T*, T*)>*>(dlsym(RTLD_DEFAULT, record))->kernel) {
    T y[3];
    // Exception flags are sticky: without this, one kernel's invalid flag would satisfy the check
    // for the next.
    _mm_setcsr(_mm_getcsr() & ~_MM_EXCEPT_MASK);
    kernel(3, x, y);
    EXPECT_TRUE(_mm_getcsr() & _MM_EXCEPT_INVALID) << record;
    // -least becomes -0 when flushed, so it gives -INFINITY and not the NaN of a negative
    // argument.
    EXPECT_TRUE(y[0] == -INFINITY && y[1] == -INFINITY) << record;
  }
  qor_pux_kernel_SetMode(mode);
}
TEST(Logarithms, FlushedSubnormalsAndQuietNans) {
  flush<float>("qor_pux_kernel_sLog10_ttab");
  flush<float>("qor_pux_kernel_sLog2_ttab");
  flush<double>("qor_pux_kernel_dLog10_ttab");
  flush<double>("qor_pux_kernel_dLog2_ttab");
}

}  // namespace
