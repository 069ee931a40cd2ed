#pragma once

#include "compiler/Target.h"

namespace quiren::edma::V3_0 {

// Compiles for the copy engine EDMA 3.0. It converts tensors between the layouts of other targets,
// and runs layers that mostly move data, such as slices and casts.
class EDMATarget : public compiler::Target {
 public:
  using Target::Target;

  compiler::Task Compile(qir::Graph& graph, Device& device) override;
  qir::PassPipeline BuildQirPipeline() const override;

 protected:
  std::unique_ptr<SupportChecker> MakeSupportChecker(const qir::Graph& graph) const override;
};

}  // namespace quiren::edma::V3_0
