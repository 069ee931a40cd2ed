#include "proprietary/backends/zuna/v1/target/ZunaBackend.h"

#include "common/HwConfig.h"
#include "common/Log.h"
#include "compiler/EmissionProgress.h"
#include "compiler/allocator/BufferMapping.h"
#include "proprietary/backends/zuna/support/SupportedTypes.h"
#include "proprietary/backends/zuna/v1/ci/LowerQirToCommandInfoPass.h"
#include "proprietary/backends/zuna/v1/encoding/CommandEncoder.h"
#include "proprietary/backends/zuna/v1/graphite/CostModelV1.h"
#include "proprietary/backends/zuna/v1/multicore/SplitCode.h"
#include "proprietary/backends/zuna/v1/passes/Pipeline.h"
#include "proprietary/backends/zuna/v1/support/ZunaSupportChecker.h"
#include "proprietary/backends/zuna/v1/target/CommandRecorder.h"
#include "qir/serialization/BlockStreamWriter.h"
#include "qir/serialization/GraphSerializer.h"
#include "qir/serialization/OpOriginMap.h"
#include "quiren/proprietary/zuna/Sections.h"
#include "runtime/Device.h"

namespace quiren::zuna::V1_X {
namespace {

// Returns the operations of the caller's model that each command carries out, for debugging.
platforms::OpOriginMap GetOrigins(const ci::CommandInfoList& commands) {
  platforms::OpOriginMap origins;
  uint64_t index = 0;
  for (const ci::CommandInfo& command : commands) origins.AddLayer(index++, *command.layer);
  return origins;
}

// Returns how many bytes are read and written of each tensor.
std::map<uint64_t, uint64_t> GetTraffic(const ci::TensorTransferMap& transfers) {
  std::map<uint64_t, uint64_t> traffic;
  for (const auto& [id, transfer] : transfers) traffic[id] = transfer.read + transfer.written;
  return traffic;
}

}  // namespace

qir::PassPipeline ZunaBackend::BuildQirPipeline() const {
  return MakeQirPipeline(GetKind(), options);
}

std::unique_ptr<compiler::graphite::CostModel> ZunaBackend::MakeCostModel() const {
  if (GetKind() == compiler::TargetId::ZUNA_2_1) return nullptr;
  return std::make_unique<CostModel>(GetKind(), options, options.l1Bandwidth);
}

std::unique_ptr<SupportChecker> ZunaBackend::MakeSupportChecker(const qir::Graph& graph) const {
  return std::make_unique<ZunaSupportChecker>(GetKind(), options, graph);
}

compiler::SupportOverview ZunaBackend::GetSupportOverview() const {
  return GetOperationSupportTable(GetKind());
}

// Compiles the graph, a part of a network, to code for the accelerator. It pauses where the
// compiler driver must bring the parts of the network together. Returns nullptr if the accelerator
// can't run the graph.
compiler::Task ZunaBackend::Compile(qir::Graph& graph, Device& device) {
  // Prepare the graph, and make commands of it.
  const qir::PassRunResult passes = RunQirPipeline(graph);
  if (!passes.ok) co_return nullptr;
  ci::CommandInfoList& commands =
      qir::FindCompletedPass<ci::LowerQirToCommandInfoPass>(passes.completed)->commands;
  ci::PassContext context(graph.GetContext(), options, GetKind());
  context.dummyConvolutions = FindDummyLayers(passes.completed);
  MemoryManager& manager = device.GetMemoryManager();

  // When the batch is dynamic, the runtime derives the shapes of all tensors from the graph. It is
  // stored before command passes change its filters.
  std::optional<SectionRecord> storedGraph;
  if (llvm::any_of(graph.inputs,
                   [](const qir::Input* input) { return input->shape.IsDynamic(); })) {
    storedGraph = qir::StoreGraph(graph);
    if (!storedGraph) co_return nullptr;
  }

  if (!ci::RunCommandPasses(commands, context)) co_return nullptr;
  std::vector<multicore::CoreCode> cores(1);
  cores[0].commands.resize(commands.size());
  if (!EncodeCommands(commands, context.filters, cores[0].commands)) {
    LogError("Fail to emit commands");
    co_return nullptr;
  }
  RecordedCommands recorded;
  if (!RecordCommands(commands, context, recorded)) co_return nullptr;
  cores[0].bindings = std::move(recorded.bindings);

  // The compiler driver waits here for the other parts of the network. It may place tensors that
  // several parts share, and gives hints where they lie.
  compiler::EmissionProgress progress;
  progress.PublishIOMaps(dla::BuildIOOpndToTensorMap(graph));
  progress.PublishObjects(std::move(recorded.objects));
  co_yield progress;
  progress.PublishSchedule({std::move(recorded.order), GetTraffic(context.transfers)});
  if (std::max<uint32_t>(1, options.zunaCores) == 1) co_yield progress;

  // Place the tensors.
  const compiler::MemoryHints* hints = progress.memoryHints ? &*progress.memoryHints : nullptr;
  const auto mapping = compiler::CreateBufferMapping(
      {.options = options,
       .objects = progress.objects,
       .schedule = progress.schedule.order,
       .hints = hints,
       .cost =
           [&](std::span<const compiler::ProposedObject> proposed, uint32_t weight) {
             return ci::GetMemoryCost(context.transfers, options, proposed, weight);
           },
       // With hints, all of L1 is reserved for tensors that several parts of the network share.
       .base = hints ? options.l1Size : 0});
  dla::MemoryMap map = compiler::BuildMemoryObjectTable(*mapping);

  // Split the code for several cores, or store what the runtime needs to split it.
  std::optional<MultiCoreSchedule> schedule;
  if (options.zunaCores > 1 && HwConfig::IsKolvexV1()) {
    schedule =
        multicore::BuildMultiCoreSchedule(cores[0], map, context.transfers, options.zunaCores);
  } else if (options.zunaCores > 1 && HwConfig::IsKolvexV2()) {
    if (auto split = multicore::SplitCode(cores[0], map, context.transfers, options)) {
      cores = {std::move(split->cores[0]), std::move(split->cores[1])};
      map = std::move(split->memoryMap);
    } else {
      LogInfo("This part of the network can't be split: one core of ZUNA computes all of it");
    }
  }

  std::vector<Program> programs;
  for (multicore::CoreCode& core : cores) {
    auto program = WriteProgram(manager, core.commands, std::move(core.bindings),
                                "Fail to allocate command buffer");
    if (!program) co_return nullptr;
    programs.push_back(std::move(*program));
  }
  auto result = MakeResult(graph.GetContext(), manager, progress.objects, std::move(map), programs,
                           std::move(progress.ioMaps));
  if (!result) co_return nullptr;
  if (storedGraph) result->mRawSections.push_back(std::move(*storedGraph));
  if (options.debugInfo) platforms::WriteOpOriginSection(*result, GetOrigins(commands));
  result->mRawSections.emplace_back(kBandwidthSection,
                                    ToBytes(BandwidthHint{options.zunaBandwidth}));
  if (schedule) {
    result->mRawSections.emplace_back(kMultiCoreScheduleSection, ToBytes(*schedule));
  }
  co_return result;
}

}  // namespace quiren::zuna::V1_X
