#pragma once

#include "compiler/Target.h"

namespace quiren::img {

// Compiles networks for the GPU with its vendor's library, libIMGDNN.so.
class IMGTarget : public compiler::Target {
 public:
  explicit IMGTarget(const CompilerOptions& compilerOptions)
      : Target(compiler::TargetId::IMG, compilerOptions) {}

  compiler::Task Compile(qir::Graph& graph, Device& device) override;

 private:
  std::unique_ptr<SupportChecker> MakeSupportChecker(const qir::Graph& graph) const override;
};

}  // namespace quiren::img
