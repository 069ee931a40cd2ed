#pragma once

#include <llvm/ADT/SmallVector.h>

#include <list>
#include <optional>

#include "proprietary/backends/zuna/v3/SBCtx.h"
#include "proprietary/backends/zuna/v3/TileCfg.h"
#include "proprietary/backends/zuna/v3/buffer/Blocks.h"
#include "proprietary/backends/zuna/v3/dialect/Modes.h"

// A link hands the tiles that one engine writes to the engines that read them, through the share
// buffer. All of these engines must support the block in which the data lies there (see Blocks.h),
// and the order in which the blocks of a tile are walked, its walker.

namespace quiren::zuna::V3_0 {

// A set of walkers, with a bit for each BlkWalkerMode. Fully connected layers have a walker of
// their own, kWalksFully. Only the element-wise engine and the store can read their results, and
// for these it is the same as CXY.
using WalkerSet = uint8_t;
enum : WalkerSet { kWalksCXY = 1, kWalksXYC = 2, kWalksXCY = 4, kWalksFully = 8, kWalksAll = 7 };

// A tensor that the shuffler keeps on the chip for a later step. That step reads the part of it
// that begins at row `top` and column `left`.
struct KeptTensor {
  const TileCfg* reader = nullptr;  // the tiles of the later step
  uint32_t top = 0, left = 0;
};

struct EngLinkCtx {
  // How many channels must lie side by side if the data goes to memory: 4, 16, or 0 for either.
  uint32_t blockCModeRequirement = 0;
  // Whether the element-wise engine may take the data from the convolution without the share
  // buffer.
  bool mayBeDirect = false;

  // The step of the engine that writes, and its tiles.
  const TileCtx* step = nullptr;
  const TileCfg* cfg = nullptr;
  const mlir::zuna::V3_0::ConvWeightMode* weightMode = nullptr;  // only if it is a convolution
  const TileCfg* readerCfg = nullptr;        // the tiles of the convolution that reads, if any
  llvm::SmallVector<EngLinkCtx*, 2> inputs;  // earlier links, which the engine that writes reads

  std::optional<KeptTensor> kept;

  SBCtx sb;

  // What all engines of the link support. The sets for readers are narrowed further, to what suits
  // the layouts that SelectLayouts has chosen for later links.
  BlockSet blocks = 0, blocksForReaders = 0;
  WalkerSet walkers = 0, walkersForReaders = 0;
  bool isRead = false;  // by a later link
};

// All links of a group of steps, in the order in which data flows. Links point to each other.
using EngLinks = std::list<EngLinkCtx>;

// Sets `link.blockCModeRequirement`. A link that a resize reads or writes gets 16 instead of 4 if
// the resize shrinks the height to less than 2/5.
void SetBlockCModeRequirement(EngLinkCtx& link, uint32_t value);

// Return what all engines of the link support, or 0 if there is nothing. `incoming` is what is
// possible for the data that the writing engine reads.
BlockSet BlockCandidates(const EngLinkCtx& link, BlockSet incoming);
WalkerSet AllowedWalkerModes(const EngLinkCtx& link, WalkerSet incoming);
// Returns the blocks that the writing engine can read in order to write the block chosen for
// `link`.
BlockSet GetSourceBlocks(const EngLinkCtx& link);

// Finds out what is possible for each link, from the first to the last. Returns false if nothing is
// possible for one of them, or if its description contradicts itself.
bool SetUpLinks(EngLinks& links);
// Returns whether each tile of a kept tensor contains what the same tile of the later step reads.
bool HoldsKeptTensor(const EngLinkCtx& link);
// Chooses a block and a walker for each link, from the last to the first, so that the data takes
// little room. Returns false if there is no choice for one of them.
bool SelectLayouts(EngLinks& links);

}  // namespace quiren::zuna::V3_0
