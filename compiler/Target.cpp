#include "compiler/Target.h"

#include <cstring>

#include "common/Log.h"
#include "compiler/allocator/BufferMapping.h"
#include "compiler/graphite/CostModel.h"
#include "qir/LayerQueries.h"
#include "qir/SupportChecker.h"
#include "runtime/BufferAllocation.h"
#include "runtime/MemoryManager.h"

namespace quiren::compiler {

std::vector<bool> Target::GetSupportedOperations(const qir::Graph& graph) const {
  const auto checker = MakeSupportChecker(graph, /*keepReasons=*/false);
  checker->VisitGraph();
  std::vector<bool> verdicts = checker->GetVerdicts();
  if (kind_ == TargetId::ZUNA_3_0) return verdicts;
  auto verdict = verdicts.begin();
  for (const qir::Layer& layer : graph) {
    if (HasResizeParameter(graph.GetContext(), layer)) *verdict = false;
    ++verdict;
  }
  return verdicts;
}

std::vector<std::string> Target::GetUnsupportedReasons(const qir::Graph& graph) const {
  const auto checker = MakeSupportChecker(graph, /*keepReasons=*/true);
  checker->VisitGraph();
  return checker->GetMessages();
}

qir::PassPipeline Target::BuildQirPipeline() const {
  return {.name = fmt::format("{} QIR Passes", GetName()), .passes = {}};
}

std::unique_ptr<graphite::CostModel> Target::MakeCostModel() const { return nullptr; }

qir::PassRunResult Target::RunQirPipeline(qir::Graph& graph) const {
  qir::PassPipeline pipeline = BuildQirPipeline();
  qir::PassRunResult result = qir::PassManager::Run(pipeline, graph);
  if (!result.ok) LogError("Fail to run QIR pipeline of {}", GetName());
  return result;
}

uint64_t Target::WriteCode(MemoryManager& manager, const void* commands, uint64_t size) {
  const uint64_t handle =
      manager.Allocate(size, dla::BufferType::kCode, dla::MemoryAffinity::kDram, nullptr);
  if (handle == dla::kNoHandle) {
    LogError("Fail to allocate command buffer!");
  } else if (size != 0) {
    std::memcpy(manager.GetHostPtr(handle), commands, size);
  }
  return handle;
}

std::unique_ptr<dla::CompiledResult> Target::MakeResult(qir::Graph& graph, MemoryManager& manager,
                                                        const dla::ObjectDeclTable& objects,
                                                        dla::BindingList bindings,
                                                        uint64_t codeHandle,
                                                        uint32_t codeSize) const {
  AllocationResult allocation;
  for (const auto& [id, object] : objects) allocation.PlaceInOwnBuffer(id, object);
  auto map = dla::MemoryMap::Build(allocation.objects, std::move(allocation.buffers));
  if (!AllocateAndFillStaticBuffers(objects, map, manager)) return nullptr;

  const qir::Tensor* code = graph.GetContext().CreateTensor({qir::DataType::UInt8, {codeSize}});
  map.AddCodeObject(code->GetId(), codeSize, codeHandle);
  return std::make_unique<dla::CompiledResult>(kind_, std::move(bindings), std::move(map),
                                               dla::BuildIOOpndToTensorMap(graph), code->GetId());
}

}  // namespace quiren::compiler
