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

// Returns the function that calculates the cost of a proposal. A proposal says which tensors go to
// L1, the fast memory on the chip. `context` must outlive the function.
compiler::CostFunction MakeCostFunction(const ci::PassContext& context) {
  return [&context](std::span<const compiler::ProposedObject> proposed, uint32_t weight) {
    return ci::GetMemoryCost(context.transfers, context.options, proposed, weight);
  };
}

// Chooses where the tensors lie in memory. If the compiler driver has chosen places for some of
// them, these are the hints in `progress`.
dla::MemoryMap PlaceTensors(const compiler::EmissionProgress& progress,
                            const ci::PassContext& context) {
  const CompilerOptions& options = context.options;
  const compiler::MemoryHints* hints = progress.memoryHints ? &*progress.memoryHints : nullptr;
  // With hints, the driver has already decided what lies in L1, the fast memory on the chip. So no
  // byte of it is free for other tensors.
  const uint64_t firstFreeByteOfL1 = hints ? options.l1Size : 0;
  const auto mapping = compiler::CreateBufferMapping({.options = options,
                                                      .objects = progress.objects,
                                                      .schedule = progress.schedule.order,
                                                      .hints = hints,
                                                      .cost = MakeCostFunction(context),
                                                      .base = firstFreeByteOfL1});
  return compiler::BuildMemoryObjectTable(*mapping);
}

// Distributes the code to two cores, if that is possible. Tensors can then get other places in
// memory, so `map` is replaced.
void SplitForTwoCores(const ci::PassContext& context, std::vector<multicore::CoreCode>& cores,
                      dla::MemoryMap& map) {
  auto split = multicore::SplitCode(cores[0], map, context.transfers, context.options);
  if (!split) {
    return LogInfo("This part of the network can't be split: one core of ZUNA computes all of it");
  }
  cores = {std::move(split->cores[0]), std::move(split->cores[1])};
  map = std::move(split->memoryMap);
}

// Lets several cores share the work if `options.zunaCores` is above 1. On Kolvex V1, the runtime
// splits the code later, and this function returns what the runtime needs for that. On Kolvex V2,
// this function itself splits the code for two cores, if that is possible, and returns
// std::nullopt.
std::optional<MultiCoreSchedule> DistributeToCores(const ci::PassContext& context,
                                                   std::vector<multicore::CoreCode>& cores,
                                                   dla::MemoryMap& map) {
  const uint32_t coreCount = context.options.zunaCores;
  if (coreCount <= 1) return std::nullopt;
  if (HwConfig::IsKolvexV1()) {
    return multicore::BuildMultiCoreSchedule(cores[0], map, context.transfers, coreCount);
  }
  if (HwConfig::IsKolvexV2()) SplitForTwoCores(context, cores, map);
  return std::nullopt;
}

// Commands as the accelerator reads them, and what must be placed in memory for them.
struct EncodedCommands {
  multicore::CoreCode code;      // for a single core
  dla::ObjectDeclTable objects;  // the tensors and constants that need memory
  OrderGraph order;              // the groups of commands, with the tensors they read and write
};

// Writes the commands as the accelerator reads them, and lists the tensors and constants that must
// be placed in memory. Returns std::nullopt if the accelerator can't run a command.
std::optional<EncodedCommands> Encode(const ci::CommandInfoList& commands,
                                      const ci::PassContext& context) {
  // Write the commands. The addresses of their tensors aren't known yet.
  std::vector<zuna1::CommandRecord> encodedCommands(commands.size());
  if (!EncodeCommands(commands, context.filters, encodedCommands)) {
    LogError("Fail to emit commands");
    return std::nullopt;
  }

  // List the tensors of the commands, and the fields that will hold the addresses of these tensors.
  CollectedTensors tensors;
  if (!CollectTensors(commands, context, tensors)) return std::nullopt;
  return EncodedCommands{
      .code = {.commands = std::move(encodedCommands), .bindings = std::move(tensors.bindings)},
      .objects = std::move(tensors.objects),
      .order = std::move(tensors.order)};
}

// Adds to the result what is stored beside the code: the origins of the commands for debugging, the
// memory bandwidth that the code is compiled for, and what the runtime needs to split it for
// several cores.
void AddSections(const CompilerOptions& options, const ci::CommandInfoList& commands,
                 const std::optional<MultiCoreSchedule>& schedule, dla::CompiledResult& result) {
  if (options.debugInfo) platforms::WriteOpOriginSection(result, GetOrigins(commands));
  result.mRawSections.emplace_back(kBandwidthSection,
                                   ToBytes(BandwidthHint{options.zunaBandwidth}));
  if (schedule) result.mRawSections.emplace_back(kMultiCoreScheduleSection, ToBytes(*schedule));
}

bool HasDynamicInput(const qir::Graph& graph) {
  return llvm::any_of(graph.inputs,
                      [](const qir::Input* input) { return input->shape.IsDynamic(); });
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

// Compiles `graph`, a part of a network, to code for the accelerator. This function pauses at each
// `co_yield`. Meanwhile, the compiler driver can add conversions, or place the tensors of all parts
// of the network in memory. Returns nullptr if the compilation fails, for example because the
// accelerator can't run the graph.
compiler::Task ZunaBackend::Compile(qir::Graph& graph, Device& device) {
  // Prepare the graph, and make commands of it.
  const qir::PassRunResult passes = RunQirPipeline(graph);
  if (!passes.ok) co_return nullptr;
  ci::CommandInfoList& commands =
      qir::FindCompletedPass<ci::LowerQirToCommandInfoPass>(passes.completed)->commands;
  ci::PassContext context(graph.GetContext(), options, GetKind());
  context.dummyConvolutions = FindDummyLayers(passes.completed);
  MemoryManager& manager = device.GetMemoryManager();

  // When the batch is dynamic, the runtime derives the shapes of all tensors from the graph. So
  // store the graph, before command passes change its filters.
  std::optional<SectionRecord> storedGraph;
  if (HasDynamicInput(graph)) {
    storedGraph = qir::StoreGraph(graph);
    if (!storedGraph) co_return nullptr;
  }

  if (!ci::RunCommandPasses(commands, context)) co_return nullptr;
  std::optional<EncodedCommands> encoded = Encode(commands, context);
  if (!encoded) co_return nullptr;

  // Each `co_yield` pauses this function until the compiler driver resumes it. During the first
  // pause, the driver may change `progress.objects` and `progress.ioMaps`, to add conversions.
  // During the second one, it may place the tensors of all parts of the network together. It then
  // sets `progress.memoryHints`.
  compiler::EmissionProgress progress;
  progress.PublishIOMaps(dla::BuildIOOpndToTensorMap(graph));
  progress.PublishObjects(std::move(encoded->objects));
  co_yield progress;
  progress.PublishSchedule({std::move(encoded->order), GetTraffic(context.transfers)});
  const bool placesTensorsAlone = options.zunaCores > 1;
  if (!placesTensorsAlone) co_yield progress;

  dla::MemoryMap map = PlaceTensors(progress, context);
  std::vector<multicore::CoreCode> cores;
  cores.push_back(std::move(encoded->code));
  const std::optional<MultiCoreSchedule> schedule = DistributeToCores(context, cores, map);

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
  AddSections(options, commands, schedule, *result);
  co_return result;
}

}  // namespace quiren::zuna::V1_X
