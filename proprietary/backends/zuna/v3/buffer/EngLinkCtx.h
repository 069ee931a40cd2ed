#pragma once

#include <llvm/ADT/SmallVector.h>

#include <list>
#include <optional>

#include "proprietary/backends/zuna/v3/SBCtx.h"
#include "proprietary/backends/zuna/v3/TileCfg.h"
#include "proprietary/backends/zuna/v3/buffer/Blocks.h"
#include "proprietary/backends/zuna/v3/dialect/Modes.h"

// A connection passes the tiles that one engine writes to the engines that read them. Normally, the
// tiles lie in the share buffer, divided into blocks. All engines of a connection must support this
// kind of block (see Blocks.h), and the order in which they go through the blocks of a tile, its
// walker.

namespace quiren::zuna::V3_0 {

// A set of orders in which engines go through the blocks of a tile, with a bit for each
// BlkWalkerMode. kOrderOfFullyConnected is an extra one for the results of fully connected layers,
// which only the element-wise engine and the store engine can read. Commands hold CXY in its place.
using OrderSet = uint8_t;
enum : OrderSet {
  kOrderCXY = 1,
  kOrderXYC = 2,
  kOrderXCY = 4,
  kNormalOrders = kOrderCXY | kOrderXYC | kOrderXCY,
  kOrderOfFullyConnected = 8
};

// A tensor that the shuffler engine keeps, because a later step reads it again. That step reads the
// part of the tensor that begins at row `top` and column `left`.
struct KeptTensor {
  const TileCfg* reader = nullptr;  // the tiles of the later step
  uint32_t top = 0, left = 0;
};

// A connection, with what is known about the engines at its ends.
struct EngLinkCtx {
  // The channel mode that the blocks of the data should have in the share buffer, 4 or 16 (see
  // BufferPitch.h). It is 0 if neither is required.
  uint32_t blockCModeRequirement = 0;
  // Whether the element-wise engine may take the data from the convolution directly, without the
  // share buffer.
  bool mayBeDirect = false;

  // The step that the writing engine belongs to, and its tiles.
  const TileCtx* step = nullptr;
  const TileCfg* cfg = nullptr;
  const mlir::zuna::V3_0::ConvWeightMode* weightMode = nullptr;  // only if a convolution writes
  const TileCfg* readerCfg = nullptr;  // the tiles of the convolution that reads, if there is one
  // The connections from which the writing engine gets its input.
  llvm::SmallVector<EngLinkCtx*, 2> inputs;

  std::optional<KeptTensor> kept;  // set if the shuffler keeps the data for a later step

  SBCtx sb;

  // The shapes and orders of blocks that all engines of the connection support.
  BlockSet blockShapes = 0;
  OrderSet blockOrders = 0;
  // The ones of `blockShapes` and `blockOrders` that also suit the layouts which SelectLayouts has
  // chosen for later connections.
  BlockSet remainingShapes = 0;
  OrderSet remainingOrders = 0;
  // Whether an engine reads this connection to write another one, which has it among its `inputs`.
  // Only SelectLayouts sets this.
  bool feedsAnotherConnection = false;
};

// All connections of steps that are computed together, in the order in which data flows. This is a
// list because connections point to each other.
using ConnectionList = std::list<EngLinkCtx>;

// Sets `connection.blockCModeRequirement` to `value`. It becomes 16 instead of 4 if a resize that
// has already been added as a reader or writer shrinks the height to less than 2/5.
void SetBlockCModeRequirement(EngLinkCtx& connection, uint32_t value);

// Return the shapes, or orders, of blocks that all engines of the connection support. `incoming`
// are those that are possible for the data that the writing engine reads.
BlockSet BlockCandidates(const EngLinkCtx& connection, BlockSet incoming);
OrderSet AllowedWalkerModes(const EngLinkCtx& connection, OrderSet incoming);
// Returns the shapes of blocks that the writing engine can read if it must write the shape that was
// chosen for `connection`.
BlockSet GetSourceBlocks(const EngLinkCtx& connection);

// Sets the possible shapes and orders of blocks for each connection. Returns false if there are
// none for one of the connections, or if its description isn't valid (see IsValidSBCtx).
bool SetUpConnections(ConnectionList& connections);
// Returns whether each tile of a kept tensor contains the part that the later step reads for its
// own tile with the same number.
bool HoldsKeptTensor(const EngLinkCtx& connection);
// Chooses the shape and the order of blocks for each connection, so that its data takes little
// room. Returns false if nothing is left to choose from for one of the connections, or if its data
// doesn't fit.
bool SelectLayouts(ConnectionList& connections);

}  // namespace quiren::zuna::V3_0
