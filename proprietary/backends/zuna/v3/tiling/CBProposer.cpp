#include "proprietary/backends/zuna/v3/tiling/CBProposer.h"

#include <llvm/ADT/STLExtras.h>

#include <algorithm>

#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/v3/LayerChecks.h"

namespace quiren::zuna::V3_0 {
namespace {

using Kind = TileComputationKind;
using Mode = ConvWeightMode;

// Rows of the convolution buffer that data can use. The size of its smallest region is subtracted,
// since requests are rounded to regions.
constexpr uint32_t kUsableRows = kCBRows - 256;
constexpr uint32_t kBlockSide = 8;  // pixels

bool HasProposals(Kind kind) { return IsConvolution(kind) && !IsConv3D(kind); }

// Returns the weight modes that a convolution can use, or only `forced` if it is one of them.
llvm::SmallVector<Mode, 5> GetWeightModes(const TileCtx& step, std::optional<Mode> forced) {
  if (step.hasComputedFilter || IsDepthwise(step.kind)) return {GetDefaultWeightMode(step)};
  const bool fitsOC4 = MatchCBCtxPattern(step), fitsOC8 = MatchCBCtxPattern2(step);
  const bool isUsable = forced && *forced <= Mode::WgtDynamicConv &&
                        (*forced != Mode::WgtOC4 || fitsOC4) &&
                        (*forced != Mode::WgtOC8 || fitsOC8);
  if (isUsable) return {*forced};

  llvm::SmallVector<Mode, 5> modes;
  if (fitsOC4) modes.push_back(Mode::WgtOC4);
  if (fitsOC8) modes.push_back(Mode::WgtOC8);
  modes.push_back(Mode::Wgt1OC);
  // The other modes compute several outputs in each lane of the engine.
  constexpr uint32_t kLanes = 16;
  if (step.output.c <= kLanes) return modes;
  if (!IsAsym8Bit(step.inputType) && !IsAsym8Bit(step.filterType)) modes.push_back(Mode::Wgt2OC);
  modes.push_back(Mode::Wgt4OC);
  return modes;
}

// Returns the number of output channels whose filters have room if the buffer holds `copies` of
// them, or 0.
uint32_t GetChannels(const CBFormulaV2& formula, uint32_t copies) {
  const TileCtx& step = formula.step;
  const uint32_t room = kUsableRows / copies;
  if (IsDepthwise(step.kind)) {
    return formula.GetRowCbWgt(step.output.c) <= room ? step.output.c : 0;
  }
  const uint32_t set = formula.mode == Mode::WgtDynamicConv ? 16 : GetOutputsPerSet(formula.mode);
  return room / (formula.GetRowCbWgt(set) * CountSlices(step)) * set;
}

std::optional<CBProposal> Propose(const TileCtx& step, ActAndWgtPlacements placements, Mode mode) {
  // Channels before the first one are dropped if there is no room for them, see CBFormulaV2.
  const CBFormulaV2 formula{step, mode, /*hasLeadingChannels=*/false};
  const NNSize stride = GetEffectiveStride(step, mode);
  // The rows of a block in which 8 x 8 windows begin, and the number of such blocks that have room.
  const uint64_t blockRows =
      formula.GetRowCbAct(kBlockSide * stride.height, kBlockSide * stride.width);
  const uint64_t blocks = kUsableRows / GetNumOfMemoryRequests(placements.activations) / blockRows;
  const uint32_t channels = GetChannels(formula, GetNumOfMemoryRequests(placements.weights));
  if (blocks == 0 || channels == 0) return std::nullopt;
  const uint32_t side = kBlockSide * blocks;
  return CBProposal{placements, mode, {side * stride.width, side * stride.height, channels}};
}

// Returns a smaller rank for faster modes, which compute more outputs at once.
uint32_t GetRank(Mode mode) {
  return mode == Mode::Wgt1OC ? 3 : mode == Mode::Wgt2OC ? 2 : mode == Mode::Wgt4OC ? 1 : 0;
}

}  // namespace

llvm::SmallVector<CBProposal, 16> Propose(const TileCtx& step, std::optional<Mode> forced) {
  llvm::SmallVector<CBProposal, 16> proposals;
  if (!HasProposals(step.kind)) return proposals;
  auto modes = GetWeightModes(step, forced);
  llvm::stable_sort(modes, [](Mode a, Mode b) { return GetRank(a) < GetRank(b); });
  // Modes with two filters in the buffer come first, however little room they leave to the input.
  auto allPlacements = GetPlacements(step);
  llvm::stable_sort(allPlacements, [](const ActAndWgtPlacements& a, const ActAndWgtPlacements& b) {
    return GetNumOfMemoryRequests(a.weights) > GetNumOfMemoryRequests(b.weights);
  });
  for (const ActAndWgtPlacements& placements : allPlacements) {
    for (const Mode mode : modes) {
      if (const auto proposal = Propose(step, placements, mode)) proposals.push_back(*proposal);
    }
  }
  return proposals;
}

std::optional<TileSize> GetCutoffLargestOTile(const TileCtx& step,
                                              std::optional<ActAndWgtPlacements> placements,
                                              Mode weightMode) {
  if (!HasProposals(step.kind)) return step.output;

  // The most that any proposal has room for, along each axis.
  TileSize room;
  for (const CBProposal& proposal : Propose(step, weightMode)) {
    if (placements && proposal.placements != *placements) continue;
    room = {std::max(room.w, proposal.room.w), std::max(room.h, proposal.room.h),
            std::max(room.c, proposal.room.c)};
  }
  if (room.c == 0) return std::nullopt;

  const auto getOutput = [&](uint32_t input, uint32_t padding, uint32_t kernel, uint32_t stride,
                             uint32_t dilation) {
    if (step.kind == Kind::TransposedConv) return (input - 1) * stride + kernel;
    const uint32_t window = (kernel - 1) * dilation + 1;
    return input + padding < window ? 0 : (input + padding - window) / stride + 1;
  };
  const NNPadding& padding = step.padding;
  const TileSize tile = {
      std::min(step.output.w, getOutput(room.w, padding.left + padding.right, step.kernel.width,
                                        step.stride.width, step.dilation.width)),
      std::min(step.output.h, getOutput(room.h, padding.top + padding.bottom, step.kernel.height,
                                        step.stride.height, step.dilation.height)),
      std::min(step.output.c, room.c)};
  if (tile.w == 0 || tile.h == 0) return std::nullopt;
  return tile;
}

}  // namespace quiren::zuna::V3_0
