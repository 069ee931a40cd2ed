#pragma once

#include "proprietary/backends/zuna/v3/TileCfg.h"
#include "proprietary/backends/zuna/v3/dialect/Modes.h"

// How many rows of the convolution buffer a tile takes, and the part of a filter that it needs. It
// has 2,048 rows of 256 bytes.

namespace quiren::zuna::V3_0 {

using mlir::zuna::V3_0::ConvWeightMode;

inline constexpr uint32_t kCBRowBytes = 256;

// Results of at most 4 channels can be computed for four pixels at once (WgtOC4), those with 8
// channels beyond a multiple of 16 for two (WgtOC8).
bool MatchCBCtxPattern(const TileCtx& step);
bool MatchCBCtxPattern2(const TileCtx& step);

// Between groups of pixels that are computed together.
NNSize GetEffectiveStride(const TileCtx& step, ConvWeightMode mode);
// Outputs that are computed together.
uint32_t GetOutputsPerSet(ConvWeightMode mode);
// The one that is always possible.
ConvWeightMode GetDefaultWeightMode(const TileCtx& step);
// A transposed convolution has a filter for each pixel of its stride.
inline uint32_t CountSlices(const TileCtx& step) {
  return step.kind == TileComputationKind::TransposedConv ? step.stride.width * step.stride.height
                                                          : 1;
}

struct CBFormulaV2 {
  // Rows for an input tile of this size, or for the only tile of a fully connected layer.
  uint64_t GetRowCbAct(uint32_t tileH, uint32_t tileW) const;
  // Rows for the filters of so many outputs.
  uint64_t GetRowCbWgt(uint32_t outputs) const;

  // The terms of which those two consist.
  uint32_t GetInputSets() const;   // groups of input channels, the larger part of two
  uint64_t GetFilterSets() const;  // the same in the filter, all parts
  uint64_t GetRowOCSet() const;    // rows for a set of outputs
  uint64_t GetEntryOCSet() const;  // depthwise, in quarters of a row
  uint64_t GetHeaderRows() const;  // for a set of outputs: which weights are left out

  const TileCtx& step;
  ConvWeightMode mode = ConvWeightMode::Wgt1OC;
  // The convolution can do without them when nobody else needs the bytes before the first channel.
  bool hasLeadingChannels = true;

 private:
  bool IsNarrow() const;
  bool IsHybrid() const;  // 8-bit filter for wider data
  uint64_t CountTaps() const;
  uint32_t CountChannels(uint32_t part, uint32_t pack) const;
};

}  // namespace quiren::zuna::V3_0
