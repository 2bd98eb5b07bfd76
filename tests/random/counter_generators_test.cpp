// PHILOX4X32X10 and ARS5 beside their published blocks.
#include <cstring>

#include "random/stream.h"
#include "random/streams/ars5.h"

namespace {
using Words = std::vector<u32>;

TEST(Philox, DeliversThePublishedBlocks) {
  struct {
    // Two key words come first, then the four words of the counter. An empty list stands for zeros
    // in all six.
    Words key_and_counter, block;
  } cases[] = {
      {{}, {0x6627e8d5, 0xe169c58d, 0xbc57ac4c, 0x9b00dbd8}},
      {Words(6, ~0u), {0x408f276d, 0x41c83b0e, 0xa20bc7c6, 0x6d5451fd}},
      {{0xa4093822, 0x299f31d0, 0x243f6a88, 0x85a308d3, 0x13198a2e, 0x03707344},
       {0xd16cfe09, 0x94fdcceb, 0x5001e420, 0x24126ea1}},
  };
  for (auto& c : cases) EXPECT_EQ(Stream(BRNG_PHILOX4X32X10, c.key_and_counter).draw<u32>(4), c.block);
  // The last of 10000 words belongs to block 2500, so this also depends on the counter's steps.
  EXPECT_EQ(Stream(BRNG_PHILOX4X32X10, {20111115}).draw<u32>(10000).back(), 1955073260u);
}

AES_INSTRUCTIONS Words seven_rounds_of_one() {
  Words block(4);
  __m128i one = _mm_set_epi64x(0, 1), x = ars_block<7>(one, one);
  std::memcpy(block.data(), &x, sizeof x);
  return block;
}

TEST(ARS5, DeliversThePublishedBlocks) {
  EXPECT_EQ(seven_rounds_of_one(), (Words{0x3523162b, 0xdc14d20c, 0x79184077, 0x72184193}));
  EXPECT_EQ(Stream(BRNG_ARS5, {}).draw<u32>(4), (Words{0x7ecce06f, 0x7cdc3bca, 0x15513c87, 0x29d24c9b}));
}

class CounterGenerator : public testing::TestWithParam<u32> {
 protected:
  const bool ars5 = GetParam() == BRNG_ARS5;
  // Sets where the counter begins, both in the seeds and in the state.
  const u32 key_words = ars5 ? 4 : 2;

  // The seeds are the key and then the counter, lowest word first: a low half of 2^32 - 3 becomes
  // 0xfffffffd, 0.
  Stream stream(u64 low, u64 high = 0) {
    Words seeds(key_words, 99);
    for (u64 half : {low, high}) seeds.insert(seeds.end(), {u32(half), u32(half >> 32)});
    return Stream(GetParam(), seeds);
  }
  // The generator's words follow the StreamState header: key, four counter words, then the count
  // of unread words.
  u64 counter(const Stream& s) {
    u64 low;
    std::memcpy(&low, reinterpret_cast<u32*>(s.state + 1) + key_words, sizeof low);
    return low;
  }
  u32 unread(const Stream& s) { return reinterpret_cast<u32*>(s.state + 1)[key_words + 4]; }
  bool same_state(const Stream& s, const Stream& t) {
    return std::memcmp(s.state + 1, t.state + 1, brng_row(GetParam()).state_bytes - sizeof(StreamState)) == 0;
  }
};

TEST_P(CounterGenerator, CountsOverAllFourWords) {
  for (u64 high : {u64(5), ~u64(0)}) {
    for (u64 low : {u64(0), u64(0) - 1, u64(0) - 20, u64(0) - 1000, (u64(1) << 32) - 3}) {
      Words words = stream(low, high).draw<u32>(400);
      for (u64 k = 0; k < 100; ++k) {
        // A sum smaller than low has wrapped, and the carry goes to the high half: low = 2^64 - 1
        // with k = 1 gives 0 and high + 1. With high all ones the whole counter returns to 0.
        u64 at = low + k, carried = high + (at < low);
        ASSERT_EQ(stream(at, carried).draw<u32>(4), Words(&words[4 * k], &words[4 * k] + 4)) << low << " + " << k;
      }
    }
  }
}

TEST_P(CounterGenerator, StandsWhereASkipWouldLeaveIt) {
  for (int drawn : {0, 1, 2, 4}) {
    for (int n : {0, 1, 2, 3, 4, 5, 8, 16, 17, 32, 33, 64, 100}) {
      Stream generated = stream(7), skipped = stream(7);
      generated.draw<u32>(drawn), skipped.draw<u32>(drawn);
      generated.draw<double>(n);
      // A real number uses one word, so skipping n must leave the same bytes as drawing n,
      // including the count of unread words.
      ASSERT_EQ(__kivSkipAheadStream(skipped.state, n), 0);
      ASSERT_TRUE(same_state(generated, skipped)) << drawn << " then " << n;
    }
  }
}

TEST_P(CounterGenerator, SkipsCountsOfThreeWords) {
  Stream s = stream(10);
  s.draw<u32>(2);
  ASSERT_EQ(unread(s), 2u);
  const u64 far[] = {1, 1}, around[] = {0, 0, 4, 1};  // 2^64 + 1; and the period, with a word that isn't read
  EXPECT_EQ(__kivSkipAheadStreamEx(s.state, 2, far), 0);
  // One word of the skip comes from the two unread ones. The other 2^64 are 2^62 blocks, and the
  // counter already stood at 11, past the block being read.
  EXPECT_EQ(counter(s), 11 + (u64(1) << 62));
  EXPECT_EQ(unread(s), 1u);
  Words next = Stream(s).draw<u32>(50);
  // 4 * 2^128 words are 2^128 blocks, once around the counter, so `next` must come again.
  EXPECT_EQ(__kivSkipAheadStreamEx(s.state, 4, around), 0);
  EXPECT_EQ(__kivSkipAheadStreamEx(s.state, 0, nullptr), 0);
  EXPECT_EQ(__kivSkipAheadStreamEx(s.state, -1, nullptr), 0);
  EXPECT_EQ(s.draw<u32>(50), next);

  const u64 whole[] = {0, 4}, half[] = {0, 2};  // 2^66 words are 2^64 blocks
  Stream other(s);
  EXPECT_EQ(__kivSkipAheadStreamEx(s.state, 2, whole), 0);
  for (int i = 0; i < 2; ++i) EXPECT_EQ(__kivSkipAheadStreamEx(other.state, 2, half), 0);
  EXPECT_EQ(s.draw<u32>(50), other.draw<u32>(50));
}

TEST_P(CounterGenerator, MapsWordsAroundTheMiddle) {
  Stream s = stream(1);
  Words words = Stream(s).draw<u32>(500);
  std::vector<double> doubles = Stream(s).draw<double>(500);
  std::vector<float> floats = s.draw<float>(500, -1, 3);
  for (int i = 0; i < 500; ++i) {
    // Flipping the top bit equals adding a half modulo 1: the word 0 gives 0.5 and 0x80000000
    // gives 0.
    ASSERT_EQ(doubles[i], (words[i] ^ 0x80000000) * 0x1p-32);
    // The signed word spans the width 4 around the middle 1 of [-1, 3), as 2^-32 * 4 = 2^-30.
    ASSERT_EQ(floats[i], float(i32(words[i])) * 0x1p-30f + 1);
  }
}

INSTANTIATE_TEST_SUITE_P(Engines, CounterGenerator, testing::Values(u32(BRNG_PHILOX4X32X10), u32(BRNG_ARS5)));
}  // namespace
