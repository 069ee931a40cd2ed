#include "proprietary/backends/zuna/v3/buffer/CBFormulaV2.h"

#include <llvm/Support/MathExtras.h>

#include <algorithm>

#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/v3/LayerChecks.h"

namespace quiren::zuna::V3_0 {
namespace {

using Kind = TileComputationKind;
using Mode = ConvWeightMode;

// Returns whether the engine can compute several pixels at once.
bool CanCombinePixels(const TileCtx& step) {
  return step.kind == Kind::Conv || step.kind == Kind::TransposedConv;
}
bool IsCombinableStride(uint32_t stride) { return stride == 1 || stride == 2 || stride == 4; }

NNSize GetStride(const TileCtx& step) {
  return step.kind == Kind::TransposedConv ? NNSize{1, 1} : step.stride;
}

// The engine has 16 lanes. Returns how many outputs each of them computes at once.
uint32_t GetOutputsPerLane(Mode mode) {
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

// Returns the channels of a part of the input that the filter must have weights for: leading
// channels that share a pack with the first one count, too.
uint32_t CBFormulaV2::CountChannels(uint32_t part, uint32_t pack) const {
  const TileCtx::Channels& channels = step.parts[part];
  return channels.count + (hasLeadingChannels ? channels.leading % pack : 0);
}

uint32_t CBFormulaV2::CountInputPacks() const {
  const uint32_t packBytes = step.kind == Kind::FullyConnected ? 16 : 4;
  const uint32_t pack = packBytes / (Are8Bit() ? 1 : 2);
  uint32_t most = 0;
  for (const TileCtx::Channels& part : step.parts) {
    const uint32_t leading = hasLeadingChannels ? part.leading : 0;
    most = std::max<uint32_t>(most, DivideCeil(uint64_t{part.count} + leading, pack));
  }
  return most;
}

uint64_t CBFormulaV2::CountFilterPacks() const {
  const uint32_t packBytes = mode == Mode::WgtDynamicConv ? 16 : 4;
  const uint32_t pack = packBytes / (Are8Bit() ? 1 : 2);
  const uint64_t firstPacks = DivideCeil(CountChannels(0, pack), pack);
  if (mode == Mode::WgtDynamicConv) return firstPacks;
  return (firstPacks + DivideCeil(CountChannels(1, pack), pack)) * step.filterDepth;
}

uint64_t CBFormulaV2::GetRowsPerSet() const {
  // A row has 16 bytes for each lane: four packs, which are shared by the outputs of the lane.
  const uint64_t rows =
      step.kind == Kind::FullyConnected
          ? CountFilterPacks()
          : DivideCeil(CountFilterPacks() * CountTaps(), 4 / GetOutputsPerLane(mode));
  return IsHybrid() ? DivideCeil(rows, 2) : rows;
}

uint64_t CBFormulaV2::GetEntryOCSet() const {
  const uint64_t quarters = DivideCeil(CountTaps(), 4);
  if (Are8Bit()) return quarters;
  return 2 * (IsHybrid() ? DivideCeil(quarters, 2) : quarters);
}

uint64_t CBFormulaV2::GetHeaderRowsPerSet() const {
  if (!step.hasCompressedFilter) return 0;
  constexpr uint32_t kHeaderBitsPerRow = 128;  // of each lane
  const uint32_t pack = Are8Bit() ? 4 : 2;
  const uint64_t inputs = AlignTo(CountChannels(0, pack), pack);
  const uint64_t weights = GetOutputsPerLane(mode) * inputs * CountTaps();
  // There is a bit for each weight, or for each byte of 16-bit integer weights.
  const bool hasBitPerByte = step.inputType == qir::DataType::Int16Symmetric &&
                             step.filterType == qir::DataType::Int16Symmetric;
  return DivideCeil(weights * (hasBitPerByte ? 2 : 1), kHeaderBitsPerRow);
}

uint64_t CBFormulaV2::GetRowCbAct(uint32_t tileH, uint32_t tileW) const {
  const uint64_t packs = CountInputPacks();
  if (step.kind == Kind::FullyConnected) {
    constexpr uint32_t kPacksPerRow = 16;
    constexpr uint64_t kMaxBatch = 8;  // that the engine computes at once
    return DivideCeil(packs * std::min(llvm::PowerOf2Ceil(step.batch), kMaxBatch), kPacksPerRow);
  }

  // The tile is divided into blocks, in each of which 8 x 8 windows begin. A row holds one pack of
  // 8 x 8 pixels, so that a block takes stride.width * stride.height rows for each pack.
  constexpr uint32_t kBlockSide = 8;
  const NNSize stride = GetEffectiveStride(step, mode);
  const uint64_t blocks =
      DivideCeil(tileW, kBlockSide * stride.width) * DivideCeil(tileH, kBlockSide * stride.height);

  // A 3-D convolution loads the next image of its input beside those that its filter needs.
  const uint32_t planes = IsConv3D(step.kind)     ? step.filterDepth + 1
                          : step.IsConcatenated() ? 2
                                                  : 1;
  return blocks * stride.width * stride.height * packs * planes;
}

uint64_t CBFormulaV2::GetRowCbWgt(uint32_t outputs) const {
  if (step.kind == Kind::FullyConnected) {
    // Weights go through a ring, which is somewhat larger than one set of outputs.
    constexpr uint32_t kSpareRows = 15, kRowsOfOtherModes = 32;
    return mode == Mode::WgtFCBatch1248 ? GetRowsPerSet() + GetHeaderRowsPerSet() + kSpareRows
                                        : kRowsOfOtherModes;
  }

  const uint64_t taps = uint64_t{step.kernel.width} * step.kernel.height;
  const uint64_t groups = DivideCeil(outputs, 16);
  if (IsDepthwise(step.kind)) {
    const uint64_t quartersPerGroup = mode == Mode::WgtDynamicDW ? taps : GetEntryOCSet();
    return DivideCeil(groups * quartersPerGroup, 4);
  }
  if (mode == Mode::WgtDynamicConv) return CountFilterPacks() * groups * taps;
  return (GetRowsPerSet() + GetHeaderRowsPerSet()) * DivideCeil(outputs, GetOutputsPerSet(mode));
}

}  // namespace quiren::zuna::V3_0
