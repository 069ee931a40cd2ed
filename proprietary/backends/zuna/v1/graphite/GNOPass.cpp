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

}  // namespace

GNOPass::GNOPass(compiler::TargetId::Kind target, const CompilerOptions& options)
    : compiler::graphite::GNOPass(options), target_(target), options_(options) {}

std::unique_ptr<graphite::Agent> GNOPass::MakeAgent(
    const std::string& name, const graphite::Agent::Surroundings& surroundings) const {
  return AgentV1::Create(name, surroundings);
}

// Lets layers be computed together in tiles, where that saves time: each tile goes through several
// layers before the next one begins. `agentName` names the strategy, called agent, that decides
// which layers and which tiles. Returns false if there is no agent of this name.
bool GNOPass::TileAndFuse(qir::Graph& graph, const std::string& agentName) {
  // Plan the tiles. A caller of the library can order which tiles an agent must make, but there are
  // no such orders here.
  const Tiler tiler(graph.GetContext());
  CostModel model(target_, options_, kChipBandwidth);
  const graphite::Orders noOrders;
  const auto agent = MakeAgent(agentName, {graph, tiler, options_, noOrders, &model});
  if (!agent) {
    LogError("No match type of Agent: {}", agentName);
    return false;
  }
  agent->Run();

  // Carry out the plans: replace the layers by copies of them for each tile, and cut their inputs
  // by LoadLayers. The Graphian does that. It skips plans whose new layers the accelerator can't
  // compute.
  const qir::SupportQuery canCompute = [&](auto, const qir::Graph& newLayers) {
    return llvm::all_of(newLayers, [&](const qir::Layer& layer) {
      return IsPaddingSupported(layer) && TilingApiQuery(target_, options_, layer);
    });
  };
  int64_t nextTileNumber = 0;
  graphite::Graphian planExecutor(graph, tiler, canCompute, nextTileNumber, CutWithLoad);
  planExecutor.Run(agent->plans);
  return true;
}

}  // namespace quiren::zuna::V1_X
