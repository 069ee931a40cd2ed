#pragma once

#include "compiler/Target.h"

namespace quiren::zuna::V1_X {

// Compiles for ZUNA 1.5 to 2.1. Passes over the graph make commands of it, further passes plan
// these, and they are encoded. They get their addresses when memory is allocated.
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
