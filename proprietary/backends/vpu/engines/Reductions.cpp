#include <bitset>

#include "common/Arithmetic.h"
#include "proprietary/backends/vpu/ReducedAxes.h"
#include "proprietary/backends/vpu/engines/Engine.h"
#include "proprietary/backends/vpu/engines/PlanTiles.h"

// Layers that compute one element, or a few, from all elements along some axes, such as their mean
// or their maximum. A set of axes is a number here, as in the records of the commands: bit 0 stands
// for channels, bit 1 for columns, bit 2 for rows and bit 3 for the batch.

namespace quiren::vpu {

using namespace qir;

namespace {

enum AxisBits : uint32_t { kChannels = 1, kColumns = 2, kRows = 4, kBatch = 8, kAllAxes = 15 };

// Returns the lowest bit that is set in `axes`, that is, the innermost of these axes.
uint32_t GetInnermostAxis(uint32_t axes) { return axes & -axes; }

// Returns the extents after a reduction along `axes`: these become 1.
Dims4 ReduceExtents(const Dims4& dims, uint32_t axes) {
  return {axes & kChannels ? 1 : dims.d, axes & kColumns ? 1 : dims.w, axes & kRows ? 1 : dims.h,
          axes & kBatch ? 1 : dims.n};
}

// Returns the axes with an extent of 1.
uint32_t GetAxesOfOne(const Dims4& dims) {
  return (dims.d == 1) | (dims.w == 1) << 1 | (dims.h == 1) << 2 | (dims.n == 1) << 3;
}

uint32_t GetLargestExtent(const Dims4& dims) { return std::max({dims.d, dims.w, dims.h, dims.n}); }

// Cuts the operand of a MeanLayer into tiles that fit into the memory bank of `bankSize` bytes, and
// writes these into the record. `params.config` is the set of reduced axes. Returns false if no
// tile fits.
bool PlanTiles(uint32_t bankSize, MeanParams& params) {
  const Dims4 input = params.input, output = params.output;
  const size_t reducedAxes = std::bitset<4>(params.config).count();

  // Beside its tiles, the DSP keeps one sum of 32 bits, or one for each mean if three axes are
  // reduced.
  params.accSize = reducedAxes == 3 ? GetLargestExtent(output) : 1;
  const uint64_t sumsSize = AlignBuffer(4 * uint64_t{params.accSize});

  // Tries the whole operand as one tile. The result needs no memory of its own: it shares the
  // buffer of the operand, which is at least as large.
  const uint64_t wholeSize = sumsSize + AlignBuffer(CountElements(input));
  params.inTile = input;
  params.outTile = output;
  params.memTileSize = static_cast<uint32_t>(wholeSize);
  if (wholeSize <= bankSize) return true;

  // If three or four axes are reduced, these are cut, and the DSP adds up the sums of the tiles.
  // Otherwise they stay whole, and the others are cut; with a single reduced axis, room is left for
  // the results.
  const uint32_t keptAxes = reducedAxes >= 3 ? kAllAxes ^ params.config : params.config;
  const uint64_t available = SubtractOrZero(bankSize, sumsSize + 3 * kAlignmentReserve);
  const Dims4 tile = CutTile(input, keptAxes, available, /*resultSize=*/reducedAxes == 1);
  const uint64_t size = AlignBuffer(CountElements(tile)) + sumsSize;
  params.inTile = tile;
  params.outTile = Dims4{std::min({output.d, tile.d}), std::min({output.w, tile.w}),
                         std::min({output.h, tile.h}), std::min({output.n, tile.n})};
  params.memTileSize = static_cast<uint32_t>(size);
  return size < bankSize;
}

}  // namespace

// Writes the command for a MeanLayer into `record`. The layer computes the mean of all elements
// along some axes. Returns a message if it names no axis, if a factor can't be stored, or if no
// tile fits into the DSP's memory.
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

  // If the result has another scale or zero point than the operand, the DSP converts the means.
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
  // axis to reduce, so it gets the innermost one with one element.
  const uint32_t axesOfOne = GetAxesOfOne(params.input);
  params.config = *axes & ~axesOfOne;
  if (params.config == 0) params.config = axesOfOne ? GetInnermostAxis(axesOfOne) : kChannels;

  const auto& bank = job.memory.GetSmallerBank();
  params.bankInd = bank.index;
  if (!PlanTiles(bank.size, params)) return "Mean: TileSetup fails.";
  SetOperation(record, OpType::MEAN, params);
  return {};
}

namespace {

// Cuts the operand of a reduction along `axes` into tiles that fit into the memory bank of
// `bankSize` bytes, and writes these into the record. The DSP goes from tile to tile along
// `translationAxis`, the outermost axis that isn't reduced. Returns false if no tile fits, or if
// only the channels could be that axis, which the DSP doesn't support.
bool PlanTiles(uint32_t bankSize, uint32_t axes, ReduceParams& params) {
  enum AxisIndex : uint8_t { kColumnAxis = 1, kRowAxis = 2, kBatchAxis = 3 };

  // The DSP's number for each set of reduced axes.
  constexpr uint8_t kConfigs[] = {0, 1, 2, 3, 4, 5, 6, 7, 4, 5, 6, 7, 6, 7, 0, 0};
  constexpr uint32_t kAllButChannels = kAllAxes ^ kChannels;
  if ((axes & kAllButChannels) == kAllButChannels) return false;
  params.config = kConfigs[axes];
  params.translationAxis = !(axes & kBatch) ? kBatchAxis : !(axes & kRows) ? kRowAxis : kColumnAxis;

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

  // Tries the whole operand as one tile.
  const Dims4 whole = params.input;
  setTile(whole);
  params.combinedTile = CountElements(whole) <= bankSize;
  if (params.combinedTile) return true;

  // Otherwise, a tile has one step along the translation axis, and as much of the other axes as
  // fits into half of the bank.
  Dims4 step = whole;
  (params.translationAxis == kBatchAxis ? step.n
   : params.translationAxis == kRowAxis ? step.h
                                        : step.w) = 1;
  const uint64_t available = SubtractOrZero(bankSize, 2 * kAlignmentReserve) / 2;
  const Dims4 cut = CutTile(step, /*keptAxes=*/0, available);

  // If there is memory left, the tile becomes up to twice as long along the first reduced axis that
  // was cut.
  const uint32_t extents[] = {whole.d, whole.w, whole.h, whole.n};
  uint32_t tile[] = {cut.d, cut.w, cut.h, cut.n};
  if (setTile(cut) < bankSize) {
    for (uint32_t axis = 0; axis < 4; ++axis) {
      const bool isReduced = axes >> axis & 1;
      if (!isReduced || tile[axis] == 1 || tile[axis] == extents[axis]) continue;
      tile[axis] = std::min(extents[axis], 2 * tile[axis] - 1);
      break;
    }
  }
  return setTile({tile[0], tile[1], tile[2], tile[3]}) <= bankSize;
}

}  // namespace

// Writes the command for a layer that reduces some axes to their maximum, to their minimum, or to
// whether any element is true, into `record`. Returns a message if the layer names no axis, if the
// DSP can't reduce these axes, or if no tile fits into its memory.
Failure PlanReduce(const Job& job, CommandRecord& record) {
  enum Operation : uint8_t { kMin = 1, kMax = 2, kAny = 3 };
  const auto& layer = static_cast<const ReduceBase&>(job.layer);
  const auto namedAxes = GetReducedAxes(layer);
  if (!namedAxes) return "Reduce: Axis cannot be null.";
  const auto& bank = job.memory.GetSmallerBank();

  ReduceParams params;
  params.type = layer.Is<ReduceAnyLayer>() ? kAny : layer.Is<ReduceMaxLayer>() ? kMax : kMin;
  params.input = GetDims4(job.GetInput());

  // Axes with one element are left out, but one axis has to remain.
  uint32_t axes = *namedAxes & ~GetAxesOfOne(params.input);
  if (axes == 0) axes = GetInnermostAxis(*namedAxes);
  const auto isReduced = [axes](AxisBits axis) -> uint8_t { return (axes & axis) != 0; };
  params.axis = AxisFlags{.d = isReduced(kChannels),
                          .w = isReduced(kColumns),
                          .h = isReduced(kRows),
                          .n = isReduced(kBatch)};
  params.output = ReduceExtents(params.input, axes);
  params.bankInd = bank.index;
  if (!PlanTiles(bank.size, axes, params)) return "Reduce: TileSetup fails.";
  SetOperation(record, OpType::REDUCE, params);
  return {};
}

// Writes the command for a TopKLayer into `record`. The layer finds the k largest channels of each
// pixel, and their positions. Returns a message if k isn't constant, or if no tile fits into the
// DSP's memory.
Failure PlanTopK(const Job& job, CommandRecord& record) {
  enum Operand : uint32_t { kInput, kCount };
  const auto k = GetConstantValues<int32_t>(job.layer.GetInput(kCount));
  if (k.empty()) return "K value must be a constant tensor.";
  const Shape input = job.GetInput();
  const auto& smallerBank = job.memory.GetSmallerBank();
  const auto& largerBank = job.memory.GetLargerBank();

  TopKParams params;
  CheckedNarrowing narrow;
  params.input = GetDims3(input);
  params.batch = input[0];
  params.numLargestVal = narrow(k[0]);

  // Despite its name, `dramSize` has the sizes of both banks of the local memory.
  params.dramSize[0] = job.memory.GetBank(0).size;
  params.dramSize[1] = job.memory.GetBank(1).size;
  params.bankInd = smallerBank.index;

  // The larger bank holds the tiles of the operand. Its size tells how many pixels a tile can have.
  const uint64_t channels = input[3], width = input[2], height = input[1];
  const uint64_t imageSize = channels * width * height;
  params.doubleBuf = imageSize <= largerBank.size / 2;
  const uint32_t buffers = params.doubleBuf ? 2 : 1;
  const uint64_t pixels =
      std::min(imageSize, largerBank.size / buffers / channels * channels) / channels;
  const uint64_t columns = std::clamp<uint64_t>(pixels, 1, width);

  // The smaller bank holds the results and their positions, and memory for sorting a pixel's
  // channels. If it is too small for that, a tile gets fewer rows.
  const auto getNeeded = [&](uint64_t rows) {
    const auto alignAbove = [](uint64_t bytes) { return AlignDown(bytes) + 64; };
    const uint64_t results = columns * rows * k[0];
    return (alignAbove(results) + 2 * columns * rows + alignAbove(4 * results)) * buffers +
           alignAbove(2 * channels) + alignAbove(channels);
  };
  uint64_t rows = std::clamp<uint64_t>(pixels / width, 1, height);
  while (rows > 1 && getNeeded(rows) > smallerBank.size) --rows;
  if (!narrow.allFit || pixels == 0 || getNeeded(rows) > smallerBank.size) {
    return "TopK TileSetup outTileSize is over smallBankSize. TopK: TileSetup fails.";
  }

  const uint64_t tileSize = columns * rows * channels;
  params.tile = {input[3], static_cast<uint32_t>(columns), static_cast<uint32_t>(rows)};
  params.MaxInTileSize = static_cast<uint32_t>(tileSize);
  params.TotTiles = narrow(DivideCeil(imageSize, tileSize));
  SetOperation(record, OpType::TOPKV2, params, /*version=*/0x102);
  return {};
}

namespace {

// Cuts the operand of an ArgMaxLayer or an ArgMinLayer into tiles that fit into the memory bank of
// `bankSize` bytes, and writes these into the record. `reducedAxis` is the axis along which the
// layer searches; it is never cut. Returns false if no tile fits.
bool PlanArgTiles(uint32_t bankSize, uint32_t reducedAxis, ArgParams& params) {
  constexpr uint32_t kIndexSize = 4;  // of a result, in bytes
  const Dims4 whole = params.input;
  const auto getResultSize = [&](const Dims4& tile) {
    return kIndexSize * CountElements(ReduceExtents(tile, reducedAxis));
  };

  // The whole operand is one tile if it fits. The result then shares its buffer.
  const uint64_t wholeSize = AlignBuffer(std::max(CountElements(whole), getResultSize(whole)));
  if (wholeSize <= bankSize) {
    params.tile = whole;
    params.memTileSize = static_cast<uint32_t>(wholeSize);
    return true;
  }

  // Otherwise, the result of a tile lies beside the tile.
  const uint64_t available = SubtractOrZero(bankSize, 2 * kAlignmentReserve);
  const Dims4 tile = CutTile(whole, /*keptAxes=*/reducedAxis, available, kIndexSize);
  const uint64_t size = AlignBuffer(CountElements(tile)) + AlignBuffer(getResultSize(tile));
  params.tile = tile;
  params.memTileSize = static_cast<uint32_t>(size);
  return size < bankSize;
}

}  // namespace

// Writes the command for an ArgMaxLayer or an ArgMinLayer into `record`. These find the position of
// the largest or the smallest element along an axis. Returns a message if the DSP doesn't support
// the type, or if no tile fits into its memory.
Failure PlanArgMinMax(const Job& job, CommandRecord& record) {
  const auto& layer = static_cast<const ArgMinMaxBase&>(job.layer);
  const Shape input = job.GetInput();
  const uint32_t rank = layer.GetInput(0)->shape.GetRank();
  if (layer.axis >= rank || rank > 4) return "ArgMinMax: TileSetup fails.";

  ArgParams params;
  params.input = GetDims4(input);
  params.config = rank - 1 - layer.axis;  // the axis, counted from the innermost one
  params.axis = layer.axis;
  params.type = layer.Is<ArgMaxLayer>();
  if (BaseType(input.type) == DataType::UInt8) {
    params.inDataType = kDataUInt8;
  } else if (BaseType(input.type) == DataType::Int8) {
    params.inDataType = kDataInt8;
  } else {
    return "ArgMinMax: Unsupported data type.";
  }

  // `config` is the number of an axis. The functions of this file take sets of axes instead, in
  // which a bit stands for each: this one has a single axis.
  const uint32_t reducedAxis = 1 << params.config;
  params.output = ReduceExtents(params.input, reducedAxis);

  const auto& bank = job.memory.GetSmallerBank();
  params.bankInd = bank.index;
  if (!PlanArgTiles(bank.size, reducedAxis, params)) return "ArgMinMax: TileSetup fails.";
  SetOperation(record, OpType::ARGMINMAX4D, params);
  return {};
}

}  // namespace quiren::vpu
