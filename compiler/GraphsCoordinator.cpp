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

// Removes the entries of compiled results from a graph's inputs and outputs. Entries that are
// marked as unread stay there.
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

// Declares each memory object of a graph with the element type that it has in memory. Called after
// bridges have been inserted, which change element types where that is necessary.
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

// Compares how the compiled results of a graph, and the caller, store the tensors that they pass
// on. Where both sides differ, inserts a bridge: a result that converts the tensor. The options can
// forbid that for the caller's tensors.
bool InsertConversions(qir::Module& module, dla::CompiledGraph& graph,
                       const CompilerOptions& options, Runtime& runtime) {
  // Find out which bridges are needed. Each is a small graph at first.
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

  // The results have new positions now. And since bridges change element types where necessary,
  // each tensor can be declared with the type that it has in memory.
  UpdateResultPositions(graph);
  DeclareStoredTypes(graph);
  return true;
}

}  // namespace quiren::compiler
