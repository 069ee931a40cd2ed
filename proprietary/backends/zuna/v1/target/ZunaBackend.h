#pragma once

#include "compiler/Target.h"

namespace quiren::zuna::V1_X {

// Compiles a graph for ZUNA 1.5 to 2.1. First, passes over the graph turn it into commands. Then
// further passes plan these commands, and an encoder writes them as the accelerator reads them. The
// commands get the addresses of their tensors when memory is allocated.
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
