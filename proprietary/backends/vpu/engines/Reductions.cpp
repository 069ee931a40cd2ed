#include <bit>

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

// Returns the axes that the DSP reduces to compute a mean along `namedAxes`: those of `namedAxes`
// that have several elements. The DSP needs at least one axis to reduce. So if all of `namedAxes`
// have a single element, returns the innermost axis of `input` with a single element, named or not.
uint32_t GetAxesOfMean(uint32_t namedAxes, const Dims4& input) {
  const uint32_t axesOfOne = GetAxesOfOne(input);
  const uint32_t longerAxes = namedAxes & ~axesOfOne;
  return longerAxes != 0 ? longerAxes : GetInnermostAxis(axesOfOne);
}

// Writes into the record how the DSP converts the means to the scale and the zero point of the
// result, if these differ from the operand's. Returns false if the factor for that can't be stored.
bool SetRequantisation(const Shape& input, const Shape& output, MeanParams& params) {
  params.left_shift = kRescaleShift;
  params.multiplierOut = 1;
  params.qFlag = !HasSameQuantization(input, output);
  if (!params.qFlag) return true;
  const auto factor = QuantizeRescaling(input.GetScale(), output.GetScale());
  if (!factor) return false;
  params.multiplierOut = factor->multiplier;
  params.shiftOut = factor->shift;
  return true;
}

// Returns whether the DSP adds up the elements of several tiles for a mean along these axes. It
// does so if there are three or four axes. Otherwise, it computes each mean from one tile.
bool AddsUpSeveralTiles(uint32_t reducedAxes) { return std::popcount(reducedAxes) >= 3; }

// Returns a tile for a mean that fits into `available` bytes. If there is none, returns a tile of
// the smallest size. `reducedAxes` has a bit for each reduced axis, from kChannels to kBatch.
Dims4 CutMeanTile(const Dims4& operand, uint32_t reducedAxes, uint64_t available) {
  // If the DSP adds up the elements of several tiles, cut only the reduced axes. All other axes
  // stay whole.
  if (AddsUpSeveralTiles(reducedAxes)) {
    return CutTile(operand, /*keptAxes=*/kAllAxes & ~reducedAxes, available);
  }

  // Otherwise, the DSP computes each mean from a single tile, so the reduced axes stay whole. If
  // one axis is reduced, `available` must also have room for the means of the tile, with one byte
  // for each. If two axes are reduced, only the tile itself must fit.
  const uint32_t bytesOfMean = std::popcount(reducedAxes) == 1 ? 1 : 0;
  return CutTile(operand, /*keptAxes=*/reducedAxes, available, /*resultSize=*/bytesOfMean);
}

// Cuts the operand of a MeanLayer into tiles that fit into the memory bank of `bankSize` bytes, and
// writes these into the record. Returns false if no tile fits.
bool PlanMeanTiles(uint32_t bankSize, MeanParams& params) {
  const Dims4 input = params.input, output = params.output;
  const uint32_t reducedAxes = params.config;  // a bit for each axis, from kChannels to kBatch

  // Beside a tile, the bank has a buffer for sums of 32 bits. If the DSP adds up the elements of
  // several tiles, the buffer has a sum for each mean. Otherwise, it has a single sum.
  const uint64_t sums = AddsUpSeveralTiles(reducedAxes) ? CountElements(output) : 1;
  params.accSize = static_cast<uint32_t>(sums);
  const uint64_t sumsSize = AlignBuffer(sizeof(int32_t) * uint64_t{params.accSize});

  // Use a single tile if the whole operand fits.
  Dims4 tile = input;
  uint64_t size = AlignBuffer(CountElements(tile)) + sumsSize;
  bool doesFit = size <= bankSize;
  if (!doesFit) {
    // Otherwise, cut the operand. Some memory is kept free, because the sizes of buffers are
    // rounded up. A whole operand may fill the bank completely, but a part of it must leave some
    // memory free.
    const uint64_t available = SubtractOrZero(bankSize, sumsSize + 3 * kAlignmentReserve);
    tile = CutMeanTile(input, reducedAxes, available);
    size = AlignBuffer(CountElements(tile)) + sumsSize;
    doesFit = size < bankSize;
  }
  params.inTile = tile;
  params.outTile = ReduceExtents(tile, reducedAxes);
  params.memTileSize = static_cast<uint32_t>(size);
  return doesFit;
}

}  // namespace

// Writes the command for a MeanLayer into `record`. The layer computes the mean of all elements
// along some axes. Returns a message if this fails, for example because its axes aren't constant,
// or because no tile fits into the DSP's memory.
Failure PlanMean(const Job& job, CommandRecord& record) {
  const auto& layer = static_cast<const MeanLayer&>(job.layer);
  const Shape input = job.GetInput(), output = job.GetOutput();
  const auto namedAxes = GetReducedAxes(layer);  // a bit for each axis
  if (!namedAxes) return "Mean: Axis cannot be null.";

  MeanParams params;
  const Dims4 extents = GetDims4(input);
  params.input = extents;
  params.output = ReduceExtents(extents, *namedAxes);

  // Axes with one element needn't be reduced. But the DSP needs at least one axis.
  params.config = GetAxesOfMean(*namedAxes, extents);
  params.batch = input[0];
  params.keepDims = layer.keepDims;
  params.zeroPtInput = input.GetZeroPoint();
  params.zeroPtOutput = output.GetZeroPoint();
  if (!SetRequantisation(input, output, params)) {
    return " kernelSetup : Mean, failed re-quantization setup";
  }

  const auto& bank = job.memory.GetSmallerBank();
  params.bankInd = bank.index;
  if (!PlanMeanTiles(bank.size, params)) return "Mean: TileSetup fails.";
  SetOperation(record, OpType::MEAN, params);
  return {};
}

namespace {

// Returns the DSP's number for a set of reduced axes. If the batch isn't reduced, this is `axes`
// itself. If the batch is reduced, two bits of the number have another meaning: kRows stands for
// the batch, and kColumns stands for columns, rows or both. For example, kBatch | kRows becomes
// kRows | kColumns.
uint8_t GetConfig(uint32_t axes) {
  if (!(axes & kBatch)) return axes;
  uint8_t config = (axes & kChannels) | kRows;
  if (axes & (kColumns | kRows)) config |= kColumns;
  return config;
}

// Returns the axes as the record of a reduction has them: a field for each axis, which is 1 if the
// axis is reduced, else 0.
AxisFlags GetAxisFlags(uint32_t axes) {
  return {.d = (axes & kChannels) != 0,
          .w = (axes & kColumns) != 0,
          .h = (axes & kRows) != 0,
          .n = (axes & kBatch) != 0};
}

// Returns the number of the outermost axis that isn't reduced: 1 for columns, 2 for rows, 3 for the
// batch. `axes` must not have all three.
uint8_t GetOutermostKeptAxis(uint32_t axes) {
  if (!(axes & kBatch)) return 3;
  return axes & kRows ? 1 : 2;
}

// Returns the part of `whole` that has one element along an axis. Axis 0 is the channels, 3 the
// batch.
Dims4 GetSlice(const Dims4& whole, uint32_t axis) {
  return {axis == 0 ? 1 : whole.d, axis == 1 ? 1 : whole.w, axis == 2 ? 1 : whole.h,
          axis == 3 ? 1 : whole.n};
}

// Returns how much memory the DSP needs for a tile of a reduction along `axes` and for its result,
// in bytes.
uint64_t GetMemorySize(const Dims4& tile, uint32_t axes) {
  return AlignBuffer(CountElements(tile)) + AlignBuffer(CountElements(ReduceExtents(tile, axes)));
}

// Writes a tile of a reduction along `axes` into the record.
void SetTile(const Dims4& tile, uint32_t axes, ReduceParams& params) {
  const Dims4 result = ReduceExtents(tile, axes);
  params.tile = tile;
  params.outTile = result;
  params.tileSize = static_cast<uint32_t>(CountElements(tile));
  params.outTileSize = static_cast<uint32_t>(CountElements(result));
  params.memSize = static_cast<uint32_t>(GetMemorySize(tile, axes));
}

// Returns `tile`, but up to twice as long along one axis, to use memory that would otherwise stay
// free. Chooses the innermost reduced axis along which the tile has several elements, but fewer
// than `whole`: for example, 4 of 10 rows. If there is no such axis, returns the tile unchanged.
// `reducedAxes` has a bit for each axis.
Dims4 LengthenTile(const Dims4& tile, const Dims4& whole, uint32_t reducedAxes) {
  const uint32_t wholeExtents[] = {whole.d, whole.w, whole.h, whole.n};
  uint32_t extents[] = {tile.d, tile.w, tile.h, tile.n};
  for (uint32_t axis = 0; axis < 4; ++axis) {
    const bool isReduced = reducedAxes >> axis & 1;
    const bool isCut = extents[axis] != wholeExtents[axis];
    if (isReduced && isCut && extents[axis] > 1) {
      // Double the tile's extent along this axis, but leave room in the bank for the tile's result,
      // which has one element along this axis. So 4 rows, for example, become 7 rather than 8.
      constexpr uint32_t kExtentOfResult = 1;
      extents[axis] = std::min(wholeExtents[axis], 2 * extents[axis] - kExtentOfResult);
      break;
    }
  }
  return {extents[0], extents[1], extents[2], extents[3]};
}

// Cuts the operand of a reduction into tiles that fit into the memory bank of `bankSize` bytes, and
// writes these into the record. `axes` are the reduced axes, such as kRows | kColumns. Returns
// false if no tile fits, or if the DSP can't reduce these axes together.
bool PlanReduceTiles(uint32_t bankSize, uint32_t axes, ReduceParams& params) {
  // The DSP goes from tile to tile along an axis that isn't reduced. This axis can't be the
  // channels. So the DSP can't reduce columns, rows and batch all together.
  constexpr uint32_t kAllButChannels = kColumns | kRows | kBatch;
  if ((axes & kAllButChannels) == kAllButChannels) return false;
  const uint8_t tileAxis = GetOutermostKeptAxis(axes);
  params.translationAxis = tileAxis;
  params.config = GetConfig(axes);

  // Use a single tile if the whole operand fits into the bank. This only counts the operand, and
  // doesn't check whether the result fits beside it.
  const Dims4 whole = params.input;
  params.combinedTile = CountElements(whole) <= bankSize;
  if (params.combinedTile) {
    SetTile(whole, axes, params);
    return true;
  }

  // Otherwise, a tile has one element along `tileAxis`. First, find a tile that takes up to half of
  // the bank. The other half has room for its result.
  const uint64_t halfOfBank = GetMaxSizeOfTwoBuffers(bankSize);
  Dims4 tile = CutTile(GetSlice(whole, tileAxis), /*keptAxes=*/0, /*available=*/halfOfBank);

  // The result of a tile can be much smaller than the tile itself, and then leaves memory unused.
  // Lengthen the tile to use this memory.
  if (GetMemorySize(tile, axes) < bankSize) tile = LengthenTile(tile, whole, axes);
  SetTile(tile, axes, params);
  return GetMemorySize(tile, axes) <= bankSize;
}

}  // namespace

// Writes the command for a layer that reduces some axes to their maximum, to their minimum, or to
// whether any element is true, into `record`. Returns a message if this fails, for example because
// the DSP can't reduce these axes together, or because no tile fits into its memory.
Failure PlanReduce(const Job& job, CommandRecord& record) {
  enum Operation : uint8_t { kMin = 1, kMax = 2, kAny = 3 };
  const auto& layer = static_cast<const ReduceBase&>(job.layer);
  const auto namedAxes = GetReducedAxes(layer);  // a bit for each axis
  if (!namedAxes) return "Reduce: Axis cannot be null.";
  const Dims4 input = GetDims4(job.GetInput());

  // Axes with one element needn't be reduced. But the DSP needs at least one axis.
  uint32_t axes = *namedAxes & ~GetAxesOfOne(input);
  if (axes == 0) axes = GetInnermostAxis(*namedAxes);

  ReduceParams params;
  params.type = layer.Is<ReduceAnyLayer>() ? kAny : layer.Is<ReduceMaxLayer>() ? kMax : kMin;
  params.axis = GetAxisFlags(axes);
  params.input = input;
  params.output = ReduceExtents(input, axes);

  const auto& bank = job.memory.GetSmallerBank();
  params.bankInd = bank.index;
  if (!PlanReduceTiles(bank.size, axes, params)) return "Reduce: TileSetup fails.";
  SetOperation(record, OpType::REDUCE, params);
  return {};
}

namespace {

// Returns how much memory the DSP needs for the results of a TopKLayer: for the k largest elements
// of each pixel of a tile, and for their positions. Also counts the memory in which the DSP sorts
// the channels of a pixel. `buffers` is 2 with double buffering, else 1.
uint64_t GetTopKResultSize(uint64_t pixels, uint64_t channels, uint64_t k, uint32_t buffers) {
  // Most buffers take the next multiple of 64 bytes above the size of their data: 64 bytes of data,
  // for example, take a buffer of 128 bytes.
  const auto alignAbove = [](uint64_t bytes) { return AlignDown(bytes) + 64; };
  constexpr uint64_t kBytesOfPosition = 4;
  constexpr uint64_t kBytesOfPixel = 2;  // in addition to its k elements and k positions
  const uint64_t elementsSize = alignAbove(pixels * k);
  const uint64_t positionsSize = alignAbove(kBytesOfPosition * pixels * k);
  const uint64_t sortingSize = alignAbove(2 * channels) + alignAbove(channels);
  return buffers * (elementsSize + positionsSize + kBytesOfPixel * pixels) + sortingSize;
}

// Returns how many rows a tile of a TopKLayer can have if its results must fit into `available`
// bytes, but at most `maxRows`. Each row has `columns` pixels. Returns 0 if not even one row fits.
uint32_t CountRowsWithFittingResults(const TopKParams& params, uint32_t columns, uint32_t maxRows,
                                     uint64_t available) {
  const uint32_t buffers = params.doubleBuf ? 2 : 1;
  const uint32_t channels = Dims3(params.input).d;
  for (uint32_t rows = maxRows; rows >= 1; --rows) {
    const uint64_t pixels = uint64_t{columns} * rows;
    const uint64_t size = GetTopKResultSize(pixels, channels, params.numLargestVal, buffers);
    if (size <= available) return rows;
  }
  return 0;
}

// Cuts the operand of a TopKLayer into tiles, and writes these into the record. The tiles lie in
// the larger memory bank, and their results in the smaller one. Returns false if no tile is found.
bool PlanTopKTiles(const LocalMemory& memory, TopKParams& params) {
  const Dims3 image = params.input;
  const uint64_t allPixels = uint64_t{image.w} * image.h, imageSize = allPixels * image.d;
  const uint32_t operandBank = memory.GetLargerBank().size;
  const uint32_t resultBank = memory.GetSmallerBank().size;

  // The DSP uses double buffering only if the larger bank has room for two whole images.
  params.doubleBuf = imageSize <= operandBank / 2;

  // A tile has as many whole rows as fit. If not even one row fits, it is a part of a row.
  const uint64_t maxPixels = std::min<uint64_t>(allPixels, operandBank / image.d);
  if (maxPixels == 0) return false;
  const auto columns = static_cast<uint32_t>(std::min<uint64_t>(maxPixels, image.w));
  const auto maxRows = static_cast<uint32_t>(std::max<uint64_t>(maxPixels / image.w, 1));

  // If the results of `maxRows` rows don't fit into their bank, the tile gets fewer rows, but not
  // fewer columns.
  const uint32_t rows = CountRowsWithFittingResults(params, columns, maxRows, resultBank);
  if (rows == 0) return false;

  const uint64_t tileSize = uint64_t{columns} * rows * image.d;
  params.tile = {image.d, columns, rows};
  params.MaxInTileSize = static_cast<uint32_t>(tileSize);
  params.TotTiles = static_cast<uint32_t>(DivideCeil(imageSize, tileSize));
  return true;
}

}  // namespace

// Writes the command for a TopKLayer into `record`. The layer finds the k largest channels of each
// pixel, and their positions. Returns a message if k isn't constant or doesn't fit into the record,
// or if no tile is found.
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
// `bankSize` bytes, and writes these into the record. The axis along which the layer searches stays
// whole. `axisBit` stands for it: kChannels, kColumns, kRows or kBatch. Returns false if no tile
// fits.
bool PlanArgTiles(uint32_t bankSize, uint32_t axisBit, ArgParams& params) {
  constexpr uint32_t kIndexSize = 4;  // of a result, in bytes
  const Dims4 whole = params.input;
  const auto getResultSize = [&](const Dims4& tile) {
    return kIndexSize * CountElements(ReduceExtents(tile, axisBit));
  };

  // Use a single tile if the whole operand fits, and so does the result, which can be larger. Both
  // share a buffer then.
  const uint64_t wholeSize = AlignBuffer(std::max(CountElements(whole), getResultSize(whole)));
  if (wholeSize <= bankSize) {
    params.tile = whole;
    params.memTileSize = static_cast<uint32_t>(wholeSize);
    return true;
  }

  // Otherwise, cut the operand. The bank then has one buffer for a tile and another one for the
  // result of this tile. Together, these two buffers must take less memory than the bank has.
  const uint64_t available = SubtractOrZero(bankSize, 2 * kAlignmentReserve);
  const Dims4 tile = CutTile(whole, /*keptAxes=*/axisBit, available, /*resultSize=*/kIndexSize);
  const uint64_t size = AlignBuffer(CountElements(tile)) + AlignBuffer(getResultSize(tile));
  params.tile = tile;
  params.memTileSize = static_cast<uint32_t>(size);
  return size < bankSize;
}

}  // namespace

// Writes the command for an ArgMaxLayer or an ArgMinLayer into `record`. These find the position of
// the largest or the smallest element along an axis. Returns a message if the DSP doesn't support
// the operand or the axis, or if no tile fits into its memory.
Failure PlanArgMinMax(const Job& job, CommandRecord& record) {
  const auto& layer = static_cast<const ArgMinMaxBase&>(job.layer);
  const Shape input = job.GetInput();
  const uint32_t rank = layer.GetInput(0)->shape.GetRank();
  if (layer.axis >= rank || rank > 4) return "ArgMinMax: TileSetup fails.";

  ArgParams params;
  params.type = layer.Is<ArgMaxLayer>();
  if (BaseType(input.type) == DataType::UInt8) {
    params.inDataType = kDataUInt8;
  } else if (BaseType(input.type) == DataType::Int8) {
    params.inDataType = kDataInt8;
  } else {
    return "ArgMinMax: Unsupported data type.";
  }

  // The record has the axis as the layer counts it, and also counted from the innermost axis.
  const uint32_t axisFromEnd = rank - 1 - layer.axis;
  params.axis = layer.axis;
  params.config = axisFromEnd;

  // The functions that reduce and cut extents take a bit for each axis.
  const uint32_t axisBit = 1 << axisFromEnd;
  const Dims4 extents = GetDims4(input);
  params.input = extents;
  params.output = ReduceExtents(extents, axisBit);

  const auto& bank = job.memory.GetSmallerBank();
  params.bankInd = bank.index;
  if (!PlanArgTiles(bank.size, axisBit, params)) return "ArgMinMax: TileSetup fails.";
  SetOperation(record, OpType::ARGMINMAX4D, params);
  return {};
}

}  // namespace quiren::vpu
