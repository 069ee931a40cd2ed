#include "proprietary/backends/zuna/v3/target/ZunaBackend.h"

#include <mlir/Pass/PassManager.h>

#include "common/Log.h"
#include "common/Profiler.h"
#include "compiler/allocator/BufferMapping.h"
#include "mlir/qir/Dialect.h"
#include "mlir/qir/MLIRImportVisitor.h"
#include "mlir/zuna/engines/EncodeDriver.h"
#include "proprietary/backends/zuna/CommandBuffer.h"
#include "proprietary/backends/zuna/DirectCouple.h"
#include "proprietary/backends/zuna/graphite/CostModelV3.h"
#include "proprietary/backends/zuna/support/SupportedTypes.h"
#include "proprietary/backends/zuna/v3/passes/CheckLayer.h"
#include "proprietary/backends/zuna/v3/passes/Pipeline.h"
#include "proprietary/backends/zuna/v3/support/Pipeline.h"
#include "proprietary/backends/zuna/v3/support/SupportChecker.h"
#include "proprietary/backends/zuna/v3/target/BufferPlan.h"
#include "qir/Layers.h"
#include "qir/serialization/BlockStreamWriter.h"
#include "qir/serialization/OpOriginMap.h"
#include "quiren/proprietary/zuna/Sections.h"
#include "runtime/BufferAllocation.h"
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

// Answers stay for all compilations of the process, but no context gives back what trials have put
// into it.
LayerFit MakeLayerFit() {
  static FitCache cache;
  std::shared_ptr<mlir::MLIRContext> context = MakeContext();
  return LayerFit([context](const qir::Layer& layer) { return CheckLayer(*context, layer); },
                  cache);
}

// Cores signal each other by semaphores, one for each pair in each direction. The chip has 32, and
// other accelerators have some of them.
uint32_t CountCores(const CompilerOptions& options, const qir::Graph& graph, bool isPacked) {
  constexpr uint32_t kMost = 5;
  if (options.zunaCores > kMost) LogWarning("ZUNA 3.0 uses {} cores", kMost);
  // Results of a pack, and those that signal other accelerators, number the semaphores themselves.
  const bool hasSignals = llvm::any_of(
      graph, [](const qir::Layer& layer) { return layer.Is<qir::WaitLayer, qir::WakeLayer>(); });
  return isPacked || hasSignals ? 1 : std::clamp<uint32_t>(options.zunaCores, 1, kMost);
}

// From a graph to flows. Null when a layer can't be imported, or a pass fails.
mlir::OwningOpRef<mlir::ModuleOp> MakeFlows(mlir::MLIRContext& context, const qir::Graph& graph,
                                            const CompilerOptions& options, uint32_t cores) {
  context.getDiagEngine().registerHandler([](mlir::Diagnostic& diagnostic) {
    if (diagnostic.getSeverity() == mlir::DiagnosticSeverity::Error) {
      LogError("{}", diagnostic.str());
    }
    return mlir::success();
  });
  auto module = qir::ImportModule(context, graph);
  if (!module) return nullptr;
  const auto timer = StartTimer("MLIR Pipeline", "Run MLIR Pipeline");
  mlir::PassManager manager(&context);
  AddPasses(manager, options, cores);
  return succeeded(manager.run(*module)) ? std::move(module) : nullptr;
}

// The time that it takes to move all objects once.
double GetMemoryCost(const CompilerOptions& options,
                     std::span<const compiler::ProposedObject> proposed, uint32_t weight) {
  double time = 0;
  for (const compiler::ProposedObject& object : proposed) {
    const uint32_t bandwidth = object.inL1 ? options.l1Bandwidth : options.zunaBandwidth;
    time += static_cast<double>(object.size) / std::max(1u, bandwidth);
  }
  return time * weight;
}

}  // namespace

qir::PassPipeline ZunaBackend::BuildQirPipeline() const {
  return MakeQirPipeline(options, MakeLayerFit());
}

std::unique_ptr<compiler::graphite::CostModel> ZunaBackend::MakeCostModel() const {
  return std::make_unique<CostModel>(options);
}

std::unique_ptr<quiren::SupportChecker> ZunaBackend::MakeSupportChecker(const qir::Graph& graph,
                                                                        bool keepReasons) const {
  return std::make_unique<SupportChecker>(options, graph, keepReasons, MakeLayerFit());
}

compiler::SupportOverview ZunaBackend::GetSupportOverview() const {
  return V1_X::GetOperationSupportTable(GetKind());
}

compiler::Task ZunaBackend::Compile(qir::Graph& graph, Device& device, std::ostream&,
                                    const compiler::ExecutionPlan&) {
  const std::optional<uint32_t> packId = GetConsistentAttr(graph, "packId");
  {
    const auto timer = StartTimer("QIR Pipeline", "Run QIR Pipeline");
    if (!RunQirPipeline(graph).ok) return nullptr;
  }
  const uint32_t numCores = CountCores(options, graph, packId.has_value());
  const std::unique_ptr<mlir::MLIRContext> context = MakeContext();
  const auto module = MakeFlows(*context, graph, options, numCores);
  if (!module) return nullptr;

  dla::IOOpndToTensorMap operands = dla::BuildIOOpndToTensorMap(graph);
  NumberBuffers(*module, graph.GetContext(), operands);
  std::vector<CmdStreamAssembler> cores(numCores);
  platforms::OpOriginMap origins;
  {
    const auto timer = StartTimer("Encode", "Encode Instructions");
    if (failed(EncodeModule(*module, cores, options.debugInfo ? &origins : nullptr))) {
      return nullptr;
    }
  }

  auto timer = StartTimer("GenMemoryMap", "Generate MemoryMap");
  const auto plan = PlanBuffers(*module, numCores);
  if (!plan) return nullptr;
  const auto mapping = compiler::CreateBufferMapping(
      {.options = options,
       .objects = plan->objects,
       .schedule = plan->order,
       .cost = [this](std::span<const compiler::ProposedObject> proposed,
                      uint32_t weight) { return GetMemoryCost(options, proposed, weight); },
       .alignment = 128,
       .mode = compiler::BufferMappingMode::kIntervalColoring});
  dla::MemoryMap map = compiler::BuildMemoryObjectTable(*mapping);
  timer.Stop();

  MemoryManager& manager = *device.GetDeviceMemoryManager();
  if (!AllocateAndFillStaticBuffers(plan->objects, map, manager)) return nullptr;
  std::vector<dla::CodeInfo> code;
  for (const CmdStreamAssembler& core : cores) {
    const std::vector<uint32_t>& words = core.Words();
    if (words.empty()) continue;
    dla::BindingList bindings;
    bindings.mBindings = core.Bindings();
    bindings.MakeAllPending();
    auto info = AddCode({reinterpret_cast<const uint8_t*>(words.data()), words.size() * 4},
                        std::move(bindings), graph.GetContext(), manager, map);
    if (!info) return nullptr;
    code.push_back(std::move(*info));
  }

  auto result = std::make_unique<dla::CompiledResult>(GetKind(), std::move(code), std::move(map),
                                                      std::move(operands));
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
