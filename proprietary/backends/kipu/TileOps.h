#pragma once

#include "proprietary/backends/kipu/TileExtents.h"

// What is done for one tile: data copied, the border of a buffer filled, or a kernel run. The tile
// jobs make them in the order in which commands are written; the lowering records them in a batch.

namespace quiren::kipu {

struct TileOp;
using TileOps = llvm::SmallVector<TileOp*, 4>;

struct TileOp {
  enum class Kind : uint32_t { kCopy, kKernel, kPad };

  explicit TileOp(Kind opKind) : kind(opKind) {}
  virtual ~TileOp() = default;

  Kind kind;
  TileOps deps;  // these have to be done before; they stand further up in the list
  std::string name;
  int32_t fusionIndex = -1, tileIndex = -1;
  std::vector<BatchEvent> done;  // the lowering fills it
};

// A block of `copyShape` goes from `srcOffset` in a buffer with the extents `srcPitch` to
// `dstOffset` in one with `dstPitch`.
struct DmaCopyOp : TileOp {
  enum CopyKind : uint32_t {
    kTileInput,    // of a tensor that moves tile by tile
    kTileOutput,   // the same
    kSave,         // rows that the next tile reads, too
    kLoad,         // those of the tile before
    kPreload,      // a whole tensor
    kRemap,        // a whole result, out of the buffer that a preload would fill
    kStore,        // to a graph output
    kDebug = 100,  // for developers
  };

  DmaCopyOp() : TileOp(Kind::kCopy) {}

  uint32_t copyKind = kTileInput;
  Id srcHandle = kNoId, dstHandle = kNoId;
  TileExtents srcShape, srcOffset, srcPitch;
  TileExtents dstShape, dstOffset, dstPitch;
  TileExtents copyShape;
  uint32_t elementBytes = 0;
};

struct TileJob;
struct KernelOp : TileOp {
  KernelOp() : TileOp(Kind::kKernel) {}

  TileJob* job = nullptr;
  uint32_t tileCount = 0;  // of the fusion
};

// The border, as wide as `padding`, of a block of `regionShape` that begins at `dataOffset`.
struct PadOp : TileOp {
  PadOp() : TileOp(Kind::kPad) {}

  Id handle = kNoId;
  TileExtents regionShape, dataOffset, pitch;
  TileBorders padding;
  uint32_t padMode = 0;
  int32_t padValue = 0;  // the bits of the element, in its low bytes
  KipuQuantInfo quant;
  uint32_t elementBytes = 0;
};

}  // namespace quiren::kipu
