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

  // Unlike other backends, this one can also compute only a part of a resized image. The base class
  // rejects such layers.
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
