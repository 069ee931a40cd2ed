#pragma once

#include "compiler/CompilerOptions.h"
#include "compiler/graphite/Orders.h"
#include "qir/passes/Pass.h"
#include "qir/passes/SupportQuery.h"

namespace quiren::compiler::graphite {

// Returns the names of the agents that a compilation uses: those that the option --gno lists. If it
// lists none, `optimizeForBandwidth` chooses the agent NDF. Without `optimizeForBandwidth`, the
// agent SMP is used if ZUNA has several cores and the optimisation level is 3. Otherwise there is
// no agent.
std::vector<std::string> GetAgentNames(const CompilerOptions& options);

// Lets agents cut a graph into tiles. They work one after the other: each plans on the graph that
// the one before has made.
class GNOPass : public qir::Pass {
 public:
  // `isSupported` is asked before the layers of a supernode are replaced by new ones. If it returns
  // false, the supernode stays as it is.
  explicit GNOPass(const CompilerOptions& options, qir::SupportQuery isSupported = {},
                   Orders orders = {})
      : options_(options), isSupported_(std::move(isSupported)), orders_(std::move(orders)) {}
  bool Run(qir::Graph& graph) override;

 protected:
  // Lets one agent plan, and changes the graph accordingly. Returns false, and logs an error, if
  // there is no agent of this name.
  virtual bool TileAndFuse(qir::Graph& graph, const std::string& agentName);

 private:
  const CompilerOptions& options_;
  const qir::SupportQuery isSupported_;
  const Orders orders_;
  int64_t nextBranch_ = 0;  // number of the next tile; goes on through all graphs of a network
};

}  // namespace quiren::compiler::graphite
