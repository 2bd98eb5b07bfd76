// The table of the hybrid search. The range of the breakpoints is cut into K equal buckets, and for each the table
// tells between which breakpoints its sites lie: bucket k has the pair (lo, hi) at 2k, with x[lo] <= s < x[hi] for
// each of its sites s. A site just left of the last breakpoint can round into bucket K, which repeats the one before.
#pragma once
#include "data_fitting/zq_views.h"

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
  drop_buckets(task);
  const T* const x = task.x;
  const i64 last = task.nx - 1, count = std::clamp<i64>(task.nx / 16, 16, 1024);
  task.bucket_count = count;
  i64* const table = static_cast<i64*>(qor_serv_allocate(2 * (count + 1) * sizeof(i64), 128));
  if (!table) return ZQ_ERR_NO_MEMORY;
  task.bucket_table = table;
  task.bucket_scale = T(count) / (x[last] - x[0]);

  auto lo = [&](i64 bucket) -> i64& { return table[2 * bucket]; };
  auto hi = [&](i64 bucket) -> i64& { return table[2 * bucket + 1]; };
  for (i64 k = 0; k < count; ++k) lo(k) = 0, hi(k) = last;
  for (i64 i = 1; i <= last; ++i) {
    const i64 bucket = bucket_of(x[i], x[0], task.bucket_scale, count);
    if (bucket == 0 || bucket == count) continue;
    lo(bucket + 1) = i;
    hi(bucket - 1) = std::min(hi(bucket - 1), i);
  }
  for (i64 k = 1; k < count; ++k) lo(k) = std::max(lo(k), lo(k - 1));
  for (i64 k = count - 2; k >= 0; --k) hi(k) = std::min(hi(k), hi(k + 1));
  lo(count) = lo(count - 1);
  hi(count) = hi(count - 1);
  return ZQ_OK;
}
