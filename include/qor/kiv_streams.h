// The services of random streams. Every routine returns a KivStatus unless it says otherwise.
#pragma once
#include <array>

#include "qor/kiv_types.h"

#pragma GCC visibility push(default)
extern "C" {
// Streams.
int __kivNewStreamEx(StreamState** stream, u32 id, int n, const u32* params);
int __kivAllocateStream(StreamState** stream, const BrngProperties* table, u32 id, i32 family, i32 member);
int __kiviNewAbstractStream(StreamState** stream, int n, u32* buffer, AbstractStreamCallback<u32>* callback);
int __kivdNewAbstractStream(StreamState** stream, int n, double* buffer, double a, double b,
                            AbstractStreamCallback<double>* callback);
int __kivsNewAbstractStream(StreamState** stream, int n, float* buffer, float a, float b,
                            AbstractStreamCallback<float>* callback);
int __kivLeapfrogStream(StreamState* stream, u32 k, int nstreams);
int __kivSkipAheadStream(StreamState* stream, u64 nskip);
int __kivSkipAheadStreamEx(StreamState* stream, int n, const u64* nskip);
int __kivDeleteStream(StreamState** stream);
int __kivCopyStream(StreamState** newstream, const StreamState* src);
int __kivCopyStreamState(StreamState* dst, const StreamState* src);
int __kivCopyChunks(StreamState* dst, const StreamState* src);
u32 __kivGetStreamStateBrng(const StreamState* stream);  // the id, no status

// Chunks of a stream. Added data belongs to the stream, or to the table's row when a key is given and there is room.
int __kivAddChunk(StreamState* stream, u32 id, const u64* key, void* data, i32 size);
void* __kivSearchChunk(const StreamState* stream, u32 id);  // the newest chunk's data, or null
i32 __kivGetNumChunks(const StreamState* stream);
void __kivDeleteChunksById(StreamState* stream, u32 id);
void __kivDeleteChunks(StreamState* stream);

// The process-wide table of data that several streams read.
int __kivFindGlobRODataTableEntry(RODataTableEntry** row, const u64* key);
int __kivCreateGlobRODataTableEntry(RODataTableEntry** row, const u64* key, void* data);
void __kivRegisterGlobRODataReference(StreamChunk* node, const u64* key);
void __kivUnregisterGlobRODataReference(const u64* key);
int __kivGenerateNewGlobalRODataTableEntryId(u64* key, u64 word);

// The registry of generator families: by family, and by the older ids.
extern std::array<BrngProperties, 512> __RegBrngsNew;
extern const std::array<BrngProperties, 512> __RegBrngs;
const BrngProperties* __kivGetBrngBaseOffset(u32 id, i32* family, i32* member);  // the id's table; checks nothing
int __kivIsBrngValid(const BrngProperties* table, i32 family, i32 member);
int __kivGetBrngProperties(u32 id, BrngProperties* out);
int __kivRegisterBrng(const BrngProperties* p);  // the new family's id, or a negative status
int __kivGetNumRegBrngs(void);
int __kivCPUisRDRAND(void);  // 1 or 0, like the next one
int __kivCPUisAES(void);
int __kivCPUisVAES(void);

// Saving and loading. A negative `namelen` means that the name ends with a zero byte.
int __kivSaveStreamF(const StreamState* stream, const char* name, int namelen);
int __kivLoadStreamF(StreamState** stream, const char* name, int namelen);
int __kivSaveStreamM(const StreamState* stream, void* image);
int __kivLoadStreamM(StreamState** stream, const void* image);
int __kivGetStreamSize(const StreamState* stream);  // bytes of the image
}
#pragma GCC visibility pop

// The registry row of a valid id, as every stream carries one.
inline const BrngProperties& brng_row(u32 id) {
  i32 family, member;
  const BrngProperties* table = __kivGetBrngBaseOffset(id, &family, &member);
  return table[family];
}
