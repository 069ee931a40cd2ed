#pragma once

#include "proprietary/backends/zuna/v1/ci/CommandInfo.h"
#include "qir/passes/Pass.h"

namespace quiren::zuna::V1_X::ci {

// Returns whether the layer adds constants to each channel, multiplies by constants, or does both.
// The command then reads them from tables, see AuxData.cpp. Otherwise it reads the second operand
// as a tensor.
bool IsConstantChannelWise(const qir::ChannelWiseBase& layer);

// Appends the commands that compute the layer. Returns false if it finds that no command can
// compute the layer. LowerLayer doesn't check everything: MakeTileLayerInfo later refuses a command
// whose input has too many rows, for example.
bool LowerLayer(qir::Layer& layer, CommandInfoList& list);

// Turns a legalised graph into a list of commands. These refer to the graph's layers and tensors,
// so the graph must outlive them.
struct LowerQirToCommandInfoPass : qir::Pass {
  explicit LowerQirToCommandInfoPass(compiler::TargetId::Kind target) : commands(target) {}
  bool ProvidesResult() const override { return true; }
  bool Run(qir::Graph& graph) override;

  CommandInfoList commands;
};

}  // namespace quiren::zuna::V1_X::ci
