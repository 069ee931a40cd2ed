#pragma once

#include "proprietary/backends/kipu/TileExtents.h"

// A compiled network consists of tile operations: copies, fills of borders, and kernels. Most
// process one tile, that is, a part of a tensor that should fit into the chip's memory.
// BuildTileJobs() lists the tile operations in the order in which they are recorded, and
// LowerQirToCommandInfoPass records their commands.

namespace quiren::kipu {

struct TileOp;
using TileOps = llvm::SmallVector<TileOp*, 4>;

// What all tile operations have in common.
struct TileOp {
  enum class Kind : uint32_t { kCopy, kKernel, kPad };

  explicit TileOp(Kind opKind) : kind(opKind) {}
  virtual ~TileOp() = default;

  Kind kind;
  // The tile operations that must finish before this one starts. They come earlier in the list.
  TileOps deps;
  std::string name;
  int32_t fusionIndex = -1, tileIndex = -1;
  // The runtime's events that tell when this tile operation has finished. Set when its commands are
  // recorded.
  std::vector<BatchEvent> done;
};

// Copies a block with the extents `copyShape`. It begins at `srcOffset` in a buffer with the
// extents `srcPitch`, and goes to `dstOffset` in a buffer with the extents `dstPitch`.
struct DmaCopyOp : TileOp {
  enum CopyKind : uint32_t {
    kTileInput,    // a tile of an input, from the whole tensor to the tile's buffer
    kTileOutput,   // a tile of a result, from the tile's buffer to the whole tensor
    kSave,         // rows at the end of a tile that the next tile needs, too: to another buffer
    kLoad,         // these rows, to the buffer of the next tile
    kPreload,      // a whole input, to a buffer that should lie on the chip
    kRemap,        // a whole result, from a buffer that should lie on the chip
    kStore,        // a tile of a graph output that its own fusion also reads, to that output
    kDebug = 100,  // any buffer, to memory that developers can look at
  };

  DmaCopyOp() : TileOp(Kind::kCopy) {}

  uint32_t copyKind = kTileInput;
  Id srcHandle = kNoId, dstHandle = kNoId;  // of the buffers
  // `srcShape` and `dstShape` are the extents of the data in the two buffers. They can include the
  // border around the data, and unused room behind it.
  TileExtents srcShape, srcOffset, srcPitch;
  TileExtents dstShape, dstOffset, dstPitch;
  TileExtents copyShape;
  uint32_t elementBytes = 0;
};

struct TileJob;
// Computes one tile of the results of a layer.
struct KernelOp : TileOp {
  KernelOp() : TileOp(Kind::kKernel) {}

  TileJob* job = nullptr;
  uint32_t tileCount = 0;  // how many tiles the fusion has
};

// The values of the setting KIPUBEPadType, which chooses a unit of the chip for filling borders:
// - If a border repeats rows of the data, the chosen unit copies these rows. DMA also copies them
//   if the buffer is too large for the GLSU.
// - If a border has a constant value, the chosen unit only affects how much is written at a time.
//   This is 4 bytes if the unit is DMA, and the filled rows have a multiple of 4 bytes. In all
//   other cases, it is one element.
enum PadUnit : uint32_t {
  kPadByMemory,  // DMA for buffers in DRAM, GLSU for all others
  kPadByGLSU,    // the KIPU's own copy unit
  kPadByDMA,
  kPadNever,  // borders aren't filled
};

// Fills the border around the data in a buffer. Data and border together form a region with the
// extents `regionShape`. Despite its name, `dataOffset` is where this region begins, not the data.
// `padding` tells how wide the border is on each side.
struct PadOp : TileOp {
  PadOp() : TileOp(Kind::kPad) {}

  Id handle = kNoId;
  TileExtents regionShape, dataOffset, pitch;
  TileBorders padding;
  uint32_t padMode = kPadWithValue;
  int32_t padValue = 0;  // the bits of one element, in the low bytes
  KipuQuantInfo quant;
  uint32_t elementBytes = 0;
};

}  // namespace quiren::kipu
