// Creating, splitting, copying and deleting streams.
#include <cstring>

#include "qor/kiv_streams.h"
#include "random/streams/chunks.h"
#include "random/streams/registry.h"
#include "support/qor_core.h"

namespace {
// Serves the three abstract-stream creators, which have already checked their arguments. `range`
// is empty for integers and holds a and b for floating-point numbers. The record holds addresses
// of this call's own parameters, so those pointers are good only while the creating call runs.
template <class T, class... Range>
int new_abstract_stream(StreamState** stream, u32 id, int n, T* buffer, AbstractStreamCallback<T>* callback,
                        const Range&... range) {
  i32 family, member;
  const BrngProperties* table = __kivGetBrngBaseOffset(id, &family, &member);
  int status = __kivAllocateStream(stream, table, id, family, member);
  if (status < 0) return status;
  // The engine takes a record of pointers, counted in 32-bit words: length, buffer, ends of the range, callback.
  const void* params[] = {&n, buffer, &range..., reinterpret_cast<const void*>(callback)};
  // A pointer fills two 32-bit words: three pointers give a count of 6 for integers, five give 10
  // with a range.
  return table[family].InitStream(InitFromSeeds, *stream, int(2 * std::size(params)),
                                  reinterpret_cast<const u32*>(params));
}
}  // namespace

// Header and engine state share one zeroed block, with the state right behind the header, which is
// why other functions reach it as `stream + 1`. If the generator is rejected, `*stream` stays
// untouched; if memory runs out, it is null.
int __kivAllocateStream(StreamState** stream, const BrngProperties* table, u32 id, i32 family, i32 member) {
  // Must come first, as the row `table[family]` is read for the size below.
  int status = __kivIsBrngValid(table, family, member);
  if (status < 0) return status;
  std::size_t bytes = sizeof(StreamState) + engine_bytes(table[family]);
  *stream = static_cast<StreamState*>(qor_serv_allocate(bytes, block_alignment));
  if (!*stream) return KIV_ERR_NO_MEMORY;
  std::memset(static_cast<void*>(*stream), 0, bytes);  // a saved image must not carry old heap content
  **stream = {.brng_id = id, .mark = 1, .chunks = nullptr};
  return KIV_OK;
}

int __kivNewStreamEx(StreamState** stream, u32 id, int n, const u32* params) {
  // These engines take a record of pointers, which only the abstract creators below build.
  if (id == BRNG_IABSTRACT || id == BRNG_DABSTRACT || id == BRNG_SABSTRACT) return KIV_ERR_INVALID_BRNG;
  i32 family, member;
  const BrngProperties* table = __kivGetBrngBaseOffset(id, &family, &member);
  int status = __kivAllocateStream(stream, table, id, family, member);
  return status < 0 ? status : table[family].InitStream(InitFromSeeds, *stream, n, params);
}

int __kiviNewAbstractStream(StreamState** stream, int n, u32* buffer, AbstractStreamCallback<u32>* callback) {
  if (n == 0 || !buffer || !callback) return KIV_ERR_BAD_ARGUMENT;
  return new_abstract_stream(stream, BRNG_IABSTRACT, n, buffer, callback);
}

int __kivdNewAbstractStream(StreamState** stream, int n, double* buffer, double a, double b,
                            AbstractStreamCallback<double>* callback) {
  // Written as !(a < b) so that a NaN at either end is refused too, as is an empty range such as a
  // = b = 1.
  if (n == 0 || !buffer || !(a < b) || !callback) return KIV_ERR_BAD_ARGUMENT;
  return new_abstract_stream(stream, BRNG_DABSTRACT, n, buffer, callback, a, b);
}

int __kivsNewAbstractStream(StreamState** stream, int n, float* buffer, float a, float b,
                            AbstractStreamCallback<float>* callback) {
  if (n == 0 || !buffer || !(a < b) || !callback) return KIV_ERR_BAD_ARGUMENT;
  return new_abstract_stream(stream, BRNG_SABSTRACT, n, buffer, callback, a, b);
}

// The engine gets `nstreams` in place of a parameter count, and `k` as the single word pointed to.
int __kivLeapfrogStream(StreamState* stream, u32 k, int nstreams) {
  if (nstreams < 0) return KIV_ERR_BAD_NSTREAMS;
  return brng_row(stream->brng_id).InitStream(InitLeapfrog, stream, nstreams, &k);
}

int __kivSkipAheadStream(StreamState* stream, u64 nskip) {
  // The one 64-bit count is announced as two 32-bit words.
  return brng_row(stream->brng_id).InitStream(InitSkipAhead, stream, 2, reinterpret_cast<const u32*>(&nskip));
}

int __kivSkipAheadStreamEx(StreamState* stream, int n, const u64* nskip) {
  // Here `n` is passed undoubled, although the pointer is recast to 32-bit words.
  return brng_row(stream->brng_id).InitStream(InitSkipAheadEx, stream, n, reinterpret_cast<const u32*>(nskip));
}

int __kivDeleteStream(StreamState** stream) {
  if (!*stream) return KIV_OK;
  // The chunk list is reached through the stream, so it goes before the block itself.
  __kivDeleteChunks(*stream);
  qor_serv_deallocate(*stream);
  *stream = nullptr;
  return KIV_OK;
}

int __kivCopyStream(StreamState** newstream, const StreamState* src) {
  i32 family, member;
  const BrngProperties* table = __kivGetBrngBaseOffset(src->brng_id, &family, &member);
  int status = __kivAllocateStream(newstream, table, src->brng_id, family, member);
  if (status < 0) return status;
  // This also copies the header with its `chunks` pointer, which must be cleared before chunks are
  // added, or both streams would hold the source's list.
  std::memcpy(static_cast<void*>(*newstream), src, sizeof(StreamState) + engine_bytes(table[family]));
  (*newstream)->chunks = nullptr;
  return __kivCopyChunks(*newstream, src);
}

// Keeps the header of `dst`, including its generator id. The size is taken from `src`, so both
// engines must have states of equal size.
int __kivCopyStreamState(StreamState* dst, const StreamState* src) {
  // Otherwise the stream would delete the very chunks it is about to copy.
  if (dst == src) return KIV_OK;
  std::memcpy(static_cast<void*>(dst + 1), src + 1, engine_bytes(brng_row(src->brng_id)));
  __kivDeleteChunks(dst);
  return __kivCopyChunks(dst, src);
}

// The copies end up in the opposite order, since each is added at the head.
int __kivCopyChunks(StreamState* dst, const StreamState* src) {
  for (const StreamChunk* node = src->chunks; node; node = node->next) {
    RODataTableEntry* row;
    void* data = node->data;
    // Data found in the global read-only table are shared by pointer; other data get a copy of
    // their own.
    bool shared = __kivFindGlobRODataTableEntry(&row, node->key) == KIV_OK;
    // Stays in force if the allocation below fails, since nothing is added then.
    int status = KIV_ERR_NO_MEMORY;
    if (!shared) {
      data = qor_serv_allocate(node->size, block_alignment);
      if (data) std::memcpy(data, node->data, node->size);
    }
    if (data) status = __kivAddChunk(dst, node->id, node->key, data, node->size);
    if (status < 0) {
      // A chunk that wasn't added has no owner yet, so its private copy is freed here, but never
      // shared data.
      if (!shared && data) qor_serv_deallocate(data);
      // On failure `dst` ends up with no chunks instead of some of them.
      __kivDeleteChunks(dst);
      return status;
    }
  }
  return KIV_OK;
}

u32 __kivGetStreamStateBrng(const StreamState* stream) { return stream->brng_id; }
