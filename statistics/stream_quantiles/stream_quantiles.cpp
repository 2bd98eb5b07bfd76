// Quantiles of observations that come in portions, each within epsilon n of its rank: Zhang and Wang's summary of a
// stream whose length isn't known.
#include <cmath>
#include <iterator>
#include <new>

#include "statistics/stream_quantiles/stage.h"

// A variable that takes part, and whether it had a NaN in a block since compressed, which may have dropped it.
struct SSStreamVariable {
  i64 i;
  bool had_nan;
};

// What a task keeps between calls. The variables that take part stand behind it.
struct SSStreamQuantilesState {
  i64 p;
  double epsilon;
  i64 active_count = 0, stage_count = 0;
  SSStreamStage stages[most_stages] = {};

  SSStreamVariable* active() { return reinterpret_cast<SSStreamVariable*>(this + 1); }
};

void __kivSQuantilesFreeBuffers(SSTask* task) {
  SSStreamQuantilesState* const state = task ? task->stream_state : nullptr;
  if (!state) return;
  for (i64 i = 0; i < state->stage_count; ++i) qor_serv_deallocate(state->stages[i].memory);
  qor_serv_deallocate(state);
  task->stream_state = nullptr;
}

namespace {

template <class T> i32 check(const SSTask* task, u64 method) {
  using enum Check;
  if (const i32 status = check_observations(task, {count_or_zero})) return status;
  if (observation_count(*task) > 0) {
    if (const i32 status = check_observations(task, {values, storage_pointer, storage_bit})) return status;
  }
  if (!task->stream_quantiles) return SS_ERR_STREAM_QUANTILES;
  if (!task->stream_orders) return SS_ERR_STREAM_ORDERS;
  if (!task->stream_order_count || integer(*task, task->stream_order_count) < 0) return SS_ERR_STREAM_ORDER_COUNT;
  if (!task->stream_param_count) return SS_ERR_STREAM_PARAM_COUNT;
  if (integer(*task, task->stream_param_count) != 1) return SS_ERR_STREAM_PARAM_COUNT_VALUE;
  const T* const orders = task->stream_orders;
  if (!are_orders(orders, integer(*task, task->stream_order_count))) return SS_ERR_STREAM_ORDER_COUNT;
  const T* const epsilon = task->stream_params;
  if (!epsilon) return SS_ERR_STREAM_PARAMS;
  if (!(method & (SS_METHOD_STREAM_COMPUTE | SS_METHOD_STREAM_ADD))) return SS_ERR_METHOD;
  return *epsilon > 0 && *epsilon <= 1 ? SS_OK : SS_ERR_STREAM_EPSILON;
}

i32 create_state(SSTask& task, i64 p, double epsilon) {
  if (const i32 status = check_observations(&task, {Check::dimension})) return status;
  void* const block = qor_serv_allocate(sizeof(SSStreamQuantilesState) + p * sizeof(SSStreamVariable), 128);
  if (!block) return SS_ERR_NO_MEMORY;
  SSStreamQuantilesState& state = *new (block) SSStreamQuantilesState{p, epsilon};
  for (i64 i = 0; i < p; ++i) {
    if (is_selected(task, i)) state.active()[state.active_count++] = {i, false};
  }
  task.stream_state = &state;
  task.cleanup_routines[0] = __kivSQuantilesFreeBuffers;
  task.cleanup_count = 1;
  return SS_OK;
}

// The state was made for the first call's variables. Those that a later one selects must be among them.
i32 check_state(SSTask& task, i64 p, double epsilon) {
  SSStreamQuantilesState& state = *task.stream_state;
  if (p < 1 && task.variable_selection) return SS_ERR_VARIABLE_SELECTION;
  if (p != state.p) return SS_ERR_DIMENSION;
  if (epsilon != state.epsilon) return SS_ERR_STREAM_EPSILON;
  if (!task.variable_selection) return SS_OK;
  const SSStreamVariable *active = state.active(), *const end = active + state.active_count;
  if (active == end) return SS_ERR_VARIABLE_SELECTION;
  for (i64 i = 0; i < p; ++i) {
    const bool is_active = active < end && active->i == i;
    if (is_selected(task, i) && !is_active) return SS_ERR_VARIABLE_SELECTION;
    active += is_active;
  }
  return SS_OK;
}

// Opens stages until they can take n more observations.
template <class T> i32 open_stages(SSStreamQuantilesState& state, i64 n) {
  for (const SSStreamStage& stage : state.stages) n -= stage.capacity - stage.added_count;
  while (n > 0) {
    if (state.stage_count == std::ssize(state.stages)) return SS_ERR_NO_MEMORY;
    SSStreamStage stage = plan_stage(T(state.epsilon), state.stage_count);
    if (stage.capacity == 0) return SS_ERR_NO_MEMORY;
    stage.memory = qor_serv_allocate(state.active_count * StageValues<T>::size(stage), 128);
    if (!stage.memory) return SS_ERR_NO_MEMORY;
    state.stages[state.stage_count++] = stage;
    n -= stage.capacity;
  }
  return SS_OK;
}

// Adds the task's observations to stages that have room for them.
template <class T> void add(const SSTask& task, const Threads& threads, char* rooms, i64 room) {
  SSStreamQuantilesState& state = *task.stream_state;
  const i64 n = observation_count(task);
  SSStreamStage* stage = state.stages;
  for (i64 first = 0, count; first < n; first += count) {
    while (stage->added_count == stage->capacity) ++stage;
    count = std::min(stage->capacity - stage->added_count, n - first);
    threads.for_each(state.active_count, [&](i64 place, i64 thread) {
      SSStreamVariable& variable = state.active()[place];
      const auto x = series<const T>(task, task.observations, task.observation_storage, variable.i).from(first);
      variable.had_nan |= _vSSSQuantilesProcessBlock(*stage, place, x, count, rooms + thread * room);
    });
    stage->added_count += count;
  }
}

// The value whose middle rank is nearest to the order's. Distances count by whole ranks; the first of equals wins.
template <class T> T nearest(const Ranked<T>* values, i64 count, i64 n, T order) {
  const T rank = T(n) * order;
  i64 best = 0, least = 2 * n;
  for (i64 i = 0; i < count; ++i) {
    const i64 distance = i64(std::abs(T(values[i].rmin + values[i].rmax) * T(0.5) - rank));
    if (distance < least) {
      best = i;
      least = distance;
    }
  }
  return values[best].value;
}

// Writes the quantiles of all that was added. The arrays have room for all that is kept of a variable, and for a block.
template <class T> void compute(const SSTask& task, Ranked<T>* all, Ranked<T>* next, Ranked<T>* room) {
  SSStreamQuantilesState& state = *task.stream_state;
  i64 n = 0;
  for (const SSStreamStage& stage : state.stages) n += stage.added_count;
  if (n == 0) return;

  const i64 count = integer(task, task.stream_order_count);
  const T* const orders = task.stream_orders;
  T* results = task.stream_quantiles;
  for (i64 place = 0; place < state.active_count; ++place, results += count) {
    bool has_nan = state.active()[place].had_nan;
    i64 length = 0;
    for (i64 i = 0; i < state.stage_count; ++i) {
      for_summaries<T>(state.stages[i], place, room, [&](const Ranked<T>* part, i64 part_length) {
        has_nan |= std::isnan(part[0].value) || std::isnan(part[part_length - 1].value);
        merge(part, part_length, all, length, next);
        std::swap(all, next);
        length += part_length;
      });
    }
    for (i64 r = 0; r < count; ++r) {
      results[r] = has_nan ? std::numeric_limits<T>::quiet_NaN() : nearest(all, length, n, orders[r]);
    }
  }
}

// Adds the portion and finds quantiles of `count` orders. All memory comes first, so that a call does all or nothing.
template <class T> i32 add_and_compute(const SSTask& task, i64 count, const SSServices* services) {
  SSStreamQuantilesState& state = *task.stream_state;
  const i64 n = observation_count(task);
  if (state.active_count == 0 || (n == 0 && count == 0)) return SS_OK;
  if (const i32 status = open_stages<T>(state, n)) return status;
  if (state.stage_count == 0) return SS_OK;

  const Threads threads(services, state.active_count);
  const i64 room = room_to_add<T>(state.stages[state.stage_count - 1]);  // whose blocks are the longest
  i64 kept = 0;
  for (i64 i = 0; i < state.stage_count && count > 0; ++i) kept += most_kept_values(state.stages[i]);
  char* rooms;
  Ranked<T>*all, *next;
  const Workspace workspace(Array(rooms, threads.count() * room), Array(all, kept), Array(next, kept));
  if (!workspace) return SS_ERR_NO_MEMORY;
  add<T>(task, threads, rooms, room);
  if (count > 0) compute(task, all, next, reinterpret_cast<Ranked<T>*>(rooms));
  return SS_OK;
}

template <class T> i32 _vSSSQuantiles(SSTask* task, u64 method, const SSServices* services) {
  if (const i32 status = check<T>(task, method)) return status;
  const i64 p = variable_count(*task);
  const double epsilon = *static_cast<const T*>(task->stream_params);
  if (const i32 status = (task->stream_state ? check_state : create_state)(*task, p, epsilon)) return status;
  const bool computes = method & SS_METHOD_STREAM_COMPUTE;
  return add_and_compute<T>(*task, computes ? integer(*task, task->stream_order_count) : 0, services);
}

}  // namespace

#define SS_DEFINE(P, T)                                                                       \
  i32 _kiv##P##SSStreamQuantiles(SSTask* task, u64, u64 method, const SSServices* services) { \
    return _vSSSQuantiles<T>(task, method, services);                                         \
  }
SS_PRECISIONS(SS_DEFINE)
