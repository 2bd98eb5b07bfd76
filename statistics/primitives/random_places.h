// Where a sample of an array is taken. Regular steps might meet with a period of the data, such as the hours of a day.
#pragma once
#include "support/integers.h"

class RandomPlaces {
  u32 random_ = 1;

 public:
  // One of 0 to n - 1.
  i64 next(i64 n) {
    random_ = random_ * 1664525 + 1013904223;
    return i64(u64(random_) * u64(n) >> 32);
  }
};
