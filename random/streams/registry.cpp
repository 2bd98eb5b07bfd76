// The generator families by their ids, and what the processor offers them.
#include "random/streams/registry.h"

#include <cpuid.h>

#include <atomic>

#include "qor/kiv_streams.h"
#include "support/qor_core.h"

namespace {
// Resolves generator ids to rows of properties and functions. Newer ids lead to a table by family
// that can grow at run time, older ones to a constant table of their own numbering.
// __kivGetBrngBaseOffset picks the table, family and member without judging them, so
// __kivIsBrngValid has to accept its answer before a row is read.
constexpr int max_families = std::tuple_size_v<decltype(__RegBrngsNew)>;

// The older ids number the generators one by one: the families before WH, its members, Sobol and Niederreiter.
constexpr int wh = family_of(BRNG_WH), sobol = family_of(BRNG_SOBOL), niederreiter = family_of(BRNG_NIEDERR);
constexpr int last_old_wh = wh + BRNG_WH_MEMBERS - 1, old_sobol = last_old_wh + 1, old_niederreiter = old_sobol + 1;

// A row's position is its family number. The checks and member counts below come from the same
// list, so one index fits them all.
constexpr BrngProperties built_in[] = {
#define KIV_ROW(Engine, state_bytes, seed_words, zero_possible, word_bytes, word_bits, members)                     \
  {state_bytes,        seed_words,         zero_possible,     word_bytes, word_bits, __kivBRng##Engine##InitStream, \
   __kivsBRng##Engine, __kivdBRng##Engine, __kiviBRng##Engine},
    KIV_ENGINES(KIV_ROW)
#undef KIV_ROW
};
constexpr i32 n_built_in = std::size(built_in);

constexpr const EngineChecks* checks[] = {
#define KIV_CHECKS(Engine, ...) &checks_##Engine,
    KIV_ENGINES(KIV_CHECKS)
#undef KIV_CHECKS
};

i32 NRegBrngsNew = n_built_in;
i32 NumOffsets[max_families] = {  // members by family
#define KIV_MEMBERS(Engine, state_bytes, seed_words, zero_possible, word_bytes, word_bits, members) members,
    KIV_ENGINES(KIV_MEMBERS)
#undef KIV_MEMBERS
};
}  // namespace

// Filled at compile time, so initializers in other files can already look ids up. Rows from
// n_built_in on stay empty until a family is registered.
constinit std::array<BrngProperties, max_families> __RegBrngsNew = [] {
  std::array<BrngProperties, max_families> rows{};
  for (int family = 0; family < n_built_in; ++family) rows[family] = built_in[family];
  return rows;
}();

constinit const std::array<BrngProperties, max_families> __RegBrngs = [] {
  std::array<BrngProperties, max_families> rows{};
  for (int id = 0; id < wh; ++id) rows[id] = built_in[id];
  for (int id = wh; id <= last_old_wh; ++id) rows[id] = built_in[wh];
  rows[old_sobol] = built_in[sobol];
  rows[old_niederreiter] = built_in[niederreiter];
  return rows;
}();

const BrngProperties* __kivGetBrngBaseOffset(u32 id, i32* family, i32* member) {
  // 0x300005 gives family 2, member 5. An id with its top bit set turns negative here, takes the
  // older path and is refused later for its negative family.
  if (i32(id) >= 1 << member_bits) {
    *family = family_of(id);
    *member = i32(id % (1 << member_bits));
    return __RegBrngsNew.data();
  }
  bool is_wh = i32(id) >= wh && i32(id) <= last_old_wh;
  *family = is_wh ? wh : i32(id);
  *member = is_wh ? i32(id) - wh : 0;
  return __RegBrngs.data();
}

int __kivIsBrngValid(const BrngProperties* table, i32 family, i32 member) {
  // Which table it is decides the rule. Older ids need no check of the member, since the lookup
  // derives it from the id's place among WH's.
  bool valid = table == __RegBrngs.data()
                   ? family >= 0 && family <= old_niederreiter
                   : family >= 0 && family < NRegBrngsNew && member >= 0 && member < NumOffsets[family];
  return valid ? KIV_OK : KIV_ERR_INVALID_BRNG;
}

// Leaves *out untouched when the id is refused.
int __kivGetBrngProperties(u32 id, BrngProperties* out) {
  i32 family, member;
  const BrngProperties* table = __kivGetBrngBaseOffset(id, &family, &member);
  int status = __kivIsBrngValid(table, family, member);
  if (status == KIV_OK) *out = table[family];
  return status;
}

// Tests everything before the first write, so a refused row changes nothing. The new family has
// the single member 0, and the result is that member's id.
int __kivRegisterBrng(const BrngProperties* p) {
  if (p->state_bytes < 0) return KIV_ERR_BAD_STATE_BYTES;
  if (p->word_bytes != 4 && p->word_bytes != 8 && p->word_bytes != 16) return KIV_ERR_BAD_WORD_BYTES;
  if (p->seed_words <= 0) return KIV_ERR_BAD_SEED_WORDS;
  if (p->word_bits <= 0) return KIV_ERR_BAD_WORD_BITS;
  if (!p->dBRng || !p->sBRng || !p->iBRng || !p->InitStream) return KIV_ERR_NULL_POINTER;
  i32 family = NRegBrngsNew;
  if (family == max_families) return KIV_ERR_NO_MEMORY;
  __RegBrngsNew[family] = *p;
  NumOffsets[family] = 1;
  // Raised last: this count is what makes the new row valid to look up.
  NRegBrngsNew = family + 1;
  return (family + 1) << member_bits;
}

int __kivGetNumRegBrngs(void) { return NRegBrngsNew; }

const EngineChecks* engine_checks(u32 id) {
  const BrngProperties& row = brng_row(id);
  for (int family = 0; family < n_built_in; ++family) {
    // Compares functions rather than family numbers, because an older id's family counts
    // differently from the index of `checks`.
    if (row.InitStream == built_in[family].InitStream) return checks[family];
  }
  return nullptr;
}

// Engines ask on every call, and the instruction can take microseconds on a virtual machine, so the answer is kept.
// Threads may ask at the same time: a child that is forked meanwhile would wait forever for a lock around this.
static u32 cpu_features() {
  static std::atomic<u32> features{0};  // not 0 on any processor that has AVX2
  // Threads that still find 0 each run the instruction and store the same answer, so it doesn't
  // matter who is last.
  if (features == 0) {
    // ecx starts at 0 so that a processor without this leaf reports no features.
    u32 eax, ebx, ecx = 0, edx;
    __get_cpuid(1, &eax, &ebx, &ecx, &edx);
    features = ecx;
  }
  return features;
}

int __kivCPUisRDRAND(void) { return (cpu_features() & bit_RDRND) != 0; }
int __kivCPUisAES(void) { return (cpu_features() & bit_AES) != 0; }
int __kivCPUisVAES(void) { return qor_serv_cpuisqnv(); }
