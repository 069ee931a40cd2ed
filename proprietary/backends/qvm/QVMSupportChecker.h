#pragma once

#include <memory>
#include <unordered_map>

#include "qir/SupportChecker.h"

namespace quiren::qvm {

// Decides which layers the QVM can run. It must have a node for the kind of layer, and the node
// must support the layer's shapes and types.
class QVMSupportChecker : public SupportChecker {
 public:
  QVMSupportChecker(const CompilerOptions& compilerOptions, const qir::Graph& graph)
      : SupportChecker("QVM", compilerOptions, graph) {}

  void VisitConcatLayer(const qir::ConcatLayer& layer) override;
  void VisitIfLayer(const qir::IfLayer& layer) override;
  void VisitWhileLayer(const qir::WhileLayer& layer) override;
  void VisitInitOnceLayer(const qir::InitOnceLayer& layer) override;
  void VisitUpdateInputLayer(const qir::UpdateInputLayer& layer) override;
  void VisitRequantizeLayer(const qir::RequantizeLayer& layer) override;
  void VisitCastLayer(const qir::CastLayer& layer) override;
  void VisitRelayoutLayer(const qir::RelayoutLayer& layer) override;
  void VisitIdentityLayer(const qir::IdentityLayer&) override { MarkSupported(); }
  void VisitOutputLayer(const qir::OutputLayer&) override { MarkSupported(); }

 private:
  // Rejects the layer unless the available targets can run all layers of its two graphs, and the
  // shapes of the inputs that these graphs use are known.
  void CheckSubgraphsSupported(const qir::ControlFlowBase& layer, Report& report);
  // Returns why the available targets can't run a graph that an If or While layer refers to. The
  // list is empty if they can.
  const std::vector<std::string>& CheckSubgraph(const qir::Graph& graph);

  // What CheckSubgraph has returned, by graph. Several layers can refer to the same graph, and its
  // If and While layers to further graphs. If each layer had them all checked again, the time could
  // double with each level. So the checkers of all these graphs share this table.
  using ReasonsByGraph = std::unordered_map<const qir::Graph*, std::vector<std::string>>;
  std::shared_ptr<ReasonsByGraph> checkedGraphs_ = std::make_shared<ReasonsByGraph>();
};

}  // namespace quiren::qvm
