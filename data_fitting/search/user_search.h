// Cells from the caller's own search.
#pragma once
#include "qor/zq_types.h"
#include "support/integers.h"

inline namespace fitting {

template <class T> struct UserSearch {
  ZqSearchCallback<T>* callback;
  void* params;
  void* aux;

  // Asks for the cells of a block of sites, once, even if there are none. The callback fills `wide` and tells in
  // `final` which of them are; the rule completes the others. `cell` may be `wide`; after an error it is left alone.
  template <class Cell, class Rule>
  i32 find_cells(const Rule& rule, const T* site, i64 n, i64* wide, i32* final, Cell* cell) const {
    i64 own_n = n;
    const i32 status = callback(&own_n, site, wide, final, params, aux);
    if (status < 0) return status;
    for (i64 i = 0; i < n; ++i) {
      cell[i] = Cell(status == ZQ_SEARCH_FINAL || final[i] ? wide[i] : rule(site[i], wide[i]));
    }
    return status == ZQ_SEARCH_FINAL ? i32(ZQ_OK) : status;
  }
};

}  // namespace fitting
