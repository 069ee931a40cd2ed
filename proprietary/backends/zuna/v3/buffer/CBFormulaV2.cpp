#include "proprietary/backends/zuna/v3/buffer/CBFormulaV2.h"

#include <llvm/Support/MathExtras.h>

#include <algorithm>

#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/v3/LayerChecks.h"

namespace quiren::zuna::V3_0 {
namespace {

using Kind = TileComputationKind;
using Mode = ConvWeightMode;

// Others are always computed pixel by pixel.
bool HasPattern(const TileCtx& step) {
  return step.kind == Kind::Conv || step.kind == Kind::TransposedConv;
}
bool IsPatternStride(uint32_t stride) { return stride == 1 || stride == 2 || stride == 4; }

NNSize GetStride(const TileCtx& step) {
  return step.kind == Kind::TransposedConv ? NNSize{1, 1} : step.stride;
}

// 1, 2 or 4 outputs that share a lane.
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
  return HasPattern(step) && step.output.c <= 4 && IsPatternStride(stride.width) &&
         IsPatternStride(stride.height);
}

bool MatchCBCtxPattern2(const TileCtx& step) {
  // Nothing lays the slices of a transposed convolution like this.
  return HasPattern(step) && step.kind != Kind::TransposedConv && step.output.c <= 64 &&
         step.output.c % 16 == 8 && IsPatternStride(GetStride(step).width);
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

bool CBFormulaV2::IsNarrow() const { return Is8Bit(step.inputType) && Is8Bit(step.filterType); }
bool CBFormulaV2::IsHybrid() const { return !Is8Bit(step.inputType) && Is8Bit(step.filterType); }

uint64_t CBFormulaV2::CountTaps() const {
  const NNSize stride = GetEffectiveStride(step, mode);
  return uint64_t{std::max(step.kernel.height, stride.height)} *
         std::max(step.kernel.width, stride.width);
}

// Leading channels count as far as they share a pack with the first one.
uint32_t CBFormulaV2::CountChannels(uint32_t part, uint32_t pack) const {
  const TileCtx::Channels& channels = step.parts[part];
  return channels.count + (hasLeadingChannels ? channels.leading % pack : 0);
}

uint32_t CBFormulaV2::GetInputSets() const {
  const uint32_t pack = (step.kind == Kind::FullyConnected ? 16 : 4) / (IsNarrow() ? 1 : 2);
  uint32_t most = 0;
  for (const TileCtx::Channels& part : step.parts) {
    const uint32_t leading = hasLeadingChannels ? part.leading : 0;
    most = std::max<uint32_t>(most, DivideCeil(uint64_t{part.count} + leading, pack));
  }
  return most;
}

uint64_t CBFormulaV2::GetFilterSets() const {
  const uint32_t wide = IsNarrow() ? 1 : 2;
  if (mode == Mode::WgtDynamicConv) return DivideCeil(CountChannels(0, 16 / wide), 16 / wide);
  const uint32_t pack = 4 / wide;
  const uint64_t sets =
      DivideCeil(CountChannels(0, pack), pack) + DivideCeil(CountChannels(1, pack), pack);
  return sets * step.filterDepth;
}

uint64_t CBFormulaV2::GetRowOCSet() const {
  const uint64_t rows =
      step.kind == Kind::FullyConnected
          ? GetFilterSets()
          : DivideCeil(GetFilterSets() * CountTaps(), 4 / GetOutputsPerLane(mode));
  return IsHybrid() ? DivideCeil(rows, 2) : rows;
}

uint64_t CBFormulaV2::GetEntryOCSet() const {
  const uint64_t entries = DivideCeil(CountTaps(), 4);
  if (IsNarrow()) return entries;
  return 2 * (IsHybrid() ? DivideCeil(entries, 2) : entries);
}

uint64_t CBFormulaV2::GetHeaderRows() const {
  if (!step.hasCompressedFilter) return 0;
  const uint32_t pack = IsNarrow() ? 4 : 2;
  const uint64_t inputs = AlignTo(CountChannels(0, pack), pack);
  const bool isWide = step.inputType == qir::DataType::Int16Symmetric &&
                      step.filterType == qir::DataType::Int16Symmetric;
  return DivideCeil(GetOutputsPerLane(mode) * inputs * CountTaps() * (isWide ? 2 : 1), 128);
}

uint64_t CBFormulaV2::GetRowCbAct(uint32_t tileH, uint32_t tileW) const {
  const uint64_t sets = GetInputSets();
  if (step.kind == Kind::FullyConnected) {
    return DivideCeil(sets * std::min<uint64_t>(llvm::PowerOf2Ceil(step.batch), 8), 16);
  }
  const NNSize stride = GetEffectiveStride(step, mode);
  const uint64_t blocks =
      DivideCeil(tileW, 8 * stride.width) * DivideCeil(tileH, 8 * stride.height);
  // The next layer of a body is loaded beside those that the filter needs.
  const uint32_t planes = IsConv3D(step.kind)     ? step.filterDepth + 1
                          : step.IsConcatenated() ? 2
                                                  : 1;
  return blocks * stride.width * stride.height * sets * planes;
}

uint64_t CBFormulaV2::GetRowCbWgt(uint32_t outputs) const {
  const uint64_t taps = uint64_t{step.kernel.width} * step.kernel.height;
  const uint64_t sets = DivideCeil(outputs, 16);
  if (step.kind == Kind::FullyConnected) {
    return mode == Mode::WgtFCBatch1248 ? GetRowOCSet() + GetHeaderRows() + 15 : 32;
  }
  if (IsDepthwise(step.kind)) {
    return DivideCeil(sets * (mode == Mode::WgtDynamicDW ? taps : GetEntryOCSet()), 4);
  }
  if (mode == Mode::WgtDynamicConv) return GetFilterSets() * sets * taps;
  return (GetRowOCSet() + GetHeaderRows()) * DivideCeil(outputs, GetOutputsPerSet(mode));
}

}  // namespace quiren::zuna::V3_0
