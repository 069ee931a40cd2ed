#pragma once

#include "proprietary/backends/zuna/v1/support/LayerReport.h"

namespace quiren::zuna::V1_X {

// Which layers ZUNA 1.5, 1.7, 2.0 and 2.1 run. A yes is a promise: the compiler gives such a layer
// to the accelerator, and fails as a whole when that can't run it.
class ZunaSupportChecker : public SupportChecker {
 public:
  ZunaSupportChecker(compiler::TargetId::Kind target, const CompilerOptions& compilerOptions,
                     const qir::Graph& checkedGraph);

  void VisitLayer(const qir::Layer& layer) override;
  void VisitOutputLayer(const qir::OutputLayer&) override { MarkSupported(); }

 private:
  const CompileSettings settings_;
};

}  // namespace quiren::zuna::V1_X
