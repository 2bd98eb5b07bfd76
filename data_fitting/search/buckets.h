// The table of the hybrid search. The range of the breakpoints is cut into K equal buckets, and x[lo] <= s < x[hi] for
// each site s of a bucket. A site just left of the last breakpoint can round into bucket K, a copy of K - 1.
#pragma once
#include "data_fitting/views.h"

inline namespace fitting {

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

template <class T> i32 build_buckets(SplineTask<T>& task) {
  // A bucket for every 16 breakpoints, but a table of 16 KB at most.
  constexpr i64 breakpoints_per_bucket = 16, min_buckets = 16, max_buckets = 1024;
  drop_buckets(task);
  const T* const x = task.x;
  const i64 last = task.nx - 1, count = std::clamp(task.nx / breakpoints_per_bucket, min_buckets, max_buckets);
  task.bucket_count = count;
  const auto table = static_cast<SearchBucketTable>(qor_serv_allocate((count + 1) * sizeof(SearchBucket), 128));
  if (!table) return ZQ_ERR_NO_MEMORY;
  task.bucket_table = table;
  task.bucket_scale = T(count) / (x[last] - x[0]);

  // A breakpoint bounds the bucket after its own from below, and the one before it from above. Where a bucket is empty,
  // the bounds pass on to its neighbours.
  std::fill_n(table, count, SearchBucket{0, last});
  for (i64 i = 1; i <= last; ++i) {
    const i64 bucket = bucket_of(x[i], x[0], task.bucket_scale, count);
    if (bucket == 0 || bucket == count) continue;
    table[bucket + 1].lo = i;
    table[bucket - 1].hi = std::min(table[bucket - 1].hi, i);
  }
  for (i64 k = 1; k < count; ++k) table[k].lo = std::max(table[k].lo, table[k - 1].lo);
  for (i64 k = count - 2; k >= 0; --k) table[k].hi = std::min(table[k].hi, table[k + 1].hi);
  table[count] = table[count - 1];
  return ZQ_OK;
}

}  // namespace fitting
