// Random streams as the library's parts and their callers share them: the stream block, its chunks, the registry's
// rows, generator ids and status codes.
#pragma once
#include "qor/integers.h"

enum KivStatus : int {
  KIV_OK = 0,
  KIV_ERR_BAD_METHOD = -2,
  KIV_ERR_BAD_ARGUMENT = -3,
  KIV_ERR_NO_MEMORY = -4,
  KIV_ERR_NULL_POINTER = -5,
  KIV_ERR_INVALID_BRNG = -1000,
  KIV_ERR_NO_LEAPFROG = -1002,
  KIV_ERR_NO_SKIPAHEAD = -1003,
  KIV_ERR_NO_SKIPAHEAD_EX = -1004,
  KIV_ERR_BAD_STATE_BYTES = -1008,
  KIV_ERR_BAD_WORD_BYTES = -1009,
  KIV_ERR_BAD_SEED_WORDS = -1010,
  KIV_ERR_BAD_WORD_BITS = -1011,
  KIV_ERR_QRNG_EXHAUSTED = -1012,
  KIV_ERR_BAD_NSTREAMS = -1013,
  KIV_ERR_NO_UNIFORM_BITS = -1014,
  KIV_ERR_FILE_CLOSE = -1100,
  KIV_ERR_FILE_OPEN = -1101,
  KIV_ERR_FILE_WRITE = -1102,
  KIV_ERR_FILE_READ = -1103,
  KIV_ERR_FILE_FORMAT = -1110,
  KIV_ERR_FILE_VERSION = -1111,
  KIV_ERR_REFILL_COUNT = -1120,
  KIV_ERR_REFILL_EMPTY = -1121,
  KIV_ERR_ABSTRACT_TYPE = -1122,
  KIV_ERR_NO_RDRAND = -1130,
  KIV_ERR_RDRAND_RETRIES = -1131,
  KIV_ERR_NO_AES = -1140,
  KIV_ERR_MULTINOMIAL_P = -1150,
  KIV_ERR_MEMORY_IMAGE = -1200,
  KIV_ERR_RO_NOT_FOUND = -3000,
  KIV_ERR_RO_TABLE_FULL = -3001,
};

// The id of a family's first member; member k of a family is the id + k.
enum BrngId : u32 {
  BRNG_MCG31M1 = 0x100000,
  BRNG_R250 = 0x200000,
  BRNG_MRG32K3A = 0x300000,
  BRNG_MCG59 = 0x400000,
  BRNG_WH = 0x500000,
  BRNG_SOBOL = 0x600000,
  BRNG_NIEDERR = 0x700000,
  BRNG_MT19937 = 0x800000,
  BRNG_MT2203 = 0x900000,
  BRNG_IABSTRACT = 0xA00000,
  BRNG_DABSTRACT = 0xB00000,
  BRNG_SABSTRACT = 0xC00000,
  BRNG_SFMT19937 = 0xD00000,
  BRNG_TRNG = 0xE00000,
  BRNG_ARS5 = 0xF00000,
  BRNG_PHILOX4X32X10 = 0x1000000,
};

enum InitMethod { InitFromSeeds, InitLeapfrog, InitSkipAhead, InitSkipAheadEx };

enum ChunkId : u32 {
  CHUNK_SGAUSSIAN = 1,         // a drawn value kept for the next call
  CHUNK_DGAUSSIAN = 2,         // likewise
  CHUNK_POISSON = 3,           // set-up tables, rebuilt when their parameters change
  CHUNK_NEGBINOMIAL = 4,       // likewise
  CHUNK_BINOMIAL = 5,          // likewise
  CHUNK_HYPERGEOMETRIC = 6,    // likewise
  CHUNK_DGAMMA = 7,            // a drawn value kept for the next call
  CHUNK_SGAMMA = 8,            // likewise
  CHUNK_SOBOL_DIRECTIONS = 9,  // the only chunk with a key
  CHUNK_NIEDERR_USER = 10,
  CHUNK_SOBOL_POINT = 13,
  CHUNK_VECTOR_ENGINE = 14,
};

// One piece of data beside a stream's engine state. Its data belongs to the row of the read-only data table that
// `key` names, or else, with the key {0, 0}, to the node.
struct StreamChunk {
  u32 id;
  i32 size;
  void* data;
  StreamChunk* next;
  u64 key[2];
};

// The head of every stream; the engine's private state follows. What follows is also the saved image.
struct StreamState {
  u32 brng_id;
  u32 mark;
  StreamChunk* chunks;
};

struct RODataTableEntry {
  u64 key[2];
  u32 refcount;
  void* data;
};

using InitStreamFn = int(int method, StreamState* stream, int n, const u32* params);
using sBRngFn = int(StreamState* stream, int n, float* r, float a, float b);
using dBRngFn = int(StreamState* stream, int n, double* r, double a, double b);
using iBRngFn = int(StreamState* stream, int n, u32* r);

// A generator family, one row of the registry.
struct BrngProperties {
  i32 state_bytes;  // the whole stream block, its head included
  i32 seed_words;
  i32 zero_possible;
  i32 word_bytes;  // of one raw output word
  i32 word_bits;
  InitStreamFn* InitStream;
  sBRngFn* sBRng;
  dBRngFn* dBRng;
  iBRngFn* iBRng;
};

// Writes up to *nmax fresh values from buffer[*idx] on, wrapping at *n, and returns how many; *nmin are needed.
template <class T>
using AbstractStreamCallback = int(StreamState* stream, int* n, T* buffer, int* nmin, int* nmax, int* idx);
