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

// Returns how many rows, of 256 bytes each, one tile of a convolution's input takes in the
// convolution buffer, the on-chip memory from which the convolution reads it. The tile is stored in
// patches of pixels, and each patch begins with a new row. With a stride of 1, a patch is usually 8
// pixels high and as wide as a block, the piece of the result that is computed at a time. A stride
// of 2 doubles both extents.
uint64_t GetConv2DActivationRows(const CBCtx& context) {
  constexpr uint32_t kPatchHeight = 8, kHalfRowBytes = 128;

  // There are two kinds of wide blocks, for few channels. A block of 16 x 8 or 32 x 16 pixels
  // counts like one of 8 x 8 pixels with a larger stride.
  const bool has1C = AreAllBlocks(context, kW32H16C1), has4C = AreAllBlocks(context, kW16H8C4);
  const uint64_t strideX = uint64_t{context.strideX} * (has1C ? 4 : has4C ? 2 : 1);
  const uint64_t strideY = uint64_t{context.strideY} * (has1C ? 2 : 1);
  const uint64_t pixelBytes = uint64_t{context.tileChannels} * context.elementBytes;

  // Returns the rows for a tile of this height whose patches are `patchWidth` pixels wide, times
  // the stride.
  const auto countRows = [&](uint32_t tileHeight, uint32_t patchWidth) {
    const uint64_t patchesY = DivideCeil(tileHeight, strideY * kPatchHeight);
    const uint64_t patchesX = DivideCeil(context.tileWidth, strideX * patchWidth);

    // Count the room for a patch in half rows: first with a stride of 1, and then with the
    // command's stride, for which a patch has strideX * strideY times the pixels.
    const uint64_t halfRows = DivideCeil(pixelBytes * patchWidth * kPatchHeight, kHalfRowBytes);
    const uint64_t rowsOfPatch = DivideCeil(strideX * strideY * halfRows, 2);
    return patchesY * patchesX * rowsOfPatch;
  };
  if (has1C || has4C) return countRows(context.tileHeight, /*patchWidth=*/8);

  // Tiles at the edges can have other blocks than the rest. There must be room for any of them.
  const uint32_t height = context.tileHeight + (context.needsExtraRows ? context.strideY : 0);
  uint64_t mostRows = 0;
  uint32_t lastWidth = 0;
  for (const BlockShape& block : context.blocks) {
    if (block.w == lastWidth) continue;
    lastWidth = block.w;
    mostRows = std::max(mostRows, countRows(height, block.w));
  }
  return mostRows;
}

// Returns how many rows, of 256 bytes each, one tile of a depthwise convolution's input takes in
// the convolution buffer. A row has 32 bytes of channels for each of 8 pixels. So the tile is cut
// into pieces of 8 pixels, times the stride: along its width if blocks are 8 pixels wide, or along
// its height if a block is a column of 8 pixels.
uint64_t GetDepthwiseActivationRows(const CBCtx& context) {
  constexpr uint32_t kPiecePixels = 8, kGroupBytes = 32;  // a row has a group for each pixel
  const bool splitsWidth = context.blocks[0].w == kPiecePixels;
  const uint64_t splitExtent = splitsWidth ? context.tileWidth : context.tileHeight;
  const uint64_t otherExtent = splitsWidth ? context.tileHeight : context.tileWidth;
  const uint64_t stride = splitsWidth ? context.strideX : context.strideY;

  const uint64_t pieces = DivideCeil(splitExtent, kPiecePixels * stride);
  const uint64_t rowsOfPiece = otherExtent * stride;  // for one group of channels
  const uint64_t channelBytes = uint64_t{context.tileChannels} * context.elementBytes;
  const uint64_t groups = DivideCeil(channelBytes, kGroupBytes);
  return groups * pieces * rowsOfPiece;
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

// Returns a run of `pages` consecutive pages in the convolution buffer, which begins with the bank
// `firstBank`. The buffer consists of five banks, and no other run can use a bank that this run
// touches. `freeBanks` has a bit for each free bank. Returns std::nullopt if a bank that the run
// needs isn't free.
std::optional<RunWithCost> MakeRun(uint32_t firstBank, uint32_t pages, uint32_t freeBanks) {
  RunWithCost result{Run{kBankStarts[firstBank]}};
  Run& run = result.run;

  // A bank is available if it is free and doesn't belong to this run yet.
  const auto isAvailable = [&](uint32_t bank) { return freeBanks & ~run.banks & 1u << bank; };

  // Add one bank after the other until all pages have room. The first bank follows the last one.
  for (uint32_t bank = firstBank; isAvailable(bank); bank = (bank + 1) % kBanks) {
    run.banks |= 1u << bank;
    ++result.bankCount;
    const uint32_t bankSize = kBankStarts[bank + 1] - kBankStarts[bank];
    if (pages <= bankSize) {
      run.end = kBankStarts[bank] + pages;
      result.unusedPages = bankSize - pages;
      return result;
    }
    pages -= bankSize;
  }
  return std::nullopt;
}

// Returns the best run of `pages` consecutive pages in the free banks of the convolution buffer, or
// std::nullopt if there isn't enough room.
std::optional<Run> FindRun(uint32_t pages, uint32_t freeBanks) {
  std::optional<RunWithCost> best;
  for (uint32_t firstBank = 0; firstBank < kBanks; ++firstBank) {
    const auto candidate = MakeRun(firstBank, pages, freeBanks);
    if (candidate && (!best || candidate->IsBetterThan(*best))) best = candidate;
  }
  if (!best) return std::nullopt;
  return best->run;
}

// How many bytes of the convolution buffer one command of a group takes or, if a command runs
// alone, its current or its next tile.
struct Sizes {
  uint64_t activations = 0, weights = 0;
};

uint64_t CountPages(uint64_t bytes) { return DivideCeil(bytes, kCBPageSize); }

// Returns whether there is room for the activations of two images side by side. That is so for a
// batch whose images are a single tile each, except for fully connected layers.
bool HasSplitActivations(const CBCtx& context) {
  return context.convClass != ConvClass::FullyConnected &&
         context.activationWorkMode == kSingleTile && context.batch > 1;
}

// Returns the first pages of two pieces that lie one behind the other in `run`. The first piece has
// `firstBytes` bytes. If `isShared`, both begin with the first page.
std::array<uint32_t, 2> GetFirstPages(const Run& run, uint64_t firstBytes, bool isShared) {
  const uint64_t second = isShared ? run.begin : (run.begin + CountPages(firstBytes)) % kPages;
  return {run.begin, static_cast<uint32_t>(second)};
}

// Finds pages of the convolution buffer, from which convolutions read their input (the activations)
// and their filter (the weights). `sizes` are those of two commands that run together, or of the
// current and the next tile of a single command. `context` is the only or the first command.
// Returns std::nullopt if the buffer is too small.
std::optional<CBPageAssignment> PlaceSizes(const CBCtx& context,
                                           const std::array<Sizes, 2>& sizes) {
  const uint64_t activationPages =
      CountPages(sizes[0].activations) + CountPages(sizes[1].activations);
  const uint64_t weightPages = CountPages(sizes[0].weights) + CountPages(sizes[1].weights);
  if (activationPages + weightPages > kPages) return std::nullopt;

  CBPageAssignment result;
  for (uint32_t i : {0, 1}) result.weightBytes[i] = sizes[i].weights;
  result.totalActivationBytes = activationPages * kCBPageSize;
  result.totalWeightBytes = weightPages * kCBPageSize;

  // Activations and weights each get banks of their own: `freeBanks` has a bit for each bank that
  // is left.
  uint32_t freeBanks = (1u << kBanks) - 1;
  if (activationPages != 0) {
    const std::optional<Run> run = FindRun(activationPages, freeBanks);
    if (!run) return std::nullopt;
    freeBanks &= ~run->banks;
    // If there is no room for a second tile, it begins with the same page as the first tile.
    const uint8_t mode = context.activationWorkMode;
    const bool isShared = mode == kReusedTiles || mode == kReplacedActivations ||
                          (mode == kSingleTile && !HasSplitActivations(context));
    result.activationPages = GetFirstPages(*run, sizes[0].activations, isShared);
  }
  if (weightPages != 0) {
    const std::optional<Run> run = FindRun(weightPages, freeBanks);
    if (!run) return std::nullopt;
    // Only in the mode kTwoTiles, the second weights have pages of their own.
    const bool isShared = context.weightWorkMode > kTwoTiles;
    result.weightPages = GetFirstPages(*run, sizes[0].weights, isShared);
    result.weightEndPage = run->end;
  }
  return result;
}

}  // namespace

uint32_t CBCtx::GetWidestBlock() const { return std::ranges::max(blocks, {}, &BlockShape::w).w; }
uint32_t CBCtx::GetDeepestBlock() const { return std::ranges::max(blocks, {}, &BlockShape::c).c; }
bool CBCtx::HasWideBlocks() const {
  return AreAllBlocks(*this, kW16H8C4) || AreAllBlocks(*this, kW32H16C1);
}

// Returns how many bytes a tile of the command's input takes in the convolution buffer, the on-chip
// memory from which a convolution reads it.
uint64_t GetActivationCBSize(const CBCtx& context) {
  const uint64_t channelBytes = uint64_t{context.tileChannels} * context.elementBytes;
  switch (context.convClass) {
    case ConvClass::Nop:
      return 0;
    case ConvClass::Conv2D:
      return kRowBytes * GetConv2DActivationRows(context);
    case ConvClass::Depthwise:
    case ConvClass::DepthMultiplied:
      return kRowBytes * GetDepthwiseActivationRows(context);
    case ConvClass::FullyConnected: {
      // A row of the buffer has an equal part for each element of the batch, up to 8.
      const uint64_t bytesInRow = kRowBytes / std::clamp(context.batch, 1u, 8u);
      return kRowBytes * DivideCeil(channelBytes, bytesInRow);
    }
  }
  return 0;
}

// Returns how many bytes the weights of a tile take in the convolution buffer, the on-chip memory
// from which a convolution reads them. The buffer is filled in rows of 256 bytes, and each kind of
// convolution lays out its weights differently.
uint64_t GetWeightCBSize(const CBCtx& context) {
  const uint64_t taps = uint64_t{context.filterWidth} * context.filterHeight;

  // Weights are stored in units of 16 bits, which hold two 8-bit input channels.
  const uint64_t units =
      context.elementBytes == 1 ? DivideCeil(context.weightInputs, 2) : context.weightInputs;

  constexpr uint32_t kGroupsInRow = 8;  // in layouts that consist of groups of 32 bytes

  switch (context.convClass) {
    case ConvClass::Nop:
      return 0;
    case ConvClass::Conv2D: {
      // With the wide blocks, which have up to 4 channels, each unit takes a group for each tap,
      // that is, for each pixel of the filter's window.
      if (context.HasWideBlocks()) return kRowBytes * DivideCeil(taps * units, kGroupsInRow);
      // Other blocks compute `outputs` output channels at a time. Their weights for one tap begin
      // with a new row. A row holds 128 units.
      const uint64_t outputs = context.GetDeepestBlock();
      return kRowBytes * DivideCeil(outputs * units, 128) * taps *
             DivideCeil(context.weightOutputs, outputs);
    }
    case ConvClass::Depthwise: {
      const uint64_t channelBytes = uint64_t{context.weightInputs} * context.elementBytes;
      return kRowBytes * DivideCeil(taps * DivideCeil(channelBytes, 32), kGroupsInRow);
    }
    case ConvClass::DepthMultiplied: {
      const uint64_t groups = DivideCeil(context.depthMultiplier, 16) * taps;  // of 16 outputs
      return kRowBytes * units * DivideCeil(groups, kGroupsInRow);
    }
    case ConvClass::FullyConnected:
      // AllocateCB gives a command that runs alone more: all banks behind the activations.
      return kCBPageSize;
  }
  return 0;
}

// Finds room in the convolution buffer for the input and the filter of a command that runs alone. A
// convolution reads both from this on-chip memory. The command's work modes say whether the next
// tile gets room beside the current one, so that it can be loaded earlier. Returns std::nullopt if
// the buffer is too small.
std::optional<CBPageAssignment> AllocateCB(const CBCtx& command) {
  const uint64_t activations = GetActivationCBSize(command), weights = GetWeightCBSize(command);
  std::array<Sizes, 2> sizes = {Sizes{activations, weights}, {}};
  if (command.convClass == ConvClass::FullyConnected) {
    // The weights get all banks behind the activations. `kBankStarts` has the first page of each
    // bank.
    const uint32_t* firstFree = std::ranges::lower_bound(kBankStarts, CountPages(activations));
    if (firstFree >= std::end(kBankStarts) - 1) return std::nullopt;
    sizes[0].weights = uint64_t{kPages - *firstFree} * kCBPageSize;
  } else if (command.weightWorkMode == kReusedTiles) {
    // The weights of all tiles along the channels stay in the buffer.
    sizes[0].weights = DivideCeil(weights, kRowBytes) * command.channelTiles * kRowBytes;
  }

  // Add the room for the next tile.
  if (command.activationWorkMode == kTwoTiles || HasSplitActivations(command)) {
    sizes[1].activations = activations;
  }
  if (command.weightWorkMode == kTwoTiles) sizes[1].weights = weights;
  return PlaceSizes(command, sizes);
}

// Finds room in the convolution buffer for the inputs and the filters of two commands that run
// together. Returns std::nullopt if the buffer is too small.
std::optional<CBPageAssignment> AllocateCB(const CBCtx& first, const CBCtx& second) {
  std::array<Sizes, 2> sizes = {Sizes{GetActivationCBSize(first), GetWeightCBSize(first)},
                                {GetActivationCBSize(second), GetWeightCBSize(second)}};
  // When the first command is no convolution, the second one gets room for two of its tiles.
  if (sizes[0].activations == 0 && first.activationWorkMode != kReplacedActivations) {
    sizes[0].activations = sizes[1].activations;
  }
  return PlaceSizes(first, sizes);
}

}  // namespace quiren::zuna
