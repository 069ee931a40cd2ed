#include "proprietary/backends/zuna/v3/buffer/CBFormulaV2.h"

#include <llvm/Support/MathExtras.h>

#include <algorithm>

#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/v3/LayerChecks.h"

namespace quiren::zuna::V3_0 {
namespace {

using Kind = TileComputationKind;
using Mode = ConvWeightMode;

// Returns whether the convolution engine can compute several neighbouring pixels of this kind of
// step at once.
bool CanCombinePixels(const TileCtx& step) {
  return step.kind == Kind::Conv || step.kind == Kind::TransposedConv;
}
bool IsCombinableStride(uint32_t stride) { return stride == 1 || stride == 2 || stride == 4; }

NNSize GetStride(const TileCtx& step) {
  return step.kind == Kind::TransposedConv ? NNSize{1, 1} : step.stride;
}

// Returns how many results each of the convolution engine's 16 lanes computes at once. This depends
// on `mode`, the layout of the filter. A result is one output channel of one pixel.
uint32_t GetResultsPerLane(Mode mode) {
  switch (mode) {
    case Mode::Wgt1OC:
    case Mode::WgtOC4:
      return 1;
    case Mode::Wgt2OC:
    case Mode::WgtOC8:
      return 2;
    default:
      return 4;
  }
}

// Returns how many rows of the convolution buffer the input of a fully connected layer takes.
// `packs` is the number of packs for each image of the batch.
uint64_t GetInputRowsOfFullyConnected(uint64_t packs, uint32_t batch) {
  constexpr uint32_t kPacksPerRow = 16;
  constexpr uint64_t kMaxBatch = 8;  // that the engine computes at once
  const uint64_t imagesAtOnce = std::min(llvm::PowerOf2Ceil(batch), kMaxBatch);
  return DivideCeil(packs * imagesAtOnce, kPacksPerRow);
}

// Returns how many images, or tensors, the convolution buffer holds at a time: two tensors for a
// concatenated input, and one image more than the filter needs for a 3-D convolution.
uint32_t CountPlanes(const TileCtx& step) {
  if (IsConv3D(step.kind)) return step.filterDepth + 1;
  return step.IsConcatenated() ? 2 : 1;
}

}  // namespace

bool MatchCBCtxPattern(const TileCtx& step) {
  const NNSize stride = GetStride(step);
  return CanCombinePixels(step) && step.output.c <= 4 && IsCombinableStride(stride.width) &&
         IsCombinableStride(stride.height);
}

bool MatchCBCtxPattern2(const TileCtx& step) {
  // There is no layout for the filters of a transposed convolution in this mode.
  return CanCombinePixels(step) && step.kind != Kind::TransposedConv && step.output.c <= 64 &&
         step.output.c % 16 == 8 && IsCombinableStride(GetStride(step).width);
}

NNSize GetEffectiveStride(const TileCtx& step, Mode mode) {
  const NNSize stride = GetStride(step);
  const uint32_t columns = mode == Mode::WgtOC4 || mode == Mode::WgtOC8 ? 2 : 1;
  return {stride.width * columns, stride.height * (mode == Mode::WgtOC4 ? 2 : 1)};
}

// Returns how many output channels all 16 lanes of the convolution engine compute together at once.
// This is called a set of outputs. In the modes WgtOC4 and WgtOC8, the engine computes several
// neighbouring pixels at once, and therefore fewer channels.
uint32_t GetOutputsPerSet(Mode mode) {
  switch (mode) {
    case Mode::WgtOC4:
      return 4;
    case Mode::Wgt1OC:
    case Mode::WgtOC8:
      return 16;
    case Mode::Wgt2OC:
      return 32;
    default:
      return 64;
  }
}

Mode GetDefaultWeightMode(const TileCtx& step) {
  if (IsDepthwise(step.kind)) return step.hasComputedFilter ? Mode::WgtDynamicDW : Mode::WgtDW;
  if (step.hasComputedFilter) return Mode::WgtDynamicConv;
  return step.kind == Kind::FullyConnected ? Mode::WgtFCBatch1248 : Mode::Wgt1OC;
}

bool CBFormulaV2::Are8Bit() const { return Is8Bit(step.inputType) && Is8Bit(step.filterType); }
bool CBFormulaV2::IsHybrid() const { return !Is8Bit(step.inputType) && Is8Bit(step.filterType); }

uint64_t CBFormulaV2::CountTaps() const {
  const NNSize stride = GetEffectiveStride(step, mode);
  return uint64_t{std::max(step.kernel.height, stride.height)} *
         std::max(step.kernel.width, stride.width);
}

// Leading channels that share a pack with the first channel of the input need weights, too.
uint32_t CBFormulaV2::CountChannels(uint32_t part, uint32_t pack) const {
  const TileCtx::Channels& channels = step.parts[part];
  return channels.count + (hasLeadingChannels ? channels.leading % pack : 0);
}

// Returns in how many packs the channels of an input pixel are stored. A pack has 4 bytes, or 16
// for a fully connected layer. If the input consists of two tensors, both get as much room as the
// one with more packs.
uint32_t CBFormulaV2::CountInputPacks() const {
  const uint32_t packBytes = step.kind == Kind::FullyConnected ? 16 : 4;
  const uint32_t channelsPerPack = packBytes / (Are8Bit() ? 1 : 2);
  uint32_t mostPacks = 0;
  for (const TileCtx::Channels& part : step.parts) {
    const uint32_t leading = hasLeadingChannels ? part.leading : 0;
    const uint64_t packs = DivideCeil(uint64_t{part.count} + leading, channelsPerPack);
    mostPacks = std::max<uint32_t>(mostPacks, packs);
  }
  return mostPacks;
}

// Returns in how many packs the weights of an output are stored for each tap of the filter. A pack
// has the weights for a few input channels.
uint64_t CBFormulaV2::CountFilterPacks() const {
  const uint32_t packBytes = mode == Mode::WgtDynamicConv ? 16 : 4;
  const uint32_t channelsPerPack = packBytes / (Are8Bit() ? 1 : 2);
  const auto countPacks = [&](uint32_t part) {
    return DivideCeil(CountChannels(part, channelsPerPack), channelsPerPack);
  };
  if (mode == Mode::WgtDynamicConv) return countPacks(0);
  return (countPacks(0) + countPacks(1)) * step.filterDepth;
}

// Returns how many rows of the convolution buffer the weights take for a set of outputs, which the
// engine computes at once.
uint64_t CBFormulaV2::GetRowsPerSet() const {
  // A row has 16 bytes for each lane: four packs, which the results of the lane share.
  const uint32_t packsPerResult = 4 / GetResultsPerLane(mode);
  const uint64_t rows = step.kind == Kind::FullyConnected
                            ? CountFilterPacks()
                            : DivideCeil(CountFilterPacks() * CountTaps(), packsPerResult);
  return IsHybrid() ? DivideCeil(rows, 2) : rows;
}

uint64_t CBFormulaV2::GetEntryOCSet() const {
  const uint64_t quarters = DivideCeil(CountTaps(), 4);
  if (Are8Bit()) return quarters;
  return 2 * (IsHybrid() ? DivideCeil(quarters, 2) : quarters);
}

// A compressed filter leaves out its most frequent value. Its weights have a header with a bit for
// each of them, which tells whether the weight is there.
uint64_t CBFormulaV2::GetHeaderRowsPerSet() const {
  if (!step.hasCompressedFilter) return 0;
  constexpr uint32_t kHeaderBitsPerRow = 128;  // of each lane
  const uint32_t channelsPerPack = Are8Bit() ? 4 : 2;
  const uint64_t inputs = AlignTo(CountChannels(0, channelsPerPack), channelsPerPack);
  const uint64_t weights = GetResultsPerLane(mode) * inputs * CountTaps();
  // If both input and weights are 16-bit integers, there is a bit for each byte.
  const bool hasBitPerByte = step.inputType == qir::DataType::Int16Symmetric &&
                             step.filterType == qir::DataType::Int16Symmetric;
  return DivideCeil(weights * (hasBitPerByte ? 2 : 1), kHeaderBitsPerRow);
}

// Returns how many rows an input tile takes in the convolution buffer, the memory on the chip from
// which the convolution engine reads. `tileH` and `tileW` are the height and the width of the tile.
// A pixel consists of packs, which hold a few channels each.
uint64_t CBFormulaV2::GetRowCbAct(uint32_t tileH, uint32_t tileW) const {
  const uint64_t packs = CountInputPacks();  // of each pixel
  if (step.kind == Kind::FullyConnected) return GetInputRowsOfFullyConnected(packs, step.batch);

  // Divide the tile into blocks. In each block begin 8 x 8 windows, which lie a stride apart.
  constexpr uint32_t kWindows = 8;  // along each axis
  const NNSize stride = GetEffectiveStride(step, mode);
  const uint32_t blockWidth = kWindows * stride.width, blockHeight = kWindows * stride.height;
  const uint64_t blocks = DivideCeil(tileW, blockWidth) * DivideCeil(tileH, blockHeight);

  // A row of the buffer holds one pack for each of 8 x 8 pixels. So for each pack of its pixels, a
  // block takes as many rows as there are pixels in a stride.
  const uint64_t rowsPerPack = uint64_t{stride.width} * stride.height;
  return blocks * rowsPerPack * packs * CountPlanes(step);
}

// Returns how many rows the weights for `outputs` output channels take in the convolution buffer,
// the memory on the chip from which the convolution engine reads. The engine computes the outputs
// in sets: those of a set at the same time, and one set after the other.
uint64_t CBFormulaV2::GetRowCbWgt(uint32_t outputs) const {
  if (step.kind == Kind::FullyConnected) {
    // All weights pass through a ring. In most modes, it always has the same size.
    constexpr uint32_t kFixedRingRows = 32;
    if (mode != Mode::WgtFCBatch1248) return kFixedRingRows;
    // Here, it is somewhat larger than the weights for one set of outputs.
    constexpr uint32_t kSpareRows = 15;
    return GetRowsPerSet() + GetHeaderRowsPerSet() + kSpareRows;
  }

  // A filter has a weight for each tap, that is, for each position in its window.
  const uint64_t taps = uint64_t{step.kernel.width} * step.kernel.height;
  const uint64_t groups = DivideCeil(outputs, 16);  // an output for each lane
  if (IsDepthwise(step.kind)) {
    // The filters of 16 outputs don't fill whole rows, so they are counted in quarters of a row.
    const uint64_t quarterRowsPerGroup = mode == Mode::WgtDynamicDW ? taps : GetEntryOCSet();
    return DivideCeil(groups * quarterRowsPerGroup, 4);
  }

  // A filter that the network computes isn't rearranged for these sets.
  if (mode == Mode::WgtDynamicConv) return CountFilterPacks() * groups * taps;
  return (GetRowsPerSet() + GetHeaderRowsPerSet()) * DivideCeil(outputs, GetOutputsPerSet(mode));
}

}  // namespace quiren::zuna::V3_0
