#include <fmt/format.h>

#include <cmath>

#include "proprietary/backends/vpu/engines/Engine.h"
#include "proprietary/backends/vpu/engines/PlanTiles.h"

// Makes the command for a softmax. For each element of a line, a softmax computes e^(beta * x),
// divided by the sum of these powers over the line.

namespace quiren::vpu {
namespace {

// Writes into the record whether the DSP needs two buffers for tiles, and how much memory they
// take. Returns a message if that doesn't fit into the bank of `bankSize` bytes.
std::string PlanBuffers(uint32_t bankSize, SoftmaxParams& params) {
  params.doubleBuf = NeedsDoubleBuffer(params);
  uint32_t total = 0;
  std::string failure = CheckMemoryBudget(
      params.doubleBuf, CountElements(Dims3(params.outTile)) * params.elemSize, bankSize, total);
  params.memTileSize = total;
  return failure;
}

// If the images of a batch are small, lets the DSP compute several of them side by side, or one
// below the other, as if they were one image. This needs fewer tiles. Returns a message if the
// larger tiles don't fit into the bank.
std::string JoinImages(bool areSideBySide, uint32_t bankSize, SoftmaxParams& params) {
  // Two images fit only if one takes less than half of the bank.
  const double shareOfBank = static_cast<double>(params.memTileSize) / bankSize;
  if (params.batch < 2 || shareOfBank >= 0.5) return {};
  const uint32_t extent = areSideBySide ? params.input.w : params.input.h;
  const uint64_t tileSize = CountElements(Dims3(params.outTile)) * params.elemSize;

  // Join as many as divide the batch and fit into the bank together.
  const uint32_t count = CountJoinedImages(extent, params.batch, tileSize, bankSize, shareOfBank);
  if (count == 1) return {};

  const uint32_t columns = areSideBySide ? count : 1, rows = areSideBySide ? 1 : count;
  params.input = {params.input.d, params.input.w * columns, params.input.h * rows};
  params.outTile = {params.outTile.d, params.outTile.w * columns, params.outTile.h * rows};
  params.batch /= count;
  return PlanBuffers(bankSize, params);
}

// Cuts the operand of a softmax into tiles that fit into the bank of `bankSize` bytes, and writes
// them into the record. Each tile has whole lines along the softmax's axis, because each result
// depends on its whole line. Returns a message if no tile fits.
std::string PlanTiles(uint32_t bankSize, SoftmaxParams& params) {
  enum Axis : int32_t { kChannels = 1, kColumns = 2, kRows = 3 };  // as the record counts them
  constexpr uint32_t kTableSize = 1024, kReserve = kTableSize + 3 * kAlignmentReserve;
  const Dims3 input = params.input;
  const uint32_t keptAxis = 1 << (params.axis - 1);
  const Dims4 tile = CutTile({input.d, input.w, input.h, 1}, keptAxis,
                             SubtractOrZero(bankSize, kReserve) / (2 * params.elemSize));
  params.outTile = {tile.d, tile.w, tile.h};
  std::string failure = PlanBuffers(bankSize, params);

  // Joins small images. Along the axis of the softmax, that is impossible: it would add up the
  // elements of several images. For a softmax along the rows, images aren't joined at all.
  const bool canBeSideBySide = params.axis == kChannels;
  const bool canBeBelowEachOther = params.axis == kChannels || params.axis == kColumns;
  if (failure.empty() && canBeSideBySide) {
    failure = JoinImages(/*areSideBySide=*/true, bankSize, params);
  }
  if (failure.empty() && canBeBelowEachOther) {
    failure = JoinImages(/*areSideBySide=*/false, bankSize, params);
  }
  return failure;
}

// Writes into the record how the DSP computes a softmax of 8-bit data, with fixed-point numbers.
// Returns false if the factor for that can't be stored.
bool SetFixedPointFactor(float beta, float scale, SoftmaxParams& params) {
  constexpr int kFractionBits = 26;  // the DSP's fixed-point numbers have these behind the point

  // The DSP needs `beta` and the scale as one factor.
  constexpr double kMaxFactor = 2147483647;
  const double product = double{beta} * scale * (1 << kFractionBits);
  const auto factor = QuantizeMultiplierGreaterThanOne(std::min(product, kMaxFactor));
  if (!factor) return false;
  params.input_beta_multiplier = factor->multiplier;
  params.input_beta_left_shift = factor->shift;

  // If `beta` times the difference between an element and the largest one is more than this, the
  // result is 0.
  constexpr double kMaxDistance = 31;
  const double storedDistance = std::ldexp(kMaxDistance, kFractionBits - factor->shift);
  params.diff_min = -static_cast<int32_t>(std::floor(storedDistance));
  return true;
}

}  // namespace

// Writes the command for a softmax into `record`. Returns a message if its scale or axis is one
// that the DSP can't compute, or if no tile fits into the DSP's memory.
Failure PlanSoftMax(const Job& job, CommandRecord& record) {
  const auto& layer = static_cast<const qir::SoftMaxLayer&>(job.layer);
  const qir::Shape input = job.GetInput();
  const auto& bank = job.memory.GetSmallerBank();

  SoftmaxParams params;
  params.input = GetDims3(input);
  params.batch = input[0];
  params.beta = layer.beta;
  params.elemSize = input.IsQuantized() ? 1 : 2;
  if (input.IsQuantized() && !SetFixedPointFactor(layer.beta, input.GetScale(), params)) {
    return " kernelSetup : SoftMax failed re-quantization setup";
  }

  // The record counts axes from the last one, beginning with 1. The batch can't be the axis.
  params.axis = static_cast<int32_t>(layer.GetInput(0)->shape.GetRank() - layer.axis);
  if (params.axis < 1 || params.axis > 3) {
    return fmt::format("Softmax with invalid axis: {}. SoftMax: TileSetup fails.",
                       int32_t{params.axis});
  }
  params.bankInd = bank.index;
  if (const std::string failure = PlanTiles(bank.size, params); !failure.empty()) {
    return fmt::format("{}. SoftMax: TileSetup fails.", failure);
  }

  // The record has the batch twice, once in a field of 16 bits.
  CheckedNarrowing narrow;
  params.batchCount = narrow(uint32_t{params.batch});
  if (!narrow.allFit) return "SoftMax: TileSetup fails.";
  SetOperation(record, OpType::SOFTMAX, params);
  return {};
}

}  // namespace quiren::vpu
