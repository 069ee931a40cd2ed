#pragma once

#include <llvm/ADT/ArrayRef.h>

#include <array>
#include <optional>

#include "proprietary/backends/zuna/v3/MemoryRequests.h"
#include "proprietary/backends/zuna/v3/buffer/CBFormulaV2.h"
#include "proprietary/backends/zuna/v3/buffer/EngLinkCtx.h"

// Finds places for the data of layers in the buffers on ZUNA's chip: the convolution buffer, which
// the convolution engine reads, the configuration buffers, which hold tables, and the share buffer,
// through which engines pass data to each other. The search for tiles asks this for each size that
// it tries.

namespace quiren::zuna::V3_0 {

// How the tiles of an input, or of a filter, share the convolution buffer. The first two modes are
// for several layers that use the buffer at the same time, the others for a single one.
enum class CBMode : uint8_t {
  CrossLayerPingPong = 1,  // the inputs of all layers take turns in the same two places
  WeightNoReload = 3,      // the filter of each layer has a place of its own, and stays there
  PingPong = 5,            // the tiles normally take turns in two places
  Ring = 7,                // the data goes through a ring, where it replaces what has been read
  Ping = 8                 // all tiles use the same place, one after the other
};
// The mode for the input (the activations) and the one for the filter (the weights).
struct ActAndWgtPlacements {
  bool operator==(const ActAndWgtPlacements&) const = default;

  CBMode activations = CBMode::Ping, weights = CBMode::Ping;
};
// Returns all modes in which these steps can use the convolution buffer, in the order in which they
// should be tried. Returns none if no step uses it.
llvm::SmallVector<ActAndWgtPlacements, 4> GetPlacements(llvm::ArrayRef<TileCtx> steps);
// Returns how many places in the convolution buffer the tiles of an input, or of a filter, take in
// turn: 2 with PingPong and CrossLayerPingPong, else 1. Ignores one exception: the input of a 3-D
// convolution has a single place even with PingPong.
uint32_t GetNumOfMemoryRequests(CBMode mode);

// Where a step has its data in the convolution buffer, in rows.
struct CBPlace {
  // The places of the first and of the second tile. Later tiles use these two places in turn. If
  // all tiles use the same place, as with CBMode::Ping, `first` and `second` are equal. For a ring,
  // `first.begin` is the first row of the ring, and `second.begin` is its last row.
  struct Halves {
    bool operator==(const Halves&) const = default;

    UnitRange first, second;
  };
  Halves activations, weights;
  // How many rows of the buffer each image of a 3-D convolution takes, or each tensor of a
  // concatenated input.
  uint32_t rowsPerImage = 0;
  uint32_t sliceRows = 0;  // of the buffer, for each filter of a transposed convolution
};
// How the search for places in the convolution buffer ended.
struct CBResult {
  ActAndWgtPlacements placements;
  bool dropsLeadingChannels = false;  // see CBFormulaV2::hasLeadingChannels
};
// Finds a place for each step that uses the convolution buffer, and writes it to the step's element
// of `places`. `tiles` and `weightModes` have an element for each step. Tries `modesToTry` in their
// order, or all modes that GetPlacements returns if `modesToTry` is empty. Returns std::nullopt if
// the steps don't fit in any of them, or if a compressed filter is too large.
std::optional<CBResult> PlaceConvolutions(llvm::ArrayRef<TileCtx> steps,
                                          llvm::ArrayRef<TileCfg> tiles,
                                          llvm::ArrayRef<ConvWeightMode> weightModes,
                                          llvm::ArrayRef<ActAndWgtPlacements> modesToTry,
                                          llvm::MutableArrayRef<CBPlace> places);

// The kinds of tables that PlaceTables places: the slopes of PReLU, second operands of the
// element-wise engine, and the parameters of convolutions. A table has one or several values for
// each output channel, or a single value for all. Each kind has a configuration buffer of its own.
enum class TableKind : uint8_t { Slopes, Operands, Convolution };
// A table that needs a place.
struct TableRequest {
  const TileCfg* cfg = nullptr;  // the tiles of the layer that the table is for
  uint32_t rows = 1;             // of values: several only for transposed convolutions
  bool isScalar = false;         // there is one value for all channels
};
// The address of a table in the configuration buffers, in units of 16 bytes. Second operands have
// the addresses 0 to 63, and slopes those from 64 on. The addresses for parameters of convolutions
// are counted separately, and begin with 0 again.
struct TablePlace {
  bool operator==(const TablePlace&) const = default;

  uint8_t first = 0, second = 0;  // the same address, unless `isPingPong` is set
  // Whether each tile loads only its own part of the table, into the two places in turn.
  bool isPingPong = false;
};
// Tables and their places, by TableKind.
using TableRequests = std::array<llvm::SmallVector<TableRequest, 4>, 3>;
using TablePlaces = std::array<llvm::SmallVector<TablePlace, 4>, 3>;
// Finds a place for each table. Returns false if they don't fit.
bool PlaceTables(const TableRequests& requests, TablePlaces& places);

// Finds a place in the share buffer for each connection, in units of 4 KB. Connections that the
// same engine writes normally share a place. SelectLayouts must have chosen their layouts before.
// Returns false if the connections don't fit.
bool PlaceConnections(const ConnectionList& connections, llvm::SmallVectorImpl<UnitRange>& places);

}  // namespace quiren::zuna::V3_0
