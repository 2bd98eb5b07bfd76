// What all kernels owe to their frame, shown on one of them.
#include <gtest/gtest.h>
#include <sys/mman.h>

#include <array>
#include <cfenv>
#include <cmath>

#include "qor/pux_functions.h"
#include "qor/pux_service.h"
#include "support/integers.h"

namespace {

// Writes its template argument to the first result, so the result tells which slot of the record
// was called.
template <int mark> void marking(int, const double*, double* r) { *r = mark; }

TEST(Kernel, EntryPointsAndUnitStridesGoThroughTheRecord) {
  const auto original = qor_pux_kernel_dExp_ttab;
  // The _50 entry points should reach the first slot, the plain and _HA ones the second and _26
  // the third, hence 10, 20, 20, 30 for each group of four.
  qor_pux_kernel_dExp_ttab = {{marking<10>, marking<20>, marking<30>}};
  double a = 0, r[8];
  double* next = r;
  for (auto entry : {_puxdExp_50, _puxdExp, _puxdExp_HA, _puxdExp_26}) entry(1, &a, next++);
  for (auto entry : {_puxdExpI_50, _puxdExpI, _puxdExpI_HA, _puxdExpI_26}) entry(1, &a, 1, next++, 1);
  // The record is global, so the true kernels go back before anything else can call them.
  qor_pux_kernel_dExp_ttab = original;
  for (int i = 0; i < 8; ++i) EXPECT_EQ(r[i], (std::array{10, 20, 20, 30}[i % 4])) << i;
}

TEST(Kernel, FlushesSubnormalsWhenTheModeSaysSo) {
  // exp(-740) is about 4e-322, which a double can hold just as a subnormal: zero when flushing,
  // positive otherwise.
  double a = -740, r;
  u32 before = qor_pux_kernel_SetMode(PUX_FTZDAZ_ENABLE);
  _puxdExp(1, &a, &r);
  EXPECT_EQ(r, 0);
  qor_pux_kernel_SetMode(PUX_FTZDAZ_DISABLE);
  _puxdExp(1, &a, &r);
  EXPECT_GT(r, 0);
  qor_pux_kernel_SetMode(before);
}

TEST(Kernel, MasksTheCallersExceptionsAndGivesThemBack) {
  double zero = 0, r;
  u32 before = qor_pux_kernel_SetMode(PUX_ERRMODE_NOERR);
  std::feclearexcept(FE_ALL_EXCEPT);
  // From here on an invalid operation would trap, so 0 / 0 ends the process unless the kernel
  // masks the exception.
  feenableexcept(FE_INVALID);
  _puxdDiv(1, &zero, &zero, &r);
  // fedisableexcept returns what was enabled before it, which shows that the kernel restored the
  // caller's mask.
  EXPECT_EQ(fedisableexcept(FE_INVALID), FE_INVALID);
  EXPECT_TRUE(std::fetestexcept(FE_INVALID));
  qor_pux_kernel_SetMode(before);
}

TEST(Kernel, KeepsTheResultOfACallbackThatRemovesItself) {
  const double zeros[4] = {};
  double r[4];
  const u32 before = qor_pux_kernel_SetMode(PUX_ERRMODE_DEFAULT);
  // The first zero's report sets the result to 5 and removes the callback, so the second zero
  // keeps the regular -INFINITY.
  qor_pux_kernel_SetErrorCallBack([](PuxErrorContext* report) {
    report->r1 = 5;
    qor_pux_kernel_ClearErrorCallBack();
    return 0;
  });
  _puxdLn(4, zeros, r);
  qor_pux_kernel_SetMode(before);
  EXPECT_EQ(r[0], 5);
  EXPECT_EQ(r[1], -INFINITY);
}

// Finite arguments beyond a last one all overflow or vanish alike. That last one itself doesn't, nor does an infinity.
TEST(Kernel, TellsArgumentsBeyondTheRangeFromTheirNeighbours) {
  struct {
    PuxUnaryKernel<double>* function;
    double last, result;
    int status;
  } cases[] = {{_puxdExp, 0x1.62e42fefa39efp+9, INFINITY, PUX_STATUS_OVERFLOW},
               {_puxdExp, -0x1.74910d52d3051p+9, 0, PUX_STATUS_UNDERFLOW},
               {_puxdExpm1, 0x1.62e42fefa39efp+9, INFINITY, PUX_STATUS_OVERFLOW},
               {_puxdErfc, 0x1.b39dc41e48bfcp+4, 0, PUX_STATUS_UNDERFLOW},
               {_puxdCdfNorm, -0x1.33e21dc3f3bd7p+5, 0, PUX_STATUS_UNDERFLOW}};
  for (auto [function, last, result, status] : cases)
    for (double neighbour : {last, std::copysign(INFINITY, last)}) {
      // 1000 lies beyond each limit in the table, the farthest being about 745. The neighbour
      // comes first, so the lanes mix both kinds.
      const double beyond = std::copysign(1000, last), a[] = {neighbour, beyond, beyond, beyond};
      double r[4];
      qor_pux_kernel_ClearErrStatus();
      function(4, a, r);
      EXPECT_EQ(qor_pux_kernel_GetErrStatus(), status) << neighbour;
      EXPECT_EQ(r[3], result) << neighbour;
    }
}

TEST(Kernel, LeavesNegativeCountsAlone) {
  double a = 1, r = 7;
  _puxdExp(-3, &a, &r);
  _puxdExpI(-3, &a, 2, &r, 2);
  EXPECT_EQ(r, 7);
}

TEST(Kernel, ReachesElementsBeyond32BitOffsets) {
  // Two elements 2^31 bytes apart and more, in address space that costs no memory.
  const i64 step = 1 << 29;
  // Fresh anonymous pages read as zero, so far[0] needs no store to give exp(0) = 1. The last
  // element has index 2^31, one more than an int can hold.
  double* far = static_cast<double*>(
      mmap(nullptr, 5 * step * 8, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0));
  ASSERT_NE(far, MAP_FAILED);
  far[4 * step] = 1000;
  _puxdExpI(5, far, step, far, step);
  EXPECT_EQ(far[0], 1);
  EXPECT_EQ(far[4 * step], INFINITY);
  munmap(far, 5 * step * 8);
}

}  // namespace
