#pragma once

#include "compiler/CompilerOptions.h"
#include "compiler/graphite/Orders.h"
#include "qir/passes/Pass.h"
#include "qir/passes/SupportQuery.h"

namespace quiren::compiler::graphite {

// Who makes plans: those that --gno names, or one for less traffic or several cores. They work one
// after another, each on what the one before has made of the graph.
std::vector<std::string> GetAgentNames(const CompilerOptions& options);

// Lets agents cut a graph into tiles.
class GNOPass : public qir::Pass {
 public:
  // Only what `isSupported` takes gets into the graph.
  explicit GNOPass(const CompilerOptions& options, qir::SupportQuery isSupported = {},
                   Orders orders = {})
      : options_(options), isSupported_(std::move(isSupported)), orders_(std::move(orders)) {}
  bool Run(qir::Graph& graph) override;

 protected:
  // False, and an ERROR line, when there is no agent of this name.
  virtual bool TileAndFuse(qir::Graph& graph, const std::string& agentName);

 private:
  const CompilerOptions& options_;
  const qir::SupportQuery isSupported_;
  const Orders orders_;
  int64_t nextBranch_ = 0;  // tiles are numbered through all graphs of a network
};

}  // namespace quiren::compiler::graphite
