#pragma once

#include "compiler/Target.h"

namespace quiren::gpu {

// Compiles for the GPU without knowing its commands: the ArmNN wrapper runs the graph once, and the
// command-list library records what it does.
class GPUTarget : public compiler::Target {
 public:
  explicit GPUTarget(const CompilerOptions& compilerOptions)
      : Target(compiler::TargetId::GPU, compilerOptions) {}

  compiler::Task Compile(qir::Graph& graph, Device& device) override;

 private:
  std::unique_ptr<SupportChecker> MakeSupportChecker(const qir::Graph& graph) const override;
};

}  // namespace quiren::gpu
