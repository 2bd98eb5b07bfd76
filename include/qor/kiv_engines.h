// What lies below the streams and the distributions: the registry, the engines with their arithmetic and tables, and a
// stream's chunks. Only the core library and the writer of a generator need it. A routine that returns int returns a
// KivStatus unless it says otherwise, and none checks its pointers.
#pragma once
#include <immintrin.h>

#include <array>
#include <cstddef>

#include "qor/kiv_types.h"

// What a stream's chunk holds. Distributions keep drawn numbers for their next call, and set-ups for as long as their
// parameters stay the same.
enum ChunkId : std::uint32_t {
  CHUNK_SGAUSSIAN = 1,
  CHUNK_DGAUSSIAN = 2,
  CHUNK_POISSON = 3,
  CHUNK_NEGBINOMIAL = 4,
  CHUNK_BINOMIAL = 5,
  CHUNK_HYPERGEOMETRIC = 6,
  CHUNK_DGAMMA = 7,
  CHUNK_SGAMMA = 8,
  CHUNK_SOBOL_DIRECTIONS = 9,  // the caller's direction numbers; the only chunk with a key
  CHUNK_NIEDERR_USER = 10,     // the caller's direction numbers, and the current point
  CHUNK_SOBOL_POINT = 13,
  CHUNK_VECTOR_ENGINE = 14,  // a VectorEngineChunk
};

// One piece of data beside a stream's engine state. Its data belongs to the row of the read-only data table that
// `key` names, or else, with the key {0, 0}, to the node.
struct StreamChunk {
  std::uint32_t id;
  std::int32_t size;
  void* data;
  StreamChunk* next;
  std::uint64_t key[2];
};

// A row of the process-wide table of data that several streams read.
struct RODataTableEntry {
  std::uint64_t key[2];
  std::uint32_t refcount;
  void* data;
};

// MCG31M1 and MCG59, x -> a x mod m, in four lanes that hold consecutive members.
struct VectorEngineChunk {
  std::uint32_t kind;  // 0 for MCG31M1, 1 for MCG59
  std::uint32_t reserved[7];
  std::uint64_t lane[4];      // x, x a, x a^2, x a^3
  std::uint64_t power[8][4];  // a^4, a^8, ..., a^32, each once per lane
  std::uint64_t reserved_end[4];
};

// What maps the members of one kind to the unit interval, the same in every element.
struct VectorEngineProperty {
  std::uint64_t kind;
  std::uint64_t reserved;
  float float_scale[8];
  double double_scale[4];
};

template <class T, int K> struct VectorEngineResult {
  std::uint64_t lanes[4];  // K members further on
  T values[K];
};

// A Mersenne twister's twist and tempering.
struct TwisterParameters {
  std::uint32_t matrix_a, mask_b, mask_c;
};

// What a generator whose step is linear over GF(2) offers for skipping ahead. Work states are blocks of `state_size`
// bytes laid out like its streams.
struct LinearGenerator {
  // Moves the stream within its block. 0 when that was all; else `count` becomes the number of steps left, and
  // `residual` what copy_state2 is to know.
  int (*process_idx)(StreamState* stream, std::uint64_t* count, std::uint32_t* residual);
  void (*zero_state)(StreamState* work);
  void (*copy_state1)(StreamState* work, const StreamState* from);
  void (*add_state)(StreamState* work, const StreamState* other);
  void (*update_s)(StreamState* work);  // one step
  void (*copy_state2)(StreamState* stream, const StreamState* work, std::uint32_t residual);
  int rem_words, degree, state_size;  // the first is the 32-bit words that hold `degree` bits
  int poly_terms;
  const std::uint32_t* poly;  // the exponents of the step's characteristic polynomial, ascending
};

// Row by row. It takes a recurrence's last three members, oldest first, a step on.
using Matrix3 = std::array<std::uint32_t, 9>;
constexpr int MRG32K3A_POWERS = 193;

template <class T> using WhTable = std::array<std::array<T, 4>, BRNG_WH_MEMBERS>;  // by member and component

// The MCG sub-kernels: K values, each a + s x for a member x. The Range arguments have the same in every element.
#define KIV_MCG_KERNEL(engine, K, T, Range)                                             \
  VectorEngineResult<T, K>* qor_kiv_sub_kernel_vrng_simd256_##engine##_engine##K##_##T( \
      VectorEngineResult<T, K>* result, const VectorEngineChunk* chunk, __m256i lanes, Range a, Range s)
#define KIV_MCG_KERNELS(X, engine) \
  X(engine, 1, double, double)     \
  X(engine, 2, double, __m128d)    \
  X(engine, 4, double, __m256d)    \
  X(engine, 8, double, __m256d)    \
  X(engine, 16, double, __m256d)   \
  X(engine, 32, double, __m256d)   \
  X(engine, 1, float, float)       \
  X(engine, 2, float, __m128)      \
  X(engine, 4, float, __m128)      \
  X(engine, 8, float, __m256)      \
  X(engine, 16, float, __m256)     \
  X(engine, 32, float, __m256)

#pragma GCC visibility push(default)
extern "C" {

// ---- The registry

// The generator families' rows: by family, and by the older ids.
extern std::array<BrngProperties, 512> __RegBrngsNew;
extern const std::array<BrngProperties, 512> __RegBrngs;

// Returns the table of an id, and writes its row there and its member. It checks nothing.
const BrngProperties* __kivGetBrngBaseOffset(std::uint32_t id, std::int32_t* family, std::int32_t* member);

// KIV_OK, or KIV_ERR_INVALID_BRNG.
int __kivIsBrngValid(const BrngProperties* table, std::int32_t family, std::int32_t member);

// Creates a stream of a decoded id, with an engine state of zeros. Statuses: KIV_ERR_INVALID_BRNG, KIV_ERR_NO_MEMORY.
int __kivAllocateStream(StreamState** stream, const BrngProperties* table, std::uint32_t id, std::int32_t family,
                        std::int32_t member);

// Non-zero if the processor has these instructions.
int __kivCPUisRDRAND(void);
int __kivCPUisAES(void);
int __kivCPUisVAES(void);

// ---- The routines of the built-in rows, such as __kivBRngMCG59InitStream, __kivsBRngMCG59, __kivdBRngMCG59 and
// __kiviBRngMCG59. The stream must be one of their own family.

#define KIV_ENGINE(Engine)                    \
  InitStreamFn __kivBRng##Engine##InitStream; \
  sBRngFn __kivsBRng##Engine;                 \
  dBRngFn __kivdBRng##Engine;                 \
  iBRngFn __kiviBRng##Engine
KIV_ENGINE(MCG31M1);
KIV_ENGINE(R250);
KIV_ENGINE(MRG32K3A);
KIV_ENGINE(MCG59);
KIV_ENGINE(WH);
KIV_ENGINE(Sobol);
KIV_ENGINE(Niederr);
KIV_ENGINE(MT19937);
KIV_ENGINE(MT2203);
KIV_ENGINE(iAbstract);
KIV_ENGINE(dAbstract);
KIV_ENGINE(sAbstract);
KIV_ENGINE(SFMT19937);
KIV_ENGINE(TRNG);
KIV_ENGINE(ARS5);
KIV_ENGINE(PHILOX4X32X10);
#undef KIV_ENGINE

// For callers that keep an MCG's lanes themselves. Each fills `result` and returns it.
#define KIV_DECLARE(...) KIV_MCG_KERNEL(__VA_ARGS__);
KIV_MCG_KERNELS(KIV_DECLARE, mcg31m1)
KIV_MCG_KERNELS(KIV_DECLARE, mcg59)
#undef KIV_DECLARE
extern const VectorEngineProperty qor_kiv_sub_kernel_vrng_simd256_engine_property[2];  // by kind

// ---- Chunks

// The core library's memory: link with -lqor_core. Null if none is left.
void* qor_serv_allocate(std::size_t bytes, std::size_t alignment);
void qor_serv_deallocate(void* block);

// Adds `size` bytes from qor_serv_allocate, which then belong to the stream or, with a key, to the table's row of that
// key. If that row exists, its data serve, and `data` stays the caller's. So it does after KIV_ERR_NO_MEMORY.
int __kivAddChunk(StreamState* stream, std::uint32_t id, const std::uint64_t* key, void* data, std::int32_t size);

// The data of the newest chunk with that id, or null.
void* __kivSearchChunk(const StreamState* stream, std::uint32_t id);

std::int32_t __kivGetNumChunks(const StreamState* stream);
void __kivDeleteChunksById(StreamState* stream, std::uint32_t id);
void __kivDeleteChunks(StreamState* stream);

// Adds copies of src's chunks to dst, in the opposite order. After KIV_ERR_NO_MEMORY, dst has no chunks.
int __kivCopyChunks(StreamState* dst, const StreamState* src);

// ---- The read-only data table. A key is two words. These routines may run on several threads at once.

// Stores the key's row in *row. Statuses: KIV_ERR_RO_NOT_FOUND.
int __kivFindGlobRODataTableEntry(RODataTableEntry** row, const std::uint64_t* key);

// Adds a row with one reference, which takes the data over. Statuses: KIV_ERR_RO_TABLE_FULL.
int __kivCreateGlobRODataTableEntry(RODataTableEntry** row, const std::uint64_t* key, void* data);

// If the key has a row, counts one more reference to it and points the node at its data.
void __kivRegisterGlobRODataReference(StreamChunk* node, const std::uint64_t* key);

// Counts one less. The last one frees the data and the row.
void __kivUnregisterGlobRODataReference(const std::uint64_t* key);

// Writes a key that no row has, with `word` as its second word.
int __kivGenerateNewGlobalRODataTableEntryId(std::uint64_t* key, std::uint64_t word);

// ---- The arithmetic of skipping ahead

// a^n modulo m, modulo 2^31 - 1, and modulo 2^59.
std::uint32_t __kiviPowMod(std::uint32_t a, std::uint64_t n, std::uint32_t m);
std::uint32_t __kiviPowMod2P31M1(std::uint32_t a, std::uint64_t n);
std::uint64_t __kiviPowMod2P59(std::uint64_t a, std::uint64_t n);

// Move the last three members v, oldest first, of x[k] = c[0] x[k - 1] + c[1] x[k - 2] + c[2] x[k - 3] modulo m on: by
// a count of 64 bits, or of `nwords` words, the lowest first.
void __kiviVect3PowMod(std::uint32_t* v, const std::uint32_t* c, std::uint32_t m, std::uint64_t count);
int __kiviVect3PowArrayMod(std::uint32_t* v, const std::uint32_t* c, std::uint32_t m, int nwords,
                           const std::uint64_t* words);

// The same for MRG32K3A's first and second component, with its half of the table below. The count has at most three
// words of 64 bits, each given as its low and its high half.
void __kiviVect3PowArrayMod_M1(std::uint32_t* v, int nwords, const std::uint32_t* words, const std::uint32_t* table);
void __kiviVect3PowArrayMod_M2(std::uint32_t* v, int nwords, const std::uint32_t* words, const std::uint32_t* table);

// x^nskip modulo a polynomial over GF(2), given as in LinearGenerator, in the first `degree` bits of `result`, which
// has room for 2 * rem_words words. Statuses: KIV_ERR_NO_MEMORY, as for the next two.
int __kivPolyRem(std::uint64_t nskip, std::int64_t degree, int poly_terms, const std::uint32_t* poly, int rem_words,
                 std::uint32_t* result);

// Skip nskip numbers by evaluating that remainder at the generator's step: by Horner's scheme, or with a sliding window
// of eight coefficients, whose table is made first. Both lead to the same state.
int __kiv_SkipAheadHorner(StreamState* stream, const LinearGenerator* generator, std::uint64_t nskip);
int __kiv_SkipAheadSWin(StreamState* stream, const LinearGenerator* generator, std::uint64_t nskip);

// ---- The engines' parameters

// The powers 2^0 to 2^192 of the matrix of MRG32K3A's first component, and then those of its second.
extern const std::array<Matrix3, 2 * MRG32K3A_POWERS> _kiv_mrg32k3a_skipahead_table;

// The exponents of the twisters' characteristic polynomials, ascending.
extern const std::uint32_t _kiv_mt19937_poly[135];
extern const std::uint32_t _kiv_sfmt19937_poly[6711];

extern const TwisterParameters _kiv_mt2203_table[BRNG_MT2203_MEMBERS];

extern const WhTable<unsigned char> _kiv_WH_A;  // multipliers
extern const WhTable<std::uint32_t> _kiv_WH_M;  // moduli, primes below 2^24
extern const WhTable<double> _kivdWH_IM_Tab;    // their reciprocals

// The quasi-random generators' polynomials over GF(2), bit j standing for x^j, and their degrees. Sobol's start at its
// second dimension, and each has its initial numbers.
extern const std::array<std::uint32_t, QRNG_SOBOL_DIMENSIONS - 1> uSobolIrredPoly;
extern const std::array<std::int32_t, QRNG_SOBOL_DIMENSIONS - 1> iSobolIrredPolyDeg;
extern const std::array<std::array<std::uint32_t, 8>, QRNG_SOBOL_DIMENSIONS - 1> uSobolMInit;
extern const std::array<std::uint32_t, QRNG_NIEDERR_DIMENSIONS> uNiederrIrredPoly;
extern const std::array<std::int32_t, QRNG_NIEDERR_DIMENSIONS> iNiederrIrredPolyDeg;

// ---- The core library's triangular multiplies with 32-bit integers: BLAS's ?trmm, and the same for a packed matrix.
// They do nothing if the core library lacks the routine.

#define KIV_TRIANGULAR_MULTIPLIES(P, T)                                                                         \
  void qor_blas4pux_##P##trmm(const char* side, const char* uplo, const char* transa, const char* diag,         \
                              const std::int32_t* m, const std::int32_t* n, const T* alpha, const T* a,         \
                              const std::int32_t* lda, T* b, const std::int32_t* ldb);                          \
  void qor_blas4pux_##P##ptrmm(const char* side, const char* uplo, const char* transa, const char* diag,        \
                               const std::int32_t* m, const std::int32_t* n, const T* alpha, const T* ap, T* b, \
                               const std::int32_t* ldb);
KIV_TRIANGULAR_MULTIPLIES(s, float)
KIV_TRIANGULAR_MULTIPLIES(d, double)
#undef KIV_TRIANGULAR_MULTIPLIES
}
#pragma GCC visibility pop
