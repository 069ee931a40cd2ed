#pragma once

#include <fmt/ranges.h>
#include <gmock/gmock.h>

#include <cstring>
#include <deque>
#include <string>
#include <vector>

#include "api/mapping/ModelConverter.h"
#include "host/platform/LogRecords.h"
#include "qir/Graph.h"
#include "qir/Numbers.h"

// Models written as a few literals, and the graphs that come out of them as text.

namespace quiren {

using Dimensions = std::vector<uint32_t>;

struct TestOperand {
  int32_t type;
  Dimensions dimensions;
  std::vector<uint8_t> value = {};
  bool isInput = false;
  float scale = 0;
  int32_t zeroPoint = 0;
};

template <typename T>
std::vector<uint8_t> ToValue(const std::vector<T>& values) {
  const auto* bytes = reinterpret_cast<const uint8_t*>(values.data());
  return {bytes, bytes + values.size() * sizeof(T)};
}

// An input of the network.
inline TestOperand X(Dimensions dimensions, int32_t type = QUIREN_TENSOR_FLOAT32) {
  return {type, std::move(dimensions), {}, true};
}
// A constant of zeros.
inline TestOperand C(const Dimensions& dimensions) {
  uint32_t size = sizeof(float);
  for (const uint32_t extent : dimensions) size *= extent;
  return {QUIREN_TENSOR_FLOAT32, dimensions, std::vector<uint8_t>(size)};
}
inline TestOperand Ints(const std::vector<int32_t>& values, Dimensions dimensions = {}) {
  if (dimensions.empty()) dimensions = {static_cast<uint32_t>(values.size())};
  return {QUIREN_TENSOR_INT32, std::move(dimensions), ToValue(values)};
}
inline TestOperand I(int32_t value) { return {QUIREN_INT32, {}, ToValue<int32_t>({value})}; }
inline TestOperand F(float value) { return {QUIREN_FLOAT32, {}, ToValue<float>({value})}; }
inline TestOperand B(bool value) { return {QUIREN_BOOL, {}, {value}}; }

// A model of one operation.
class TestModel {
 public:
  TestModel(int32_t operation, const std::vector<TestOperand>& inputs,
            const std::vector<TestOperand>& outputs) {
    // The interface wants pointers, even to no operands.
    for (auto* indexes : {&inputs_, &outputs_, &networkInputs_}) indexes->reserve(1);
    for (const TestOperand& operand : inputs) inputs_.push_back(Add(operand));
    for (const TestOperand& operand : outputs) outputs_.push_back(Add(operand));
    QuirenModel_addOperation(&model, operation, inputs_.size(), inputs_.data(), outputs_.size(),
                             outputs_.data());
  }

  TestModel(int32_t operation, const std::vector<TestOperand>& inputs,
            const std::vector<Dimensions>& outputs)
      : TestModel(operation, inputs, ToFloats(outputs)) {}

  uint32_t Add(const TestOperand& operand) {
    const QuirenOperandType type = {operand.type, static_cast<uint32_t>(operand.dimensions.size()),
                                    operand.dimensions.data(), operand.scale, operand.zeroPoint};
    QuirenModel_addOperand(&model, &type);
    const auto index = static_cast<uint32_t>(model.graph.operands.size() - 1);
    if (!operand.value.empty()) {
      values_.push_back(operand.value);
      QuirenModel_setOperandValue(&model, index, values_.back().data(), values_.back().size());
    }
    if (operand.isInput) networkInputs_.push_back(index);
    return index;
  }

  void Finish() {
    EXPECT_EQ(
        QuirenModel_identifyInputsAndOutputs(&model, networkInputs_.size(), networkInputs_.data(),
                                             outputs_.size(), outputs_.data()),
        0);
    EXPECT_EQ(QuirenModel_finish(&model), 0);
  }

  // A line for each layer, or "failed".
  std::string Convert(bool allowUnknown = true) {
    if (!model.finished) Finish();
    qir::Module& module = context.GetModule();
    if (!ConvertModel(model, allowUnknown, module)) return "failed";
    std::string text;
    for (const qir::Layer& layer : *module.GetMainGraph()) {
      if (layer.Is<qir::OutputLayer>()) continue;
      if (!text.empty()) text += '\n';
      text += Describe(layer);
    }
    return text;
  }

  // "GatherLayer x0 [3] axis:1 <1 x 1>": inputs of the network are x, small constants and all of
  // Int32 their numbers, other constants c, and layers their kind.
  static std::string Describe(const qir::Layer& layer) {
    std::string text = layer.GetKindName();
    for (const qir::InputLink& link : layer.GetInputs()) text += ' ' + Describe(*link.Get());
    qir::Dispatch(layer, [&](const auto& concrete) {
      qir::ForEachParameter(concrete, [&]<typename T>(const char* name, const T& value) {
        if constexpr (fmt::is_formattable<T>::value) text += fmt::format(" {}:{}", name, value);
      });
    });
    for (const qir::OpResult& result : layer.GetOutputs()) {
      text += fmt::format(" {}", result.shape.dims());
    }
    return text;
  }

  static std::string Describe(const qir::Tensor& tensor) {
    if (tensor.IsInput()) {
      return fmt::format("x{}", static_cast<const qir::Input&>(tensor).link.index);
    }
    if (const qir::Layer* producer = tensor.GetProducer()) return producer->GetKindName();
    const qir::Constant* constant = AsConstant(&tensor);
    if (!constant) return "-";
    if (tensor.shape.type == qir::DataType::Int32) {
      return fmt::format("[{}]", fmt::join(constant->GetValues<int32_t>(), " "));
    }
    const auto numbers = constant->size <= 16 ? ReadNumbers(*constant) : std::nullopt;
    return numbers ? fmt::format("[{}]", fmt::join(*numbers, " ")) : "c";
  }

  QuirenModel model;
  qir::Context context;

 private:
  static std::vector<TestOperand> ToFloats(const std::vector<Dimensions>& dimensions) {
    std::vector<TestOperand> operands;
    for (const Dimensions& each : dimensions) operands.push_back({QUIREN_TENSOR_FLOAT32, each});
    return operands;
  }

  std::deque<std::vector<uint8_t>> values_;
  std::vector<uint32_t> inputs_, outputs_, networkInputs_;
};

}  // namespace quiren
