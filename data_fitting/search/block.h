// What every search kernel works on: a block of sites, and where their cells go. qor/zq_kernels.h lists and explains
// the members.
#pragma once
#include "data_fitting/kernel_arguments.h"

inline namespace fitting {

template <class T, class Cell, class Start = Cell> struct SearchBlock {
  ZQ_RECORD(ZQ_SEARCH_ARGUMENTS, T, Cell, Start)
};

}  // namespace fitting
