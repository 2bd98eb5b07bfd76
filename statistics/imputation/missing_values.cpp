// Missing values of observations, imputed several times over.
#include "qor/kiv_streams.h"
#include "statistics/imputation/posterior.h"
#include "statistics/task/checks.h"

namespace {

// What the task's five parameters ask for.
template <class T> struct Request {
  i64 fit_iterations, draws, imputations, missing;
  T accuracy;

  explicit Request(const T* params)
      : fit_iterations(truncated(params[0])),
        draws(truncated(params[1])),
        imputations(truncated(params[3])),
        missing(truncated(params[4])),
        accuracy(params[2]) {
    if (fit_iterations <= 0) fit_iterations = 50;
    if (draws <= 0) draws = 30;
    if (accuracy <= 0) accuracy = T(0.001);
  }
};

// The same numbers for every call.
struct OwnStream {
  StreamState* state = nullptr;
  i32 status;

  OwnStream() {
    const u32 seed[] = {1, 0x40000};  // an even one would have a short period
    status = __kivNewStreamEx(&state, BRNG_MCG59, 2, seed);
  }
  OwnStream(const OwnStream&) = delete;
  OwnStream& operator=(const OwnStream&) = delete;
  ~OwnStream() {
    if (state) __kivDeleteStream(&state);
  }
};

i64 estimates_count(const SSTask* task) { return task->estimates ? integer_or_zero(*task, task->estimates_count) : 0; }

i32 check(const SSTask* task, u64 method) {
  if (const i32 status = check_observations(task, {Check::dimension, Check::storage_code})) return status;
  if (!task->imputation_params) return SS_ERR_IMPUTATION_PARAMS;
  if (!task->imputation_param_count) return SS_ERR_IMPUTATION_PARAM_COUNT;
  if (integer(*task, task->imputation_param_count) != 5) return SS_ERR_IMPUTATION_PARAM_COUNT_VALUE;
  if (task->simulated_values && !task->simulated_values_count) return SS_ERR_SIMULATED_VALUES_COUNT;
  if (!task->simulated_values && task->simulated_values_count) return SS_ERR_SIMULATED_VALUES;
  const bool estimates = task->estimates && task->estimates_count;
  if (!estimates && integer_or_zero(*task, task->simulated_values_count) == 0) return SS_ERR_NO_IMPUTATION_OUTPUT;
  if (!(method & SS_METHOD_MULTIPLE_IMPUTATION)) return SS_ERR_METHOD;
  if (!task->observation_count) return SS_ERR_OBSERVATION_COUNT;
  return check_observations(task, {Check::values});
}

// Do the counts that the task gives fit its data? Their products may exceed 64 bits.
template <class T> i32 check_counts(const SSTask* task, const Request<T>& request) {
  const i64 p = integer(*task, task->dimension), n = integer(*task, task->observation_count);
  const T* const x = task->observations;
  if (request.missing != (n > 0 ? std::count_if(x, x + n * p, is_missing<T>) : 0)) return SS_ERR_MISSING_COUNT;
  if (request.imputations < 1 || request.missing < 1) return SS_ERR_IMPUTATION_COUNT;
  const __int128 imputations = request.imputations;
  if (task->simulated_values && integer_or_zero(*task, task->simulated_values_count) != imputations * request.missing) {
    return SS_ERR_SIMULATED_VALUES_LENGTH;
  }
  const i64 estimates = estimates_count(task), length = record_length(p);
  const bool fits = estimates % length == 0 && estimates / length == imputations * request.draws;
  return estimates == 0 || fits ? SS_OK : SS_ERR_ESTIMATES_LENGTH;
}

template <class T> i32 impute(const SSTask* task, const Request<T>& request) {
  const i64 p = integer(*task, task->dimension);
  const IncompleteData<T> data(p, integer(*task, task->observation_count), integer(*task, task->observation_storage),
                               task->observations);
  if (!data) return SS_ERR_NO_MEMORY;
  const Scratch model_memory(NormalModel<T>::bytes(data)), posterior_memory(Posterior<T>::bytes(p));
  if (!model_memory || !posterior_memory) return SS_ERR_NO_MEMORY;
  NormalModel<T> model(data, model_memory);
  const bool has_prior = integer_or_zero(*task, task->prior_count) >= record_length(p) + 2;
  Posterior<T> posterior(data, has_prior ? task->prior : SSArray(), posterior_memory);
  const OwnStream stream;
  if (stream.status < 0) return stream.status;

  T* estimates = estimates_count(task) ? task->estimates : SSArray();
  T* simulated = task->simulated_values;
  model.read(task->initial_estimates);
  model.maximize_likelihood(request.fit_iterations, request.accuracy);
  if (estimates) model.write(estimates);
  for (i64 i = 0; i < request.imputations; ++i) {
    for (i64 k = 0; k < request.draws; ++k) {
      if (const i32 status = model.impute(stream.state)) return status;
      model.fit();
      if (const i32 status = posterior.draw(stream.state, model.parameters())) return status;
      if (estimates) model.write(estimates), estimates += record_length(p);
    }
    if (simulated) data.copy_missing(simulated), simulated += request.missing;
  }
  // Single-precision observations are also completed in place, but never by halves.
  if constexpr (sizeof(T) == 4) data.complete_observations();
  return SS_OK;
}

template <class T> i32 missing_values(const SSTask* task, u64 method) {
  if (const i32 status = check(task, method)) return status;
  const Request<T> request(task->imputation_params);
  if (const i32 status = check_counts(task, request)) return status;
  return impute(task, request);
}

}  // namespace

#define SS_DEFINE(P, T)                                                            \
  i32 _kiv##P##SSMissingValues(SSTask* task, u64, u64 method, const SSServices*) { \
    return missing_values<T>(task, method);                                        \
  }
SS_PRECISIONS(SS_DEFINE)
