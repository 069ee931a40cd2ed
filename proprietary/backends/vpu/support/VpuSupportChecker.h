#pragma once

#include "common/TargetId.h"
#include "proprietary/backends/vpu/LocalMemory.h"
#include "qir/SupportChecker.h"

namespace quiren::vpu {

// Tells which layers the vision DSP can run. The planner relies on it: if a layer is supported but
// has no command, the compilation fails.
class VpuSupportChecker : public SupportChecker {
 public:
  VpuSupportChecker(compiler::TargetId::Kind target, const CompilerOptions& compilerOptions,
                    const qir::Graph& checkedGraph);

  void VisitLayer(const qir::Layer& layer) override;
  void VisitOutputLayer(const qir::OutputLayer&) override { MarkSupported(); }

 private:
  const bool hasFpu_;
  const LocalMemory memory_;
};

}  // namespace quiren::vpu
