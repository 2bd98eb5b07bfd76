// Saved streams: what they hold, that they continue alike, and that damaged ones do no harm.
#include <sys/mman.h>
#include <unistd.h>

#include <array>
#include <bit>
#include <cstring>
#include <random>

#include "core_controls.h"
#include "qor/kiv_distributions.h"
#include "random/stream.h"

namespace {
using Image = std::vector<char>;

Stream load(const Image& image) {
  Stream stream;
  stream.status = __kivLoadStreamM(&stream.state, image.data());
  EXPECT_EQ(stream.status < 0, stream.state == nullptr);
  return stream;
}

template <class T> Image with(Image image, std::size_t offset, T value) {
  // The bounds check falls on the last byte to be written, so a value reaching past the end throws
  // instead of writing outside. For an int at offset 16, at(19) + 1 - 4 leads back to byte 16. The
  // type of `value` sets how many bytes change: char(3) one, u64(0) eight.
  std::memcpy(&image.at(offset + sizeof value - 1) + 1 - sizeof value, &value, sizeof value);
  return image;
}

void append(Image& image, std::initializer_list<u32> words) {
  for (u32 word : words)
    for (char byte : std::bit_cast<std::array<char, sizeof word>>(word)) image.push_back(byte);
}

// A file in memory.
class File {
  int file = memfd_create("stream", 0);

 public:
  // Members are made in the order of their declaration, so `file` has to stay above this line.
  std::string name = "/proc/self/fd/" + std::to_string(file);
  ~File() { close(file); }
  void write(const char* bytes, std::size_t size) {
    // Emptied first, or a shorter image would keep the tail of the one before it.
    ASSERT_EQ(ftruncate(file, 0), 0);
    ASSERT_EQ(pwrite(file, bytes, size, 0), ssize_t(size));
  }
  Stream load() {
    Stream stream;
    stream.status = __kivLoadStreamF(&stream.state, name.c_str(), -1);
    EXPECT_EQ(stream.status < 0, stream.state == nullptr);
    return stream;
  }
};

// Direction numbers of the caller's: kept in chunks by Sobol, and by Niederreiter above 318 dimensions.
Stream quasi_random(u32 id, u32 dimensions) {
  std::vector<u32> words = {dimensions, QRNG_USER_PARAMS, QRNG_DIRECTIONS};
  for (u32 d = 0; d < dimensions; ++d) {
    // Each word sets one more bit from the top: 0x80000000, 0xC0000000, and so on to 0xFFFFFFFF.
    // With the three words in front, 3 dimensions make 99 words and 319 make 10211.
    for (u32 bit = 0; bit < 32; ++bit) words.push_back(u32(-1) << (31 - bit));
  }
  return Stream(id, words);
}

std::vector<Stream> every_engine() {
  std::vector<Stream> streams;
  for (u32 id = BRNG_MCG31M1; id <= BRNG_PHILOX4X32X10; id += BRNG_MCG31M1) {
    // Abstract families need a buffer and a callback, which seeds cannot give.
    bool has_sequence = id != BRNG_IABSTRACT && id != BRNG_DABSTRACT && id != BRNG_SABSTRACT && id != BRNG_TRNG;
    if (has_sequence) streams.emplace_back(id, std::vector<u32>{1});
  }
  streams.push_back(quasi_random(BRNG_SOBOL, 3));
  streams.push_back(quasi_random(BRNG_NIEDERR, 319));
  return streams;
}

TEST(StreamImage, ContinuesWhereTheStreamStood) {
  for (Stream& stream : every_engine()) {
    stream.draw<float>(11);
    Image image = stream.image();
    Stream loaded = load(image);
    ASSERT_EQ(loaded.status, 0) << std::hex << stream.state->brng_id;
    EXPECT_EQ(loaded.image().size(), image.size());
    // Here and in the next check copies are drawn from, so that both streams still stand at the
    // same place for the doubles, which come last.
    EXPECT_EQ(Stream(loaded).draw<u32>(700), Stream(stream).draw<u32>(700)) << std::hex << stream.state->brng_id;
    EXPECT_EQ(Stream(loaded).draw<float>(700), Stream(stream).draw<float>(700)) << std::hex << stream.state->brng_id;
    EXPECT_EQ(loaded.draw<double>(700), stream.draw<double>(700)) << std::hex << stream.state->brng_id;
  }
}

// The key in an image may be that of other data by now.
TEST(StreamImage, SharesKeyedDataOnlyWhenItIsTheSame) {
  Stream stream = quasi_random(BRNG_SOBOL, 3);
  void* data = __kivSearchChunk(stream.state, CHUNK_SOBOL_DIRECTIONS);
  Image image = stream.image();
  // `stream` must still live here, since its reference keeps the shared directions in the table
  // for the loaded stream to find.
  EXPECT_EQ(__kivSearchChunk(load(image).state, CHUNK_SOBOL_DIRECTIONS), data);
  image.back() ^= 1;  // the directions are the older chunk, and so the last
  Stream other = load(image);
  ASSERT_EQ(other.status, 0);
  // The key is unchanged and only a byte of the data differs, so a loader that went by the key
  // alone would hand out the wrong directions.
  EXPECT_NE(__kivSearchChunk(other.state, CHUNK_SOBOL_DIRECTIONS), data);
}

TEST(StreamImage, HoldsHeaderStateAndChunks) {
  Image image = Stream(BRNG_MCG31M1, {7}).image();
  ASSERT_EQ(image.size(), 404u);
  // Five header words (version mark, header size, state size, number of chunks, id), then the
  // state, x = 7 and its multiplier, then the chunk: id 14, a key of four zero words, as it is not
  // shared, and its size 352. The last 0 is the first word of the lanes. In all, 20 + 8 + 24 + 352
  // = 404 bytes.
  u32 expected[] = {0x474E5202, 20, 8, 1, BRNG_MCG31M1, 7, 1132489760, 14, 0, 0, 0, 0, 352, 0};
  EXPECT_EQ(std::memcmp(image.data(), expected, sizeof expected), 0);
}

TEST(StreamImage, GoesThroughFiles) {
  Stream stream(BRNG_MCG59, {1, 2});
  File file;
  std::string longer = file.name + "x";
  // The name goes with its length, so the x behind it must be ignored, or the save would miss the
  // file in memory.
  ASSERT_EQ(__kivSaveStreamF(stream.state, longer.c_str(), int(file.name.size())), 0);
  Stream loaded = file.load(), other;
  ASSERT_EQ(loaded.status, 0);
  EXPECT_EQ(loaded.draw<double>(50), stream.draw<double>(50));
  EXPECT_EQ(__kivLoadStreamF(&other.state, longer.c_str(), int(file.name.size())), 0);

  Image image = stream.image();
  for (std::size_t length = 0; length < image.size(); ++length) {
    file.write(image.data(), length);
    ASSERT_EQ(file.load().status, KIV_ERR_FILE_READ) << length;
  }
  file.write(with(image, 0, char(3)).data(), image.size());
  EXPECT_EQ(file.load().status, KIV_ERR_FILE_VERSION);
  file.write(with(image, 4, char(19)).data(), image.size());
  EXPECT_EQ(file.load().status, KIV_ERR_FILE_FORMAT);

  file.name = "/nowhere/at/all";
  EXPECT_EQ(file.load().status, KIV_ERR_FILE_OPEN);
  EXPECT_EQ(__kivSaveStreamF(stream.state, "/nowhere/at/all", -1), KIV_ERR_FILE_OPEN);
  // On Linux /dev/full can be opened, but what is written there fails for lack of space. A small
  // image waits in the buffer until the file is closed, so the failure shows only then.
  EXPECT_EQ(__kivSaveStreamF(stream.state, "/dev/full", -1), KIV_ERR_FILE_CLOSE);
  const Stream large(BRNG_SOBOL, {1});  // more than a file's buffer holds
  EXPECT_EQ(__kivSaveStreamF(large.state, "/dev/full", -1), KIV_ERR_FILE_WRITE);
}

TEST(StreamImage, OlderVersionsStillLoad) {
  Stream stream(3, {5});  // an older id, too
  Image state = stream.image();
  state = {state.begin() + 20, state.begin() + 36};
  for (u32 magic : {0x474E5200u, 0x474E5201u, 0x00474E52u}) {
    bool keys = magic == 0x474E5201u;
    Image image;
    // The third word counts the chunks. 0x52 & 0xF0 is not 0, so the last magic declares none, and
    // the blocks appended below lie behind its end. Only 0x474E5201 has four key words between a
    // chunk's id and its size.
    append(image, {magic, 16u << 16, magic & 0xF0 ? 0u : 2u, 3});
    image.insert(image.end(), state.begin(), state.end());
    for (u32 id : {100, 101}) {
      append(image, {id});
      if (keys) append(image, {1, 2, 3, 4});
      append(image, {4, id});
    }
    Stream loaded = load(image);
    ASSERT_EQ(loaded.status, 0) << magic;
    EXPECT_EQ(loaded.state->brng_id, 3u);
    if (magic & 0xF0) continue;
    EXPECT_EQ(loaded.state->chunks->next->id, 101u);  // below the lanes that older images may lack
    // Keys of an older image are dropped, even the {1, 2, 3, 4} of 0x474E5201, so these chunks are
    // private.
    EXPECT_EQ(loaded.state->chunks->next->key[0], 0u);
    EXPECT_EQ(loaded.draw<double>(50), Stream(stream).draw<double>(50));
  }
}

TEST(StreamImage, RefusesStatesThatEnginesCannotRun) {
  // The chunk's header lies between the state and the lanes: id at 28, key from 32, size at 48,
  // and the lanes from 52 on.
  constexpr int state = 20, block = state + 8 + 24;  // of MCG31M1
  Image mcg = Stream(BRNG_MCG31M1, {7}).image();
  // Each case spoils one field of an image that loads otherwise, so a wrong status points to the
  // check of that field. From x = 0 a multiplicative generator would give 0 for ever, and x = m
  // leaves the same remainder.
  struct {
    const char* what;
    Image image;
  } cases[] = {
      {"magic", with(mcg, 1, 'X')},
      {"version", with(mcg, 0, char(3))},
      {"header size", with(mcg, 4, char(19))},
      {"state size", with(mcg, 8, char(9))},
      {"id", with(mcg, 16, 279)},
      {"x = 0", with(mcg, state, 0)},
      {"x = m", with(mcg, state, 0x7FFFFFFF)},
      {"a = m", with(mcg, state + 4, 0x7FFFFFFF)},
      {"size of the lanes", with(mcg, block - 4, 344)},
      {"size below 0", with(mcg, block - 4, -1)},
      {"lanes of another engine", with(mcg, block, 1)},
      {"lane = 0", with(mcg, block + 32, u64(0))},
      {"another engine's chunk", with(mcg, state + 8, 9)},
      {"size of a set-up chunk", with(mcg, state + 8, 3)},
  };
  for (auto& c : cases) EXPECT_EQ(load(c.image).status, KIV_ERR_MEMORY_IMAGE) << c.what;

  // Derived lanes, powers and a missing multiplier come back as they were.
  Image damaged = with(with(mcg, block + 40, u64(99)), state + 4, 0);
  // The image is the undamaged one again, byte for byte: the 99 among the lanes and the 0 for the
  // multiplier are replaced by what follows from x and the engine.
  EXPECT_EQ(load(damaged).image(), mcg);
}

// Distributions search their tables without bounds, so that a search in a damaged one might not end.
TEST(StreamImage, BringsNoTablesOfDistributions) {
#define DRAW(name, ...) [](StreamState* stream, i32* r) { return _kiviRng##name(0, stream, 100, r, __VA_ARGS__); }
  const struct {
    int (*draw)(StreamState*, i32* r);
    int table, bytes;  // where it lies, counted from the image's end
  } cases[] = {
      {DRAW(Poisson, 5), 352, 168},
      {DRAW(Poisson, 50), 616, 256},
      {DRAW(Binomial, 50, 0.3), 512, 376},
      {DRAW(Negbinomial, 2, 0.5), 1312, 520},
      {DRAW(Hypergeometric, 20, 8, 7), 64, 64},
      {DRAW(Hypergeometric, 2, 1, 1), 16, 16},
  };
#undef DRAW
  for (const auto& c : cases) {
    i32 r[100], expected[100];
    Stream stream(BRNG_MT19937, {1});
    ASSERT_EQ(c.draw(stream.state, r), 0);
    Image image = stream.image();
    std::fill_n(image.end() - c.table, c.bytes, 0);
    const Stream loaded = load(image);
    ASSERT_EQ(loaded.status, 0) << c.table;
    // The loaded stream starts where `stream` stands after its first hundred, so both now draw the
    // same second hundred. Equal numbers show that the zeroed table was not used.
    ASSERT_EQ(c.draw(loaded.state, r), 0);
    ASSERT_EQ(c.draw(stream.state, expected), 0);
    EXPECT_TRUE(std::equal(r, r + 100, expected)) << c.table;
  }
}

// An image's addresses would decide what code runs.
TEST(StreamImage, NeverBringsItsOwnCallback) {
  u32 buffer[4], r = 0;
  Stream stream;
  // Any call of this callback fails the test, so the draw from the loaded stream has to end in its
  // error without one.
  stream.status = __kiviNewAbstractStream(&stream.state, 4, buffer, [](StreamState*, int*, u32*, int*, int*, int*) {
    ADD_FAILURE();
    return 0;
  });
  Stream loaded = load(stream.image());
  ASSERT_EQ(loaded.status, 0);
  EXPECT_EQ(brng_row(BRNG_IABSTRACT).iBRng(loaded.state, 1, &r), KIV_ERR_NULL_POINTER);
}

// Whatever an image holds, loading it and drawing from it stays within its memory: for the address checker. Through a
// file, since an image in memory has no end that the loader could know.
TEST(StreamImage, SurvivesAnyDamage) {
  std::mt19937 random(5);
  i64 blocks = core_live_blocks();
  File file;
  for (const Stream& stream : every_engine()) {
    Image image = stream.image();
    // At most 2000 places of an image are tried: 404 bytes give a step of 1, so every byte, and
    // 10000 bytes a step of 6.
    for (std::size_t i = 0; i < image.size(); i += 1 + image.size() / 2000) {
      char original = image[i];
      // The mask is 1 to 255 and never 0, so the byte surely changes. It is put back below, which
      // leaves one wrong byte to a file.
      image[i] ^= char(1 + random() % 255);
      file.write(image.data(), image.size());
      image[i] = original;
      Stream loaded = file.load();
      if (loaded.status < 0) continue;
      std::vector<double> r(1000 * 2);  // the widest raw words have 16 bytes
      const BrngProperties& row = brng_row(loaded.state->brng_id);
      row.dBRng(loaded.state, 1000, r.data(), 0, 1);
      row.iBRng(loaded.state, 7, reinterpret_cast<u32*>(r.data()));
      __kivSkipAheadStream(loaded.state, 1000);
      row.sBRng(loaded.state, 7, reinterpret_cast<float*>(r.data()), 0, 1);
    }
  }
  // Refused loads count as well: what they had allocated before the refusal must be gone.
  EXPECT_EQ(core_live_blocks(), blocks);
}
}  // namespace
