#pragma once

#include <gmock/gmock.h>

#include <functional>
#include <string>
#include <vector>

#include "api/Registrations.h"
#include "compiler/Compiler.h"
#include "compiler/TargetRegistry.h"
#include "runtime/Runtime.h"
#include "tests/api/Surroundings.h"
#include "tests/support/LayerText.h"
#include "tests/support/NetworkExample.h"

// Compiles networks for the vision DSP, runs them on the simulated DSP, and compares the results
// with those of the plain kernels, which GraphRunner.h explains. Most tests need only
// ExpectVpuRuns, with a table of layers:
//
//   ExpectVpuRuns({MakeVpuLayer<qir::TanhLayer>("u8a[1,4,4,8]*0.1+128 -> u8a[1,4,4,8]*0.01+128")});
//
// This TanhLayer reads and computes 8-bit tensors. "*0.1+128" stands for the scale 0.1 and the zero
// point 128. The results may differ by one step, which is the scale of the result: here 0.01.

namespace quiren::test {

// A layer that is alone in its network. Operands that aren't constants become inputs.
struct VpuLayer {
  std::string name;
  std::function<qir::Layer*(qir::GraphBuilder&)> make;  // adds the layer to a graph
  // How far results may be from those of the plain kernels, in the units that
  // VpuNetwork::RunAndCompare explains.
  float steps = 1;
};

// Makes a layer from text, which is written as for MakeLayer in LayerText.h. `steps` is that of
// VpuLayer, and `set` changes the layer's parameters.
template <typename Layer>
VpuLayer MakeVpuLayer(const std::string& text, float steps = 1,
                      const std::function<void(Layer&)>& set = {}) {
  const auto make = [=](qir::GraphBuilder& builder) {
    Layer* layer = MakeLayer<Layer>(builder, text);
    if (set) set(*layer);
    layer->DeriveParameters();
    return layer;
  };
  return {std::string(qir::GetLayerKindName(Layer::kKind)) + " " + text, make, steps};
}

// Returns a constant of random bytes, which are the same in every call.
inline qir::Constant* MakeRandomConstant(qir::Context& context, const qir::Shape& shape) {
  std::mt19937 random(7);
  auto bytes = context.AllocateArray<uint8_t>(shape.GetByteSize());
  for (uint8_t& byte : bytes) byte = random();
  return context.CreateConstant(shape, bytes.data());
}

// A network of one or more layers, for tests that ExpectVpuRuns isn't enough for.
class VpuNetwork {
 public:
  using Kind = compiler::TargetId::Kind;

  // `generation` is that of the DSP's driver: 2, or 3, whose commands go through the kernel driver.
  explicit VpuNetwork(Kind targetKind, int generation = 2)
      : target(targetKind),
        machine_(fmt::format(
            R"({{"global": {{"kolvex_present": {}, "kolvex_version": 2000000}},
                "devices": {{"NEON": {{}},
                             "VPU": {{"version": {},
                                      "attributes": {{"fpu": {}, "microp-support": true}}}}}}}})",
            generation == 3, generation * 1000000, targetKind == compiler::TargetId::VPU_FPU)) {
    RegisterAll();
    options.targets = {target};
  }

  // Adds a layer. `asInt8` turns its UInt8 tensors into Int8 ones with the same numbers.
  void Add(const VpuLayer& row, bool asInt8) {
    qir::Layer& layer = *row.make(builder);
    for (qir::InputLink& input : layer.GetInputs()) {
      qir::Tensor* tensor = input.Get();
      if (!tensor || tensor->IsInvalid()) continue;
      if (asInt8) tensor = MakeInt8(*tensor);
      if (!tensor->IsConstant()) tensor = AddInput(tensor->shape);
      input.Set(tensor);
    }
    for (qir::OpResult& result : layer.GetOutputs()) {
      if (asInt8) result.shape = ToInt8(result.shape);
      AddOutput(&result);
    }
  }
  qir::Input* AddInput(const qir::Shape& shape) {
    return graph.AddInput(shape, {static_cast<uint32_t>(graph.inputs.size()), 0, true});
  }
  void AddOutput(qir::Tensor* tensor) {
    graph.AddOutput(tensor, {static_cast<uint32_t>(graph.outputs.size()), 0, true});
  }

  // Returns the reasons why the DSP can't run the whole network, or an empty text if it can.
  std::string GetReasons() const { return GetReasons(graph); }
  std::string GetReasons(const qir::Graph& other) const {
    std::string reasons;
    const auto checked = TargetRegistry::Get().CreateTarget(options, target);
    for (const std::string& reason : checked->GetUnsupportedReasons(other)) reasons += reason;
    return reasons;
  }

  // Returns the largest absolute value for the inputs. With it, they cover the whole range of the
  // first input's type if that has 8 bits.
  static float GetLimit(const qir::Graph& graph) {
    const qir::Shape& first = graph.inputs[0]->shape;
    return first.IsQuantized() ? 255 * first.GetScale() : 8;
  }

  // Returns the largest difference from the plain kernels: in steps for quantised outputs, and in
  // units of the last place for half precision. Returns std::nullopt if the network doesn't compile
  // or run. Compiling changes the graph.
  std::optional<float> RunAndCompare() { return RunAndCompare(graph); }
  std::optional<float> RunAndCompare(qir::Graph& graph) const {
    const float limit = GetLimit(graph);
    const NetworkExample example(graph, GraphRunner::Functions::kExact, -limit, limit);
    const auto runtime = compiler::Compile(graph.module, options).runtime;
    if (!runtime || !runtime->Prepare()) return std::nullopt;
    const auto results = example.Infer(*runtime);
    if (!results) return std::nullopt;
    float difference = 0;
    for (size_t i = 0; i < results->size(); ++i) {
      const auto &values = (*results)[i], &expected = example.outputs[i];
      for (size_t j = 0; j < expected.size(); ++j) {
        difference =
            std::max(difference, CountSteps(example.outputShapes[i], values[j], expected[j]));
      }
    }
    return difference;
  }

  const Kind target;

 private:
  const Machine machine_;  // comes before the members that read its configuration

 public:
  CompilerOptions options;
  qir::Context context;
  qir::Graph& graph = *context.GetModule().AddGraph();
  qir::GraphBuilder builder{graph};

 private:
  static qir::Shape ToInt8(qir::Shape shape) {
    if (shape.type != qir::DataType::UInt8Asymmetric) return shape;
    shape.type = qir::DataType::Int8Asymmetric;
    shape.quant = qir::QuantInfo(shape.GetScale(), shape.GetZeroPoint() - 128);
    return shape;
  }
  qir::Tensor* MakeInt8(qir::Tensor& tensor) {
    const qir::Shape shape = ToInt8(tensor.shape);
    const qir::Constant* constant = AsConstant(&tensor);
    if (!constant || shape.type == tensor.shape.type) {
      tensor.shape = shape;
      return &tensor;
    }
    std::vector<uint8_t> bytes = constant->GetValues<uint8_t>().vec();
    for (uint8_t& byte : bytes) byte ^= 0x80;  // subtracts 128, as ToInt8 does from the zero point
    return context.CreateConstant<uint8_t>(shape, bytes);
  }

  // Returns the difference between `value` and `expected` in the unit that RunAndCompare explains.
  static float CountSteps(const qir::Shape& shape, float value, float expected) {
    if (value == expected) return 0;
    float step = shape.IsQuantized() ? shape.GetScale() : 1;
    if (shape.type == qir::DataType::Float16) {
      // The distance between neighbouring numbers: half precision has 10 bits for the fraction, and
      // its smallest positive number is 2^-24.
      step = std::ldexp(1.0f, std::max(-24, std::ilogb(expected) - 10));
    }
    const float steps = std::abs(value - expected) / step;
    if (std::isnan(steps)) return std::numeric_limits<float>::infinity();
    return shape.IsQuantized() ? std::round(steps) : steps;
  }
};

// Compiles and runs each layer in a network of its own. Expects the DSP to support the layer, and
// its results to differ from those of the plain kernels by at most `VpuLayer::steps`. Does this
// twice: with the layer as it is, and with Int8 tensors in place of its UInt8 ones.
inline void ExpectVpuRuns(const std::vector<VpuLayer>& layers,
                          compiler::TargetId::Kind target = compiler::TargetId::VPU) {
  for (const VpuLayer& layer : layers) {
    for (const bool asInt8 : {false, true}) {
      SCOPED_TRACE(layer.name + (asInt8 ? " as Int8" : ""));
      VpuNetwork network(target);
      network.Add(layer, asInt8);
      EXPECT_EQ(network.GetReasons(), "");
      const auto steps = network.RunAndCompare();
      ASSERT_TRUE(steps);
      EXPECT_LE(*steps, layer.steps);
    }
  }
}

}  // namespace quiren::test
