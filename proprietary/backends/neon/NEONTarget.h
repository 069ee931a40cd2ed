#pragma once

#include "compiler/Target.h"

namespace quiren::neon {

struct NeonDriverLibrary;

// Compiles networks for the CPU's vector unit, NEON. The result is a command buffer with operations
// that the driver library runs.
class NEONTarget : public compiler::Target {
 public:
  NEONTarget(const CompilerOptions& compilerOptions, const NeonDriverLibrary& library)
      : Target(compiler::TargetId::NEON, compilerOptions), library_(library) {}

  compiler::Task Compile(qir::Graph& graph, Device& device) override;

 private:
  std::unique_ptr<SupportChecker> MakeSupportChecker(const qir::Graph& graph) const override;

  const NeonDriverLibrary& library_;
};

}  // namespace quiren::neon
