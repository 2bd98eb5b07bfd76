// Powers of two at the steps within an octave, for all the exponentials.
#include "tables.h"

int main() {
  Real::set_default_prec(256);
  rows("exp2_64", 64, [](int j) { return split(exp2(Real(j) / 64)); });
  rows("exp2_64_relative", 64, [](int j) { return split_relative(exp2(Real(j) / 64)); });
  rows("exp2_128_short", 128, [](int j) { return split_short(exp2(Real(j) / 128), 26); });
  rows("exp2_128_split", 128, [](int j) { return split(exp2(Real(j) / 128)); });
  column("exp2_128", 128, [](int j) { return exp2(Real(j) / 128); });
  column("exp2_1024", 1024, [](int j) { return exp2(Real(j) / 1024); });

  column<float>("exp2f_4", 4, [](int j) { return exp2(Real(j) / 4); });
  column<float>("exp2f_4_relative", 4, [](int j) { return split_relative<float>(exp2(Real(j) / 4)).rest; });
  column<float>("exp2f_32", 32, [](int j) { return exp2(Real(j) / 32); });
  rows("exp2f_128", 128, [](int j) { return split<float>(exp2(Real(j) / 128)); });
  rows("exp2f_64_short", 64, [](int j) { return split_short<float>(exp2(Real(j) / 64), 12); });

  // 2^(j/64) for all j is the product of one of the first with one of the second.
  auto eighth = [](int j) { return exp2(Real(j) / 8); };
  auto step = [](int j) { return exp2(Real(j) / 64); };
  column<float>("exp2f_8", 8, eighth);
  column<float>("exp2f_8_rest", 8, [=](int j) { return leading(22, eighth(j) - eighth(j).toFloat()); });
  column<float>("exp2f_64", 8, step);
  column<float>("exp2f_64_rest", 8, [=](int j) { return step(j) - step(j).toFloat(); });
}
