// How the library's own parts add chunks to a stream.
#pragma once
#include "qor/kiv_engines.h"
#include "support/integers.h"

constexpr int block_alignment = 128;  // of streams, their chunks and the chunks' data

// Zeroed memory for a chunk, or null.
void* new_chunk_data(i64 bytes);

// Adds a chunk that takes such memory over, or frees it. Null data gives KIV_ERR_NO_MEMORY.
int add_chunk_data(StreamState* stream, ChunkId id, void* data, i64 bytes, const u64* key = nullptr);

// Adds a chunk whose key comes from outside: it joins the row of that key only if the row holds the same data.
// Like __kivAddChunk, it leaves `data` with the caller when the chunk uses a row's data instead.
int add_loaded_chunk(StreamState* stream, u32 id, const u64* key, void* data, i32 size);
