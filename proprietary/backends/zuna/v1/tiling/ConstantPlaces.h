#pragma once

#include <array>
#include <optional>

#include "proprietary/backends/zuna/v1/ci/TileLayerInfo.h"

// Where the constants that a command has for each channel lie in the configuration buffer: those of
// convolution, PReLU and channel-wise layer. The places were searched beforehand, see bintemp/.

namespace quiren::zuna::V1_X::tile {

// As a record holds them.
using ConstantPlaces = std::array<uint32_t, 6>;

// For tiles of so many channels; nothing when there is no room. A command whose channels are cut
// keeps the constants of the next tile beside those of this one.
std::optional<ConstantPlaces> LookupConfigBuffer(const TileLayerInfo& info, uint32_t channels,
                                                 bool isCut);

// For two commands that share the buffer. The places are those of both, and belong to the first
// one's record.
std::optional<ConstantPlaces> LookupFusedCfgBufConfig(const TileLayerInfo& first,
                                                      uint32_t firstChannels,
                                                      const TileLayerInfo& second,
                                                      uint32_t secondChannels);

}  // namespace quiren::zuna::V1_X::tile
