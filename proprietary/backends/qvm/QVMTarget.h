#pragma once

#include "compiler/Target.h"

namespace quiren::qvm {

// Compiles for the system's own interpreter, which every machine has. It runs control flow, state
// and the conversions between other targets.
class QVMTarget : public compiler::Target {
 public:
  explicit QVMTarget(const CompilerOptions& compilerOptions)
      : Target(compiler::TargetId::QVM, compilerOptions) {}

  compiler::Task Compile(qir::Graph& graph, Device& device) override;
  qir::PassPipeline BuildQirPipeline() const override;

 private:
  std::unique_ptr<SupportChecker> MakeSupportChecker(const qir::Graph& graph) const override;
};

}  // namespace quiren::qvm
