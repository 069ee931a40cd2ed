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

// Models that are written as a few literals. Tests compile them, or compare the graph that the
// library converts them into, as text:
//
//   TestModel model(QUIREN_ADD, {X({1, 4}), C({4}), I(0)}, std::vector<Dimensions>{{1, 4}});
//   EXPECT_EQ(model.Convert(), "ElementWiseAddLayer x0 [0 0 0 0] <1 x 4>");

namespace quiren {

using Dimensions = std::vector<uint32_t>;

struct TestOperand {
  int32_t type;  // such as QUIREN_TENSOR_FLOAT32
  Dimensions dimensions;
  std::vector<uint8_t> value = {};  // of a constant
  bool isInput = false;             // of the network
  float scale = 0;                  // of a quantised tensor, like `zeroPoint`
  int32_t zeroPoint = 0;
};

// Returns the bytes of some numbers.
template <typename T>
std::vector<uint8_t> ToValue(const std::vector<T>& values) {
  const auto* bytes = reinterpret_cast<const uint8_t*>(values.data());
  return {bytes, bytes + values.size() * sizeof(T)};
}

// Returns an input of the network.
inline TestOperand X(Dimensions dimensions, int32_t type = QUIREN_TENSOR_FLOAT32) {
  return {type, std::move(dimensions), {}, true};
}
// Returns a constant of floats, which are all 0.
inline TestOperand C(const Dimensions& dimensions) {
  uint32_t size = sizeof(float);
  for (const uint32_t extent : dimensions) size *= extent;
  return {QUIREN_TENSOR_FLOAT32, dimensions, std::vector<uint8_t>(size)};
}
// Returns a constant tensor of integers. Without `dimensions`, it has a single dimension.
inline TestOperand Ints(const std::vector<int32_t>& values, Dimensions dimensions = {}) {
  if (dimensions.empty()) dimensions = {static_cast<uint32_t>(values.size())};
  return {QUIREN_TENSOR_INT32, std::move(dimensions), ToValue(values)};
}
// Return a constant scalar.
inline TestOperand I(int32_t value) { return {QUIREN_INT32, {}, ToValue<int32_t>({value})}; }
inline TestOperand F(float value) { return {QUIREN_FLOAT32, {}, ToValue<float>({value})}; }
inline TestOperand B(bool value) { return {QUIREN_BOOL, {}, {value}}; }

// A model of one operation. With Add and QuirenModel_addOperation, it can get others.
class TestModel {
 public:
  // `operation` is a QuirenOperationCode, such as QUIREN_ADD, or the type of an extension.
  TestModel(int32_t operation, const std::vector<TestOperand>& inputs,
            const std::vector<TestOperand>& outputs) {
    // The interface refuses nullptr, even for a list without operands.
    for (auto* indexes : {&inputs_, &outputs_, &networkInputs_}) indexes->reserve(1);
    for (const TestOperand& operand : inputs) inputs_.push_back(Add(operand));
    for (const TestOperand& operand : outputs) outputs_.push_back(Add(operand));
    QuirenModel_addOperation(&model, operation, inputs_.size(), inputs_.data(), outputs_.size(),
                             outputs_.data());
  }

  // The outputs are tensors of 32-bit floats with these dimensions.
  TestModel(int32_t operation, const std::vector<TestOperand>& inputs,
            const std::vector<Dimensions>& outputs)
      : TestModel(operation, inputs, ToFloats(outputs)) {}

  // Adds an operand, and returns its index.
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

  // Ends the description. The inputs are the operands with `isInput`, and the outputs are those of
  // the first operation. For others, call the interface's functions instead.
  void Finish() {
    EXPECT_EQ(
        QuirenModel_identifyInputsAndOutputs(&model, networkInputs_.size(), networkInputs_.data(),
                                             outputs_.size(), outputs_.data()),
        0);
    EXPECT_EQ(QuirenModel_finish(&model), 0);
  }

  // Converts the model into a graph. Returns a line for each layer, or "failed". If `allowUnknown`
  // is true, an operation that isn't supported becomes an UnknownLayer.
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

  // Returns a layer as text: its kind, its operands, its parameters and the dimensions of its
  // results, as in "GatherLayer x0 [3] axis:1 <1 x 1>".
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

  // Returns an operand as text: "x0" for the first input of the network, the kind of the layer that
  // computes it, the numbers of a constant if they are few or of type Int32, "c" for other
  // constants, and "-" if the operand is left out.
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
    constexpr size_t kFewBytes = 16;
    const auto numbers = constant->size <= kFewBytes ? ReadNumbers(*constant) : std::nullopt;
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
