// Which method searches a set of sites, by what the caller told about breakpoints and sites.
#pragma once
#include "data_fitting/zq_types.h"

// A SearchMethod, or a negative status. Element 1 of the data hint asks for the peak search, from the cell in
// element 4.
template <class T> i64 choose_search(const SplineTask<T>& task, i64 site_hint, const T* data_hint, bool by_user) {
  if (by_user) return task.x_hint == X_UNIFORM ? SEARCH_UNI_USER_DEF : SEARCH_USER_DEF;
  if (task.x_hint == X_QUASI_UNIFORM) return SEARCH_QUASI_UNIFORM;
  if (task.x_hint == X_UNIFORM) return SEARCH_UNIFORM;
  if (site_hint == SITES_SORTED) return SEARCH_SORTED;
  if (!data_hint || data_hint[1] == 0) return SEARCH_HYBRID;
  const T peak = data_hint[4];
  return data_hint[1] == 1 && peak >= 0 && peak <= T(task.nx) ? i64(SEARCH_PEAK) : i64(ZQ_ERR_DATA_HINT);
}
