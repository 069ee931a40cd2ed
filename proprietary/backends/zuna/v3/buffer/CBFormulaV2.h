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

// Returns how many images the convolution buffer holds at once for an input tile. A 3-D convolution
// needs several images. An input that consists of two tensors counts as two images. For any other
// step, returns 1.
uint32_t CountImagesInBuffer(const TileCtx& step);

// Computes the rows that a step takes in the convolution buffer.
struct CBFormulaV2 {
  // Returns how many rows of the convolution buffer an input tile of this size takes. The rows
  // of a fully connected layer don't depend on the size.
  uint64_t GetRowCbAct(uint32_t tileH, uint32_t tileW) const;
  // Returns how many rows of the convolution buffer the weights for `outputs` output channels take.
  // If the step has several filters (see CountSlices), this is the number for each filter. For a
  // fully connected layer, the number doesn't depend on `outputs`, since new weights replace those
  // that have been read.
  uint64_t GetRowCbWgt(uint32_t outputs) const;

  // Returns how many packs of channels a pixel of the input has. If the input consists of two
  // tensors, returns the larger one of their two numbers.
  uint32_t CountInputPacks() const;
  // Returns how many packs of weights one output channel has at each position (row and column) of
  // the filter's window. A 3-D filter with a depth of 3, for example, has three times as many as a
  // 2-D filter.
  uint64_t CountFilterPacks() const;
  // Returns how many rows the weights for a set of outputs take (see GetOutputsPerSet).
  uint64_t GetRowsPerSet() const;
  // Returns the size of a constant depthwise filter for 16 output channels. The unit is a quarter
  // of a row of the convolution buffer, that is, 64 bytes.
  uint64_t GetEntryOCSet() const;
  // Returns how many rows of the convolution buffer the header of a compressed filter takes for a
  // set of outputs. Compression leaves out one value, normally the most frequent one, and the
  // header tells where. Returns 0 if the filter isn't compressed.
  uint64_t GetHeaderRowsPerSet() const;

  const TileCtx& step;
  ConvWeightMode mode = ConvWeightMode::Wgt1OC;
  // Whether the tile has room for the leading channels. They aren't needed, but are normally loaded
  // with the input, since memory is read in pieces of 16 bytes (see TileCtx::Channels). Without
  // them, the tile can take less room. But then an input that has leading channels must be copied
  // beforehand, to the start of a piece.
  bool hasLeadingChannels = true;

 private:
  bool Are8Bit() const;   // whether both the input and the filter are
  bool IsHybrid() const;  // whether the filter is 8-bit, and the input has wider numbers
  // Returns the number of taps of the filter, that is, the rows of its window times the columns. A
  // window that is smaller than the effective stride is filled up to it, along each axis.
  uint64_t CountTaps() const;
  // The input of a convolution can consist of two tensors. Returns how many packs the weights for
  // one of them take (`tensor` is 0 or 1), for one output channel at one position of the filter's
  // window. A pack has the weights for `channelsPerPack` input channels.
  uint64_t CountPacks(uint32_t tensor, uint32_t channelsPerPack) const;
  // Returns for how many input channels a compressed filter has weights.
  uint64_t CountStoredChannels() const;
};

}  // namespace quiren::zuna::V3_0
