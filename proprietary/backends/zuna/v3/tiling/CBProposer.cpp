#include "proprietary/backends/zuna/v3/tiling/CBProposer.h"

#include <llvm/ADT/STLExtras.h>

#include <algorithm>

#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/v3/LayerChecks.h"

namespace quiren::zuna::V3_0 {
namespace {

using Kind = TileComputationKind;
using Mode = ConvWeightMode;

// Proposals count on all rows of the convolution buffer except 256, the size of its smallest
// regions.
constexpr uint32_t kUsableRows = kCBRows - 256;
// Proposals estimate the size of an input tile in blocks. Along each axis, the window takes 8 steps
// in a block.
constexpr uint32_t kBlockSide = 8;

bool HasProposals(Kind kind) { return IsConvolution(kind) && !IsConv3D(kind); }

// Returns the weight modes that a convolution can use. They say how many outputs the engine
// computes at once. If `forced` is one of them, returns only that.
llvm::SmallVector<Mode, 5> GetWeightModes(const TileCtx& step, std::optional<Mode> forced) {
  if (step.hasComputedFilter || IsDepthwise(step.kind)) return {GetDefaultWeightMode(step)};

  // WgtOC4 and WgtOC8 compute several pixels at once, which is only possible for certain numbers of
  // output channels.
  const bool fitsOC4 = MatchCBCtxPattern(step), fitsOC8 = MatchCBCtxPattern2(step);
  if (forced) {
    // The enumerators behind WgtDynamicConv are for depthwise and fully connected layers.
    const bool isForConvolutions = *forced <= Mode::WgtDynamicConv;
    const bool isUsable = *forced == Mode::WgtOC4   ? fitsOC4
                          : *forced == Mode::WgtOC8 ? fitsOC8
                                                    : isForConvolutions;
    if (isUsable) return {*forced};
  }

  llvm::SmallVector<Mode, 5> modes;
  if (fitsOC4) modes.push_back(Mode::WgtOC4);
  if (fitsOC8) modes.push_back(Mode::WgtOC8);
  modes.push_back(Mode::Wgt1OC);

  // The other modes compute several outputs in each lane of the engine.
  constexpr uint32_t kLanes = 16;
  if (step.output.c <= kLanes) return modes;

  // 8-bit types with a zero point don't get Wgt2OC here.
  if (!IsAsym8Bit(step.inputType) && !IsAsym8Bit(step.filterType)) modes.push_back(Mode::Wgt2OC);
  modes.push_back(Mode::Wgt4OC);
  return modes;
}

// Returns for how many output channels the convolution buffer has room to hold the filter, if it
// needs `copies` places for it. Returns 0 if there isn't enough room.
uint32_t GetChannels(const CBFormulaV2& formula, uint32_t copies) {
  const TileCtx& step = formula.step;
  const uint32_t room = kUsableRows / copies;
  if (IsDepthwise(step.kind)) {
    return formula.GetRowCbWgt(step.output.c) <= room ? step.output.c : 0;
  }
  // The engine computes a set of outputs at once, so there must be room for whole sets.
  const uint32_t set = formula.mode == Mode::WgtDynamicConv ? 16 : GetOutputsPerSet(formula.mode);
  return room / (formula.GetRowCbWgt(set) * CountSlices(step)) * set;
}

// Estimates how large the tiles of a convolution can be if its tiles and filters share the
// convolution buffer as `placements` says. The weight mode `mode` says how many outputs the engine
// computes at once. Returns std::nullopt if there is no room for any tile.
std::optional<CBProposal> Propose(const TileCtx& step, ActAndWgtPlacements placements, Mode mode) {
  // Leave out leading channels, which lie before the input in the same 16 bytes of memory. If there
  // is no room for them, the input can be copied so that it has none.
  const CBFormulaV2 formula{step, mode, /*hasLeadingChannels=*/false};

  // Count the blocks of the input that have room.
  const NNSize stride = GetEffectiveStride(step, mode);
  const uint64_t rowsPerBlock =
      formula.GetRowCbAct(kBlockSide * stride.height, kBlockSide * stride.width);
  const uint64_t rowsPerTile = kUsableRows / GetNumOfMemoryRequests(placements.activations);
  const uint64_t blocks = rowsPerTile / rowsPerBlock;

  const uint32_t channels = GetChannels(formula, GetNumOfMemoryRequests(placements.weights));
  if (blocks == 0 || channels == 0) return std::nullopt;
  const uint32_t side = kBlockSide * blocks;
  return CBProposal{placements, mode, {side * stride.width, side * stride.height, channels}};
}

// Returns a smaller rank for modes that compute more outputs or pixels at once.
uint32_t GetRank(Mode mode) {
  return mode == Mode::Wgt1OC ? 3 : mode == Mode::Wgt2OC ? 2 : mode == Mode::Wgt4OC ? 1 : 0;
}

}  // namespace

// Estimates how large the tiles of a convolution can be, for each way in which its input and its
// filter can share the convolution buffer, and for each weight mode, which says how many outputs
// the engine computes at once. If the convolution can use the mode `forced`, tries only that.
llvm::SmallVector<CBProposal, 16> Propose(const TileCtx& step, std::optional<Mode> forced) {
  llvm::SmallVector<CBProposal, 16> proposals;
  if (!HasProposals(step.kind)) return proposals;
  auto modes = GetWeightModes(step, forced);
  llvm::stable_sort(modes, [](Mode a, Mode b) { return GetRank(a) < GetRank(b); });

  // Prefer placements with two places for the filter, even if they leave little room for the input.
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

// Returns the largest width, height and number of channels that the search for tiles should try for
// the output of a convolution.
std::optional<TileSize> GetCutoffLargestOTile(const TileCtx& step,
                                              std::optional<ActAndWgtPlacements> placements,
                                              Mode weightMode) {
  if (!HasProposals(step.kind)) return step.output;

  // Take the most that any proposal has room for, along each axis.
  TileSize room;
  for (const CBProposal& proposal : Propose(step, weightMode)) {
    if (placements && proposal.placements != *placements) continue;
    room = {std::max(room.w, proposal.room.w), std::max(room.h, proposal.room.h),
            std::max(room.c, proposal.room.c)};
  }
  if (room.c == 0) return std::nullopt;

  // The width and the height are those of the input. Compute which output they are enough for.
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
