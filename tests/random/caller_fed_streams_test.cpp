// Streams whose numbers come from elsewhere: from the caller's callback, or from the processor.
#include <random>
#include <set>

#include "random/stream.h"

namespace {
// Fills the buffer with 0, 1, 2, ... in portions of random size.
struct Supply {
  static constexpr int size = 13;
  inline static int given, calls, answer;
  inline static std::mt19937 random;

  template <class T> static int refill(StreamState*, int* n, T* buffer, int* nmin, int* nmax, int* idx) {
    EXPECT_EQ(*n, size);
    EXPECT_EQ(*nmax, size);
    EXPECT_TRUE(*nmin >= 1 && *nmin <= size);
    EXPECT_EQ(*idx, given % size);
    ++calls;
    if (answer <= 0 || answer > size) return answer;
    int count = 1 + int(random() % answer);
    for (int i = 0; i < count; ++i) buffer[(*idx + i) % *n] = T(given++);
    return count;
  }
  static void start() {
    given = calls = 0;
    answer = size;
  }
};

template <class T> struct FedStream : Stream {
  T buffer[Supply::size];
  FedStream() {
    Supply::start();
    if constexpr (std::is_same_v<T, u32>) {
      status = __kiviNewAbstractStream(&state, Supply::size, buffer, Supply::refill<T>);
    } else if constexpr (std::is_same_v<T, double>) {
      status = __kivdNewAbstractStream(&state, Supply::size, buffer, -64, (1 << 20) - 64, Supply::refill<T>);
    } else {
      status = __kivsNewAbstractStream(&state, Supply::size, buffer, -64, (1 << 20) - 64, Supply::refill<T>);
    }
  }
};

template <class T> class AbstractStream : public testing::Test {};
using Types = testing::Types<u32, double, float>;
TYPED_TEST_SUITE(AbstractStream, Types);

TYPED_TEST(AbstractStream, DeliversTheCallersNumbersInOrder) {
  FedStream<TypeParam> stream;
  ASSERT_EQ(stream.status, 0);
  std::mt19937 random(3);
  int next = 0;
  for (int request = 0; request < 300; ++request) {
    int available = Supply::given - next, calls = Supply::calls, n = int(random() % 40);
    constexpr bool rescaled = !std::is_same_v<TypeParam, u32>;
    for (TypeParam x : stream.template draw<TypeParam>(n, 2, 2 + (4 << 20))) {
      ASSERT_EQ(x, TypeParam(rescaled ? 4 * (next + 64) + 2 : next));
      ++next;
    }
    ASSERT_EQ(Supply::calls > calls, n > available);
  }
}

TEST(AbstractStreams, RefuseBadRefillsAndStayWhereTheyWere) {
  FedStream<u32> stream;
  EXPECT_EQ(stream.draw<u32>(5)[4], 4u);
  u32 r[100];
  for (auto [answer, status] :
       {std::pair{0, KIV_ERR_REFILL_EMPTY}, {-1, KIV_ERR_REFILL_COUNT}, {Supply::size + 1, KIV_ERR_REFILL_COUNT}}) {
    Supply::answer = answer;
    EXPECT_EQ(brng_row(BRNG_IABSTRACT).iBRng(stream.state, 100, r), status);
  }
  Supply::answer = Supply::size;
  EXPECT_EQ(stream.draw<u32>(1)[0], 5u);
}

TEST(AbstractStreams, HaveOneTypeAndNoSkips) {
  FedStream<u32> words;
  FedStream<double> doubles;
  FedStream<float> floats;
  double d;
  float f;
  u32 w;
  for (auto& [stream, type] : {std::pair<Stream&, char>{words, 'i'}, {doubles, 'd'}, {floats, 's'}}) {
    const BrngProperties& row = brng_row(stream.state->brng_id);
    if (type != 'i') {
      EXPECT_EQ(row.iBRng(stream.state, 1, &w), KIV_ERR_ABSTRACT_TYPE);
    }
    if (type != 'd') {
      EXPECT_EQ(row.dBRng(stream.state, 1, &d, 0, 1), KIV_ERR_ABSTRACT_TYPE);
    }
    if (type != 's') {
      EXPECT_EQ(row.sBRng(stream.state, 1, &f, 0, 1), KIV_ERR_ABSTRACT_TYPE);
    }
    EXPECT_EQ(__kivLeapfrogStream(stream.state, 0, 2), KIV_ERR_NO_LEAPFROG);
    EXPECT_EQ(__kivSkipAheadStream(stream.state, 2), KIV_ERR_NO_SKIPAHEAD);
  }
}

TEST(TRNG, DrawsFromTheProcessor) {
  if (!__kivCPUisRDRAND()) GTEST_SKIP() << "the processor has no such numbers";
  Stream stream(BRNG_TRNG, {1});
  ASSERT_EQ(stream.status, 0);
  std::vector<u32> words = stream.draw<u32>(1001);
  EXPECT_GT(std::set<u32>(words.begin(), words.end()).size(), 990u);
  auto check = [](auto numbers) {
    double sum = 0;
    for (double x : numbers) {
      ASSERT_TRUE(x >= 2 && x <= 4);
      sum += x;
    }
    EXPECT_NEAR(sum / double(numbers.size()), 3, 0.06);  // ten deviations
  };
  check(stream.draw<double>(10001, 2, 4));
  check(stream.draw<float>(10001, 2, 4));
}

TEST(TRNG, GivesUpAfterItsLimit) {
  auto limit = [](const Stream& stream) -> u32& { return reinterpret_cast<u32*>(stream.state + 1)[1]; };
  EXPECT_EQ(limit(Stream(BRNG_TRNG, {3})), 10u);
  EXPECT_EQ(limit(Stream(BRNG_TRNG, {3, 0})), 10u);
  Stream stream(BRNG_TRNG, {3, 4});
  EXPECT_EQ(limit(stream), 4u);
  if (!__kivCPUisRDRAND()) GTEST_SKIP() << "the processor has no such numbers";
  limit(stream) = 0;
  double r;
  EXPECT_EQ(brng_row(BRNG_TRNG).dBRng(stream.state, 1, &r, 0, 1), KIV_ERR_RDRAND_RETRIES);
  EXPECT_EQ(brng_row(BRNG_TRNG).dBRng(stream.state, 0, &r, 0, 1), 0);
}
}  // namespace
