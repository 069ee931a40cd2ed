#include <fmt/format.h>

#include <cmath>

#include "proprietary/backends/vpu/engines/Engine.h"
#include "proprietary/backends/vpu/engines/PlanTiles.h"

namespace quiren::vpu {
namespace {

// Fills in whether a tile has two buffers, and how much memory it takes. Returns a message if that
// is more than there is.
std::string PlanBuffers(uint32_t bank, SoftmaxParams& params) {
  params.doubleBuf = NeedsDoubleBuffer(params);
  uint32_t total = 0;
  std::string failure = CheckMemoryBudget(
      params.doubleBuf, CountElements(Dims3(params.outTile)) * params.elemSize, bank, total);
  params.memTileSize = total;
  return failure;
}

// If the images of a batch are small, lets the DSP compute several of them side by side, or one
// below the other, as if they were one image. This needs fewer tiles.
std::string FoldImages(bool areSideBySide, uint32_t bank, SoftmaxParams& params) {
  const double share = static_cast<double>(params.memTileSize) / bank;
  if (params.batch < 2 || share >= 0.5) return {};
  const uint32_t extent = areSideBySide ? params.input.w : params.input.h;
  const uint64_t tileSize = CountElements(Dims3(params.outTile)) * params.elemSize;
  const uint32_t count = FoldBatch(extent, params.batch, tileSize, bank, share);
  if (count == 1) return {};
  const uint32_t columns = areSideBySide ? count : 1, rows = areSideBySide ? 1 : count;
  params.input = {params.input.d, params.input.w * columns, params.input.h * rows};
  params.outTile = {params.outTile.d, params.outTile.w * columns, params.outTile.h * rows};
  params.batch /= count;
  return PlanBuffers(bank, params);
}

std::string PlanTiles(uint32_t bank, SoftmaxParams& params) {
  constexpr uint32_t kTableSize = 1024, kReserve = kTableSize + 3 * kMaxPadding;
  const Dims3 input = params.input;
  const uint32_t keptAxis = 1 << (params.axis - 1);
  const Dims4 tile = CutTile({input.d, input.w, input.h, 1}, keptAxis,
                             SubtractReserve(bank, kReserve) / (2 * params.elemSize));
  params.outTile = {tile.d, tile.w, tile.h};
  std::string failure = PlanBuffers(bank, params);

  // Images can't be joined along the axis of the softmax: 1 is channels, 2 columns, 3 rows.
  if (failure.empty() && params.axis == 1) {
    failure = FoldImages(/*areSideBySide=*/true, bank, params);
  }
  if (failure.empty() && params.axis <= 2) {
    failure = FoldImages(/*areSideBySide=*/false, bank, params);
  }
  return failure;
}

}  // namespace

Failure PlanSoftMax(const Job& job, CommandRecord& record) {
  const auto& layer = static_cast<const qir::SoftMaxLayer&>(job.layer);
  const qir::Shape input = job.GetInput();
  const auto& bank = job.memory.GetSmaller();

  SoftmaxParams params;
  params.input = GetDims3(input);
  params.batch = input[0];
  params.beta = layer.beta;
  params.elemSize = input.IsQuantized() ? 1 : 2;
  if (input.IsQuantized()) {
    constexpr int kFractionBits = 26;  // the DSP's fixed-point numbers have these behind the point
    constexpr double kMaxFactor = 2147483647;
    const auto factor = QuantizeMultiplierGreaterThanOne(
        std::min(double{layer.beta} * input.GetScale() * (1 << kFractionBits), kMaxFactor));
    if (!factor) return " kernelSetup : SoftMax failed re-quantization setup";
    params.input_beta_multiplier = factor->multiplier;
    params.input_beta_left_shift = factor->shift;
    // An element has a result of 0 if it is smaller than the largest one by more than this. Both
    // are multiplied by `beta` before.
    constexpr double kMaxDistance = 31;
    params.diff_min =
        -static_cast<int32_t>(std::floor(std::ldexp(kMaxDistance, kFractionBits - factor->shift)));
  }

  params.axis = static_cast<int32_t>(layer.GetInput(0)->shape.GetRank() - layer.axis);
  if (params.axis < 1 || params.axis > 3) {
    return fmt::format("Softmax with invalid axis: {}. SoftMax: TileSetup fails.",
                       int32_t{params.axis});
  }
  params.bankInd = bank.index;
  if (const std::string failure = PlanTiles(bank.size, params); !failure.empty()) {
    return fmt::format("{}. SoftMax: TileSetup fails.", failure);
  }
  FieldCheck toField;
  params.batchCount = toField(uint32_t{params.batch});
  if (!toField.ok) return "SoftMax: TileSetup fails.";
  SetOperation(record, OpType::SOFTMAX, params);
  return {};
}

}  // namespace quiren::vpu
