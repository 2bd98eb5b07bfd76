// Niederreiter's sequence in base 2: a dimension's direction numbers follow from an irreducible polynomial.
#include "random/quasi_random/quasi_random.h"

namespace {
constexpr u32 multiply(u32 p, u32 q) {  // modulo x^32
  u32 product = 0;
  for (; q; q >>= 1, p <<= 1) product ^= q & 1 ? p : 0;
  return product;
}

// By the sieve of Eratosthenes.
constexpr std::array<u32, QRNG_NIEDERR_DIMENSIONS> irreducible_polynomials() {
  constexpr u32 end = 1 << 12;  // the last one has the degree 11
  std::array<bool, end> reducible{};
  std::array<u32, QRNG_NIEDERR_DIMENSIONS> found{};
  auto next = found.begin();
  for (u32 p = 2; next != found.end(); ++p) {
    if (reducible[p]) continue;
    *next++ = p;
    for (u32 q = p; degree(p) + degree(q) < degree(end); ++q) reducible[multiply(p, q)] = true;
  }
  return found;
}
}  // namespace

constexpr std::array<u32, QRNG_NIEDERR_DIMENSIONS> uNiederrIrredPoly = irreducible_polynomials();
constinit const std::array<i32, QRNG_NIEDERR_DIMENSIONS> iNiederrIrredPolyDeg = [] {
  std::array<i32, QRNG_NIEDERR_DIMENSIONS> degrees{};
  std::transform(uNiederrIrredPoly.begin(), uNiederrIrredPoly.end(), degrees.begin(), degree);
  return degrees;
}();

namespace {
// Number c is column c of a matrix whose row 0 gives the highest bits. The rows are windows on binary sequences, one
// for each power of the polynomial p, that obey the recurrence of that power.
void direction_numbers(u32 p, u32* v) {
  const int e = degree(p);
  u32 power = 1;
  int power_degree = 0;
  u64 sequence = 0;  // bit m is its member m
  for (int row = 0; row < 32; ++row) {
    if (row % e == 0) {
      power = multiply(power, p);
      power_degree += e;
      sequence = (u64(1) << power_degree) - (u64(1) << row);
      u32 lower = power_degree < 32 ? power ^ 1u << power_degree : power;
      for (int m = power_degree; m < e + 31; ++m) {
        sequence |= u64(std::popcount(lower & u32(sequence >> (m - power_degree))) & 1) << m;
      }
    }
    for (int c = 0; c < 32; ++c) v[c] |= u32(sequence >> (row % e + c) & 1) << (31 - row);
  }
}

struct Niederreiter : QuasiRandom<Niederreiter, QRNG_NIEDERR_DIMENSIONS> {
  static int seed(State& s, int n, const u32* params) {
    UserParams user(n, params);
    const u32* words = user.format == QRNG_POLYNOMIALS  ? user.take(user.dimen)
                       : user.format == QRNG_DIRECTIONS ? user.take(32 * u64(user.dimen))
                                                        : nullptr;
    if (words) return __kivNiederrInitUserParams(s, user, words);
    return start_from_polynomials(s, built_in_dimension(n, params, capacity), uNiederrIrredPoly.data());
  }

  static i64 chunk_size(const State& s, u32 id) { return id == CHUNK_NIEDERR_USER ? chunk_bytes(s.dimen) : -1; }

  static Points user_points(const State& s) {
    void* data = __kivSearchChunk(&s, CHUNK_NIEDERR_USER);
    return data ? chunk_points(s.dimen, static_cast<u32*>(data)) : Points{};
  }

 private:
  static int __kivNiederrInitUserParams(State& s, const UserParams& user, const u32* words) {
    if (user.format == QRNG_DIRECTIONS) {
      return start_anywhere(s, user.dimen, [=](u32 d, u32* v) { std::copy_n(words + 32 * std::size_t(d), 32, v); });
    }
    if (std::any_of(words, words + user.dimen, [](u32 p) { return degree(p) < 1; })) return KIV_ERR_BAD_ARGUMENT;
    return start_from_polynomials(s, user.dimen, words);
  }

  static int start_from_polynomials(State& s, u32 dimen, const u32* polynomials) {
    return start_anywhere(s, dimen, [=](u32 d, u32* v) { direction_numbers(polynomials[d], v); });
  }

  // The chunk holds the 32 planes, and then the current point.
  static i64 chunk_bytes(u32 dimen) { return (32 + 1) * sizeof(u32) * i64(dimen); }
  static Points chunk_points(u32 dimen, u32* data) { return {dimen, data + 32 * std::size_t(dimen), data, dimen}; }

  template <class Numbers> static int start_anywhere(State& s, u32 dimen, const Numbers& numbers) {
    if (dimen <= capacity) return start_in_state(s, dimen, numbers);
    i64 size = chunk_bytes(dimen);
    u32* data = static_cast<u32*>(new_chunk_data(size));
    if (!data) return KIV_ERR_NO_MEMORY;
    Points p = chunk_points(dimen, data);
    fill_planes(p, numbers, nullptr, 0);
    int status = add_chunk_data(&s, CHUNK_NIEDERR_USER, data, size);
    return status < 0 ? status : start(s, p);
  }
};
}  // namespace

EXPORT_ENGINE(Niederr, Niederreiter);
