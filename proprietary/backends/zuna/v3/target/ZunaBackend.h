#pragma once

#include <mlir/IR/MLIRContext.h>

#include "compiler/Target.h"
#include "proprietary/backends/zuna/v3/legalization/LayerFit.h"

namespace quiren::zuna::V3_0 {

// Compiles for ZUNA 3.0: a graph becomes a module of layers, then of engines in flows, and these
// become a program for each core.
class ZunaBackend : public compiler::Target {
 public:
  using Target::Target;

  compiler::SupportOverview GetSupportOverview() const override;
  compiler::Task Compile(qir::Graph& graph, Device& device, std::ostream& report,
                         const compiler::ExecutionPlan& plan) override;
  qir::PassPipeline BuildQirPipeline() const override;
  std::unique_ptr<compiler::graphite::CostModel> MakeCostModel() const override;

 protected:
  std::unique_ptr<quiren::SupportChecker> MakeSupportChecker(const qir::Graph& graph,
                                                             bool keepReasons) const override;

 private:
  // Trials whose answers stay for all compilations of the process.
  LayerFit MakeLayerFit() const;

  // Made for the first trial, and shared with trials, which may outlive the target. The next
  // compilation goes on with it, and frees it: much of what it needs is there already, and no
  // context gives back what has been put into it.
  using Context = std::unique_ptr<mlir::MLIRContext>;
  const std::shared_ptr<Context> context_ = std::make_shared<Context>();
};

}  // namespace quiren::zuna::V3_0
