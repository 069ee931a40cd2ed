#pragma once

#include <llvm/ADT/SmallVector.h>

#include <optional>

#include "proprietary/backends/zuna/v3/buffer/Placement.h"

// How a convolution's input and filter can share the convolution buffer, and how large its tiles
// may be then. Good guesses, from sizes alone: whether tiles fit is seen when they are placed.

namespace quiren::zuna::V3_0 {

struct CBProposal {
  ActAndWgtPlacements placements;
  ConvWeightMode weightMode;
  TileSize room;  // rows and columns of the input, channels of the output
};

// The best first. None for fully connected layers, and what isn't a convolution. Ways of keeping
// weights that the convolution can't have are left out, but `forced` ones of 8 bits.
llvm::SmallVector<CBProposal, 16> Propose(const TileCtx& step,
                                          std::optional<ConvWeightMode> forced = std::nullopt);

// The largest output tile for which there is room, with these placements or any. Nothing when there
// is none.
std::optional<TileSize> GetCutoffLargestOTile(const TileCtx& step,
                                              std::optional<ActAndWgtPlacements> placements,
                                              ConvWeightMode weightMode);

}  // namespace quiren::zuna::V3_0
