// The interpolation entries. They check the call, choose how its sites are searched and its spline evaluated, and
// spread large calls over the caller's threads.
#include <atomic>

#include "data_fitting/interpolation/blocks.h"
#include "data_fitting/interpolation/single_site.h"
#include "data_fitting/spline_kind.h"
#include "qor/zq_entries.h"

namespace {

// A call for few sites asks for no threads, and for memory only to bring more than a few results into another layout.
constexpr i64 few_sites = 31, few_results_per_site = 32;

constexpr i64 least_threaded_sites = 513;
constexpr i64 blocks_per_item = 5;

// Interpolates at all sites, on the caller's threads if they pay. Each thread has its slice of `staging`.
template <class T, class Cell>
i32 interpolate_on(const Threads& threads, const InterpThreadBlock<T>& b, InterpWorkArea<T>& work, T* staging) {
  i64 first = 0;
  if (threads.count() > 1 && b.nsite >= least_threaded_sites) {
    // First by whole items, then by single blocks; up to a block is left to this thread.
    for (const i64 item_sites : {blocks_per_item * sites_per_block, sites_per_block}) {
      if (b.nsite - first <= sites_per_block) break;
      const i64 items = (b.nsite - first) / item_sites;
      std::atomic<i32> status = ZQ_OK;
      threads.for_each(items, [&](i64 item, i64 thread) {
        InterpWorkArea<T> own;
        const i64 begin = first + item * item_sites;
        const i32 failure = SiteBlocks<T, Cell>(b, own, staging + thread * b.staged()).run(begin, begin + item_sites);
        if (failure < 0) status.store(failure, std::memory_order_relaxed);
      });
      if (status < 0) return status;
      first += items * item_sites;
    }
  }
  return first < b.nsite ? SiteBlocks<T, Cell>(b, work, staging).run(first, b.nsite) : i32(ZQ_OK);
}

template <class T> i32 interpolate(const InterpArguments<T>& a) {
  const i64 kind = choose_kind(*a.task, a.all_callbacks());
  if (kind < 0) return i32(kind);
  const i64 search_method = a.type == ZQ_INTERP_GIVEN_CELLS
                                ? i64(ZQ_SEARCH_NONE)
                                : choose_search(*a.task, a.site_hint, a.data_hint, a.search_cb);
  if (search_method < 0) return i32(search_method);
  if (const i32 refusal = check_spline(*a.task, kind, function_count(*a.task), a.all_callbacks())) return refusal;
  if (a.cells_exchanged() && !a.task->wide() && !cells_fit_i32(a.task->nx)) return ZQ_ERR_NX;
  if (is_single_site(a, kind)) return interpolate_single(a, search_method);

  InterpThreadBlock<T> b(a, kind, search_method);
  if (!b.layout.set(a.r_hint, b.ny, a.nsite, b.nder)) return ZQ_ERR_RESULT_HINT;
  const bool wide = a.task->wide(), cells_exchanged = a.cells_exchanged();
  if (a.nsite <= few_sites && !wide && !cells_exchanged) {
    InterpWorkArea<T> work;
    Buffer<T, few_results_per_site * sites_per_block> staging(b.staged());
    return staging.data() ? SiteBlocks<T, i64>(b, work, staging.data()).run(0, a.nsite) : i32(ZQ_ERR_NO_MEMORY);
  }

  const Threads threads(a.services);
  const Scratch scratch(sizeof(InterpWorkArea<T>) + threads.count() * b.staged() * sizeof(T));
  if (!scratch) return ZQ_ERR_NO_MEMORY;
  InterpWorkArea<T>* const work = scratch.as<InterpWorkArea<T>>();
  T* const staging = reinterpret_cast<T*>(work + 1);
  return cells_exchanged && !wide ? interpolate_on<T, i32>(threads, b, *work, staging)
                                  : interpolate_on<T, i64>(threads, b, *work, staging);
}

}  // namespace

#define ZQ_DEFINE(P, T)                                                                                                \
  i32 qor_zq_kernel_##P##ZQInterpolate1D(                                                                              \
      const SplineTask<T>* task, i64 type, i64 method, i64 nsite, const T* site, i64 site_hint, i64 ndorder,           \
      const void* dorder, const T* data_hint, T* r, i64 r_hint, void* cell, ZqEvalCallback<T>* le_cb, void* le_params, \
      ZqEvalCallback<T>* re_cb, void* re_params, ZqEvalCallback<T>* i_cb, void* i_params,                              \
      ZqSearchCallback<T>* search_cb, void* search_params, const ThreaderServices* services) {                         \
    return interpolate<T>({task,   type,      method, nsite,    site,      site_hint,     ndorder,                     \
                           dorder, data_hint, r,      r_hint,   cell,      le_cb,         le_params,                   \
                           re_cb,  re_params, i_cb,   i_params, search_cb, search_params, services});                  \
  }
ZQ_PRECISIONS(ZQ_DEFINE)
