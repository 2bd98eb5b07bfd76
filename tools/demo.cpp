// Plays the core library's part: loads the kernel library, calls a few of its routines and shows what comes out.
#include <dlfcn.h>

#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <vector>

namespace {

void* library;

template <class Signature> Signature* routine(const char* name) {
  void* address = dlsym(library, name);
  if (!address) std::printf("%s\n", dlerror()), std::exit(1);
  return reinterpret_cast<Signature*>(address);
}

template <class Work> double nanoseconds(Work work) {
  work();
  auto start = std::chrono::steady_clock::now();
  for (int i = 0; i < 100; ++i) work();
  return std::chrono::duration<double, std::nano>(std::chrono::steady_clock::now() - start).count() / 100;
}

void vector_math() {
  auto exp = routine<void(int, const double*, double*)>("_puxdExp");
  const int n = 4096;
  std::vector<double> x(n), y(n);
  for (int i = 0; i < n; ++i) x[i] = i * 1e-3;
  double ours = nanoseconds([&] { exp(n, x.data(), y.data()); });
  std::printf("Vector math: e^1 = %.17g (e is 2.718281828459045), %d values at %.2f ns each;\n", y[1000], n, ours / n);
  double theirs = nanoseconds([&] {
    for (int i = 0; i < n; ++i) y[i] = std::exp(x[i]);
  });
  std::printf("  the C library takes %.2f ns.\n", theirs / n);
}

}  // namespace

int main(int, char** arguments) {
  library = dlopen(arguments[1], RTLD_NOW | RTLD_LOCAL);
  if (!library) return std::printf("%s\n", dlerror()), 1;
  vector_math();
}
