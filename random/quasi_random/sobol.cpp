// Sobol's sequence: direction numbers follow from a primitive polynomial and some initial odd numbers.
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
struct Recipe {
  u32 dimen;
  u32 first = 1;  // dimension with a polynomial; what comes before is van der Corput's sequence
  const u32* polynomials = uSobolIrredPoly.data();
  const u32* initial = uSobolMInit[0].data();
  u64 given = 8;                    // initial numbers for each polynomial
  const u32* directions = nullptr;  // the finished numbers instead

  bool sound() const {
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
      for (int k = e; k < 32; ++k) {  // the polynomial's recurrence, with powers of two
        v[k] = v[k - e];
        for (int j = 0; j < e; ++j) v[k] ^= (p >> j & 1) * v[k - e + j] << (e - j);
      }
    }
    for (int k = 0; k < 32; ++k) v[k] <<= 31 - k;
  }
};

struct Sobol : QuasiRandom<Sobol, QRNG_SOBOL_DIMENSIONS> {
  static int seed(State& s, int n, const u32* params) {
    OwnNumbers own(n, params);
    Recipe recipe = read(own);
    if (!own.format) recipe = {built_in_dimension(n, params, capacity)};
    if (!recipe.sound()) return KIV_ERR_BAD_ARGUMENT;
    return is_kept_in_chunks(own.format) ? start_in_chunks(s, recipe) : start_in_state(s, recipe.dimen, recipe);
  }

  static i64 chunk_size(const State& s, u32 id) { return chunk_size(s.dimen, id); }

  static Points user_points(const State& s) {
    void *directions = __kivSearchChunk(&s, CHUNK_SOBOL_DIRECTIONS), *point = __kivSearchChunk(&s, CHUNK_SOBOL_POINT);
    return directions && point ? chunk_points(s.dimen, directions, point) : Points{};
  }

 private:
  static bool is_kept_in_chunks(u32 format) { return format >= QRNG_POLYNOMIALS_AND_NUMBERS; }

  static Recipe read(OwnNumbers& own) {
    Recipe recipe = {own.dimen};
    auto take_polynomials = [&] { recipe.polynomials = own.take(recipe.dimen - recipe.first); };
    auto take_initial_numbers = [&] {
      const u32* given = own.take(1);
      if (!given) return;
      recipe.given = *given;
      recipe.initial = own.take((recipe.dimen - recipe.first) * recipe.given);
    };
    switch (own.format) {
      case QRNG_POLYNOMIALS:
        take_polynomials();
        break;
      case QRNG_INITIAL_NUMBERS:
        take_initial_numbers();
        break;
      case QRNG_ALL_POLYNOMIALS_AND_NUMBERS:
        recipe.first = 0;
        [[fallthrough]];
      case QRNG_POLYNOMIALS_AND_NUMBERS:
        take_polynomials();
        take_initial_numbers();
        break;
      case QRNG_DIRECTIONS:
        recipe.directions = own.take(32 * u64(recipe.dimen));
        break;
      default:
        own.format = 0;
    }
    if (!is_kept_in_chunks(own.format) && recipe.dimen > capacity) own.format = 0;
    return recipe;
  }

  static i64 chunk_size(i64 dimen, u32 id) {
    if (id == CHUNK_SOBOL_DIRECTIONS) return 4 * (64 * dimen - 128 * (dimen % 16) + 2048);
    return id == CHUNK_SOBOL_POINT ? 4 * dimen : -1;
  }

  // One chunk has the direction numbers by dimension, and then the planes. Copies of the stream share it.
  static Points chunk_points(u32 dimen, void* directions, void* point) {
    u32* planes = static_cast<u32*>(directions) + 32 * std::size_t(dimen);
    return {dimen, static_cast<u32*>(point), planes, plane_words(dimen)};
  }

  static int start_in_chunks(State& s, const Recipe& recipe) {
    i64 size = chunk_size(recipe.dimen, CHUNK_SOBOL_DIRECTIONS);
    u32* directions = new_chunk_data(size);
    if (!directions) return KIV_ERR_NO_MEMORY;
    fill_planes(chunk_points(recipe.dimen, directions, nullptr), recipe, directions, 32);
    u64 key[2];
    __kivGenerateNewGlobalRODataTableEntryId(key, reinterpret_cast<u64>(directions));
    int status = add_chunk_data(s, CHUNK_SOBOL_DIRECTIONS, directions, size, key);
    if (status < 0) return status;

    size = chunk_size(recipe.dimen, CHUNK_SOBOL_POINT);
    u32* point = new_chunk_data(size);
    status = add_chunk_data(s, CHUNK_SOBOL_POINT, point, size);
    return status < 0 ? status : start(s, chunk_points(recipe.dimen, directions, point));
  }
};
}  // namespace

EXPORT_ENGINE(Sobol, Sobol);
