#pragma once

#include <llvm/ADT/SmallVector.h>

#include <optional>

#include "proprietary/backends/zuna/v3/buffer/Placement.h"

// Proposes how the input and the filter of a convolution can share the convolution buffer, and how
// large the tiles can be then. The search for tiles begins with these proposals. They are
// estimates, from sizes alone. Only PlaceConvolutions tells whether tiles really fit.

namespace quiren::zuna::V3_0 {

struct CBProposal {
  ActAndWgtPlacements placements;  // how tiles share the buffer
  ConvWeightMode weightMode;
  // The largest width and height of an input tile, and the largest number of channels of an output
  // tile. These are three separate limits.
  TileSize room;
};

// Proposes how a convolution can use the convolution buffer, and how large its tiles can be then.
// Returns the best proposal first. Returns none for fully connected layers, for 3-D convolutions,
// and for steps that aren't convolutions. If the convolution can use the weight mode `forced`, all
// proposals have this mode.
llvm::SmallVector<CBProposal, 16> Propose(const TileCtx& step,
                                          std::optional<ConvWeightMode> forced = std::nullopt);

// Estimates the largest width, height and number of channels that an output tile can have with
// these placements, or with any placements if they are std::nullopt. These are three separate
// limits: a tile that reaches all of them may not fit. Returns the whole output for steps that
// aren't 2-D convolutions, and std::nullopt if no tile fits or the step can't use the placements.
std::optional<TileSize> GetCutoffLargestOTile(const TileCtx& step,
                                              std::optional<ActAndWgtPlacements> placements,
                                              ConvWeightMode weightMode);

}  // namespace quiren::zuna::V3_0
