#include "proprietary/backends/zuna/v1/ConvolutionBuffer.h"

#include <algorithm>

#include "common/Arithmetic.h"

namespace quiren::zuna {
namespace {

using BlockShape = CBCtx::BlockShape;

constexpr uint64_t kRowBytes = 256;
constexpr BlockShape kW16H8C4{16, 8, 4}, kW32H16C1{32, 16, 1};

constexpr uint32_t kBankStarts[] = {0, 16, 48, 64, 96, 128};
constexpr uint32_t kBanks = std::size(kBankStarts) - 1;
constexpr uint32_t kPages = kBankStarts[kBanks];

bool IsEach(const CBCtx& context, BlockShape shape) {
  return std::ranges::all_of(context.blocks, [&](BlockShape block) { return block == shape; });
}

uint64_t GetConv2DActivationRows(const CBCtx& c) {
  const bool has1C = IsEach(c, kW32H16C1), has4C = IsEach(c, kW16H8C4);
  const uint64_t stepX = uint64_t{c.strideX} * (has1C ? 4 : has4C ? 2 : 1);
  const uint64_t stepY = uint64_t{c.strideY} * (has1C ? 2 : 1);
  const uint64_t channelBytes = uint64_t{c.tileChannels} * c.elementBytes;
  const auto count = [&](uint32_t height, uint32_t width, uint64_t channelRows) {
    return DivideCeil(height, stepY * 8) * DivideCeil(c.tileWidth, stepX * width) *
           DivideCeil(stepX * stepY * channelRows, 2);
  };
  if (has1C || has4C) return count(c.tileHeight, 8, DivideCeil(channelBytes, 2));
  const uint32_t height = c.tileHeight + (c.needsExtraRows ? c.strideY : 0);
  uint64_t most = 0;
  uint32_t last = 0;
  for (const BlockShape& block : c.blocks) {
    if (block.w == last) continue;
    last = block.w;
    most = std::max(most, count(height, block.w, DivideCeil(channelBytes * block.w, 16)));
  }
  return most;
}

// A run of pages that begins with a bank and goes on through those behind it, from the last one to
// the first. Banks are used whole: what lies in them belongs to one owner.
struct Run {
  uint32_t begin = 0, end = 0;
  uint32_t banks = 0;  // a bit for each
};

// Of all places the one that touches the fewest banks, and then the one that leaves the least of
// the last bank unused.
std::optional<Run> FindRun(uint32_t pages, uint32_t freeBanks) {
  std::optional<Run> best;
  uint32_t bestCount = 0, bestLeft = 0;
  for (uint32_t bank = 0; bank < kBanks; ++bank) {
    Run run{kBankStarts[bank]};
    uint32_t left = pages;
    for (uint32_t count = 1, next = bank; freeBanks & ~run.banks & 1u << next; ++count) {
      run.banks |= 1u << next;
      const uint32_t size = kBankStarts[next + 1] - kBankStarts[next];
      if (left <= size) {
        run.end = kBankStarts[next] + left;
        if (!best || count < bestCount || (count == bestCount && size - left < bestLeft)) {
          best = run;
          bestCount = count;
          bestLeft = size - left;
        }
        break;
      }
      left -= size;
      next = next + 1 == kBanks ? 0 : next + 1;
    }
  }
  return best;
}

struct Sizes {
  uint64_t activations = 0, weights = 0;
};

uint64_t CountPages(uint64_t bytes) { return DivideCeil(bytes, kCBPageSize); }

// Several batches take turns in the buffer, as tiles do in mode 1.
bool HasSplitActivations(const CBCtx& c) {
  return c.convClass != ConvClass::FullyConnected && c.activationWorkMode == 2 && c.batch > 1;
}

std::optional<CBPageAssignment> Place(const CBCtx& c, const std::array<Sizes, 2>& sizes) {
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
  const uint8_t mode = c.activationWorkMode;
  const bool isShared = mode == 3 || mode == 5 || (mode == 2 && !HasSplitActivations(c));
  if (!place(activations, sizes[0].activations, isShared, result.activationPages)) {
    return std::nullopt;
  }
  const std::optional<Run> run =
      place(weights, sizes[0].weights, c.weightWorkMode >= 2, result.weightPages);
  if (!run) return std::nullopt;
  result.weightEndPage = run->end;
  return result;
}

}  // namespace

uint32_t CBCtx::GetWidestBlock() const { return std::ranges::max(blocks, {}, &BlockShape::w).w; }
uint32_t CBCtx::GetDeepestBlock() const { return std::ranges::max(blocks, {}, &BlockShape::c).c; }
bool CBCtx::HasSmallBlocks() const { return IsEach(*this, kW16H8C4) || IsEach(*this, kW32H16C1); }

uint64_t GetActivationCBSize(const CBCtx& c) {
  const uint64_t channelBytes = uint64_t{c.tileChannels} * c.elementBytes;
  switch (c.convClass) {
    case ConvClass::Nop:
      return 0;
    case ConvClass::Conv2D:
      return kRowBytes * GetConv2DActivationRows(c);
    case ConvClass::Depthwise:
    case ConvClass::DepthMultiplied: {
      const bool isWide = c.blocks[0].w == 8;
      const uint64_t split = isWide ? c.tileWidth : c.tileHeight;
      const uint64_t whole = isWide ? c.tileHeight : c.tileWidth;
      const uint64_t stride = isWide ? c.strideX : c.strideY;
      return kRowBytes * DivideCeil(channelBytes, 32) * DivideCeil(split, 8 * stride) * whole *
             stride;
    }
    case ConvClass::FullyConnected:
      return kRowBytes * DivideCeil(channelBytes, 256 / std::clamp(c.batch, 1u, 8u));
  }
  return 0;
}

uint64_t GetWeightCBSize(const CBCtx& c) {
  const uint64_t taps = uint64_t{c.filterWidth} * c.filterHeight;
  const uint64_t units = c.elementBytes == 1 ? DivideCeil(c.weightInputs, 2) : c.weightInputs;
  switch (c.convClass) {
    case ConvClass::Nop:
      return 0;
    case ConvClass::Conv2D: {
      if (c.HasSmallBlocks()) return kRowBytes * DivideCeil(taps * units, 8);
      const uint64_t outputs = c.GetDeepestBlock();
      return kRowBytes * DivideCeil(outputs * units, 128) * taps *
             DivideCeil(c.weightOutputs, outputs);
    }
    case ConvClass::Depthwise:
      return kRowBytes *
             DivideCeil(taps * DivideCeil(uint64_t{c.weightInputs} * c.elementBytes, 32), 8);
    case ConvClass::DepthMultiplied:
      return kRowBytes * units * DivideCeil(DivideCeil(c.depthMultiplier, 16) * taps, 8);
    case ConvClass::FullyConnected:
      return kCBPageSize;
  }
  return 0;
}

std::optional<CBPageAssignment> AllocateCB(const CBCtx& c) {
  const uint64_t activations = GetActivationCBSize(c), weights = GetWeightCBSize(c);
  std::array<Sizes, 2> sizes = {Sizes{activations, weights}, {}};
  if (c.convClass == ConvClass::FullyConnected) {
    // The weights stream through all banks that the activations leave.
    const uint32_t* bank = std::ranges::lower_bound(kBankStarts, CountPages(activations));
    if (bank >= std::end(kBankStarts) - 1) return std::nullopt;
    sizes[0].weights = uint64_t{kPages - *bank} * kCBPageSize;
  } else if (c.weightWorkMode == 3) {
    sizes[0].weights = DivideCeil(weights, kRowBytes) * c.channelTiles * kRowBytes;
  }
  if (c.activationWorkMode == 1 || HasSplitActivations(c)) sizes[1].activations = activations;
  if (c.weightWorkMode == 1) sizes[1].weights = weights;
  return Place(c, sizes);
}

std::optional<CBPageAssignment> AllocateCB(const CBCtx& first, const CBCtx& second) {
  std::array<Sizes, 2> sizes = {Sizes{GetActivationCBSize(first), GetWeightCBSize(first)},
                                {GetActivationCBSize(second), GetWeightCBSize(second)}};
  if (sizes[0].activations == 0 && first.activationWorkMode != 5) {
    sizes[0].activations = sizes[1].activations;
  }
  return Place(first, sizes);
}

}  // namespace quiren::zuna
