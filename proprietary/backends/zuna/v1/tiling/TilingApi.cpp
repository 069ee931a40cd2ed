#include "proprietary/backends/zuna/v1/tiling/TilingApi.h"

#include "proprietary/backends/zuna/v1/ci/FullyConnectedLike.h"
#include "proprietary/backends/zuna/v1/ci/LowerQirToCommandInfoPass.h"
#include "proprietary/backends/zuna/v1/tiling/Tiling.h"
#include "qir/LayerQueries.h"

namespace quiren::zuna::V1_X {
namespace {

// Returns whether the layer has a convolution and then a pool with padding at the top or on the
// left. No command can run that.
bool HasPaddedPoolBehindConvolution(const qir::Layer& layer) {
  const auto* pool = qir::FindLayer<qir::Pool2DBase>(layer);
  return pool && qir::FindLayer<qir::ConvolutionBase>(layer) &&
         (pool->padding.top != 0 || pool->padding.left != 0);
}

// Returns whether the layer is a convolution whose window covers its whole input, and which a later
// pass therefore turns into a fully connected layer if that fits the buffers. Doesn't check whether
// it fits.
bool WillBeFullyConnected(compiler::TargetId::Kind target, const qir::Layer& layer) {
  const auto* convolution = layer.As<qir::Conv2DLayer>();
  return convolution && IsFullyConnectedLikeConv(target, *convolution);
}

// Turns the description of a convolution's command into that of a fully connected layer.
// Creating the layer itself would change its operands, which other threads can read.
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

// Returns what the search for tiles needs to know about a command of the layer, or std::nullopt if
// the accelerator can't run the command. If a later pass turns the layer into a fully connected
// one, the result already describes the command of that fully connected layer.
std::optional<tile::TileLayerInfo> DescribeCommand(compiler::TargetId::Kind target,
                                                   const qir::Layer& layer,
                                                   const ci::CommandInfo& command) {
  auto info = tile::MakeTileLayerInfo(command);
  if (info && WillBeFullyConnected(target, layer)) MakeFullyConnected(*info);
  return info;
}

// Appends the commands that compute the layer. Returns false if no command can compute it.
bool AppendCommands(const qir::Layer& layer, ci::CommandInfoList& commands) {
  // LowerLayer takes a layer that isn't const, since passes can later change the layer of a
  // command. No pass runs on these commands, so `layer` stays as it is, in spite of the const_cast.
  return ci::LowerLayer(const_cast<qir::Layer&>(layer), commands);
}

}  // namespace

// Returns whether the accelerator can run the layer. There must be commands for it, and each must
// have tiles that fit the accelerator's buffers. `query` can exclude some kinds of tiles.
bool TilingApiQuery(compiler::TargetId::Kind target, const CompilerOptions& options,
                    const qir::Layer& layer, const TilingQuery& query) {
  if (layer.Is<qir::PadLayer>()) return true;  // has no command: other layers do the padding
  if (HasPaddedPoolBehindConvolution(layer)) return false;  // the accelerator can't run that

  ci::CommandInfoList commands(target);
  if (!AppendCommands(layer, commands)) return false;

  const tile::TilingSettings settings = tile::GetTilingSettings(target, options);
  for (const ci::CommandInfo& command : commands) {
    auto description = DescribeCommand(target, layer, command);
    if (!description) return false;  // the accelerator can't run this command
    if (!tile::CanTile(settings, {std::move(*description)}, query)) return false;
  }
  return true;
}

// Returns whether ZUNA 1.5 can compute the layer in blocks of this shape, with tiles that fit its
// buffers.
static bool HasTilesOfBlocks(tile::Block::Id block, const CompilerOptions& options,
                             const qir::Layer& layer) {
  return TilingApiQuery(compiler::TargetId::ZUNA_1_5, options, layer, {.block = block});
}

// Returns whether the accelerator has a command for this layer, in spite of the word "Software" in
// the name. The layer turns the channels of each pixel into a square of pixels. The command only
// supports squares of 2 x 2 pixels, and inputs of 4 or 16 channels.
bool SupportsSoftwareDepthToSpace(const CompilerOptions& options,
                                  const qir::DepthToSpaceLayer& layer) {
  const uint32_t channels = layer.GetInput(0)->shape.Back();
  if (layer.blockSize != 2 || (channels != 4 && channels != 16)) return false;
  if (channels == 16) return true;
  // An input of 4 channels needs tiles that consist of blocks of one of these shapes.
  // HasTilesOfBlocks looks for tiles that fit the buffers of ZUNA 1.5, even if the network is
  // compiled for another version.
  return HasTilesOfBlocks(tile::Block::W16H8C4, options, layer) ||
         HasTilesOfBlocks(tile::Block::W32H16C1, options, layer);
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
