// A thread's mode, status and callback, and the exported constants.
#include <gtest/gtest.h>

#include <bit>
#include <cstdlib>
#include <thread>

#include "qor/pux_service.h"
#include "support/integers.h"

namespace {

// A new thread has a fresh state.
void on_new_thread(auto body) { std::thread(body).join(); }

// Only its address is compared below; neither its argument nor its result plays a part.
i32 ignore(PuxErrorContext*) { return 0; }

// Column parsed is what reading the variable gives, and -1 stands for an absent, empty or
// malformed list. One unknown name, blank or empty item discards the whole list. Column mode is
// what a new thread then starts with: fields the list leaves at zero keep their part of the
// default 0x1a02. So 0x2000 replaces the error bits 0x1a00 but keeps the accuracy 2, which gives
// 0x2002.
TEST(Mode, StartsFromTheEnvironment) {
  struct {
    const char* variable;
    i64 parsed;
    u32 mode;
  } cases[] = {
      {nullptr, -1, 0x1a02},
      {"", -1, 0x1a02},
      {"PUX_HA", 0x2, 0x1a02},
      {"PUX_LA,PUX_HA", 0x3, 0x1a03},
      {"PUX_DEFAULT_PRECISION", 0, 0x1a02},
      {"PUX_ERRMODE_NOERR", 0x2000, 0x2002},
      {"PUX_ERRMODE_DEFAULT,PUX_ERRMODE_IGNORE", 0x1b00, 0x1b02},
      {"PUX_EP,PUX_ERRMODE_ERRNO,PUX_TRAP_DIVBYZERO", 0x2000203, 0x2000203},
      {"PUX_TRAP_INVALID,PUX_TRAP_OVERFLOW,PUX_TRAP_UNDERFLOW", 0xd000000, 0xd001a02},
      {"PUX_FLOAT_CONSISTENT,PUX_DOUBLE_CONSISTEN", 0x30, 0x1a32},
      {"PUX_RESTORE,PUX_ERRMODE_STDERR,PUX_ERRMODE_EXCEPT,PUX_ERRMODE_CALLBACK", 0x1c30, 0x1c32},
      {"PUX_EP,PUX_DOUBLE_CONSISTENT", -1, 0x1a02},
      {"PUX_HA,", -1, 0x1a02},
      {"PUX_HA,,PUX_LA", -1, 0x1a02},
      {"PUX_HA, PUX_LA", -1, 0x1a02},
      {"pux_ha", -1, 0x1a02},
      {"HA", -1, 0x1a02},
      {"PUX_", -1, 0x1a02},
  };
  for (auto& c : cases) {
    SCOPED_TRACE(c.variable ? c.variable : "absent");
    c.variable ? setenv("QOR_PUX_MODE", c.variable, 1) : unsetenv("QOR_PUX_MODE");
    EXPECT_EQ(qor_pux_kernel_ReadEnvVarMode(), c.parsed);
    // Two threads, because the first call on a thread may be either function. Both must find the
    // variable's mode, and setting returns the mode held before.
    on_new_thread([&] { EXPECT_EQ(qor_pux_kernel_GetMode(), c.mode); });
    on_new_thread([&] { EXPECT_EQ(qor_pux_kernel_SetMode(0), c.mode); });
  }
  // Later tests expect new threads to start with 0x1a02, so the variable must not outlive this
  // one.
  unsetenv("QOR_PUX_MODE");
}

// The steps build on each other, so their order matters. A field given as zero stays: 0x1000 turns
// 0x141a02 into 0x141002, with new error bits but the old accuracy 2. Bits 0x4000000 and 0x8000000
// share a field, so the second replaces the first. The bits 0x30, accepted from the environment,
// are ignored here, as are those of 0xf0c00000.
TEST(Mode, SetReplacesOnlyTheFieldsGiven) {
  on_new_thread([] {
    struct {
      u32 set, becomes;
    } steps[] = {
        {0x30, 0x1a02},      {0xf0c00000, 0x1a02},  {0x140000, 0x141a02},   {0x1a02, 0x141a02},
        {0x1000, 0x141002},  {0x280003, 0x281003},  {0x4010000, 0x4291003}, {0x8000000, 0x8291003},
        {0x2000, 0x8292003}, {0x141a02, 0x8151a02},
    };
    u32 mode = 0x1a02;
    for (auto [set, becomes] : steps) {
      EXPECT_EQ(_puxSetMode(set), mode) << std::hex << set;
      EXPECT_EQ(_puxGetMode(), becomes) << std::hex << set;
      mode = becomes;
    }
  });
}

// Accuracies 1, 2 and 3 give slots 0, 1 and 2; 4 to 15 fall back to slot 1, that of the default
// mode. The loop starts at 1 because setting 0 would leave the former accuracy in place.
TEST(Mode, AccuracyNamesARecordsSlot) {
  on_new_thread([] {
    EXPECT_EQ(qor_pux_kernel_GetTTableIndex(), 1);
    for (u32 accuracy = 1; accuracy < 16; ++accuracy) {
      qor_pux_kernel_SetMode(accuracy);
      i32 slot = accuracy <= 3 ? i32(accuracy) - 1 : 1;  // unknown accuracies must stay inside the record too
      EXPECT_EQ(qor_pux_kernel_GetTTableIndex(), slot) << accuracy;
      EXPECT_EQ(qor_pux_kernel_GetTTableIndexM(&accuracy, 0x1a00 | accuracy), slot) << accuracy;
    }
    EXPECT_EQ(qor_pux_kernel_GetTTableIndexM(nullptr, 0x1a00), -1);
  });
}

// The -7 stored here must be neither seen nor changed by the other thread, which stores and clears
// its own 3. Setting and clearing return the former status. The test needs a status of 0 at its
// start and leaves 0 behind.
TEST(Status, BelongsToTheThread) {
  EXPECT_EQ(qor_pux_kernel_SetErrStatus(-7), 0);
  on_new_thread([] {
    EXPECT_EQ(qor_pux_kernel_GetErrStatus(), 0);
    EXPECT_EQ(_puxSetErrStatus(3), 0);
    EXPECT_EQ(_puxGetErrStatus(), 3);
    EXPECT_EQ(qor_pux_kernel_ClearErrStatus(), 3);
  });
  EXPECT_EQ(_puxClearErrStatus(), -7);
  EXPECT_EQ(qor_pux_kernel_GetErrStatus(), 0);
}

// Installing a callback adds 0x1000 to the mode and clearing it takes the bit away: 0x2002,
// 0x3002, 0x2002. In the last case it is the sole error bit, and it stays, as the error field
// would otherwise be empty.
TEST(Callback, KeepsTheModeInStep) {
  struct {
    u32 mode, with, without;
  } cases[] = {{0x1a02, 0x1a02, 0x0a02}, {0x2002, 0x3002, 0x2002}, {0x102, 0x1102, 0x102}, {0x1002, 0x1002, 0x1002}};
  on_new_thread([&] {
    for (auto [mode, with, without] : cases) {
      qor_pux_kernel_SetMode(mode);
      EXPECT_EQ(qor_pux_kernel_SetErrorCallBack(ignore), nullptr);
      EXPECT_EQ(qor_pux_kernel_GetMode(), with);
      EXPECT_EQ(_puxGetErrorCallBack(), ignore);
      // A callback is not inherited by a thread started from the one that set it.
      on_new_thread([] { EXPECT_EQ(qor_pux_kernel_GetErrorCallBack(), nullptr); });
      EXPECT_EQ(qor_pux_kernel_ClearErrorCallBack(), ignore);
      EXPECT_EQ(qor_pux_kernel_GetMode(), without);
      EXPECT_EQ(_puxSetErrorCallBack(nullptr), nullptr);
      EXPECT_EQ(_puxClearErrorCallBack(), nullptr);
    }
  });
}

TEST(Constants, HaveTheirBits) {
// Lists the constants in the order of the two arrays of bits below, which must change along with
// it.
#define CONSTANTS(T)                                                                         \
  qor_pux_constant_##T##_one, qor_pux_constant_##T##_zero, qor_pux_constant_##T##_minus_one, \
      qor_pux_constant_##T##_infinity, qor_pux_constant_##T##_pos_infinity, qor_pux_constant_##T##_neg_infinity
  const u32 floats[] = {0x3f800000, 0, 0xbf800000, 0x7f800000, 0x7f800000, 0xff800000};
  const u64 doubles[] = {0x3ff0000000000000, 0, 0xbff0000000000000, 0x7ff0000000000000, 0x7ff0000000000000,
                         0xfff0000000000000};
  int i = 0;
  // Bits are compared because a zero of the wrong sign would still be equal as a number.
  for (float constant : {CONSTANTS(float)}) EXPECT_EQ(std::bit_cast<u32>(constant), floats[i++]);
  i = 0;
  for (double constant : {CONSTANTS(double)}) EXPECT_EQ(std::bit_cast<u64>(constant), doubles[i++]);
  // Equal values, yet two separate objects.
  EXPECT_NE(&qor_pux_constant_double_infinity, &qor_pux_constant_double_pos_infinity);
  EXPECT_EQ(dll_cpu_version(), 7);
}

}  // namespace
