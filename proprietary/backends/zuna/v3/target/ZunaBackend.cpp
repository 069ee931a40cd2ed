#include "proprietary/backends/zuna/v3/target/ZunaBackend.h"

#include "common/Log.h"
#include "common/Profiler.h"
#include "proprietary/backends/DirectCouple.h"
#include "proprietary/backends/zuna/support/SupportedTypes.h"
#include "proprietary/backends/zuna/v3/engines/EncodeDriver.h"
#include "proprietary/backends/zuna/v3/graphite/CostModelV3.h"
#include "proprietary/backends/zuna/v3/legalization/Pipeline.h"
#include "proprietary/backends/zuna/v3/passes/CheckLayer.h"
#include "proprietary/backends/zuna/v3/passes/Pipeline.h"
#include "proprietary/backends/zuna/v3/support/SupportChecker.h"
#include "proprietary/backends/zuna/v3/target/BufferPlan.h"
#include "qir/Layers.h"
#include "qir/mlir/Dialect.h"
#include "qir/serialization/BlockStreamWriter.h"
#include "qir/serialization/OpOriginMap.h"
#include "quiren/proprietary/zuna/Sections.h"
#include "runtime/Device.h"

namespace quiren::zuna::V3_0 {
namespace {

using mlir::zuna::V3_0::EncodeModule;

util::ScopedTimer StartTimer(std::string_view function, std::string_view label) {
  return util::Profiler::StartTimer({function, label, "ZUNA 3.0 Backend Status"});
}

std::unique_ptr<mlir::MLIRContext> MakeContext() {
  auto context = qir::MakeContext();
  mlir::zuna::V3_0::LoadZunaDialects(*context);
  return context;
}

// Returns an object that tries to compile single layers, to find out whether ZUNA 3.0 can run them.
// All compilations of the process share the results, which `cache` keeps. The trials have an MLIR
// context of their own, because a context never frees what was created in it.
LayerFit MakeLayerFit() {
  // Never destroyed, since other threads may still compile while the process ends.
  static FitCache& cache = *new FitCache;
  // The context is only created for the first layer that has to be tried. Copies of `check` share
  // it.
  const auto context = std::make_shared<std::unique_ptr<mlir::MLIRContext>>();
  const auto check = [context](const qir::Layer& layer) {
    if (!*context) *context = MakeContext();
    return CheckLayer(**context, layer);
  };
  return LayerFit(check, cache);
}

// Returns for how many cores to compile. Cores give each other signals by semaphores, and each pair
// of cores needs one in each direction. The 5 cores of `kMaxCores` need 20 of the chip's 32
// semaphores. Other accelerators also use some.
uint32_t CountCores(const CompilerOptions& options, const qir::Graph& graph, bool isPacked) {
  constexpr uint32_t kMaxCores = 5;
  if (options.zunaCores > kMaxCores) LogWarning("ZUNA 3.0 uses {} cores", kMaxCores);
  // The graph itself can have layers that wait for signals or send them. These layers already have
  // the numbers of their semaphores. Compile such a graph for a single core, so that no semaphores
  // are needed between cores. Do the same if the layers belong to a pack, see DirectCouple.h.
  const bool hasSignals = llvm::any_of(
      graph, [](const qir::Layer& layer) { return layer.Is<qir::WaitLayer, qir::WakeLayer>(); });
  return isPacked || hasSignals ? 1 : std::clamp<uint32_t>(options.zunaCores, 1, kMaxCores);
}

}  // namespace

qir::PassPipeline ZunaBackend::BuildQirPipeline() const {
  return MakeQirPipeline(options, MakeLayerFit());
}

std::unique_ptr<compiler::graphite::CostModel> ZunaBackend::MakeCostModel() const {
  return std::make_unique<CostModel>(options);
}

std::unique_ptr<quiren::SupportChecker> ZunaBackend::MakeSupportChecker(
    const qir::Graph& graph) const {
  return std::make_unique<SupportChecker>(options, graph, MakeLayerFit());
}

compiler::SupportOverview ZunaBackend::GetSupportOverview() const {
  return GetOperationSupportTable(GetKind());
}

// Compiles a part of a network for ZUNA 3.0. The result has a program for each core that gets
// commands, and a description of the memory that they need. Returns nullptr if that fails.
compiler::Task ZunaBackend::Compile(qir::Graph& graph, Device& device) {
  // Let RunQirPipeline put other layers in place of those that ZUNA's engines can't compute.
  const std::optional<uint32_t> packId = GetPackId(graph);
  auto timer = StartTimer("QIR Pipeline", "Run QIR Pipeline");
  if (!RunQirPipeline(graph).ok) return nullptr;

  // Convert the layers into flows: chains of operations for ZUNA's engines.
  timer = StartTimer("MLIR Pipeline", "Run MLIR Pipeline");
  const uint32_t numCores = CountCores(options, graph, packId.has_value());
  const std::unique_ptr<mlir::MLIRContext> context = MakeContext();
  const auto module = MakeFlows(*context, graph, options, numCores);
  if (!module) return nullptr;

  // Turn the operations into commands.
  timer = StartTimer("Encode", "Encode Instructions");
  dla::IOOpndToTensorMap operands = dla::BuildIOOpndToTensorMap(graph);
  NumberBuffers(*module, graph.GetContext(), operands);
  std::vector<CmdStreamAssembler> cores(numCores);
  platforms::OpOriginMap origins;
  if (failed(EncodeModule(*module, cores, options.debugInfo ? &origins : nullptr))) return nullptr;

  // Find a place in memory for each buffer.
  timer = StartTimer("GenMemoryMap", "Generate MemoryMap");
  const auto plan = PlanBuffers(*module, numCores);
  if (!plan) return nullptr;
  dla::MemoryMap map = PlaceBuffers(*plan, options);
  timer.Stop();

  // Write the programs to memory. The addresses of buffers are filled in later. The bindings tell
  // where.
  MemoryManager& manager = device.GetMemoryManager();
  std::vector<Program> programs;
  for (const CmdStreamAssembler& core : cores) {
    if (core.Words().empty()) continue;
    dla::BindingList bindings;
    bindings.mBindings = core.Bindings();
    bindings.MakeAllPending();
    auto program =
        WriteProgram(manager, core.Words(), std::move(bindings), "Fail to allocate command buffer");
    if (!program) return nullptr;
    programs.push_back(std::move(*program));
  }

  auto result = MakeResult(graph.GetContext(), manager, plan->objects, std::move(map), programs,
                           std::move(operands));
  if (!result) return nullptr;

  // Add what the runtime must know besides the programs.
  result->mRawSections.emplace_back(kBandwidthSection,
                                    ToBytes(BandwidthHint{options.zunaBandwidth}));
  DirectCoupleInfo parameters;
  parameters.mWords = {{DirectCoupleInfo::kFrequency, options.zunaFrequency}};
  result->mRawSections.emplace_back(kTargetParametersSection, ToBytes(parameters));
  if (options.debugInfo) platforms::WriteOpOriginSection(*result, origins);
  WriteDirectCoupleSection(*result, options, packId.value_or(0));
  return result;
}

}  // namespace quiren::zuna::V3_0
