#pragma once

#include "compiler/Target.h"

namespace quiren::edma::V3_0 {

// Compiles for EDMA 3.0, which converts tensors between other targets, and runs slices, casts and
// the like on its own.
class EDMATarget : public compiler::Target {
 public:
  using Target::Target;

  compiler::Task Compile(qir::Graph& graph, Device& device) override;
  qir::PassPipeline BuildQirPipeline() const override;

 protected:
  std::unique_ptr<SupportChecker> MakeSupportChecker(const qir::Graph& graph) const override;
};

}  // namespace quiren::edma::V3_0
