// Streams, their chunks, the table of shared data and the registry.
#include <algorithm>
#include <cstring>
#include <thread>

#include "core_controls.h"
#include "random/stream.h"

namespace {
// The block comes from the library's allocator because the chunk or table row that gets it takes
// it over. The tests do not free it themselves, and TearDown would find one left behind.
void* data_block(char content = 0) { return std::memset(qor_serv_allocate(16, 128), content, 16); }

std::vector<u32> chunk_ids(const Stream& stream) {
  std::vector<u32> ids;
  for (auto* node = stream.state->chunks; node; node = node->next) ids.push_back(node->id);
  return ids;
}

// A key without a row counts as 0, so a dropped row and one never made look the same.
int references(const u64* key) {
  RODataTableEntry* row;
  return __kivFindGlobRODataTableEntry(&row, key) == KIV_OK ? int(row->refcount) : 0;
}

// Every test leaves no memory behind.
class Streams : public testing::Test {
  i64 blocks = core_live_blocks();
  void TearDown() override { EXPECT_EQ(core_live_blocks(), blocks); }
};

TEST_F(Streams, TakeOldAndNewIdsOfTheSameGenerators) {
  // The old ids run without gaps: 4 to 276 are the members 0 to 272 of BRNG_WH, so 276 is BRNG_WH
  // + 272, and 277 and 278 are the two quasi-random families. The refused ids lie just behind the
  // last old one, behind the last member of a family, or below the first family.
  struct {
    u32 id, twin;
    int status;
  } cases[] = {
      {3, BRNG_MCG59, 0},
      {4, BRNG_WH, 0},
      {276, BRNG_WH + 272, 0},
      {277, BRNG_SOBOL, 0},
      {278, BRNG_NIEDERR, 0},
      {279, 0, KIV_ERR_INVALID_BRNG},
      {280, 0, KIV_ERR_INVALID_BRNG},
      {0x80000000, 0, KIV_ERR_INVALID_BRNG},
      {BRNG_WH + BRNG_WH_MEMBERS, 0, KIV_ERR_INVALID_BRNG},
      {BRNG_MT2203 + BRNG_MT2203_MEMBERS, 0, KIV_ERR_INVALID_BRNG},
      {0x0FFFFF, 0, KIV_ERR_INVALID_BRNG},
  };
  for (auto& c : cases) {
    BrngProperties row, twin;
    ASSERT_EQ(__kivGetBrngProperties(c.id, &row), c.status) << c.id;
    if (c.status < 0) continue;
    ASSERT_EQ(__kivGetBrngProperties(c.twin, &twin), 0);
    EXPECT_EQ(std::memcmp(&row, &twin, sizeof row), 0);
    i32 family, member, twin_member;
    __kivGetBrngBaseOffset(c.id, &family, &member);
    __kivGetBrngBaseOffset(c.twin, &family, &twin_member);
    EXPECT_EQ(member, twin_member);
  }
  EXPECT_EQ(Stream(3, {1}).state->brng_id, 3u);
  // An abstract family has a row in the registry, yet seeds alone cannot make a stream of it.
  for (u32 id : {279u, u32(BRNG_IABSTRACT), u32(BRNG_DABSTRACT) + 1}) {
    EXPECT_EQ(Stream(id, {}).status, KIV_ERR_INVALID_BRNG);
  }
}

TEST_F(Streams, RefuseBadArguments) {
  Stream stream(BRNG_MCG59, {1});
  EXPECT_EQ(__kivLeapfrogStream(stream.state, 0, -1), KIV_ERR_BAD_NSTREAMS);
  StreamState* none = nullptr;
  double buffer[4];
  auto refill = [](StreamState*, int*, double*, int*, int*, int*) { return 0; };
  EXPECT_EQ(__kivdNewAbstractStream(&none, 0, buffer, 0, 1, refill), KIV_ERR_BAD_ARGUMENT);
  EXPECT_EQ(__kivdNewAbstractStream(&none, 4, nullptr, 0, 1, refill), KIV_ERR_BAD_ARGUMENT);
  EXPECT_EQ(__kivdNewAbstractStream(&none, 4, buffer, 1, 1, refill), KIV_ERR_BAD_ARGUMENT);
  EXPECT_EQ(__kivdNewAbstractStream(&none, 4, buffer, 0, 1, nullptr), KIV_ERR_BAD_ARGUMENT);
  EXPECT_EQ(none, nullptr);
  core_fail_allocation(1);
  EXPECT_EQ(__kivNewStreamEx(&none, BRNG_MCG59, 0, nullptr), KIV_ERR_NO_MEMORY);
}

TEST_F(Streams, MayBeDeletedTwice) {
  Stream stream(BRNG_MCG59, {1});
  // The first call sets the pointer to null, and the second must take that null as nothing to do.
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(__kivDeleteStream(&stream.state), KIV_OK);
    EXPECT_EQ(stream.state, nullptr);
  }
}

TEST_F(Streams, KeepChunksInAListFromTheNewest) {
  Stream stream(BRNG_MCG59, {1});
  void* newest = nullptr;
  for (u32 id : {6, 5, 6}) {
    newest = data_block();
    __kivAddChunk(stream.state, id, nullptr, newest, 16);
  }
  // Each new chunk goes to the front. 14 is the generator's own chunk, there since the stream was
  // made, and so the last.
  EXPECT_EQ(chunk_ids(stream), (std::vector<u32>{6, 5, 6, 14}));
  EXPECT_EQ(__kivSearchChunk(stream.state, 6), newest);
  EXPECT_EQ(__kivSearchChunk(stream.state, 7), nullptr);
  // A copy walks the list from its front and puts each chunk before the one copied last, which
  // turns the order round.
  EXPECT_EQ(chunk_ids(Stream(stream)), (std::vector<u32>{14, 6, 5, 6}));
  __kivDeleteChunksById(stream.state, 6);
  EXPECT_EQ(chunk_ids(stream), (std::vector<u32>{5, 14}));
  EXPECT_EQ(__kivGetNumChunks(stream.state), 2);
}

TEST_F(Streams, CopiesWithoutMemoryHaveNoChunks) {
  Stream stream(BRNG_MCG59, {1});
  __kivAddChunk(stream.state, 1, nullptr, data_block(), 16);
  // Allocation 1 is the state itself, which has to succeed for `copy.state` to be there. The later
  // ones serve the chunks, and whichever fails, those already copied must go too, so that no half
  // list is left.
  for (int allocation = 2; allocation <= 5; ++allocation) {
    core_fail_allocation(allocation);
    Stream copy(stream);
    EXPECT_EQ(copy.status, KIV_ERR_NO_MEMORY);
    EXPECT_EQ(copy.state->chunks, nullptr);
  }
  core_fail_allocation(0);
}

TEST_F(Streams, ShareKeyedData) {
  u64 key[2];
  {
    Stream stream(BRNG_MCG59, {1});
    void* data = data_block();
    __kivGenerateNewGlobalRODataTableEntryId(key, u64(data));
    EXPECT_EQ(key[1], u64(data));
    __kivAddChunk(stream.state, 9, key, data, 16);
    EXPECT_EQ(references(key), 1);
    {
      Stream copy(stream);
      // The copy gets the same address and one more reference, not a block of its own.
      EXPECT_EQ(__kivSearchChunk(copy.state, 9), data);
      EXPECT_EQ(references(key), 2);
    }
    EXPECT_EQ(references(key), 1);
  }
  EXPECT_EQ(references(key), 0);
}

TEST_F(Streams, KeepDataPrivateWhenTheTableIsFull) {
  Stream stream(BRNG_MCG59, {1});
  for (u64 i = 1; i <= 128; ++i) {
    u64 key[2] = {i, 7};
    __kivAddChunk(stream.state, 9, key, data_block(), 16);
  }
  // The first 127 keys got rows, but the 128th chunk has its key set to 0, which marks its data as
  // private. Making a row directly still succeeds once below, and only then is the table full.
  EXPECT_EQ(stream.state->chunks->key[0], 0u);
  u64 first[2] = {1, 7}, last[2] = {127, 7}, extra[2] = {500, 7};
  EXPECT_EQ(references(last), 1);
  RODataTableEntry* row;
  EXPECT_EQ(__kivCreateGlobRODataTableEntry(&row, extra, data_block()), KIV_OK);
  // No data is passed, since a refused call would leave the block without an owner.
  EXPECT_EQ(__kivCreateGlobRODataTableEntry(&row, extra, nullptr), KIV_ERR_RO_TABLE_FULL);
  StreamChunk node{};
  __kivRegisterGlobRODataReference(&node, extra);
  EXPECT_EQ(references(extra), 2);
  __kivUnregisterGlobRODataReference(extra);
  __kivUnregisterGlobRODataReference(extra);
  __kivDeleteChunksById(stream.state, 9);
  EXPECT_EQ(references(first) + references(last) + references(extra), 0);
}

TEST_F(Streams, ShareDataAcrossThreads) {
  Stream stream(BRNG_MCG59, {1});
  u64 key[2] = {1, 2};
  __kivAddChunk(stream.state, 9, key, data_block(), 16);
  std::vector<std::thread> threads;
  for (u64 t = 0; t < 4; ++t) {
    // `t` is captured by value because the loop goes on changing it. The rest may go by reference,
    // as the threads are joined before `stream` ends.
    threads.emplace_back([&, t] {
      u64 own[2] = {t, 3};
      for (int i = 0; i < 2000; ++i) {
        Stream copy(stream);
        __kivAddChunk(copy.state, 9, own, data_block(), 16);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  // Four threads took and dropped 8000 references to this key in all, and a lost update would
  // leave another count.
  EXPECT_EQ(references(key), 1);
}

// 42 comes back only if the stream is made with method 0 and its mark is set to 1 before this
// call.
int fake_init(int method, StreamState* stream, int, const u32*) { return method == 0 && stream->mark == 1 ? 42 : -2; }
int fake_floats(StreamState*, int, float*, float, float) { return 0; }
int fake_doubles(StreamState*, int, double*, double, double) { return 0; }
int fake_words(StreamState*, int, u32*) { return 0; }

TEST_F(Streams, AcceptRegisteredFamilies) {
  const BrngProperties good = {0, 1, 0, 4, 32, fake_init, fake_floats, fake_doubles, fake_words};
  // The cases fix the order of the checks, since most rows break a later rule too: state bytes,
  // word bytes, seed words, word bits, then the null pointer. {0, 8, 0, 0}, for one, has wrong
  // seed words and wrong word bits, and the seed words are reported.
  struct {
    int state_bytes, word_bytes, seed_words, word_bits;
    InitStreamFn* init;
    int status;
  } bad[] = {
      {-1, 12, 1, 32, fake_init, KIV_ERR_BAD_STATE_BYTES}, {0, 12, 0, 32, fake_init, KIV_ERR_BAD_WORD_BYTES},
      {0, 8, 0, 0, fake_init, KIV_ERR_BAD_SEED_WORDS},     {0, 16, 1, 0, nullptr, KIV_ERR_BAD_WORD_BITS},
      {0, 4, 1, 1, nullptr, KIV_ERR_NULL_POINTER},
  };
  for (auto& c : bad) {
    BrngProperties row = good;
    row.state_bytes = c.state_bytes;
    row.word_bytes = c.word_bytes;
    row.seed_words = c.seed_words;
    row.word_bits = c.word_bits;
    row.InitStream = c.init;
    EXPECT_EQ(__kivRegisterBrng(&row), c.status);
  }
  // The refused rows took no place. Nothing here takes a family out again, so this count needs a
  // process in which none was registered before.
  EXPECT_EQ(__kivGetNumRegBrngs(), 16);
  EXPECT_EQ(Stream(0x1100000, {}).status, KIV_ERR_INVALID_BRNG);
  EXPECT_EQ(__kivRegisterBrng(&good), 0x1100000);

  // A family may declare no state at all.
  Stream stream(0x1100000, {});
  // A status above 0 from the family's own function is passed on and is no failure.
  EXPECT_EQ(stream.status, 42);
  EXPECT_EQ(Stream(stream).status, 0);

  while (__kivGetNumRegBrngs() < 512) ASSERT_GT(__kivRegisterBrng(&good), 0);
  EXPECT_LT(__kivRegisterBrng(&good), 0);
}
}  // namespace
