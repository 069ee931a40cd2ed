#include "proprietary/backends/zuna/v3/tiling/CBProposer.h"

#include <llvm/ADT/STLExtras.h>

#include <algorithm>

#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/v3/LayerChecks.h"

namespace quiren::zuna::V3_0 {
namespace {

using Kind = TileComputationKind;
using Mode = ConvWeightMode;

// Proposals assume that tiles can use all rows of the convolution buffer except 256. This is the
// size of the buffer's smallest regions.
constexpr uint32_t kUsableRows = kCBRows - 256;
// Proposals measure an input tile in blocks. This is how many steps the filter takes in a block,
// along each axis.
constexpr uint32_t kStepsPerBlock = 8;

bool Is2DConvolution(Kind kind) { return IsConvolution(kind) && !IsConv3D(kind); }

// Returns whether a convolution can use the weight mode `mode`. Depthwise convolutions have a mode
// of their own, which this function doesn't know.
bool IsUsable(const TileCtx& step, Mode mode) {
  // To compute several pixels at once is only possible for certain numbers of output channels.
  if (mode == k4ChannelsOf4Pixels) return CanUseWgtOC4(step);
  if (mode == k16ChannelsOf2Pixels) return CanUseWgtOC8(step);
  // The enumerators behind WgtDynamicConv are for depthwise and fully connected layers.
  return mode <= Mode::WgtDynamicConv;
}

// Returns the weight modes that a convolution can use, the preferred one first. They say how many
// channels and pixels the engine computes at once. If `forced` is one of them, returns only that.
llvm::SmallVector<Mode, 5> GetWeightModes(const TileCtx& step, std::optional<Mode> forced) {
  const bool hasSpecialMode = step.hasComputedFilter || IsDepthwise(step.kind);
  if (hasSpecialMode) return {GetDefaultWeightMode(step)};
  if (forced && IsUsable(step, *forced)) return {*forced};

  llvm::SmallVector<Mode, 5> modes;
  // For some numbers of channels, the engine can compute several pixels at once.
  for (const Mode mode : {k4ChannelsOf4Pixels, k16ChannelsOf2Pixels}) {
    if (IsUsable(step, mode)) modes.push_back(mode);
  }
  if (step.output.c > 16) {
    modes.push_back(k64ChannelsOfPixel);
    // It is a rule of this search to try 32 channels only for numbers without a zero point.
    const bool hasZeroPoint = IsAsym8Bit(step.inputType) || IsAsym8Bit(step.filterType);
    if (!hasZeroPoint) modes.push_back(k32ChannelsOfPixel);
  }
  modes.push_back(k16ChannelsOfPixel);
  return modes;
}

// Returns for how many output channels the weights fit into one place of the convolution buffer, if
// the filter has `places` places of the same size there.
uint32_t GetMaxOutputChannels(const CBFormulaV2& formula, uint32_t places) {
  const TileCtx& step = formula.step;
  const uint32_t room = kUsableRows / places;
  if (IsDepthwise(step.kind)) {
    return formula.GetRowCbWgt(step.output.c) <= room ? step.output.c : 0;
  }
  // The engine computes a set of outputs at once, so there must be room for whole sets.
  const uint32_t set = formula.mode == Mode::WgtDynamicConv ? 16 : GetOutputsPerSet(formula.mode);
  return room / (formula.GetRowCbWgt(set) * CountSlices(step)) * set;
}

// Returns how many blocks of this size an input tile can have, if the input needs `places` places
// in the convolution buffer, each with room for a whole tile.
uint32_t GetMaxInputBlocks(const CBFormulaV2& formula, const NNSize& block, uint32_t places) {
  const uint64_t room = kUsableRows / places;
  return room / formula.GetRowCbAct(block.height, block.width);
}

// Returns how many places in the convolution buffer the tiles of an input take in turn, or those of
// a filter. Each place has room for a whole tile.
uint32_t CountPlaces(CBMode mode) { return GetNumOfMemoryRequests(mode); }

// Estimates how large the tiles of a convolution can be if its input and its filter share the
// convolution buffer as `placements` says. Returns std::nullopt if there is no room for any tile.
std::optional<CBProposal> Propose(const TileCtx& step, ActAndWgtPlacements placements, Mode mode) {
  const CBFormulaV2 formula{step, mode, /*hasLeadingChannels=*/false};
  // Measure the input tile in whole blocks. Along each axis, the filter takes 8 steps in a block.
  const NNSize stride = GetEffectiveStride(step, mode);
  const NNSize block = {kStepsPerBlock * stride.width, kStepsPerBlock * stride.height};
  const uint32_t blocks = GetMaxInputBlocks(formula, block, CountPlaces(placements.activations));
  const uint32_t channels = GetMaxOutputChannels(formula, CountPlaces(placements.weights));
  if (blocks == 0 || channels == 0) return std::nullopt;

  // A tile is widest if its blocks lie side by side, and highest if they lie one below the other.
  const uint32_t maxWidth = blocks * block.width, maxHeight = blocks * block.height;
  return CBProposal{placements, mode, {maxWidth, maxHeight, channels}};
}

// For how many columns and rows of its input, and for how many channels of its output, a
// convolution has room in the convolution buffer.
struct Room {
  uint32_t inputWidth = 0, inputHeight = 0, outputChannels = 0;
};

// Returns the largest width, the largest height and the largest number of channels among all
// proposals. If `placements` is set, only looks at proposals with these placements. All three
// numbers are 0 if there is no proposal.
Room FindLargestRoom(const TileCtx& step, const std::optional<ActAndWgtPlacements>& placements,
                     Mode weightMode) {
  Room largest;
  for (const CBProposal& proposal : Propose(step, weightMode)) {
    if (placements && proposal.placements != *placements) continue;
    largest = {.inputWidth = std::max(largest.inputWidth, proposal.room.w),
               .inputHeight = std::max(largest.inputHeight, proposal.room.h),
               .outputChannels = std::max(largest.outputChannels, proposal.room.c)};
  }
  return largest;
}

// The parameters of a convolution along one axis.
struct AxisParameters {
  uint32_t padding;  // on both sides together
  uint32_t kernel, stride, dilation;
};

// Returns how many columns or rows of its output a convolution can compute from `input` columns or
// rows of its input.
uint32_t GetOutputExtent(Kind kind, uint32_t input, const AxisParameters& axis) {
  if (kind == Kind::TransposedConv) return (input - 1) * axis.stride + axis.kernel;
  const uint32_t window = (axis.kernel - 1) * axis.dilation + 1;
  const uint32_t paddedInput = input + axis.padding;
  return paddedInput < window ? 0 : (paddedInput - window) / axis.stride + 1;
}
uint32_t GetOutputWidth(const TileCtx& step, uint32_t inputWidth) {
  return GetOutputExtent(step.kind, inputWidth,
                         {.padding = step.padding.left + step.padding.right,
                          .kernel = step.kernel.width,
                          .stride = step.stride.width,
                          .dilation = step.dilation.width});
}
uint32_t GetOutputHeight(const TileCtx& step, uint32_t inputHeight) {
  return GetOutputExtent(step.kind, inputHeight,
                         {.padding = step.padding.top + step.padding.bottom,
                          .kernel = step.kernel.height,
                          .stride = step.stride.height,
                          .dilation = step.dilation.height});
}

}  // namespace

// Estimates how large the tiles of a convolution can be, for each way in which its input and its
// filter can share the convolution buffer, and for each weight mode that it can use.
llvm::SmallVector<CBProposal, 16> Propose(const TileCtx& step, std::optional<Mode> forced) {
  llvm::SmallVector<CBProposal, 16> proposals;
  if (!Is2DConvolution(step.kind)) return proposals;
  const auto modes = GetWeightModes(step, forced);

  // Begin with the placements that give the filter the most places, even if they leave little room
  // for the input.
  auto allPlacements = GetPlacements(step);
  llvm::stable_sort(allPlacements, [](const ActAndWgtPlacements& a, const ActAndWgtPlacements& b) {
    return CountPlaces(a.weights) > CountPlaces(b.weights);
  });
  for (const ActAndWgtPlacements& placements : allPlacements) {
    for (const Mode mode : modes) {
      if (const auto proposal = Propose(step, placements, mode)) proposals.push_back(*proposal);
    }
  }
  return proposals;
}

// Returns the largest width, height and number of channels that the search for tiles should try for
// the output of a layer. For a 2-D convolution, these are estimates: the buffer from which it reads
// its input and its filter has no room for more. Returns std::nullopt if no tile fits.
std::optional<TileSize> GetCutoffLargestOTile(const TileCtx& step,
                                              std::optional<ActAndWgtPlacements> placements,
                                              Mode weightMode) {
  if (!Is2DConvolution(step.kind)) return step.output;  // there are no estimates for other layers
  const Room room = FindLargestRoom(step, placements, weightMode);
  const bool hasRoom = room.outputChannels != 0;
  if (!hasRoom) return std::nullopt;

  // The buffer holds a part of the input. Find out how much output can be computed from it.
  const TileSize tile = {std::min(step.output.w, GetOutputWidth(step, room.inputWidth)),
                         std::min(step.output.h, GetOutputHeight(step, room.inputHeight)),
                         std::min(step.output.c, room.outputChannels)};
  const bool isEmpty = tile.w == 0 || tile.h == 0;
  if (isEmpty) return std::nullopt;
  return tile;
}

}  // namespace quiren::zuna::V3_0
