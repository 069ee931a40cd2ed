#pragma once

#include <llvm/ADT/SmallVector.h>

#include <optional>

#include "proprietary/backends/zuna/v3/buffer/Placement.h"

// Proposes how the input and the filter of a convolution can share the convolution buffer, and how
// large its tiles may be then. These are good guesses from sizes alone. Whether tiles really fit is
// only known once they are placed, see PlaceConvolutions.

namespace quiren::zuna::V3_0 {

struct CBProposal {
  ActAndWgtPlacements placements;
  ConvWeightMode weightMode;
  TileSize room;  // the most columns and rows of the input, and channels of the output
};

// Returns the possible proposals, the best first. There are none for fully connected layers, for
// 3-D convolutions, and for steps that aren't convolutions. `forced` is the only weight mode that
// is proposed, if the convolution can use it. That is also the only way to get Wgt2OC for
// asymmetric 8-bit data.
llvm::SmallVector<CBProposal, 16> Propose(const TileCtx& step,
                                          std::optional<ConvWeightMode> forced = std::nullopt);

// Returns the most columns, rows and channels that an output tile can have with these placements,
// or with any if there are none. Each is a limit of its own: a tile with the most of all may not
// fit. Returns the whole output for steps that aren't 2-D convolutions, and std::nullopt if there
// is no room at all.
std::optional<TileSize> GetCutoffLargestOTile(const TileCtx& step,
                                              std::optional<ActAndWgtPlacements> placements,
                                              ConvWeightMode weightMode);

}  // namespace quiren::zuna::V3_0
