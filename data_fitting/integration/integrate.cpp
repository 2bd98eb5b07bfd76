// The integration entries. They check the call, choose how its limits are searched and its spline integrated, and
// spread large calls over the caller's threads.
#include <atomic>

#include "data_fitting/integration/blocks.h"
#include "data_fitting/spline_kind.h"
#include "qor/zq_entries.h"

namespace {

// No table is made for a span of fewer intervals, nor on a smaller grid.
constexpr i64 least_span = 3, least_nx_for_span = 6;

// The a-priori cells of the two sides, the lower one first.
template <class T> std::pair<T, T> peaks(const IntegrThreadBlock<T>& b) {
  return std::minmax(b.left.data_hint[ZQ_DATA_HINT_PEAK], b.right.data_hint[ZQ_DATA_HINT_PEAK]);
}

// Do both sides expect their limits round cells that lie far enough apart?
template <class T> bool has_far_peaks(const IntegrThreadBlock<T>& b) {
  const i64 nx = b.grid.nx;
  if (nx < least_nx_for_span || b.any_callback() || b.kind == ZQ_KIND_SUBBOTIN || reads_values(b.kind)) return false;
  if (!has_peak(b.left.data_hint) || !has_peak(b.right.data_hint)) return false;
  const auto [low, high] = peaks(b);
  return low >= 0 && high <= T(nx) && high - low > least_span;
}

// Integrates every function once over the intervals between the peaks, for all pairs that reach over them: without and
// with the cells of the peaks themselves.
template <class T> void integrate_spans(IntegrThreadBlock<T>& b, AprioriSpan<T>* table) {
  const auto [low, high] = peaks(b);
  const i64 first = low > 1 ? i64(low) : 2;
  const i64 last = std::min(i64(std::min(high, T(b.grid.nx - 2))), b.grid.nx - 2);  // a float may round that up
  if (last - (first + 1) < least_span) return;
  // Three pairs: over the first cell, over the cells between, and over the last cell.
  const i64 cell[] = {first, first + 1, last, last + 1};
  T limit[4], r[3];
  for (int i = 0; i < 4; ++i) limit[i] = b.grid.at(cell[i] - 1);
  for (i64 function = 0; function < b.task->ny; ++function) {
    b.integrate({3, limit, cell, limit + 1, cell + 1}, function, r);
    table[function] = {.inner = r[1], .outer = (r[1] + r[0]) + r[2]};
  }
  b.spans = {{cell[0], cell[1], cell[2], cell[3]}, table};
}

// From how many pairs on threads pay. Sorted limits are quicker to search; the table is by SplineKind.
template <class T> i64 least_threaded_pairs(const IntegrThreadBlock<T>& b) {
  static constexpr i64 _zqIntegrThreadThresholdsSortedSearch[] = {640, 512, 512, 256, 640, 640, 640};
  const bool sorted = b.left.search.method == ZQ_SEARCH_SORTED || b.right.search.method == ZQ_SEARCH_SORTED;
  return sorted ? _zqIntegrThreadThresholdsSortedSearch[b.kind] : 2 * pairs_per_block;
}

// Integrates over all pairs, on the caller's threads if they pay. Each thread has its slice of `staging`.
template <class T> i32 integrate_on(const Threads& threads, const IntegrThreadBlock<T>& b, T* staging) {
  constexpr i64 blocks_per_item = 4;
  i64 first = 0;
  if (threads.count() > 1 && b.nlim >= least_threaded_pairs(b)) {
    // By whole items if there are enough for all threads, then by single blocks; what is left is for this thread.
    for (const i64 item_pairs : {blocks_per_item * pairs_per_block, pairs_per_block}) {
      const i64 items = (b.nlim - first) / item_pairs;
      if (first == b.nlim || (item_pairs > pairs_per_block && items < threads.count())) continue;
      std::atomic<i32> status = ZQ_OK;
      threads.for_each(items, [&](i64 item, i64 thread) {
        const i64 begin = first + item * item_pairs;
        const i32 failure = PairBlocks<T>(b, staging + thread * b.staged()).run(begin, begin + item_pairs);
        i32 none = ZQ_OK;
        if (failure < 0) status.compare_exchange_strong(none, failure);
      });
      if (status < 0) return status;
      first += items * item_pairs;
    }
  }
  return PairBlocks<T>(b, staging).run(first, b.nlim);
}

template <class T> i32 integrate(const IntegrArguments<T>& a) {
  const SplineTask<T>& task = *a.task;
  const i64 kind = choose_kind(task, a.all_callbacks());
  if (kind < 0 || kind == ZQ_KIND_LOOKUP) return ZQ_ERR_TYPE;
  IntegrThreadBlock<T> b(a, kind);
  for (const Limits<T>* side : {&b.left, &b.right}) {
    if (side->search.method < 0) return i32(side->search.method);
  }
  if (!b.by_function && a.r_hint != ZQ_NO_HINT && a.r_hint != ZQ_INTEGRALS_PAIR_FUNCTION) return ZQ_ERR_INTEGRAL_HINT;
  if (const i32 refusal = check_spline(task, kind, task.ny, a.all_callbacks())) return refusal;

  constexpr i64 few_functions = 16;  // for which one thread needs no memory
  const bool with_spans = has_far_peaks(b);
  Buffer<AprioriSpan<T>, few_functions> spans(with_spans ? task.ny : 0);
  if (!spans.data()) return ZQ_ERR_NO_MEMORY;
  if (with_spans) integrate_spans(b, spans.data());

  const Threads threads(a.services);
  // Aligned, so that the threads' blocks of pairs share no cache lines.
  alignas(128) Buffer<T, few_functions * pairs_per_block> staging(threads.count() * b.staged());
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
