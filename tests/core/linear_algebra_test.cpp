/*
 * Checks the qor_blas and qor_lapack routines in single and double precision, and how the library
 * behaves with threads, forks and little memory. The typed tests run a routine on random
 * column-major matrices and compare the outcome with plain loops, or with an identity such as a
 * factor times its transpose giving the matrix back. The process tests repeat small or long
 * products with known answers, mostly in forked children that report only through their exit
 * status. Memory limits are set inside such children or a death test, because they stay with the
 * process.
 */
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <latch>
#include <limits>
#include <random>
#include <thread>
#include <vector>

#include "core_controls.h"
#include "named_routines.h"
#include "support/qor_blas.h"

namespace {

// A column-major matrix with a plain product, by which every routine is judged.
template <class T> struct Matrix {
  Matrix(i64 rows, i64 columns) : rows(rows), columns(columns), cells(rows * columns) {}
  // The generator is shared by all calls for one T, so a matrix depends on how many were drawn
  // before it. Adding a draw, or running only some tests, changes the numbers in later ones.
  static Matrix random(i64 rows, i64 columns) {
    static std::mt19937 generator(7);
    Matrix m(rows, columns);
    for (T& cell : m.cells) cell = std::uniform_real_distribution<T>(-1, 1)(generator);
    return m;
  }
  T& operator()(i64 i, i64 j) { return cells[i + j * rows]; }
  T operator()(i64 i, i64 j) const { return cells[i + j * rows]; }
  T* data() { return cells.data(); }
  const T* data() const { return cells.data(); }

  Matrix transposed() const {
    Matrix t(columns, rows);
    for (i64 i = 0; i < rows; ++i) {
      for (i64 j = 0; j < columns; ++j) t(j, i) = (*this)(i, j);
    }
    return t;
  }
  // Keeps the diagonal and one side, with zeros elsewhere. For upper, cell (0, 1) stays because 0
  // < 1 equals true, and (1, 0) becomes 0.
  Matrix triangle(bool upper) const {
    Matrix t(rows, columns);
    for (i64 i = 0; i < rows; ++i) {
      for (i64 j = 0; j < columns; ++j) t(i, j) = i == j || (i < j) == upper ? (*this)(i, j) : 0;
    }
    return t;
  }
  // The symmetric matrix with this one's triangle.
  Matrix symmetric(bool upper) const {
    // Off the diagonal one of the two summands is zero, so the sum mirrors the triangle. The
    // diagonal is in both and would be doubled, so it is taken once.
    Matrix s = triangle(upper), t = s.transposed();
    for (i64 i = 0; i < rows; ++i) {
      for (i64 j = 0; j < columns; ++j) s(i, j) = i == j ? s(i, j) : s(i, j) + t(i, j);
    }
    return s;
  }
  // Puts the triangle's columns one behind the other. For three rows, upper gives (0,0), (0,1),
  // (1,1), (0,2), (1,2), (2,2), and lower begins with (0,0), (1,0), (2,0), (1,1).
  std::vector<T> packed(bool upper) const {
    std::vector<T> p;
    for (i64 j = 0; j < columns; ++j) {
      for (i64 i = upper ? 0 : j; i <= (upper ? j : rows - 1); ++i) p.push_back((*this)(i, j));
    }
    return p;
  }

  i64 rows, columns;
  std::vector<T> cells;
};

// Sums into cells that start at zero. The columns of a must equal the rows of b, which isn't
// checked here.
template <class T> Matrix<T> product(T alpha, const Matrix<T>& a, const Matrix<T>& b) {
  Matrix<T> c(a.rows, b.columns);
  for (i64 i = 0; i < c.rows; ++i) {
    for (i64 j = 0; j < c.columns; ++j) {
      for (i64 k = 0; k < a.columns; ++k) c(i, j) += alpha * a(i, k) * b(k, j);
    }
  }
  return c;
}

// The tolerance is absolute, 50 epsilons times scale, and so fits entries of about size 1. A
// failed size check leaves only this function, and the calling test goes on.
template <class T> void expect_near(const Matrix<T>& actual, const Matrix<T>& expected, const char* what, T scale = 1) {
  ASSERT_EQ(actual.cells.size(), expected.cells.size());
  for (std::size_t i = 0; i < actual.cells.size(); ++i) {
    EXPECT_NEAR(actual.cells[i], expected.cells[i], scale * 50 * std::numeric_limits<T>::epsilon()) << what;
  }
}

// Looks a routine up by its name at run time. The last argument serves only for its type, to which
// the found address is cast, and is never called here.
template <class T> auto named(const char* single, const char* twin, auto* type) {
  return reinterpret_cast<decltype(type)>(qor_serv_load_thread_fun(std::is_same_v<T, float> ? single : twin));
}

template <class T> class LinearAlgebra : public testing::Test {};
using Precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(LinearAlgebra, Precisions);

// The sizes all differ, so a routine that mixes up two dimensions gives a wrong result. They are
// variables because the routines take their sizes by address.
const i64 one = 1, m = 5, n = 4, k = 3;

TYPED_TEST(LinearAlgebra, Products) {
  using T = TypeParam;
  using M = Matrix<T>;
  const T alpha = 1.5, zero = 0;
  const M a = M::random(m, k), b = M::random(k, n), bt = b.transposed(), square = M::random(m, m);
  M ab(m, n);
  // The second factor is handed over as its transpose, 4 by 3 with leading dimension n, and "T"
  // turns it back into b. The flags here come in both cases, small and capital.
  by_precision<T>(qor_blas_sgemm, qor_blas_dgemm)("n", "T", &m, &n, &k, &alpha, a.data(), &m, bt.data(), &n, &zero,
                                                  ab.data(), &m);
  expect_near(ab, product(alpha, a, b), "gemm");
  M y(m, 1), x = M::random(k, 1);
  by_precision<T>(qor_blas_sgemv, qor_blas_dgemv)("N", &m, &k, &alpha, a.data(), &m, x.data(), &one, &zero, y.data(),
                                                  &one);
  expect_near(y, product(alpha, a, x), "gemv");
  for (auto syrk :
       {by_precision<T>(qor_blas_ssyrk, qor_blas_dsyrk), by_precision<T>(qor_blas_xssyrk, qor_blas_xdsyrk)}) {
    M c(m, m);
    syrk("L", "N", &m, &k, &alpha, a.data(), &m, &zero, c.data(), &m);
    // c starts as zeros and "L" asks for the lower triangle only. Comparing with a triangle that
    // has zeros above the diagonal also shows whether anything was written there.
    expect_near(c, product(alpha, a, a.transposed()).triangle(false), "syrk");
  }
  M c(m, k);
  // square isn't symmetric. The expected result mirrors its upper triangle, so a routine that read
  // the lower one would fail.
  by_precision<T>(qor_blas_xssymm, qor_blas_xdsymm)("L", "U", &m, &k, &alpha, square.data(), &m, a.data(), &m, &zero,
                                                    c.data(), &m);
  expect_near(c, product(alpha, square.symmetric(true), a), "symm");
}

TYPED_TEST(LinearAlgebra, TriangularProducts) {
  using T = TypeParam;
  const T alpha = -0.5;
  const auto ptrmm = named<T>("qor_blas_sptrmm", "qor_blas_dptrmm", by_precision<T>(qor_blas_sptrmm, qor_blas_dptrmm));
  // Each bit is one choice, which gives all eight combinations. For example, bits = 5 means left,
  // lower and transposed.
  for (int bits = 0; bits < 8; ++bits) {
    const bool left = bits & 1, upper = bits & 2, transposed = bits & 4;
    const char *side = left ? "L" : "R", *uplo = upper ? "U" : "l", *trans = transposed ? "t" : "N";
    // The triangular matrix has to fit the side it stands on: 5 by 5 to the left of the 5 by 4
    // matrix b, 4 by 4 to its right.
    const i64 size = left ? m : n;
    // a is filled completely. The cells outside the chosen triangle hold random numbers that must
    // not influence the result.
    const auto a = Matrix<T>::random(size, size), b = Matrix<T>::random(m, n);
    const auto op = transposed ? a.triangle(upper).transposed() : a.triangle(upper);
    const auto expected = left ? product(alpha, op, b) : product(alpha, b, op);

    // The routines overwrite b with the product, so each of the three gets a copy.
    auto full = b, small = b, packed = b;
    by_precision<T>(qor_blas_strmm, qor_blas_dtrmm)(side, uplo, trans, "N", &m, &n, &alpha, a.data(), &size,
                                                    full.data(), &m);
    expect_near(full, expected, "trmm");
    // This form takes its sizes as 32-bit integers by address, so the 64-bit constants can't be
    // passed directly.
    const i32 m32 = m, n32 = n, size32 = size;
    by_precision<T>(qor_blas_xstrmm_4pux, qor_blas_xdtrmm_4pux)(side, uplo, trans, "N", &m32, &n32, &alpha, a.data(),
                                                                &size32, small.data(), &m32);
    expect_near(small, expected, "trmm_4pux");
    // The four ones at the end are the lengths of the four flag strings. The temporary packed
    // triangle lives until the call is over.
    ptrmm(side, uplo, trans, "N", &m, &n, &alpha, a.packed(upper).data(), packed.data(), &m, 1, 1, 1, 1);
    expect_near(packed, expected, "ptrmm");
  }
}

TYPED_TEST(LinearAlgebra, FactorsInversesAndEigenvectors) {
  using T = TypeParam;
  using M = Matrix<T>;
  M identity(m, m);
  for (i64 i = 0; i < m; ++i) identity(i, i) = 1;
  const M root = M::random(m, m);
  // A matrix times its transpose has no negative eigenvalue, and adding 1 to the diagonal lifts
  // all of them to about 1 or more. So the Cholesky factor exists, and the inverse stays small
  // enough for the absolute tolerance.
  M a = product<T>(1, root, root.transposed());
  for (i64 i = 0; i < m; ++i) a(i, i) += 1;

  i64 info = -1;
  M factor = a;
  by_precision<T>(qor_lapack_spotrf, qor_lapack_dpotrf)("L", &m, factor.data(), &m, &info);
  ASSERT_EQ(info, 0);
  // The routine leaves the old numbers of a above the diagonal. They must be cleared before the
  // factor is multiplied as a full matrix.
  factor = factor.triangle(false);
  expect_near(product<T>(1, factor, factor.transposed()), a, "potrf");
  M inverse = factor;
  // This starts from the factor, not from a, and fills only the lower triangle of the inverse,
  // which is why the check mirrors it first.
  by_precision<T>(qor_lapack_spotri, qor_lapack_dpotri)("L", &m, inverse.data(), &m, &info);
  expect_near(product<T>(1, inverse.symmetric(false), a), identity, "potri");
  inverse = factor;
  by_precision<T>(qor_lapack_strtri, qor_lapack_dtrtri)("L", "N", &m, inverse.data(), &m, &info);
  expect_near(product<T>(1, inverse, factor), identity, "trtri");
  // With -1 on the diagonal the matrix can't be positive definite, so the factorisation has to
  // report failure. It is still symmetric, and the eigenvector checks below go on with it.
  a(0, 0) = -1;
  M indefinite = a;
  by_precision<T>(qor_lapack_spotrf, qor_lapack_dpotrf)("L", &m, indefinite.data(), &m, &info);
  EXPECT_NE(info, 0);

  const i64 work_size = 200, iwork_size = 100;
  // packed and vectors are taken after the change to a(0, 0), so both eigenvector routines work on
  // the same matrix that check compares with.
  std::vector<T> work(work_size), packed = a.packed(true);
  std::vector<i64> iwork(iwork_size);
  M values(m, 1), vectors = a;
  // Reads info, values and vectors as they are at the time of the call. Scaling column j by
  // eigenvalue j must give the same as a times the vectors. The second comparison demands
  // orthonormal vectors, without which all zeros would pass the first.
  const auto check = [&](const char* what) {
    M scaled = vectors;
    for (i64 i = 0; i < m; ++i) {
      for (i64 j = 0; j < m; ++j) scaled(i, j) *= values(j, 0);
    }
    EXPECT_EQ(info, 0) << what;
    expect_near(product<T>(1, a, vectors), scaled, what);
    expect_near(product<T>(1, vectors.transposed(), vectors), identity, what);
  };
  by_precision<T>(qor_lapack_ssyev, qor_lapack_dsyev)("V", "U", &m, vectors.data(), &m, values.data(), work.data(),
                                                      &work_size, &info);
  check("syev");
  // The second routine writes its vectors to a matrix of their own. Clearing it keeps the first
  // routine's vectors from passing for its result.
  vectors = M(m, m);
  by_precision<T>(qor_lapack_sspevd, qor_lapack_dspevd)("V", "U", &m, packed.data(), values.data(), vectors.data(), &m,
                                                        work.data(), &work_size, iwork.data(), &iwork_size, &info);
  check("spevd");
}

// The thread checker asks this. Without it, it ends a forked child that starts threads.
extern "C" const char* __tsan_default_options() { return "die_after_fork=0"; }

// Not every allocator can tell how large a block is, and none before it is ready.
extern "C" std::size_t malloc_usable_size(void*) noexcept { return 0; }

// The program may have a linear algebra of its own, and be allowed few threads.
TEST(OpenBlas, KeepsItsNamesToItselfAndStartsNoThreads) {
  EXPECT_EQ(dlsym(RTLD_DEFAULT, "dgemm_"), nullptr);
  // Each entry of this directory is one thread of the process, and the empty braces make the end
  // iterator.
  const auto threads = std::distance(std::filesystem::directory_iterator("/proc/self/task"), {});
  EXPECT_LE(threads, 2);  // the thread checker has one, too
}

// A product that takes a buffer. On some processors a small gemm does without.
bool multiply() {
  // By columns a is (1, 2), (3, 4), so its second row is 2, 4. The last cell of a times its
  // transpose is 2 * 2 + 4 * 4 = 20, added to a c of zeros.
  const double a[] = {1, 2, 3, 4}, factor = 1;
  double c[] = {0, 0, 0, 0};
  const i64 size = 2;
  qor_blas_dsyrk("L", "N", &size, &size, &factor, a, &size, &factor, c, &size);
  return c[3] == 20;
}

// What waitpid tells of a forked child that does this. One that hangs is ended after 20 seconds.
int status_of_a_child(auto work) {
  // work has to end the process itself. If it returned, the child would go on with the parent's
  // code below. The alarm's signal ends a child that hangs, and the status is then not 0.
  const pid_t child = fork();
  if (child == 0) {
    alarm(20);
    work();
  }
  // Stays at -1 if waitpid gives no status, so that counts as a failure. 0 means a normal exit
  // with code 0.
  int status = -1;
  waitpid(child, &status, 0);
  return status;
}

// From now on there is too little memory for another of OpenBLAS's buffers, and enough for anything else.
void limit_memory() {
  // The first number in statm is the size of the address space in pages. With 100000 pages of 4096
  // bytes the limit is 409600000 + 67108864 = 476708864 bytes. The hard limit drops too, so an
  // ordinary process can't raise it again.
  rlim_t pages = 0;
  std::ifstream("/proc/self/statm") >> pages;
  const rlim_t most = pages * sysconf(_SC_PAGESIZE) + (rlim_t(64) << 20);
  const rlimit limit{most, most};
  setrlimit(RLIMIT_AS, &limit);
}

// With OpenBLAS's own list of buffers, about every fifth child hangs.
TEST(OpenBlas, MultipliesInAChildForkedDuringAProduct) {
  multiply();  // there is a buffer from now on
  std::atomic<bool> done{false};
  std::thread other([&] {
    while (!done) multiply();
  });
  int status = 0;
  for (int i = 0; i < 50 && status == 0; ++i) {
    // Only the forking thread lives on in the child. Whatever the other thread was holding at that
    // moment stays as it was, and the child must still get through a product.
    status = status_of_a_child([] {
      limit_memory();
      // Leaves without exit handlers or destructors, which belong to the parent's state. The exit
      // code is the only way to tell the parent the result.
      _exit(multiply() ? 0 : 1);
    });
  }
  EXPECT_EQ(status, 0);
  // The thread must be stopped and joined before it goes out of scope, since destroying a joinable
  // std::thread ends the program. So the check above must not return early.
  done = true;
  other.join();
}

TEST(OpenBlas, ThreadsTakeTurnsWhereMemoryIsShort) {
  const int status = status_of_a_child([] {
    multiply();
    const int threads = 8;
    // Eight workers and the main thread. The main thread arrives last, after setting the limit, so
    // no worker multiplies before memory is short. The threads are started earlier because their
    // stacks need address space too.
    std::latch all_here{threads + 1};
    std::vector<std::thread> others;
    std::atomic<int> right{0};
    for (int i = 0; i < threads; ++i) {
      others.emplace_back([&] {
        all_here.arrive_and_wait();
        for (int j = 0; j < 100; ++j) right += multiply();
      });
    }
    limit_memory();
    all_here.arrive_and_wait();
    for (std::thread& other : others) other.join();
    _exit(right == 100 * threads ? 0 : 1);
  });
  EXPECT_EQ(status, 0);
}

// A matrix of 300 variables, all of one value, times itself. That takes long enough for others to spoil it with their
// values, if they compute in the same buffer.
class LongProduct {
 public:
  explicit LongProduct(double value) : factor_(size * size, value), product_(size * size) {}
  bool is_right() {
    const double one = 1, zero = 0;
    qor_blas_dgemm("N", "N", &size, &size, &size, &one, factor_.data(), &size, factor_.data(), &size, &zero,
                   product_.data(), &size);
    // All numbers are integers that a double holds exactly, so == is right here. For the value 9,
    // each cell is 300 * 9 * 9 = 24300, and a single foreign value in the buffer changes the sum.
    const double expected = size * factor_[0] * factor_[0];
    return std::ranges::count(product_, expected) == size * size;
  }

 private:
  static constexpr i64 size = 300;
  std::vector<double> factor_, product_;
};

TEST(OpenBlas, ThreadsAndForkedChildrenComputeInBuffersOfTheirOwn) {
  std::atomic<bool> done{false};
  std::atomic<int> wrong{0};
  // Built before any fork, so the child finds its matrices ready. Its value 9 differs from the
  // threads' 1 to 8, which makes a mixed-up buffer visible.
  LongProduct of_child(9);
  std::vector<std::thread> threads;  // so many that some have to make new buffers
  for (int i = 1; i <= 8; ++i) {
    // Each thread owns its LongProduct inside the closure. It is mutable because is_right writes
    // the product.
    threads.emplace_back([&, product = LongProduct(i)]() mutable {
      while (!done) wrong += !product.is_right();
    });
  }
  for (int i = 0; i < 6; ++i) wrong += status_of_a_child([&] { _exit(of_child.is_right() ? 0 : 1); }) != 0;
  done = true;
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(wrong, 0);
}

TEST(OpenBlas, SaysThatThereIsNoMemory) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // in a new process, which has no buffers yet
  // The extra parentheses make the comma expression one macro argument. The limit comes first, so
  // the very first buffer can't be had.
  EXPECT_DEATH((limit_memory(), multiply()), "no memory for the buffer");
}

TEST(OpenBlas, LetsTheProgramEndDuringAProduct) {
  const int status = status_of_a_child([] {
    // Set once a product is complete, so the exit below comes while the other thread is busy with
    // later ones.
    std::atomic<bool> began{false};
    std::thread other([&] {
      while (true) began = multiply();
    });
    while (!began) std::this_thread::yield();
    // exit runs the handlers and static destructors while the other thread still multiplies. It
    // doesn't unwind this function, so the unjoined thread object isn't destroyed.
    std::exit(0);
  });
  EXPECT_EQ(status, 0);
}

template <class T> struct Tridiagonal {
  std::vector<T> dl, d, du;

  // Needs n of at least 1. The size is also the seed, so each size has its own fixed system.
  // Neighbours are at most 1 in magnitude and the diagonal is above 2, so every row is dominated
  // by its diagonal and elimination needs no row exchanges.
  explicit Tridiagonal(i64 n) : dl(n - 1), d(n), du(n - 1) {
    std::mt19937 generator(n);
    std::uniform_real_distribution<T> uniform(0.1, 1);
    for (T& x : dl) x = uniform(generator);
    for (T& x : du) x = -uniform(generator);
    for (T& x : d) x = 2 + uniform(generator);
  }
  // The largest |A x - b| in terms of the rounding errors of the row's own terms.
  double residual(const T* x, const T* b) const {
    double worst = 0;
    // Computes in double even for float, so that the check adds little error of its own. The first
    // row has no term below the diagonal and the last has none above.
    for (std::size_t i = 0, n = d.size(); i < n; ++i) {
      const double below = i > 0 ? double(dl[i - 1]) * x[i - 1] : 0, above = i + 1 < n ? double(du[i]) * x[i + 1] : 0;
      const double here = double(d[i]) * x[i];
      worst = std::max(worst, std::abs(below + here + above - b[i]) /
                                  (std::abs(below) + std::abs(here) + std::abs(above) + std::abs(double(b[i]))));
    }
    return worst / std::numeric_limits<T>::epsilon();
  }
};

TYPED_TEST(LinearAlgebra, TridiagonalSystems) {
  using T = TypeParam;
  const auto factorise = named<T>("qor_lapack_ps_sdttrfb", "qor_lapack_ps_ddttrfb",
                                  by_precision<T>(qor_lapack_ps_sdttrfb, qor_lapack_ps_ddttrfb));
  const auto solve =
      named<T>("qor_lapack_sdttrsb", "qor_lapack_ddttrsb", by_precision<T>(qor_lapack_sdttrsb, qor_lapack_ddttrsb));
  const auto both = named<T>("qor_lapack_ps_sdtsvb", "qor_lapack_ps_ddtsvb",
                             by_precision<T>(qor_lapack_ps_sdtsvb, qor_lapack_ps_ddtsvb));
  for (const i64 size : {1, 2, 3, 4, 5, 16, 1001}) {
    const Tridiagonal<T> a(size);
    // Each column has two spare rows behind the system's own, filled with random numbers like the
    // rest. Row number size is the first of them.
    const i64 stride = size + 2, sides = 3;
    const auto b = Matrix<T>::random(stride, sides);
    i64 info = -1;

    auto x = b;
    // The factorisation overwrites the diagonals, so a itself is kept for the residuals.
    Tridiagonal<T> factors = a;
    factorise(&size, factors.dl.data(), factors.d.data(), factors.du.data(), &info);
    EXPECT_EQ(info, 0);
    // Reset so that the 0 expected next must come from the solver.
    info = -1;
    solve("N", &size, &sides, factors.dl.data(), factors.d.data(), factors.du.data(), x.data(), &stride, &info, 1);
    EXPECT_EQ(info, 0);
    for (i64 j = 0; j < sides; ++j) {
      EXPECT_LT(a.residual(x.data() + j * stride, b.data() + j * stride), 4) << size << " rows";
      EXPECT_EQ(x(size, j), b(size, j)) << "wrote behind a column";
    }

    auto same = b;
    factors = a;
    both(&size, &sides, factors.dl.data(), factors.d.data(), factors.du.data(), same.data(), &stride, &info);
    EXPECT_EQ(info, 0);
    // Compares exactly, spare rows included: the combined routine must give the very numbers of
    // factorising and solving in turn.
    EXPECT_EQ(same.cells, x.cells);
  }

  // The rows are (1, 0, 0), (0, 1, 1) and (0, 1, 1). Elimination leaves 1 - 1 * 1 = 0 as the last
  // pivot, so the routine must report an error.
  T lower[] = {0, 1}, diagonal[] = {1, 1, 1}, upper[] = {0, 1}, b[] = {1, 1, 1};  // rows 2 and 3 are equal
  const i64 rows = 3;
  i64 info = 0;
  both(&rows, &one, lower, diagonal, upper, b, &rows, &info);
  EXPECT_NE(info, 0);
}

}  // namespace
