#pragma once

#include "compiler/graphite/Agent.h"
#include "compiler/graphite/GNOPass.h"

namespace quiren::zuna::V1_X {

// Cuts the layers of a graph into tiles. The graph is the part of a network that the compiler gives
// to ZUNA 1.5, 1.7 or 2.0.
class GNOPass : public compiler::graphite::GNOPass {
 public:
  GNOPass(compiler::TargetId::Kind target, const CompilerOptions& options);

 protected:
  // Returns nullptr if there is no agent of this name.
  virtual std::unique_ptr<compiler::graphite::Agent> MakeAgent(
      const std::string& name, const compiler::graphite::Agent::Surroundings& surroundings) const;

 private:
  bool TileAndFuse(qir::Graph& graph, const std::string& agentName) override;

  const compiler::TargetId::Kind target_;
  const CompilerOptions& options_;
};

}  // namespace quiren::zuna::V1_X
