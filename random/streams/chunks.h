#pragma once
#include "qor/kiv_engines.h"

// Adds a chunk whose key comes from outside: it joins the row of that key only if the row holds the same data.
// Like __kivAddChunk, it leaves `data` with the caller when the chunk uses a row's data instead.
int add_loaded_chunk(StreamState* stream, u32 id, const u64* key, void* data, i32 size);
