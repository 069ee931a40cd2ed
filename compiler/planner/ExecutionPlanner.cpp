#include "compiler/planner/ExecutionPlanner.h"

#include "compiler/planner/GraphPartitioner.h"
#include "qir/Graph.h"

namespace quiren::compiler {

namespace {

// By graph: the target of the first If or While layer that refers to it.
using CallerTargets = std::unordered_map<const qir::Graph*, TargetId::Kind>;

// Returns the targets that may run the layers of `graph`. Normally, these are all `targets`. But if
// `callers` has a target for the graph, and it isn't the QVM, only that target may run the layers.
std::vector<const Target*> GetAllowedTargets(const TargetList& targets, const qir::Graph& graph,
                                             const CallerTargets& callers) {
  const auto caller = callers.find(&graph);
  const bool allowsAnyTarget = caller == callers.end() || caller->second == TargetId::QVM;
  std::vector<const Target*> allowed;
  for (const auto& target : targets) {
    if (allowsAnyTarget || target->GetKind() == caller->second) allowed.push_back(target.get());
  }
  return allowed;
}

// Stores the step's target in `callers` for each graph that an If or While layer of the step refers
// to, such as the body of a loop. A graph that has a target there already keeps it.
void AddCallers(const ExecutionStep& step, CallerTargets& callers) {
  for (const qir::Layer& layer : *step.subgraph) {
    const auto* control = layer.As<qir::ControlFlowBase>();
    if (!control) continue;
    callers.emplace(control->subgraphs.first.Get(), step.target);
    callers.emplace(control->subgraphs.second.Get(), step.target);
  }
}

}  // namespace

// Plans one graph after the other. The first one is the network itself. The others are the branches
// of If layers and the conditions and bodies of While layers.
ExecutionPlan FindExecutionPlan(qir::Module& module, const TargetList& targets,
                                const qir::ExecutionHintMap& hints) {
  ExecutionPlan plan;
  // PartitionGraph cuts a graph into steps, and adds a new graph to the module for each step. Only
  // the graphs that are there before must be planned, so count them now.
  const size_t numGraphs = module.graphs.size();

  // For each graph that an If or While layer refers to: the layer's target.
  CallerTargets callers;
  for (size_t i = 0; i < numGraphs; ++i) {
    qir::Graph& graph = *module.graphs[i];

    // If an If or While layer of an earlier graph refers to this one, only that layer's target is
    // allowed, unless it is the QVM.
    const std::vector<const Target*> allowed = GetAllowedTargets(targets, graph, callers);

    // Cut the graph into steps. There are none if that isn't possible, for instance because
    // there is a layer that no target can run.
    plan.steps.push_back(PartitionGraph(graph, allowed, hints));
    if (plan.steps.back().empty()) {
      plan.steps.clear();
      return plan;
    }

    // An If or While layer of this graph runs other graphs, such as the body of a loop. For each of
    // these graphs, store the layer's target in `callers`, where GetAllowedTargets looks it up.
    for (const ExecutionStep& step : plan.steps.back()) AddCallers(step, callers);
  }
  return plan;
}

}  // namespace quiren::compiler
