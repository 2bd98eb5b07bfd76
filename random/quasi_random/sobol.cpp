// Sobol's sequence: direction numbers follow from a primitive polynomial and some initial odd numbers m.
// The built-in ones are Bratley and Fox's.
#include "random/quasi_random/quasi_random.h"

namespace {
struct {
  u32 polynomial;
  std::array<u32, 8> initial;
} constexpr built_in[] = {
#include "random/quasi_random/sobol_numbers.inc"
};

template <class Value> constexpr auto table(Value value) {
  std::array<decltype(value(built_in[0])), std::size(built_in)> values{};
  for (std::size_t r = 0; r < values.size(); ++r) values[r] = value(built_in[r]);
  return values;
}
}  // namespace

constinit const std::array<u32, std::size(built_in)> uSobolIrredPoly = table([](auto& row) { return row.polynomial; });
constinit const std::array<i32, std::size(built_in)> iSobolIrredPolyDeg =
    table([](auto& row) { return degree(row.polynomial); });
constinit const std::array<std::array<u32, 8>, std::size(built_in)> uSobolMInit =
    table([](auto& row) { return row.initial; });

namespace {
// What direction numbers are made from.
struct Source {
  u32 dimen;
  u32 first = 1;  // dimension with a polynomial; what comes before is van der Corput's sequence
  const u32* polynomials = uSobolIrredPoly.data();
  const u32* initial = uSobolMInit[0].data();
  u64 given = std::size(built_in[0].initial);  // initial numbers for each polynomial
  const u32* directions = nullptr;             // the finished numbers instead

  bool has_fit_degrees() const {
    return directions || std::all_of(polynomials, polynomials + dimen - first,
                                     [this](u32 p) { return degree(p) >= 1 && u32(degree(p)) <= given; });
  }

  void operator()(u32 d, u32* v) const {
    if (directions) {
      std::copy_n(directions + 32 * std::size_t(d), 32, v);
      return;
    }
    std::fill_n(v, 32, 1);
    if (d >= first) {
      u32 p = polynomials[d - first];
      int e = degree(p);
      std::copy_n(initial + (d - first) * given, e, v);
      for (int k = e; k < 32; ++k) {
        // m[k] = m[k - e] ^ the sum of 2^(e - j) m[k - e + j] over the polynomial's terms x^j, j < e
        v[k] = v[k - e];
        for (int j = 0; j < e; ++j) v[k] ^= (p >> j & 1) * v[k - e + j] << (e - j);
      }
    }
    for (int k = 0; k < 32; ++k) v[k] <<= 31 - k;
  }
};

struct Sobol : QuasiRandom<Sobol, QRNG_SOBOL_DIMENSIONS> {
  static int seed(State& s, int n, const u32* params) {
    UserParams user(n, params);
    const Source source = read(user);
    if (user.format) return __kivSobolInitUserParams(s, user.format, source);
    const Source built_in_source = {built_in_dimension(n, params, capacity)};
    return start_in_state(s, built_in_source.dimen, built_in_source);
  }

  static i64 chunk_size(const State& s, u32 id) { return chunk_size(s.dimen, id); }

  static Points user_points(const State& s) {
    void *directions = __kivSearchChunk(&s, CHUNK_SOBOL_DIRECTIONS), *point = __kivSearchChunk(&s, CHUNK_SOBOL_POINT);
    return directions && point ? chunk_points(s.dimen, directions, point) : Points{};
  }

 private:
  static bool is_kept_in_chunks(u32 format) { return format >= QRNG_POLYNOMIALS_AND_NUMBERS; }

  static int __kivSobolInitUserParams(State& s, u32 format, const Source& source) {
    if (!source.has_fit_degrees()) return KIV_ERR_BAD_ARGUMENT;
    return is_kept_in_chunks(format) ? start_in_chunks(s, source) : start_in_state(s, source.dimen, source);
  }

  // Leaves no format if the words don't make one.
  static Source read(UserParams& user) {
    Source source = {user.dimen};
    auto take_polynomials = [&] { source.polynomials = user.take(source.dimen - source.first); };
    auto take_initial_numbers = [&] {
      const u32* given = user.take(1);
      if (!given) return;
      source.given = *given;
      source.initial = user.take((source.dimen - source.first) * source.given);
    };
    switch (user.format) {
      case QRNG_POLYNOMIALS:
        take_polynomials();
        break;
      case QRNG_INITIAL_NUMBERS:
        take_initial_numbers();
        break;
      case QRNG_ALL_POLYNOMIALS_AND_NUMBERS:
        source.first = 0;
        [[fallthrough]];
      case QRNG_POLYNOMIALS_AND_NUMBERS:
        take_polynomials();
        take_initial_numbers();
        break;
      case QRNG_DIRECTIONS:
        source.directions = user.take(32 * u64(source.dimen));
        break;
      default:
        user.format = 0;
    }
    if (!is_kept_in_chunks(user.format) && source.dimen > capacity) user.format = 0;
    return source;
  }

  static i64 chunk_size(i64 dimen, u32 id) {
    // The size of the direction numbers is part of the saved format. It is more than they need.
    if (id == CHUNK_SOBOL_DIRECTIONS) return 4 * (64 * dimen - 128 * (dimen % 16) + 2048);
    return id == CHUNK_SOBOL_POINT ? 4 * dimen : -1;
  }

  // One chunk has the direction numbers by dimension, and then the planes. Copies of the stream share it.
  static Points chunk_points(u32 dimen, void* directions, void* point) {
    u32* planes = static_cast<u32*>(directions) + 32 * std::size_t(dimen);
    return {dimen, static_cast<u32*>(point), planes, plane_words(dimen)};
  }

  static int start_in_chunks(State& s, const Source& source) {
    i64 size = chunk_size(source.dimen, CHUNK_SOBOL_DIRECTIONS);
    u32* directions = static_cast<u32*>(new_chunk_data(size));
    if (!directions) return KIV_ERR_NO_MEMORY;
    fill_planes(chunk_points(source.dimen, directions, nullptr), source, directions, 32);
    u64 key[2];
    __kivGenerateNewGlobalRODataTableEntryId(key, reinterpret_cast<u64>(directions));
    int status = add_chunk_data(&s, CHUNK_SOBOL_DIRECTIONS, directions, size, key);
    if (status < 0) return status;

    size = chunk_size(source.dimen, CHUNK_SOBOL_POINT);
    void* point = new_chunk_data(size);
    status = add_chunk_data(&s, CHUNK_SOBOL_POINT, point, size);
    return status < 0 ? status : start(s, chunk_points(source.dimen, directions, point));
  }
};
}  // namespace

EXPORT_ENGINE(Sobol, Sobol);
