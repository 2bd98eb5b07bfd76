// The table of the hybrid search. The range of the breakpoints is cut into K equal buckets, and x[lo] <= s < x[hi] for
// each site s of a bucket. A site just left of the last breakpoint can round into bucket K, a copy of K - 1.
#pragma once
#include "data_fitting/views.h"
#include "vector_math/lanes.h"

inline namespace fitting {

// The search ends with this many breakpoints, which it counts without the table. Shorter grids need none.
inline constexpr i64 search_window = 32;

// In 0 .. count, whatever the site and the scale are.
template <class T> i64 bucket_of(T s, T first, T scale, i64 count) {
  const T bucket = (s - first) * scale;
  return bucket > 0 ? i64(std::min(bucket, T(count))) : 0;
}

// A task without a table is searched by bisection.
template <class T> void drop_buckets(SplineTask<T>& task) {
  if (task.bucket_table) qor_serv_deallocate(task.bucket_table);
  task.bucket_table = nullptr;
}

// Fills the table for the breakpoints as they are now.
template <class T> void fill_buckets(SplineTask<T>& task) {
  const T *const x = task.x, first = x[0];
  const SearchBucketTable table = task.bucket_table;
  const i64 last = task.nx - 1, count = task.bucket_count;
  const T scale = T(count) / (x[last] - first);
  task.bucket_scale = scale;

  // Where a bucket begins, the one before it ends. `next` is the first breakpoint beyond that border.
  i64 next = 1;
  table[0].lo = 0;
  for (i64 k = 1; k < count; ++k) {
    while (next < last && (x[next] - first) * scale < T(k)) ++next;
    // Those before the second bucket, and those that round into the copy, bound no other.
    const bool any_before = k > 1 && next > table[0].hi, any_after = (x[next] - first) * scale < T(count);
    table[k].lo = any_before ? next - 1 : 0;
    table[k - 1].hi = any_after ? next : last;
  }
  table[count - 1].hi = last;
  table[count] = table[count - 1];
}

template <class T> i32 build_buckets(SplineTask<T>& task) {
  // A bucket for every 16 breakpoints, but a table of 16 KB at most.
  constexpr i64 breakpoints_per_bucket = 16, min_buckets = 16, max_buckets = 1024;
  drop_buckets(task);
  const i64 count = std::clamp(task.nx / breakpoints_per_bucket, min_buckets, max_buckets);
  task.bucket_count = count;
  task.bucket_table = static_cast<SearchBucketTable>(qor_serv_allocate((count + 1) * sizeof(SearchBucket), 128));
  if (!task.bucket_table) return ZQ_ERR_NO_MEMORY;
  fill_buckets(task);
  return ZQ_OK;
}

// Is every site still between the bounds of its bucket? It is if x[lo] lies before that bucket, and x[hi] after it.
template <class T> bool buckets_fit(const SplineTask<T>& task) {
  constexpr i64 lanes = Lanes<T>::count;
  const T *const x = task.x, first = x[0], scale = task.bucket_scale;
  const Register<T> lane = Lanes<T>::gather([](int i) { return T(i); });
  Mask<T> misfits{};
  for (i64 k = 1; k < task.bucket_count; k += lanes) {
    // Where bucket `from` begins, the one before it ends.
    const i64 from = std::min(k, task.bucket_count - lanes);
    const SearchBucket* const bucket = task.bucket_table + from;
    const Register<T> lo = Lanes<T>::gather([=](int i) { return x[bucket[i].lo]; });
    const Register<T> hi = Lanes<T>::gather([=](int i) { return x[bucket[i - 1].hi]; });
    const Register<T> begin = lane + T(from);
    misfits |= ~(((lo - first) * scale < begin) & ((hi - first) * scale >= begin));
  }
  return bits(misfits) == 0;
}

// Callers may write new breakpoints over the old ones, so each construction makes sure that the table fits them.
template <class T> void refresh_buckets(SplineTask<T>& task) {
  const bool is_read = task.bucket_table && task.x_hint != ZQ_X_UNIFORM && task.nx > search_window;
  if (is_read && !buckets_fit(task)) fill_buckets(task);
}

}  // namespace fitting
