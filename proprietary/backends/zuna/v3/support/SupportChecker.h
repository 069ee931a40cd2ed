#pragma once

#include "proprietary/backends/zuna/v3/legalization/Legalize.h"
#include "qir/SupportChecker.h"

namespace quiren::zuna::V3_0 {

// Which layers ZUNA 3.0 runs. A yes is a promise: the compiler gives such a layer to the
// accelerator, and fails as a whole when that can't run it.
class SupportChecker : public quiren::SupportChecker {
 public:
  SupportChecker(const CompilerOptions& compilerOptions, const qir::Graph& checkedGraph,
                 LayerFit layerFit);

  // It also makes parts of resized pictures.
  void Visit(const qir::Layer& layer) override { GraphVisitor::Visit(layer); }
  void VisitLayer(const qir::Layer& layer) override;
  void VisitOutputLayer(const qir::OutputLayer&) override { MarkSupported(); }
  void VisitWaitLayer(const qir::WaitLayer&) override { MarkSupported(); }
  void VisitWakeLayer(const qir::WakeLayer&) override { MarkSupported(); }

 private:
  const LayerFit fit_;
  const BufferQuestions questions_;
};

}  // namespace quiren::zuna::V3_0
