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

// Networks on the simulated vision DSP, through the whole library.

namespace quiren::test {

// A layer with its operands, alone in a network. Tensors that nothing computes become inputs.
struct VpuLayer {
  std::string name;
  std::function<qir::Layer*(qir::GraphBuilder&)> make;
  float steps = 1;  // how far results may be from those of the plain kernels
};

// Written as for MakeLayer; `set` sets parameters.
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

// Random bytes, the same in every call.
inline qir::Constant* MakeRandomConstant(qir::Context& context, const qir::Shape& shape) {
  std::mt19937 random(7);
  auto bytes = context.AllocateArray<uint8_t>(shape.GetByteSize());
  for (uint8_t& byte : bytes) byte = random();
  return context.CreateConstant(shape, bytes.data());
}

class VpuNetwork {
 public:
  using Kind = compiler::TargetId::Kind;

  // The generation of the driver: 2, or 3, whose commands the kernel driver runs.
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

  // `asInt8`: UInt8 tensors hold the same numbers as Int8.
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

  // What is against running all of it on the DSP; empty when nothing is.
  std::string GetReasons() const { return GetReasons(graph); }
  std::string GetReasons(const qir::Graph& other) const {
    std::string reasons;
    const auto checked = TargetRegistry::Get().CreateTarget(options, target);
    for (const std::string& reason : checked->GetUnsupportedReasons(other)) reasons += reason;
    return reasons;
  }

  // The inputs lie between minus this and this: all that the first one's type holds.
  static float GetLimit(const qir::Graph& graph) {
    const qir::Shape& first = graph.inputs[0]->shape;
    return first.IsQuantized() ? 255 * first.GetScale() : 8;
  }

  // The largest difference to the plain kernels, in steps of each output or units of its last
  // place. Nothing when the network doesn't compile or run. Changes the graph.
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
  const Machine machine_;  // before what asks for it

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
    for (uint8_t& byte : bytes) byte ^= 0x80;
    return context.CreateConstant<uint8_t>(shape, bytes);
  }

  static float CountSteps(const qir::Shape& shape, float value, float expected) {
    if (value == expected) return 0;
    float step = shape.IsQuantized() ? shape.GetScale() : 1;
    if (shape.type == qir::DataType::Float16) {
      step = std::ldexp(1.0f, std::max(-24, std::ilogb(expected) - 10));
    }
    const float steps = std::abs(value - expected) / step;
    if (std::isnan(steps)) return std::numeric_limits<float>::infinity();
    return shape.IsQuantized() ? std::round(steps) : steps;
  }
};

// Every layer must be taken, run, and give the numbers of the plain kernels, as UInt8 and as Int8.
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
