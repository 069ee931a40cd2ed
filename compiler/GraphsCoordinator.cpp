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

// Removes all entries that name a compiled result from a graph's inputs and outputs. An entry that
// is marked as unread names no result, and stays.
void RemoveEntriesOfResults(dla::IOMap& graphEntries) {
  const auto belongsToResult = [](const dla::IOEntry& entry) { return !entry.IsUnread(); };
  for (auto& entries : graphEntries.mInputMap.mData) std::erase_if(entries, belongsToResult);
  for (auto& entries : graphEntries.mOutputMap.mData) std::erase_if(entries, belongsToResult);
}

// Each input or output of a compiled result has an entry, which names the result by its position in
// the graph. Updates these entries after bridges have been inserted among the results.
void UpdateResultPositions(dla::CompiledGraph& graph) {
  for (uint32_t i = 0; i < graph.mCompiledResults.size(); ++i) {
    dla::SetIOMapResultIndex(*graph.mCompiledResults[i], /*index=*/i);
  }

  // `graph.mIOMap` has copies of the entries for inputs and outputs of the whole graph. Replace
  // them by copies of the updated entries.
  RemoveEntriesOfResults(graph.mIOMap);
  for (const auto& result : graph.mCompiledResults) {
    dla::MergeFrontendLinks(graph.mIOMap, result->mIOOpndToTensorMap);
  }
}

// Sets the declared element type of each memory object, `objDataType`, to the type that the object
// has in memory, `objRawDataType`. Call this after bridges have been inserted, which convert
// between the two types where that is necessary.
void DeclareStoredTypes(dla::CompiledGraph& graph) {
  for (const auto& result : graph.mCompiledResults) {
    for (dla::MemoryObject& object : result->mMemoryMap.mObjectMap) {
      object.objDataType = object.objRawDataType;
    }
  }
}

}  // namespace

bool NeedsNoConversions(qir::Module& module, dla::CompiledGraph& graph,
                        const CompilerOptions& options) {
  const auto bridges =
      BuildBridges(module, graph.mCompiledResults, !options.suppressInput, !options.suppressOutput);
  if (bridges && bridges->empty()) return true;
  LogError("Graph bridging is disabled, and the network doesn't run without");
  return false;
}

// Inserts a bridge wherever two compiled results of a graph store the same tensor in different
// layouts. A bridge is a compiled result that converts tensors. Also inserts bridges where a result
// and the caller store a tensor in different layouts, unless the options forbid that.
bool InsertConversions(qir::Module& module, dla::CompiledGraph& graph,
                       const CompilerOptions& options, Runtime& runtime) {
  // Build the bridges that are needed. Each is a small graph that converts tensors, and must still
  // be compiled.
  const auto bridges =
      BuildBridges(module, graph.mCompiledResults, !options.suppressInput, !options.suppressOutput);
  if (!bridges) return false;

  // Compile the bridges, and put them among the other results, in the order in which all must run.
  std::vector<std::unique_ptr<dla::CompiledResult>> compiledBridges;
  for (const Bridge& bridge : *bridges) {
    compiledBridges.push_back(CompileBridge(*bridge.graph, options, runtime));
    if (!compiledBridges.back()) return false;
  }
  InsertBridges(graph.mCompiledResults, std::span(*bridges), std::move(compiledBridges));

  // Inputs and outputs name a compiled result by its position in `graph`. The inserted bridges may
  // have changed these positions.
  UpdateResultPositions(graph);
  // The bridges convert element types where that is necessary. So each memory object can now be
  // declared with the type that it has in memory.
  DeclareStoredTypes(graph);
  return true;
}

}  // namespace quiren::compiler
