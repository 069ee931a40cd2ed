#include "proprietary/backends/edma/EDMATarget.h"

#include "common/Log.h"
#include "compiler/allocator/BufferMapping.h"
#include "proprietary/backends/DirectCouple.h"
#include "proprietary/backends/edma/DescriptorWriter.h"
#include "proprietary/backends/edma/EDMASupportChecker.h"
#include "proprietary/backends/edma/GraphAnnotations.h"
#include "proprietary/backends/edma/LowerQirToCommandInfoPass.h"
#include "qir/passes/Passes.h"
#include "runtime/Device.h"

namespace quiren::edma::V3_0 {
namespace {

// Returns the order of the commands, with the inputs and outputs of each one. The allocator needs
// it to let objects share memory.
OrderGraph MakeSchedule(llvm::ArrayRef<CommandInfo> commands) {
  OrderGraph schedule;
  schedule.AddSequence();
  for (const CommandInfo& command : commands) {
    OrderGraph::Command& scheduled = schedule.AppendInSequence();
    scheduled.inputs = command.inputs;
    scheduled.outputs = command.outputs;
  }
  return schedule;
}

// Returns hints that tell the allocator where objects go: to ordinary memory (DRAM), except for
// inputs and outputs of the graph whose annotations give them a place in L1, the accelerators' fast
// memory.
compiler::MemoryHints MakeHints(const qir::Graph& graph, const dla::ObjectDeclTable& objects) {
  compiler::MemoryHints hints;
  for (const auto& [id, object] : objects) hints[id].affinity = dla::MemoryAffinity::kDram;

  // The annotations of a tensor say at which offset in L1 it begins, how many bytes it takes, and
  // which L1 buffer (group) it is in. The allocator only places it there if all three are given.
  const auto applyAnnotations = [&](const qir::Tensor& tensor) {
    const qir::AnnotationValue* offset = tensor.annotations.Find("vlmOffset");
    const qir::AnnotationValue* size = tensor.annotations.Find("vlmSize");
    const qir::AnnotationValue* group = tensor.annotations.Find("vlmGroup");
    if (!offset || !size) return;
    compiler::MemoryHint& hint = hints[tensor.GetId()];
    hint.affinity = dla::MemoryAffinity::kL1;
    hint.offset = offset->integer;
    hint.size = size->integer;
    if (group) hint.addressGroup = group->integer;
  };

  for (const qir::Input* input : graph.inputs) applyAnnotations(*input);
  for (const qir::OutputLayer* output : graph.outputs) applyAnnotations(*output->GetInput(0));
  return hints;
}

// Writes the descriptors, the copy engine's commands, for the transfers of all layers. Returns
// false and logs an error if there are no commands, or if one of the transfers is impossible.
bool WriteDescriptors(llvm::ArrayRef<CommandInfo> commands, DescriptorWriter& descriptors) {
  if (commands.empty()) {
    LogError("Failed to generate eDMA command infos");
    return false;
  }
  for (size_t job = 0; job < commands.size(); ++job) {
    for (const Transfer& transfer : commands[job].transfers) {
      if (descriptors.Write(transfer, static_cast<uint8_t>(job))) continue;
      LogError("Failed to fill eDMA command");
      return false;
    }
  }
  return true;
}

// Removes the buffers in L1, the accelerators' fast memory, that hold no object. The allocator
// normally makes a buffer there even if nothing needs it.
void RemoveEmptyL1Buffers(compiler::AllocationResult& allocation) {
  std::erase_if(allocation.buffers, [&](const dla::BufferRecord& buffer) {
    const auto isInside = [&](const auto& object) { return object.second.bufferId == buffer.id; };
    return buffer.memoryAffinity == dla::MemoryAffinity::kL1 &&
           llvm::none_of(allocation.objects, isInside);
  });
}

}  // namespace

std::unique_ptr<SupportChecker> EDMATarget::MakeSupportChecker(const qir::Graph& graph) const {
  return std::make_unique<EDMASupportChecker>(options, graph);
}

qir::PassPipeline EDMATarget::BuildQirPipeline() const {
  qir::PassPipeline pipeline{.name = "eDMA QIR Passes", .passes = {}};
  pipeline.Add<qir::CastRelayoutFusionPass>();
  pipeline.Add<LowerQirToCommandInfoPass>();
  return pipeline;
}

// Compiles a graph in three steps: writes the copy engine's descriptors, places all tensors in
// memory, and puts both into the result. Returns nullptr and logs the reason on failure.
compiler::Task EDMATarget::Compile(qir::Graph& graph, Device& device) {
  // Layers that exchange tiles with the camera's image processor (direct couple) form a pack.
  const uint32_t packId = GetPackId(graph).value_or(0);

  // Turn the layers into transfers, and these into descriptors.
  const qir::PassRunResult passes = RunQirPipeline(graph);
  if (!passes.ok) return nullptr;
  const auto& lowered = *qir::FindCompletedPass<LowerQirToCommandInfoPass>(passes.completed);
  const std::vector<CommandInfo>& commands = lowered.commands;
  const dla::ObjectDeclTable& objects = lowered.objects;
  DescriptorWriter descriptors;
  if (!WriteDescriptors(commands, descriptors)) return nullptr;

  // Write the descriptors to the device's memory.
  MemoryManager& manager = device.GetMemoryManager();
  auto program = WriteProgram(manager, descriptors.words, std::move(descriptors.bindings));
  if (!program) {
    LogError("Failed to allocate eDMA code buffer with size {}",
             descriptors.words.size() * sizeof(uint32_t));
    return nullptr;
  }

  // Place the objects in memory.
  const OrderGraph schedule = MakeSchedule(commands);
  const compiler::MemoryHints hints = MakeHints(graph, objects);
  const auto mapping =
      compiler::CreateBufferMapping({.options = options,
                                     .objects = objects,
                                     .schedule = schedule,
                                     .hints = &hints,
                                     .alignment = 16,
                                     .mode = compiler::BufferMappingMode::kIntervalColoring,
                                     .base = GetFirstFreeByteOfL1(graph)});
  compiler::AllocationResult allocation = mapping->Allocate();
  RemoveEmptyL1Buffers(allocation);

  auto result = MakeResult(graph.GetContext(), manager, objects,
                           dla::MemoryMap::Build(allocation.objects, std::move(allocation.buffers)),
                           *program, dla::BuildIOOpndToTensorMap(graph));
  if (!result) {
    LogError("Failed to fill eDMA static data");
    return nullptr;
  }
  result->mTargetAttrs = descriptors.count;  // the device passes it to the engine
  // Store `packId` in the result, where the device reads it.
  WriteDirectCoupleSection(*result, options, packId);
  return result;
}

}  // namespace quiren::edma::V3_0
