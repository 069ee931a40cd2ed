#pragma once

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
  void CheckSubgraphsSupported(const qir::ControlFlowBase& layer, Report& report) const;
};

}  // namespace quiren::qvm
