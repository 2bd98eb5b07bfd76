// How interpolation and integration have one block of sites after another searched, by the kernel of their method.
#pragma once
#include "data_fitting/dispatch.h"
#include "data_fitting/search/block.h"
#include "data_fitting/search/method.h"

inline namespace fitting {

template <class T> class BlockSearch {
  const SplineTask<T>& task_;
  const T* data_hint_;
  ZqSearchCallback<T>* callback_;
  void* params_;
  T parameter_;

  // The number that the method's kernel wants with every block.
  T parameter(const Grid<T>& grid) const {
    switch (method) {
      case ZQ_SEARCH_UNIFORM:
      case ZQ_SEARCH_UNI_USER_DEF:
        return 1 / grid.h;
      case ZQ_SEARCH_QUASI_UNIFORM:
        return T(grid.nx - 1) / (grid.last() - grid.x[0]);
      case ZQ_SEARCH_PEAK:
        return data_hint_[ZQ_DATA_HINT_PEAK];
      case ZQ_SEARCH_SORTED:
      case ZQ_SEARCH_HYBRID:
        return task_.bucket_scale;
      default:
        return 0;
    }
  }

 public:
  const i64 method;  // as choose_search() gives it

  BlockSearch(const SplineTask<T>& task, const Grid<T>& grid, i64 method, const T* data_hint,
              ZqSearchCallback<T>* callback, void* params)
      : task_(task), data_hint_(data_hint), callback_(callback), params_(params), method(method) {
    parameter_ = parameter(grid);
  }

  // The sorted search goes on from *start_cell. The caller's search gets `final` and `aux`.
  template <class Cell>
  i32 find_cells(i64 n, const T* site, Cell* cell, Cell* start_cell, i32* final, void* aux = nullptr) const {
    if (callback_) {  // it may leave some out
      std::fill_n(cell, n, Cell(0));
      std::fill_n(final, n, 0);
    }
    const SearchBlock<T, Cell> block = {.nx = task_.nx,
                                        .x = task_.x,
                                        .nsite = n,
                                        .site = site,
                                        .start_cell = start_cell,
                                        .data_hint = data_hint_,
                                        .bucket_count = task_.bucket_count,
                                        .bucket_table = task_.bucket_table,
                                        .cell = cell,
                                        .search_cb = callback_,
                                        .search_params = params_,
                                        .aux = aux,
                                        .final = final,
                                        .parameter = parameter_};
    return block.pass_to(_Search1DDispatch<T, Cell>[method]);
  }
};

}  // namespace fitting
