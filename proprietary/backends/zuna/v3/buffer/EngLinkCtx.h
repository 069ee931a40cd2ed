#pragma once

#include <llvm/ADT/SmallVector.h>

#include <list>
#include <optional>

#include "proprietary/backends/zuna/v3/SBCtx.h"
#include "proprietary/backends/zuna/v3/TileCfg.h"
#include "proprietary/backends/zuna/v3/buffer/Blocks.h"
#include "proprietary/backends/zuna/v3/dialect/Modes.h"

// A link between engines: what one writes to the share buffer and others read. Both sides must like
// the blocks in which the data lies there, and the order in which these are walked.

namespace quiren::zuna::V3_0 {

// Orders of walking, a bit for each BlkWalkerMode. Fully connected layers have one of their own,
// which is CXY to everybody else.
using WalkerSet = uint8_t;
enum : WalkerSet { kWalksCXY = 1, kWalksXYC = 2, kWalksXCY = 4, kWalksFully = 8, kWalksAll = 7 };

// The shuffler keeps a tensor for a step that reads it later, with an offset.
struct KeptTensor {
  const TileCfg* reader = nullptr;
  uint32_t top = 0, left = 0;
};

struct EngLinkCtx {
  uint32_t blockCModeRequirement = 0;  // 4 or 16: channels that memory holds side by side
  bool mayBeDirect = false;  // the element-wise engine may take the data from the convolution

  const TileCtx* step = nullptr;  // of the engine that writes
  const TileCfg* cfg = nullptr;
  const mlir::zuna::V3_0::ConvWeightMode* weightMode = nullptr;  // if it is a convolution
  const TileCfg* readerCfg = nullptr;        // of the convolution that reads, if one does
  llvm::SmallVector<EngLinkCtx*, 2> inputs;  // what the engine that writes reads. They come first

  std::optional<KeptTensor> kept;

  SBCtx sb;

  // What is possible. The second ones look at the chosen layouts of those that read.
  BlockSet blocks = 0, blocksForReaders = 0;
  WalkerSet walkers = 0, walkersForReaders = 0;
  bool isRead = false;
};

// In the order in which data flows. Links point to each other.
using EngLinks = std::list<EngLinkCtx>;

// 4 becomes 16 next to a resize that leaves out more than every other row.
void SetBlockCModeRequirement(EngLinkCtx& link, uint32_t value);

// What the engines on both ends can do, given what the writer's own input allows; 0 if nothing.
BlockSet BlockCandidates(const EngLinkCtx& link, BlockSet incoming);
WalkerSet AllowedWalkerModes(const EngLinkCtx& link, WalkerSet incoming);
// The blocks of the writer's input that lead to the chosen one.
BlockSet GetSourceBlocks(const EngLinkCtx& link);

// Finds what is possible for each link. False when there is nothing for one of them, or when it
// contradicts itself.
bool SetUpLinks(EngLinks& links);
// Whether each tile of a kept tensor holds what the same tile of its reader wants.
bool HoldsKeptTensor(const EngLinkCtx& link);
// Chooses layouts, from the last link back, that take little room. False when one can't have any.
bool SelectLayouts(EngLinks& links);

}  // namespace quiren::zuna::V3_0
