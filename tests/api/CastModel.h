/*
 * Builds a tiny finished model through the C API and creates compilations from it, each owned by a
 * unique pointer that calls the matching free function.
 */
#pragma once

#include <memory>

#include "quiren/quiren.h"

namespace quiren::test {

struct FreeModel {
  void operator()(QuirenModel* model) const { QuirenModel_free(model); }
};
struct FreeCompilation {
  void operator()(QuirenCompilation* compilation) const { QuirenCompilation_free(compilation); }
};
using ModelPtr = std::unique_ptr<QuirenModel, FreeModel>;
using CompilationPtr = std::unique_ptr<QuirenCompilation, FreeCompilation>;

// Floats to halves, which the interpreter does on any machine. On request also a negation, which it
// doesn't.
inline ModelPtr MakeCastModel(uint32_t batch = 1, bool negates = false) {
  QuirenModel* model = nullptr;
  QuirenModel_create(&model);
  // Batch 2 gives 2 x 2 x 2 x 1 = 8 elements: 32 bytes of floats, 16 of halves.
  const uint32_t dimensions[] = {batch, 2, 2, 1};
  const QuirenOperandType floats = {QUIREN_TENSOR_FLOAT32, 4, dimensions, 0, 0};
  const QuirenOperandType halves = {QUIREN_TENSOR_FLOAT16, 4, dimensions, 0, 0};
  QuirenModel_addOperand(model, &floats);
  QuirenModel_addOperand(model, &halves);
  QuirenModel_addOperand(model, &floats);
  // Operands are numbered in the order they were added. Without the negation, operand 2 stays
  // unused and only operand 1 is an output.
  const uint32_t input = 0, outputs[] = {1, 2};
  QuirenModel_addOperation(model, QUIREN_CAST, 1, &input, 1, &outputs[0]);
  if (negates) QuirenModel_addOperation(model, QUIREN_NEG, 1, &input, 1, &outputs[1]);
  QuirenModel_identifyInputsAndOutputs(model, 1, &input, negates ? 2 : 1, outputs);
  QuirenModel_finish(model);
  return ModelPtr(model);
}

// The compilation isn't finished yet, so callers can still change its settings before
// QuirenCompilation_finish.
inline CompilationPtr Create(const ModelPtr& model) {
  QuirenCompilation* compilation = nullptr;
  QuirenCompilation_create(model.get(), &compilation);
  return CompilationPtr(compilation);
}

}  // namespace quiren::test
