// Distributions of whole numbers: their laws in every regime, and what a stream keeps for them.
#include <immintrin.h>

#include <algorithm>
#include <cfenv>
#include <cmath>
#include <functional>
#include <numeric>
#include <random>

#include "core_controls.h"
#include "qor/kiv_distributions.h"
#include "qor/pux_service.h"
#include "random/stream.h"

namespace {
// Ties a generator call to the law its numbers must follow. draw fills n numbers and hands back
// the library's status, and f need only hold from least to most. The default range, 0 without an
// upper end, suits the geometric, negative binomial and Poisson cases.
struct Case {
  std::string name;
  std::function<int(StreamState*, int, i32*)> draw;
  std::function<double(double k)> f;  // the chance of k, inside the range
  double least = 0, most = INFINITY;

  // f must not be asked outside the range: bernoulli's, for one, would answer 1 - p for k = 2.
  double chance(double k) const { return least <= k && k <= most ? f(k) : 0; }
};

// Twelve digits keep neighbouring cases apart in failure messages, such as 1 - 1e-7 and 1 -
// 1.3e-7, and print 2000000000 in full. Passing through double loses nothing of an i32.
template <class... Numbers> std::string title(const char* name, Numbers... numbers) {
  std::string all = name;
  for (double number : {double(numbers)...}) {
    char text[32];
    std::snprintf(text, sizeof text, " %.12g", number);
    all += text;
  }
  return all;
}

// Works with logarithms, as lgamma(n + 1) is ln n! and the factorials themselves would soon
// overflow a double.
double ln_choose(double n, double k) { return std::lgamma(n + 1) - std::lgamma(k + 1) - std::lgamma(n - k + 1); }
// Needs 0 < p < 1: at either end a product of zero and an infinite logarithm can give NaN. log1p
// keeps the digits of a tiny p that 1 - p would round away.
double binomial_chance(double trials, double p, double k) {
  return std::exp(ln_choose(trials, k) + k * std::log(p) + (trials - k) * std::log1p(-p));
}
double poisson_chance(double mean, double k) { return std::exp(k * std::log(mean) - mean - std::lgamma(k + 1)); }

// The lambda copies its parameters, so a Case may outlive the function that made it.
#define DRAW(name, ...) [=](StreamState* stream, int n, i32* r) { return _kiviRng##name(0, stream, n, r, __VA_ARGS__); }
// b itself is excluded, so the largest number is b - 1. The width is taken in double because
// INT32_MAX - INT32_MIN overflows an i32.
Case uniform(i32 a, i32 b) {
  return {title("uniform", a, b), DRAW(Uniform, a, b), [=](double) { return 1 / (double(b) - a); }, double(a), b - 1.};
}
Case bernoulli(double p) {
  return {title("Bernoulli", p), DRAW(Bernoulli, p), [=](double k) { return k == 1 ? p : 1 - p; }, 0, 1};
}
// Counts the failures before the first success, so it starts at 0 and has no upper end.
Case geometric(double p) {
  return {title("geometric", p), DRAW(Geometric, p), [=](double k) { return p * std::pow(1 - p, k); }};
}
Case binomial(i32 trials, double p) {
  return {title("binomial", trials, p), DRAW(Binomial, trials, p),
          [=](double k) { return binomial_chance(trials, p, k); }, 0, double(trials)};
}
// Of l items m are marked and s are drawn; k is the number of marked ones among them. When s
// exceeds the l - m unmarked items, some marked ones must turn up: for (20, 12, 13) the range is
// 12 + 13 - 20 = 5 up to 12.
Case hypergeometric(i32 l, i32 s, i32 m) {
  return {title("hypergeometric", l, s, m), DRAW(Hypergeometric, l, s, m),
          [=](double k) { return std::exp(ln_choose(m, k) + ln_choose(double(l) - m, s - k) - ln_choose(l, s)); },
          std::max(0., double(s) + m - l), double(std::min(s, m))};
}
// Computed in long double, since terms nearly cancel: for a = 1e14, lgamma is about 3e15, where
// doubles lie 0.5 apart and the difference would be worthless. a needn't be whole, hence lgamma in
// place of factorials.
Case negative_binomial(double a, double p) {
  return {title("negative binomial", a, p), DRAW(Negbinomial, a, p), [=](long double k) {
            const long double ln_ways = lgammal(k + a) - lgammal(a) - lgammal(k + 1);
            return double(std::exp(ln_ways + a * logl(p) + k * log1pl(-p)));
          }};
}
#undef DRAW
Case poisson(int method, double mean) {
  return {title("Poisson", method, mean),
          [=](StreamState* stream, int n, i32* r) { return _kiviRngPoisson(method, stream, n, r, mean); },
          [=](double k) { return poisson_chance(mean, k); }};
}
Case poisson_v(double mean) {
  return {title("Poisson V", mean),
          [=](StreamState* stream, int n, i32* r) {
            // The same mean for each number, which makes the plain Poisson law apply. The
            // temporary vector lives until the call returns, and max keeps a negative n from
            // becoming a huge size.
            return _kiviRngPoissonV(0, stream, n, r, std::vector<double>(std::max(n, 0), mean).data());
          },
          [=](double k) { return poisson_chance(mean, k); }};
}
// The first of k outcomes, of which all others have equal chances.
Case multinomial(i32 trials, int k, double p) {
  // Needs k of at least 2. For (100, 12, 0.1) the other eleven outcomes get 0.9 / 11 each. The
  // count of the first outcome alone then follows a binomial law, which is what f returns.
  std::vector<double> chances(k, (1 - p) / (k - 1));
  chances[0] = p;
  return {title("multinomial", trials, k, p),
          [=](StreamState* stream, int n, i32* r) {
            std::vector<i32> counts(std::size_t(std::max(n, 0)) * k, -7);
            const int status = _kiviRngMultinomial(0, stream, n, counts.data(), trials, k, chances.data());
            for (int i = 0; i < n && status == 0; ++i) {
              const auto row = counts.begin() + std::ptrdiff_t(i) * k;
              // A row whose counts don't add up to trials is reported as -1. That lies below
              // least, so the range checks of the tests catch it.
              r[i] = std::accumulate(row, row + k, 0) == trials ? *row : -1;
            }
            return status;
          },
          [=](double count) { return binomial_chance(trials, p, count); }, 0, double(trials)};
}

// Most tests below loop over this list, so a case added here is held to its law, to repeatability,
// to portions and to the state of the thread at once. Its parameters must be valid and must give f
// a finite value, so chances of exactly 0 or 1 belong in the tables of single tests.
std::vector<Case> all_cases() {
  std::vector<Case> cases = {
      uniform(-5, 5),
      uniform(INT32_MIN, INT32_MAX),
      bernoulli(0.3),
      geometric(0.3),
      geometric(0.02),
      // By inversion, then by rejection.
      binomial(1, 0.5),
      binomial(10, 0.3),
      binomial(50, 0.9),
      binomial(1000000, 29.9e-6),
      binomial(60, 0.5),
      binomial(200, 0.8),
      binomial(100000, 0.4),
      binomial(2000000000, 5e-3),
      // On both sides of the exact test's bounds, and inside.
      binomial(131071, 1e-3),
      binomial(131072, 1e-3),
      binomial(2000000000, 2.62e-4),
      binomial(2000000000, 2.63e-4),
      binomial(2000000000, 1 - 1e-7),
      binomial(2000000000, 1 - 1.3e-7),  // the same chance as a float
      hypergeometric(20, 8, 7),
      hypergeometric(20, 12, 7),
      hypergeometric(20, 8, 13),
      hypergeometric(20, 12, 13),
      hypergeometric(1000000000, 1000000, 10000),
      hypergeometric(1000, 80, 500),
      hypergeometric(1000, 300, 800),
      hypergeometric(32000, 16000, 16000),
      hypergeometric(2000000000, 100000000, 300000000),
      negative_binomial(2, 0.5),
      negative_binomial(0.5, 0.01),
      negative_binomial(30.5, 0.3),
      negative_binomial(50, 0.3),
      negative_binomial(2.1, 0.002),
      negative_binomial(1000000, 0.9),
      negative_binomial(3, 1e-7),
      negative_binomial(100000000, 0.9),
      // On both sides of the exact test's bounds, and inside.
      negative_binomial(8191, 0.5),
      negative_binomial(8192, 0.5),
      negative_binomial(4, 6.11e-5),
      negative_binomial(4, 6.10e-5),
      negative_binomial(0x1.fp39, 0.99999),
      negative_binomial(1e14, 1 - 2e-7),
      negative_binomial(1e14, 1 - 1e-11),
      // Where the hat's formulas fail.
      negative_binomial(1.5, 0.004),
      negative_binomial(0.7, 5e-8),
      negative_binomial(1, 9e-7),
      multinomial(1, 2, 0.3),
      multinomial(2, 32, 0.2),
      multinomial(1000, 3, 0.7),
      multinomial(100, 12, 0.1),
      poisson_v(0.05),
  };
  // Each mean goes through both methods of the plain call and through the call that takes a mean
  // for each number.
  for (double mean : {0.1, 0.9, 1.5, 3., 6., 12., 26.9, 27., 50., 101., 300., 5000., 65536., 65537., 1e7})
    for (const Case& c : {poisson(PoissonPtpe, mean), poisson(PoissonNormal, mean), poisson_v(mean)})
      cases.push_back(c);
  return cases;
}

// The chance of a range. A wide one is integrated in parts, finer at its start, where f may fall steeply.
double chance(const Case& c, i64 from, i64 to) {
  // Up to a width of 50 each part is a single number and the sum is exact.
  const i64 width = to - from, parts = std::min<i64>(width, 50);
  // The starts grow with the square of i. For a width of 1000 they are 0, 0, 1 at first, then 40
  // at i = 10 and 1000 at i = 50. An empty part adds nothing, as its length is 0.
  auto start = [=](i64 i) { return from + (width > parts ? width * i / parts * i / parts : i); };
  double sum = 0;
  // Takes the chance at the middle of a part times its length: numbers 4 to 7 count as four times
  // the chance at 5.5.
  for (i64 i = 0; i < parts; ++i)
    sum += c.chance(double(start(i) + start(i + 1) - 1) / 2) * double(start(i + 1) - start(i));
  return sum;
}

// Counts the live blocks before a test's body and again after its local streams are gone, so each
// test here also checks for leaks, including those on failing paths.
class Integer : public testing::Test {
  i64 blocks = core_live_blocks();
  void TearDown() override { EXPECT_EQ(core_live_blocks(), blocks); }
};

// A chi-square test: the numbers are sorted, counted in bins and set against n times the chance of
// each bin. The seed is fixed, so a case that passes once passes again with the same generator
// code.
TEST_F(Integer, FollowTheirLaws) {
  constexpr int n = 300000;
  std::vector<i32> r(n);
  for (const Case& c : all_cases()) {
    Stream stream(BRNG_MT19937, {1});
    ASSERT_EQ(c.draw(stream.state, n, r.data()), 0) << c.name;
    std::sort(r.begin(), r.end());
    EXPECT_TRUE(c.least <= r[0] && r[n - 1] <= c.most) << c.name;
    // Up to 60 bins between the outermost thousandths, and one for what lies outside.
    const i64 from = r[n / 1000], to = i64(r[n - n / 1000]) + 1, width = (to - from + 59) / 60;
    // How many numbers are less than k. The difference of two positions is the count in a bin; i64
    // lets a bin end beyond INT32_MAX.
    auto position = [&](i64 k) { return double(std::lower_bound(r.begin(), r.end(), k) - r.begin()); };
    // What lies outside starts as everything, and each bin takes its share away.
    double chi_square = 0, seen_outside = n, expected_outside = n;
    int bins = 0;
    // The width was rounded up, so the last bin may reach past the end. From 0 to 131 it is 3,
    // which makes 44 bins that end at 132.
    for (i64 start = from; start < to; start += width, ++bins) {
      const double seen = position(start + width) - position(start), expected = n * chance(c, start, start + width);
      chi_square += (seen - expected) * (seen - expected) / expected;
      seen_outside -= seen;
      expected_outside -= expected;
    }
    // Without this condition a law that fits entirely into the bins, such as Bernoulli's, would
    // divide by a rounding error near 0.
    if (expected_outside > 10) chi_square += std::pow(seen_outside - expected_outside, 2) / expected_outside;
    // With this many degrees of freedom the mean is bins and the variance 2 * bins. The limit is
    // five standard deviations above the mean and 5 more: about 120 for 60 bins.
    EXPECT_LT(chi_square, bins + 5 * std::sqrt(2 * bins) + 5) << c.name;  // one time in 100000 it's more
  }
}

// What a stream keeps spares time, and never changes a result.
TEST_F(Integer, GiveTheSameNumbersWhateverTheStreamKeeps) {
  // Cases follow each other at random on one stream, so a set-up left by one set of parameters is
  // soon met by another of the same distribution.
  const std::vector<Case> cases = all_cases();
  std::mt19937 random;
  Stream stream(BRNG_MT19937, {2});
  for (int step = 0; step < 3000; ++step) {
    const Case& c = cases[random() % cases.size()];
    // The copy stands at the same place in the sequence but loses what was kept, so it has to set
    // everything up anew. Its numbers are the reference.
    Stream bare(stream);
    for (u32 id : {CHUNK_POISSON, CHUNK_NEGBINOMIAL, CHUNK_BINOMIAL, CHUNK_HYPERGEOMETRIC})
      __kivDeleteChunksById(bare.state, id);
    i32 r[20], expected[20];
    const int n = 1 + int(random() % 20), first = int(random() % n);
    // The reference comes in one call, the stream's own numbers in two, with a replacement in
    // between. The first portion may be empty, the second has at least one number.
    ASSERT_EQ(c.draw(bare.state, n, expected), 0);
    ASSERT_EQ(c.draw(stream.state, first, r), 0);
    // A fatal failure inside replace would only leave replace itself; this macro ends the test
    // too.
    ASSERT_NO_FATAL_FAILURE(stream.replace(random() % 2));
    ASSERT_EQ(c.draw(stream.state, n - first, r + first), 0);
    ASSERT_TRUE(std::equal(r, r + n, expected)) << c.name;
  }
}

// Means next to each other have some of it in common, but not all. Even those that are the same float may not.
TEST_F(Integer, KeepTheSetUpOfTheLastPoissonMean) {
  Stream stream(BRNG_MT19937, {9});
  // 50.2 and 50.7 share their whole part, as do 100.2 and 100.7. 100 and 100 - 1e-9 are the same
  // float, since floats lie about 7.6e-6 apart there, yet their whole parts are 100 and 99.
  for (double mean : {50.2, 50.7, 100., 100 - 1e-9, 100.2, 100.7}) {
    Stream bare(stream);
    __kivDeleteChunksById(bare.state, CHUNK_POISSON);
    i32 r[1000], expected[1000];
    ASSERT_EQ(_kiviRngPoisson(PoissonPtpe, bare.state, 1000, expected, mean), 0);
    ASSERT_EQ(_kiviRngPoisson(PoissonPtpe, stream.state, 1000, r, mean), 0);
    EXPECT_TRUE(std::equal(r, r + 1000, expected)) << mean;
    // Equal numbers aren't enough: the streams must also end with equal images, however the set-up
    // came about.
    EXPECT_EQ(stream.image(), bare.image()) << mean;
  }
}

// From a single number a call up to more than a batch.
TEST_F(Integer, GiveTheSameNumbersInPortionsOfAnySize) {
  constexpr int n = 6000;
  for (const Case& c : all_cases()) {
    Stream stream(BRNG_MT19937, {3}), other(stream);
    std::vector<i32> r(n), portions(n);
    ASSERT_EQ(c.draw(stream.state, n, r.data()), 0);
    for (int done = 0, size; done < n; done += size) {
      // The portions run 1, 1, 1, 1, 2, 2, 3, 3, 4 and so on to over a thousand, and the last is
      // cut to end at n exactly.
      size = std::min(1 + done / 4, n - done);
      ASSERT_EQ(c.draw(other.state, size, portions.data() + done), 0);
    }
    EXPECT_EQ(r, portions) << c.name;
  }
}

// Each number may depend on its own mean and its place in the stream, but not on the means around
// it. So a draw with mixed means must agree with one of a single mean wherever the two means are
// equal.
TEST_F(Integer, TakeAMeanForEachPoissonNumber) {
  constexpr int n = 5000;
  const double means[] = {0, -3, 0.03, 0.0625, 7, 20000};
  std::vector<double> lambda(n);
  std::vector<i32> r(n), single(n);
  for (int i = 0; i < n; ++i) lambda[i] = means[i * i % 6];
  Stream stream(BRNG_MT19937, {4});
  for (double mean : means) {
    // Both copies start where stream stands, and stream itself never moves, so places in r and
    // single correspond.
    Stream first(stream), second(stream);
    _kiviRngPoissonV(0, first.state, n, r.data(), lambda.data());
    _kiviRngPoissonV(0, second.state, n, single.data(), std::vector<double>(n, mean).data());
    for (int i = 0; i < n; ++i) ASSERT_TRUE(lambda[i] != mean || r[i] == single[i]) << mean;
    // A mean of zero or less is no error here but gives zeros, unlike in the plain Poisson call,
    // which refuses -1.
    EXPECT_TRUE(mean > 0 || std::count(single.begin(), single.end(), 0) == n);
  }
}

// From a stream of floats or one of doubles, whichever the distribution takes, that always gives u.
int draw_from_constant(const Case& c, double u, int n, i32* r) {
  // Only a refusal of the stream's type leads to a second try; any other status is the answer.
  // Each temporary stream lives until its draw has returned.
  const int status = c.draw(ConstantStream<float>(u).state, n, r);
  return status == KIV_ERR_ABSTRACT_TYPE ? c.draw(ConstantStream<double>(u).state, n, r) : status;
}

TEST_F(Integer, AreMadeOfSingleUniformNumbers) {
  const struct {
    Case c;
    // Where inversion is used, the result is the first k whose cumulative chance reaches u.
    // Poisson with mean 1 has 0.368 and 0.736 for 0 and 1, so 0.7 gives 1. Binomial (3, 0.5)
    // counts from the other end: 0.9 lies above 0.875, the chance of at most 2, which makes 3, and
    // 3 - 3 = 0.
    double u;
    // The geometric results are ln(u) / ln(1 - p) rounded down: 0.3 with p = 0.5 gives 1.74 and so
    // 1. For u = 0 the expected 149 matches the smallest positive float, 2^-149. Uniform (-7, -3)
    // gives -7 + floor(0.3 * 4) = -6.
    i32 expected;
  } cases[] = {
      {bernoulli(0.5), 0.5, 0},
      {bernoulli(0.5), 0.25, 1},
      {bernoulli(0), 0, 0},
      {bernoulli(1), 1, 1},
      {geometric(0.5), 0, 149},
      {geometric(0.5), 0.3, 1},
      {geometric(1), 0, 0},
      {geometric(1 - std::exp2(-0x1p-23)), 0, 149 << 23},  // above 2^30
      {geometric(0), 0.5, INT32_MIN},
      {uniform(5, 5), 0.3, 5},
      {uniform(-7, -3), 0.3, -6},
      {uniform(-7, -3), 1, -4},
      {uniform(INT32_MAX - 9, INT32_MAX), 1 - 0x1p-32, INT32_MAX - 1},  // rounds to INT32_MAX
      {binomial(3, 0), 0.9, 0},
      {binomial(3, 1), 0.9, 3},
      {binomial(3, 0.5), 0.9, 0},
      {binomial(3, 0.25), 0.5, 1},
      {hypergeometric(2, 1, 1), 0.25, 1},
      {hypergeometric(2, 1, 1), 0.75, 0},
      {hypergeometric(9, 0, 4), 0.5, 0},
      {hypergeometric(9, 9, 4), 0.5, 4},
      {hypergeometric(9, 5, 9), 0.5, 5},
      {negative_binomial(2, 0.5), 0.2, 0},
      {negative_binomial(2, 0.5), 0.25, 0},
      {negative_binomial(2, 0.5), 0.3, 1},
      {negative_binomial(2, 0.5), 0.5, 2},
      {negative_binomial(2, 0.5), 0.6, 2},
      {negative_binomial(2, 1), 0.9, 0},
      {poisson(PoissonPtpe, 0), 0.9, 0},
      {poisson(PoissonNormal, 0), 0.9, 0},
      {poisson(PoissonPtpe, 1), 0.7, 1},
      {poisson(PoissonNormal, 0.5), 0.7, 1},
      {poisson(PoissonNormal, 0.0328), 1, 3},
  };
  for (const auto& [c, u, expected] : cases) {
    i32 r;
    // From here a division by zero or an invalid operation stops the process instead of just
    // setting a flag. Only the draw runs this way; the checks come after the traps are off again.
    feenableexcept(FE_DIVBYZERO | FE_INVALID);  // which no caller gets to see
    const int status = draw_from_constant(c, u, 1, &r);
    fedisableexcept(FE_DIVBYZERO | FE_INVALID);
    EXPECT_EQ(status, 0) << c.name;
    EXPECT_EQ(r, expected) << c.name << ", " << u;
  }
}

// Also rejection, from a stream that always gives the same number.
TEST_F(Integer, EndWhateverTheNumbers) {
  // A constant stream may repeat the same rejected point forever, so the first thing checked is
  // that the call returns at all. It may give up with one of two errors, and r is looked at only
  // if it succeeded.
  for (double u : {0., 0.4, 1.})
    for (const Case& c : all_cases()) {
      i32 r[3];
      const int status = draw_from_constant(c, u, 3, r);
      if (status == 0)
        for (i32 x : r) EXPECT_TRUE(c.least <= x && x <= c.most) << c.name << ", " << u << ": " << x;
      else
        EXPECT_TRUE(status == 0 || status == KIV_ERR_BAD_ARGUMENT || status == KIV_ERR_ABSTRACT_TYPE) << c.name;
    }
}

// In a tail, the second number of a pair tells how far out its point lies. One in 16 is 0 here.
TEST_F(Integer, GiveNothingImpossibleForZeros) {
  // The generator is static because a lambda passed as a plain function pointer can't capture. Its
  // sequence runs on from one refill to the next. Rounding to float can also make the number
  // exactly 1.
  auto refill = [](StreamState*, int* n, float* buffer, int*, int*, int*) {
    static std::mt19937 random;
    for (int i = 0; i < *n; ++i) buffer[i] = random() % 16 ? float(random()) * 0x1p-32f : 0;
    return *n;
  };
  // Declared before the stream, so that it outlives it. 3000 numbers need more than these 1000
  // floats, so the callback is called again and again.
  float buffer[1000];
  Stream stream;
  ASSERT_EQ(__kivsNewAbstractStream(&stream.state, 1000, buffer, 0, 1, refill), 0);
  for (const Case& c :
       {poisson(PoissonPtpe, 50), poisson(PoissonPtpe, 300), binomial(20000, 0.5), hypergeometric(32000, 16000, 16000),
        hypergeometric(1000000000, 10000000, 5000), negative_binomial(50, 0.3), negative_binomial(3, 1e-7)}) {
    i32 r[3000];
    ASSERT_EQ(c.draw(stream.state, 3000, r), 0) << c.name;
    // In 3000 draws nothing this unlikely turns up by itself. Numbers outside the range have
    // chance 0 and fail as well.
    for (i32 x : r) ASSERT_GT(c.chance(x), 1e-30) << c.name << ": " << x;
  }
}

int callbacks;
i32 count_callback(PuxErrorContext*) {
  ++callbacks;
  return 0;
}

// Sets unusual values for all that a draw might change for its own use, and expects them back
// afterwards, whether the draw succeeds or fails.
TEST_F(Integer, LeaveTheThreadAsItWas) {
  constexpr unsigned flags = _MM_EXCEPT_MASK;
  // A cleared mask bit makes an exception trap, here for divisions by zero, and rounding goes
  // down. The flags start cleared, so that unusual can be compared directly.
  const unsigned before = _mm_getcsr(), unusual = (before & ~flags & ~_MM_MASK_DIV_ZERO) | _MM_ROUND_DOWN;
  unsigned short x87_before, x87_after, x87_unusual = 0x37a;  // traps invalid operations and divisions by zero
  asm volatile("fnstcw %0" : "=m"(x87_before));
  qor_pux_kernel_SetErrorCallBack(count_callback);
  qor_pux_kernel_SetMode(PUX_FTZDAZ_ENABLE);
  // Read back rather than assumed, so the comparison holds whatever form the library stores the
  // mode in.
  const u32 mode = qor_pux_kernel_GetMode();
  Stream good(BRNG_MT19937, {5});
  ConstantStream<float> no_floats(0, true);
  ConstantStream<double> no_doubles(0, true);
  for (const Case& c : all_cases())
    for (Stream* stream : {&good, static_cast<Stream*>(&no_floats), static_cast<Stream*>(&no_doubles)}) {
      i32 r[100];
      // The control words are changed right before the draw and put back right after it, so that
      // the checks and their messages run in the usual state.
      _mm_setcsr(unusual);
      asm volatile("fldcw %0" ::"m"(x87_unusual));
      const int status = c.draw(stream->state, 100, r);
      const unsigned after = _mm_getcsr();
      _mm_setcsr(before);
      asm volatile("fnstcw %0\n\tfldcw %1" : "=m"(x87_after) : "m"(x87_before));
      EXPECT_EQ(status == 0, stream == &good) << c.name;
      // A draw may leave exception flags set, but must not touch the masks or the rounding.
      EXPECT_EQ(after & ~flags, unusual) << c.name;
      EXPECT_EQ(x87_after, x87_unusual) << c.name;
      EXPECT_EQ(qor_pux_kernel_GetMode(), mode) << c.name;
      EXPECT_EQ(qor_pux_kernel_GetErrorCallBack(), count_callback) << c.name;
    }
  EXPECT_EQ(callbacks, 0);
  // Callback and mode outlast this test, so they are put back for those that follow.
  qor_pux_kernel_SetErrorCallBack(nullptr);
  qor_pux_kernel_SetMode(PUX_DEFAULT_MODE | PUX_FTZDAZ_DISABLE);
}

TEST_F(Integer, TellWhatIsWrong) {
  const double nan = NAN;
  const struct {
    Case c;
    int status;
  } cases[] = {
      {binomial(-1, 0.5), KIV_ERR_BAD_ARGUMENT},
      {binomial(5, nan), KIV_ERR_BAD_ARGUMENT},
      {binomial(500, 1.1), KIV_ERR_BAD_ARGUMENT},
      {binomial(500, -0.1), KIV_ERR_BAD_ARGUMENT},
      {binomial(0, nan), KIV_OK},
      {hypergeometric(5, 6, 1), KIV_ERR_BAD_ARGUMENT},
      {hypergeometric(5, -1, 1), KIV_ERR_BAD_ARGUMENT},
      {hypergeometric(5, 1, 6), KIV_ERR_BAD_ARGUMENT},
      {hypergeometric(5, 1, -1), KIV_ERR_BAD_ARGUMENT},
      {negative_binomial(0, 0.5), KIV_ERR_BAD_ARGUMENT},
      {negative_binomial(nan, 0.5), KIV_ERR_BAD_ARGUMENT},
      {negative_binomial(INFINITY, 1), KIV_ERR_BAD_ARGUMENT},
      {negative_binomial(3, 0), KIV_ERR_BAD_ARGUMENT},
      {negative_binomial(3, 1.1), KIV_ERR_BAD_ARGUMENT},
      {negative_binomial(3, 1e-10), KIV_ERR_BAD_ARGUMENT},
      {poisson(PoissonPtpe, -1), KIV_ERR_BAD_ARGUMENT},
      {poisson(PoissonPtpe, nan), KIV_ERR_BAD_ARGUMENT},
      {poisson(PoissonPtpe, 0x1p31), KIV_ERR_BAD_ARGUMENT},
      {poisson(PoissonNormal, INFINITY), KIV_ERR_BAD_ARGUMENT},
      {poisson(2, 1), KIV_ERR_BAD_METHOD},
      {poisson(-1, 1), KIV_ERR_BAD_METHOD},
  };
  // The copy never draws until the end. Its next word shows that neither refused calls nor calls
  // for no numbers took anything from the stream.
  Stream stream(BRNG_MT19937, {6}), copy(stream);
  // Only the one case with status KIV_OK, a binomial of no trials, has a number to write here, and
  // that is 0 whatever p is.
  i32 r = -7;
  for (const auto& [c, status] : cases) EXPECT_EQ(c.draw(stream.state, 1, &r), status) << c.name;
  EXPECT_EQ(r, 0);  // of no trials
  for (const Case& c : all_cases())
    for (int n : {0, -1}) c.draw(stream.state, n, &r);
  EXPECT_EQ(r, 0);
  EXPECT_EQ(stream.draw<u32>(1), copy.draw<u32>(1));

  // Most keep something with the stream: a block and a node of its list.
  for (const Case& c :
       {poisson(PoissonPtpe, 3), binomial(9, 0.3), negative_binomial(3, 0.3), hypergeometric(1000, 500, 500)})
    for (int failing : {1, 2}) {
      // Made before the failure is armed, so that the stream's own allocations don't count.
      Stream other(BRNG_MT19937, {7});
      core_fail_allocation(failing);
      EXPECT_EQ(c.draw(other.state, 1, &r), KIV_ERR_NO_MEMORY) << c.name;
      core_fail_allocation(0);
      // The same stream must work once memory is back: a failed set-up may not leave half of
      // itself behind.
      EXPECT_EQ(c.draw(other.state, 1, &r), 0) << c.name;
    }
}

// The sum of the chances may be a little off 1: 0.999 and 1.0009 pass, 0.9989 and 1.0011 don't. A
// sum of 1 isn't enough either, as {1.5, -0.5} shows. Without trials the chances don't matter.
TEST_F(Integer, CheckTheChancesOfOutcomes) {
  Stream stream(BRNG_MT19937, {8});
  auto draw = [&](i32 trials, std::vector<double> p) {
    i32 r[3] = {-7, -7, -7};
    const int status = _kiviRngMultinomial(0, stream.state, 1, r, trials, int(p.size()), p.data());
    // Even if the chances don't add up to 1 exactly, each trial must have an outcome.
    EXPECT_TRUE(status < 0 || std::accumulate(r, r + p.size(), i64(0)) == trials);
    return status;
  };
  EXPECT_EQ(draw(0, {-3}), 0);
  EXPECT_EQ(draw(5, {1}), 0);
  EXPECT_EQ(draw(5, {0.4995, 0.4995}), 0);
  EXPECT_EQ(draw(19000000, {0.5005, 0.5004}), 0);  // tens of thousands of redraws
  EXPECT_EQ(draw(2000000000, {0, 0.5005, 0.5004}), 0);
  for (const std::vector<double>& p :
       std::vector<std::vector<double>>{{}, {0.5}, {0.5, 0.4989}, {0.5, 0.5011}, {1.5, -0.5}, {1, NAN}})
    EXPECT_EQ(draw(5, p), KIV_ERR_MULTINOMIAL_P);
  EXPECT_EQ(draw(-1, {1}), KIV_ERR_BAD_ARGUMENT);
}

TEST(UniformBits, AreTheGeneratorsWordsWhereAllAreRandom) {
  for (u32 id : {BRNG_MT19937, BRNG_MT2203, BRNG_SFMT19937, BRNG_PHILOX4X32X10, BRNG_MCG59, BrngId(3)})
    for (int n : {1, 1024, 2049, 5000}) {
      Stream stream(id, {9}), first(stream), second(stream);
      const bool is_wide = brng_row(id).word_bytes == 8;
      std::vector<u32> raw = stream.draw<u32>(2 * n), r(n);
      if (is_wide)
        for (int i = 0; i < 2 * n; ++i) raw[i] = raw[2 * i] >> 27 | raw[2 * i + 1] << 5;
      // Keeps the upper 32 of 59 bits, 27 to 58, as the low bits of a generator modulo a power of
      // two have short periods. Working in place is fine, since entry i is written when only later
      // ones are still to be read.
      std::vector<u64> r64(n);
      EXPECT_EQ(_kiviRngUniformBits32(0, first.state, n, r.data()), 0);
      EXPECT_TRUE(std::equal(r.begin(), r.end(), raw.begin())) << id;
      EXPECT_EQ(_kiviRngUniformBits64(0, second.state, n, r64.data()), 0);
      // Each 64-bit number takes two words, the lower half first.
      for (int i = 0; i < n; ++i) ASSERT_EQ(r64[i], raw[2 * i] | u64(raw[2 * i + 1]) << 32) << id;
      EXPECT_EQ(_kiviRngUniformBits64(0, second.state, INT32_MIN + 1, nullptr), 0);  // twice that is 2 in 32 bits
      // Both streams have taken 2 * n words by now, so their next words agree only if none was
      // wasted.
      EXPECT_EQ(second.draw<u32>(1), stream.draw<u32>(1));
    }

  // Even a copy of MT19937's own row is refused under its new id.
  const u32 registered = u32(__kivRegisterBrng(&brng_row(BRNG_MT19937)));
  for (u32 id : {u32(BRNG_MCG31M1), u32(BRNG_R250), u32(BRNG_MRG32K3A), u32(BRNG_WH), u32(BRNG_SOBOL), 4u, 277u, 278u,
                 registered}) {
    Stream stream(id, {1}), copy(stream);
    u32 r = 7;
    u64 r64 = 7;
    EXPECT_EQ(_kiviRngUniformBits32(0, stream.state, 1, &r), KIV_ERR_NO_UNIFORM_BITS) << id;
    EXPECT_EQ(_kiviRngUniformBits64(0, stream.state, 1, &r64), KIV_ERR_NO_UNIFORM_BITS) << id;
    EXPECT_TRUE(r == 7 && r64 == 7);
    // A refusal takes nothing from the stream.
    EXPECT_EQ(stream.draw<u32>(1), copy.draw<u32>(1));
  }
}
}  // namespace
