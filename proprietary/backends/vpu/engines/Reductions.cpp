#include <bitset>

#include "common/Arithmetic.h"
#include "proprietary/backends/vpu/ReducedAxes.h"
#include "proprietary/backends/vpu/engines/Engine.h"
#include "proprietary/backends/vpu/engines/PlanTiles.h"

// Layers that compute one element, or a few, from all elements along some axes. Axes are bits here:
// bit 0 stands for channels, bit 1 for columns, bit 2 for rows and bit 3 for the batch.

namespace quiren::vpu {

using namespace qir;

namespace {

// Returns the extents after a reduction along `axes`: these become 1.
Dims4 ReduceExtents(const Dims4& dims, uint32_t axes) {
  return {axes & 1 ? 1 : dims.d, axes & 2 ? 1 : dims.w, axes & 4 ? 1 : dims.h,
          axes & 8 ? 1 : dims.n};
}

// Returns the axes with an extent of 1.
uint32_t GetAxesOfOne(const Dims4& dims) {
  return (dims.d == 1) | (dims.w == 1) << 1 | (dims.h == 1) << 2 | (dims.n == 1) << 3;
}

uint32_t GetLargestExtent(const Dims4& dims) { return std::max({dims.d, dims.w, dims.h, dims.n}); }

bool PlanTiles(uint32_t bank, MeanParams& params) {
  const Dims4 input = params.input, output = params.output;
  const size_t reducedAxes = std::bitset<4>(params.config).count();
  params.accSize = reducedAxes == 3 ? GetLargestExtent(output) : 1;
  const uint64_t sums = AlignBuffer(4 * uint64_t{params.accSize});
  // Operand and result share a buffer. The operand is never the smaller one.
  const uint64_t whole = sums + AlignBuffer(CountElements(input));
  params.inTile = input;
  params.outTile = output;
  params.memTileSize = static_cast<uint32_t>(whole);
  if (whole <= bank) return true;

  // If three or four axes are reduced, these are cut, and the DSP adds up the sums of the tiles.
  // Otherwise they stay whole, and the others are cut.
  constexpr uint32_t kAllAxes = 15;
  const uint32_t keptAxes = reducedAxes >= 3 ? kAllAxes ^ params.config : params.config;
  const Dims4 tile = CutTile(input, keptAxes, SubtractReserve(bank, sums + 3 * kMaxPadding),
                             /*resultSize=*/reducedAxes == 1);
  const uint64_t size = AlignBuffer(CountElements(tile)) + sums;
  params.inTile = tile;
  params.outTile = Dims4{std::min({output.d, tile.d}), std::min({output.w, tile.w}),
                         std::min({output.h, tile.h}), std::min({output.n, tile.n})};
  params.memTileSize = static_cast<uint32_t>(size);
  return size < bank;
}

}  // namespace

Failure PlanMean(const Job& job, CommandRecord& record) {
  const auto& layer = static_cast<const MeanLayer&>(job.layer);
  const Shape input = job.GetInput(), output = job.GetOutput();
  const auto axes = GetReducedAxes(layer);
  if (!axes) return "Mean: Axis cannot be null.";

  MeanParams params;
  params.input = GetDims4(input);
  params.output = ReduceExtents(params.input, *axes);
  params.batch = input[0];
  params.keepDims = layer.keepDims;
  params.zeroPtInput = input.GetZeroPoint();
  params.zeroPtOutput = output.GetZeroPoint();
  params.left_shift = kRescaleShift;
  params.multiplierOut = 1;
  params.qFlag = !HasSameQuantization(input, output);
  if (params.qFlag) {
    const auto factor = QuantizeRescaling(input.GetScale(), output.GetScale());
    if (!factor) return " kernelSetup : Mean, failed re-quantization setup";
    params.multiplierOut = factor->multiplier;
    params.shiftOut = factor->shift;
  }

  // If all reduced axes have one element, the mean is equal to the operand. The DSP still needs an
  // axis to reduce, so it gets the first one with one element.
  const uint32_t axesOfOne = GetAxesOfOne(params.input);
  params.config = *axes & ~axesOfOne;
  if (params.config == 0) params.config = axesOfOne ? axesOfOne & -axesOfOne : 1;

  const auto& bank = job.memory.GetSmaller();
  params.bankInd = bank.index;
  if (!PlanTiles(bank.size, params)) return "Mean: TileSetup fails.";
  SetOperation(record, OpType::MEAN, params);
  return {};
}

namespace {

// The DSP goes from tile to tile along `translationAxis`, the outermost axis that isn't reduced.
bool PlanTiles(uint32_t bank, uint32_t axes, ReduceParams& params) {
  // The DSP's number for each set of reduced axes.
  constexpr uint8_t kConfigs[] = {0, 1, 2, 3, 4, 5, 6, 7, 4, 5, 6, 7, 6, 7, 0, 0};
  constexpr uint32_t kAllButChannels = 14;
  if ((axes & kAllButChannels) == kAllButChannels) return false;
  params.config = kConfigs[axes];
  params.translationAxis = !(axes & 8) ? 3 : !(axes & 4) ? 2 : 1;

  // Writes a tile into the record, and returns how much memory it needs.
  const auto setTile = [&](const Dims4& tile) {
    const Dims4 result = ReduceExtents(tile, axes);
    const uint64_t operandSize = CountElements(tile), resultSize = CountElements(result);
    params.tile = tile;
    params.outTile = result;
    params.tileSize = static_cast<uint32_t>(operandSize);
    params.outTileSize = static_cast<uint32_t>(resultSize);
    const uint64_t needed = AlignBuffer(operandSize) + AlignBuffer(resultSize);
    params.memSize = static_cast<uint32_t>(needed);
    return needed;
  };
  const Dims4 whole = params.input;
  setTile(whole);
  params.combinedTile = CountElements(whole) <= bank;
  if (params.combinedTile) return true;

  // A tile has one step along the translation axis, and as much of the other axes as fits. If there
  // is memory left, it gets longer along the first reduced axis that was cut.
  const uint32_t extents[] = {whole.d, whole.w, whole.h, whole.n};
  Dims4 step = whole;
  (params.translationAxis == 3 ? step.n : params.translationAxis == 2 ? step.h : step.w) = 1;
  const Dims4 cut = CutTile(step, /*keptAxes=*/0, SubtractReserve(bank, 2 * kMaxPadding) / 2);
  uint32_t tile[] = {cut.d, cut.w, cut.h, cut.n};
  if (setTile(cut) < bank) {
    for (uint32_t axis = 0; axis < 4; ++axis) {
      if (!(axes >> axis & 1) || tile[axis] == 1 || tile[axis] == extents[axis]) continue;
      tile[axis] = std::min(extents[axis], 2 * tile[axis] - 1);
      break;
    }
  }
  return setTile({tile[0], tile[1], tile[2], tile[3]}) <= bank;
}

}  // namespace

Failure PlanReduce(const Job& job, CommandRecord& record) {
  enum Operation : uint8_t { kMin = 1, kMax = 2, kAny = 3 };
  const auto& layer = static_cast<const ReduceBase&>(job.layer);
  const auto namedAxes = GetReducedAxes(layer);
  if (!namedAxes) return "Reduce: Axis cannot be null.";
  const auto& bank = job.memory.GetSmaller();

  ReduceParams params;
  params.type = layer.Is<ReduceAnyLayer>() ? kAny : layer.Is<ReduceMaxLayer>() ? kMax : kMin;
  params.input = GetDims4(job.GetInput());
  // Axes with one element are left out, but one axis has to remain.
  uint32_t axes = *namedAxes & ~GetAxesOfOne(params.input);
  if (axes == 0) axes = *namedAxes & -*namedAxes;
  params.axis = AxisFlags{static_cast<uint8_t>(axes & 1), static_cast<uint8_t>(axes >> 1 & 1),
                          static_cast<uint8_t>(axes >> 2 & 1), static_cast<uint8_t>(axes >> 3)};
  params.output = ReduceExtents(params.input, axes);
  params.bankInd = bank.index;
  if (!PlanTiles(bank.size, axes, params)) return "Reduce: TileSetup fails.";
  SetOperation(record, OpType::REDUCE, params);
  return {};
}

// Finds the k largest elements of each line of channels, and their positions.
Failure PlanTopK(const Job& job, CommandRecord& record) {
  enum Operand : uint32_t { kInput, kCount };
  const auto k = GetConstantValues<int32_t>(job.layer.GetInput(kCount));
  if (k.empty()) return "K value must be a constant tensor.";
  const Shape input = job.GetInput();
  const auto &smaller = job.memory.GetSmaller(), &larger = job.memory.GetLarger();

  TopKParams params;
  FieldCheck toField;
  params.input = GetDims3(input);
  params.batch = input[0];
  params.numLargestVal = toField(k[0]);
  params.dramSize[0] = job.memory.GetBank(0).size;
  params.dramSize[1] = job.memory.GetBank(1).size;
  params.bankInd = smaller.index;

  // The larger bank is for the operand. It determines how many lines a tile can have.
  const uint64_t d = input[3], w = input[2], size = d * w * input[1];
  params.doubleBuf = size <= larger.size / 2;
  const uint32_t buffers = params.doubleBuf ? 2 : 1;
  const uint64_t lines = std::min(size, larger.size / buffers / d * d) / d;
  const uint64_t columns = std::clamp<uint64_t>(lines, 1, w);

  // The smaller bank is for the results and their positions, and for sorting a line.
  const auto getNeeded = [&](uint64_t rows) {
    const auto alignAbove = [](uint64_t bytes) { return AlignDown(bytes) + 64; };
    const uint64_t results = columns * rows * k[0];
    return (alignAbove(results) + 2 * columns * rows + alignAbove(4 * results)) * buffers +
           alignAbove(2 * d) + alignAbove(d);
  };
  uint64_t rows = std::clamp<uint64_t>(lines / w, 1, input[1]);
  while (rows > 1 && getNeeded(rows) > smaller.size) --rows;
  if (!toField.ok || lines == 0 || getNeeded(rows) > smaller.size) {
    return "TopK TileSetup outTileSize is over smallBankSize. TopK: TileSetup fails.";
  }
  const uint64_t tileSize = columns * rows * d;
  params.tile = {input[3], static_cast<uint32_t>(columns), static_cast<uint32_t>(rows)};
  params.MaxInTileSize = static_cast<uint32_t>(tileSize);
  params.TotTiles = toField(DivideCeil(size, tileSize));
  SetOperation(record, OpType::TOPKV2, params, /*version=*/0x102);
  return {};
}

Failure PlanArgMinMax(const Job& job, CommandRecord& record) {
  const auto& layer = static_cast<const ArgMinMaxBase&>(job.layer);
  const Shape input = job.GetInput();
  const uint32_t rank = layer.GetInput(0)->shape.GetRank();
  if (layer.axis >= rank || rank > 4) return "ArgMinMax: TileSetup fails.";

  ArgParams params;
  params.input = GetDims4(input);
  params.config = rank - 1 - layer.axis;
  params.axis = layer.axis;
  params.type = layer.Is<ArgMaxLayer>();
  if (BaseType(input.type) == DataType::UInt8) {
    params.inDataType = kDataUInt8;
  } else if (BaseType(input.type) == DataType::Int8) {
    params.inDataType = kDataInt8;
  } else {
    return "ArgMinMax: Unsupported data type.";
  }
  const uint32_t reducedAxis = 1 << params.config;
  params.output = ReduceExtents(params.input, reducedAxis);

  constexpr uint32_t kIndexSize = 4;  // of a result, in bytes
  const auto& bank = job.memory.GetSmaller();
  params.bankInd = bank.index;
  const uint64_t whole = AlignBuffer(std::max(CountElements(Dims4(params.input)),
                                              kIndexSize * CountElements(Dims4(params.output))));
  if (whole <= bank.size) {
    params.tile = params.input;
    params.memTileSize = static_cast<uint32_t>(whole);
  } else {
    const Dims4 tile =
        CutTile(params.input, reducedAxis, SubtractReserve(bank.size, 2 * kMaxPadding), kIndexSize);
    const uint64_t size = AlignBuffer(CountElements(tile)) +
                          AlignBuffer(kIndexSize * CountElements(ReduceExtents(tile, reducedAxis)));
    if (size >= bank.size) return "ArgMinMax: TileSetup fails.";
    params.tile = tile;
    params.memTileSize = static_cast<uint32_t>(size);
  }
  SetOperation(record, OpType::ARGMINMAX4D, params);
  return {};
}

}  // namespace quiren::vpu
