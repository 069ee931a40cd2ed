#pragma once

#include "proprietary/backends/zuna/v3/TileCfg.h"
#include "proprietary/backends/zuna/v3/dialect/Modes.h"

// The convolution buffer holds the tile of the input that the convolution engine works on, and the
// part of the filter that this tile needs. It has 2,048 rows of 256 bytes. The functions here tell
// how many rows each of them takes.
//
// In a row, input channels lie in packs of 4 bytes. In inputs of fully connected layers, and in
// filters that the network computes, a pack has 16 bytes. The engine computes several output
// channels at once, which are called a set here. How many these are depends on the weight mode.

namespace quiren::zuna::V3_0 {

using mlir::zuna::V3_0::ConvWeightMode;

inline constexpr uint32_t kCBRows = 2048;
inline constexpr uint32_t kCBRowBytes = 256;

// Return whether a step can run in the weight modes WgtOC4 and WgtOC8, which compute several
// neighbouring pixels at once. WgtOC4 computes 2 x 2 pixels of an output with at most 4 channels,
// WgtOC8 computes 2 pixels of a row of an output with 8, 24, 40 or 56 channels.
bool MatchCBCtxPattern(const TileCtx& step);
bool MatchCBCtxPattern2(const TileCtx& step);

// Returns how far the groups of pixels that are computed at once lie apart in the input, in columns
// and rows.
NNSize GetEffectiveStride(const TileCtx& step, ConvWeightMode mode);
// Returns the number of output channels in a set.
uint32_t GetOutputsPerSet(ConvWeightMode mode);
// Returns the weight mode in which every step of this kind can run.
ConvWeightMode GetDefaultWeightMode(const TileCtx& step);
// Returns the number of filters that a step has. A transposed convolution has one for each pixel of
// its stride.
inline uint32_t CountSlices(const TileCtx& step) {
  return step.kind == TileComputationKind::TransposedConv ? step.stride.width * step.stride.height
                                                          : 1;
}

struct CBFormulaV2 {
  // Returns the rows for an input tile of this size, or for the only tile of a fully connected
  // layer.
  uint64_t GetRowCbAct(uint32_t tileH, uint32_t tileW) const;
  // Returns the rows for the filters of this many output channels.
  uint64_t GetRowCbWgt(uint32_t outputs) const;

  // What the rows are computed from.
  uint32_t CountInputPacks() const;   // of the longer part, if the input consists of two tensors
  uint64_t CountFilterPacks() const;  // packs of input channels in the filter of one output
  uint64_t GetRowsPerSet() const;
  uint64_t GetEntryOCSet() const;        // quarters of a row for 16 outputs of a depthwise filter
  uint64_t GetHeaderRowsPerSet() const;  // tell which weights a compressed filter leaves out

  const TileCtx& step;
  ConvWeightMode mode = ConvWeightMode::Wgt1OC;
  // Whether the tile includes the channels before the first one, see TileCtx::Channels. It takes
  // less room without them, but then the input must begin with a whole piece of 16 bytes, and is
  // copied if it doesn't.
  bool hasLeadingChannels = true;

 private:
  bool Are8Bit() const;   // both input and filter
  bool IsHybrid() const;  // 8-bit filter for wider data
  // Returns the number of positions in the filter's window. A window that is smaller than the
  // effective stride is filled up to it.
  uint64_t CountTaps() const;
  uint32_t CountChannels(uint32_t part, uint32_t pack) const;
};

}  // namespace quiren::zuna::V3_0
