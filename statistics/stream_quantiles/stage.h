// The stages of Zhang and Wang's summary. Stage k takes about 2^(k+1) / epsilon observations.
//
// A stage sorts its observations block by block; level 0 is the block that is being filled. A full block is compressed
// to half of its values, and two summaries of as many blocks are merged and compressed again. So level l + 1 holds a
// summary of 2^l blocks, or none, like the digits of the number of blocks.
#pragma once
#include <bit>
#include <numbers>

#include "qor/kiv_distributions.h"
#include "statistics/order/variables.h"
#include "statistics/stream_quantiles/summary.h"

// What all variables share. Their values lie in the stage's memory.
struct SSStreamStage {
  i64 capacity, block_size, added_count;
  void* memory;

  i64 summary_length() const { return block_size / 2; }
  i64 level_limit() const { return std::bit_width(u64(capacity / block_size)); }
  i64 full_blocks() const { return added_count / block_size; }
  i64 level0_count() const { return added_count % block_size; }
};

// A stream ends at 2^48 observations. Each stage doubles their number, so that no more stages are needed.
inline constexpr int most_stages = 48;

// How a stage is to be, without memory; without capacity if it were beyond all memory.
template <class T> SSStreamStage plan_stage(T epsilon, i64 index) {
  const T inverse = 1 / epsilon;
  auto stages_end = [=](i64 k) { return inverse * T((i64(1) << k) - 1); };
  if (!(stages_end(index + 2) < T(i64(1) << most_stages))) return {};
  const i64 capacity = i64(stages_end(index + 2)) - i64(stages_end(index + 1));
  // block size = log2(epsilon capacity) / epsilon
  const T doublings = T(__kivdLn(double(epsilon) * double(capacity)) * std::numbers::log2e);
  // A block of one value, as a large epsilon has it, would leave nothing of itself.
  return {capacity, std::max<i64>(i64(doublings * inverse), 2), 0, nullptr};
}

// One variable's values in a stage: the open block, of which any order will do, and the levels.
template <class T> struct StageValues {
  T* open;
  Ranked<T>* summaries;

  static i64 size(const SSStreamStage& stage) {
    constexpr i64 alignment = alignof(Ranked<T>);
    const i64 values = (stage.block_size * i64(sizeof(T)) + alignment - 1) / alignment * alignment;
    return values + stage.level_limit() * stage.summary_length() * i64(sizeof(Ranked<T>));
  }
  StageValues(const SSStreamStage& stage, i64 place) {
    char* const end = static_cast<char*>(stage.memory) + (place + 1) * size(stage);
    summaries = reinterpret_cast<Ranked<T>*>(end) - stage.level_limit() * stage.summary_length();
    open = reinterpret_cast<T*>(end - size(stage));
  }
};

// The room that adding to a stage takes: a merged summary and a compressed one, and at least that of a ranked block.
template <class T> i64 room_to_add(const SSStreamStage& stage) {
  return 3 * stage.summary_length() * i64(sizeof(Ranked<T>));
}

// Adds observations, no more than the stage still takes. The stage's record is left as it is, for the other variables.
// Returns whether a full block held a NaN. Sorted, NaNs stand at its ends.
template <class T>
bool _vSSSQuantilesProcessBlock(const SSStreamStage& stage, i64 place, Series<const T> x, i64 count, void* room) {
  const i64 length = stage.summary_length();
  const StageValues<T> values(stage, place);
  Ranked<T>*const compressed = static_cast<Ranked<T>*>(room), *const merged = compressed + length;
  i64 open = stage.level0_count(), blocks = stage.full_blocks();
  bool has_nan = false;
  for (i64 j = 0; j < count; ++j) {
    values.open[open++] = x[j];
    if (open < stage.block_size) continue;
    sort_values(values.open, static_cast<T*>(room), open);
    has_nan |= std::isnan(values.open[0]) || std::isnan(values.open[open - 1]);
    rank_all(values.open, 2 * length, merged);
    compress(merged, length, compressed);
    Ranked<T>* level = values.summaries;
    for (i64 rest = blocks; rest % 2 != 0; rest /= 2, level += length) {
      merge(level, length, compressed, length, merged);
      compress(merged, length, compressed);
    }
    std::copy_n(compressed, length, level);
    open = 0;
    ++blocks;
  }
  return has_nan;
}

// How many values a stage keeps of each variable at most.
inline i64 most_kept_values(const SSStreamStage& stage) {
  return stage.block_size + stage.level_limit() * stage.summary_length();
}

// Calls merge(summary, count) for each summary of a stage, the open block first. `room` holds a block.
template <class T, class Merge>
void for_summaries(const SSStreamStage& stage, i64 place, Ranked<T>* room, const Merge& merge) {
  const StageValues<T> values(stage, place);
  const i64 open = stage.level0_count();
  if (open > 0) {
    sort_values(values.open, reinterpret_cast<T*>(room), open);
    rank_all(values.open, open, room);
    merge(room, open);
  }
  const Ranked<T>* level = values.summaries;
  for (i64 rest = stage.full_blocks(); rest > 0; rest /= 2, level += stage.summary_length()) {
    if (rest % 2 != 0) merge(level, stage.summary_length());
  }
}
