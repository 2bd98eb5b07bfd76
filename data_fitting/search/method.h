// Which method searches a set of sites, by what the caller told about breakpoints and sites.
#pragma once
#include "data_fitting/views.h"

inline namespace fitting {

template <class T> bool has_peak(const T* data_hint) { return data_hint && data_hint[ZQ_DATA_HINT_HAS_PEAK] == 1; }

// A SearchMethod, or a negative status.
template <class T> i64 choose_search(const SplineTask<T>& task, i64 site_hint, const T* data_hint, bool by_user) {
  if (by_user) return task.x_hint == ZQ_X_UNIFORM ? ZQ_SEARCH_UNI_USER_DEF : ZQ_SEARCH_USER_DEF;
  if (task.x_hint == ZQ_X_QUASI_UNIFORM) return ZQ_SEARCH_QUASI_UNIFORM;
  if (task.x_hint == ZQ_X_UNIFORM) return ZQ_SEARCH_UNIFORM;
  if (site_hint == ZQ_SITES_SORTED) return ZQ_SEARCH_SORTED;
  if (!data_hint || data_hint[ZQ_DATA_HINT_HAS_PEAK] == 0) return ZQ_SEARCH_HYBRID;
  const T peak = data_hint[ZQ_DATA_HINT_PEAK];
  return has_peak(data_hint) && peak >= 0 && peak <= T(task.nx) ? i64(ZQ_SEARCH_PEAK) : i64(ZQ_ERR_DATA_HINT);
}

}  // namespace fitting
