#pragma once

#include "proprietary/backends/zuna/v3/TileCfg.h"
#include "proprietary/backends/zuna/v3/dialect/Modes.h"

// The convolution buffer is memory on ZUNA's chip, from which the convolution engine reads. It
// holds tiles of inputs, and the parts of filters that these tiles need. The functions here compute
// how many of its 2,048 rows a tile, or its part of the filter, takes. A row has 256 bytes.
//
// In a row, input channels lie in packs of 4 bytes. In inputs of fully connected layers, and in
// filters that the network computes for plain convolutions, a pack has 16 bytes. The engine
// computes several output channels at once, which are called a set here. Their number depends on
// the weight mode.

namespace quiren::zuna::V3_0 {

using mlir::zuna::V3_0::ConvWeightMode;

inline constexpr uint32_t kCBRows = 2048;
inline constexpr uint32_t kCBRowBytes = 256;

// The weight modes of plain convolutions, by what the engine computes at once. The first two are
// for certain numbers of output channels, and compute several neighbouring pixels.
inline constexpr ConvWeightMode k4ChannelsOf4Pixels = ConvWeightMode::WgtOC4,
                                k16ChannelsOf2Pixels = ConvWeightMode::WgtOC8,
                                k16ChannelsOfPixel = ConvWeightMode::Wgt1OC,
                                k32ChannelsOfPixel = ConvWeightMode::Wgt2OC,
                                k64ChannelsOfPixel = ConvWeightMode::Wgt4OC;

// Return whether a step with a constant filter can run in the weight mode WgtOC4 (the first
// function) or WgtOC8 (the second one). These modes compute several neighbouring pixels at once:
// WgtOC4 computes 2 x 2 pixels of an output with at most 4 channels, WgtOC8 computes 2 pixels of a
// row of an output with 8, 24, 40 or 56 channels.
bool MatchCBCtxPattern(const TileCtx& step);
bool MatchCBCtxPattern2(const TileCtx& step);
inline bool CanUseWgtOC4(const TileCtx& step) { return MatchCBCtxPattern(step); }
inline bool CanUseWgtOC8(const TileCtx& step) { return MatchCBCtxPattern2(step); }

// Returns the stride from one group of pixels that are computed at once to the next, in columns and
// rows of the input. This is the stride of the step, or 1 for a transposed convolution, multiplied
// by the number of columns and rows in a group.
NNSize GetEffectiveStride(const TileCtx& step, ConvWeightMode mode);
// Returns how many output channels the engine computes at once, which are called a set. `mode` must
// not be one for depthwise or computed filters.
uint32_t GetOutputsPerSet(ConvWeightMode mode);
// Returns a weight mode that the step supports. It only depends on the step's kind, and on whether
// the network computes the filter.
ConvWeightMode GetDefaultWeightMode(const TileCtx& step);
// Returns the number of filters that a step has. A transposed convolution computes several output
// pixels for each input pixel, and has a filter for each of them.
inline uint32_t CountSlices(const TileCtx& step) {
  return step.kind == TileComputationKind::TransposedConv ? step.stride.width * step.stride.height
                                                          : 1;
}

// Returns how many images of a 3-D convolution, or tensors of a concatenated input, the convolution
// buffer holds for a tile. Returns 1 for any other step.
uint32_t CountImagesInBuffer(const TileCtx& step);

// Computes the rows that a step takes in the convolution buffer.
struct CBFormulaV2 {
  // Returns how many rows of the convolution buffer an input tile of this size takes. The rows
  // of a fully connected layer don't depend on the size.
  uint64_t GetRowCbAct(uint32_t tileH, uint32_t tileW) const;
  // Returns how many rows each filter of the step (see CountSlices) takes for this many output
  // channels. For a fully connected layer, returns the size of the ring through which all weights
  // pass.
  uint64_t GetRowCbWgt(uint32_t outputs) const;

  // Returns how many packs of channels a pixel of the input has. If the input consists of two
  // tensors, returns the larger one of their two numbers.
  uint32_t CountInputPacks() const;
  // Returns how many packs of weights the filter of one output has at each position (row and
  // column) of its window. This includes the whole depth of a 3-D filter.
  uint64_t CountFilterPacks() const;
  // Returns how many rows the weights for a set of outputs take (see GetOutputsPerSet).
  uint64_t GetRowsPerSet() const;
  // Returns how many quarters of a row the weights for 16 outputs of a constant depthwise filter
  // take.
  uint64_t GetEntryOCSet() const;
  // Returns how many rows the header of a compressed filter takes for a set of outputs. Its bits
  // say what the filter leaves out.
  uint64_t GetHeaderRowsPerSet() const;

  const TileCtx& step;
  ConvWeightMode mode = ConvWeightMode::Wgt1OC;
  // Whether the tile includes the leading channels, which lie before the input in the same piece of
  // 16 bytes (see TileCtx::Channels). Without them, the tile can take less room. But then the input
  // must begin with a whole piece, and is copied beforehand if it doesn't.
  bool hasLeadingChannels = true;

 private:
  bool Are8Bit() const;   // whether both the input and the filter are
  bool IsHybrid() const;  // whether the filter is 8-bit, and the input has wider numbers
  // Returns the number of taps of the filter, that is, the rows of its window times the columns. A
  // window that is smaller than the effective stride is filled up to it, along each axis.
  uint64_t CountTaps() const;
  // Returns how many packs the weights of one output take at one tap, for one of the tensors of the
  // input. `tensor` is 0 or 1, since the input can consist of two tensors.
  uint64_t CountPacks(uint32_t tensor, uint32_t channelsPerPack) const;
  // Returns for how many input channels a compressed filter has weights.
  uint64_t CountStoredChannels() const;
};

}  // namespace quiren::zuna::V3_0
