// Multiple imputation: the EM algorithm finds a mean and covariance, from which one chain of data augmentation goes on.
#include "qor/kiv_streams.h"
#include "statistics/imputation/posterior.h"
#include "statistics/task/checks.h"

namespace {

// They stand in this order: EM iterations, draws per imputation, accuracy, imputations, and the
// count of missing values, which must agree with the data.
constexpr i64 parameter_count = 5;

// What the task's parameters ask for.
template <class T> struct Request {
  static constexpr i64 default_em_iterations = 50, default_draws = 30;
  static constexpr T default_accuracy = T(0.001);
  i64 em_iterations, draws, imputations, missing;
  T accuracy;

  // Zero or negative iterations, draws and accuracy give way to the defaults. The number of
  // imputations has no default: check_lengths refuses less than 1. A NaN accuracy passes the
  // comparison and stays, so that EM never settles and uses up its iterations.
  Request(const T* params, i64 missing)
      : em_iterations(truncated(params[0])),
        draws(truncated(params[1])),
        imputations(truncated(params[3])),
        missing(missing),
        accuracy(params[2]) {
    if (em_iterations <= 0) em_iterations = default_em_iterations;
    if (draws <= 0) draws = default_draws;
    if (accuracy <= 0) accuracy = default_accuracy;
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
  // A copy would delete the same stream a second time.
  OwnStream(const OwnStream&) = delete;
  OwnStream& operator=(const OwnStream&) = delete;
  ~OwnStream() {
    if (state) __kivDeleteStream(&state);
  }
};

// Without an array for the estimates their count is ignored, so zero means that none are wanted.
i64 estimates_count(const SSTask* task) { return task->estimates ? integer_or_zero(*task, task->estimates_count) : 0; }

// Pointers are tested before they are read, as the later steps rely on them without further tests.
// The simulated values and their count must come together or not at all.
i32 check(const SSTask* task, u64 method) {
  if (const i32 status = check_observations(task, {Check::dimension, Check::storage_code})) return status;
  if (!task->imputation_params) return SS_ERR_IMPUTATION_PARAMS;
  if (!task->imputation_param_count) return SS_ERR_IMPUTATION_PARAM_COUNT;
  if (integer(*task, task->imputation_param_count) != parameter_count) return SS_ERR_IMPUTATION_PARAM_COUNT_VALUE;
  if (task->simulated_values && !task->simulated_values_count) return SS_ERR_SIMULATED_VALUES_COUNT;
  if (!task->simulated_values && task->simulated_values_count) return SS_ERR_SIMULATED_VALUES;
  const bool estimates = task->estimates && task->estimates_count;
  if (!estimates && integer_or_zero(*task, task->simulated_values_count) == 0) return SS_ERR_NO_IMPUTATION_OUTPUT;
  if (!(method & SS_METHOD_MULTIPLE_IMPUTATION)) return SS_ERR_METHOD;
  if (!task->observation_count) return SS_ERR_OBSERVATION_COUNT;
  return check_observations(task, {Check::values});
}

// Both storage orders fill the same n * p values, so one pass serves either. No observations give
// 0, which check_lengths then refuses.
template <class T> i64 count_missing(const SSTask* task) {
  const i64 p = variable_count(*task), n = observation_count(*task);
  const T* const x = task->observations;
  return n > 0 ? std::count_if(x, x + n * p, is_missing<T>) : 0;
}

// Do the lengths that the task gives fit what is asked for? The products may exceed 64 bits.
template <class T> i32 check_lengths(const SSTask* task, const Request<T>& request) {
  if (request.imputations < 1 || request.missing < 1) return SS_ERR_IMPUTATION_COUNT;
  const __int128 imputations = request.imputations;
  if (task->simulated_values && integer_or_zero(*task, task->simulated_values_count) != imputations * request.missing) {
    return SS_ERR_SIMULATED_VALUES_LENGTH;
  }
  const i64 estimates = estimates_count(task), length = record_length(variable_count(*task));
  // Each draw writes one record. With 3 variables a record has 3 + 6 = 9 numbers, so 2 imputations
  // of 30 draws need exactly 540. Dividing the given length leaves only the right side to be
  // multiplied, in 128 bits.
  const bool fits = estimates % length == 0 && estimates / length == imputations * request.draws;
  return estimates == 0 || fits ? SS_OK : SS_ERR_ESTIMATES_LENGTH;
}

template <class T> i32 _vSSMIMethod(const SSTask* task, const Request<T>& request) {
  const i64 p = variable_count(*task);
  const IncompleteData<T> data(p, observation_count(*task), integer(*task, task->observation_storage),
                               task->observations);
  if (!data) return SS_ERR_NO_MEMORY;
  NormalModel<T> model(data);
  // With 3 variables a prior needs 9 + 2 = 11 numbers. A shorter one isn't an error: it is passed
  // over.
  const bool has_prior = integer_or_zero(*task, task->prior_count) >= record_length(p) + 2;  // a weight and the degrees
  Posterior<T> posterior(data, has_prior ? task->prior : SSArray());
  if (!model || !posterior) return SS_ERR_NO_MEMORY;
  const OwnStream stream;
  if (stream.status < 0) return stream.status;

  T* estimates = estimates_count(task) ? task->estimates : SSArray();
  T* simulated = task->simulated_values;
  if (task->initial_estimates) {
    model.read(task->initial_estimates);
  } else {
    model.read_observed();
  }
  // Its E-steps have no stream, and impute can fail only with one, so there is no status to look
  // at.
  model.maximize_likelihood(request.em_iterations, request.accuracy);
  // The pointer doesn't advance, so the first draw overwrites this record. EM's result remains
  // only if that draw fails.
  if (estimates) model.write(estimates);
  for (i64 i = 0; i < request.imputations; ++i) {
    for (i64 k = 0; k < request.draws; ++k) {
      // The order matters: the draw needs the parameters that fit has taken from the observations
      // just completed. Nothing resets the model between imputations, so each goes on where the
      // last one ended.
      if (const i32 status = model.impute(stream.state)) return status;
      model.fit();
      if (const i32 status = posterior.draw(stream.state, model.parameters())) return status;
      if (estimates) {
        model.write(estimates);
        estimates += record_length(p);
      }
    }
    if (simulated) {
      // Only the values from the last of an imputation's draws are kept, as every impute
      // overwrites those before.
      data.copy_missing(simulated);
      simulated += request.missing;
    }
  }
  // Single-precision observations are also completed in place: only now, so that a failure leaves them as they were.
  if constexpr (sizeof(T) == 4) data.complete_observations();
  return SS_OK;
}

// The check comes first because the parameters and observations are read right after it.
template <class T> i32 missing_values(const SSTask* task, u64 method) {
  if (const i32 status = check(task, method)) return status;
  const T* const params = task->imputation_params;
  const i64 missing = count_missing<T>(task);
  if (truncated(params[4]) != truncated(T(missing))) return SS_ERR_MISSING_COUNT;  // floats round counts beyond 2^24
  const Request<T> request(params, missing);
  if (const i32 status = check_lengths(task, request)) return status;
  return _vSSMIMethod(task, request);
}

}  // namespace

// The estimates mask and the services stay unnamed, as the task's arrays alone decide what is
// written.
#define SS_DEFINE(P, T)                                                            \
  i32 _kiv##P##SSMissingValues(SSTask* task, u64, u64 method, const SSServices*) { \
    return missing_values<T>(task, method);                                        \
  }
SS_PRECISIONS(SS_DEFINE)
