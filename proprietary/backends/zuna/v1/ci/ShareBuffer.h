#pragma once

#include <optional>
#include <utility>

#include "proprietary/backends/zuna/v1/ci/TileEncodeConfig.h"
#include "proprietary/backends/zuna/v1/ci/TileLayerInfo.h"
#include "quiren/proprietary/zuna1/CommandRecord.h"

// Where the engines of a command read and write in the share buffer: the 64 KB on the chip through
// which each engine hands its results to the next.

namespace quiren::zuna::V1_X::shrbuf {

// Places the buffers of a command's engines. Returns std::nullopt if the command's tiles need more
// room than there is.
std::optional<tile::ShrBufConfig> PlanSingle(compiler::TargetId::Kind target,
                                             const tile::TileLayerInfo& info,
                                             const tile::TileEncodeConfig& config);

// Places the buffers of two fused commands, which use the share buffer at the same time: `producer`
// hands each tile of its result to `consumer`. Returns std::nullopt if there isn't enough room.
std::optional<std::pair<tile::ShrBufConfig, tile::ShrBufConfig>> PlanFusedPair(
    compiler::TargetId::Kind target, const tile::TileLayerInfo& producer,
    const tile::TileEncodeConfig& producerConfig, const tile::TileLayerInfo& consumer,
    const tile::TileEncodeConfig& consumerConfig);

// A quick test by which the tile search skips tiles. If it returns false, PlanSingle (for one
// command) or PlanFusedPair (for two) fails for these tiles and for all larger ones that cut the
// same axes.
bool MayFitShareBuffer(compiler::TargetId::Kind target,
                       llvm::ArrayRef<tile::TileLayerInfo> commands,
                       llvm::ArrayRef<tile::TileEncodeConfig> configs);

// Writes the banks and flags into the command's record.
void EncodeShrBufConfig(const tile::ShrBufConfig& config, zuna1::CommandRecord& record);

}  // namespace quiren::zuna::V1_X::shrbuf
