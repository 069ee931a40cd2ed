#pragma once

#include "compiler/Target.h"

namespace quiren::zuna::V1_X {

// Compiles for ZUNA 1.5 to 2.1: passes over the graph, passes over its commands, and records that
// get their addresses when the driver has placed everything.
class ZunaBackend : public compiler::Target {
 public:
  using Target::Target;

  compiler::SupportOverview GetSupportOverview() const override;
  compiler::Task Compile(qir::Graph& graph, Device& device) override;
  qir::PassPipeline BuildQirPipeline() const override;
  std::unique_ptr<compiler::graphite::CostModel> MakeCostModel() const override;

 protected:
  std::unique_ptr<SupportChecker> MakeSupportChecker(const qir::Graph& graph) const override;
};

}  // namespace quiren::zuna::V1_X
