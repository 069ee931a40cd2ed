#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <span>
#include <vector>

#include "quiren/quiren.h"

// Small models, and short ways to compile and run them through the C interface:
//
//   const ModelPtr model = MakeCastModel();
//   const CompilationPtr compilation = Create(model);
//   ASSERT_EQ(QuirenCompilation_finish(compilation.get()), 0);
//   const Buffers outputs = Infer(Start(compilation), {inputBytes}, {Buffers::value_type(8)});
//
// mapping/TestModel.h makes models of any operation.

namespace quiren::test {

struct FreeModel {
  void operator()(QuirenModel* model) const { QuirenModel_free(model); }
};
struct FreeCompilation {
  void operator()(QuirenCompilation* compilation) const { QuirenCompilation_free(compilation); }
};
struct FreeExecution {
  void operator()(QuirenExecution* execution) const { QuirenExecution_free(execution); }
};
using ModelPtr = std::unique_ptr<QuirenModel, FreeModel>;
using CompilationPtr = std::unique_ptr<QuirenCompilation, FreeCompilation>;
using ExecutionPtr = std::unique_ptr<QuirenExecution, FreeExecution>;

// Returns a model that casts images of four floats to half precision, which runs on every machine:
// the interpreter does that. `batch` is the number of images, or 0 for a dynamic batch, which is
// only known when the network runs. With `negates`, a second operation negates the floats. The
// interpreter doesn't support that one.
inline ModelPtr MakeCastModel(uint32_t batch = 1, bool negates = false) {
  QuirenModel* model = nullptr;
  QuirenModel_create(&model);
  const uint32_t dimensions[] = {batch, 2, 2, 1};
  const QuirenOperandType floats = {QUIREN_TENSOR_FLOAT32, 4, dimensions, 0, 0};
  const QuirenOperandType halves = {QUIREN_TENSOR_FLOAT16, 4, dimensions, 0, 0};
  QuirenModel_addOperand(model, &floats);
  QuirenModel_addOperand(model, &halves);
  QuirenModel_addOperand(model, &floats);
  const uint32_t input = 0, outputs[] = {1, 2};
  QuirenModel_addOperation(model, QUIREN_CAST, 1, &input, 1, &outputs[0]);
  if (negates) QuirenModel_addOperation(model, QUIREN_NEG, 1, &input, 1, &outputs[1]);
  QuirenModel_identifyInputsAndOutputs(model, 1, &input, negates ? 2 : 1, outputs);
  QuirenModel_finish(model);
  return ModelPtr(model);
}

inline CompilationPtr Create(QuirenModel* model) {
  QuirenCompilation* compilation = nullptr;
  QuirenCompilation_create(model, &compilation);
  return CompilationPtr(compilation);
}
inline CompilationPtr Create(const ModelPtr& model) { return Create(model.get()); }

// Returns a compiled network in the form in which callers store it.
inline std::vector<uint8_t> Store(const CompilationPtr& compilation) {
  size_t size = 0;
  EXPECT_EQ(QuirenCompilation_getCompiledNetworkSize(compilation.get(), &size), 0);
  std::vector<uint8_t> bytes(size);
  EXPECT_EQ(QuirenCompilation_storeCompiledNetwork(compilation.get(), bytes.data(), size), 0);
  return bytes;
}

// Restores a stored network, which is then ready to run. `result` is the interface's result code.
struct Restored {
  explicit Restored(std::span<const uint8_t> bytes) {
    QuirenModel* restoredModel = nullptr;
    QuirenCompilation* restored = nullptr;
    result = QuirenModel_restoreFromCompiledNetwork(&restoredModel, &restored, bytes.data(),
                                                    bytes.size());
    model.reset(restoredModel);
    compilation.reset(restored);
  }
  int result;
  ModelPtr model;
  CompilationPtr compilation;
};

// Returns a new execution, or nullptr if the interface refuses it.
inline ExecutionPtr Start(const CompilationPtr& compilation) {
  QuirenExecution* execution = nullptr;
  QuirenExecution_create(compilation.get(), &execution);
  return ExecutionPtr(execution);
}

// Runs a network and returns its outputs. There is a buffer for each input and output. Only the
// sizes of `outputs` matter, not what they hold.
using Buffers = std::vector<std::vector<uint8_t>>;
inline Buffers Infer(const ExecutionPtr& execution, const Buffers& inputs, Buffers outputs) {
  for (size_t i = 0; i < inputs.size(); ++i) {
    EXPECT_EQ(
        QuirenExecution_setInput(execution.get(), i, nullptr, inputs[i].data(), inputs[i].size()),
        0);
  }
  for (size_t i = 0; i < outputs.size(); ++i) {
    std::ranges::fill(outputs[i], 9);  // anything that isn't a likely result
    EXPECT_EQ(QuirenExecution_setOutput(execution.get(), i, nullptr, outputs[i].data(),
                                        outputs[i].size()),
              0);
  }
  EXPECT_EQ(QuirenExecution_compute(execution.get()), 0);
  return outputs;
}

// Builds a model whose tensors have a single boolean. Its operands are numbered: first the inputs,
// then what is added. A model without operations passes on some of its inputs:
//
//   const ModelPtr second = Sketch(/*inputCount=*/2).Finish(/*outputs=*/{1});
class Sketch {
 public:
  explicit Sketch(uint32_t inputCount) {
    QuirenModel* model = nullptr;
    QuirenModel_create(&model);
    model_.reset(model);
    for (uint32_t i = 0; i < inputCount; ++i) inputs_.push_back(AddTensor());
  }

  uint32_t AddTensor() {
    const uint32_t one = 1;
    return Add({QUIREN_TENSOR_BOOL8, 1, &one, 0, 0});
  }
  // Adds an operand that refers to another model, for QUIREN_IF and QUIREN_WHILE.
  uint32_t AddModel(const ModelPtr& value) {
    const uint32_t index = Add({QUIREN_SUBGRAPH, 0, nullptr, 0, 0});
    EXPECT_EQ(QuirenModel_setOperandValueFromModel(model_.get(), index, value.get()), 0);
    return index;
  }
  // Adds an operation and new operands for its outputs. Returns the indexes of these operands.
  std::vector<uint32_t> AddOperation(int32_t type, const std::vector<uint32_t>& inputs,
                                     uint32_t outputCount) {
    std::vector<uint32_t> outputs;
    for (uint32_t i = 0; i < outputCount; ++i) outputs.push_back(AddTensor());
    EXPECT_EQ(QuirenModel_addOperation(model_.get(), type, inputs.size(), inputs.data(),
                                       outputs.size(), outputs.data()),
              0);
    return outputs;
  }
  // Returns the finished model. `outputs` are the indexes of the operands that it returns.
  ModelPtr Finish(const std::vector<uint32_t>& outputs) {
    EXPECT_EQ(QuirenModel_identifyInputsAndOutputs(model_.get(), inputs_.size(), inputs_.data(),
                                                   outputs.size(), outputs.data()),
              0);
    EXPECT_EQ(QuirenModel_finish(model_.get()), 0);
    return std::move(model_);
  }

 private:
  uint32_t Add(const QuirenOperandType& type) {
    EXPECT_EQ(QuirenModel_addOperand(model_.get(), &type), 0);
    return operandCount_++;
  }

  ModelPtr model_;
  std::vector<uint32_t> inputs_;
  uint32_t operandCount_ = 0;
};

// A model with a branch. It returns its second input if the first one is true, and else the third.
struct ChoiceModel {
  ChoiceModel() {
    Sketch sketch(/*inputCount=*/3);
    const uint32_t branches[] = {sketch.AddModel(second), sketch.AddModel(third)};
    // The operands of QUIREN_IF are the condition, the models for true and false, and the inputs of
    // these models.
    model = sketch.Finish(sketch.AddOperation(QUIREN_IF, {0, branches[0], branches[1], 1, 2},
                                              /*outputCount=*/1));
  }
  // The models of the two branches. Both get the second and the third input of `model`, and return
  // the one that they are named after.
  const ModelPtr second = Sketch(2).Finish({0}), third = Sketch(2).Finish({1});
  ModelPtr model;
};

// Runs a model that a Sketch has built, and returns its outputs. Each input and output is a byte, 0
// or 1.
using Bits = std::vector<uint8_t>;
inline Bits Compute(const ExecutionPtr& execution, const Bits& inputs, size_t outputCount) {
  Buffers bytes;
  for (const uint8_t input : inputs) bytes.push_back({input});
  Bits outputs;
  for (const auto& output : Infer(execution, bytes, Buffers(outputCount, {0}))) {
    outputs.push_back(output[0]);
  }
  return outputs;
}

}  // namespace quiren::test
