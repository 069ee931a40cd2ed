#include "proprietary/backends/zuna/v1/tiling/TilingApi.h"

#include "proprietary/backends/zuna/v1/ci/FullyConnectedLike.h"
#include "proprietary/backends/zuna/v1/ci/LowerQirToCommandInfoPass.h"
#include "proprietary/backends/zuna/v1/tiling/Tiling.h"
#include "qir/LayerQueries.h"

namespace quiren::zuna::V1_X {
namespace {

// Returns whether the layer has a pool behind a convolution whose windows begin in the padding. No
// command can run that.
bool HasPaddedPoolBehindConvolution(const qir::Layer& layer) {
  const auto* pool = qir::FindLayer<qir::Pool2DBase>(layer);
  return pool && qir::FindLayer<qir::ConvolutionBase>(layer) &&
         (pool->padding.top != 0 || pool->padding.left != 0);
}

// Turns the description of a convolution's command into that of a fully connected layer, as which a
// later pass will run the convolution. Creating the layer itself would change the list of users of
// its operands, which other threads can read at the same time.
void MakeFullyConnected(tile::TileLayerInfo& info) {
  tile::MemberInfo& member = info.members[0];
  const auto flatten = [](tile::TensorInfo& tensor) {
    tensor.c *= tensor.h * tensor.w;
    tensor.h = tensor.w = 1;
  };
  for (tile::TensorInfo* tensor : {&info.input, &member.input, &member.filter}) flatten(*tensor);
  member.kind = qir::LayerKind::FullyConnectedLayer;
  member.window = {1, 1};
}

}  // namespace

// Returns whether the accelerator can compute the layer: whether it has commands for it, and all of
// them can be cut into tiles whose data fits its buffers. `query` can rule out some tiles. Passes
// ask this, for example, before they fuse layers.
bool TilingApiQuery(compiler::TargetId::Kind target, const CompilerOptions& options,
                    const qir::Layer& layer, const TilingQuery& query) {
  if (layer.Is<qir::PadLayer>()) return true;  // has no command: the layer behind it pads
  if (HasPaddedPoolBehindConvolution(layer)) return false;

  // Commands refer to a layer that passes may change. No pass runs here, so the layer stays as it
  // is.
  ci::CommandInfoList commands(target);
  if (!ci::LowerLayer(const_cast<qir::Layer&>(layer), commands)) return false;

  // A convolution whose window covers its input will run as a fully connected layer. Its commands
  // are described as such.
  const auto* convolution = layer.As<qir::Conv2DLayer>();
  const bool isFullyConnected = convolution && IsFullyConnectedLikeConv(target, *convolution);
  const tile::TilingSettings settings = tile::GetTilingSettings(target, options);
  return llvm::all_of(commands, [&](const ci::CommandInfo& command) {
    auto info = tile::MakeTileLayerInfo(command);
    if (!info) return false;  // no command can have these layers or extents
    if (isFullyConnected) MakeFullyConnected(*info);
    return tile::CanTile(settings, {std::move(*info)}, query);
  });
}

// Returns whether the accelerator has a command for this layer, which turns channels into pixels.
// Otherwise, loads and a store must replace it.
bool SupportsSoftwareDepthToSpace(const CompilerOptions& options,
                                  const qir::DepthToSpaceLayer& layer) {
  const uint32_t channels = layer.GetInput(0)->shape.Back();
  if (layer.blockSize != 2) return false;
  if (channels != 4) return channels == 16;
  const auto fits = [&](tile::Block::Id block) {
    return TilingApiQuery(compiler::TargetId::ZUNA_1_5, options, layer, {.block = block});
  };
  return fits(tile::Block::W16H8C4) || fits(tile::Block::W32H16C1);
}

// Returns the functions by which rewrites of layers ask what the accelerator can compute. `options`
// must outlive them.
BufferQuestions MakeBufferQuestions(compiler::TargetId::Kind target,
                                    const CompilerOptions& options) {
  return {[target, &options](const qir::Layer& layer) {
            return TilingApiQuery(target, options, layer);
          },
          [&options](const qir::DepthToSpaceLayer& layer) {
            return SupportsSoftwareDepthToSpace(options, layer);
          }};
}

}  // namespace quiren::zuna::V1_X
