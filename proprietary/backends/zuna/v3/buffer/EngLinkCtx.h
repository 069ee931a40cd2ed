#pragma once

#include <llvm/ADT/SmallVector.h>

#include <list>
#include <optional>

#include "proprietary/backends/zuna/v3/SBCtx.h"
#include "proprietary/backends/zuna/v3/TileCfg.h"
#include "proprietary/backends/zuna/v3/buffer/Blocks.h"
#include "proprietary/backends/zuna/v3/dialect/Modes.h"

// A connection passes the tiles that one engine writes to the engines that read them. Normally, the
// tiles lie in the share buffer, divided into blocks. The order in which engines go through the
// blocks of a tile is called the walker. All engines of a connection must support its kind of block
// (see Blocks.h) and its walker.

namespace quiren::zuna::V3_0 {

// A set of orders in which engines go through the blocks of a tile, with a bit for each
// BlkWalkerMode. The extra bit kOrderOfFullyConnected is the order in which a fully connected layer
// writes its result. Only the element-wise engine and the store engine can read this order.
// Commands have no value for it, and say CXY instead.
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
  // SelectLayouts chooses a layout for the last connection first. Each choice can rule out layouts
  // of earlier connections. These are the shapes and orders that are still possible for this
  // connection.
  BlockSet remainingShapes = 0;
  OrderSet remainingOrders = 0;
  // Whether this connection is among the `inputs` of another connection. Then an engine reads the
  // data of this connection, and writes its result to the other one. Only SelectLayouts sets this.
  bool feedsAnotherConnection = false;
};

// All connections of steps that are computed together, in the order in which data flows. This is a
// list because connections point to each other.
using ConnectionList = std::list<EngLinkCtx>;

// Sets `connection.blockCModeRequirement` to `value`, with one exception: a `value` of 4 becomes 16
// if a resize reads or writes the connection, and shrinks the height to less than 2/5. If one
// resize reads the connection and another one writes it, only the reading one counts. Ignores
// resizes that are added to the connection afterwards.
void SetBlockCModeRequirement(EngLinkCtx& connection, uint32_t value);

// Returns the shapes of blocks that all engines of `connection` support. `incoming` has the shapes
// that are possible for the input of the writing engine. These shapes can restrict what it writes:
// a resize, for example, only writes blocks of 4 channels if it reads such blocks.
BlockSet BlockCandidates(const EngLinkCtx& connection, BlockSet incoming);
// Returns the orders in which all engines of `connection` can go through the blocks of a tile.
// `incoming` has the orders that are possible for the input of the writing engine.
OrderSet AllowedWalkerModes(const EngLinkCtx& connection, OrderSet incoming);
// The engine that writes `connection` must write blocks of the shape `connection.sb.block`. Returns
// the shapes of blocks that this engine can then read as its input. To write TnpsBlk1, for example,
// the transposer must read GBlk1 or GBlk4.
BlockSet GetSourceBlocks(const EngLinkCtx& connection);

// Sets the possible shapes and orders of blocks for each connection. Returns false if a connection
// has no possible shape or order, or if its `sb` isn't valid (see IsValidSBCtx).
bool SetUpConnections(ConnectionList& connections);
// Returns whether the first tile of `connection` contains the first tile that a later layer reads,
// the second tile contains the second one, and so on. The shuffler engine keeps the tensor of
// `connection` for this later layer, which can cut the tensor into other tiles.
bool HoldsKeptTensor(const EngLinkCtx& connection);
// Chooses the shape and the order of blocks for each connection, so that its data takes little
// room. Returns false if one of the connections has no possible shape or order, or if its data
// doesn't fit.
bool SelectLayouts(ConnectionList& connections);

}  // namespace quiren::zuna::V3_0
