// Integration block by block: the limits of up to 128 consecutive pairs are searched, the pairs are integrated for
// every function, and the integrals brought into the caller's layout.
#pragma once
#include "data_fitting/integration/integr_thread_block.h"

inline namespace fitting {

template <class T> class PairBlocks {
  // The limits of one side, and their cells.
  struct Side {
    const Limits<T>& all;
    i32 number;          // as the caller's search gets to know it
    i64 start_cell = 0;  // where the sorted search stands
    const T* limit;      // of the block
    i64 cell[pairs_per_block];
    T spaced[pairs_per_block];  // evenly spaced limits

    Side(const Limits<T>& all, i32 number) : all(all), number(number) {}
  };

  const IntegrThreadBlock<T>& b_;
  T* const staging_;  // room for a block's integrals, where they can't go straight to the caller
  Side left_{b_.left, 0}, right_{b_.right, 1};

 public:
  PairBlocks(const IntegrThreadBlock<T>& block, T* staging) : b_(block), staging_(staging) {}

  // Integrates pairs first .. end - 1. Returns the first negative status, else the last one.
  i32 run(i64 first, i64 end) {
    i32 status = ZQ_OK;
    for (; first < end && status >= 0; first += pairs_per_block) {
      const i64 n = std::min(end - first, pairs_per_block);
      place_limits(left_, first, n);
      place_limits(right_, first, n);
      status = search(left_, n);
      if (status >= 0) status = search(right_, n);
      if (status >= 0) status = b_.any_callback() ? with_callbacks(first, n) : plain(first, n, status);
    }
    return status;
  }

 private:
  void place_limits(Side& side, i64 first, i64 n) {
    side.limit = side.all.limit + first;
    if (!(side.all.hint & ZQ_SITES_UNIFORM)) return;
    space_evenly(side.all.limit, side.all.step, b_.nlim, first, n, side.spaced);
    side.limit = side.spaced;
  }

  i32 search(Side& side, i64 n) {
    i32 final[pairs_per_block];
    i32 number = side.number;
    return side.all.search.find_cells(n, side.limit, side.cell, &side.start_cell, final, &number);
  }

  LocatedPairs<T> pairs(i64 n) const { return {n, left_.limit, left_.cell, right_.limit, right_.cell}; }

  i32 plain(i64 first, i64 n, i32 status) {
    const i64 ny = b_.task->ny;
    for (i64 function = 0; function < ny && status >= 0; ++function) {
      T* const r = b_.by_function ? b_.r + function * b_.nlim + first : staging_;
      status = b_.integrate(pairs(n), function, r);
      if (b_.by_function || status < 0) continue;
      for (i64 i = 0; i < n; ++i) b_.r[(first + i) * ny + function] = r[i];
    }
    return status;
  }

  i32 with_callbacks(i64 first, i64 n) {
    const i64 ny = b_.task->ny;
    const i32 status = b_.integrate_with_callbacks(pairs(n), staging_);
    if (status < 0) return status;
    const T* r = staging_ + ny;
    for (i64 i = first; i < first + n; ++i) {
      for (i64 function = 0; function < ny; ++function) {
        b_.r[b_.by_function ? function * b_.nlim + i : i * ny + function] = *r++;
      }
    }
    return status;
  }
};

}  // namespace fitting
