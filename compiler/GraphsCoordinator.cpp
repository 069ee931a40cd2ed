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
  const CompileStatus status = job.Finish();
  if (status == CompileStatus::kSuccess) return job.TakeResult();

  if (status == CompileStatus::kOutOfMemory) {
    LogError("Fail to map buffers for GraphsCoordinator target. ({})", TargetId::KindName(target));
  } else {
    LogError("Fail to emit native code with GraphsCoordinator target ({})",
             TargetId::KindName(target));
    LogError("Fail Reason: {}", report.str());
  }
  return nullptr;
}

// Rebuilds the graph's lists of inputs and outputs after conversions were inserted among its
// compiled results. The lists name the result that uses an input or output by the result's
// position, and these positions have changed. Also updates the element types of memory objects.
void RebuildIOMap(dla::CompiledGraph& graph) {
  // Remove the old entries, but keep those of inputs that no result reads: they name no result.
  for (dla::IOMapData* map : {&graph.mIOMap.mInputMap, &graph.mIOMap.mOutputMap}) {
    for (std::vector<dla::IOEntry>& entries : map->mData) {
      std::erase_if(entries, [](const dla::IOEntry& entry) { return !entry.IsUnread(); });
    }
  }

  // Add new entries, from the lists that each result has of its own inputs and outputs.
  uint32_t index = 0;
  for (const auto& result : graph.mCompiledResults) {
    dla::SetIOMapResultIndex(*result, index++);
    dla::MergeFrontendLinks(graph.mIOMap, result->mIOOpndToTensorMap);
    // Where an element type has to change, one of the inserted conversions does that. So declare
    // each object with the element type that it has in memory.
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

// Compares how the compiled results of a graph, and the caller, store the tensors that they pass
// on. Where both sides differ, inserts a result that converts the tensor, unless the options forbid
// that.
bool InsertConversions(qir::Module& module, dla::CompiledGraph& graph,
                       const CompilerOptions& options, Runtime& runtime) {
  // A bridge is a small graph that converts tensors. Compile each, and put it among the results.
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
