#include "proprietary/backends/zuna/v1/ConvolutionBuffer.h"

#include <algorithm>
#include <utility>

#include "common/Arithmetic.h"

namespace quiren::zuna {
namespace {

using BlockShape = CBCtx::BlockShape;

constexpr uint64_t kRowBytes = 256;  // the unit in which the buffer is filled
constexpr BlockShape kW16H8C4{16, 8, 4}, kW32H16C1{32, 16, 1};

// The first page of each bank, and the end of the last one.
constexpr uint32_t kBankStarts[] = {0, 16, 48, 64, 96, 128};
constexpr uint32_t kBanks = std::size(kBankStarts) - 1;
constexpr uint32_t kPages = kBankStarts[kBanks];

bool AreAllBlocks(const CBCtx& context, BlockShape shape) {
  return std::ranges::all_of(context.blocks, [&](BlockShape block) { return block == shape; });
}

// The input of a plain convolution is stored in patches of `width * strideX` x `8 * strideY`
// pixels. Normally, `strideX` and `strideY` are the strides of the convolution. But if the result
// is computed in wide blocks, GetPatchOfWideBlocks sets `strideX` to 2 or 4 times the stride, and
// `strideY` to the stride or twice the stride.
struct Patch {
  uint32_t width;
  uint64_t strideX, strideY;
};

// Returns how many rows of the convolution buffer an input tile takes that is `tileHeight` pixels
// high. The tile is cut into patches, and each patch takes whole rows of the buffer. A patch
// consists of `strideX * strideY` pieces, which have `width` x 8 pixels each.
uint64_t CountRowsOfPatches(const CBCtx& context, uint32_t tileHeight, const Patch& patch) {
  constexpr uint32_t kPieceHeight = 8, kHalfRowBytes = kRowBytes / 2;
  const uint64_t pixelBytes = uint64_t{context.tileChannels} * context.elementBytes;
  const uint64_t halfRowsOfPiece =
      DivideCeil(pixelBytes * patch.width * kPieceHeight, kHalfRowBytes);
  const uint64_t rowsOfPatch = DivideCeil(patch.strideX * patch.strideY * halfRowsOfPiece, 2);

  const uint64_t patchesX = DivideCeil(context.tileWidth, patch.strideX * patch.width);
  const uint64_t patchesY = DivideCeil(tileHeight, patch.strideY * kPieceHeight);
  return patchesX * patchesY * rowsOfPatch;
}

// Returns the size of the patches in which the input is stored if the result is computed in wide
// blocks. For blocks of 32 x 16 pixels, a patch has (32 * strideX) x (16 * strideY) pixels. The
// struct Patch expresses these extents as 8 * (4 * strideX) and 8 * (2 * strideY).
Patch GetPatchOfWideBlocks(const CBCtx& context) {
  const uint64_t strideX = context.strideX, strideY = context.strideY;
  if (AreAllBlocks(context, kW32H16C1)) {
    return {.width = 8, .strideX = 4 * strideX, .strideY = 2 * strideY};
  }
  return {.width = 8, .strideX = 2 * strideX, .strideY = strideY};
}

// Returns how many rows of the convolution buffer an input tile of this height takes. It is stored
// in patches whose width depends on that of the result's blocks. Tiles at the edges can have other
// blocks than the rest, and there must be room for any of them.
uint64_t CountRowsForAnyBlock(const CBCtx& context, uint32_t tileHeight) {
  uint64_t mostRows = 0;
  uint32_t lastWidth = 0;
  for (const BlockShape& block : context.blocks) {
    if (block.w == lastWidth) continue;  // needs the same number of rows as the last block
    lastWidth = block.w;
    const Patch patch = {.width = block.w, .strideX = context.strideX, .strideY = context.strideY};
    mostRows = std::max(mostRows, CountRowsOfPatches(context, tileHeight, patch));
  }
  return mostRows;
}

// Returns how many rows of the convolution buffer one tile of a convolution's input takes.
uint64_t GetConv2DActivationRows(const CBCtx& context) {
  // If the result is computed in wide blocks, the input is stored in patches of another size.
  if (context.HasWideBlocks()) {
    return CountRowsOfPatches(context, context.tileHeight, GetPatchOfWideBlocks(context));
  }
  // A tile whose result has an odd width needs room for `strideY` more lines of pixels.
  const uint32_t extraHeight = context.hasOddResultWidth ? context.strideY : 0;
  return CountRowsForAnyBlock(context, context.tileHeight + extraHeight);
}

// Returns how many rows of the convolution buffer a line of pixels takes. A row holds 8 pixels, and
// the line counts as a multiple of 8 * stride pixels. For example, a line of 20 pixels counts as 32
// if the stride is 2, and takes 4 rows.
uint64_t CountRowsOfLine(uint32_t pixels, uint64_t stride) {
  constexpr uint32_t kPixelsInRow = 8;
  return AlignTo(pixels, kPixelsInRow * stride) / kPixelsInRow;
}

// Returns how many rows of the convolution buffer one tile of a depthwise convolution's input
// takes. A row holds 8 pixels, with 32 bytes of channels each.
uint64_t GetDepthwiseActivationRows(const CBCtx& context) {
  const bool areSideBySide = context.blocks[0].w == 8;
  const uint64_t rowsOfTile =
      areSideBySide ? CountRowsOfLine(context.tileWidth, context.strideX) * context.tileHeight
                    : CountRowsOfLine(context.tileHeight, context.strideY) * context.tileWidth;

  constexpr uint32_t kChannelBytesInRow = 32;
  const uint64_t channelBytes = uint64_t{context.tileChannels} * context.elementBytes;
  return DivideCeil(channelBytes, kChannelBytesInRow) * rowsOfTile;
}

// Consecutive pages that begin at the start of a bank. They can go on through the banks behind it,
// and from the last bank to the first one. All banks that the run touches belong to it alone.
struct Run {
  uint32_t begin = 0, end = 0;  // pages
  uint32_t banks = 0;           // a bit for each bank
};

// A run, and what it costs: the better one of two runs has fewer banks, and if both have the same
// number, it leaves fewer pages of its last bank unused.
struct RunWithCost {
  Run run;
  uint32_t bankCount = 0, unusedPages = 0;

  bool IsBetterThan(const RunWithCost& other) const {
    return std::pair(bankCount, unusedPages) < std::pair(other.bankCount, other.unusedPages);
  }
};

// Returns a run of `pages` consecutive pages from the start of the bank `firstBank` on, or
// std::nullopt if a bank that it needs isn't free. `freeBanks` has a bit for each free bank.
std::optional<RunWithCost> MakeRun(uint32_t firstBank, uint32_t pages, uint32_t freeBanks) {
  RunWithCost result{Run{.begin = kBankStarts[firstBank]}};
  uint32_t pagesLeft = pages;
  for (uint32_t i = 0; i < kBanks; ++i) {
    const uint32_t bank = (firstBank + i) % kBanks;  // the first bank follows the last one
    const bool isFree = freeBanks & 1u << bank;
    if (!isFree) return std::nullopt;
    result.run.banks |= 1u << bank;
    ++result.bankCount;

    const uint32_t pagesOfBank = kBankStarts[bank + 1] - kBankStarts[bank];
    const bool endsInBank = pagesLeft <= pagesOfBank;
    if (endsInBank) {
      result.run.end = kBankStarts[bank] + pagesLeft;
      result.unusedPages = pagesOfBank - pagesLeft;
      return result;
    }
    pagesLeft -= pagesOfBank;
  }
  return std::nullopt;  // all banks together are too small
}

// Returns the best run of `pages` consecutive pages in the free banks of the convolution buffer, or
// std::nullopt if there isn't enough room. `freeBanks` has a bit for each free bank.
std::optional<Run> FindRun(uint32_t pages, uint32_t freeBanks) {
  if (pages == 0) return Run();
  std::optional<RunWithCost> best;
  for (uint32_t firstBank = 0; firstBank < kBanks; ++firstBank) {
    const auto candidate = MakeRun(firstBank, pages, freeBanks);
    if (candidate && (!best || candidate->IsBetterThan(*best))) best = candidate;
  }
  if (!best) return std::nullopt;
  return best->run;
}

// How many bytes of the convolution buffer a tile gets for its activations and for its weights.
struct Sizes {
  uint64_t activations = 0, weights = 0;
};

uint64_t CountPages(uint64_t bytes) { return DivideCeil(bytes, kCBPageSize); }

// Returns whether the activations of the next image get room beside those of the current one. That
// is so for a batch whose images aren't cut along rows or columns, except for fully connected
// layers.
bool HasRoomForNextImage(const CBCtx& context) {
  return context.convClass != ConvClass::FullyConnected &&
         context.activationWorkMode == kSingleTile && context.batch > 1;
}

// Returns the size in bytes of all banks that stay free if the first `usedBytes` bytes of the
// convolution buffer are used.
uint64_t GetBytesOfFreeBanks(uint64_t usedBytes) {
  for (const uint32_t bankStart : kBankStarts) {
    if (bankStart >= CountPages(usedBytes)) return uint64_t{kPages - bankStart} * kCBPageSize;
  }
  return 0;
}

// Return whether the activations, or the weights, of two tiles begin with the same page. Otherwise,
// the second tile has pages of its own behind those of the first tile.
bool HasSharedActivationPages(const CBCtx& context) {
  const uint8_t mode = context.activationWorkMode;
  // In the mode kSingleTile, the second tile only has pages of its own if it is the next image of a
  // batch. Otherwise, both tiles begin with the same page.
  if (mode == kSingleTile) return !HasRoomForNextImage(context);
  return mode == kReusedTiles || mode == kReplacedActivations;
}
bool HasSharedWeightPages(const CBCtx& context) {
  return context.weightWorkMode > kTwoTiles;  // all modes behind the first one
}

// Returns the first page of each of two tiles, whose data lies in `run`. If `isShared`, both tiles
// begin with the first page of `run`. Otherwise, the second tile follows the first one, which has
// `firstBytes` bytes.
std::array<uint32_t, 2> GetFirstPages(const Run& run, uint64_t firstBytes, bool isShared) {
  const uint64_t second = isShared ? run.begin : (run.begin + CountPages(firstBytes)) % kPages;
  return {run.begin, static_cast<uint32_t>(second)};
}

// Returns where the data of two tiles lies in the convolution buffer. `firstBytes` and
// `secondBytes` say how many bytes each tile needs. PlaceTiles has found consecutive pages for
// them: `activationRun` for the activations of both tiles, and `weightRun` for their weights.
CBPageAssignment MakeAssignment(const CBCtx& context, const Sizes& firstBytes,
                                const Sizes& secondBytes, const Run& activationRun,
                                const Run& weightRun) {
  CBPageAssignment result;
  result.weightBytes[0] = firstBytes.weights;
  result.weightBytes[1] = secondBytes.weights;
  // The totals of both tiles. The data of each tile takes whole pages.
  result.totalActivationBytes =
      (CountPages(firstBytes.activations) + CountPages(secondBytes.activations)) * kCBPageSize;
  result.totalWeightBytes =
      (CountPages(firstBytes.weights) + CountPages(secondBytes.weights)) * kCBPageSize;

  // The first page of each tile. The second tile lies behind the first one or, if it has no room of
  // its own, begins with the same page.
  result.activationPages = GetFirstPages(activationRun, firstBytes.activations,
                                         /*isShared=*/HasSharedActivationPages(context));
  result.weightPages =
      GetFirstPages(weightRun, firstBytes.weights, /*isShared=*/HasSharedWeightPages(context));
  result.weightEndPage = weightRun.end;
  return result;
}

// Finds room in the convolution buffer for two tiles: the current and the next one of a command, or
// one of each of two commands that run together. Returns std::nullopt if the buffer is too small.
std::optional<CBPageAssignment> PlaceTiles(const CBCtx& context, const Sizes& first,
                                           const Sizes& second) {
  const uint64_t activationPages = CountPages(first.activations) + CountPages(second.activations);
  const uint64_t weightPages = CountPages(first.weights) + CountPages(second.weights);
  if (activationPages + weightPages > kPages) return std::nullopt;

  // Find consecutive pages for the activations of both tiles.
  constexpr uint32_t kAllBanks = (1u << kBanks) - 1;  // a bit for each bank
  const std::optional<Run> activations = FindRun(activationPages, kAllBanks);
  if (!activations) return std::nullopt;

  // Then find pages for their weights. No bank can have both activations and weights.
  const uint32_t freeBanks = kAllBanks & ~activations->banks;
  const std::optional<Run> weights = FindRun(weightPages, freeBanks);
  if (!weights) return std::nullopt;
  return MakeAssignment(context, first, second, *activations, *weights);
}

// In most layouts of weights, a row of the buffer has 8 groups of 32 bytes.
constexpr uint32_t kGroupsInRow = 8;

// Returns how many units a filter has for each output channel and tap, that is, for each pixel of
// its window. A unit has 16 bits, and holds one 16-bit input channel or two 8-bit ones.
uint64_t CountWeightUnits(const CBCtx& context) {
  return context.elementBytes == 1 ? DivideCeil(context.weightInputs, 2) : context.weightInputs;
}

// Returns how many rows of the convolution buffer the filter of a convolution takes for one tile.
// `taps` is the number of pixels in the filter's window.
uint64_t GetConv2DWeightRows(const CBCtx& context, uint64_t taps) {
  const uint64_t units = CountWeightUnits(context);
  if (context.HasWideBlocks()) return DivideCeil(taps * units, kGroupsInRow);

  // Output channels are computed in sets. For each set, the weights of each tap begin with a new
  // row of the buffer.
  constexpr uint32_t kUnitsInRow = 128;
  const uint64_t channelsOfSet = context.GetDeepestBlock();
  const uint64_t sets = DivideCeil(context.weightOutputs, channelsOfSet);
  return sets * taps * DivideCeil(channelsOfSet * units, kUnitsInRow);
}

// Returns how many rows of the convolution buffer the filter of a depthwise convolution takes if
// there is one result for each input channel. Each tap has a group for every 32 bytes of channels,
// and the groups fill the rows without gaps.
uint64_t GetDepthwiseWeightRows(const CBCtx& context, uint64_t taps) {
  constexpr uint32_t kGroupBytes = 32;
  const uint64_t channelBytes = uint64_t{context.weightInputs} * context.elementBytes;
  return DivideCeil(taps * DivideCeil(channelBytes, kGroupBytes), kGroupsInRow);
}

// Returns how many rows of the convolution buffer the filter of a depthwise convolution takes if
// there are several results for each input channel. For each tap of an input channel, there is a
// group of 32 bytes for every 16 results. With 9 taps and 20 results, for example, the channel has
// 9 * 2 groups. A row has room for 8 groups, so they take 3 rows. Two 8-bit input channels share
// their rows.
uint64_t GetDepthMultipliedWeightRows(const CBCtx& context, uint64_t taps) {
  constexpr uint32_t kResultsOfGroup = 16;
  const uint64_t groupsOfUnit = DivideCeil(context.depthMultiplier, kResultsOfGroup) * taps;
  return CountWeightUnits(context) * DivideCeil(groupsOfUnit, kGroupsInRow);
}

}  // namespace

uint32_t CBCtx::GetWidestBlock() const { return std::ranges::max(blocks, {}, &BlockShape::w).w; }
uint32_t CBCtx::GetDeepestBlock() const { return std::ranges::max(blocks, {}, &BlockShape::c).c; }
bool CBCtx::HasWideBlocks() const {
  return AreAllBlocks(*this, kW16H8C4) || AreAllBlocks(*this, kW32H16C1);
}

// Returns how many rows of the convolution buffer the input of a fully connected layer takes. A row
// has an equal part for each element of the batch, up to 8.
static uint64_t GetFullyConnectedActivationRows(const CBCtx& context) {
  const uint64_t bytesInRow = kRowBytes / std::clamp(context.batch, 1u, 8u);
  return DivideCeil(uint64_t{context.tileChannels} * context.elementBytes, bytesInRow);
}

// Returns how many bytes a tile of the command's input takes in the convolution buffer, the on-chip
// memory from which a convolution reads it.
uint64_t GetActivationCBSize(const CBCtx& context) {
  switch (context.convClass) {
    case ConvClass::Nop:
      return 0;
    case ConvClass::Conv2D:
      return kRowBytes * GetConv2DActivationRows(context);
    case ConvClass::Depthwise:
    case ConvClass::DepthMultiplied:
      return kRowBytes * GetDepthwiseActivationRows(context);
    case ConvClass::FullyConnected:
      return kRowBytes * GetFullyConnectedActivationRows(context);
  }
  return 0;
}

// Returns how many bytes the weights of a tile take in the convolution buffer, the on-chip memory
// from which a convolution reads them.
uint64_t GetWeightCBSize(const CBCtx& context) {
  const uint64_t taps = uint64_t{context.filterWidth} * context.filterHeight;
  switch (context.convClass) {
    case ConvClass::Nop:
      return 0;
    case ConvClass::Conv2D:
      return kRowBytes * GetConv2DWeightRows(context, taps);
    case ConvClass::Depthwise:
      return kRowBytes * GetDepthwiseWeightRows(context, taps);
    case ConvClass::DepthMultiplied:
      return kRowBytes * GetDepthMultipliedWeightRows(context, taps);
    case ConvClass::FullyConnected:
      // The weights of a fully connected layer need at least one page. If the command runs alone,
      // AllocateCB gives them all banks that the activations leave free.
      return kCBPageSize;
  }
  return 0;
}

// Returns how much room the tile that is being computed gets in the convolution buffer, if the
// command isn't fused with another one. `tile` says how many bytes the data of one tile takes.
static Sizes GetRoomForCurrentTile(const CBCtx& command, const Sizes& tile) {
  if (command.convClass == ConvClass::FullyConnected) {
    return {tile.activations, GetBytesOfFreeBanks(tile.activations)};
  }
  // In the mode kReusedTiles, the weights of all tiles along the channels stay in the buffer.
  const bool keepsAllWeights = command.weightWorkMode == kReusedTiles;
  return {tile.activations, keepsAllWeights ? tile.weights * command.channelTiles : tile.weights};
}

// Returns how much room the next tile gets beside the current one, to be loaded while the current
// one is computed. `tile` says how many bytes the data of one tile takes.
static Sizes GetRoomForNextTile(const CBCtx& command, const Sizes& tile) {
  const bool loadsActivations =
      command.activationWorkMode == kTwoTiles || HasRoomForNextImage(command);
  const bool loadsWeights = command.weightWorkMode == kTwoTiles;
  return {loadsActivations ? tile.activations : 0, loadsWeights ? tile.weights : 0};
}

// Finds room in the convolution buffer, the on-chip memory from which a convolution reads, for the
// input and the filter of a command that runs alone. Returns std::nullopt if there isn't enough.
std::optional<CBPageAssignment> AllocateCB(const CBCtx& command) {
  const Sizes tile = {GetActivationCBSize(command), GetWeightCBSize(command)};
  const Sizes current = GetRoomForCurrentTile(command, tile);
  const bool isFullyConnected = command.convClass == ConvClass::FullyConnected;
  if (isFullyConnected && current.weights == 0) return std::nullopt;
  return PlaceTiles(command, current, GetRoomForNextTile(command, tile));
}

// Finds room in the convolution buffer for the inputs and the filters of two commands that run
// together. Returns std::nullopt if the buffer is too small.
std::optional<CBPageAssignment> AllocateCB(const CBCtx& first, const CBCtx& second) {
  Sizes ofFirst = {GetActivationCBSize(first), GetWeightCBSize(first)};
  const Sizes ofSecond = {GetActivationCBSize(second), GetWeightCBSize(second)};
  // If the first command isn't a convolution, it has no input in this buffer. Instead, the buffer
  // gets room for a second tile of the second command's input, and `ofFirst` has the size of this
  // tile. The mode kReplacedActivations needs no such room, since each tile takes the place of the
  // one before.
  if (ofFirst.activations == 0 && first.activationWorkMode != kReplacedActivations) {
    ofFirst.activations = ofSecond.activations;
  }
  return PlaceTiles(first, ofFirst, ofSecond);
}

}  // namespace quiren::zuna
