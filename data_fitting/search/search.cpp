// The cells of any number of sites, on the caller's threads.
#include "data_fitting/search/find_cells.h"
#include "data_fitting/search/method.h"
#include "data_fitting/search/user_search.h"
#include "qor/zq_entries.h"

namespace {

constexpr i64 block_length = 128;  // sites that are generated, or handed to a callback, at a time

// The caller's sites, or evenly spaced ones between the two that it gives.
template <class T> class Sites {
  const T* site_;
  i64 nsite_;
  bool uniform_;
  T step_ = 0;

 public:
  Sites(const T* site, i64 nsite, i64 site_hint)
      : site_(site), nsite_(nsite), uniform_(site_hint == ZQ_SITES_UNIFORM && nsite > 0) {
    if (uniform_ && nsite > 1) step_ = (site[1] - site[0]) * (1 / T(nsite - 1));
  }

  // n sites from number `begin` on, at most a block, with room to write them.
  const T* block(i64 begin, i64 n, T* room) const {
    if (!uniform_) return site_ + begin;
    space_evenly(site_, step_, nsite_, begin, n, room);
    return room;
  }
};

// The calling thread follows the rule through all sites, or each thread its own copy through a part of them.
template <class T, class Cell, class Rule>
i32 search(Rule rule, const Sites<T>& sites, i64 nsite, Cell* cell, const ThreaderServices* services) {
  auto search_part = [&](Rule& own_rule, i64 begin, i64 end) {
    T room[block_length];
    for (; begin < end; begin += block_length) {
      const i64 n = std::min(end - begin, block_length);
      find_cells(own_rule, sites.block(begin, n, room), n, cell + begin);
    }
  };
  if (nsite >= many_sites) {
    const Threads threads(services);
    if (threads.count() > 1 && rule.threads_pay(nsite, threads.count())) {
      const i64 part = (nsite - 1) / threads.count() + 1;
      threads.for_each(threads.count(), [&](i64 i, i64) {
        Rule own_rule = rule;
        search_part(own_rule, i * part, std::min((i + 1) * part, nsite));
      });
      return ZQ_OK;
    }
  }
  search_part(rule, 0, nsite);
  return ZQ_OK;
}

// The caller's search gets whole blocks, then the rest, even if that is empty.
template <class T, class Cell, class Rule>
i32 search_by_user(const UserSearch<T>& search, const Rule& rule, const Sites<T>& sites, i64 nsite, Cell* cell) {
  T room[block_length];
  i64 wide[block_length];
  i32 final[block_length];
  for (i64 begin = 0;; begin += block_length) {
    const i64 n = std::min(nsite - begin, block_length);
    std::fill_n(wide, n, 0);  // the search may leave some out
    std::fill_n(final, n, 0);
    const i32 status = search.find_cells(rule, sites.block(begin, n, room), n, wide, final, cell + begin);
    if (status < 0 || n < block_length) return status;
  }
}

template <class T, class Cell>
i32 search(const SplineTask<T>& task, i64 nsite, const T* site, i64 site_hint, const T* data_hint, Cell* cell,
           const UserSearch<T>& user, const ThreaderServices* services) {
  const T* const x = task.x;
  const i64 nx = task.nx;
  if (!task.wide() && !cells_fit_i32(nx)) return ZQ_ERR_NX;
  const Sites<T> sites(site, nsite, site_hint);
  auto uniform = [&] { return UniformRule<T>(x[0], x[1], cell_density(x[0], x[1], nx), nx); };
  switch (const i64 method = choose_search(task, site_hint, data_hint, user.callback)) {
    case ZQ_SEARCH_UNIFORM:
      return search(uniform(), sites, nsite, cell, services);
    case ZQ_SEARCH_QUASI_UNIFORM:
      return search(QuasiUniformRule<T>(x, nx, cell_density(x[0], x[nx - 1], nx)), sites, nsite, cell, services);
    case ZQ_SEARCH_SORTED:
      return search(SortedRule<T>{x, nx, 0, task.bucket_table, task.bucket_count, task.bucket_scale}, sites, nsite,
                    cell, services);
    case ZQ_SEARCH_PEAK:
      return search(PeakRule<T>(x, nx, data_hint[ZQ_DATA_HINT_PEAK]), sites, nsite, cell, services);
    case ZQ_SEARCH_USER_DEF:
      return search_by_user(user, GuessRule<T>{x, nx}, sites, nsite, cell);
    case ZQ_SEARCH_UNI_USER_DEF:
      return search_by_user(user, uniform(), sites, nsite, cell);
    case ZQ_SEARCH_HYBRID:
      return search(HybridRule<T>(task, nsite), sites, nsite, cell, services);
    default:
      return i32(method);
  }
}

}  // namespace

#define ZQ_DEFINE(P, T)                                                                                              \
  i32 qor_zq_kernel_##P##ZQSearch1D(const SplineTask<T>* task, i64, i64 nsite, const T* site, i64 site_hint,         \
                                    const T* data_hint, void* cell, ZqSearchCallback<T>* search_cb,                  \
                                    void* search_params, const ThreaderServices* services) {                         \
    const UserSearch<T> user{search_cb, search_params, nullptr};                                                     \
    return task->wide() ? search(*task, nsite, site, site_hint, data_hint, static_cast<i64*>(cell), user, services)  \
                        : search(*task, nsite, site, site_hint, data_hint, static_cast<i32*>(cell), user, services); \
  }
ZQ_PRECISIONS(ZQ_DEFINE)
