// Sobol and Niederreiter streams: their numbers beside GSL's, and every way to take them beside the definition.
#include <bit>
#include <cmath>
#include <random>

#include "core_controls.h"
#include "qor/kiv_engines.h"
#include "random/stream.h"

namespace {
const u32 families[] = {BRNG_SOBOL, BRNG_NIEDERR};

u32 dimension(const Stream& stream) { return reinterpret_cast<const u32*>(stream.state + 1)[1]; }

u64 hash(const std::vector<double>& r) {
  u64 h = 0;
  for (double u : r) h = (h ^ u64(u * 0x1p32)) * 0x100000001b3;
  return h;
}

// The hashes are those of GSL 2.7.1's sequences. 100,000 points take 17 direction numbers of each dimension.
TEST(QuasiRandom, DeliversGslsPoints) {
  EXPECT_EQ(hash(Stream(BRNG_SOBOL, {40}).draw<double>(40 * 100000)), 0x88fec0f31fbd0000);
  EXPECT_EQ(hash(Stream(BRNG_NIEDERR, {12}).draw<double>(12 * 100000)), 0x0e267bbeefdb0e00u);
}

TEST(QuasiRandom, HasTheFirstIrreduciblePolynomials) {
  EXPECT_TRUE(std::is_sorted(uNiederrIrredPoly.begin(), uNiederrIrredPoly.end()));
  EXPECT_EQ(uNiederrIrredPoly.back(), 3047u);
  const int members[] = {2, 1, 2, 3, 6, 9, 18, 30, 56, 99};  // of degrees 1 to 10
  for (int e = 1; e <= 10; ++e) {
    EXPECT_EQ(std::count(iNiederrIrredPolyDeg.begin(), iNiederrIrredPolyDeg.end(), e), members[e - 1]);
  }
}

// A polynomial of degree e puts one of any 2^e points, from a multiple of 2^e on, into each interval of 2^-e.
TEST(QuasiRandom, SpreadsEveryNiederreiterDimension) {
  Stream stream(BRNG_NIEDERR, {318});
  ASSERT_EQ(__kivSkipAheadStream(stream.state, 318 * 2047), 0);
  std::vector<u32> r = stream.draw<u32>(318 * 2048);
  for (int d = 0; d < 318; ++d) {
    int e = iNiederrIrredPolyDeg[d];
    std::vector<bool> hit(1 << e);
    for (int i = 0; i < 1 << e; ++i) hit[r[i * 318 + d] >> (32 - e)] = true;
    EXPECT_EQ(std::count(hit.begin(), hit.end(), true), 1 << e) << d;
  }
}

// Direction numbers of one's own, and what follows from them.
struct Sequence {
  u32 dimen;
  std::vector<u32> params = {dimen, QRNG_USER_PARAMS, QRNG_DIRECTIONS};

  explicit Sequence(u32 dimen) : dimen(dimen) {
    std::mt19937 random(dimen);
    for (u32 i = 0; i < 32 * dimen; ++i) params.push_back(random());
  }
  // Component k of all, counted from point 0.
  u32 word(u64 k) const {
    u32 i = u32(k / dimen), x = 0;
    for (u32 gray = i ^ i >> 1; gray; gray &= gray - 1) x ^= params[3 + k % dimen * 32 + std::countr_zero(gray)];
    return x;
  }
  template <class T> T value(u64 k, T a, T b, int bits) const {
    if constexpr (std::is_same_v<T, u32>) return word(k);
    return T(std::fma(T(word(k) >> (32 - bits)), T(std::ldexp(double(b) - a, -bits)), a));
  }
  // Numbers have 31 bits, but 32 in the whole points of a threaded call.
  template <class T> void expect_next(Stream& stream, u64* k, int n, bool threaded = false) const {
    const u64 first_whole = (*k + dimen - 1) / dimen, end_whole = (*k + n) / dimen;
    const T a = T(0x1p-10), b = 3;  // so small that floats show the last bit of small words
    for (T r : stream.draw<T>(n, a, b)) {
      const int bits = threaded && first_whole <= *k / dimen && *k / dimen < end_whole ? 32 : 31;
      ASSERT_EQ(r, value(*k, a, b, bits)) << "component " << *k % dimen << " of point " << *k / dimen;
      ++*k;
    }
  }
};

TEST(QuasiRandom, DeliversPointsByDefinitionHoweverTheyAreTaken) {
  std::mt19937 random(3);
  for (u32 family : families) {
    for (u32 dimen : {1, 2, 3, 5, 10, 15, 16, 23, 41, 319}) {
      Sequence sequence(dimen);
      Stream stream(family, sequence.params);
      ASSERT_EQ(stream.status, 0);
      SCOPED_TRACE(testing::Message() << dimen << " dimensions");
      u64 k = dimen;
      for (int call = 0; call < 60; ++call) {
        int n = random() % (call % 2 ? 2 * dimen + 2 : 200 * std::min(dimen, 40u));
        switch (random() % 4) {
          case 0:
            sequence.expect_next<u32>(stream, &k, n);
            break;
          case 1:
            sequence.expect_next<float>(stream, &k, n);
            break;
          case 2:
            sequence.expect_next<double>(stream, &k, n);
            break;
          case 3:
            u64 count = random() % 2 ? n : random() * u64(dimen) / 128;
            ASSERT_EQ(__kivSkipAheadStream(stream.state, count), 0);
            k += count;
        }
        if (HasFatalFailure()) return;
      }
    }
  }
}

TEST(QuasiRandom, SelectsDimensions) {
  for (u32 family : families) {
    for (u32 dimen : {3, 400}) {
      Sequence sequence(dimen);
      Stream stream(family, sequence.params);
      auto select = [&](u32 k) { return __kivLeapfrogStream(stream.state, k, QRNG_SELECT_DIMENSION); };
      auto expect_from = [&](u32 point, u32 k) {
        for (u32 word : stream.draw<u32>(300)) ASSERT_EQ(word, sequence.word(u64(point++) * dimen + k));
      };
      EXPECT_EQ(select(dimen), KIV_ERR_NO_LEAPFROG);
      EXPECT_EQ(__kivLeapfrogStream(stream.state, 0, 2), KIV_ERR_NO_LEAPFROG);
      stream.draw<u32>(2);
      Stream other(stream);
      ASSERT_EQ(__kivLeapfrogStream(other.state, 2, QRNG_SELECT_DIMENSION), 0);
      EXPECT_EQ(other.draw<u32>(1)[0], sequence.word(dimen + 2));  // not delivered yet: of the same point

      ASSERT_EQ(select(0), 0);
      expect_from(2, 0);
      ASSERT_EQ(select(0), 0);
      expect_from(302, 0);
      ASSERT_EQ(select(2), 0);
      expect_from(603, 2);
      ASSERT_EQ(__kivSkipAheadStream(stream.state, 5 * dimen), 0);  // always counts all dimensions
      expect_from(908, 2);
    }
  }
}

TEST(QuasiRandom, DependsOnThreadsOnlyForTheLastBit) {
  struct {
    u32 dimen;
    int points;
  } cases[] = {{1000, 100}, {2500, 40}, {33000, 1}};
  core_shuffle_items(1);
  for (auto [dimen, points] : cases) {
    Sequence sequence(dimen);
    Stream stream(BRNG_SOBOL, sequence.params);
    stream.draw<u32>(7);
    for (const char* hidden : {"", "qor_kiv_serv_threader_get_num_threads_limit", "qor_kiv_serv_threader_for"}) {
      core_hide_routine(hidden);
      for (int threads : {1, 4}) {
        core_set_threads(threads);
        Stream copy(stream);
        u64 k = dimen + 7;
        const bool threaded = threads > 1 && !*hidden;
        sequence.expect_next<double>(copy, &k, dimen * (points + 1), threaded);
        sequence.expect_next<float>(copy, &k, dimen * (points + 1) + 1, threaded);
        sequence.expect_next<u32>(copy, &k, dimen * (points + 1), threaded);
        if (HasFatalFailure()) return;
      }
      core_hide_routine(nullptr);
    }
  }
  core_set_threads(0);
  core_shuffle_items(0);
}

TEST(QuasiRandom, EndsWithTheLastPoint) {
  for (u32 dimen : {1, 3}) {
    Sequence sequence(dimen);
    Stream stream(BRNG_SOBOL, sequence.params);
    u64 k = 0xFFFFFFFF - u64(1000);
    ASSERT_EQ(__kivSkipAheadStream(stream.state, (k - 1) * dimen), 0);
    k *= dimen;
    Stream skipped(stream);  // to the last point, and not beyond
    EXPECT_EQ(__kivSkipAheadStream(skipped.state, 1000 * dimen), KIV_ERR_NO_SKIPAHEAD);
    ASSERT_EQ(__kivSkipAheadStream(skipped.state, 999 * dimen), 0);
    EXPECT_EQ(skipped.draw<u32>(1)[0], sequence.word(k + 999 * dimen));
    u32 r;
    EXPECT_EQ(__kiviBRngSobol(stream.state, 1001, &r), KIV_ERR_QRNG_EXHAUSTED);
    sequence.expect_next<u32>(stream, &k, 1000);
    EXPECT_EQ(__kivSkipAheadStream(stream.state, 1000 * dimen), KIV_ERR_NO_SKIPAHEAD);
    EXPECT_EQ(__kivSkipAheadStream(stream.state, ~u64(0)), KIV_ERR_NO_SKIPAHEAD);
    if (dimen > 1) continue;
    EXPECT_EQ(__kiviBRngSobol(stream.state, 1, &r), KIV_ERR_QRNG_EXHAUSTED);
    EXPECT_EQ(__kiviBRngSobol(stream.state, 0, &r), 0);
  }
}

TEST(QuasiRandom, ReadsItsParameters) {
  const std::vector<u32> sobol = {0x3, 0x7, 0xB}, initial = {1, 9, 9, 1, 1, 9, 1, 3, 7}, all = {2, 3, 7, 11};
  auto join = [](std::vector<u32> start, const std::vector<u32>& a, const std::vector<u32>& b = {}) {
    start.insert(start.end(), a.begin(), a.end());
    start.insert(start.end(), b.begin(), b.end());
    return start;
  };
  std::vector<u32> with_size = join({3}, initial);
  struct {
    const char* what;
    u32 family;
    std::vector<u32> params;
    u32 dimen;
    int chunks;
  } cases[] = {
      {"nothing", BRNG_SOBOL, {}, 1, 0},
      {"the dimension", BRNG_SOBOL, {40}, 40, 0},
      {"too many", BRNG_SOBOL, {41}, 1, 0},
      {"a negative dimension", BRNG_SOBOL, {~4u, 1, 4, 0}, 1, 0},
      {"polynomials", BRNG_SOBOL, join({4, 1, 1}, sobol), 4, 0},
      {"a polynomial missing", BRNG_SOBOL, {7, 1, 1, 3, 7, 11, 13, 19}, 7, 0},
      {"initial numbers", BRNG_SOBOL, join({4, 1, 2}, with_size), 4, 0},
      {"both", BRNG_SOBOL, join({4, 1, 3}, sobol, with_size), 4, 2},
      {"both from dimension 0", BRNG_SOBOL, join({3, 1, 11}, sobol, with_size), 3, 2},
      {"a number missing", BRNG_SOBOL, join({3, 1, 11}, sobol, {3, 1, 9, 9, 1, 1, 9, 1, 3}), 3, 0},
      {"more numbers than can be", BRNG_SOBOL, join({3, 1, 11}, sobol, {~0u, 1}), 3, 0},
      {"an unknown format", BRNG_SOBOL, {4, 1, 7, 0}, 4, 0},
      {"the dimension", BRNG_NIEDERR, {318}, 318, 0},
      {"too many", BRNG_NIEDERR, {319}, 1, 0},
      {"polynomials", BRNG_NIEDERR, join({4, 1, 1}, all), 4, 0},
      {"a polynomial missing", BRNG_NIEDERR, {4, 1, 1, 2, 3, 7}, 4, 0},
      {"Sobol's format", BRNG_NIEDERR, join({4, 1, 3}, sobol, with_size), 4, 0},
  };
  for (auto& c : cases) {
    SCOPED_TRACE(c.what);
    const u32 shift = c.chunks && c.params[2] == 11;  // this format has no fixed first dimension
    Stream stream(c.family, c.params), built_in(c.family, {c.dimen + shift});
    ASSERT_EQ(stream.status, 0);
    EXPECT_EQ(dimension(stream), c.dimen);
    EXPECT_EQ(__kivGetNumChunks(stream.state), c.chunks);
    std::vector<u32> r = stream.draw<u32>(300 * c.dimen), expected = built_in.draw<u32>(300 * (c.dimen + shift));
    for (u32 i = 0; i < 300; ++i) {
      for (u32 d = 0; d < c.dimen; ++d) {
        ASSERT_EQ(r[i * c.dimen + d], expected[i * (c.dimen + shift) + d + shift]) << i << ' ' << d;
      }
    }
  }
}

TEST(QuasiRandom, RefusesPolynomialsWithoutTheirNumbers) {
  const std::pair<u32, std::vector<u32>> cases[] = {
      {BRNG_SOBOL, {2, 1, 1, 0x203}},     // of degree 9; 8 numbers are built in
      {BRNG_SOBOL, {2, 1, 1, 1}},         // of degree 0
      {BRNG_SOBOL, {3, 1, 2, 1, 1, 1}},   // one number for degree 2
      {BRNG_SOBOL, {2, 1, 3, 7, 1, 1}},   // likewise
      {BRNG_SOBOL, {1, 1, 11, 0, 1, 1}},  // 0 has no degree
      {BRNG_NIEDERR, {3, 1, 1, 2, 1, 7}},
  };
  for (auto& [family, params] : cases) EXPECT_EQ(Stream(family, params).status, KIV_ERR_BAD_ARGUMENT);
}

TEST(QuasiRandom, TellsThatMemoryIsShort) {
  const i64 blocks = core_live_blocks();
  for (u32 family : families) {
    Sequence sequence(400);
    int allocation = 2;  // the first makes the stream
    for (int status = KIV_ERR_NO_MEMORY; status != 0; ++allocation) {
      core_fail_allocation(allocation);
      status = Stream(family, sequence.params).status;
      ASSERT_TRUE(status == 0 || status == KIV_ERR_NO_MEMORY);
    }
    core_fail_allocation(0);
    EXPECT_EQ(allocation, family == BRNG_SOBOL ? 7 : 5);
  }
  std::vector<u32> params(17000003, 2);  // more than a chunk can hold
  params[0] = 17000000;
  params[1] = params[2] = 1;
  EXPECT_EQ(Stream(BRNG_NIEDERR, params).status, KIV_ERR_NO_MEMORY);
  EXPECT_EQ(core_live_blocks(), blocks);
}

TEST(QuasiRandom, LoadsOnlyStatesThatFit) {
  constexpr int dimen = 6, selected = 7, pending = 8, end = 0;  // words of an image
  struct {
    u32 family, dimen;
    int word;
    u32 value;
    bool loads;
  } cases[] = {
      {BRNG_SOBOL, 40, end, 0x474E5202, true}, {BRNG_SOBOL, 40, dimen, 0, false},
      {BRNG_SOBOL, 40, dimen, 41, false},      {BRNG_SOBOL, 40, selected, 39, true},
      {BRNG_SOBOL, 40, selected, 40, false},   {BRNG_SOBOL, 40, pending, 40, false},
      {BRNG_SOBOL, 50, end, 0x474E5202, true}, {BRNG_SOBOL, 50, dimen, 49, false},
      {BRNG_NIEDERR, 318, dimen, 319, false},  {BRNG_NIEDERR, 400, end, 0x474E5202, true},
      {BRNG_NIEDERR, 400, dimen, 401, false},
  };
  for (auto& c : cases) {
    Stream stream(c.family, Sequence(c.dimen).params), loaded;
    stream.draw<u32>(5);
    std::vector<u32> image(__kivGetStreamSize(stream.state) / 4);
    __kivSaveStreamM(stream.state, image.data());
    image[c.word] = c.value;
    loaded.status = __kivLoadStreamM(&loaded.state, image.data());
    EXPECT_EQ(loaded.status, c.loads ? 0 : KIV_ERR_MEMORY_IMAGE) << c.dimen << ' ' << c.word << ' ' << c.value;
    if (c.loads && c.word == end) {
      EXPECT_EQ(loaded.draw<u32>(3000), stream.draw<u32>(3000));
    }
  }
}
}  // namespace
