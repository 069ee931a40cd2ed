#include "proprietary/backends/neon/NEONTarget.h"

#include "compiler/CompilerOptions.h"
#include "proprietary/backends/neon/CommandWriter.h"
#include "proprietary/backends/neon/NEONSupportChecker.h"
#include "runtime/Device.h"

namespace quiren::neon {
namespace {

// Adds an operation to the command buffer for each layer except OutputLayers. Returns false if
// MakeOperation has none for some layer.
bool WriteLayers(const qir::Graph& graph, CommandWriter& writer) {
  for (const qir::Layer& layer : graph) {
    if (!layer.Is<qir::OutputLayer>() && !writer.Write(layer)) return false;
  }
  return true;
}

}  // namespace

std::unique_ptr<SupportChecker> NEONTarget::MakeSupportChecker(const qir::Graph& graph) const {
  return std::make_unique<NEONSupportChecker>(options, graph, library_);
}

// Compiles a graph into a command buffer: a list of operations, which the driver library runs one
// after the other.
compiler::Task NEONTarget::Compile(qir::Graph& graph, Device& device) {
  if (!RunQirPipeline(graph).ok) return nullptr;

  // Collect the operations, and write them to a command buffer. The addresses of some tensors are
  // only known at run time, so `bindings` gets the places in the buffer where they belong.
  CommandWriter writer(options.relaxFp32);
  if (!WriteLayers(graph, writer)) return nullptr;
  std::vector<uint8_t> commands(writer.content.ComputeSize());
  dla::BindingList bindings;
  if (!writer.content.Generate(commands, bindings)) return nullptr;

  // Copy the command buffer to the device's memory.
  MemoryManager& manager = device.GetMemoryManager();
  std::optional<Program> program = WriteProgram(manager, commands, std::move(bindings));
  if (!program) return nullptr;

  // The result also lists the tensors that need memory: constants, inputs and outputs.
  auto result = MakeResult(graph, manager, writer.objects, std::move(*program));
  // Add a table to the result: for each command, the operation of the caller's model that the
  // command was made for. Profiles use this table to name the operations.
  if (result) platforms::WriteOpOriginSection(*result, writer.origins);
  return result;
}

}  // namespace quiren::neon
