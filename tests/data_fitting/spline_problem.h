// A data-fitting problem to hand to a construction in any layout, and what it made of it.
#pragma once
#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <numeric>
#include <vector>

#include "core_controls.h"
#include "qor/zq_entries.h"

// What the tests lend a call. On one thread that is nothing, which must come to the same.
inline const ThreaderServices* lent_services() {
  return core_services()->get_num_threads() > 1 ? core_services() : nullptr;
}

// One construction in both precisions.
struct Entry {
  const char* name;
  ConstructionEntry<float>* s;
  ConstructionEntry<double>* d;

  i32 operator()(SplineTask<float>* task) const { return s(task, 0, ZQ_METHOD_DEFAULT, lent_services()); }
  i32 operator()(SplineTask<double>* task) const { return d(task, 0, ZQ_METHOD_DEFAULT, lent_services()); }
};
#define ZQ_ENTRY(NAME) \
  Entry { #NAME, qor_zq_kernel_s##NAME, qor_zq_kernel_d##NAME }

template <class T> using Rows = std::vector<std::vector<T>>;

template <class T> struct Problem {
  std::vector<T> x;  // the breakpoints; the two ends when `x_hint` says uniform
  i64 nx;
  Rows<T> y;  // function by function
  i64 bc_type;
  std::vector<T> bc = {}, ic = {};
  i64 x_hint = 0, y_hint = 0, type = 0, ic_type = 0;

  bool uniform() const { return x_hint == ZQ_X_UNIFORM; }
  double at(i64 i) const { return uniform() ? x[0] + double(i) * width(i) : double(x[i]); }
  double width(i64 i) const { return uniform() ? (double(x[1]) - x[0]) / double(nx - 1) : double(x[i + 1]) - x[i]; }
};

template <class T> struct Fit {
  static constexpr T untouched = T(-12345);
  i32 status;
  Rows<T> c;  // function by function
  bool operator==(const Fit&) const = default;
};

// Builds the problem with `size` coefficients for each function. `change` may spoil the task first.
template <class T, class Change> Fit<T> fit(const Problem<T>& p, const Entry& construct, i64 size, Change change) {
  const i64 ny = i64(p.y.size());
  std::vector<T> together(ny * p.nx);
  for (i64 j = 0; j < ny; ++j) {
    for (i64 i = 0; i < p.nx; ++i) together[p.y_hint == ZQ_LAYOUT_COLUMNS ? i * ny + j : j * p.nx + i] = p.y[j][i];
  }
  Fit<T> result{0, Rows<T>(ny, std::vector<T>(size, Fit<T>::untouched))};
  std::vector<T*> y, coeff;
  for (i64 j = 0; j < ny; ++j) {
    y.push_back(p.y_hint == ZQ_LAYOUT_SEPARATE ? const_cast<T*>(p.y[j].data()) : together.data() + j * p.nx);
    coeff.push_back(result.c[j].data());
  }
  SplineTask<T> task{};
  task.nx = p.nx;
  task.x = p.x.data();
  task.x_hint = p.x_hint;
  task.ny = ny;
  task.y = y.data();
  task.y_hint = p.y_hint;
  task.type = p.type;
  task.ic_type = p.ic_type;
  task.ic = p.ic.empty() ? nullptr : p.ic.data();
  task.bc_type = p.bc_type;
  task.bc = p.bc.empty() ? nullptr : p.bc.data();
  task.coeff = coeff.data();
  change(task);
  result.status = construct(&task);
  return result;
}
template <class T> Fit<T> fit(const Problem<T>& p, const Entry& construct, i64 size) {
  return fit(p, construct, size, [](SplineTask<T>&) {});
}

// One thing wrong with a task, or nearly so, and the status that it brings.
template <class T> struct Spoiled {
  const char* name;
  void (*spoil)(SplineTask<T>&);
  i32 status;
};

// A refused task leaves the coefficients alone, and no memory behind.
template <class T>
void expect_statuses(const Problem<T>& p, const Entry& construct, i64 size, const std::vector<Spoiled<T>>& cases) {
  for (const auto& [name, spoil, status] : cases) {
    const Fit<T> got = fit(p, construct, size, spoil);
    core_fail_allocation(0);
    EXPECT_EQ(got.status, status) << construct.name << ": " << name;
    if (status) {
      EXPECT_EQ(got.c, Rows<T>(p.y.size(), std::vector<T>(size, Fit<T>::untouched))) << construct.name << ": " << name;
    }
  }
  EXPECT_EQ(core_live_blocks(), 0);
}

// Breakpoints from -1 to 3, evenly or unevenly spaced.
template <class T> std::vector<T> breakpoints(i64 n, bool uniform) {
  if (uniform) return {-1, 3};
  std::vector<T> x(n);
  for (i64 i = 0; i < n; ++i) x[i] = T(-1 + 4 * (double(i) + 0.3 * std::sin(1.7 * double(i))) / double(n - 1));
  x[0] = -1;
  return x;
}

// Functions of which none has a shape: each value hardly depends on the one before it.
template <class T> Rows<T> rough_values(i64 ny, i64 nx) {
  Rows<T> y(ny, std::vector<T>(nx));
  for (i64 j = 0; j < ny; ++j) {
    for (i64 i = 0; i < nx; ++i) y[j][i] = T(std::sin(double(i * i + 3 * j)) + 0.1 * double(j));
  }
  return y;
}

// Such functions with values for any condition, closed if it is periodic.
template <class T> Problem<T> rough_problem(i64 nx, i64 ny, i64 bc_type, bool uniform) {
  Problem<T> p{breakpoints<T>(nx, uniform), nx, rough_values<T>(ny, nx), bc_type, {3, -5}};
  p.x_hint = uniform ? ZQ_X_UNIFORM : ZQ_NO_HINT;
  for (i64 i = 1; i < nx - 1; ++i) p.ic.push_back(T(std::cos(double(i))));
  if (bc_type == ZQ_BC_PERIODIC) {
    for (auto& y : p.y) y.back() = y.front();
  }
  return p;
}

// A polynomial around a breakpoint, or its k-th derivative.
template <class T> double value(const T* c, i64 order, double t, int k = 0) {
  double sum = 0;
  for (i64 i = order - 1; i >= k; --i) {
    double factor = 1;
    for (i64 f = i; f > i - k; --f) factor *= double(f);
    sum = sum * t + factor * c[i];
  }
  return sum;
}

inline constexpr i64 cubic_conditions[] = {ZQ_BC_NOT_A_KNOT, ZQ_BC_FREE_END, ZQ_BC_1ST_1ST, ZQ_BC_1ST_2ND,
                                           ZQ_BC_2ND_1ST,    ZQ_BC_2ND_2ND,  ZQ_BC_PERIODIC};

// Interpolation, one or two continuous derivatives, and what the ends are held to.
template <class T> void check_cubics(const Problem<T>& p, const std::vector<T>& y, const T* c, int smoothness) {
  const double eps = 64 * std::numeric_limits<T>::epsilon();
  const i64 last = p.nx - 2;
  auto h = [&](i64 i) { return p.width(i); };
  auto scale = [&](i64 i) {  // of the terms that make up a value
    const T* q = c + 4 * i;
    return std::abs(q[0]) + std::abs(q[1] * h(i)) + std::abs(q[2] * h(i) * h(i)) + std::abs(q[3] * h(i) * h(i) * h(i));
  };
  for (i64 i = 0; i <= last; ++i) {
    ASSERT_EQ(c[4 * i], y[i]) << i;
    ASSERT_NEAR(value(c + 4 * i, 4, h(i)), y[i + 1], eps * scale(i)) << i;
    if (i < last) {
      for (int k = 1; k <= smoothness; ++k) {
        const double at_next = value(c + 4 * i + 4, 4, 0, k);
        ASSERT_NEAR(value(c + 4 * i, 4, h(i), k), at_next, eps * (scale(i) + scale(i + 1)) / std::pow(h(i), k)) << i;
      }
    }
  }
  const T* const end = c + 4 * last;
  auto near = [&](double got, double wanted, i64 i, int k) {
    EXPECT_NEAR(got, wanted, eps * scale(i) / std::pow(h(i), k)) << (i ? "right" : "left") << " end";
  };
  switch (p.bc_type) {
    case ZQ_BC_NOT_A_KNOT:  // the cubic goes on to the next breakpoint
      near(value(c, 4, h(0) + h(1)), y[2], 0, 0);
      near(value(end, 4, -h(last - 1)), y[last - 1], last, 0);
      break;
    case ZQ_BC_FREE_END:
      near(value(c, 4, 0, 2), 0, 0, 2);
      near(value(end, 4, h(last), 2), 0, last, 2);
      break;
    case ZQ_BC_PERIODIC:
      for (int k = 1; k <= smoothness; ++k) {
        EXPECT_NEAR(value(end, 4, h(last), k), value(c, 4, 0, k),
                    eps * (scale(last) / std::pow(h(last), k) + scale(0) / std::pow(h(0), k)));
      }
      break;
    default:
      near(value(c, 4, 0, p.bc_type & ZQ_BC_1ST_LEFT ? 1 : 2), p.bc[0], 0, 2);
      near(value(end, 4, h(last), p.bc_type & ZQ_BC_1ST_RIGHT ? 1 : 2), p.bc[1], last, 2);
  }
}
