#pragma once

#include <array>
#include <optional>

#include "proprietary/backends/zuna/v1/ci/TileLayerInfo.h"

// Where the constants of a command lie in the configuration buffer. A convolution, a PReLU and a
// channel-wise layer each have constants for every channel. Searching places for them takes long,
// so it was done beforehand: a table holds the results, and bintemp/ has the program that makes it.

namespace quiren::zuna::V1_X::tile {

// Where the constants of a command lie: two places each for a channel-wise layer, a PReLU and a
// convolution. They have the order of the command's fields.
using ConstantPlaces = std::array<uint32_t, 6>;

// Returns where the constants of a command lie in the configuration buffer, or std::nullopt if
// there are no places for them: for example, if the buffer is too small or the layers with
// constants have different element types. The command's tiles have `channels` channels each.
// `isCut` tells whether there are several tiles along the channels: then the buffer also holds the
// constants of the next tile.
std::optional<ConstantPlaces> LookupConfigBuffer(const TileLayerInfo& info, uint32_t channels,
                                                 bool isCut);

// Like LookupConfigBuffer, but for two fused commands, which share the configuration buffer. The
// result says where the constants of both commands lie. It belongs in the TileEncodeConfig of the
// first command.
std::optional<ConstantPlaces> LookupFusedCfgBufConfig(const TileLayerInfo& first,
                                                      uint32_t firstChannels,
                                                      const TileLayerInfo& second,
                                                      uint32_t secondChannels);

}  // namespace quiren::zuna::V1_X::tile
