#pragma once

#include "compiler/graphite/Agent.h"
#include "compiler/graphite/GNOPass.h"

namespace quiren::zuna::V1_X {

// Cuts the graph that ZUNA 1.5, 1.7 or 2.0 gets into tiles.
class GNOPass : public compiler::graphite::GNOPass {
 public:
  GNOPass(compiler::TargetId::Kind target, const CompilerOptions& options);

 protected:
  virtual std::unique_ptr<compiler::graphite::Agent> MakeAgent(
      const std::string& name, const compiler::graphite::Agent::Surroundings& surroundings) const;

 private:
  bool TileAndFuse(qir::Graph& graph, const std::string& agentName) override;

  const compiler::TargetId::Kind target_;
  const CompilerOptions& options_;
};

}  // namespace quiren::zuna::V1_X
