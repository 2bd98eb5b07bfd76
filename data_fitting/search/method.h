// Which method searches a set of sites, by what the caller told about breakpoints and sites, and what it needs.
#pragma once
#include "data_fitting/zq_views.h"

// A SearchMethod, or a negative status. Element 1 of the data hint asks for the peak search, from the cell in
// element 4.
template <class T> i64 choose_search(const SplineTask<T>& task, i64 site_hint, const T* data_hint, bool by_user) {
  if (by_user) return task.x_hint == ZQ_X_UNIFORM ? ZQ_SEARCH_UNI_USER_DEF : ZQ_SEARCH_USER_DEF;
  if (task.x_hint == ZQ_X_QUASI_UNIFORM) return ZQ_SEARCH_QUASI_UNIFORM;
  if (task.x_hint == ZQ_X_UNIFORM) return ZQ_SEARCH_UNIFORM;
  if (site_hint == ZQ_SITES_SORTED) return ZQ_SEARCH_SORTED;
  if (!data_hint || data_hint[1] == 0) return ZQ_SEARCH_HYBRID;
  const T peak = data_hint[4];
  return data_hint[1] == 1 && peak >= 0 && peak <= T(task.nx) ? i64(ZQ_SEARCH_PEAK) : i64(ZQ_ERR_DATA_HINT);
}

// The number that the method's kernel wants with every block of sites.
template <class T> T search_parameter(const SplineTask<T>& task, const Grid<T>& grid, i64 method, const T* data_hint) {
  switch (method) {
    case ZQ_SEARCH_UNIFORM:
    case ZQ_SEARCH_UNI_USER_DEF:
      return 1 / grid.h;
    case ZQ_SEARCH_QUASI_UNIFORM:
      return T(grid.nx - 1) / (grid.last() - grid.x[0]);
    case ZQ_SEARCH_PEAK:
      return data_hint[4];
    case ZQ_SEARCH_SORTED:
    case ZQ_SEARCH_HYBRID:
      return task.bucket_scale;
    default:
      return 0;
  }
}
