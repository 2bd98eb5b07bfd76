// MT19937, MT2203 and SFMT19937 beside the standard library's engines, and the jumps of linear generators.
#include <bit>
#include <bitset>
#include <ext/random>
#include <numeric>
#include <random>
#include <set>
#include <sstream>

#include "core_controls.h"
#include "random/stream.h"
#include "random/streams/skip_ahead.h"
#include "random/streams/twister.h"

namespace {
const std::vector<u32> key = {0x1234, 0x5678, 0x9abc, 0xdef0};

// The standard engine in the state of a freshly seeded stream.
template <class Engine> Engine engine_like(const Stream& stream, int words) {
  // The standard engines read their state as text: the words, then the position. The position
  // equal to words says that the block is used up, so the first call makes a new one. That fits
  // only a stream that hasn't drawn yet.
  std::stringstream text;
  // The generator's words follow directly after the common StreamState.
  auto* word = reinterpret_cast<const u32*>(stream.state + 1);
  for (int i = 0; i < words; ++i) text << word[i] << ' ';
  text << words;
  Engine engine;
  text >> engine;
  EXPECT_FALSE(text.fail());
  return engine;
}

template <class Engine> void expect_sequence_of(u32 id, int words) {
  Stream stream(id, key);
  ASSERT_EQ(stream.status, 0);
  auto engine = engine_like<Engine>(stream, words);
  // 5000 words run through several blocks of either state size, 624 or 69 words.
  for (u32 word : stream.draw<u32>(5000)) ASSERT_EQ(word, engine());
}

template <u32 a, u32 b, u32 c>
using Mt2203 = std::mersenne_twister_engine<u32, 32, 69, 34, 5, a, 12, ~0u, 7, b, 15, c, 18, 1812433253>;

// For MT2203 the first and the last of the 6024 members stand for the family, each with its own
// parameters.
TEST(MersenneTwister, DeliversTheStandardSequences) {
  expect_sequence_of<std::mt19937>(BRNG_MT19937, 624);
  expect_sequence_of<__gnu_cxx::sfmt19937>(BRNG_SFMT19937, 624);
  expect_sequence_of<Mt2203<0xaf81055f, 0xdd7eef80, 0xefd78000>>(BRNG_MT2203, 69);
  expect_sequence_of<Mt2203<0xe8761d4b, 0x72967680, 0xefeb0000>>(BRNG_MT2203 + 6023, 69);
}

TEST(MersenneTwister, SeedsAsPublished) {
  using Words = std::vector<u32>;
  EXPECT_EQ(Stream(BRNG_MT19937, {0x123, 0x234, 0x345, 0x456}).draw<u32>(5),
            (Words{1067595299, 955945823, 477289528, 4107218783, 4228976476}));
  EXPECT_EQ(Stream(BRNG_SFMT19937, key).draw<u32>(3), (Words{2920711183, 3885745737, 3501893680}));
  Words long_key(1000);  // more words than a state has
  std::iota(long_key.begin(), long_key.end(), 1);
  EXPECT_EQ(Stream(BRNG_MT19937, long_key).draw<u32>(3), (Words{54400238, 1485006970, 2700842289}));
  EXPECT_EQ(Stream(BRNG_SFMT19937, long_key).draw<u32>(3), (Words{920945170, 1012780389, 3026059089}));
  // An empty key must act like the single word 1.
  for (u32 id : {BRNG_MT19937, BRNG_MT2203, BRNG_SFMT19937})
    EXPECT_EQ(Stream(id, {}).draw<u32>(700), Stream(id, {1}).draw<u32>(700));
}

TEST(MersenneTwister, MapsWordsToTheRange) {
  for (u32 id : {BRNG_MT19937, BRNG_MT2203, BRNG_SFMT19937}) {
    // SFMT19937's words are read as signed, so 0x80000000 gives the lower end and 0 the middle.
    // Flipping the top bit brings them to the unsigned order: 0 becomes 0x80000000 and thus 0.5.
    u32 zero = id == BRNG_SFMT19937 ? 0x80000000 : 0;  // the word that gives the lower end
    Stream stream(id, key);
    // Each draw is made from a fresh copy, so that words, doubles and floats come from the same
    // places.
    std::vector<u32> words = Stream(stream).draw<u32>(3000);
    std::vector<double> doubles = Stream(stream).draw<double>(3000);
    std::vector<float> floats = Stream(stream).draw<float>(3000, 0, 4);
    for (int i = 0; i < 3000; ++i) {
      double unit = (words[i] ^ zero) * 0x1p-32;
      ASSERT_EQ(doubles[i], unit);
      // Floats between 2 and 4 lie 2^-22 apart, which is the error allowed here. Without the
      // flipped bit the float must even be the exact value rounded once.
      ASSERT_NEAR(floats[i], 4 * unit, 0x1p-22);
      if (zero == 0) {
        ASSERT_EQ(floats[i], float(4 * unit));
      }
    }
  }
}

TEST(MersenneTwister, JumpsAsFarAsItWouldHaveDrawn) {
  for (u32 id : {BRNG_MT19937, BRNG_SFMT19937}) {
    for (int drawn : {0, 2, 625}) {
      // The counts lie on both sides of 19968, which is 624 * 32, and of 2^21, and are still small
      // enough to be drawn one by one for comparison.
      for (u64 count : {19967, 19968, 100001, 0x1fffff, 0x200000, 2100003}) {
        Stream skipped(id, key), stepped(id, key);
        skipped.draw<u32>(drawn);
        ASSERT_EQ(__kivSkipAheadStream(skipped.state, count), 0);
        stepped.draw<u32>(drawn);
        stepped.draw<u32>(int(count));
        if (id == BRNG_SFMT19937) {  // a jump of MT19937 leaves other bits where no number depends on them
          ASSERT_EQ(skipped.image(), stepped.image()) << drawn << " then " << count;
        }
        // 700 words go beyond the current block, so the state is compared through the next
        // recurrence too.
        ASSERT_EQ(skipped.draw<u32>(700), stepped.draw<u32>(700)) << drawn << " then " << count;
      }
    }
  }
}

TEST(MersenneTwister, AddsUpLongJumps) {
  for (u32 id : {BRNG_MT19937, BRNG_SFMT19937}) {
    for (u64 first : {u64(3), u64(1) << 40, (u64(1) << 62) - 20000}) {
      // The largest sum is 2^64 - 7655, so first + second never wraps around.
      u64 second = (u64(3) << 62) + 12345;
      Stream once(id, key), twice(id, key);
      ASSERT_EQ(__kivSkipAheadStream(once.state, first + second), 0);
      ASSERT_EQ(__kivSkipAheadStream(twice.state, first), 0);
      ASSERT_EQ(__kivSkipAheadStream(twice.state, second), 0);
      ASSERT_EQ(once.draw<u32>(700), twice.draw<u32>(700)) << first;
    }
  }
}

// A jump that fails doesn't leave the stream where it was: after 5 words it goes on at word 624,
// the start of the next block. Either of the jump's first two allocations may be the one that
// fails.
TEST(MersenneTwister, StandsAtTheNextBlockWhenAJumpLacksMemory) {
  for (u32 id : {BRNG_MT19937, BRNG_SFMT19937}) {
    i64 blocks = core_live_blocks();
    for (int allocation : {1, 2}) {
      Stream stream(id, key), next_block(id, key);
      stream.draw<u32>(5);
      next_block.draw<u32>(624);
      core_fail_allocation(allocation);
      EXPECT_EQ(__kivSkipAheadStream(stream.state, 1ull << 40), KIV_ERR_NO_MEMORY);
      core_fail_allocation(0);
      EXPECT_EQ(stream.draw<u32>(700), next_block.draw<u32>(700));
    }
    EXPECT_EQ(core_live_blocks(), blocks);
  }
}

// x[t + 250] = x[t + 103] ^ x[t], whose polynomial is x^250 + x^103 + 1.
struct ShiftRegister : StreamState {
  u32 state_vector[250];
  i32 idx;

  static void step(StreamState* work) {
    auto& s = static_cast<ShiftRegister&>(*work);
    // idx marks the oldest word, x[t]. It is overwritten with x[t + 250], the newest, and idx
    // moves on to what is then the oldest.
    s.state_vector[s.idx] ^= s.state_vector[(s.idx + 103) % 250];
    s.idx = (s.idx + 1) % 250;
  }
};

TEST(LinearGenerators, SkipByHornersSchemeAndWithAWindow) {
  // The exponents are in ascending order, from the constant term to the degree, like those given
  // to __kivPolyRem below. A remainder has up to 250 bits, for which the 8 words of 32 are enough.
  constexpr u32 exponents[] = {0, 103, 250};
  using Ring = ::Ring<ShiftRegister>;
  const LinearGenerator generator = {.process_idx = [](StreamState*, u64*, u32*) { return 1; },
                                     .zero_state = Ring::_ZeroState,
                                     .copy_state1 = Ring::_CopyState1,
                                     .add_state = Ring::_AddState,
                                     .update_s = ShiftRegister::step,
                                     .copy_state2 = Ring::_CopyState2,
                                     .rem_words = 8,
                                     .degree = 250,
                                     .state_size = sizeof(ShiftRegister),
                                     .poly_terms = 3,
                                     .poly = exponents};
  ShiftRegister start{};
  std::iota(start.state_vector, start.state_vector + 250, 12345);
  // Below the degree, at it and far above it, since x^count needs no reduction while count is less
  // than 250.
  for (int count : {1, 249, 250, 12345}) {
    ShiftRegister stepped = start, expected;
    for (int i = 0; i < count; ++i) ShiftRegister::step(&stepped);
    // After 12345 steps idx is 95, so the array no longer begins with the oldest word. The
    // comparison therefore uses the copy made by _CopyState2, not the stepped array itself.
    Ring::_CopyState2(&expected, &stepped);
    for (auto* skip : {__kiv_SkipAheadHorner, __kiv_SkipAheadSWin}) {
      ShiftRegister skipped = start;
      ASSERT_EQ(skip(&skipped, &generator, count), 0);
      EXPECT_TRUE(std::ranges::equal(skipped.state_vector, expected.state_vector)) << count;
    }
  }
}

// x^n mod p, a bit at a time.
using Polynomial = std::bitset<20033>;
// Squares for each bit of n from the top and multiplies by x where the bit is set. For n = 5,
// binary 101, r becomes x, x^2, then x^4 * x = x^5. For n = 0 the loop doesn't run and 1 is left.
Polynomial power_of_x(u64 n, const Polynomial& p, int degree) {
  Polynomial r(1);
  for (int k = std::bit_width(n) - 1; k >= 0; --k) {
    Polynomial product;
    Polynomial shifted = r;
    // Adds up r * x^i, where ^= is addition modulo 2. shifted is reduced after each step, so it
    // never has a term above the degree; p has its own top bit set, which clears the one in
    // shifted.
    for (int i = 0; i < degree; ++i) {
      if (r[i]) product ^= shifted;
      shifted <<= 1;
      if (shifted[degree]) shifted ^= p;
    }
    r = product;
    if (n >> k & 1) {
      r <<= 1;
      if (r[degree]) r ^= p;
    }
  }
  return r;
}

TEST(MersenneTwister, TakesRemaindersOfPolynomials) {
  const std::vector<std::vector<u32>> polynomials = {{0, 1},
                                                     {0, 1, 3},
                                                     {0, 62, 63},
                                                     {0, 3, 64},
                                                     {0, 1, 2, 5, 63, 64, 500, 699, 700},
                                                     {std::begin(_kiv_mt19937_poly), std::end(_kiv_mt19937_poly)},
                                                     {std::begin(_kiv_sfmt19937_poly), std::end(_kiv_sfmt19937_poly)}};
  for (auto& exponents : polynomials) {
    int degree = exponents.back(), words = degree / 32 + 1;
    Polynomial p;
    for (u32 e : exponents) p.set(e);
    std::vector<u64> counts = {0, u64(degree) - 1, u64(degree), u64(degree) + 1, 123456789012345, ~0ull};
    // The reference squares bit by bit, which takes long for the twisters' degrees, so these get
    // two exponents only.
    if (degree > 1000) counts = {u64(degree), 0x9e3779b9};
    for (u64 n : counts) {
      std::vector<u32> r(2 * words);
      ASSERT_EQ(__kivPolyRem(n, degree, int(exponents.size()), exponents.data(), words, r.data()), 0);
      Polynomial expected = power_of_x(n, p, degree), found;
      // Only the bits below the degree belong to the remainder.
      for (int i = 0; i < degree; ++i) found[i] = r[i / 32] >> (i % 32) & 1;
      EXPECT_EQ(found, expected) << "x^" << n << " modulo degree " << degree;
    }
  }
}

TEST(MersenneTwister, HasMembersThatDiffer) {
  std::set<u32> low_halves;
  for (const TwisterParameters& member : _kiv_mt2203_table) {
    EXPECT_TRUE(member.matrix_a >> 31);
    // MT19937-style tempering applies this mask to a word shifted left by 7, whose lowest seven
    // bits are zero anyway.
    EXPECT_EQ(member.mask_b & 0x7f, 0u);
    low_halves.insert(member.matrix_a & 0xffff);
  }
  // As many different lower halves as members: no two share the low 16 bits of matrix_a.
  EXPECT_EQ(low_halves.size(), 6024u);
}
}  // namespace
