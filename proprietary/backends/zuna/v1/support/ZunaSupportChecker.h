#pragma once

#include "proprietary/backends/zuna/v1/support/LayerReport.h"

namespace quiren::zuna::V1_X {

// Finds out which layers ZUNA 1.5, 1.7, 2.0 and 2.1 support. The compiler relies on it: if a
// supported layer can't be compiled for the accelerator after all, the whole compilation fails.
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
