// The integration entries. They check the call, choose how its limits are searched and its spline integrated, and
// spread large calls over the caller's threads.
#include <atomic>

#include "data_fitting/integration/blocks.h"
#include "data_fitting/spline_kind.h"
#include "qor/zq_entries.h"

namespace {

// Do both sides expect their limits round cells that lie far enough apart?
template <class T> bool has_far_peaks(const IntegrThreadBlock<T>& b) {
  const i64 nx = b.grid.nx;
  if (nx < 6 || b.any_callback() || b.kind == ZQ_KIND_SUBBOTIN || b.kind >= ZQ_KIND_STEP_LEFT) return false;
  if (!b.left.has_peak() || !b.right.has_peak()) return false;
  const auto [low, high] = std::minmax(b.left.data_hint[4], b.right.data_hint[4]);
  return low >= 0 && high <= T(nx) && high - low > 3;
}

// Integrates every function once over the intervals between the peaks, for all pairs that reach over them. There is
// room for two integrals of each: without and with the outermost intervals.
template <class T> void integrate_spans(IntegrThreadBlock<T>& b, AprioriSpan<T>* integrals) {
  const auto [low, high] = std::minmax(b.left.data_hint[4], b.right.data_hint[4]);
  const i64 first = low > 1 ? i64(low) : 2;
  const i64 last = std::min(i64(std::min(high, T(b.grid.nx - 2))), b.grid.nx - 2);  // a float may round that up
  if (last - (first + 1) < 3) return;
  const i64 cell[] = {first, first + 1, last, last + 1};
  T limit[4], r[3];
  for (int i = 0; i < 4; ++i) limit[i] = b.grid.at(cell[i] - 1);
  for (i64 function = 0; function < b.task->ny; ++function) {
    b.integrate(3, limit, cell, limit + 1, cell + 1, function, r);
    integrals[function] = {.inner = r[1], .outer = (r[1] + r[0]) + r[2]};
  }
  b.spans = {1, {cell[0], cell[1], cell[2], cell[3]}, integrals};
}

// From how many pairs on threads pay.
template <class T> i64 least_threaded(const IntegrThreadBlock<T>& b) {
  static constexpr i64 if_sorted[] = {640, 512, 512, 256, 640, 640, 640};
  const bool sorted = b.left.search_method == ZQ_SEARCH_SORTED || b.right.search_method == ZQ_SEARCH_SORTED;
  return sorted ? if_sorted[b.kind] : 256;
}

// Integrates over all pairs, on the caller's threads if they pay. Each thread has its slice of `staging`.
template <class T> i32 integrate_on(const Threads& threads, const IntegrThreadBlock<T>& b, T* staging) {
  i64 first = 0;
  if (threads.count() > 1 && b.nlim >= least_threaded(b)) {
    // By four blocks if there are enough for all threads, then by one; what is left is for this thread.
    for (const i64 item_pairs : {4 * BLOCK, BLOCK}) {
      const i64 items = (b.nlim - first) / item_pairs;
      if (first == b.nlim || (item_pairs > BLOCK && items < threads.count())) continue;
      std::atomic<i32> status = ZQ_OK;
      threads.for_each(items, [&](i64 item, i64 thread) {
        const i64 begin = first + item * item_pairs;
        const i32 failure = Blocks<T>(b, staging + thread * b.staged()).run(begin, begin + item_pairs);
        i32 none = ZQ_OK;
        if (failure < 0) status.compare_exchange_strong(none, failure);
      });
      if (status < 0) return status;
      first += items * item_pairs;
    }
  }
  return Blocks<T>(b, staging).run(first, b.nlim);
}

template <class T> i32 integrate(const IntegrArguments<T>& a) {
  const SplineTask<T>& task = *a.task;
  const i64 kind = choose_kind(task, a.all_callbacks());
  if (kind < 0 || kind == ZQ_KIND_LOOKUP) return ZQ_ERR_TYPE;
  IntegrThreadBlock<T> b(a, kind);
  for (const Limits<T>* side : {&b.left, &b.right}) {
    if (side->search_method < 0) return i32(side->search_method);
  }
  if (!b.by_function && a.r_hint != 0 && a.r_hint != 0x20) return ZQ_ERR_INTEGRAL_HINT;
  if (const i32 missing = check_spline(task, kind, task.ny, a.all_callbacks())) return missing;

  const bool with_spans = has_far_peaks(b);
  Buffer<AprioriSpan<T>, 16> spans(with_spans ? task.ny : 0);
  if (!spans.data()) return ZQ_ERR_NO_MEMORY;
  if (with_spans) integrate_spans(b, spans.data());

  const Threads threads(a.services);
  Buffer<T, 2048> staging(threads.count() * b.staged());
  return staging.data() ? integrate_on(threads, b, staging.data()) : i32(ZQ_ERR_NO_MEMORY);
}

}  // namespace

#define ZQ_DEFINE(P, T)                                                                                            \
  i32 qor_zq_kernel_##P##ZQIntegrate1D(                                                                            \
      const SplineTask<T>* task, i64 method, i64 nlim, const T* llim, i64 llim_hint, const T* rlim, i64 rlim_hint, \
      const T* ldata_hint, const T* rdata_hint, T* r, i64 r_hint, ZqIntegrCallback<T>* le_cb, void* le_params,     \
      ZqIntegrCallback<T>* re_cb, void* re_params, ZqIntegrCallback<T>* i_cb, void* i_params,                      \
      ZqSearchCallback<T>* search_cb, void* search_params, const ThreaderServices* services) {                     \
    return integrate<T>({task,       method,     nlim,     llim,      llim_hint,     rlim,      rlim_hint,         \
                         ldata_hint, rdata_hint, r,        r_hint,    le_cb,         le_params, re_cb,             \
                         re_params,  i_cb,       i_params, search_cb, search_params, services});                   \
  }
ZQ_PRECISIONS(ZQ_DEFINE)
