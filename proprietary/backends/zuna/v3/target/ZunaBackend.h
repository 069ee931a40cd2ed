#pragma once

#include "compiler/Target.h"

namespace quiren::zuna::V3_0 {

// Compiles a graph for ZUNA 3.0. The graph is converted to an MLIR module of layers, then to a
// module of operations for the accelerator's engines, and then to programs for its cores.
class ZunaBackend : public compiler::Target {
 public:
  using Target::Target;

  compiler::SupportOverview GetSupportOverview() const override;
  compiler::Task Compile(qir::Graph& graph, Device& device) override;
  qir::PassPipeline BuildQirPipeline() const override;
  std::unique_ptr<compiler::graphite::CostModel> MakeCostModel() const override;

 protected:
  std::unique_ptr<quiren::SupportChecker> MakeSupportChecker(
      const qir::Graph& graph) const override;
};

}  // namespace quiren::zuna::V3_0
