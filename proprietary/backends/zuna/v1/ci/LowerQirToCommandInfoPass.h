#pragma once

#include "proprietary/backends/zuna/v1/ci/CommandInfo.h"
#include "qir/passes/Pass.h"

namespace quiren::zuna::V1_X::ci {

// Whether an operand is one of the command's constants, in place of a tensor that it reads:
// additions of a constant, multiplications with one, and both at once.
bool IsConstantChannelWise(const qir::ChannelWiseBase& layer);

// Appends the commands that compute the layer. False for layers that no command can, and then there
// may be some of them in the list.
bool LowerLayer(qir::Layer& layer, CommandInfoList& list);

// Turns a legalised graph into its commands. The graph stays as it is: commands refer to it.
struct LowerQirToCommandInfoPass : qir::Pass {
  explicit LowerQirToCommandInfoPass(compiler::TargetId::Kind target) : commands(target) {}
  bool ProvidesResult() const override { return true; }
  bool Run(qir::Graph& graph) override;

  CommandInfoList commands;
};

}  // namespace quiren::zuna::V1_X::ci
