#include <bitset>

#include "common/Arithmetic.h"
#include "proprietary/backends/vpu/ReducedAxes.h"
#include "proprietary/backends/vpu/engines/Engine.h"
#include "proprietary/backends/vpu/engines/PlanTiles.h"

// Layers that compute one element, or a few, from all elements along some axes, such as their mean
// or their maximum. A set of axes is a number here: bit 0 stands for channels, bit 1 for columns,
// bit 2 for rows and bit 3 for the batch.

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
  const size_t reducedCount = std::bitset<4>(params.config).count();

  // Beside its tiles, the DSP keeps one sum of 32 bits, or one for each mean if three axes are
  // reduced.
  params.accSize = reducedCount == 3 ? GetLargestExtent(output) : 1;
  const uint64_t sumsSize = AlignBuffer(4 * uint64_t{params.accSize});

  // Tries the whole operand as one tile. The result needs no memory of its own: it shares the
  // buffer of the operand, which is at least as large.
  const uint64_t wholeSize = sumsSize + AlignBuffer(CountElements(input));
  params.inTile = input;
  params.outTile = output;
  params.memTileSize = static_cast<uint32_t>(wholeSize);
  if (wholeSize <= bankSize) return true;

  // If three or four axes are reduced, these are cut. The DSP keeps a sum for each mean then, and
  // adds up the sums of the tiles. Otherwise, reduced axes stay whole, and the others are cut.
  const uint32_t reducedAxes = params.config, otherAxes = kAllAxes & ~reducedAxes;
  const bool hasSumForEachMean = reducedCount >= 3;
  const uint32_t keptAxes = hasSumForEachMean ? otherAxes : reducedAxes;

  // With a single reduced axis, a tile also needs room for its results: a byte for each mean. With
  // more axes, they aren't counted.
  const uint32_t countedBytesOfMean = reducedCount == 1 ? 1 : 0;
  const uint64_t available = SubtractOrZero(bankSize, sumsSize + 3 * kAlignmentReserve);
  const Dims4 tile = CutTile(input, keptAxes, available, /*resultSize=*/countedBytesOfMean);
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

  // Axes with one element needn't be reduced. If the layer reduces no others, the mean is equal to
  // the operand. The DSP still needs an axis to reduce, so it gets the innermost one with one
  // element.
  const uint32_t axesOfOne = GetAxesOfOne(params.input);
  params.config = *axes & ~axesOfOne;
  if (params.config == 0) params.config = GetInnermostAxis(axesOfOne);

  const auto& bank = job.memory.GetSmallerBank();
  params.bankInd = bank.index;
  if (!PlanTiles(bank.size, params)) return "Mean: TileSetup fails.";
  SetOperation(record, OpType::MEAN, params);
  return {};
}

namespace {

// Writes a tile of a reduction along `axes` into the record. Returns how much memory it needs for
// its part of the operand and for the results, in bytes.
uint64_t SetTile(const Dims4& tile, uint32_t axes, ReduceParams& params) {
  const Dims4 result = ReduceExtents(tile, axes);
  const uint64_t operandSize = CountElements(tile), resultSize = CountElements(result);
  const uint64_t needed = AlignBuffer(operandSize) + AlignBuffer(resultSize);
  params.tile = tile;
  params.outTile = result;
  params.tileSize = static_cast<uint32_t>(operandSize);
  params.outTileSize = static_cast<uint32_t>(resultSize);
  params.memSize = static_cast<uint32_t>(needed);
  return needed;
}

// Returns the tile with up to twice its extent along the innermost reduced axis where it has
// several elements, but not all of them. If there is no such axis, returns it unchanged.
Dims4 LengthenTile(const Dims4& tile, const Dims4& whole, uint32_t axes) {
  const uint32_t wholeExtents[] = {whole.d, whole.w, whole.h, whole.n};
  uint32_t extents[] = {tile.d, tile.w, tile.h, tile.n};
  for (uint32_t axis = 0; axis < 4; ++axis) {
    const bool isReduced = axes >> axis & 1;
    const bool isPart = extents[axis] > 1 && extents[axis] != wholeExtents[axis];
    if (!isReduced || !isPart) continue;
    extents[axis] = std::min(wholeExtents[axis], 2 * extents[axis] - 1);
    break;
  }
  return {extents[0], extents[1], extents[2], extents[3]};
}

// Cuts the operand of a reduction along `axes` into tiles that fit into the memory bank of
// `bankSize` bytes, and writes these into the record. Returns false if no tile fits, or if rows,
// columns and batch are all reduced, which the DSP doesn't support.
bool PlanTiles(uint32_t bankSize, uint32_t axes, ReduceParams& params) {
  constexpr uint32_t kAllButChannels = kAllAxes ^ kChannels;
  if ((axes & kAllButChannels) == kAllButChannels) return false;

  // The DSP's number for each set of reduced axes.
  constexpr uint8_t kConfigs[] = {0, 1, 2, 3, 4, 5, 6, 7, 4, 5, 6, 7, 6, 7, 0, 0};
  params.config = kConfigs[axes];

  // The DSP goes from tile to tile along the outermost axis that isn't reduced. A tile that isn't
  // the whole operand has one step along this axis.
  enum AxisIndex : uint8_t { kColumnAxis = 1, kRowAxis = 2, kBatchAxis = 3 };
  const Dims4 whole = params.input;
  Dims4 step = whole;
  if (!(axes & kBatch)) {
    params.translationAxis = kBatchAxis;
    step.n = 1;
  } else if (!(axes & kRows)) {
    params.translationAxis = kRowAxis;
    step.h = 1;
  } else {
    params.translationAxis = kColumnAxis;
    step.w = 1;
  }

  // Uses a single tile if the whole operand fits.
  params.combinedTile = CountElements(whole) <= bankSize;
  if (params.combinedTile) {
    SetTile(whole, axes, params);
    return true;
  }

  // Otherwise, a tile has as much of a step as fits into half of the bank. If there is memory left,
  // it is lengthened.
  const uint64_t available = SubtractOrZero(bankSize, 2 * kAlignmentReserve) / 2;
  const Dims4 cut = CutTile(step, /*keptAxes=*/0, available);
  const bool isMemoryLeft = SetTile(cut, axes, params) < bankSize;
  const Dims4 tile = isMemoryLeft ? LengthenTile(cut, whole, axes) : cut;
  return SetTile(tile, axes, params) <= bankSize;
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

namespace {

// Returns how much memory the DSP needs for the results of a TopKLayer: for the k largest elements
// of each pixel of a tile, and for their positions. Also counts the memory in which the DSP sorts
// the channels of a pixel. `buffers` is 2 with double buffering, else 1.
uint64_t GetTopKResultSize(uint64_t pixels, uint64_t channels, uint64_t k, uint32_t buffers) {
  // Each buffer is larger than its data, even if the data has a multiple of 64 bytes.
  const auto alignAbove = [](uint64_t bytes) { return AlignDown(bytes) + 64; };
  constexpr uint64_t kBytesOfPosition = 4;
  constexpr uint64_t kBytesOfPixel = 2;  // besides its elements and positions
  const uint64_t elementsSize = alignAbove(pixels * k);
  const uint64_t positionsSize = alignAbove(kBytesOfPosition * pixels * k);
  const uint64_t sortingSize = alignAbove(2 * channels) + alignAbove(channels);
  return buffers * (elementsSize + positionsSize + kBytesOfPixel * pixels) + sortingSize;
}

// Cuts the operand of a TopKLayer into tiles, and writes these into the record. The tiles lie in
// the larger memory bank, and their results in the smaller one. Returns false if no tile fits.
bool PlanTopKTiles(const LocalMemory& memory, TopKParams& params) {
  const Dims3 image = params.input;
  const uint64_t allPixels = uint64_t{image.w} * image.h;
  const uint32_t operandBank = memory.GetLargerBank().size;
  const uint32_t resultBank = memory.GetSmallerBank().size;

  // Find out how many pixels of the operand fit, and make whole rows of them. If not even one row
  // fits, a tile is a part of a row.
  params.doubleBuf = allPixels * image.d <= operandBank / 2;
  const uint32_t buffers = params.doubleBuf ? 2 : 1;
  const uint64_t maxPixels = std::min<uint64_t>(allPixels, operandBank / buffers / image.d);
  if (maxPixels == 0) return false;
  const auto columns = static_cast<uint32_t>(std::min<uint64_t>(maxPixels, image.w));
  auto rows = static_cast<uint32_t>(std::max<uint64_t>(maxPixels / image.w, 1));

  // If the results of these rows don't fit, a tile gets fewer of them.
  const auto doResultsFit = [&] {
    const uint64_t pixels = uint64_t{columns} * rows;
    return GetTopKResultSize(pixels, image.d, params.numLargestVal, buffers) <= resultBank;
  };
  while (rows > 1 && !doResultsFit()) --rows;
  if (!doResultsFit()) return false;

  const uint64_t tileSize = uint64_t{columns} * rows * image.d;
  params.tile = {image.d, columns, rows};
  params.MaxInTileSize = static_cast<uint32_t>(tileSize);
  params.TotTiles = static_cast<uint32_t>(DivideCeil(allPixels * image.d, tileSize));
  return true;
}

}  // namespace

// Writes the command for a TopKLayer into `record`. The layer finds the k largest channels of each
// pixel, and their positions. Returns a message if k isn't constant, or if no tile fits into the
// DSP's memory.
Failure PlanTopK(const Job& job, CommandRecord& record) {
  enum Operand : uint32_t { kInput, kCount };
  const auto k = GetConstantValues<int32_t>(job.layer.GetInput(kCount));
  if (k.empty()) return "K value must be a constant tensor.";
  const Shape input = job.GetInput();

  TopKParams params;
  CheckedNarrowing narrow;
  params.input = GetDims3(input);
  params.batch = input[0];
  params.numLargestVal = narrow(k[0]);

  // Despite its name, `dramSize` has the sizes of both banks of the local memory.
  params.dramSize[0] = job.memory.GetBank(0).size;
  params.dramSize[1] = job.memory.GetBank(1).size;
  params.bankInd = job.memory.GetSmallerBank().index;
  if (!narrow.allFit || !PlanTopKTiles(job.memory, params)) {
    return "TopK TileSetup outTileSize is over smallBankSize. TopK: TileSetup fails.";
  }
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
