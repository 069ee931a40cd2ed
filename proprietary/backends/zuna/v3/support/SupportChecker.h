#pragma once

#include "proprietary/backends/zuna/v3/legalization/Legalize.h"
#include "qir/SupportChecker.h"

namespace quiren::zuna::V3_0 {

// Tells which layers ZUNA 3.0 can run. The compiler relies on that: if a layer is accepted here but
// can't be compiled later, the whole compilation fails.
class SupportChecker : public quiren::SupportChecker {
 public:
  SupportChecker(const CompilerOptions& compilerOptions, const qir::Graph& checkedGraph,
                 LayerFit layerFit);

  // Visits the layer without the check in the base class's Visit. That check rejects resizes that
  // compute only a part of the resized image, but this backend supports such resizes.
  void Visit(const qir::Layer& layer) override { GraphVisitor::Visit(layer); }
  void VisitLayer(const qir::Layer& layer) override;
  void VisitOutputLayer(const qir::OutputLayer&) override { MarkSupported(); }
  void VisitWaitLayer(const qir::WaitLayer&) override { MarkSupported(); }
  void VisitWakeLayer(const qir::WakeLayer&) override { MarkSupported(); }

 private:
  const LayerFit tryToCompile_;
};

}  // namespace quiren::zuna::V3_0
