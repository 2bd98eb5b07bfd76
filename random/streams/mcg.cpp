// The multiplicative congruential generators MCG31M1 and MCG59.
#include "random/streams/mcg.h"

#include <algorithm>

#include "random/streams/chunks.h"
#include "random/streams/engine_frame.h"

namespace {
// Produces x -> a x mod m for two moduli, with the arithmetic taken from M. Seeding attaches a
// chunk that holds four consecutive members as lanes beside powers of a^4. Floats and doubles
// advance the lanes and then copy lane 0 to x, while raw words advance x alone, so the two
// positions can differ in between. A jump starts from x and rewrites the lanes; one that changes a
// must rewrite the powers too.
template <class M> struct Mcg {
  using Word = typename M::Word;
  template <class T> using Map = LaneMap<M, T>;
  struct State : StreamState {
    Word x;  // the next member to deliver
    Word a;
  };

  static int seed(State& s, int n, const u32* params) {
    u64 x = n >= 1 ? params[0] : 1;
    if (sizeof(Word) == 8 && n >= 2) x |= u64(params[1]) << 32;
    x = M::reduce(x);
    // Zero would repeat itself forever. For MCG31M1 a seed of 2147483647 reduces to 0 and so
    // starts from 1.
    s.x = Word(x != 0 ? x : 1);
    s.a = M::default_a;
    return add_block(s, true);
  }

  // Leaves x a^k as the start and a^nstreams as the multiplier: with nstreams 3 and k 1 the stream
  // delivers x a, x a^4, x a^7. x must move first, while a is still the old multiplier.
  static int leapfrog(State& s, int nstreams, u32 k) {
    s.x = Word(M::reduce(M::multiply(s.x, M::power(s.a, k))));
    s.a = Word(M::power(s.a, nstreams));
    VectorEngineChunk* block = find_block(s);
    if (!block) return KIV_ERR_NO_MEMORY;
    fill(*block, s.x, s.a);
    return KIV_OK;
  }

  static int skip(State& s, u64 count) {
    s.x = Word(M::reduce(M::multiply(s.x, M::power(s.a, count))));
    VectorEngineChunk* block = find_block(s);
    if (!block) return KIV_ERR_NO_MEMORY;
    // The multiplier is unchanged, so the powers still hold.
    fill_lanes(*block, s.x, s.a);
    return KIV_OK;
  }

  // Floats and doubles continue from the block's lanes.
  template <class Out> static int deliver(State& s, Out out) {
    VectorEngineChunk* block = find_block(s);
    if (!block) return KIV_ERR_NO_MEMORY;
    run(*block, out);
    s.x = Word(block->lane[0]);
    return KIV_OK;
  }

  // Raw words have their own position: they continue from x and leave the block as it is.
  static int deliver(State& s, RawOut<Word> out) {
    constexpr int worth_a_block = 32;
    if (out.n < worth_a_block) {
      for (int i = 0; i < out.n; ++i) {
        out.finish(i, s.x);
        s.x = Word(M::reduce(M::multiply(s.x, s.a)));
      }
      return KIV_OK;
    }
    VectorEngineChunk block;
    fill(block, s.x, s.a);
    run(block, out);
    s.x = Word(block.lane[0]);
    return KIV_OK;
  }

  static i64 chunk_size(const State&, u32 id) { return id == CHUNK_VECTOR_ENGINE ? sizeof(VectorEngineChunk) : -1; }

  // Only lane 0 is checked, because restore rebuilds the other lanes and the powers from it. A
  // multiplier of 0 passes, since restore replaces it with the default.
  static bool valid(const State& s, int) {
    const VectorEngineChunk* block = find_block(s);
    return is_member(s.x) && s.a < M::modulus && (!block || (block->kind == M::kind && is_member(block->lane[0])));
  }

  static int restore(State& s) {
    if (s.a == 0) s.a = M::default_a;
    VectorEngineChunk* block = find_block(s);
    if (!block) return add_block(s);
    // Continues from lane 0 and not from x, which raw words may have moved on.
    fill(*block, block->lane[0], s.a);
    return KIV_OK;
  }

 private:
  static bool is_member(u64 x) { return x > 0 && x < M::modulus; }

  static VectorEngineChunk* find_block(const State& s) {
    return static_cast<VectorEngineChunk*>(__kivSearchChunk(&s, CHUNK_VECTOR_ENGINE));
  }

  static int add_block(State& s, bool seeding = false) {
    auto* block = static_cast<VectorEngineChunk*>(new_chunk_data(sizeof(VectorEngineChunk)));
    if (!block) return KIV_ERR_NO_MEMORY;
    block->kind = M::kind;
    fill(*block, s.x, s.a, seeding);
    return add_chunk_data(&s, CHUNK_VECTOR_ENGINE, block, sizeof *block);
  }

  static void fill_lanes(VectorEngineChunk& block, u64 x, u64 a) {
    for (u64& lane : block.lane) {
      lane = x;
      x = M::reduce(M::multiply(x, a));
    }
  }

  // Images of freshly seeded streams have always carried the powers with all 64 bits of their products.
  static void fill(VectorEngineChunk& block, u64 x, u64 a, bool seeding = false) {
    fill_lanes(block, x, a);
    // The groups hold a^4, a^8, a^12 and so on, each repeated over four lanes. Unreduced MCG59
    // powers give the same members, as the vector product is masked to 59 bits.
    u64 a2 = M::multiply(a, a), a4 = M::multiply(a2, a2), power = a4;
    for (auto& group : block.power) {
      std::fill_n(group, 4, seeding ? power : M::reduce(power));
      power = M::multiply(power, a4);
    }
  }

  template <class Out> static void run(VectorEngineChunk& block, const Out& out) {
    __m256i x = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(block.lane)), power[4];
    for (int k = 0; k < 4; ++k) power[k] = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(block.power[k]));
    int i = 0;
    for (; out.n - i >= 16; i += 16) x = step<M, 16>(x, power, out, i);
    // The rest by the bits of n. A step starts behind those of the higher bits.
    if (out.n & 8) x = step<M, 8>(x, power, out, i);
    // For n = 23 the loop writes 0 to 15, then 4 values go to 16, 2 to 20 and 1 to 22.
    if (out.n & 4) x = step<M, 4>(x, power, out, out.n & ~7);
    if (out.n & 2) x = step<M, 2>(x, power, out, out.n & ~3);
    if (out.n & 1) x = step<M, 1>(x, power, out, out.n & ~1);
    _mm256_storeu_si256(reinterpret_cast<__m256i*>(block.lane), x);
  }
};
}  // namespace

EXPORT_ENGINE(MCG31M1, Mcg<Mcg31m1>);
EXPORT_ENGINE(MCG59, Mcg<Mcg59>);
