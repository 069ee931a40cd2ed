#include "proprietary/backends/zuna/v1/graphite/GNOPass.h"

#include "common/Log.h"
#include "compiler/graphite/Graphian.h"
#include "proprietary/backends/zuna/v1/graphite/AgentsV1.h"
#include "proprietary/backends/zuna/v1/graphite/CostModelV1.h"
#include "proprietary/backends/zuna/v1/graphite/TilerV1.h"
#include "proprietary/backends/zuna/v1/tiling/TilingApi.h"

namespace quiren::zuna::V1_X {
namespace {

constexpr uint32_t kChipBandwidth = 20'480;  // MB/s, that of memory on the chip

// Returns whether the accelerator can pad like this. The padding of a transposed convolution may
// have at most one row or column more at the end than at the start.
bool IsPaddingSupported(const qir::Layer& layer) {
  if (!layer.Is<qir::TransposeConv2DLayer, qir::TransposeConv2DVariant>()) return true;
  const NNPadding& padding = layer.As<qir::Conv2DBase>()->padding;
  return padding.top + 1 >= padding.bottom && padding.left + 1 >= padding.right;
}

// Returns whether each layer has tiles that fit the accelerator's buffers, and a supported padding.
bool CanComputeAll(const qir::Graph& layers, compiler::TargetId::Kind target,
                   const CompilerOptions& options) {
  return llvm::all_of(layers, [&](const qir::Layer& layer) {
    return IsPaddingSupported(layer) && TilingApiQuery(target, options, layer);
  });
}

// Creates the layer that copies the input of a tile. The accelerator can often do without the copy
// if it is a LoadLayer: see LoadElimination.
qir::Tensor* CutWithLoad(qir::GraphBuilder& builder, qir::Tensor* source,
                         const graphite::Box& part) {
  qir::Shape shape = source->shape;
  shape.SetDimensions({part[0].size, part[1].size, part[2].size, part[3].size});
  const NNTesseract offset{part[0].begin, part[1].begin, part[2].begin, part[3].begin};
  return builder
      .Create<qir::LoadLayer>(shape, source, NNTesseract{offset}, NNMultiplier{},
                              /*volatility=*/false)
      ->GetOutput();
}

// Replaces the layers of each plan by copies that compute one tile each. Leaves out a plan if the
// accelerator can't compute these copies.
void ReplaceByTiles(qir::Graph& graph, const Tiler& tiler,
                    llvm::ArrayRef<graphite::TiledSuperNode> plans, compiler::TargetId::Kind target,
                    const CompilerOptions& options) {
  // Returns whether the accelerator can compute `newLayers`, which would replace the layers of a
  // plan.
  const qir::SupportQuery mayReplace = [&](llvm::ArrayRef<const qir::Layer*> /*oldLayers*/,
                                           const qir::Graph& newLayers) {
    return CanComputeAll(newLayers, target, options);
  };
  int64_t nextTileNumber = 0;  // the tiles of all plans are numbered from 0 on

  // A Graphian carries out plans. It calls CutWithLoad to cut the inputs of the tiles.
  graphite::Graphian planExecutor(graph, tiler, mayReplace, nextTileNumber, /*cutter=*/CutWithLoad);
  planExecutor.Run(plans);
}

}  // namespace

GNOPass::GNOPass(compiler::TargetId::Kind target, const CompilerOptions& options)
    : compiler::graphite::GNOPass(options), target_(target), options_(options) {}

std::unique_ptr<graphite::Agent> GNOPass::MakeAgent(
    const std::string& name, const graphite::Agent::Surroundings& surroundings) const {
  return AgentV1::Create(name, surroundings);
}

// Changes the graph so that layers are computed tile by tile, alone or several together. The agent
// of this name, which is a strategy, chooses the layers and the tiles. Returns false if there is no
// such agent.
bool GNOPass::TileAndFuse(qir::Graph& graph, const std::string& agentName) {
  const Tiler tiler(graph.GetContext());  // knows which layers can be cut into tiles
  CostModel costModel(target_, options_, kChipBandwidth);
  const graphite::Orders noOrders;  // nobody prescribes which layers to cut, or how
  const auto agent = MakeAgent(agentName, {graph, tiler, options_, noOrders, &costModel});
  if (!agent) {
    LogError("No match type of Agent: {}", agentName);
    return false;
  }

  agent->Run();  // makes the plans, but doesn't change the graph
  ReplaceByTiles(graph, tiler, agent->plans, target_, options_);
  return true;
}

}  // namespace quiren::zuna::V1_X
