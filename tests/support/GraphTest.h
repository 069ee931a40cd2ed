#pragma once

#include <gmock/gmock.h>

#include <sstream>
#include <string>
#include <vector>

#include "qir/Dump.h"
#include "qir/GraphBuilder.h"
#include "qir/passes/Pass.h"
#include "tests/support/GraphRunner.h"

namespace quiren::test {

// Returns the quantised type with the finest steps that holds 0 and the numbers from `low` to
// `high`. These mustn't both be 0.
inline qir::Shape FitType(qir::DataType type, const qir::Dimensions& dims, float low, float high) {
  low = std::min(low, 0.0f);
  high = std::max(high, 0.0f);
  // The number of steps from the lowest to the highest stored number: 255 for 8 bits.
  const float steps = std::ldexp(1.0f, qir::GetDataTypeBits(type)) - 1;
  // Symmetric types have as many steps below 0 as above it: Int8Symmetric uses -127 to 127.
  if (!IsAsymmetric(type)) return {type, dims, 2 * std::max(-low, high) / (steps - 1)};
  const float scale = (high - low) / steps;
  const float lowestStored = IsUnsignedInteger(type) ? 0 : -(steps + 1) / 2;  // stands for `low`
  return {type, dims, scale, int32_t(std::lround(lowestStored - low / scale))};
}

// A base for tests that build a graph, run a pass over it, and look at the result:
//
//   TEST_F(SomePassTest, RemovesIdentities) {
//     AddOutput(Add<qir::IdentityLayer>({Add<qir::ReLULayer>({AddInput({1, 4, 4, 8})})}));
//     RunAndCompare(SomePass());
//     EXPECT_EQ(Kinds(), "ReLULayer");
//   }
class GraphTest : public testing::Test {
 protected:
  qir::Tensor* AddInput(const qir::Shape& shape) {
    const auto position = static_cast<uint32_t>(graph.inputs.size());
    return graph.AddInput(shape, {position, /*linkId=*/0, /*frontend=*/true});
  }
  qir::Tensor* AddInput(const qir::Dimensions& dims) {
    return AddInput({qir::DataType::Float32, dims});
  }
  void AddOutput(qir::Tensor* tensor) {
    const auto position = static_cast<uint32_t>(graph.outputs.size());
    graph.AddOutput(tensor, {position, /*linkId=*/0, /*frontend=*/true});
  }

  // Adds a layer of class T at the end of the graph, and returns its result. The parameters are
  // those of the layer, in their order.
  template <typename T, typename... Parameters>
  qir::Tensor* Add(const qir::Shape& result, llvm::ArrayRef<qir::Tensor*> inputs,
                   Parameters&&... parameters) {
    return builder.Create<T>(result, inputs, std::forward<Parameters>(parameters)...)->GetOutput();
  }
  // Adds a layer whose result has the extents and type of its first operand.
  template <typename T, typename... Parameters>
  qir::Tensor* Add(llvm::ArrayRef<qir::Tensor*> inputs, Parameters&&... parameters) {
    return Add<T>(inputs[0]->shape, inputs, std::forward<Parameters>(parameters)...);
  }

  qir::Constant* MakeInts(std::vector<int32_t> values) {
    const qir::Dimensions dims{static_cast<uint32_t>(values.size())};
    return context.CreateConstant<int32_t>({qir::DataType::Int32, dims}, values);
  }
  // Makes a constant with two numbers for each dimension, such as the padding before and after it.
  qir::Constant* MakePairs(std::vector<int32_t> values) {
    const qir::Dimensions dims{static_cast<uint32_t>(values.size() / 2), 2};
    return context.CreateConstant<int32_t>({qir::DataType::Int32, dims}, values);
  }
  // Makes a constant with numbers between -1 and 1. Each call gives other numbers, so that tests
  // notice if a pass exchanges two constants.
  qir::Constant* MakeFloats(const qir::Dimensions& dims) {
    std::vector<float> values(dims.GetNumElements());
    for (float& value : values) value = std::sin(numFloats_++ * 1.7f + 1);
    return context.CreateConstant<float>({qir::DataType::Float32, dims}, values);
  }

  // Returns the kinds of all layers but the outputs, such as "PadLayer Conv2DLayer".
  std::string Kinds() const {
    std::string kinds;
    for (const qir::Layer& layer : graph) {
      if (layer.Is<qir::OutputLayer>()) continue;
      kinds += (kinds.empty() ? "" : " ") + std::string(layer.GetKindName());
    }
    return kinds;
  }

  std::string Print() const {
    std::ostringstream text;
    PrintGraphLayers(graph, text);
    return text.str();
  }

  // Runs the pass, and expects the graph to compute the same as before, give or take `tolerance`.
  // The inputs are random numbers between `low` and `high`, which are the same in every run.
  void RunAndCompare(qir::Pass&& pass, float tolerance = 0, float low = -1, float high = 1) {
    const auto before = GraphRunner::Run(graph, low, high);
    ASSERT_TRUE(pass.Run(graph));
    const auto after = GraphRunner::Run(graph, low, high);
    ASSERT_EQ(after.size(), before.size());
    for (size_t i = 0; i < before.size(); ++i) {
      EXPECT_THAT(after[i], testing::Pointwise(testing::FloatNear(tolerance), before[i]));
    }
  }

  qir::Context context;
  qir::Graph& graph = *context.GetModule().AddGraph();
  qir::GraphBuilder builder{graph};

 private:
  size_t numFloats_ = 0;
};

}  // namespace quiren::test
