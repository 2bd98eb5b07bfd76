/*
 * Checks two multiplicative congruential generators against the standard library's engine.
 * reference() computes the sequence independently, and raw() brings a stream's words into the same
 * form, so that the tests can compare them directly. The typed test runs for Mcg31m1 and Mcg59
 * alike, while check_kernel calls single vector kernels on the lanes that a freshly seeded stream
 * keeps. Seeds that reduce to zero and allocations that fail have tests of their own.
 */
#include "random/streams/mcg.h"

#include <random>

#include "core_controls.h"
#include "random/stream.h"
namespace {
// The standard library's engines skip the seed itself.
template <class M> std::vector<u64> reference(u64 seed, int n) {
  std::linear_congruential_engine<u64, M::default_a, 0, M::modulus> engine(seed);
  std::vector<u64> x{seed};
  while (int(x.size()) < n) x.push_back(engine());
  return x;
}

template <class M> std::vector<u64> raw(Stream& stream, int n) {
  std::vector<u32> words = stream.draw<u32>(n);
  // A generator with 64-bit words delivers two u32 for each number, the lower half first.
  if (sizeof(typename M::Word) == 4) return {words.begin(), words.end()};
  std::vector<u64> x;
  for (int i = 0; i < n; ++i) x.push_back(words[2 * i] | u64(words[2 * i + 1]) << 32);
  return x;
}

template <class M> class Mcg : public testing::Test {
 public:
  static constexpr u32 id = M::kind == 0 ? BRNG_MCG31M1 : BRNG_MCG59;
};
using Engines = testing::Types<Mcg31m1, Mcg59>;
TYPED_TEST_SUITE(Mcg, Engines);

TYPED_TEST(Mcg, FollowsTheRecurrence) {
  Stream stream(this->id, {12345});
  std::vector<u64> x = reference<TypeParam>(12345, 1000);
  EXPECT_EQ(raw<TypeParam>(stream, 1000), x);

  // Numbers have a position of their own, still at the start.
  std::vector<double> doubles = stream.draw<double>(500, -1, 2);
  std::vector<float> floats = stream.draw<float>(500, -1, 2);
  for (int i = 0; i < 500; ++i) {
    // The range from -1 to 2 makes the factor 3 and the offset -1. fma rounds once, so a separate
    // product and sum could differ in the last bit.
    ASSERT_EQ(doubles[i], std::fma(3 * TypeParam::double_scale, double(x[i]), -1));
    ASSERT_EQ(floats[i], std::fma(3 * TypeParam::float_scale, float(double(x[i + 500])), -1.0f));
  }
}

// A seed is taken modulo the modulus, and 0, from which the recurrence would never leave, becomes
// 1. So 0x80000005 - 0x7FFFFFFF gives 6, and the words {0, 0x40000} give 2^18 * 2^32 = 2^50.
TEST(McgSeeds, AreReducedAndNeverZero) {
  struct {
    u32 id;
    std::vector<u32> seeds;
    u64 first;
  } cases[] = {
      {BRNG_MCG31M1, {}, 1},
      {BRNG_MCG31M1, {0}, 1},
      {BRNG_MCG31M1, {0x7FFFFFFF}, 1},
      {BRNG_MCG31M1, {0x80000005}, 6},
      {BRNG_MCG59, {}, 1},
      {BRNG_MCG59, {0, 0x08000000}, 1},  // 2^59
      {BRNG_MCG59, {0, 0x40000}, u64(1) << 50},
      {BRNG_MCG59, {~0u}, ~0u},
  };
  for (auto& c : cases) {
    Stream stream(c.id, c.seeds);
    EXPECT_EQ(c.id == BRNG_MCG59 ? raw<Mcg59>(stream, 1)[0] : raw<Mcg31m1>(stream, 1)[0], c.first);
  }
}

TEST(McgSeeds, FailWithoutMemory) {
  for (int allocation : {2, 3}) {  // the lane block and its node; the first is the stream's
    core_fail_allocation(allocation);
    Stream stream(BRNG_MCG59, {1});
    EXPECT_EQ(stream.status, KIV_ERR_NO_MEMORY);
    double r;
    // Calling the generator directly on the unfinished stream must report the error again.
    EXPECT_EQ(brng_row(BRNG_MCG59).dBRng(stream.state, 1, &r, 0, 1), KIV_ERR_NO_MEMORY);
  }
  EXPECT_EQ(core_live_blocks(), 0);
}

// A kernel receives lanes holding x[0] to x[3], returns K numbers made from x[0] on, and leaves
// the lanes at x[K] to x[K + 3]. Hence K + 4 reference values.
template <class M, int K, class T, class Kernel, class Range> void check_kernel(Kernel* kernel, Range a, Range s) {
  Stream stream(Mcg<M>::id, {99});
  auto* block = static_cast<VectorEngineChunk*>(__kivSearchChunk(stream.state, CHUNK_VECTOR_ENGINE));
  std::vector<u64> x = reference<M>(99, K + 4);
  VectorEngineResult<T, K> result;
  EXPECT_EQ(kernel(&result, block, _mm256_loadu_si256(reinterpret_cast<__m256i*>(block->lane)), a, s), &result);
  for (int i = 0; i < 4; ++i) EXPECT_EQ(result.lanes[i], x[K + i]);
  auto& property = qor_kiv_sub_kernel_vrng_simd256_engine_property[M::kind];
  T scale = sizeof(T) == 4 ? T(property.float_scale[7]) : T(property.double_scale[3]);
  for (int i = 0; i < K; ++i) EXPECT_EQ(result.values[i], std::fma(4 * scale, T(double(x[i])), T(-2))) << K;
}

// Fills a vector of whatever width the kernel takes, or a single number, with one value.
template <class Range, class T> Range same(T value) {
  Range vector;
  for (std::size_t i = 0; i < sizeof(Range) / sizeof(T); ++i) reinterpret_cast<T*>(&vector)[i] = value;
  return vector;
}

TEST(McgKernels, AdvanceTheLanesByTheirCount) {
#define CHECK(M, engine, K, T, Range)                                                                   \
  check_kernel<M, K, T>(qor_kiv_sub_kernel_vrng_simd256_##engine##_engine##K##_##T, same<Range>(T(-2)), \
                        same<Range>(4 * T(sizeof(T) == 4 ? M::float_scale : M::double_scale)));
#define CHECK_31(...) CHECK(Mcg31m1, __VA_ARGS__)
#define CHECK_59(...) CHECK(Mcg59, __VA_ARGS__)
  KIV_MCG_KERNELS(CHECK_31, mcg31m1)
  KIV_MCG_KERNELS(CHECK_59, mcg59)
}
}  // namespace
