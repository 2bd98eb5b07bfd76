// Last bits are behaviour. digests.inc holds, for each kernel, a digest of its results and reports over many arguments.
//
// When results change on purpose, renew the table and see that only the rows that were meant have changed:
//
//   QOR_RENEW=tests/vector_math/digests.inc build/release/bin/digest_test
#include <gtest/gtest.h>

#include <cstdio>
#include <tuple>
#include <vector>

#include "qor/pux_functions.h"
#include "qor/pux_service.h"
#include "vector_math/elements.h"
#include "vector_math/estimates.h"

namespace {

constexpr int length = 1021;                     // of a call
constexpr int calls = 128, calls_flushing = 16;  // of a kernel

// Steele, Lea and Flood's SplitMix64. It both makes the arguments and digests the results.
constexpr u64 mixed(u64 z) {
  z += 0x9e3779b97f4a7c15;
  z = (z ^ z >> 30) * 0xbf58476d1ce4e5b9;
  z = (z ^ z >> 27) * 0x94d049bb133111eb;
  return z ^ z >> 31;
}

struct Run {
  u64 seed = 0, digest = 0;

  u64 next() { return seed = mixed(seed); }
  void take(u64 word) { digest = mixed(digest ^ word); }

  // Half of the numbers are of ordinary size, a quarter within 32 binades of 1, the others anywhere.
  template <class T> T number() {
    using F = Format<T>;
    const u64 choice = next(), reach = std::array{4, 4, 32, F::max_exponent}[choice % 4];
    const u64 exponent_field = F::max_exponent - reach + choice / 4 % (2 * reach + 1);
    const u64 sign_and_fraction = next() & (F::sign_mask | F::fraction_mask);
    return std::bit_cast<T>(typename F::Pattern(sign_and_fraction | exponent_field << F::fraction_bits));
  }
};

// What is passed for a kernel's parameter. A scalar is an odd number of eighths, for which no function has a shortcut.
template <class T> struct Operand {
  T value;
  explicit Operand(Run& run) {
    for (int p = 0; p < parts<T>; ++p) part(value, p) = PartOf<T>(2 * int(run.next() % 128) - 63) / 8;
  }
  T passed() { return value; }
  void digest(Run&) {}
};
template <class T> struct Operand<const T*> {
  std::vector<T> arguments;
  explicit Operand(Run& run) : arguments(length) {
    for (T& x : arguments)
      for (int p = 0; p < parts<T>; ++p) part(x, p) = run.number<PartOf<T>>();
  }
  const T* passed() { return arguments.data(); }
  void digest(Run&) {}
};
template <class T> struct Operand<T*> {
  std::vector<T> results;
  explicit Operand(Run&) : results(length) {}
  T* passed() { return results.data(); }
  void digest(Run& run) {
    for (T& y : results)
      for (int p = 0; p < parts<T>; ++p) run.take(pattern(part(y, p)));
  }
};

template <class... Parameters> u32 digest_of(void (*kernel)(int, Parameters...)) {
  static Run run;
  run = {};
  qor_pux_kernel_SetErrorCallBack([](PuxErrorContext* report) {
    run.take(u64(report->index) << 8 | report->code);
    return 1;
  });
  for (int call = 0; call < calls; ++call) {
    qor_pux_kernel_SetMode(call < calls_flushing ? PUX_FTZDAZ_ENABLE : PUX_FTZDAZ_DISABLE);
    std::apply(
        [&](auto&&... operand) {
          kernel(length, operand.passed()...);
          (operand.digest(run), ...);
        },
        std::tuple{Operand<Parameters>(run)...});
  }
  return u32(run.digest);
}

// The processor's estimates of reciprocals and their roots, at every 127th float from 1 to 4.
u32 digest_of_estimates() {
  Run run;
  for (u32 x = pattern(1.0f); x < pattern(4.0f); x += 127) {
    run.take(pattern(estimated_inverse(all(std::bit_cast<float>(x)))[0]));
    run.take(pattern(estimated_inverse_root(all(std::bit_cast<float>(x)))[0]));
  }
  return u32(run.digest);
}

// The digest of a kernel that starts from those estimates holds only on processors that make the same ones.
struct Digest {
  enum Kind { everywhere, from_estimates, same_kernel_as_ha } kind;
  u32 value;
  constexpr Digest(u32 value, Kind kind = everywhere) : kind(kind), value(value) {}
};
constexpr Digest estimated(u32 value) { return {value, Digest::from_estimates}; }
constexpr Digest as_ha{0, Digest::same_kernel_as_ha};

struct Row {
  const char* function;
  u32 (*found)(int slot);
  Digest recorded[3];
};
#define ROW(function, ...) \
  {#function, [](int slot) { return digest_of(qor_pux_kernel_##function##_ttab.kernel[slot]); }, {__VA_ARGS__}},
#include "vector_math/digests.inc"

void renew(std::FILE* file) {
  ASSERT_TRUE(file);
  std::fprintf(file, "// Written by digest_test.cpp. A row has a function and its digests for LA, HA and EP.\n");
  std::fprintf(file, "constexpr u32 recorded_estimates = 0x%08x;\nconstexpr Row table[] = {\n", digest_of_estimates());
  for (const auto& [function, found, recorded] : table) {
    std::fprintf(file, "  ROW(%s", function);
    for (int slot = 0; slot < 3; ++slot)
      std::fprintf(file, std::array{", 0x%08x", ", estimated(0x%08x)", ", as_ha"}[recorded[slot].kind], found(slot));
    std::fprintf(file, ")\n");
  }
  std::fprintf(file, "};\n");
  std::fclose(file);
}

TEST(Digests, ResultsKeepTheirLastBits) {
  if (const char* path = std::getenv("QOR_RENEW")) return renew(std::fopen(path, "w"));
  const bool same_estimates = digest_of_estimates() == recorded_estimates;
  for (const auto& [function, found, recorded] : table)
    for (int slot = 0; slot < 3; ++slot) {
      const auto [kind, value] = recorded[slot];
      if (kind == Digest::same_kernel_as_ha || (kind == Digest::from_estimates && !same_estimates)) continue;
      const char* accuracy = std::array{"LA", "HA", "EP"}[slot];
      EXPECT_EQ(found(slot), value) << function << ' ' << accuracy;
    }
}

}  // namespace
