#include "compiler/planner/ExecutionPlanner.h"

#include "compiler/planner/GraphPartitioner.h"
#include "qir/Graph.h"

namespace quiren::compiler {

ExecutionPlan FindExecutionPlan(qir::Module& module, const TargetList& targets,
                                const qir::ExecutionHintMap& hints) {
  ExecutionPlan plan;
  // PartitionGraph adds the graphs of the steps behind these.
  const size_t numGraphs = module.graphs.size();

  // For the graphs of branches and loops, the target of the first If or While layer that refers to
  // each.
  std::unordered_map<const qir::Graph*, TargetId::Kind> callers;
  for (size_t i = 0; i < numGraphs; ++i) {
    qir::Graph& graph = *module.graphs[i];
    const auto caller = callers.find(&graph);
    const bool allowsAnyTarget = caller == callers.end() || caller->second == TargetId::QVM;
    std::vector<const Target*> allowed;
    for (const auto& target : targets) {
      if (allowsAnyTarget || target->GetKind() == caller->second) allowed.push_back(target.get());
    }

    plan.steps.push_back(PartitionGraph(graph, allowed, hints));
    if (plan.steps.back().empty()) {
      plan.steps.clear();
      return plan;
    }
    for (const ExecutionStep& step : plan.steps.back()) {
      for (const qir::Layer& layer : *step.subgraph) {
        if (const auto* control = layer.As<qir::ControlFlowBase>()) {
          callers.emplace(control->subgraphs.first.Get(), step.target);
          callers.emplace(control->subgraphs.second.Get(), step.target);
        }
      }
    }
  }
  return plan;
}

}  // namespace quiren::compiler
