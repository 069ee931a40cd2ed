#pragma once

#include "compiler/Target.h"

namespace quiren::qvm {

// Compiles for the QVM, the system's own interpreter, which runs on the CPU of every machine. It
// carries out control flow, updates the state that a network keeps from one inference to the next,
// and converts tensors between other targets.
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
