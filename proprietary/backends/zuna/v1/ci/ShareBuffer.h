#pragma once

#include <optional>
#include <utility>

#include "proprietary/backends/zuna/v1/ci/TileEncodeConfig.h"
#include "proprietary/backends/zuna/v1/ci/TileLayerInfo.h"
#include "quiren/proprietary/zuna1/CommandRecord.h"

// The engines of a command hand their data on through the share buffer, 64 KB on the chip.

namespace quiren::zuna::V1_X::shrbuf {

// Where the engines of a command read and write; nothing when the buffer is too small for its
// tiles.
std::optional<tile::ShrBufConfig> PlanSingle(compiler::TargetId::Kind target,
                                             const tile::TileLayerInfo& info,
                                             const tile::TileEncodeConfig& config);

// Likewise for two commands of which the first hands its tiles to the second.
std::optional<std::pair<tile::ShrBufConfig, tile::ShrBufConfig>> PlanFusedPair(
    compiler::TargetId::Kind target, const tile::TileLayerInfo& producer,
    const tile::TileEncodeConfig& producerConfig, const tile::TileLayerInfo& consumer,
    const tile::TileEncodeConfig& consumerConfig);

// A quick look beforehand, at one command or at two. False: no plan, neither for these tiles nor
// for larger ones, as long as the same sides are cut.
bool MayPlan(compiler::TargetId::Kind target, llvm::ArrayRef<tile::TileLayerInfo> commands,
             llvm::ArrayRef<tile::TileEncodeConfig> configs);

void EncodeShrBufConfig(const tile::ShrBufConfig& config, zuna1::CommandRecord& record);

}  // namespace quiren::zuna::V1_X::shrbuf
