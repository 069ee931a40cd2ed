#pragma once

#include "compiler/Target.h"

namespace quiren::edma::V2_0 {

// Compiles conversions, and nothing else, for the copy engine EDMA 2.x. Its commands get their
// addresses when the driver has placed everything.
class EDMATarget : public compiler::Target {
 public:
  using Target::Target;

  compiler::Task Compile(qir::Graph& graph, Device& device) override;
  qir::PassPipeline BuildQirPipeline() const override;
  void DumpCommands(const dla::CompiledResult& result, Device& device) const override;

 protected:
  // Takes no layer of a network: conversions come without being asked for.
  std::unique_ptr<SupportChecker> MakeSupportChecker(const qir::Graph& graph) const override;
};

}  // namespace quiren::edma::V2_0
