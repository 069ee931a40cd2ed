#pragma once

#include "compiler/Target.h"

namespace quiren::vpu {

// Compiles for the vision DSP, with or without an FPU: passes over the graph, then one command a
// layer.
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
