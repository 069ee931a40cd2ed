#include "compiler/GraphsCoordinator.h"

#include <sstream>

#include "common/Log.h"
#include "compiler/Bridges.h"

namespace quiren::compiler {
namespace {

// Compiles a graph that converts tensors. Returns nullptr and logs why if that fails.
std::unique_ptr<dla::CompiledResult> CompileBridge(qir::Graph& graph,
                                                   const CompilerOptions& options,
                                                   Runtime& runtime) {
  std::ostringstream report;
  const TargetId::Kind target = ChooseBridgeTarget(options, graph);
  CompileJob job({options, runtime, report}, {.stepId = 0, .subgraph = &graph, .target = target});
  switch (job.Finish()) {
    case CompileStatus::kSuccess:
      break;
    case CompileStatus::kOutOfMemory:
      LogError("Fail to map buffers for GraphsCoordinator target. ({})",
               TargetId::KindName(target));
      break;
    default:
      LogError("Fail to emit native code with GraphsCoordinator target ({})",
               TargetId::KindName(target));
      LogError("Fail Reason: {}", report.str());
  }
  return job.TakeResult();
}

// Rebuilds the list of the graph's inputs and outputs, which names results by their position: that
// has changed, and conversions may read the inputs and write the outputs now.
void RebuildIOMap(dla::CompiledGraph& graph) {
  for (dla::IOMapData* map : {&graph.mIOMap.mInputMap, &graph.mIOMap.mOutputMap}) {
    for (std::vector<dla::IOEntry>& entries : map->mData) {
      std::erase_if(entries, [](const dla::IOEntry& entry) { return !entry.IsUnread(); });
    }
  }

  uint32_t index = 0;
  for (const auto& result : graph.mCompiledResults) {
    dla::SetIOMapResultIndex(*result, index++);
    dla::MergeFrontendLinks(graph.mIOMap, result->mIOOpndToTensorMap);
    // Where writer and reader need different element types, there is a conversion between them now.
    // So every result accesses its objects in the type that they have in memory.
    for (dla::MemoryObject& object : result->mMemoryMap.mObjectMap) {
      object.objDataType = object.objRawDataType;
    }
  }
}

}  // namespace

bool NeedsNoBridges(qir::Module& module, dla::CompiledGraph& graph,
                    const CompilerOptions& options) {
  const auto bridges =
      BuildBridges(module, graph.mCompiledResults, !options.suppressInput, !options.suppressOutput);
  if (bridges && bridges->empty()) return true;
  LogError("Graph bridging is disabled, and the network doesn't run without");
  return false;
}

bool InsertConversions(qir::Module& module, dla::CompiledGraph& graph,
                       const CompilerOptions& options, Runtime& runtime) {
  const auto bridges =
      BuildBridges(module, graph.mCompiledResults, !options.suppressInput, !options.suppressOutput);
  if (!bridges) return false;
  std::vector<std::unique_ptr<dla::CompiledResult>> converters;
  for (const Bridge& bridge : *bridges) {
    converters.push_back(CompileBridge(*bridge.graph, options, runtime));
    if (!converters.back()) return false;
  }
  InsertBridges<std::unique_ptr<dla::CompiledResult>>(graph.mCompiledResults, *bridges,
                                                      std::move(converters));
  RebuildIOMap(graph);
  return true;
}

}  // namespace quiren::compiler
