#pragma once

#include "proprietary/backends/zuna/v1/ci/TileLayerInfo.h"
#include "proprietary/backends/zuna/v1/tiling/Tiling.h"

namespace quiren::test {

// Prepares commands of ZUNA 1.5 to 2.1 for encoding, without the compiler's passes: gives each
// tensor a pitch with a multiple of 16 channels, and each command its own tiles. Returns the first
// command that can't be cut into tiles, or nullptr if there is none.
inline const zuna::V1_X::ci::CommandInfo* PlanCommands(zuna::V1_X::ci::CommandInfoList& commands,
                                                       const CompilerOptions& options) {
  using namespace zuna::V1_X;  // NOLINT
  const tile::TilingSettings settings = tile::GetTilingSettings(commands.target, options);
  for (ci::CommandInfo& command : commands) {
    for (ci::TensorView& view : command.views) {
      if (!view) continue;
      const qir::Dimensions dims = qir::NormalizeTo4D(view.tensor->shape);
      // For DepthToSpace, pixels have a multiple of 4 channels.
      const uint32_t alignment = command.layer->Is<qir::DepthToSpaceLayer>() ? 4 : 16;
      const uint32_t channels = (dims[3] + alignment - 1) / alignment * alignment;
      view.pitch = ci::TensorPitch{.w = dims[2], .h = dims[1], .c = channels};
    }

    // FindTiles returns a result for each command that it gets, or none if there are no tiles.
    const auto info = tile::MakeTileLayerInfo(command);
    auto tilings = info ? tile::FindTiles(settings, {*info}) : std::vector<tile::TilingResult>();
    if (tilings.size() != 1) return &command;
    command.tiling = std::make_unique<tile::TilingResult>(std::move(tilings[0]));
    command.tiling->indices = {};  // choose the first candidate, in place of the best one
  }
  return nullptr;
}

}  // namespace quiren::test
