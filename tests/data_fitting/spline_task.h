// A task with some spline, whatever its kind: values and coefficients follow no pattern.
#pragma once
#include <cstdlib>
#include <memory>

#include "spline_problem.h"

#define ZQ_OVERLOADS(P, T)                                                                                        \
  inline i32 new_task(SplineTask<T>** task, auto... rest) { return qor_zq_kernel_##P##NewTask1D(task, rest...); } \
  inline i32 set_spline(SplineTask<T>* task, auto... rest) { return qor_zq_kernel_##P##EditPPSpline1D(task, rest...); }
ZQ_PRECISIONS(ZQ_OVERLOADS)
#undef ZQ_OVERLOADS

// Zeros that take no memory until they are written, for the largest grids.
template <class T> auto untouched_zeros(i64 n) {
  return std::unique_ptr<T[], decltype(&std::free)>(static_cast<T*>(std::calloc(n, sizeof(T))), std::free);
}

template <class T> class PatternlessSpline {
  std::vector<T> x_, y_, coeff_;

 public:
  i64 nx, ny, order;
  bool uniform;
  SplineTask<T>* task = nullptr;

  PatternlessSpline(i64 nx, i64 ny, i64 order, i64 type, bool uniform)
      : x_(breakpoints<T>(nx, uniform)),
        y_(nx * ny),
        coeff_(nx * ny * order),
        nx(nx),
        ny(ny),
        order(order),
        uniform(uniform) {
    for (std::size_t i = 0; i < y_.size(); ++i) y_[i] = T(std::sin(double(i * i)));
    for (std::size_t i = 0; i < coeff_.size(); ++i) coeff_[i] = T(std::cos(double(i * i)));
    EXPECT_EQ(new_task(&task, nx, x_.data(), uniform ? ZQ_X_UNIFORM : ZQ_NO_HINT, ny, y_.data(), ZQ_NO_HINT, 0), 0);
    EXPECT_EQ(set_spline(task, order, type, ZQ_BC_FREE_END, nullptr, ZQ_IC_NONE, nullptr, coeff_.data(), ZQ_NO_HINT),
              0);
  }
  ~PatternlessSpline() { qor_zq_kernel_DeleteTask(&task); }
  PatternlessSpline(const PatternlessSpline&) = delete;

  T breakpoint(i64 i) const { return uniform ? std::fma((x_[1] - x_[0]) / T(nx - 1), T(i), x_[0]) : x_[i]; }
  T last() const { return x_.back(); }

  // Sites from left of the breakpoints to right of them, with some breakpoints among them.
  std::vector<T> sites(i64 n) const {
    std::vector<T> sites(n);
    for (i64 i = 0; i < n; ++i) sites[i] = T(-1.2 + 4.4 * double(i) / double(n));
    for (i64 i = 3; i < n; i += 7) sites[i] = breakpoint(i % nx);
    std::sort(sites.begin(), sites.end());
    return sites;
  }
};
