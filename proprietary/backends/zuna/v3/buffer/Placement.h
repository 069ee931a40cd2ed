#pragma once

#include <llvm/ADT/ArrayRef.h>

#include <array>
#include <optional>

#include "proprietary/backends/zuna/v3/MemoryRequests.h"
#include "proprietary/backends/zuna/v3/buffer/CBFormulaV2.h"
#include "proprietary/backends/zuna/v3/buffer/EngLinkCtx.h"

// Finds places for the data of layers in the three buffers on the chip: the convolution buffer, the
// configuration buffers, which hold tables, and the share buffer. The tiles of the layers are
// given.

namespace quiren::zuna::V3_0 {

// How the tiles of an input, or of a filter, share the convolution buffer. The numbers are those of
// traces.
enum class CBMode : uint8_t {
  CrossLayerPingPong = 1,  // several layers use two halves in turn
  WeightNoReload = 3,      // several layers have a place each, and their filters stay there
  PingPong = 5,            // a tile is loaded into one half while the engine reads the other half
  Ring = 7,                // data is loaded continuously, over what the engine has read
  Ping = 8                 // a tile is loaded once the engine has read the one before
};
struct ActAndWgtPlacements {
  bool operator==(const ActAndWgtPlacements&) const = default;

  CBMode activations = CBMode::Ping, weights = CBMode::Ping;
};
// Returns all modes that these steps can use, the fastest first.
llvm::SmallVector<ActAndWgtPlacements, 4> GetPlacements(llvm::ArrayRef<TileCtx> steps);
// Returns into how many places the mode puts an input or a filter.
uint32_t GetNumOfMemoryRequests(CBMode mode);

// Where a step has its data in the convolution buffer, in rows.
struct CBPlace {
  // The two places that tiles take in turn. They are the same one if all tiles of the step go to
  // one place, as with CBMode::Ping. For a ring, `first` is the whole ring and `second` its last
  // row.
  struct Halves {
    bool operator==(const Halves&) const = default;

    UnitRange first, second;
  };
  Halves activations, weights;
  uint32_t planeRows = 0;  // for each tensor of a concatenation, or each image of a 3-D convolution
  uint32_t sliceRows = 0;  // for each filter of a transposed convolution
};
struct CBResult {
  ActAndWgtPlacements placements;
  bool dropsLeadingChannels = false;  // see CBFormulaV2::hasLeadingChannels
};
// Finds places for all steps that use the convolution buffer, and writes them to `places`, which
// has an element for each step. Tries `placements` in their order, or all that GetPlacements
// returns if there are none. Returns std::nullopt if nothing fits.
std::optional<CBResult> PlaceConvolutions(llvm::ArrayRef<TileCtx> steps,
                                          llvm::ArrayRef<TileCfg> cfgs,
                                          llvm::ArrayRef<ConvWeightMode> weightModes,
                                          llvm::ArrayRef<ActAndWgtPlacements> placements,
                                          llvm::MutableArrayRef<CBPlace> places);

// Tables have one or several values for each output channel. There is a configuration buffer for
// each kind: the slopes of PReLU, second operands of the element-wise engine, and the parameters of
// convolutions.
enum class TableKind : uint8_t { Slopes, Operands, Convolution };
struct TableRequest {
  const TileCfg* cfg = nullptr;
  uint32_t rows = 1;      // values for each channel
  bool isScalar = false;  // there is one value for all channels
};
// Where a table begins, in units of 16 bytes. The addresses of slopes begin at 64, behind those of
// second operands.
struct TablePlace {
  bool operator==(const TablePlace&) const = default;

  uint8_t first = 0, second = 0;  // differ only if `isPingPong`
  bool isPingPong = false;  // each tile loads its part of the table, into the two places in turn
};
using TableRequests = std::array<llvm::SmallVector<TableRequest, 4>, 3>;  // by kind
using TablePlaces = std::array<llvm::SmallVector<TablePlace, 4>, 3>;
// Returns false if the tables don't fit.
bool PlaceTables(const TableRequests& requests, TablePlaces& places);

// Finds places in the share buffer for all links, in units of 4 KB. Their layouts must be chosen,
// see SelectLayouts. Returns false if the links don't fit.
bool PlaceLinks(const EngLinks& links, llvm::SmallVectorImpl<UnitRange>& places);

}  // namespace quiren::zuna::V3_0
