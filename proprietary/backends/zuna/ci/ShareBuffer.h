#pragma once

#include <optional>
#include <utility>

#include "proprietary/backends/zuna/ci/TileEncodeConfig.h"
#include "proprietary/backends/zuna/ci/TileLayerInfo.h"
#include "quiren/proprietary/zuna1/CommandRecord.h"

// The engines of a command hand their data on through the share buffer, 64 KB on the chip.

namespace quiren::zuna::V1_X::shrbuf {

// Where the engines of a command read and write; nothing when the buffer is too small for its
// tiles.
std::optional<tile::ShrBufConfig> PlanSingle(const Generation& generation,
                                             const tile::TileLayerInfo& info,
                                             const tile::TileEncodeConfig& config);

// Likewise for two commands of which the first hands its tiles to the second.
std::optional<std::pair<tile::ShrBufConfig, tile::ShrBufConfig>> PlanFusedPair(
    const Generation& generation, const tile::TileLayerInfo& producer,
    const tile::TileEncodeConfig& producerConfig, const tile::TileLayerInfo& consumer,
    const tile::TileEncodeConfig& consumerConfig);

// The bytes of all buffers that such a plan has to place, without the gaps between them. They never
// shrink when a side of the tile grows.
uint64_t GetSharedBytes(const Generation& generation, const tile::TileLayerInfo& info,
                        const tile::TileEncodeConfig& config);

void EncodeShrBufConfig(const tile::ShrBufConfig& config, zuna1::CommandRecord& record);

}  // namespace quiren::zuna::V1_X::shrbuf
