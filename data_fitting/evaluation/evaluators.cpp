// The exported evaluators, whose names have the kinds' names in them.
#include "data_fitting/evaluation/evaluators.h"

#include "qor/zq_kernels.h"

// Defines the exported evaluators as thin wrappers that pack their flat arguments into a Block and
// pass it to evaluation::run, with kind, form, precision and cell type fixed at compile time.
#define ZQ_DEFINE_EVALUATOR(NAME, T, CELL, KIND, CALLBACK_FORM)                                               \
  i32 NAME(ZQ_PARAMETERS(ZQ_EVAL_ARGUMENTS, T, CELL)) {                                                       \
    return evaluation::run<evaluation::KIND, CALLBACK_FORM, T, CELL>({ZQ_NAMES(ZQ_EVAL_ARGUMENTS, T, CELL)}); \
  }
// The names must match those that data_fitting/dispatch.h pastes together for its tables.
#define ZQ_DEFINE(P, T, KIND)                                                         \
  ZQ_DEFINE_EVALUATOR(qor_zq_kernel_##P##_##KIND##SplineEval32, T, i32, KIND, false)  \
  ZQ_DEFINE_EVALUATOR(qor_zq_kernel_##P##_##KIND##SplineEval64, T, i64, KIND, false)  \
  ZQ_DEFINE_EVALUATOR(qor_zq_kernel_##P##_##KIND##SplineEval32CB, T, i32, KIND, true) \
  ZQ_DEFINE_EVALUATOR(qor_zq_kernel_##P##_##KIND##SplineEval64CB, T, i64, KIND, true)
// Each KIND also names a type in namespace evaluation.
ZQ_EVAL_KINDS(ZQ_DEFINE, s, float)
ZQ_EVAL_KINDS(ZQ_DEFINE, d, double)
