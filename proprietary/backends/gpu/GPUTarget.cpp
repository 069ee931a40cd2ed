#include "proprietary/backends/gpu/GPUTarget.h"

#include <cstring>
#include <utility>

#include "common/Arithmetic.h"
#include "common/Log.h"
#include "proprietary/backends/gpu/GPUSupportChecker.h"
#include "proprietary/backends/gpu/Recorder.h"
#include "qir/serialization/ObjectDeclTable.h"
#include "qir/serialization/OpOriginMap.h"
#include "quiren/proprietary/gpu/CommandBuffer.h"
#include "runtime/Device.h"

namespace quiren::gpu {
namespace {

// Returns the size of the command buffer in bytes, a multiple of 4.
uint64_t GetCommandSize(const GraphPorts& ports, const RecordedStream& stream) {
  const uint64_t size = CommandBuffer::GetHeaderSize(ports.inputs.size(), ports.outputs.size()) +
                        sizeof(stream.size) + stream.size;
  return AlignTo(size, 4);
}

// Writes the command buffer, whose layout is in CommandBuffer.h, to memory that holds only zeros.
void WriteCommands(const GraphPorts& ports, const RecordedStream& stream, uint8_t* commands) {
  const CommandHeader header{.headerSize = static_cast<uint32_t>(CommandBuffer::GetHeaderSize(
                                 ports.inputs.size(), ports.outputs.size())),
                             .numInputs = static_cast<uint32_t>(ports.inputs.size()),
                             .numOutputs = static_cast<uint32_t>(ports.outputs.size())};
  std::memcpy(commands, &header, sizeof(header));
  commands += header.headerSize;
  std::memcpy(commands, &stream.size, sizeof(stream.size));
  if (stream.size == 0) return;
  std::memcpy(commands + sizeof(stream.size), stream.data.get(), stream.size);
}

// Returns the handle of a new command buffer of `size` bytes, or kNoHandle if there isn't enough
// memory, or if 32 bits can't hold the size.
uint64_t AllocateCommands(MemoryManager& manager, uint64_t size) {
  if (!std::in_range<uint32_t>(size)) return dla::kNoHandle;
  return manager.Allocate(static_cast<uint32_t>(size), dla::BufferType::kCode,
                          dla::MemoryAffinity::kDram, nullptr);
}

// Tells which operation of the model each layer comes from, by the layer's position in the graph.
// The names of the recorded GPU operations begin with that position.
platforms::OpOriginMap CollectOrigins(const qir::Graph& graph) {
  platforms::OpOriginMap origins;
  uint64_t position = 0;
  for (const qir::Layer& layer : graph) {
    if (layer.origin && layer.origin->operation != qir::LayerOrigin::kUnknown) {
      origins.Add(position, {layer.origin->operation, std::string(layer.origin->name)});
    }
    ++position;
  }
  return origins;
}

}  // namespace

std::unique_ptr<SupportChecker> GPUTarget::MakeSupportChecker(const qir::Graph& graph) const {
  return std::make_unique<GPUSupportChecker>(options, graph);
}

// Compiles a graph for the GPU. It runs the graph once, and records the commands that the GPU gets.
// The recording becomes the command buffer.
compiler::Task GPUTarget::Compile(qir::Graph& graph, Device& device) {
  if (!RunQirPipeline(graph).ok) return nullptr;

  // The library that runs the graph numbers the layers that it gets, and it doesn't get output
  // layers. Put these last, so that its numbers are the positions of the layers in the graph.
  for (qir::OutputLayer* output : graph.outputs) graph.MoveBefore(graph.end(), graph, output);
  const GraphPorts ports = GraphPorts::Collect(graph);
  const std::optional<RecordedStream> stream = Record(graph, ports, options);
  if (!stream) return nullptr;

  // Write the recording to the device's memory.
  MemoryManager& manager = device.GetMemoryManager();
  const uint64_t size = GetCommandSize(ports, *stream);
  const uint64_t handle = AllocateCommands(manager, size);
  if (handle == dla::kNoHandle) {
    LogError("Fail to allocate command buffer!");
    return nullptr;
  }
  WriteCommands(ports, *stream, manager.GetHostPtr(handle));

  // Declare the memory of inputs and outputs, and where in the command buffer their addresses go:
  // behind the header are the addresses of the outputs, and then those of the inputs.
  dla::ObjectDeclTable objects;
  dla::BindingList bindings;
  const auto bind = [&](const std::vector<const qir::Tensor*>& tensors, uint32_t addressOffset) {
    for (const qir::Tensor* tensor : tensors) {
      objects.Add(*tensor, tensor->shape.GetByteSize());
      bindings.Add(addressOffset, tensor->GetId(), dla::Binding::k64Bits);
      addressOffset += sizeof(uint64_t);
    }
  };
  const uint32_t outputAddresses = sizeof(CommandHeader);
  const uint32_t inputAddresses = outputAddresses + ports.outputs.size() * sizeof(uint64_t);
  bind(ports.inputs, inputAddresses);
  bind(ports.outputs, outputAddresses);
  auto result = MakeResult(graph, manager, objects,
                           {handle, static_cast<uint32_t>(size), std::move(bindings)});
  if (result && options.debugInfo) {
    platforms::WriteOpOriginSection(*result, CollectOrigins(graph));
  }
  return result;
}

}  // namespace quiren::gpu
