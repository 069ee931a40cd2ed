#pragma once

#include <llvm/ADT/ArrayRef.h>

#include <array>
#include <optional>

#include "proprietary/backends/zuna/v3/MemoryRequests.h"
#include "proprietary/backends/zuna/v3/buffer/CBFormulaV2.h"
#include "proprietary/backends/zuna/v3/buffer/EngLinkCtx.h"

// Places in the three buffers on the chip for layers whose tiles are given.

namespace quiren::zuna::V3_0 {

// How tiles share the convolution buffer. The numbers are those of traces.
enum class CBMode : uint8_t {
  CrossLayerPingPong = 1,  // several layers take turns in two halves
  WeightNoReload = 3,      // each layer keeps its own
  PingPong = 5,            // one tile is loaded while the one before it is read
  Ring = 7,                // what is read makes room for what follows
  Ping = 8                 // one tile at a time
};
struct ActAndWgtPlacements {
  bool operator==(const ActAndWgtPlacements&) const = default;

  CBMode activations = CBMode::Ping, weights = CBMode::Ping;
};
// All that can be tried for these layers, the fastest first.
llvm::SmallVector<ActAndWgtPlacements, 4> GetPlacements(llvm::ArrayRef<TileCtx> steps);
// How many parts of the buffer they need.
uint32_t GetNumOfMemoryRequests(CBMode mode);

// Rows of the convolution buffer. Of a ring, `second` holds just its last row.
struct CBPlace {
  struct Halves {
    bool operator==(const Halves&) const = default;

    UnitRange first, second;
  };
  Halves activations, weights;
  uint32_t planeRows = 0;  // between parts of a concatenation, or layers of a body
  uint32_t sliceRows = 0;  // between slices of a transposed filter
};
struct CBResult {
  ActAndWgtPlacements placements;
  bool dropsLeadingChannels = false;  // only without them does it fit
};
// For steps that use the convolution buffer. The best of `placements` that fits is taken, or the
// best of all if there are none. Nothing when none fits.
std::optional<CBResult> PlaceConvolutions(llvm::ArrayRef<TileCtx> steps,
                                          llvm::ArrayRef<TileCfg> cfgs,
                                          llvm::ArrayRef<ConvWeightMode> weightModes,
                                          llvm::ArrayRef<ActAndWgtPlacements> placements,
                                          llvm::MutableArrayRef<CBPlace> places);

// Tables with a value for each output channel, in units of 16 bytes. Slopes and operands of the
// element-wise engine have a buffer for each of them, convolutions a larger one.
enum class TableKind : uint8_t { Slopes, Operands, Convolution };
struct TableRequest {
  const TileCfg* cfg = nullptr;
  uint32_t rows = 1;  // of such values
  bool isScalar = false;
};
struct TablePlace {
  bool operator==(const TablePlace&) const = default;

  uint8_t first = 0, second = 0;
  bool isPingPong = false;  // tables are loaded anew for each tile, into two places in turn
};
using TableRequests = std::array<llvm::SmallVector<TableRequest, 4>, 3>;  // by kind
using TablePlaces = std::array<llvm::SmallVector<TablePlace, 4>, 3>;
bool PlaceTables(const TableRequests& requests, TablePlaces& places);

// Banks of 4 KB for links whose layouts are chosen.
bool PlaceLinks(const EngLinks& links, llvm::SmallVectorImpl<UnitRange>& places);

}  // namespace quiren::zuna::V3_0
