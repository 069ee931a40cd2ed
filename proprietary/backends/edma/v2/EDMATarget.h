#pragma once

#include "compiler/Target.h"

namespace quiren::edma::V2_0 {

// Compiles for the copy engine EDMA 2.x, which only converts tensors: from one layout in memory to
// another, and from half to single precision or back.
class EDMATarget : public compiler::Target {
 public:
  using Target::Target;

  compiler::Task Compile(qir::Graph& graph, Device& device) override;
  qir::PassPipeline BuildQirPipeline() const override;
  void DumpCommands(const dla::CompiledResult& result, Device& device) const override;

 protected:
  // The checker rejects every layer. The compiler inserts conversions itself and doesn't ask
  // whether they are supported.
  std::unique_ptr<SupportChecker> MakeSupportChecker(const qir::Graph& graph) const override;
};

}  // namespace quiren::edma::V2_0
