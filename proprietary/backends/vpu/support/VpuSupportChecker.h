#pragma once

#include "common/TargetId.h"
#include "proprietary/backends/vpu/LocalMemory.h"
#include "qir/SupportChecker.h"

namespace quiren::vpu {

// Which layers the vision DSP runs. A yes is a promise: the compiler gives such a layer to the DSP,
// and fails as a whole when there is no command for it.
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
