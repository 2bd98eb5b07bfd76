// Feeds any bytes to the stream loader and draws from whatever it accepts. Built on request, by clang, beside a release
// build:
//   clang++ -std=gnu++20 -O1 -g -mavx2 -mfma -ffp-contract=off -fsanitize=fuzzer,address,undefined -I. -Iinclude
//     -Ibuild/release/generated tests/random/stream_image_fuzz.cpp $(ls random/{streams,quasi*}/*.cpp | grep -v
//     _tables) -Lbuild/release/lib -Wl,-rpath,build/release/lib -lqor_core -o stream_image_fuzz
//   mkdir corpus
//   ASAN_OPTIONS=max_allocation_size_mb=100:allocator_may_return_null=1 ./stream_image_fuzz -max_total_time=600 corpus
#include <sys/mman.h>
#include <unistd.h>

#include <fstream>
#include <string>
#include <vector>

#include "qor/kiv_engines.h"
#include "qor/kiv_streams.h"
#include "random/streams/registry.h"

// Starts the corpus, whose folder is the last argument, with an image of every family.
extern "C" int LLVMFuzzerInitialize(int* argc, char*** argv) {
  auto add = [&](u32 id, const std::vector<u32>& seeds) {
    StreamState* stream = nullptr;
    __kivNewStreamEx(&stream, id, int(seeds.size()), seeds.data());
    if (!stream) return;  // an abstract family
    std::vector<char> image(__kivGetStreamSize(stream));
    __kivSaveStreamM(stream, image.data());
    __kivDeleteStream(&stream);
    std::string name = (*argv)[*argc - 1] + ("/" + std::to_string(id) + "_" + std::to_string(seeds.size()));
    std::ofstream(name, std::ios::binary).write(image.data(), image.size());
  };
  for (u32 id = BRNG_MCG31M1; id <= BRNG_PHILOX4X32X10; id += BRNG_MCG31M1) add(id, {1});
  constexpr u32 dimen = QRNG_NIEDERR_DIMENSIONS + 1;  // so that they lie in a chunk
  std::vector<u32> directions = {dimen, QRNG_USER_PARAMS, QRNG_DIRECTIONS};
  directions.resize(3 + 32 * dimen, 5);
  add(BRNG_NIEDERR, directions);
  directions[0] = 3;
  add(BRNG_SOBOL, directions);
  return 0;
}

static void draw(StreamState* stream) {
  const BrngProperties& row = brng_row(stream->brng_id);
  std::vector<double> r(2000);  // the widest raw words have 16 bytes
  for (int n : {1, 5, 1000}) {
    row.dBRng(stream, n, r.data(), 0, 1);
    row.sBRng(stream, n, reinterpret_cast<float*>(r.data()), 0, 1);
    row.iBRng(stream, n, reinterpret_cast<u32*>(r.data()));
    __kivSkipAheadStream(stream, n);
  }
}

extern "C" int LLVMFuzzerTestOneInput(const unsigned char* data, std::size_t size) {
  static const int file = memfd_create("image", 0);
  static const std::string name = "/proc/self/fd/" + std::to_string(file);
  if (ftruncate(file, 0) != 0 || pwrite(file, data, size, 0) != ssize_t(size)) return -1;

  StreamState *stream, *copy = nullptr;
  if (__kivLoadStreamF(&stream, name.c_str(), -1) < 0) return 0;
  draw(stream);
  __kivLeapfrogStream(stream, 1, 3);
  __kivLeapfrogStream(stream, 1, QRNG_SELECT_DIMENSION);  // for quasi-random families: the second dimension alone
  draw(stream);
  __kivCopyStream(&copy, stream);
  if (copy) __kivDeleteStream(&copy);
  __kivDeleteStream(&stream);
  return 0;
}
