#pragma once

#include "qir/SupportChecker.h"

namespace quiren::qvm {

// The layers that the interpreter has a node for, in the shapes and types that the node can take.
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
  void CheckSubgraphsSupported(const qir::ControlFlowBase& layer, Report& report) const;
};

}  // namespace quiren::qvm
