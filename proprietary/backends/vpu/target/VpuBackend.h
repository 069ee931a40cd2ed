#pragma once

#include "compiler/Target.h"

namespace quiren::vpu {

// The compiler for the vision DSP. The target's kind, VPU or VPU_FPU, tells whether to compile for
// a DSP with an FPU.
class VpuBackend : public compiler::Target {
 public:
  using Target::Target;

  compiler::Task Compile(qir::Graph& graph, Device& device) override;
  qir::PassPipeline BuildQirPipeline() const override;
  void DumpCommands(const dla::CompiledResult& result, Device& device) const override;

 private:
  std::unique_ptr<SupportChecker> MakeSupportChecker(const qir::Graph& graph) const override;
};

}  // namespace quiren::vpu
