#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <span>
#include <vector>

#include "quiren/quiren.h"

// Owners for the objects of the interface, and small models.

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

// Floats to halves, which the interpreter does on any machine. On request also a negation, which it
// doesn't.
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

inline std::vector<uint8_t> Store(const CompilationPtr& compilation) {
  size_t size = 0;
  EXPECT_EQ(QuirenCompilation_getCompiledNetworkSize(compilation.get(), &size), 0);
  std::vector<uint8_t> bytes(size);
  EXPECT_EQ(QuirenCompilation_storeCompiledNetwork(compilation.get(), bytes.data(), size), 0);
  return bytes;
}

// What was stored, ready to run.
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

// Null when that fails.
inline ExecutionPtr Start(const CompilationPtr& compilation) {
  QuirenExecution* execution = nullptr;
  QuirenExecution_create(compilation.get(), &execution);
  return ExecutionPtr(execution);
}

// Runs it with a buffer for each input and output. The outputs only bring their sizes along.
using Buffers = std::vector<std::vector<uint8_t>>;
inline Buffers Infer(const ExecutionPtr& execution, const Buffers& inputs, Buffers outputs) {
  for (size_t i = 0; i < inputs.size(); ++i) {
    EXPECT_EQ(
        QuirenExecution_setInput(execution.get(), i, nullptr, inputs[i].data(), inputs[i].size()),
        0);
  }
  for (size_t i = 0; i < outputs.size(); ++i) {
    std::ranges::fill(outputs[i], 9);
    EXPECT_EQ(QuirenExecution_setOutput(execution.get(), i, nullptr, outputs[i].data(),
                                        outputs[i].size()),
              0);
  }
  EXPECT_EQ(QuirenExecution_compute(execution.get()), 0);
  return outputs;
}

// Describes a model of one-element tensors in a few words.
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
  uint32_t AddModel(const ModelPtr& value) {
    const uint32_t index = Add({QUIREN_SUBGRAPH, 0, nullptr, 0, 0});
    EXPECT_EQ(QuirenModel_setOperandValueFromModel(model_.get(), index, value.get()), 0);
    return index;
  }
  std::vector<uint32_t> AddOperation(int32_t type, const std::vector<uint32_t>& inputs,
                                     uint32_t outputCount) {
    std::vector<uint32_t> outputs;
    for (uint32_t i = 0; i < outputCount; ++i) outputs.push_back(AddTensor());
    EXPECT_EQ(QuirenModel_addOperation(model_.get(), type, inputs.size(), inputs.data(),
                                       outputs.size(), outputs.data()),
              0);
    return outputs;
  }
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

// Passes on its second input or its third, as the first one says.
struct ChoiceModel {
  ChoiceModel() {
    Sketch sketch(3);
    const uint32_t branches[] = {sketch.AddModel(second), sketch.AddModel(third)};
    model = sketch.Finish(sketch.AddOperation(QUIREN_IF, {0, branches[0], branches[1], 1, 2}, 1));
  }
  const ModelPtr second = Sketch(2).Finish({0}), third = Sketch(2).Finish({1});
  ModelPtr model;
};

// Runs a sketched model on a byte an input.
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
