#pragma once

#include "proprietary/backends/zuna/v1/ci/TileLayerInfo.h"
#include "proprietary/backends/zuna/v1/tiling/Tiling.h"

namespace quiren::test {

// Gives commands what encoding needs of them, in place of the passes: tensors lie side by side in
// memory with 16 bytes a pixel, and each command has tiles of its own. Answers the first command
// that has none, or null.
inline const zuna::V1_X::ci::CommandInfo* PlanCommands(zuna::V1_X::ci::CommandInfoList& commands,
                                                       const CompilerOptions& options) {
  using namespace zuna::V1_X;  // NOLINT
  const tile::TilingSettings settings = tile::GetTilingSettings(commands.target, options);
  for (ci::CommandInfo& command : commands) {
    for (ci::TensorView& view : command.views) {
      if (!view) continue;
      const qir::Dimensions dims = qir::NormalizeTo4D(view.tensor->shape);
      // Blocks are rearranged into pixels of 4.
      const uint32_t step = command.layer->Is<qir::DepthToSpaceLayer>() ? 4 : 16;
      view.pitch = {dims[2], dims[1], (dims[3] + step - 1) / step * step};
    }
    const auto info = tile::MakeTileLayerInfo(command);
    auto tilings = info ? tile::FindTiles(settings, {*info}) : std::vector<tile::TilingResult>();
    if (tilings.size() != 1) return &command;
    command.tiling = std::make_unique<tile::TilingResult>(std::move(tilings[0]));
    command.tiling->indices = {};  // the first is as good as any
  }
  return nullptr;
}

}  // namespace quiren::test
