// Random streams: create one from a generator's id and seeds, draw from it (kiv_distributions.h), delete it.
//
// One stream serves one call at a time; give each thread its own. Every routine returns a KivStatus unless it says
// otherwise: KIV_OK, one that it lists, or KIV_ERR_NO_MEMORY. No pointer may be null.
#pragma once
#include "qor/kiv_types.h"

#pragma GCC visibility push(default)
extern "C" {

// ---- Creating, copying and deleting. Set a stream's pointer to null before: refused arguments leave it as it was.

// Creates a stream of the generator `id` from the n words `params`, whose meaning BrngId tells, and stores it in
// *stream. Missing words have defaults; with n = 0, params may be null. If the generator refuses them, *stream is set
// all the same and must be deleted. Statuses: KIV_ERR_INVALID_BRNG, also for the abstract generators, and
// KIV_ERR_BAD_ARGUMENT for a quasi-random polynomial of an unfit degree.
//
// More dimensions than a quasi-random generator has direction numbers for are no error: it gives points of one. Sobol's
// has them for 40 dimensions, and Niederreiter's for 318.
int __kivNewStreamEx(StreamState** stream, std::uint32_t id, int n, const std::uint32_t* params);

// Create a stream of the caller's own numbers: raw words, or doubles or floats that are uniform from a to b. It reads
// them from the circular buffer of n values, which `callback` fills whenever it is empty, as it is at first. Statuses:
// KIV_ERR_BAD_ARGUMENT for n = 0, a null buffer or callback, or a >= b.
//
// It serves only requests for its own type:
//    words    UniformBits
//    doubles  the distributions of doubles, and Uniform of integers
//    floats   the distributions of floats, Bernoulli, Geometric, PoissonNormal and PoissonV
//    either   Binomial, Hypergeometric, Negbinomial and PoissonPtpe: doubles for means below 27. For larger ones try
//             floats, and doubles after KIV_ERR_ABSTRACT_TYPE
//    none     Multinomial, which mostly needs both, as does Negbinomial with a small `a` and a large mean
int __kiviNewAbstractStream(StreamState** stream, int n, std::uint32_t* buffer,
                            AbstractStreamCallback<std::uint32_t>* callback);
int __kivdNewAbstractStream(StreamState** stream, int n, double* buffer, double a, double b,
                            AbstractStreamCallback<double>* callback);
int __kivsNewAbstractStream(StreamState** stream, int n, float* buffer, float a, float b,
                            AbstractStreamCallback<float>* callback);

// Creates a stream that goes on as src does. After an error, *newstream must be deleted unless it is null.
int __kivCopyStream(StreamState** newstream, const StreamState* src);

// Makes dst, a stream of the same generator, go on as src does.
int __kivCopyStreamState(StreamState* dst, const StreamState* src);

// Frees a stream with all that it owns, and sets *stream to null. If it is null already, there is nothing to delete.
int __kivDeleteStream(StreamState** stream);

// The id of the stream's generator, and no status.
std::uint32_t __kivGetStreamStateBrng(const StreamState* stream);

// ---- Splitting one sequence among several streams

// From now on the stream gives only its numbers k, k + nstreams, k + 2 nstreams and so on. A quasi-random stream takes
// only nstreams = QRNG_SELECT_DIMENSION, and then gives only the component k of its points. Statuses:
// KIV_ERR_BAD_NSTREAMS for nstreams < 0, KIV_ERR_NO_LEAPFROG.
int __kivLeapfrogStream(StreamState* stream, std::uint32_t k, int nstreams);

// Skips nskip numbers of the generator or, after a leapfrog, of the stream's own. But where a quasi-random component is
// selected, it counts those of all components: skip `dimen` for each point. Statuses: KIV_ERR_NO_SKIPAHEAD, also for a
// skip beyond a quasi-random sequence's end; KIV_ERR_NO_AES.
//
// A continuous distribution takes so many of the generator's numbers for each of its own:
//    1              Uniform, Exponential, Gumbel, Cauchy, Rayleigh, Weibull, and Gaussian by GaussianInverse
//    1, in pairs    Gaussian by GaussianBoxMuller2
//    2              Laplace, and Gaussian by GaussianBoxMuller
//    as Gaussian    Lognormal, and each element of GaussianMV
//    nu, or nu / 2  ChiSquare, for nu = 1 and 3, or for an even nu up to 16
//    it varies      ChiSquare for any other nu, Gamma and Beta, since they reject candidates
// What a distribution keeps for its next call, as GaussianBoxMuller2 and Gamma do, stays through a skip. So split a
// sequence before you draw from it, or else its parts may start with the same number.
int __kivSkipAheadStream(StreamState* stream, std::uint64_t nskip);

// The same for a count of n words, the lowest first. Statuses: KIV_ERR_NO_SKIPAHEAD_EX, KIV_ERR_NO_AES.
int __kivSkipAheadStreamEx(StreamState* stream, int n, const std::uint64_t* nskip);

// ---- Saving and loading. A file and an image in memory have the same bytes. A file's name is the first `namelen`
// bytes of `name` or, if that is negative, those up to a zero byte.

// Overwrites the file in place. To keep an older image until the new one is complete, save under another name and then
// rename it. Statuses: KIV_ERR_FILE_OPEN, KIV_ERR_FILE_WRITE, KIV_ERR_FILE_CLOSE.
int __kivSaveStreamF(const StreamState* stream, const char* name, int namelen);

// Creates a stream that goes on where the saved one stood; after an error *stream is null. An abstract stream comes
// back without its buffer, and gives no numbers. Statuses: KIV_ERR_FILE_OPEN, KIV_ERR_FILE_READ, KIV_ERR_FILE_CLOSE,
// KIV_ERR_FILE_FORMAT, KIV_ERR_FILE_VERSION, and KIV_ERR_NO_RDRAND or KIV_ERR_NO_AES if the processor can't run it.
int __kivLoadStreamF(StreamState** stream, const char* name, int namelen);

// The bytes of the stream's image, or a negative status. Drawing from a stream may change them.
int __kivGetStreamSize(const StreamState* stream);

// Writes those bytes to `image`.
int __kivSaveStreamM(const StreamState* stream, void* image);

// As __kivLoadStreamF, with KIV_ERR_MEMORY_IMAGE for a wrong format or version. It is told no length, and a damaged
// image can make it read past the end: load images from strangers through a file.
int __kivLoadStreamM(StreamState** stream, const void* image);

// ---- Generators

// Describes the generator `id`. Statuses: KIV_ERR_INVALID_BRNG.
int __kivGetBrngProperties(std::uint32_t id, BrngProperties* out);

// Adds a generator of the caller's own and returns its id, or a negative status: KIV_ERR_BAD_STATE_BYTES,
// KIV_ERR_BAD_WORD_BYTES, KIV_ERR_BAD_SEED_WORDS, KIV_ERR_BAD_WORD_BITS, KIV_ERR_NULL_POINTER for a missing routine,
// KIV_ERR_NO_MEMORY once there are 512 families. No other thread may work with streams meanwhile.
int __kivRegisterBrng(const BrngProperties* p);

// The number of generator families, built in and added.
int __kivGetNumRegBrngs(void);
}
#pragma GCC visibility pop
