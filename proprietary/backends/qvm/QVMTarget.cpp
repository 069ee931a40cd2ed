/*
 * Compiles a graph in steps that each need the one before: the QIR passes run on the graph, the
 * generator turns it into a program, and this is written through the device's memory manager and
 * wrapped as a task.
 */
#include "proprietary/backends/qvm/QVMTarget.h"

#include "proprietary/backends/qvm/CodeGenerator.h"
#include "proprietary/backends/qvm/QVMSupportChecker.h"
#include "qir/passes/Passes.h"
#include "runtime/Device.h"

namespace quiren::qvm {

std::unique_ptr<SupportChecker> QVMTarget::MakeSupportChecker(const qir::Graph& graph) const {
  return std::make_unique<QVMSupportChecker>(options, graph);
}

qir::PassPipeline QVMTarget::BuildQirPipeline() const {
  qir::PassPipeline pipeline{.name = "QVM QIR Passes", .passes = {}};
  pipeline.Add<qir::CastRelayoutFusionPass>();
  return pipeline;
}

compiler::Task QVMTarget::Compile(qir::Graph& graph, Device& device) {
  // Failed passes end in a null task, as does a failed write below, so callers must check for it.
  if (!RunQirPipeline(graph).ok) return nullptr;

  CodeGenerator generator;
  generator.Generate(graph);
  MemoryManager& manager = device.GetMemoryManager();
  // Moves out only the bindings, which leaves `generator.objects` intact for MakeResult.
  auto program = WriteProgram(manager, generator.program, std::move(generator.bindings));
  if (!program) return nullptr;
  return MakeResult(graph, manager, generator.objects, std::move(*program));
}

}  // namespace quiren::qvm
