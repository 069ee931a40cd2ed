#pragma once

#include <cmath>

#include "compiler/EmissionProgress.h"
#include "compiler/allocator/BufferMapping.h"
#include "qir/Float16.h"
#include "qir/passes/Passes.h"
#include "runtime/Device.h"
#include "runtime/Runtime.h"
#include "tests/support/TestTarget.h"

namespace quiren::test {

// What a test can choose about a TestBackend.
struct TestBackendTraits {
  TestTarget::Predicate supports = [](const qir::Layer&) { return true; };
  uint32_t paddedChannels = 0;  // how many channels its outputs have in memory; 0: no padding
  bool suspends = false;  // whether compiling pauses after each thing that it tells the compiler
};

// A backend and a device for tests of the compiler that need compiled results, or run them. They
// compute chains of layers with one operand, on Float32 or Float16 tensors with four dimensions.
// The device can compute a NegLayer, SquareLayer and ExpLayer. It treats all others as copies or
// conversions:
//
//   TestTargets targets;
//   TestBackend::Register(targets, compiler::TargetId::ZUNA_2_0, {.paddedChannels = 8});
class TestBackend : public TestTarget {
 public:
  TestBackend(compiler::TargetId::Kind kind, const CompilerOptions& compilerOptions,
              TestBackendTraits traits)
      : TestTarget(kind, compilerOptions, traits.supports), traits_(std::move(traits)) {}

  static void Register(TestTargets& targets, compiler::TargetId::Kind kind,
                       TestBackendTraits traits = {}) {
    targets.Add<TestBackend>(kind, std::move(traits));
    targets.SetDevice(kind, [](Runtime& runtime) {
      return std::make_unique<TestBackendDevice>(&runtime.GetSettings());
    });
  }

  // Returns what the compiler has told the backend about its memory. Only a backend that suspends
  // is told anything.
  static const compiler::MemoryHints& GetHints(const dla::CompiledResult& result) {
    return static_cast<const Result&>(result).hints;
  }

  compiler::Task Compile(qir::Graph& graph, Device&) override {
    qir::CastRelayoutFusionPass().Run(graph);
    if (traits_.suspends) return CompileInSteps(graph);
    return Finish(graph, dla::BuildIOOpndToTensorMap(graph), DeclareObjects(graph));
  }

 private:
  // An operation of the compiled code, with the IDs of its objects.
  struct Operation {
    qir::LayerKind kind;
    uint64_t input;
    uint64_t output;
  };
  struct Result : dla::CompiledResult {
    using CompiledResult::CompiledResult;
    std::vector<Operation> operations;
    compiler::MemoryHints hints;
  };

  // Compiles like Finish, but pauses (co_yield) whenever it has told the compiler something: first
  // which objects are inputs and outputs, then all objects, and then when they are used.
  compiler::Task CompileInSteps(qir::Graph& graph) {
    compiler::EmissionProgress progress;
    progress.PublishIOMaps(dla::BuildIOOpndToTensorMap(graph));
    co_yield progress;
    progress.PublishObjects(DeclareObjects(graph));
    co_yield progress;

    // The layers run one after the other, each as one command.
    BufferTables schedule;
    schedule.order.AddSequence();
    for (const qir::Layer& layer : graph) {
      if (layer.Is<qir::OutputLayer>()) continue;
      OrderGraph::Command& scheduled = schedule.order.AppendInSequence();
      scheduled.inputs = {layer.GetInput(0)->GetId()};
      scheduled.outputs = {layer.GetOutput()->GetId()};
    }
    progress.PublishSchedule(std::move(schedule));
    co_yield progress;

    auto result = Finish(graph, std::move(progress.ioMaps), std::move(progress.objects));
    if (progress.memoryHints) result->hints = *progress.memoryHints;
    co_return result;
  }

  // Returns a memory object for each tensor. Outputs of the graph have `paddedChannels` channels in
  // memory, and the operand and result of a RelayoutLayer have the pitches that the layer says.
  dla::ObjectDeclTable DeclareObjects(const qir::Graph& graph) const {
    dla::ObjectDeclTable objects;
    // Without a pitch (all 0), the tensor has no padding.
    const auto add = [&](const qir::Tensor& tensor, qir::Pitch pitch) {
      const qir::Dimensions strides = {pitch.c, pitch.w * pitch.c, pitch.h * pitch.w * pitch.c};
      const uint32_t size = pitch.c ? tensor.shape[0] * strides[2] : tensor.shape.GetNumElements();
      objects.Add(tensor, size * qir::GetDataTypeSize(tensor.shape.type), tensor.shape.type,
                  strides);
    };
    for (const qir::Layer& layer : graph) {
      if (layer.Is<qir::OutputLayer>()) continue;
      const qir::Tensor& result = *layer.GetOutput();
      qir::Pitch input, output;
      if (const auto* relayout = layer.As<qir::RelayoutLayer>()) {
        input = relayout->inputPitch;
        output = relayout->outputPitch;
      } else if (traits_.paddedChannels && result.IsGraphOutput()) {
        output = {.w = result.shape[2], .h = result.shape[1], .c = traits_.paddedChannels};
      }
      add(*layer.GetInput(0), input);
      add(result, output);
    }
    return objects;
  }

  // Returns the compiled result: a buffer for each object, and an operation for each layer.
  std::unique_ptr<Result> Finish(const qir::Graph& graph, dla::IOOpndToTensorMap links,
                                 const dla::ObjectDeclTable& objects) const {
    const OrderGraph schedule;
    const auto mapping =
        compiler::CreateBufferMapping({.options = options,
                                       .objects = objects,
                                       .schedule = schedule,
                                       .mode = compiler::BufferMappingMode::kPerObject});
    auto result =
        std::make_unique<Result>(GetKind(), std::vector<dla::CodeInfo>(),
                                 compiler::BuildMemoryObjectTable(*mapping), std::move(links));
    for (const qir::Layer& layer : graph) {
      if (layer.Is<qir::OutputLayer>()) continue;
      result->operations.push_back(
          {layer.GetKind(), layer.GetInput(0)->GetId(), layer.GetOutput()->GetId()});
    }
    return result;
  }

  class TestBackendDevice : public Device {
   public:
    using Device::Device;

    std::optional<std::string> CheckCompatibility(const dla::CompiledResult&) override {
      return {};
    }
    bool Execute(dla::CompiledResult& result, const ExecutionOptions&, SubgraphQoSInfo*) override {
      for (const auto& [kind, input, output] : static_cast<Result&>(result).operations) {
        const View from(*this, result, input), to(*this, result, output);
        const qir::Dimensions& dims = result.mMemoryMap.GetObject(output).objGraphDimensions;
        for (uint32_t h = 0; h < dims[1]; ++h) {
          for (uint32_t w = 0; w < dims[2]; ++w) {
            for (uint32_t c = 0; c < dims[3]; ++c) {
              to.Set(h, w, c, Compute(kind, from.Get(h, w, c)));
            }
          }
        }
      }
      return true;
    }
    util::StaticString GetTypeName() const override {
      return util::GetTypeName<TestBackendDevice>();
    }

   private:
    static float Compute(qir::LayerKind kind, float value) {
      switch (kind) {
        case qir::LayerKind::NegLayer:
          return -value;
        case qir::LayerKind::SquareLayer:
          return value * value;
        case qir::LayerKind::ExpLayer:
          return std::exp(value);
        default:  // layers that copy or convert
          return value;
      }
    }

    // Reads and writes the first image of an object as floats, whatever its type and padding in
    // memory are.
    struct View {
      View(const Device& device, const dla::CompiledResult& result, uint64_t id)
          : memory(device.GetMemoryManager().GetHostPtr(
                result.mMemoryMap.GetBufferOfObject(id).handle)),
            type(result.mMemoryMap.GetObject(id).objRawDataType),
            extents(result.mMemoryMap.GetObject(id).GetPaddedWHC()) {}

      size_t Index(uint32_t h, uint32_t w, uint32_t c) const {
        return (h * extents.width + w) * extents.channels + c;
      }
      float Get(uint32_t h, uint32_t w, uint32_t c) const {
        const size_t i = Index(h, w, c);
        return type == qir::DataType::Float16
                   ? Float16::ToFloat(reinterpret_cast<const uint16_t*>(memory)[i])
                   : reinterpret_cast<const float*>(memory)[i];
      }
      void Set(uint32_t h, uint32_t w, uint32_t c, float value) const {
        const size_t i = Index(h, w, c);
        if (type == qir::DataType::Float16) {
          reinterpret_cast<uint16_t*>(memory)[i] = Float16::FromFloat(value);
        } else {
          reinterpret_cast<float*>(memory)[i] = value;
        }
      }

      uint8_t* memory;
      qir::DataType type;
      dla::PaddedWHC extents;
    };
  };

  TestBackendTraits traits_;
};

}  // namespace quiren::test
