#pragma once

#include "compiler/Target.h"

namespace quiren::gpu {

// Compiles networks for the GPU. The ArmNN wrapper library runs the network once, and the
// command-list library records the GPU's commands. The recording is the compiled network.
class GPUTarget : public compiler::Target {
 public:
  explicit GPUTarget(const CompilerOptions& compilerOptions)
      : Target(compiler::TargetId::GPU, compilerOptions) {}

  compiler::Task Compile(qir::Graph& graph, Device& device) override;

 private:
  std::unique_ptr<SupportChecker> MakeSupportChecker(const qir::Graph& graph) const override;
};

}  // namespace quiren::gpu
