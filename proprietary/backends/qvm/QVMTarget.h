#pragma once

#include "compiler/Target.h"

namespace quiren::qvm {

// Compiles for the system's own interpreter, which every machine has. It runs control flow, state
// and the conversions between other targets.
class QVMTarget : public compiler::Target {
 public:
  explicit QVMTarget(const CompilerOptions& compilerOptions)
      : Target(compiler::TargetId::QVM, compilerOptions) {}

  std::vector<bool> GetSupportedOperations(const qir::Graph& graph) const override;
  std::vector<std::string> GetUnsupportedReasons(const qir::Graph& graph) const override;
  compiler::Task Compile(qir::Graph& graph, Device& device, std::ostream& report,
                         const compiler::ExecutionPlan& plan) override;
  qir::PassPipeline BuildQirPipeline() const override;
};

}  // namespace quiren::qvm
