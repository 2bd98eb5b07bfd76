// Pack and Unpack, reached by name: every element type, form, integer width and entry point.
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <sys/mman.h>

#include <bit>
#include <cstring>
#include <string>
#include <vector>

#include "qor/pux_types.h"
#include "support/integers.h"

namespace {

// A name that isn't found only fails an expectation: null is still returned, and a call through it
// would crash right after the logged name. The cast checks nothing, so the caller must give the
// symbol's true type.
template <class T> T* exported(const std::string& name) {
  void* address = dlsym(RTLD_DEFAULT, name.c_str());
  EXPECT_TRUE(address) << name;
  return reinterpret_cast<T*>(address);
}

// The operand of each form as the kernels take it: an increment, or the address of a vector.
using PackKernel = void(i64 n, const void* a, i64 operand, void* y, i32 width);
using UnpackKernel = void(i64 n, const void* a, void* y, i64 operand, i32 width);

// Elements whose bytes all differ from their neighbours'; many float patterns among them are signalling NaNs.
struct Elements {
  // Read as a little-endian 32-bit word, four bytes make 0x7fa0nnnn: all exponent bits set and the
  // quiet bit clear. A copy that passes through float arithmetic would quieten it and so change
  // the bytes. The seed shifts nnnn, so arrays with seeds 1 and 100 differ at equal indexes.
  explicit Elements(int size, int count, int seed) : size(size), bytes(size * count) {
    for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = i % 4 == 3 ? 0x7f : i % 4 == 2 ? 0xa0 : (i / 4 + seed) % 251;
  }
  unsigned char* operator[](int i) { return bytes.data() + i * size; }
  int size;
  std::vector<unsigned char> bytes;
};

// The 2 stands twice, so in an unpack the later of the two elements must stay. The negative ones
// need room in front of the vector.
constexpr i64 positions[] = {7, 2, 2, -3, 0, 5, 1, 8, 6, -1};  // of an index vector
// Any nonzero entry selects: of all ten, 1, 3, 4, 5 and 8 are taken. Entry 4 has its low 32 bits
// clear and would be missed by a test of just those.
constexpr i64 mask[] = {0, 7, 0, -1, i64(1) << 32, 1, 0, 0, 1, 0};
// The farthest reach is entry 9 at increment -6, position -54, and 27 at increment 3. Counted from
// the middle these are elements 10 and 91 of 128.
constexpr int most = 10, middle = 64, length = 2 * middle;

// The positions that n entries of a form select.
std::vector<i64> selected(char form, i64 n, i64 increment) {
  // A negative n leaves this empty, so nothing may be copied. With M the result is shorter than n
  // where entries are zero: n = 4 gives 1 and 3.
  std::vector<i64> result;
  for (i64 i = 0; i < n; ++i)
    if (form == 'I')
      result.push_back(i * increment);
    else if (form == 'V')
      result.push_back(positions[i]);
    else if (mask[i])
      result.push_back(i);
  return result;
}

struct Case {
  char precision;
  int size;
  const char *low, *fast;  // suffixes of the entry points
};
class Pack : public testing::TestWithParam<Case> {};

// Calls both functions of a form, as `pack` and `unpack` do it, and compares whole arrays with plain copies.
void check(int size, char form, i64 n, i64 increment, auto pack, auto unpack) {
  // The expected arrays begin as copies of the destinations, so an element written outside the
  // selection shows as a difference too.
  Elements sparse(size, length, 1), dense(size, length, 100);
  Elements packed = dense, unpacked = sparse;
  auto where = selected(form, n, increment);
  for (size_t k = 0; k < where.size(); ++k) {
    std::memcpy(packed[k], sparse[middle + where[k]], size);
    // In ascending k, so that at a repeated position, as with increment 0, the last element stays.
    std::memcpy(unpacked[middle + where[k]], dense[k], size);
  }
  Elements y = dense;
  pack(sparse[middle], y[0]);
  EXPECT_EQ(y.bytes, packed.bytes) << form << " n " << n << " inc " << increment;
  y = sparse;
  unpack(dense[0], y[middle]);
  EXPECT_EQ(y.bytes, unpacked.bytes) << form << " n " << n << " inc " << increment;
}

TEST_P(Pack, CopiesWhatEachFormSelects) {
  auto [precision, size, low, fast] = GetParam();
  const i32 positions32[] = {7, 2, 2, -3, 0, 5, 1, 8, 6, -1}, mask32[] = {0, 7, 0, -1, 1, 1, 0, 0, 1, 0};
  const i64 high = i64(5) << 32;  // ignored where integers have 32 bits

  for (char form : {'I', 'M', 'V'}) {
    std::string packs = std::string(1, precision) + "Pack" + form,
                unpacks = std::string(1, precision) + "Unpack" + form;
    auto pack = exported<PackKernel>("qor_pux_kernel_" + packs + "_EXHAynn");
    auto unpack = exported<UnpackKernel>("qor_pux_kernel_" + unpacks + "_EXHAynn");
    auto operand32 = form == 'M' ? i64(mask32) : i64(positions32), operand64 = form == 'M' ? i64(mask) : i64(positions);

    for (i64 n : {-5, 0, 1, 4, 7, most})
      for (i64 increment : {1, -1, 0, 3, -6}) {
        // For increment -1 the narrow value is 5 * 2^32 + 0xffffffff: its low half is -1, and
        // reading the high half as well would spoil it. Addresses are passed whole.
        i64 narrow = form == 'I' ? high + u32(increment) : operand32, wide = form == 'I' ? increment : operand64;
        check(
            size, form, n, increment, [&](auto a, auto y) { pack(high + u32(n), a, narrow, y, 1); },
            [&](auto a, auto y) { unpack(high + u32(n), a, y, narrow, 1); });
        check(
            size, form, n, increment, [&](auto a, auto y) { pack(n, a, wide, y, 0); },
            [&](auto a, auto y) { unpack(n, a, y, wide, 0); });
      }

    auto& record = *exported<PuxTTable<PackKernel>>("qor_pux_kernel_" + packs + "_ttab");
    for (auto kernel : record.kernel) EXPECT_EQ(kernel, pack);
    // The entry points get the 32-bit tables although their last argument is 0, which makes the
    // kernels read 64-bit integers.
    i64 operand = form == 'I' ? 2 : operand32;
    for (const char* suffix : {low, "_HA", "", fast}) {
      auto pack_entry = exported<PackKernel>("_pux" + packs + suffix);
      auto unpack_entry = exported<UnpackKernel>("_pux" + unpacks + suffix);
      check(
          size, form, most, 2, [&](auto a, auto y) { pack_entry(most, a, operand, y, 0); },
          [&](auto a, auto y) { unpack_entry(most, a, y, operand, 0); });
    }
  }
}

// Memory that ends where a page begins that nobody may touch.
class Fenced {
  static constexpr size_t page = 4096;
  void* memory_ = mmap(nullptr, 2 * page, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);

 public:
  // Initialized from memory_, which must therefore be declared first. A vector placed to end here
  // has its last byte at end[-1], and a load or store at end faults.
  unsigned char* const end = static_cast<unsigned char*>(memory_) + page;
  Fenced() { EXPECT_EQ(mprotect(end, page, PROT_NONE), 0); }
  ~Fenced() { munmap(memory_, 2 * page); }
};

// Each vector ends behind the last element that the mask selects.
TEST_P(Pack, TouchesOnlyWhatAMaskSelects) {
  auto [precision, size, low, fast] = GetParam();
  const std::string name = std::string("qor_pux_kernel_") + precision;
  auto pack = exported<PackKernel>(name + "PackM_EXHAynn");
  auto unpack = exported<UnpackKernel>(name + "UnpackM_EXHAynn");
  const Fenced sparse_memory, dense_memory;
  for (unsigned selection = 1; selection < 256; ++selection) {
    i32 mask32[8];
    i64 mask64[8];
    for (int i = 0; i < 8; ++i) mask64[i] = mask32[i] = selection >> i & 1;
    // Selection 20, bits 2 and 4, has count 2 and length 5. The call still says 8 elements, but
    // touching sparse element 5 or dense element 2 faults.
    const int count = std::popcount(selection), length = std::bit_width(selection);
    unsigned char *const sparse = sparse_memory.end - length * size, *const dense = dense_memory.end - count * size;
    for (const i32 width : {0, 1}) {
      const i64 mask = width ? i64(mask32) : i64(mask64);
      Elements given(size, length, 1), packed(size, count, 1), unpacked(size, length, 100);
      std::vector<unsigned char> before = unpacked.bytes;
      for (int i = 0, k = 0; i < length; ++i) {
        if (mask32[i]) std::memcpy(packed[k++], given[i], size);
        if (mask32[i]) std::memcpy(unpacked[i], given[i], size);
      }
      std::memcpy(sparse, given[0], length * size);
      pack(8, sparse, mask, dense, width);
      EXPECT_EQ(std::memcmp(dense, packed[0], count * size), 0) << selection;
      // The target of the unpack gets other contents than the pack's source had, so that elements
      // the mask leaves out are seen to stay.
      std::memcpy(sparse, before.data(), length * size);
      unpack(8, dense, sparse, mask, width);
      EXPECT_EQ(std::memcmp(sparse, unpacked[0], length * size), 0) << selection;
    }
  }
}

// Suffixes don't follow from the size: c shares its 8 bytes with d but its suffixes with s.
INSTANTIATE_TEST_SUITE_P(Elements, Pack,
                         testing::Values(Case{'s', 4, "_21", "_11"}, Case{'d', 8, "_50", "_26"},
                                         Case{'c', 8, "_21", "_11"}, Case{'z', 16, "_50", "_26"}),
                         [](auto& info) { return std::string(1, info.param.precision); });

}  // namespace
