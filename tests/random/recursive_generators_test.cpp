// R250, MRG32K3A and WH beside published values and plain integer arithmetic.
#include <cmath>
#include <cstring>
#include <numeric>

#include "qor/kiv_engines.h"
#include "random/stream.h"

namespace {
using Words = std::vector<u32>;

Words state_words(const Stream& stream, int n) {
  auto* words = reinterpret_cast<const u32*>(stream.state + 1);
  return {words, words + n};
}

TEST(R250, DeliversTheKnownSequence) {
  EXPECT_EQ(Stream(BRNG_R250, {1}).draw<u32>(10000).back(), 1100653588u);
  for (const Words& seeds : {Words{}, Words{0}, Words(249, 1)}) {
    EXPECT_EQ(Stream(BRNG_R250, seeds).draw<u32>(10000).back(), 1100653588u);
  }
}

TEST(R250, TakesItsWordsAsSeeds) {
  Words x(250);
  std::iota(x.begin(), x.end(), 0x89ABCDEF);
  Stream stream(BRNG_R250, x), numbers(stream);
  for (int k = 250; k < 1250; ++k) x.push_back(x[k - 250] ^ x[k - 147]);
  EXPECT_EQ(stream.draw<u32>(1000), Words(x.begin() + 250, x.end()));
  EXPECT_EQ(state_words(stream, 250), Words(x.end() - 250, x.end()));  // in order, whatever the request's length

  // Products are rounded before the lower end is added.
  std::vector<double> doubles = Stream(numbers).draw<double>(1000, -0.1, 0.2);
  std::vector<float> floats = numbers.draw<float>(1000, -0.5f, 1.0f);
  for (int k = 0; k < 1000; ++k) {
    volatile double scaled = x[250 + k] * ((0.2 - -0.1) * 0x1p-32);
    ASSERT_EQ(doubles[k], scaled + -0.1);
    ASSERT_EQ(floats[k], float(x[250 + k] * (1.5 * 0x1p-32) - 0.5));
  }
}

constexpr i64 m1 = 4294967087, m2 = 4294944443;

TEST(MRG32K3A, DeliversThePublishedSequence) {
  Stream stream(BRNG_MRG32K3A, Words(6, 12345)), numbers(stream);
  Words z = stream.draw<u32>(1000);
  EXPECT_EQ(Words(z.begin(), z.begin() + 3), (Words{545508589, 1368065410, 1327943761}));

  i64 x[3] = {12345, 12345, 12345}, y[3] = {12345, 12345, 12345};
  auto push = [](i64* s, i64 next, i64 m) {
    s[0] = s[1];
    s[1] = s[2];
    s[2] = (next % m + m) % m;
    return s[2];
  };
  for (u32 word : z) {
    i64 difference = push(x, 1403580 * x[1] - 810728 * x[0], m1) - push(y, 527612 * y[2] - 1370589 * y[0], m2);
    ASSERT_EQ(word, difference > 0 ? difference : difference + m1);
  }
  std::vector<double> doubles = numbers.draw<double>(1000, -2, 1);
  for (int k = 0; k < 1000; ++k) ASSERT_EQ(doubles[k], std::fma(double(z[k]), 3 * (1.0 / m1), -2));
}

TEST(MRG32K3A, ReducesSeeds) {
  struct {
    Words seeds, state;
  } cases[] = {
      {{}, {1, 1, 1, 1, 1, 1}},
      {{7}, {7, 1, 1, 1, 1, 1}},
      {{~0u, 2, 3, ~0u, 5, 6, 7, 8}, {208, 2, 3, 22852, 5, 6}},
      {{u32(m1), u32(m1), u32(m1), 0, 0, 0}, {1, 0, 0, 1, 0, 0}},
  };
  for (auto& c : cases) EXPECT_EQ(state_words(Stream(BRNG_MRG32K3A, c.seeds), 6), c.state);
  // Equal components give the largest word, and the upper end of the range.
  Stream stream(BRNG_MRG32K3A, {0, 0, 1, 0, 1, 0});
  EXPECT_EQ(Stream(stream).draw<u32>(1)[0], m1);
  EXPECT_EQ(stream.draw<double>(1)[0], 1.0);
}

TEST(MRG32K3A, JumpsAnyDistance) {
  const Matrix3& published = _kiv_mrg32k3a_skipahead_table[127];
  EXPECT_EQ(Words(published.begin(), published.begin() + 3), (Words{2427906178, 3580155704, 949770784}));

  // 2^192 is beyond the table, 2^191 within.
  Stream once(BRNG_MRG32K3A, {5}), twice(once);
  std::vector<u64> half = {1, 0, u64(1) << 63}, whole = {2, 0, 0, 1};
  EXPECT_EQ(__kivSkipAheadStreamEx(once.state, 4, whole.data()), 0);
  for (int i = 0; i < 2; ++i) EXPECT_EQ(__kivSkipAheadStreamEx(twice.state, 3, half.data()), 0);
  EXPECT_EQ(once.draw<u32>(10), twice.draw<u32>(10));
  EXPECT_EQ(__kivSkipAheadStreamEx(once.state, -1, nullptr), 0);

  for (u64 count : {u64(0), u64(1), u64(12345), ~u64(0)}) {
    Stream skipped(BRNG_MRG32K3A, {3, 4, 5, 6, 7, 8});
    EXPECT_EQ(__kivSkipAheadStream(skipped.state, count), 0);
    u32 x[] = {3, 4, 5}, y[] = {6, 7, 8};
    const u32 c1[] = {0, 1403580, u32(m1 - 810728)}, c2[] = {527612, 0, u32(m2 - 1370589)};
    __kiviVect3PowMod(x, c1, m1, count);
    __kiviVect3PowMod(y, c2, m2, count);
    EXPECT_EQ(state_words(skipped, 6), (Words{x[0], x[1], x[2], y[0], y[1], y[2]}));
  }
}

TEST(WH, FollowsItsFourSequences) {
  for (int member : {0, 136, 272}) {
    const auto& m = _kiv_WH_M[member];
    Stream stream(4 + member, {1, 2, 3, 16700000}), numbers(stream), floats(stream);
    Words words = stream.draw<u32>(300);
    std::vector<double> doubles = numbers.draw<double>(300);
    u64 x[] = {1, 2, 3, 16700000};
    for (int k = 0; k < 300; ++k) {
      long double sum = 0;
      for (int c = 0; c < 4; ++c) {
        ASSERT_EQ(words[4 * k + c], x[c]);
        sum += x[c] / static_cast<long double>(m[c]);
        x[c] = x[c] * _kiv_WH_A[member][c] % m[c];
      }
      ASSERT_NEAR(doubles[k], double(sum - std::floor(sum)), 2e-15);
    }
    std::vector<float> mapped = floats.draw<float>(300, -1, 3);
    for (int k = 0; k < 300; ++k) ASSERT_EQ(mapped[k], float(4 * doubles[k] - 1));
  }
}

TEST(WH, ReducesSeeds) {
  EXPECT_EQ(state_words(Stream(BRNG_WH, {16770647 + 5}), 4), (Words{5, 1, 1, 1}));
  EXPECT_EQ(state_words(Stream(BRNG_WH + 200, {_kiv_WH_M[200][0] + 5}), 4), (Words{5, 1, 1, 1}));
  EXPECT_EQ(Stream(BRNG_WH, {0, 16770643}).draw<u32>(2), (Words{1, 1, 1, 1, 125, 117, 127, 126}));
}

TEST(WH, HasMembersOfFullPeriod) {
  auto power = [](u64 a, u32 n, u32 m) {
    u64 result = 1;
    for (; n != 0; n >>= 1, a = a * a % m) result = n & 1 ? result * a % m : result;
    return result;
  };
  for (int member = 0; member < BRNG_WH_MEMBERS; ++member) {
    for (int c = 0; c < 4; ++c) {
      u32 m = _kiv_WH_M[member][c], a = _kiv_WH_A[member][c];
      ASSERT_EQ(_kivdWH_IM_Tab[member][c], 1.0 / m);
      // The multiplier's order is m - 1, so m is a prime too.
      ASSERT_EQ(power(a, m - 1, m), 1u) << member;
      u32 rest = m - 1;
      for (u32 p = 2; rest > 1; p = u64(p) * p < rest ? p + 1 : rest % p == 0 ? p : rest) {
        if (rest % p != 0) continue;
        ASSERT_NE(power(a, (m - 1) / p, m), 1u) << member;
        while (rest % p == 0) rest /= p;
      }
    }
  }
}
}  // namespace
