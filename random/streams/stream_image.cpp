// Saved streams: a header, the engine's state as it lies in memory, and a record for every chunk. The same bytes go to
// files and to memory.
//
// An image may come from anywhere. What is loaded must not make a later call read or write outside its data, so every
// field that an engine or a distribution relies on is checked, rebuilt or dropped.
#include <cstddef>
#include <cstdio>
#include <cstring>

#include "qor/kiv_streams.h"
#include "random/distributions/chunk_records.h"
#include "random/streams/chunks.h"
#include "random/streams/registry.h"
#include "support/qor_core.h"

namespace {
using u16 = std::uint16_t;

// An image starts with its version in one byte, and three letters.
constexpr u32 current_version = 2, letters = 'R' | 'N' << 8 | 'G' << 16;
constexpr u32 magic_word = current_version | letters << 8;

struct SavedStreamHeader {
  u32 magic;
  u16 header_size;
  u16 reserved;
  u32 state_size;
  u16 chunks;
  u16 reserved_end;
  u32 brng_id;
};

struct OldSavedStreamHeader {  // versions 0 and 1
  u32 magic;
  u16 ignored;
  u16 state_size;
  u16 chunks;
  u16 ignored_too;
  u32 brng_id;
};

// The chunk's data follow. Version 0 has no key.
struct [[gnu::packed]] SavedChunkRecord {
  u32 id;
  u64 key[2];
  i32 size;
};

u32 version_of(u32 magic) { return magic & 0xFF; }

// A file's name: as given, or `length` bytes of it.
class FileName {
 public:
  FileName(const char* name, int length) : text(name) {
    if (length < 0) return;
    copy = static_cast<char*>(qor_serv_allocate(std::size_t(length) + 1, block_alignment));
    text = copy;
    if (copy) *std::copy_n(name, length, copy) = 0;
  }
  ~FileName() {
    if (copy) qor_serv_deallocate(copy);
  }
  FileName(const FileName&) = delete;
  const char* text;

 private:
  char* copy = nullptr;
};

// `write` takes bytes and says whether it took them all.
template <class Write> bool save(const StreamState* stream, Write write) {
  std::size_t state_size = engine_bytes(brng_row(stream->brng_id));
  u16 chunks = u16(__kivGetNumChunks(stream));
  SavedStreamHeader header = {magic_word, sizeof header, 0, u32(state_size), chunks, 0, stream->brng_id};
  if (!write(&header, sizeof header) || !write(stream + 1, state_size)) return false;
  for (const StreamChunk* node = stream->chunks; node; node = node->next) {
    const SavedChunkRecord record = {node->id, {node->key[0], node->key[1]}, node->size};
    if (!write(&record, sizeof record) || !write(node->data, node->size)) return false;
  }
  return true;
}

// Readers fetch `count` items of `size` bytes from their source.
using Reader = int(void* destination, int size, int count, void* source);

int __kivLoadFromFile(void* destination, int size, int count, void* source) {
  bool complete = std::fread(destination, size, count, static_cast<std::FILE*>(source)) == std::size_t(count);
  return complete ? KIV_OK : KIV_ERR_FILE_READ;
}

int __kivLoadFromMemory(void* destination, int size, int count, void* source) {
  auto& image = *static_cast<const char**>(source);
  std::size_t bytes = std::size_t(size) * count;
  std::memcpy(destination, image, bytes);
  image += bytes;
  return KIV_OK;
}

// Where an image comes from, and how its faults are called there.
struct Source {
  Reader* reader;
  void* from;
  KivStatus bad_format, bad_version;

  int read(void* destination, std::size_t bytes) const { return bytes ? reader(destination, int(bytes), 1, from) : 0; }
};

// Reads the header of any version as one of the current version.
int read_header(const Source& source, SavedStreamHeader* header) {
  constexpr int magic_bytes = sizeof header->magic;
  int status = source.read(&header->magic, magic_bytes);
  if (status < 0) return status;
  if (version_of(header->magic) == current_version)
    return source.read(reinterpret_cast<char*>(header) + magic_bytes, sizeof *header - magic_bytes);
  OldSavedStreamHeader old;
  status = source.read(reinterpret_cast<char*>(&old) + magic_bytes, sizeof old - magic_bytes);
  if (status < 0) return status;
  *header = {header->magic, sizeof *header, 0, old.state_size, old.chunks, 0, old.brng_id};
  return KIV_OK;
}

int __kivValidateHeader(const Source& source, const SavedStreamHeader& header) {
  u32 magic = header.magic;
  // Some images have the letters first, and the version in the last byte.
  if (magic >> 8 != letters && (magic & 0xFFFFFF) != letters) return source.bad_format;
  if (version_of(magic) > current_version && magic >> 24 > current_version) return source.bad_version;
  BrngProperties row;
  if (__kivGetBrngProperties(header.brng_id, &row) < 0) return source.bad_format;
  if (header.state_size != engine_bytes(row) || header.header_size < sizeof header) return source.bad_format;
  return KIV_OK;
}

// May a chunk of this size be loaded for the stream?
bool fits(const StreamState* stream, u32 id, i32 size) {
  if (size < 0) return false;
  switch (id) {
    case CHUNK_SGAUSSIAN:
      return size == sizeof(BoxMullerPair<float>);
    case CHUNK_DGAUSSIAN:
      return size == sizeof(BoxMullerPair<double>);
    case CHUNK_SGAMMA:
      return size == sizeof(GammaCarry<float>);
    case CHUNK_DGAMMA:
      return size == sizeof(GammaCarry<double>);
    case CHUNK_POISSON:
      return size == sizeof(PoissonSetup);
    case CHUNK_NEGBINOMIAL:
      return size == sizeof(NegbinomialSetup);
    case CHUNK_BINOMIAL:
      return size == sizeof(BinomialSetup);
    case CHUNK_HYPERGEOMETRIC:  // the smallest record is a table of two values
      return size >= HypergeometricTableSetup::bytes(2) && size % sizeof(double) == 0;
    case CHUNK_SOBOL_DIRECTIONS:
    case CHUNK_NIEDERR_USER:
    case CHUNK_SOBOL_POINT:
    case CHUNK_VECTOR_ENGINE: {
      const EngineChecks* engine = engine_checks(stream->brng_id);
      return !engine || engine->chunk_size(*stream, id) == size;
    }
    default:
      return true;
  }
}

// Distributions search their set-up tables without bounds. With a NaN for a key they build them anew, and go on with
// the same numbers.
void forget_setup(u32 id, void* data) {
  // Bytes of all ones are a NaN, in a float key as in a double one.
  auto spoil_key = [data](std::size_t offset) { std::memset(static_cast<char*>(data) + offset, 0xFF, sizeof(double)); };
  switch (id) {
    case CHUNK_POISSON:
      spoil_key(offsetof(PoissonSetup, hat.key));
      return spoil_key(offsetof(PoissonSetup, cdf_key));
    case CHUNK_NEGBINOMIAL:
      return spoil_key(offsetof(NegbinomialSetup, key_a));
    case CHUNK_BINOMIAL:
      return spoil_key(offsetof(BinomialSetup, key_ntrial));
    case CHUNK_HYPERGEOMETRIC:
      return spoil_key(offsetof(HypergeometricKeys, key_l));
  }
}

int read_chunk(const Source& source, u32 magic, StreamState* stream) {
  u32 id;
  u64 key[2] = {};
  i32 size;
  int status = source.read(&id, sizeof id);
  if (status == KIV_OK && version_of(magic) != 0) status = source.read(key, sizeof key);
  if (status == KIV_OK) status = source.read(&size, sizeof size);
  if (status < 0) return status;
  if (!fits(stream, id, size)) return source.bad_format;

  void* data = qor_serv_allocate(size, block_alignment);
  if (!data) return KIV_ERR_NO_MEMORY;
  status = source.read(data, size);
  if (status == KIV_OK) {
    forget_setup(id, data);
    status = add_loaded_chunk(stream, id, id == CHUNK_SOBOL_DIRECTIONS ? key : nullptr, data, size);
  }
  if (status < 0 || stream->chunks->data != data) qor_serv_deallocate(data);
  return status;
}

int __kivReadChunks(const Source& source, const SavedStreamHeader& header, StreamState* stream) {
  if (header.chunks > 0 && version_of(header.magic) > current_version) return KIV_ERR_FILE_READ;
  int status = KIV_OK;
  for (int i = 0; i < header.chunks && status == KIV_OK; ++i) status = read_chunk(source, header.magic, stream);
  return status;
}

int processor_status(u32 id) {
  if (id == BRNG_TRNG && !__kivCPUisRDRAND()) return KIV_ERR_NO_RDRAND;
  if (id == BRNG_ARS5 && !__kivCPUisAES()) return KIV_ERR_NO_AES;
  return KIV_OK;
}

int check_engine(const Source& source, StreamState* stream) {
  const EngineChecks* engine = engine_checks(stream->brng_id);
  if (!engine) return KIV_OK;
  i32 family, member;
  __kivGetBrngBaseOffset(stream->brng_id, &family, &member);
  return engine->valid(*stream, member) ? engine->restore(*stream) : source.bad_format;
}

int load(StreamState** stream, const Source& source) {
  SavedStreamHeader header;
  int status = read_header(source, &header);
  if (status == KIV_OK) status = __kivValidateHeader(source, header);
  if (status < 0) return status;

  i32 family, member;
  const BrngProperties* table = __kivGetBrngBaseOffset(header.brng_id, &family, &member);
  status = __kivAllocateStream(stream, table, header.brng_id, family, member);
  if (status < 0) return status;
  status = source.read(*stream + 1, header.state_size);
  if (status == KIV_OK) status = processor_status(header.brng_id);
  if (status == KIV_OK) status = __kivReadChunks(source, header, *stream);
  if (status == KIV_OK) status = check_engine(source, *stream);
  if (status < 0) __kivDeleteStream(stream);
  return status;
}
}  // namespace

int __kivGetStreamSize(const StreamState* stream) {
  i64 size = sizeof(SavedStreamHeader) + engine_bytes(brng_row(stream->brng_id));
  for (const StreamChunk* node = stream->chunks; node; node = node->next) size += sizeof(SavedChunkRecord) + node->size;
  return size <= INT32_MAX ? int(size) : KIV_ERR_NO_MEMORY;
}

int __kivSaveStreamF(const StreamState* stream, const char* name, int namelen) {
  FileName file_name(name, namelen);
  if (!file_name.text) return KIV_ERR_NO_MEMORY;
  std::FILE* file = std::fopen(file_name.text, "wb");
  if (!file) return KIV_ERR_FILE_OPEN;
  bool saved =
      save(stream, [file](const void* data, std::size_t bytes) { return std::fwrite(data, 1, bytes, file) == bytes; });
  if (std::fclose(file) != 0) return KIV_ERR_FILE_CLOSE;
  return saved ? KIV_OK : KIV_ERR_FILE_WRITE;
}

int __kivSaveStreamM(const StreamState* stream, void* image) {
  save(stream, [to = static_cast<char*>(image)](const void* data, std::size_t bytes) mutable {
    std::memcpy(to, data, bytes);
    to += bytes;
    return true;
  });
  return KIV_OK;
}

int __kivLoadStreamF(StreamState** stream, const char* name, int namelen) {
  *stream = nullptr;
  FileName file_name(name, namelen);
  if (!file_name.text) return KIV_ERR_NO_MEMORY;
  std::FILE* file = std::fopen(file_name.text, "rb");
  if (!file) return KIV_ERR_FILE_OPEN;
  int status = load(stream, {__kivLoadFromFile, file, KIV_ERR_FILE_FORMAT, KIV_ERR_FILE_VERSION});
  if (std::fclose(file) != 0) {
    if (*stream) __kivDeleteStream(stream);
    return KIV_ERR_FILE_CLOSE;
  }
  return status;
}

int __kivLoadStreamM(StreamState** stream, const void* image) {
  *stream = nullptr;
  auto position = static_cast<const char*>(image);
  return load(stream, {__kivLoadFromMemory, &position, KIV_ERR_MEMORY_IMAGE, KIV_ERR_MEMORY_IMAGE});
}
