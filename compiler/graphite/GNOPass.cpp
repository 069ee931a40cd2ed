#include "compiler/graphite/GNOPass.h"

#include "common/Log.h"
#include "compiler/TargetRegistry.h"
#include "compiler/graphite/Agent.h"
#include "compiler/graphite/Graphian.h"
#include "qir/passes/LayerOrder.h"

namespace quiren::compiler::graphite {
namespace {

// Returns the cost model of the first ZUNA target that has one, or nullptr.
std::unique_ptr<CostModel> MakeCostModel(const CompilerOptions& options) {
  for (const TargetId::Kind kind : options.targets) {
    if (kind < TargetId::ZUNA_1_0) continue;
    const auto target = TargetRegistry::Get().CreateTarget(options, kind);
    if (auto model = target ? target->MakeCostModel() : nullptr) return model;
    LogWarning("No match type of target Engine: {}", TargetId::KindName(kind));
  }
  return nullptr;
}

}  // namespace

// Returns the names of the agents that cut this compilation's graphs into tiles: those that the
// option "gno" lists, or else at most one, which follows from other options.
std::vector<std::string> GetAgentNames(const CompilerOptions& options) {
  const auto given = options.parsed.Get<std::vector<std::string>>("gno");

  // An agent that is listed several times works only once. It would cut the tiles of its first run
  // again each time, and soon there would be more layers than the memory can hold.
  std::vector<std::string> names;
  for (const std::string& name : given.value_or(std::vector<std::string>())) {
    if (!llvm::is_contained(names, name)) names.push_back(name);
  }
  if (!names.empty()) return names;
  if (options.optimizeForBandwidth) return {"NDF"};
  if (options.optimizationLevel == 3 && options.zunaCores >= 2) return {"SMP"};
  return {};
}

bool GNOPass::Run(qir::Graph& graph) {
  if (!CheckLayerOrder(graph)) return false;
  return llvm::all_of(GetAgentNames(options_),
                      [&](const std::string& name) { return TileAndFuse(graph, name); });
}

// Lets one agent plan which layers to compute in tiles, and then changes the graph accordingly.
// Each agent has another purpose, such as the use of several cores.
bool GNOPass::TileAndFuse(qir::Graph& graph, const std::string& agentName) {
  const auto model = MakeCostModel(options_);
  const Tiler tiler(graph.GetContext());
  const auto agent = Agent::Create(agentName, {graph, tiler, options_, orders_, model.get()});
  if (!agent) {
    LogError("No match type of Agent: {}", agentName);
    return false;
  }

  // The agent only makes plans. Graphian carries them out.
  agent->Run();
  Graphian(graph, tiler, isSupported_, nextBranch_).Run(agent->plans);
  return true;
}

}  // namespace quiren::compiler::graphite
