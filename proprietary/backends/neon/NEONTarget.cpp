#include "proprietary/backends/neon/NEONTarget.h"

#include "compiler/CompilerOptions.h"
#include "proprietary/backends/neon/CommandWriter.h"
#include "proprietary/backends/neon/NEONSupportChecker.h"
#include "runtime/Device.h"

namespace quiren::neon {
namespace {

// Adds an operation to the command buffer for each layer. Returns false if the driver library has
// none for some layer.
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

  CommandWriter writer(options.relaxFp32);
  if (!WriteLayers(graph, writer)) return nullptr;
  std::vector<uint8_t> commands(writer.content.ComputeSize());
  dla::BindingList bindings;
  if (!writer.content.Generate(commands, bindings)) return nullptr;

  MemoryManager& manager = device.GetMemoryManager();
  auto program = WriteProgram(manager, commands, std::move(bindings));
  if (!program) return nullptr;
  auto result = MakeResult(graph, manager, writer.objects, std::move(*program));
  // Store for profiles which operation of the caller's model each command comes from.
  if (result) platforms::WriteOpOriginSection(*result, writer.origins);
  return result;
}

}  // namespace quiren::neon
