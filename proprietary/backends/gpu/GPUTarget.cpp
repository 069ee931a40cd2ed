#include "proprietary/backends/gpu/GPUTarget.h"

#include <cstring>
#include <utility>

#include "common/Arithmetic.h"
#include "proprietary/backends/gpu/GPUSupportChecker.h"
#include "proprietary/backends/gpu/Recorder.h"
#include "qir/serialization/ObjectDeclTable.h"
#include "qir/serialization/OpOriginMap.h"
#include "quiren/proprietary/gpu/CommandBuffer.h"
#include "runtime/Device.h"

namespace quiren::gpu {
namespace {

// Returns the size of the command buffer in bytes, a multiple of 4. Returns std::nullopt if 32 bits
// can't hold it.
std::optional<uint32_t> GetCommandSize(const GraphPorts& ports, const RecordedStream& stream) {
  const uint64_t size = CommandBuffer::GetHeaderSize(ports.inputs.size(), ports.outputs.size()) +
                        sizeof(stream.size) + stream.size;
  const uint64_t alignedSize = AlignTo(size, 4);
  if (!std::in_range<uint32_t>(alignedSize)) return std::nullopt;
  return static_cast<uint32_t>(alignedSize);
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

// Adds the tensors to `objects`, the list of what needs memory. Also adds to `bindings` where in
// the command buffer their addresses go: one behind the other, from `offset` on.
void DeclareTensors(const std::vector<const qir::Tensor*>& tensors, uint32_t offset,
                    dla::ObjectDeclTable& objects, dla::BindingList& bindings) {
  for (const qir::Tensor* tensor : tensors) {
    objects.Add(*tensor, tensor->shape.GetByteSize());
    bindings.Add(offset, tensor->GetId(), dla::Binding::k64Bits);
    offset += sizeof(uint64_t);
  }
}

// Moves the output layers to the end of the graph. The library that runs the graph doesn't get
// them, and numbers the other layers. So its numbers are then the positions of the layers in the
// graph.
void MoveOutputLayersToEnd(qir::Graph& graph) {
  for (qir::OutputLayer* output : graph.outputs) graph.MoveBefore(graph.end(), graph, output);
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

// Compiles a graph for the GPU: runs it once, and records the commands that the GPU gets. The
// recording becomes a part of the command buffer.
compiler::Task GPUTarget::Compile(qir::Graph& graph, Device& device) {
  if (!RunQirPipeline(graph).ok) return nullptr;
  MoveOutputLayersToEnd(graph);

  const GraphPorts ports = GraphPorts::Collect(graph);
  const std::optional<RecordedStream> stream = Record(graph, ports, options);
  if (!stream) return nullptr;
  MemoryManager& manager = device.GetMemoryManager();
  std::optional<Program> program =
      AllocateProgram(manager, GetCommandSize(ports, *stream), "Fail to allocate command buffer!");
  if (!program) return nullptr;
  WriteCommands(ports, *stream, manager.GetHostPtr(program->handle));

  // The command buffer begins with a header, the addresses of the outputs, and those of the inputs.
  const uint32_t outputAddresses = sizeof(CommandHeader);
  const uint32_t inputAddresses = outputAddresses + ports.outputs.size() * sizeof(uint64_t);
  dla::ObjectDeclTable objects;
  DeclareTensors(ports.inputs, inputAddresses, objects, program->bindings);
  DeclareTensors(ports.outputs, outputAddresses, objects, program->bindings);
  auto result = MakeResult(graph, manager, objects, std::move(*program));
  if (result && options.debugInfo) {
    platforms::WriteOpOriginSection(*result, CollectOrigins(graph));
  }
  return result;
}

}  // namespace quiren::gpu
