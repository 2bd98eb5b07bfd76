// What the random-number routines share: status codes, generator ids, the head of a stream, and a generator's
// description.
#pragma once
#include <cstdint>

enum KivStatus : int {
  KIV_OK = 0,
  KIV_ERR_BAD_METHOD = -2,  // no such method
  KIV_ERR_BAD_ARGUMENT = -3,
  KIV_ERR_NO_MEMORY = -4,
  KIV_ERR_NULL_POINTER = -5,     // a generator lacks a routine, or a loaded abstract stream its buffer
  KIV_ERR_INVALID_BRNG = -1000,  // no generator has that id
  KIV_ERR_NO_LEAPFROG = -1002,   // the generator doesn't offer it; likewise the next two
  KIV_ERR_NO_SKIPAHEAD = -1003,
  KIV_ERR_NO_SKIPAHEAD_EX = -1004,
  KIV_ERR_BAD_STATE_BYTES = -1008,  // a field of BrngProperties is out of range, also for the next three
  KIV_ERR_BAD_WORD_BYTES = -1009,
  KIV_ERR_BAD_SEED_WORDS = -1010,
  KIV_ERR_BAD_WORD_BITS = -1011,
  KIV_ERR_QRNG_EXHAUSTED = -1012,  // the current point's number + n is 2^32 or more, or negative
  KIV_ERR_BAD_NSTREAMS = -1013,
  KIV_ERR_NO_UNIFORM_BITS = -1014,
  KIV_ERR_FILE_CLOSE = -1100,
  KIV_ERR_FILE_OPEN = -1101,
  KIV_ERR_FILE_WRITE = -1102,
  KIV_ERR_FILE_READ = -1103,       // also for a file that ends too early
  KIV_ERR_FILE_FORMAT = -1110,     // no saved stream, or a damaged one
  KIV_ERR_FILE_VERSION = -1111,    // of a later format
  KIV_ERR_REFILL_COUNT = -1120,    // the callback returned less than 0, or more than the buffer holds
  KIV_ERR_REFILL_EMPTY = -1121,    // it returned 0
  KIV_ERR_ABSTRACT_TYPE = -1122,   // an abstract stream was asked for numbers that aren't of its type
  KIV_ERR_NO_RDRAND = -1130,       // the processor lacks the instruction
  KIV_ERR_RDRAND_RETRIES = -1131,  // it failed at every try
  KIV_ERR_NO_AES = -1140,          // the processor lacks the instructions
  KIV_ERR_MULTINOMIAL_P = -1150,   // a negative chance, or a sum that isn't near 1
  KIV_ERR_MEMORY_IMAGE = -1200,    // no saved stream, a damaged one, or one of a later format
  KIV_ERR_RO_NOT_FOUND = -3000,    // of the read-only data table, as is the next
  KIV_ERR_RO_TABLE_FULL = -3001,
};

// The basic generators. The id of a family's member k is that of the family + k. Each line tells the seed words, and
// what the generator offers beyond numbers: leapfrog, skip-ahead by 64 bits (skip) or by more (long skip), and words
// whose bits are all random (bits). The older ids 0 to 278 still name the first seven families, member by member.
//
// Streams that are numbered by their seeds, as 1, 2, 3, need MT19937, SFMT19937, ARS5 or PHILOX4X32X10. Those of MCG59,
// MCG31M1, R250, MRG32K3A and WH depend on each other over their whole length: the first two's correlate by up to 0.5,
// so that eight threads miss a 95% interval in 18% of cases. Where there is a skip, take one seed and let the streams
// skip apart, by far less than the period and, with MCG59, by no power of two.
//
// MCG59, MCG31M1, MRG32K3A and WH begin near the seed itself. With the seed 1, MCG59's first Gaussian double is -8.3 by
// GaussianInverse, and its second is 9.0 by GaussianBoxMuller2. Skip ten numbers first.
enum BrngId : std::uint32_t {
  BRNG_MCG31M1 = 0x100000,         // multiplicative, modulo 2^31 - 1. One word. Leapfrog, skip.
                                   // It repeats after 2^31 - 2 numbers, a second's work
  BRNG_R250 = 0x200000,            // shift register. One word, or its 250 words
  BRNG_MRG32K3A = 0x300000,        // combined recursive. Three words for each of two components. Skip, long skip
  BRNG_MCG59 = 0x400000,           // multiplicative, modulo 2^59. The low and the high word. Leapfrog, skip, bits
  BRNG_WH = 0x500000,              // Wichmann-Hill. One word for each of four components. Leapfrog, skip
  BRNG_SOBOL = 0x600000,           // quasi-random points, component by component. See QrngFormat. Skip.
                                   // More than 40 dimensions become one if the caller brings no numbers for them
  BRNG_NIEDERR = 0x700000,         // the same, Niederreiter's. Beyond some 50 dimensions its first points are far from
                                   // even: 65,536 paths of 252 days price an option at 56, not 10.45. Take random
                                   // numbers there, or Sobol's with direction numbers of your own
  BRNG_MT19937 = 0x800000,         // Mersenne twister. Any number of words. Skip, bits
  BRNG_MT2203 = 0x900000,          // a family of smaller twisters, likewise; their skip takes as long as drawing.
                                   // With equal seeds, members start alike for some 500 numbers: give each its own
  BRNG_IABSTRACT = 0xA00000,       // the caller's own words: see __kiviNewAbstractStream
  BRNG_DABSTRACT = 0xB00000,       // doubles
  BRNG_SABSTRACT = 0xC00000,       // floats
  BRNG_SFMT19937 = 0xD00000,       // SIMD-oriented Mersenne twister. Any number of words. Skip, bits
  BRNG_TRNG = 0xE00000,            // the processor's RDRAND. The second word is the tries for one value, or 10. Bits
  BRNG_ARS5 = 0xF00000,            // five AES rounds on a counter. Four words of key, four of counter. Both skips, bits
  BRNG_PHILOX4X32X10 = 0x1000000,  // ten Philox rounds on a counter. Two of key, four of counter. Both skips, bits
};
constexpr int BRNG_WH_MEMBERS = 273, BRNG_MT2203_MEMBERS = 6024;  // the other families have one

// A quasi-random generator's seed words are {dimen}, for the built-in direction numbers of up to so many dimensions; a
// dimension out of range is taken for 1.
constexpr std::uint32_t QRNG_SOBOL_DIMENSIONS = 40, QRNG_NIEDERR_DIMENSIONS = 318;

// Or they are {dimen, QRNG_USER_PARAMS, a QrngFormat, its words ...}. With too few words the built-in numbers serve.
// Bit j of a polynomial stands for x^j. Sobol's first dimension has no polynomial, except in the last format.
constexpr std::uint32_t QRNG_USER_PARAMS = 1;
enum QrngFormat : std::uint32_t {
  QRNG_POLYNOMIALS = 1,              // one for each dimension; for Sobol, of at most 40 dimensions
  QRNG_INITIAL_NUMBERS = 2,          // Sobol, at most 40 dimensions: a count s, then s odd numbers for each polynomial
  QRNG_POLYNOMIALS_AND_NUMBERS = 3,  // Sobol: the words of both formats above
  QRNG_DIRECTIONS = 4,               // 32 direction numbers for each dimension, as fractions of 32 bits
  QRNG_ALL_POLYNOMIALS_AND_NUMBERS = 11,
};

// In place of a leapfrog's number of streams.
constexpr int QRNG_SELECT_DIMENSION = INT32_MAX;

struct StreamChunk;

// The head of every stream. The generator's own state follows, and is saved as it lies there.
struct StreamState {
  std::uint32_t brng_id;
  std::uint32_t mark;   // always 1
  StreamChunk* chunks;  // what else it keeps (kiv_engines.h)
};

// What a generator's InitStream is to do, and what n and params then are.
enum InitMethod {
  InitFromSeeds,    // n seed words
  InitLeapfrog,     // the number of streams, and this one's index
  InitSkipAhead,    // 2, and a count of 64 bits
  InitSkipAheadEx,  // a count of n words of 64 bits, the lowest first
};

// A generator's routines, which return a KivStatus. The last three write its next n values: floats or doubles from a to
// b, or raw words. The built-in ones write nothing for n <= 0. A caller's own must return: no exception and no longjmp
// may leave them.
using InitStreamFn = int(int method, StreamState* stream, int n, const std::uint32_t* params);
using sBRngFn = int(StreamState* stream, int n, float* r, float a, float b);
using dBRngFn = int(StreamState* stream, int n, double* r, double a, double b);
using iBRngFn = int(StreamState* stream, int n, std::uint32_t* r);

// A generator family, one row of the registry. The library uses its size and its routines; the rest informs callers.
struct BrngProperties {
  std::int32_t state_bytes;    // the whole stream block, its head included
  std::int32_t seed_words;     // at least 1 in a row that is added; what the built-in ones take, BrngId tells
  std::int32_t zero_possible;  // 1 if a raw word can be 0
  std::int32_t word_bytes;     // of a raw word: 4, 8 or 16
  std::int32_t word_bits;      // that count in a raw word, at least 1
  InitStreamFn* InitStream;
  sBRngFn* sBRng;
  dBRngFn* dBRng;
  iBRngFn* iBRng;
};

// Refills an abstract stream's buffer. It writes up to *nmax fresh values from buffer[*idx] on, wrapping at *n, and
// returns how many; *nmin are needed. It must return: no exception and no longjmp may leave it.
template <class T>
using AbstractStreamCallback = int(StreamState* stream, int* n, T* buffer, int* nmin, int* nmax, int* idx);
