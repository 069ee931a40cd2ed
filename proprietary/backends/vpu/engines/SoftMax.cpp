#include <fmt/format.h>

#include <cmath>

#include "proprietary/backends/vpu/engines/Engine.h"
#include "proprietary/backends/vpu/engines/PlanTiles.h"

// Makes the command for a softmax. For each element of a line, a softmax computes e^(beta * x),
// divided by the sum of these powers over the line.

namespace quiren::vpu {
namespace {

// Writes into the record whether the DSP needs two buffers for tiles (`doubleBuf`), and how many
// bytes the buffers and a table take together (`memTileSize`). Returns a message unless
// `memTileSize` is less than `bankSize`, the size of the bank.
std::string PlanBuffers(uint32_t bankSize, SoftmaxParams& params) {
  params.doubleBuf = NeedsDoubleBuffer(params);
  uint32_t total = 0;
  std::string failure = CheckMemoryBudget(
      params.doubleBuf, CountElements(Dims3(params.outTile)) * params.elemSize, bankSize, total);
  params.memTileSize = total;
  return failure;
}

// The axis of a softmax, as the record of its command counts it.
enum SoftmaxAxis : int32_t { kChannels = 1, kColumns = 2, kRows = 3 };

// Lets the DSP compute several images of a batch as if they were one larger image, which needs
// fewer tiles. The larger image has the columns or the rows of all of them, as `joinedAxis` tells.
// Changes nothing if no images can be joined like that. Returns a message if the larger tiles don't
// fit into the bank.
std::string JoinImages(SoftmaxAxis joinedAxis, uint32_t bankSize, SoftmaxParams& params) {
  const Dims3 image = params.input, tile = params.outTile;

  // Two images fit only if one takes less than half of the bank.
  const double shareOfBank = static_cast<double>(params.memTileSize) / bankSize;
  if (params.batch < 2 || shareOfBank >= 0.5) return {};

  // Find out how many images can be joined. Their number has to divide the batch, and the joined
  // extent has to fit into 16 bits. For double buffering, the bank needs room for two joined tiles.
  const bool joinsColumns = joinedAxis == kColumns;
  const uint32_t extentToJoin = joinsColumns ? image.w : image.h;
  const uint64_t tileBytes = CountElements(tile) * params.elemSize;
  const uint32_t count =
      CountJoinedImages(extentToJoin, params.batch, tileBytes, bankSize, shareOfBank);
  if (count == 1) return {};

  // Write the extents of the joined image, which consists of `count` images, into the record. Also
  // write the extents of its tiles.
  const uint32_t factorW = joinsColumns ? count : 1, factorH = joinsColumns ? 1 : count;
  params.input = {image.d, image.w * factorW, image.h * factorH};
  params.outTile = {tile.d, tile.w * factorW, tile.h * factorH};
  params.batch /= count;
  return PlanBuffers(bankSize, params);
}

// Returns a tile of an image that fits twice into the bank of `bankSize` bytes. If there is none,
// returns the smallest tile. A tile has whole lines along the softmax's axis, because each result
// depends on its whole line.
Dims3 CutImage(uint32_t bankSize, const SoftmaxParams& params) {
  // `kReserve` is room for a table that the DSP needs for a softmax, and for the alignment of
  // buffers. Two tiles share the other bytes of the bank.
  constexpr uint32_t kTableSize = 1024, kReserve = kTableSize + 3 * kAlignmentReserve;
  const uint64_t maxElements = SubtractOrZero(bankSize, kReserve) / (2 * params.elemSize);

  // CutTile() takes a bit for each axis that stays whole.
  const uint32_t keptAxes = params.axis == kChannels  ? 0b001
                            : params.axis == kColumns ? 0b010
                                                      : 0b100;  // the rows
  const Dims3 image = params.input;
  const Dims4 tile = CutTile({image.d, image.w, image.h, /*n=*/1}, keptAxes, maxElements);
  return {tile.d, tile.w, tile.h};
}

// Plans the tiles of a softmax for the bank of `bankSize` bytes, and writes them into the record. A
// tile is an image, a part of one or, if the images of the batch are small, several of them.
// Returns a message if no tile fits.
std::string PlanTiles(uint32_t bankSize, SoftmaxParams& params) {
  params.outTile = CutImage(bankSize, params);
  std::string failure = PlanBuffers(bankSize, params);

  // Join small images to larger ones, which need fewer tiles. If the softmax goes along the
  // channels, images can be joined along the columns and along the rows. If it goes along the
  // columns, images can be joined only along the rows.
  if (failure.empty() && params.axis == kChannels) {
    failure = JoinImages(kColumns, bankSize, params);
  }
  if (failure.empty() && (params.axis == kChannels || params.axis == kColumns)) {
    failure = JoinImages(kRows, bankSize, params);
  }
  return failure;
}

// Writes into the record two numbers with which the DSP computes a softmax of 8-bit data: a factor
// and a limit. If an element of the operand lies further below the largest element than this limit,
// its result is 0. `scale` is the operand's scale. Returns false if the factor can't be stored.
bool SetFixedPointFields(float beta, float scale, SoftmaxParams& params) {
  // The factor turns a difference of 8-bit elements into the exponent of e, as a fixed-point number
  // with 26 bits behind the point.
  constexpr double kOne = 1 << 26;  // the number 1 in this form
  constexpr double kMaxFactor = 2147483647;
  const double factor = std::min(double{beta} * scale * kOne, kMaxFactor);
  const auto storedFactor = QuantizeMultiplierGreaterThanOne(factor);
  if (!storedFactor) return false;
  params.input_beta_multiplier = storedFactor->multiplier;
  params.input_beta_left_shift = storedFactor->shift;

  // If an element lies further below the largest element than `diff_min` says, its result is 0.
  // This limit is 31 / p, where p is the next power of two above `beta * scale`. For example, if
  // the product is 0.1, p is 1/8 and the limit is 31 * 8 = 248.
  //
  // `factor` has been multiplied by `kOne`, so `kMaxDistance` is 31 * `kOne` rather than 31.
  constexpr double kMaxDistance = 31 * kOne;
  const double powerOfTwo = std::ldexp(1.0, storedFactor->shift);
  params.diff_min = -static_cast<int32_t>(std::floor(kMaxDistance / powerOfTwo));
  return true;
}

}  // namespace

// Writes the command for a softmax into `record`. Returns a message if this fails, for example
// because the DSP can't compute its scale or axis, or because no tile fits into the DSP's memory.
Failure PlanSoftMax(const Job& job, CommandRecord& record) {
  const auto& layer = static_cast<const qir::SoftMaxLayer&>(job.layer);
  const qir::Shape input = job.GetInput();
  const auto& bank = job.memory.GetSmallerBank();

  SoftmaxParams params;
  params.input = GetDims3(input);
  params.batch = input[0];
  params.beta = layer.beta;
  params.elemSize = input.IsQuantized() ? 1 : 2;
  if (input.IsQuantized() && !SetFixedPointFields(layer.beta, input.GetScale(), params)) {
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
