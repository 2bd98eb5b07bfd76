/*
 * Moves a sequence to any of its points, forwards or backwards, and decides whether a block of
 * points goes to the threaded loop.
 */
#include "random/quasi_random/points.h"

#include <iterator>

#include "support/qor_core.h"

void Points::move_to(u32 i) {
  auto gray = [](u32 i) { return i ^ i >> 1; };
  // Only planes whose Gray-code bits differ are added, at most 32 for any distance. From 1 to 4
  // the codes are 1 and 6, so planes 0, 1 and 2.
  for (u32 change = gray(index) ^ gray(i); change; change &= change - 1) {
    const u32* added = plane(std::countr_zero(change));
    for (u32 d = 0; d < dimen; ++d) x[d] ^= added[d];
  }
  index = i;
}

// The more dimensions, the fewer points are enough. These bounds are behaviour: threads deliver one bit more.
static bool worth_threads(u32 dimen, u32 points) {
  constexpr struct {
    u32 dimen, points;
  } least[] = {{least_threaded_dimen, 131072},
               {250, 8192},
               {500, 256},
               {1000, 64},
               {2000, 32},
               {4000, 8},
               {16000, 2},
               {32000, 1}};
  // One row is enough: 300 dimensions need 8192 points, by the second.
  return std::any_of(std::begin(least), std::end(least),
                     [=](auto& row) { return dimen >= row.dimen && points >= row.points; });
}

ThreadedLoop* loop_for(u32 dimen, u32 points) {
  if (!worth_threads(dimen, points)) return nullptr;
  auto threads = reinterpret_cast<int (*)()>(qor_serv_load_thread_fun("qor_kiv_serv_threader_get_num_threads_limit"));
  if (!threads || threads() < 2) return nullptr;
  return reinterpret_cast<ThreadedLoop*>(qor_serv_load_thread_fun("qor_kiv_serv_threader_for"));
}
