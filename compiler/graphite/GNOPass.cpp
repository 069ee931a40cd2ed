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

std::vector<std::string> GetAgentNames(const CompilerOptions& options) {
  const auto given = options.parsed.Get<std::vector<std::string>>("gno");
  // An agent that is listed twice still works once: tiles that are cut again and again would soon
  // fill the memory.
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

bool GNOPass::TileAndFuse(qir::Graph& graph, const std::string& agentName) {
  const auto model = MakeCostModel(options_);
  const Tiler tiler(graph.GetContext());
  const auto agent = Agent::Create(agentName, {graph, tiler, options_, orders_, model.get()});
  if (!agent) {
    LogError("No match type of Agent: {}", agentName);
    return false;
  }
  agent->Run();
  Graphian(graph, tiler, isSupported_, nextBranch_).Run(agent->plans);
  return true;
}

}  // namespace quiren::compiler::graphite
