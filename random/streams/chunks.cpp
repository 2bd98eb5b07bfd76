// A stream's list of chunks, and the process-wide table through which streams share read-only data.
#include "random/streams/chunks.h"

#include <x86intrin.h>

#include <cstring>

#include "support/qor_core.h"

namespace {
constexpr u32 table_rows = 128;
constexpr u32 rows_for_chunks = 127;  // chunks leave the last row to __kivCreateGlobRODataTableEntry

// The rows in use come first, in no order.
RODataTableEntry _GlobRODataTable[table_rows];
i32 row_size[table_rows];  // bytes of a row's data, -1 if unknown
u32 _GlobRODataTableCount;
i32 _KIV_GLOB_RO_DATA_TABLE_LOCKER_1;

// The core library's lock lets the others sleep, and is free in a child that is forked while a thread has it.
void _kivGlobRODataTableLock() { qor_serv_lock(&_KIV_GLOB_RO_DATA_TABLE_LOCKER_1); }
void _kivGlobRODataTableUnLock() { qor_serv_unlock(&_KIV_GLOB_RO_DATA_TABLE_LOCKER_1); }

struct TableLock {
  TableLock() { _kivGlobRODataTableLock(); }
  ~TableLock() { _kivGlobRODataTableUnLock(); }
};

bool is_null(const u64* key) { return !key || (key[0] == 0 && key[1] == 0); }

bool has_key(const RODataTableEntry& row, const u64* key) { return row.key[0] == key[0] && row.key[1] == key[1]; }

// The functions that take no lock are called under it.
RODataTableEntry* find_row(const u64* key) {
  for (u32 i = 0; i < _GlobRODataTableCount; ++i) {
    if (has_key(_GlobRODataTable[i], key)) return &_GlobRODataTable[i];
  }
  return nullptr;
}

RODataTableEntry* append_row(const u64* key, void* data, i32 size) {
  row_size[_GlobRODataTableCount] = size;
  RODataTableEntry& row = _GlobRODataTable[_GlobRODataTableCount++];
  row = {{key[0], key[1]}, 1, data};
  return &row;
}

bool same_data(const RODataTableEntry& row, const StreamChunk& node) {
  return row_size[&row - _GlobRODataTable] == node.size && std::memcmp(row.data, node.data, node.size) == 0;
}

// Shares the node's data through the row of its key. Without one, and with no room for it, the node becomes private:
// a key that it kept could name another's row by the time the node is released.
void share(StreamChunk& node, bool trusted_key) {
  if (is_null(node.key)) return;
  TableLock lock;
  if (RODataTableEntry* row = find_row(node.key); row && (trusted_key || same_data(*row, node))) {
    ++row->refcount;
    node.data = row->data;
  } else if (!row && _GlobRODataTableCount < rows_for_chunks) {
    append_row(node.key, node.data, node.size);
  } else {
    node.key[0] = node.key[1] = 0;
  }
}

int add_chunk(StreamState* stream, u32 id, const u64* key, void* data, i32 size, bool trusted_key) {
  auto* node = static_cast<StreamChunk*>(qor_serv_allocate(sizeof(StreamChunk), block_alignment));
  if (!node) return KIV_ERR_NO_MEMORY;
  *node = {id, size, data, stream->chunks, {key ? key[0] : 0, key ? key[1] : 0}};
  share(*node, trusted_key);
  stream->chunks = node;
  return KIV_OK;
}

void release(StreamChunk* node) {
  RODataTableEntry* row;
  if (__kivFindGlobRODataTableEntry(&row, node->key) == KIV_OK) {
    __kivUnregisterGlobRODataReference(node->key);
  } else if (node->data) {
    qor_serv_deallocate(node->data);
  }
  qor_serv_deallocate(node);
}
}  // namespace

int __kivFindGlobRODataTableEntry(RODataTableEntry** row, const u64* key) {
  if (is_null(key)) return KIV_ERR_RO_NOT_FOUND;
  TableLock lock;
  RODataTableEntry* found = find_row(key);
  if (!found) return KIV_ERR_RO_NOT_FOUND;
  *row = found;
  return KIV_OK;
}

int __kivCreateGlobRODataTableEntry(RODataTableEntry** row, const u64* key, void* data) {
  TableLock lock;
  if (_GlobRODataTableCount >= table_rows) return KIV_ERR_RO_TABLE_FULL;
  *row = append_row(key, data, -1);
  return KIV_OK;
}

void __kivRegisterGlobRODataReference(StreamChunk* node, const u64* key) {
  if (is_null(key)) return;
  TableLock lock;
  if (RODataTableEntry* row = find_row(key)) {
    ++row->refcount;
    node->data = row->data;
  }
}

void __kivUnregisterGlobRODataReference(const u64* key) {
  if (is_null(key)) return;
  TableLock lock;
  for (u32 i = 0; i < _GlobRODataTableCount; ++i) {
    RODataTableEntry& row = _GlobRODataTable[i];
    if (!has_key(row, key) || --row.refcount != 0) continue;
    if (row.data) qor_serv_deallocate(row.data);
    u32 last = --_GlobRODataTableCount;
    row = _GlobRODataTable[last];
    row_size[i] = row_size[last];
  }
}

int __kivGenerateNewGlobalRODataTableEntryId(u64* key, u64 word) {
  key[1] = word;
  RODataTableEntry* row;
  do {
    key[0] = __rdtsc();
  } while (__kivFindGlobRODataTableEntry(&row, key) == KIV_OK);
  return KIV_OK;
}

int __kivAddChunk(StreamState* stream, u32 id, const u64* key, void* data, i32 size) {
  return add_chunk(stream, id, key, data, size, true);
}

void* new_chunk_data(i64 bytes) {
  if (bytes > INT32_MAX) return nullptr;  // the size that a chunk can tell
  void* data = qor_serv_allocate(bytes, block_alignment);
  return data ? std::memset(data, 0, bytes) : nullptr;
}

int add_chunk_data(StreamState* stream, ChunkId id, void* data, i64 bytes, const u64* key) {
  if (!data) return KIV_ERR_NO_MEMORY;
  const int status = __kivAddChunk(stream, id, key, data, i32(bytes));
  if (status < 0) qor_serv_deallocate(data);
  return status;
}

int add_loaded_chunk(StreamState* stream, u32 id, const u64* key, void* data, i32 size) {
  return add_chunk(stream, id, key, data, size, false);
}

void* __kivSearchChunk(const StreamState* stream, u32 id) {
  for (const StreamChunk* node = stream->chunks; node; node = node->next) {
    if (node->id == id) return node->data;
  }
  return nullptr;
}

i32 __kivGetNumChunks(const StreamState* stream) {
  i32 count = 0;
  for (const StreamChunk* node = stream->chunks; node; node = node->next) ++count;
  return count;
}

void __kivDeleteChunksById(StreamState* stream, u32 id) {
  for (StreamChunk** link = &stream->chunks; *link;) {
    StreamChunk* node = *link;
    if (node->id == id) {
      *link = node->next;
      release(node);
    } else {
      link = &node->next;
    }
  }
}

void __kivDeleteChunks(StreamState* stream) {
  while (StreamChunk* node = stream->chunks) {
    stream->chunks = node->next;
    release(node);
  }
}
