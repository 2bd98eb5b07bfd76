#pragma once
#include "statistics/basic/memory.h"

// Has the mean moved from the last call's to that of all observations so far? If not, another series' mean is given.
template <class T> bool has_followed(const SSTask& task, const LastCall<T>& last);
