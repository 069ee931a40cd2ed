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
// The addresses in it stay 0.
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

// Returns the network's inputs and outputs as a list of objects that need memory.
dla::ObjectDeclTable DeclareInputsAndOutputs(const GraphPorts& ports) {
  dla::ObjectDeclTable objects;
  for (const qir::Tensor* input : ports.inputs) objects.Add(*input, input->shape.GetByteSize());
  for (const qir::Tensor* output : ports.outputs) objects.Add(*output, output->shape.GetByteSize());
  return objects;
}

// Adds bindings, which tell where in the command buffer the addresses of the tensors go: one behind
// the other, from `offset` on.
void AddBindings(const std::vector<const qir::Tensor*>& tensors, uint32_t offset,
                 dla::BindingList& bindings) {
  for (const qir::Tensor* tensor : tensors) {
    bindings.Add(offset, tensor->GetId(), dla::Binding::k64Bits);
    offset += sizeof(uint64_t);
  }
}

// Returns where in the command buffer the addresses of the network's inputs and outputs go: behind
// the header, the addresses of the outputs first.
dla::BindingList BindInputsAndOutputs(const GraphPorts& ports) {
  const uint32_t outputAddresses = sizeof(CommandHeader);
  const uint32_t inputAddresses = outputAddresses + ports.outputs.size() * sizeof(uint64_t);
  dla::BindingList bindings;
  AddBindings(ports.inputs, inputAddresses, bindings);
  AddBindings(ports.outputs, outputAddresses, bindings);
  return bindings;
}

// Moves the output layers to the end of the graph. The library that runs the graph gets only the
// other layers, and numbers them in their order. With the output layers at the end, these numbers
// are also the positions of the layers in the graph.
void MoveOutputLayersToEnd(qir::Graph& graph) {
  for (qir::OutputLayer* output : graph.outputs) graph.MoveBefore(graph.end(), graph, output);
}

// Returns a map from the position of each layer in the graph to the operation of the model that the
// layer comes from. Layers without a known operation are left out. Profiles need the map, because
// the names of the recorded GPU operations normally begin with the position of their layer.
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
// result is a command buffer with the recording and the addresses of inputs and outputs.
compiler::Task GPUTarget::Compile(qir::Graph& graph, Device& device) {
  if (!RunQirPipeline(graph).ok) return nullptr;

  // Run the graph and record it. The recording refers to layers by numbers, and leaves out output
  // layers. With these at the end, the numbers are positions in the graph.
  MoveOutputLayersToEnd(graph);
  const GraphPorts ports = GraphPorts::Collect(graph);  // the inputs and outputs
  const std::optional<RecordedStream> stream = Record(graph, ports, options);
  if (!stream) return nullptr;

  // Write the command buffer to the device's memory.
  MemoryManager& manager = device.GetMemoryManager();
  std::optional<Program> program =
      AllocateProgram(manager, GetCommandSize(ports, *stream), "Fail to allocate command buffer!");
  if (!program) return nullptr;
  WriteCommands(ports, *stream, manager.GetHostPtr(program->handle));

  // The buffer still lacks the addresses of inputs and outputs. Bindings tell where they go.
  program->bindings = BindInputsAndOutputs(ports);
  auto result = MakeResult(graph, manager, DeclareInputsAndOutputs(ports), std::move(*program));

  // For profiles, tell which operation of the model each recorded layer comes from.
  if (result && options.debugInfo) {
    platforms::WriteOpOriginSection(*result, CollectOrigins(graph));
  }
  return result;
}

}  // namespace quiren::gpu
