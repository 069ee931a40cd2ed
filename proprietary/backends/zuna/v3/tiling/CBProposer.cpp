#include "proprietary/backends/zuna/v3/tiling/CBProposer.h"

#include <llvm/ADT/STLExtras.h>

#include <algorithm>

#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/v3/LayerChecks.h"

namespace quiren::zuna::V3_0 {
namespace {

using Kind = TileComputationKind;
using Mode = ConvWeightMode;

// How many rows of the convolution buffer the estimates in this file use for tiles. They leave out
// 256 rows, which is the size of the smallest region of the buffer.
constexpr uint32_t kUsableRows = kCBRows - 256;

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

// Returns the weight modes to propose for a convolution, the preferred one first. They say how many
// channels and pixels the engine computes at once. If `forced` can be used, returns only that mode.
// Depthwise convolutions, and those whose filter the network computes, have a single mode, whatever
// `forced` is.
llvm::SmallVector<Mode, 5> GetWeightModes(const TileCtx& step, std::optional<Mode> forced) {
  const bool hasSpecialMode = step.hasComputedFilter || IsDepthwise(step.kind);
  if (hasSpecialMode) return {GetDefaultWeightMode(step)};
  if (forced && IsUsable(step, *forced)) return {*forced};

  // Prefer to compute several pixels at once, which is possible for some numbers of channels.
  llvm::SmallVector<Mode, 5> modes;
  for (const Mode mode : {k4ChannelsOf4Pixels, k16ChannelsOf2Pixels}) {
    if (IsUsable(step, mode)) modes.push_back(mode);
  }
  // All further modes compute one pixel at a time. Prefer the modes that compute more of the
  // pixel's channels at once.
  if (step.output.c > 16) {
    modes.push_back(k64ChannelsOfPixel);
    // The compiler doesn't use the mode for 32 channels with 8-bit types that have a zero point.
    const bool hasZeroPoint = IsAsym8Bit(step.inputType) || IsAsym8Bit(step.filterType);
    if (!hasZeroPoint) modes.push_back(k32ChannelsOfPixel);
  }
  modes.push_back(k16ChannelsOfPixel);
  return modes;
}

// Returns how many places the convolution buffer has for the tiles of an input, or of a filter: 1
// or 2. With two places, the next tile can be loaded while the engine reads the current one.
uint32_t CountPlaces(CBMode mode) { return GetNumOfMemoryRequests(mode); }

// Returns for how many output channels the weights fit into `rows` rows of the convolution buffer.
uint32_t GetMaxOutputChannels(const CBFormulaV2& formula, uint32_t rows) {
  const TileCtx& step = formula.step;
  if (IsDepthwise(step.kind)) {
    return formula.GetRowCbWgt(step.output.c) <= rows ? step.output.c : 0;
  }
  // The engine computes a set of outputs at once, so there must be room for whole sets.
  const uint32_t set = formula.mode == Mode::WgtDynamicConv ? 16 : GetOutputsPerSet(formula.mode);
  return rows / (formula.GetRowCbWgt(set) * CountSlices(step)) * set;
}

// Returns the size of the blocks in which the convolution buffer holds an input tile. A block is
// normally 8 strides wide and high. With a stride of 2, for example, it has 16 x 16 pixels, or more
// if the engine computes several pixels at once.
NNSize GetBlockSize(const TileCtx& step, Mode mode) {
  constexpr uint32_t kStridesPerBlock = 8;
  const NNSize stride = GetEffectiveStride(step, mode);
  return {kStridesPerBlock * stride.width, kStridesPerBlock * stride.height};
}

// Returns the largest width and the largest height of an input tile that fits into `rows` rows of
// the convolution buffer. Both are 0 if no tile fits.
NNSize GetMaxInputSize(const CBFormulaV2& formula, uint64_t rows) {
  const NNSize block = GetBlockSize(formula.step, formula.mode);
  const uint32_t blocks = rows / formula.GetRowCbAct(block.height, block.width);
  // A tile is widest if its blocks lie side by side, and highest if they lie one below the other.
  return {.width = blocks * block.width, .height = blocks * block.height};
}

// Estimates how large the tiles of a convolution can be if its input and its filter share the
// convolution buffer as `placements` says. Returns std::nullopt if there is no room for any tile.
std::optional<CBProposal> EstimateTiles(const TileCtx& step, ActAndWgtPlacements placements,
                                        Mode mode) {
  // Tells how many rows of the buffer a tile takes. Only counts the channels that the tile needs.
  const CBFormulaV2 formula{step, mode, /*hasLeadingChannels=*/false};

  // Estimate how many output channels a tile of the filter can have, as if the buffer held no
  // input. If the buffer holds two tiles of the filter at once, each gets half of the rows.
  const uint32_t rowsPerFilterTile = kUsableRows / CountPlaces(placements.weights);
  const uint32_t maxOutputChannels = GetMaxOutputChannels(formula, rowsPerFilterTile);
  if (maxOutputChannels == 0) return std::nullopt;

  // Estimate how wide and how high a tile of the input can be, as if the buffer held no filter. If
  // the buffer holds two tiles of the input at once, each gets half of the rows.
  const uint32_t rowsPerInputTile = kUsableRows / CountPlaces(placements.activations);
  const NNSize maxInput = GetMaxInputSize(formula, rowsPerInputTile);
  if (maxInput.width == 0) return std::nullopt;

  const TileSize room = {.w = maxInput.width, .h = maxInput.height, .c = maxOutputChannels};
  return CBProposal{.placements = placements, .weightMode = mode, .room = room};
}

// The largest width and height of an input tile, and the most channels of an output tile, for which
// the convolution buffer has room. These are three separate limits.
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

// Estimates how many columns or rows of its output a convolution can compute from `input` columns
// or rows of its input.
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

// Estimates how large the tiles of a convolution can be. Makes an estimate for each way in which
// the input and the filter can share the convolution buffer, with each weight mode that suits the
// convolution. If the convolution can use the weight mode `forced`, makes estimates only for this
// mode. Returns the preferred estimates first.
llvm::SmallVector<CBProposal, 16> Propose(const TileCtx& step, std::optional<Mode> forced) {
  llvm::SmallVector<CBProposal, 16> proposals;
  if (!Is2DConvolution(step.kind)) return proposals;

  // Prefer placements where the parts of the filter take turns in two places of the buffer. Then
  // the next part can be loaded while the engine reads the current one.
  auto allPlacements = GetPlacements(step);
  llvm::stable_sort(allPlacements, [](const ActAndWgtPlacements& a, const ActAndWgtPlacements& b) {
    return CountPlaces(a.weights) > CountPlaces(b.weights);
  });
  // The weight modes say how many channels and pixels the engine computes at once.
  const auto weightModes = GetWeightModes(step, forced);
  for (const ActAndWgtPlacements& placements : allPlacements) {
    for (const Mode mode : weightModes) {
      const auto proposal = EstimateTiles(step, placements, mode);
      if (proposal) proposals.push_back(*proposal);
    }
  }
  return proposals;
}

// Returns the cutoff for the search for tiles: the largest output tile (OTile) that it should try.
// The tiles of a 2-D convolution are limited by the buffer that holds its input and its filter.
// `placements` says how these share the buffer. If it is std::nullopt, they can share it in any
// way. Returns std::nullopt if no tile fits, or if the convolution can't use `placements`.
std::optional<TileSize> GetCutoffLargestOTile(const TileCtx& step,
                                              std::optional<ActAndWgtPlacements> placements,
                                              Mode weightMode) {
  if (!Is2DConvolution(step.kind)) return step.output;  // try the whole output
  // `weightMode` says how many channels and pixels the engine computes at once. The data for all of
  // these must fit into the buffer together.
  const Room room = FindLargestRoom(step, placements, weightMode);
  const bool hasRoom = room.outputChannels != 0;
  if (!hasRoom) return std::nullopt;

  // `room` limits the tiles of the input. Find out how much output can be computed from these.
  const TileSize tile = {std::min(step.output.w, GetOutputWidth(step, room.inputWidth)),
                         std::min(step.output.h, GetOutputHeight(step, room.inputHeight)),
                         std::min(step.output.c, room.outputChannels)};
  const bool isEmpty = tile.w == 0 || tile.h == 0;
  if (isEmpty) return std::nullopt;
  return tile;
}

}  // namespace quiren::zuna::V3_0
