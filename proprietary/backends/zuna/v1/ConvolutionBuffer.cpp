#include "proprietary/backends/zuna/v1/ConvolutionBuffer.h"

#include <algorithm>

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

// Returns how many rows of the buffer the input tile of a convolution takes. The tile is stored in
// patches that are 8 pixels high and as wide as a block, times the stride.
uint64_t GetConv2DActivationRows(const CBCtx& context) {
  const bool has1C = AreAllBlocks(context, kW32H16C1), has4C = AreAllBlocks(context, kW16H8C4);
  // Small blocks cover several patches of 8 x 8 pixels, which count as a larger stride.
  const uint64_t stepX = uint64_t{context.strideX} * (has1C ? 4 : has4C ? 2 : 1);
  const uint64_t stepY = uint64_t{context.strideY} * (has1C ? 2 : 1);
  const uint64_t channelBytes = uint64_t{context.tileChannels} * context.elementBytes;
  const auto countRows = [&](uint32_t height, uint32_t patchWidth, uint64_t channelRows) {
    return DivideCeil(height, stepY * 8) * DivideCeil(context.tileWidth, stepX * patchWidth) *
           DivideCeil(stepX * stepY * channelRows, 2);
  };
  if (has1C || has4C) return countRows(context.tileHeight, 8, DivideCeil(channelBytes, 2));

  // The classes of tiles may have different blocks: there must be room for the largest tile.
  const uint32_t height = context.tileHeight + (context.needsExtraRows ? context.strideY : 0);
  uint64_t mostRows = 0;
  uint32_t lastWidth = 0;
  for (const BlockShape& block : context.blocks) {
    if (block.w == lastWidth) continue;
    lastWidth = block.w;
    const uint64_t channelRows = DivideCeil(channelBytes * block.w, 16);
    mostRows = std::max(mostRows, countRows(height, block.w, channelRows));
  }
  return mostRows;
}

// Consecutive pages that begin at the start of a bank and may go on through the banks behind it,
// from the last bank to the first one. All banks that the run touches belong to it alone.
struct Run {
  uint32_t begin = 0, end = 0;  // pages
  uint32_t banks = 0;           // a bit for each bank
};

// Returns the run of `pages` pages that touches the fewest banks, and of these the one that leaves
// the fewest pages of its last bank unused. Returns std::nullopt when no run has room.
std::optional<Run> FindRun(uint32_t pages, uint32_t freeBanks) {
  std::optional<Run> best;
  uint32_t bestCount = 0, bestUnused = 0;
  for (uint32_t first = 0; first < kBanks; ++first) {
    Run run{kBankStarts[first]};
    uint32_t pagesLeft = pages;
    for (uint32_t count = 1, bank = first; freeBanks & ~run.banks & 1u << bank; ++count) {
      run.banks |= 1u << bank;
      const uint32_t bankSize = kBankStarts[bank + 1] - kBankStarts[bank];
      if (pagesLeft <= bankSize) {
        run.end = kBankStarts[bank] + pagesLeft;
        const uint32_t unused = bankSize - pagesLeft;
        if (!best || count < bestCount || (count == bestCount && unused < bestUnused)) {
          best = run;
          bestCount = count;
          bestUnused = unused;
        }
        break;
      }
      pagesLeft -= bankSize;
      bank = bank + 1 == kBanks ? 0 : bank + 1;
    }
  }
  return best;
}

// The bytes that one command takes, or one of two tiles.
struct Sizes {
  uint64_t activations = 0, weights = 0;
};

uint64_t CountPages(uint64_t bytes) { return DivideCeil(bytes, kCBPageSize); }

// Returns whether the activations of two images of a batch have room side by side, as two tiles
// have with kTwoTiles.
bool HasSplitActivations(const CBCtx& context) {
  return context.convClass != ConvClass::FullyConnected &&
         context.activationWorkMode == kSingleTile && context.batch > 1;
}

// Finds pages for activations and weights of the given sizes. `context` is the only command, or the
// first one of a group, and tells whether both sizes share their pages.
std::optional<CBPageAssignment> PlaceSizes(const CBCtx& context,
                                           const std::array<Sizes, 2>& sizes) {
  const uint64_t activations = CountPages(sizes[0].activations) + CountPages(sizes[1].activations);
  const uint64_t weights = CountPages(sizes[0].weights) + CountPages(sizes[1].weights);
  if (activations + weights > kPages) return std::nullopt;
  CBPageAssignment result;
  for (uint32_t i : {0, 1}) result.weightBytes[i] = sizes[i].weights;
  result.totalActivationBytes = activations * kCBPageSize;
  result.totalWeightBytes = weights * kCBPageSize;

  uint32_t freeBanks = (1u << kBanks) - 1;
  const auto place = [&](uint32_t pages, uint64_t firstBytes, bool isShared,
                         std::array<uint32_t, 2>& starts) -> std::optional<Run> {
    if (pages == 0) return Run();
    const std::optional<Run> run = FindRun(pages, freeBanks);
    if (!run) return std::nullopt;
    freeBanks &= ~run->banks;
    starts[0] = run->begin;
    starts[1] = isShared ? run->begin : (run->begin + CountPages(firstBytes)) % kPages;
    return run;
  };
  const uint8_t mode = context.activationWorkMode;
  const bool sharesActivations = mode == kReusedTiles || mode == kReplacedActivations ||
                                 (mode == kSingleTile && !HasSplitActivations(context));
  if (!place(activations, sizes[0].activations, sharesActivations, result.activationPages)) {
    return std::nullopt;
  }
  const bool sharesWeights = context.weightWorkMode > kTwoTiles;
  const std::optional<Run> run =
      place(weights, sizes[0].weights, sharesWeights, result.weightPages);
  if (!run) return std::nullopt;
  result.weightEndPage = run->end;
  return result;
}

}  // namespace

uint32_t CBCtx::GetWidestBlock() const { return std::ranges::max(blocks, {}, &BlockShape::w).w; }
uint32_t CBCtx::GetDeepestBlock() const { return std::ranges::max(blocks, {}, &BlockShape::c).c; }
bool CBCtx::HasSmallBlocks() const {
  return AreAllBlocks(*this, kW16H8C4) || AreAllBlocks(*this, kW32H16C1);
}

uint64_t GetActivationCBSize(const CBCtx& context) {
  const uint64_t channelBytes = uint64_t{context.tileChannels} * context.elementBytes;
  switch (context.convClass) {
    case ConvClass::Nop:
      return 0;
    case ConvClass::Conv2D:
      return kRowBytes * GetConv2DActivationRows(context);
    case ConvClass::Depthwise:
    case ConvClass::DepthMultiplied: {
      // Blocks are 8 pixels wide. Only those of ConvClass::Depthwise can also be columns of 8
      // pixels. In the direction of these 8 pixels, the tile is stored in pieces of 8 pixels, times
      // the stride.
      const bool isWide = context.blocks[0].w == 8;
      const uint64_t splitExtent = isWide ? context.tileWidth : context.tileHeight;
      const uint64_t otherExtent = isWide ? context.tileHeight : context.tileWidth;
      const uint64_t stride = isWide ? context.strideX : context.strideY;
      return kRowBytes * DivideCeil(channelBytes, 32) * DivideCeil(splitExtent, 8 * stride) *
             otherExtent * stride;
    }
    case ConvClass::FullyConnected:
      return kRowBytes * DivideCeil(channelBytes, 256 / std::clamp(context.batch, 1u, 8u));
  }
  return 0;
}

uint64_t GetWeightCBSize(const CBCtx& context) {
  const uint64_t taps = uint64_t{context.filterWidth} * context.filterHeight;
  // Weights are stored in units of 16 bits, which hold two 8-bit input channels.
  const uint64_t units =
      context.elementBytes == 1 ? DivideCeil(context.weightInputs, 2) : context.weightInputs;
  switch (context.convClass) {
    case ConvClass::Nop:
      return 0;
    case ConvClass::Conv2D: {
      if (context.HasSmallBlocks()) return kRowBytes * DivideCeil(taps * units, 8);
      // A block computes `outputs` output channels at a time. A row holds 128 units.
      const uint64_t outputs = context.GetDeepestBlock();
      return kRowBytes * DivideCeil(outputs * units, 128) * taps *
             DivideCeil(context.weightOutputs, outputs);
    }
    case ConvClass::Depthwise: {
      const uint64_t channelBytes = uint64_t{context.weightInputs} * context.elementBytes;
      return kRowBytes * DivideCeil(taps * DivideCeil(channelBytes, 32), 8);
    }
    case ConvClass::DepthMultiplied:
      return kRowBytes * units * DivideCeil(DivideCeil(context.depthMultiplier, 16) * taps, 8);
    case ConvClass::FullyConnected:
      return kCBPageSize;
  }
  return 0;
}

std::optional<CBPageAssignment> AllocateCB(const CBCtx& command) {
  const uint64_t activations = GetActivationCBSize(command), weights = GetWeightCBSize(command);
  std::array<Sizes, 2> sizes = {Sizes{activations, weights}, {}};
  if (command.convClass == ConvClass::FullyConnected) {
    // The weights stream through all banks that the activations leave free.
    const uint32_t* firstFree = std::ranges::lower_bound(kBankStarts, CountPages(activations));
    if (firstFree >= std::end(kBankStarts) - 1) return std::nullopt;
    sizes[0].weights = uint64_t{kPages - *firstFree} * kCBPageSize;
  } else if (command.weightWorkMode == kReusedTiles) {
    sizes[0].weights = DivideCeil(weights, kRowBytes) * command.channelTiles * kRowBytes;
  }

  // The room for the next tile.
  if (command.activationWorkMode == kTwoTiles || HasSplitActivations(command)) {
    sizes[1].activations = activations;
  }
  if (command.weightWorkMode == kTwoTiles) sizes[1].weights = weights;
  return PlaceSizes(command, sizes);
}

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
