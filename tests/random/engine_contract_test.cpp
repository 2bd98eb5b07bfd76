// What every engine owes its callers, whatever its numbers are: one sequence however it is cut into calls, skips and
// splits that agree with drawing, copies that continue alike, and the right refusals.
#include <random>

#include "qor/kiv_distributions.h"
#include "random/stream.h"

namespace {
// Bits that are combined in Family::supports; the tests use them to choose between checking a
// method and expecting its refusal.
enum Support { leapfrog = 1, skip = 2, skip_ex = 4 };

struct Family {
  const char* name;
  u32 id;
  int supports;
  std::vector<u32> seeds = {12345, 67, 890, 1234567, 5, 99};
  bool raw_moves_reals = true;  // false: raw words have a position of their own
};

const Family families[] = {
    {"MCG31M1", BRNG_MCG31M1, leapfrog | skip, {777}, false},
    {"R250", BRNG_R250, 0},
    {"MRG32K3A", BRNG_MRG32K3A, skip | skip_ex},
    {"MCG59", BRNG_MCG59, leapfrog | skip, {1, 2}, false},
    {"WH", BRNG_WH + 200, leapfrog | skip},
    {"Sobol", BRNG_SOBOL, skip, {1}},
    {"Niederreiter", BRNG_NIEDERR, skip, {1}},
    {"MT19937", BRNG_MT19937, skip},
    {"MT2203", BRNG_MT2203 + 1, skip},
    {"SFMT19937", BRNG_SFMT19937, skip},
    {"ARS5", BRNG_ARS5, skip | skip_ex},
    {"PHILOX4X32X10", BRNG_PHILOX4X32X10, skip | skip_ex},
};

void PrintTo(const Family& family, std::ostream* out) { *out << family.name; }

constexpr int length = 6000;

struct Sequences {
  std::vector<double> doubles;
  std::vector<float> floats;
  std::vector<u32> words;
};

// All that `stream` is going to deliver, from one call per type.
Sequences sequences(const Stream& stream, int n = length) {
  // Each type is drawn from its own copy, so all three sequences start at the same place and
  // `stream` doesn't move.
  return {Stream(stream).draw<double>(n, -2, 5), Stream(stream).draw<float>(n, -2, 5), Stream(stream).draw<u32>(n)};
}

// The length is checked first, since std::equal would otherwise read past the end of `whole`.
template <class T> bool has(const std::vector<T>& whole, const std::vector<T>& part, std::size_t from) {
  return from + part.size() <= whole.size() && std::equal(part.begin(), part.end(), whole.begin() + from);
}

class Engine : public testing::TestWithParam<Family> {
 protected:
  Stream stream{GetParam().id, GetParam().seeds};
  // A fatal failure here keeps the test's body from running on a stream that wasn't made.
  void SetUp() override { ASSERT_EQ(stream.status, 0); }
};

TEST_P(Engine, DeliversOneSequenceHoweverItIsCut) {
  Sequences all = sequences(stream);
  std::mt19937 random(1);
  const int sizes[] = {0, 1, 2, 3, 5, 8, 15, 16, 17, 33, 69, 70, 250, 257, 623, 624, 625, 1001};
  // `type` limits the switch below: with 2, raw words are left out. Families whose raw words have
  // their own position start there, as mixed calls would not share one position.
  for (int type = GetParam().raw_moves_reals ? 3 : 2; type > 0; --type) {  // 3: mixed with raw words, 1: doubles alone
    Stream cut(stream);
    int position = 0;
    // Draws the next size and stops before a portion that would pass the end of the reference
    // sequence.
    for (int n; position + (n = sizes[random() % std::size(sizes)]) <= length; position += n) {
      bool same = true;
      switch (random() % type) {
        case 0:
          same = has(all.doubles, cut.draw<double>(n, -2, 5), position);
          break;
        case 1:
          same = has(all.floats, cut.draw<float>(n, -2, 5), position);
          break;
        case 2:
          // A number may take several raw words, so the position is scaled: with two words per
          // number, position 100 is word 200.
          same = has(all.words, cut.draw<u32>(n), std::size_t(position) * all.words.size() / length);
          break;
      }
      ASSERT_TRUE(same) << n << " values from " << position;
    }
  }
  Stream cut(stream);
  std::vector<u32> words;
  // The size goes 0, 7, 14, up to 35, then 2, 9 and so on; as 7 and 40 have no common factor, it
  // passes through every size from 0 to 39. This covers raw words for all families, also those
  // left out of the mixture.
  for (int n = 0; words.size() < all.words.size() / 2; n = (n + 7) % 40) {
    for (u32 w : cut.draw<u32>(n)) words.push_back(w);
  }
  EXPECT_TRUE(has(all.words, words, 0));
}

TEST_P(Engine, DoesNothingForANegativeCount) {
  const BrngProperties& row = brng_row(stream.state->brng_id);
  // Moves the stream off its start, so that the calls below meet a state in the middle of its
  // work.
  stream.draw<float>(3);
  const std::vector<char> before = stream.image();
  for (int n : {-1, -2, -100000000, INT32_MIN}) {  // nothing can be written through null pointers
    row.sBRng(stream.state, n, nullptr, 0, 1);
    row.dBRng(stream.state, n, nullptr, 0, 1);
    row.iBRng(stream.state, n, nullptr);
    ASSERT_EQ(stream.image(), before) << n;
  }
}

TEST_P(Engine, SkipsWhatItWouldHaveDrawn) {
  if (!(GetParam().supports & skip)) return;
  Sequences all = sequences(stream);
  for (int drawn : {0, 1, 3, 630}) {
    for (u64 count : {0, 1, 2, 3, 4, 621, 624, 2049, 5000}) {
      // The same count is given once as a single number and once as three words with zeros above
      // it; both must lead to the same place.
      for (int words : {1, 3}) {
        Stream skipped(stream);
        skipped.draw<double>(drawn);
        if (words == 1) {
          ASSERT_EQ(__kivSkipAheadStream(skipped.state, count), 0);
        } else if (GetParam().supports & skip_ex) {
          u64 long_count[] = {count, 0, 0};
          ASSERT_EQ(__kivSkipAheadStreamEx(skipped.state, words, long_count), 0);
        } else {
          continue;
        }
        // Doubles were drawn before the skip, so the position is simply the sum of both counts.
        ASSERT_TRUE(has(all.doubles, skipped.draw<double>(100, -2, 5), drawn + count)) << drawn << " then " << count;
      }
    }
  }
}

// The parts are streams like others: they can be split again, skip and be saved.
TEST_P(Engine, SplitsIntoInterleavedStreams) {
  if (!(GetParam().supports & leapfrog)) return;
  // Enough for the furthest look below: 2 + 3 + 24 + 6 * 99 = 623.
  Sequences all = sequences(stream, 700);
  const std::size_t size = all.words.size() / 700;
  auto expect_every = [&](int step, int from, const Stream& part) {
    std::vector<u32> words = Stream(part).draw<u32>(100);
    std::vector<double> doubles = Stream(part).draw<double>(100, -2, 5);
    for (int i = 0; i < 100; ++i) {
      const int at = from + step * i;
      ASSERT_EQ(doubles[i], all.doubles[at]) << step;
      for (std::size_t w = 0; w < size; ++w) ASSERT_EQ(words[i * size + w], all.words[at * size + w]) << step;
    }
  };
  for (int k = 0; k < 3; ++k) {
    Stream part(stream);
    ASSERT_EQ(__kivLeapfrogStream(part.state, k, 3), 0);
    expect_every(3, k, part);
    // Splitting part k of 3 again, as part 1 of 2, takes every second of its numbers from the
    // second on: k + 3, k + 9, k + 15.
    ASSERT_EQ(__kivLeapfrogStream(part.state, 1, 2), 0);
    expect_every(6, k + 3, part);
    // A skip counts in the part's own numbers, so 4 of them are 4 * 6 = 24 in the original
    // sequence.
    ASSERT_EQ(__kivSkipAheadStream(part.state, 4), 0);
    expect_every(6, k + 3 + 4 * 6, part);
    part.replace(true);
    expect_every(6, k + 3 + 4 * 6, part);
  }
}

TEST_P(Engine, ContinuesInACopy) {
  stream.draw<float>(11);
  Stream copy(stream), other(GetParam().id, {1});
  auto draw_gaussian = [](const Stream& from) {
    double r;
    EXPECT_EQ(_kivdRngGaussian(GaussianBoxMuller2, from.state, 1, &r, 0, 1), 0);
    return r;
  };
  draw_gaussian(other);  // the pair's other number, which it keeps, must not survive
  ASSERT_EQ(__kivCopyStreamState(other.state, stream.state), 0);
  ASSERT_EQ(__kivCopyStreamState(other.state, other.state), 0);  // changes nothing
  // Both draws use temporary copies, so the two streams keep their place for the comparison that
  // follows.
  EXPECT_EQ(draw_gaussian(Stream(other)), draw_gaussian(Stream(stream)));
  std::vector<double> expected = stream.draw<double>(700);
  EXPECT_EQ(copy.draw<double>(700), expected);
  EXPECT_EQ(other.draw<double>(700), expected);
}

TEST_P(Engine, RefusesMethodsItLacks) {
  InitStreamFn* init = brng_row(stream.state->brng_id).InitStream;
  u64 params[3] = {2, 0, 0};
  Sequences before = sequences(stream, 20);
  // Calls the engine's own entry directly, so the refusal has to come from the engine and not from
  // a check in the public functions.
  auto call = [&](int method) { return init(method, stream.state, 2, reinterpret_cast<const u32*>(params)); };
  // Only methods that the family lacks are called, since a supported one would move the stream and
  // spoil the last comparison.
  if (!(GetParam().supports & leapfrog)) {
    EXPECT_EQ(call(InitLeapfrog), KIV_ERR_NO_LEAPFROG);
  }
  if (!(GetParam().supports & skip)) {
    EXPECT_EQ(call(InitSkipAhead), KIV_ERR_NO_SKIPAHEAD);
  }
  if (!(GetParam().supports & skip_ex)) {
    EXPECT_EQ(call(InitSkipAheadEx), KIV_ERR_NO_SKIPAHEAD_EX);
  }
  EXPECT_EQ(call(4), KIV_ERR_BAD_METHOD);
  EXPECT_EQ(call(-1), KIV_ERR_BAD_METHOD);
  // A refusal must leave the stream where it was.
  EXPECT_EQ(sequences(stream, 20).doubles, before.doubles);
}

INSTANTIATE_TEST_SUITE_P(Registry, Engine, testing::ValuesIn(families),
                         [](const testing::TestParamInfo<Family>& info) { return std::string(info.param.name); });
}  // namespace
