#include <fmt/format.h>

#include "proprietary/backends/vpu/engines/Engine.h"
#include "proprietary/backends/vpu/engines/PlanTiles.h"

// Layers that scale the elements along some axes, so that these get a common length or variance.

namespace quiren::vpu {

using namespace qir;

Failure PlanL2Norm(const Job& job, CommandRecord& record) {
  enum Operand : uint32_t { kInput, kAxes };
  constexpr char kNoTiles[] = "L2Norm: TileSetup fails.";
  const Shape input = job.GetInput();
  const auto axes = GetConstantValues<int32_t>(job.layer.GetInput(kAxes));
  const int64_t rank = job.layer.GetInput(0)->shape.GetRank();
  if (axes.size() != 1 || axes[0] < -rank || axes[0] >= rank || rank > 4) return kNoTiles;

  L2NormParams params;
  params.input = GetDims3(input);
  params.batch = input[0];
  params.zeroPtInput = input.GetZeroPoint();
  // The axis as one of N, H, W, C: -1 and 3 are the channels.
  params.axis = static_cast<int8_t>(axes[0] < 0 ? axes[0] : axes[0] + 4 - rank);

  const auto& bank = job.memory.GetSmaller();
  params.bankInd = bank.index;
  const uint64_t whole = AlignBuffer(CountElements(Dims3(params.input)));
  if (params.batch == 1 && whole <= bank.size) {
    params.tile = params.input;
    params.memTileSize = static_cast<uint32_t>(whole);
  } else {
    const Dims4 tile = CutTile({params.input.d, params.input.w, params.input.h, 1},
                               /*keptAxes=*/1, SubtractReserve(bank.size, 2 * kMaxPadding) / 2);
    const uint64_t size = 2 * AlignBuffer(CountElements(tile));
    // The DSP normalises each tile by itself, so a tile needs the whole axis.
    const uint32_t axis = params.axis & 3;
    const bool isCut = axis == 0 || (axis == 1 && tile.h != params.input.h) ||
                       (axis == 2 && tile.w != params.input.w);
    if (isCut || size > bank.size) return kNoTiles;
    params.tile = {tile.d, tile.w, tile.h};
    params.memTileSize = static_cast<uint32_t>(size);
  }
  SetOperation(record, OpType::L2NORM, params);
  return {};
}

Failure PlanInstanceNorm(const Job& job, CommandRecord& record) {
  const auto& layer = static_cast<const InstanceNormLayer&>(job.layer);
  const Shape output = job.GetOutput();
  const Dims3 whole = GetDims3(output);

  InstanceNormParams params;
  params.input = whole;
  params.batch = output[0];
  params.elemSize = 2;
  params.perChannel = layer.perChannel;
  params.epsilon = layer.epsilon;

  // Beside its tiles, the DSP needs 2 bytes for each channel.
  const uint64_t bank = job.memory.GetSmaller().size;
  const uint64_t plane = uint64_t{whole.w} * whole.h;
  Dims3 tile = whole;
  if (2 * AlignBuffer(whole.d) + AlignBuffer(CountElements(whole)) >= bank) {
    constexpr uint32_t kLanes = 32;  // the DSP computes so many channels at once
    const uint64_t besideSums = SubtractReserve(bank, 2 * uint64_t{whole.d});
    const uint64_t available = SubtractReserve(besideSums, 3 * kMaxPadding);
    params.doubleBuf = 1;
    tile.d = std::min<uint64_t>(whole.d, available / (2 * plane));
    if (tile.d >= kLanes) tile.d = tile.d / kLanes * kLanes;

    // If the plane of a single channel doesn't fit, the DSP adds up the sums of several tiles.
    if (tile.d == 0) {
      tile.d = whole.d >= kLanes ? kLanes : 1;
      const uint64_t column = 2 * tile.d, row = column * whole.w;
      params.partialSum = 1;
      tile.h = std::max<uint64_t>(1, available / row);
      if (row > available) tile.w = available / column;
    }
    if (CountElements(tile) == 0 || CountElements(tile) > besideSums) {
      return "Instance normalization: TileSetup fails.";
    }
  }
  params.tile = tile;
  params.tileSize = static_cast<uint32_t>(CountElements(tile));
  SetOperation(record, OpType::INSTANCENORM, params);
  return {};
}

Failure PlanLayerNorm(const Job& job, CommandRecord& record) {
  constexpr char kNoTiles[] = "Layer normalization: TileSetup fails.";
  const auto& layer = static_cast<const LayerNormLayer&>(job.layer);
  const Shape output = job.GetOutput();
  const Dims3 whole = GetDims3(output);

  LayerNormParams params;
  params.input = whole;
  params.batch = output[0];
  params.elemSize = 2;
  params.beginNormAxis = static_cast<int8_t>(layer.beginNormAxis);
  params.beginParamsAxis = static_cast<int8_t>(layer.beginParamsAxis);

  // The sizes of a pixel, a row and an image, in bytes. They belong to the axes -1, -2 and -3.
  const uint64_t column = 2 * uint64_t{whole.d}, row = column * whole.w, size = row * whole.h;
  const uint64_t sizes[] = {column, row, size};
  if (layer.beginParamsAxis < -3 || layer.beginParamsAxis > -1) {
    return fmt::format("Layer norm has invalid parameter, beginParamsAxis = {}. {}",
                       layer.beginParamsAxis, kNoTiles);
  }
  const uint64_t factors = sizes[-1 - layer.beginParamsAxis];

  // The DSP keeps the factors beside its tiles. A tile needs the whole axes that are normalised.
  const uint64_t bank = job.memory.GetSmaller().size;
  Dims3 tile = whole;
  if (AlignBuffer(size) + AlignBuffer(factors) >= bank) {
    const uint64_t besideFactors = SubtractReserve(bank, factors);
    const uint64_t available = SubtractReserve(besideFactors, 3 * kMaxPadding);
    params.doubleBuf = 1;
    tile.h = std::min<uint64_t>(whole.h, available / row);
    if (layer.beginNormAxis == -1 && tile.h == 0) {
      tile.h = 1;
      tile.w = available / column;
    } else if (layer.beginNormAxis != -1 && layer.beginNormAxis != -2) {
      return fmt::format("Input size too large! Currently VPU does NOT support partial sum. {}",
                         kNoTiles);
    }
    if (CountElements(tile) == 0 || 2 * CountElements(tile) > besideFactors) return kNoTiles;
  }
  params.tile = tile;
  params.tileSize = static_cast<uint32_t>(2 * CountElements(tile));
  SetOperation(record, OpType::LAYERNORM, params);
  return {};
}

}  // namespace quiren::vpu
