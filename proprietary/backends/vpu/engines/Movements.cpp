#include <fmt/format.h>

#include "common/Arithmetic.h"
#include "proprietary/backends/vpu/engines/Engine.h"
#include "proprietary/backends/vpu/engines/PlanTiles.h"

// Layers that copy elements to other places, or fill a tensor with a value. The records of their
// commands count axes from the innermost one: 0 is the channels, 3 the batch.

namespace quiren::vpu {

using namespace qir;

// Writes the command for a ChannelShuffleLayer into `record`. The layer divides an axis into
// groups, and then takes an element from each group in turn. Returns a message if the layer has no
// such axis, or if no tile fits into the DSP's memory.
Failure PlanChannelShuffle(const Job& job, CommandRecord& record) {
  const auto& layer = static_cast<const ChannelShuffleLayer&>(job.layer);
  const uint32_t rank = layer.GetInput(0)->shape.GetRank();
  if (layer.axis >= rank || rank > 4) return "ChannelShuffle: TileSetup failed.";
  const auto& bank = job.memory.GetSmallerBank();

  ChannelShuffleParams params;
  params.input = GetDims4(job.GetInput());
  params.axis = rank - 1 - layer.axis;
  params.num_groups = layer.numGroups;
  params.mode = 1;  // always the same
  params.bankInd = bank.index;

  // If the whole tensor doesn't fit into the bank, cuts it so that two tiles fit. A tile needs the
  // whole axis that is shuffled.
  Dims4 tile = params.input;
  if (AlignBuffer(CountElements(tile)) > bank.size) {
    const uint64_t available = GetMaxSizeOfTwoBuffers(bank.size);
    tile = CutTile(tile, /*keptAxes=*/1 << params.axis, available);
    if (CountElements(tile) > available) return "ChannelShuffle: TileSetup failed.";
  }
  params.tile = tile;
  params.memTileSize = static_cast<uint32_t>(AlignBuffer(CountElements(tile)));
  SetOperation(record, OpType::SHUFFLE, params);
  return {};
}

namespace {

// Writes into the record which elements a slice takes along each axis: from `begins` to `ends`
// (exclusive), every n-th one, where n is the stride. `begins` and `strides` have a number for each
// axis of the tensor, the outermost one first; without `strides`, all strides are 1. Returns a
// message if the slice reaches outside of the tensor, or if a number is too large for the record.
Failure SetSlicedPositions(const Layer& layer, llvm::ArrayRef<int32_t> begins,
                           llvm::ArrayRef<int32_t> strides, SliceParams& params) {
  const Shape &input = layer.GetInput(0)->shape, &output = layer.GetOutput()->shape;
  const uint32_t rank = output.GetRank();
  CheckedNarrowing narrow;
  for (uint32_t axis = 0; axis < rank; ++axis) {
    // The first and the last element that the slice takes must lie inside of the input.
    const int64_t stride = strides.empty() ? 1 : strides[axis];
    const int64_t first = begins[axis];
    const int64_t last = first + (int64_t{output[axis]} - 1) * stride;
    const auto isInside = [&](int64_t position) { return 0 <= position && position < input[axis]; };
    if (stride == 0 || !isInside(first) || !isInside(last)) {
      return fmt::format("SliceBase: begin {} and stride {} lead outside axis {}", first, stride,
                         axis);
    }

    // The end is one stride behind the last element, but never below -1. For example, a slice of
    // the elements 4, 2 and 0 ends at -1, not at -2.
    const int64_t end = std::max<int64_t>(last + stride, -1);

    const uint32_t recordAxis = rank - 1 - axis;  // the record has the innermost axis first
    params.begins[recordAxis] = narrow(first);
    params.ends[recordAxis] = narrow(end);
    params.strides[recordAxis] = narrow(stride);
  }

  // The record has four axes. Along those that the tensor lacks, the slice takes the only element.
  for (uint32_t recordAxis = rank; recordAxis < 4; ++recordAxis) {
    params.begins[recordAxis] = 0;
    params.ends[recordAxis] = 1;
    params.strides[recordAxis] = 1;
  }
  return narrow.allFit ? Failure() : "SliceBase: TileSetup fails.";
}

// Cuts the operand of a slice into tiles, and writes these into the record. Returns false if no
// tile fits.
bool PlanSliceTiles(const LocalMemory& memory, SliceParams& params) {
  // It is a rule of this operation that the tiles lie in the larger bank, but take no more memory
  // than the smaller one has.
  params.bankInd = memory.GetLargerBank().index;
  const uint32_t maxSize = memory.GetSmallerBank().size;

  // There are always two buffers, even if one tile is enough.
  const auto tiles = PlanInPlaceTiles(params.input, /*buffersForImage=*/2, maxSize);
  if (!tiles) return false;
  params.tile = tiles->tile;
  params.memTileSize = tiles->memTileSize;
  return true;
}

}  // namespace

// Writes the command for a SliceLayer or a StridedSliceLayer into `record`. Both copy a part of a
// tensor, from a given position on along each axis. A StridedSliceLayer copies only every n-th
// element of an axis, where n is its stride for this axis. Returns a message if this fails, for
// example because the part isn't inside of the tensor.
Failure PlanSlice(const Job& job, CommandRecord& record) {
  enum Operand : uint32_t { kInput, kBegins, kStrides };
  const uint32_t rank = job.layer.GetOutput()->shape.GetRank();
  const bool hasStrides = job.layer.Is<StridedSliceLayer>();
  const auto begins = GetConstantValues<int32_t>(job.layer.GetInput(kBegins));
  const auto strides = hasStrides ? GetConstantValues<int32_t>(job.layer.GetInput(kStrides))
                                  : llvm::ArrayRef<int32_t>();
  if (rank > 4 || begins.size() != rank || (hasStrides && strides.size() != rank)) {
    return hasStrides ? "StridedSlice must have non-null begins, strides, and ends."
                      : "Slice must have non-null begins.";
  }

  // Job::GetInput() and Job::GetOutput() return the extents as N, H, W and C, whatever the rank.
  const Shape input = job.GetInput(), output = job.GetOutput();
  SliceParams params;
  params.input = GetDims3(input);
  params.batchIn = input[Dimensions::N];
  params.output = GetDims3(output);
  params.batchOut = output[Dimensions::N];

  if (Failure failure = SetSlicedPositions(job.layer, begins, strides, params); !failure.empty()) {
    return failure;
  }
  if (!PlanSliceTiles(job.memory, params)) return "SliceBase: TileSetup fails.";
  SetOperation(record, OpType::STRIDESLICE, params);
  return {};
}

// Writes the command for a SplitLayer, which divides a tensor along an axis, into `record`. The
// parts must be equal, which isn't checked here. The record has no fields for tiles.
Failure PlanSplit(const Job& job, CommandRecord& record) {
  const auto& layer = static_cast<const SplitLayer&>(job.layer);
  const uint32_t rank = layer.GetInput(0)->shape.GetRank(), count = layer.GetNumOutputs();
  SplitParams params;
  if (layer.axis >= rank || rank > 4 || count > std::size(params.output)) {
    return "Split: ParamSetup fails.";
  }

  // The record has the innermost axis first, and counts axes in this order, too.
  const Dims4 input = GetDims4(job.GetInput());
  const uint32_t extents[] = {input.d, input.w, input.h, input.n};
  for (uint32_t i = 0; i < 4; ++i) params.input[i] = extents[i];

  // All parts have the same share of the axis that is split.
  params.numOutputs = count;
  params.axis = rank - 1 - layer.axis;
  for (uint32_t i = 0; i < count; ++i) params.output[i] = extents[params.axis] / count;
  SetOperation(record, OpType::SPLIT, params);
  return {};
}

// Writes the command for a TileLayer, which repeats a tensor along its axes, into `record`. The DSP
// reads some rows of the tensor at a time, and copies them to all places where the result has them.
// Returns a message if not even one row fits into its memory, or if there are too many tiles for
// the record.
Failure PlanTile(const Job& job, CommandRecord& record) {
  const Dims4 input = GetDims4(job.GetInput());
  const auto& bank = job.memory.GetSmallerBank();

  TileParams params;
  params.input = input;
  params.output = GetDims4(job.GetOutput());

  // Despite its name, `dramSize` has the sizes of both banks of the local memory.
  params.dramSize[0] = job.memory.GetBank(0).size;
  params.dramSize[1] = job.memory.GetBank(1).size;
  params.bankInd = bank.index;

  // A tile has as many whole rows of a single image as fit into the bank.
  const uint64_t rowSize = uint64_t{input.d} * input.w;
  const auto rows = static_cast<uint32_t>(std::min<uint64_t>(input.h, bank.size / rowSize));
  if (rows == 0) return "Tile: TileSetup fails.";
  const uint32_t tilesOfImage = DivideCeil(input.h, rows);
  CheckedNarrowing narrow;
  params.tile = {input.d, input.w, rows};
  params.TileNo = {1, 1, tilesOfImage, input.n};
  params.MaxInTileSize = narrow(rowSize * rows);
  params.TotTiles = narrow(uint64_t{tilesOfImage} * input.n);
  if (!narrow.allFit) return "Tile: TileSetup fails.";

  // If there are several tiles, the DSP loads the next one while it copies the current one. No
  // memory is planned for the next tile, and the record has no field for its place.
  params.doubleBuf = params.TotTiles > 1;
  SetOperation(record, OpType::TILE, params);
  return {};
}

namespace {

// Cuts the operand of a TransposeLayer into tiles that fit into the memory bank of `bankSize`
// bytes, and writes these into the record. Returns false if no tile fits.
bool PlanTransposeTiles(uint32_t bankSize, TransposeParams& params) {
  constexpr uint64_t kMaxTileSize = 64000;  // bytes
  const Dims4 whole = params.input;
  const uint64_t elementSize = params.eleSize;

  // The whole tensor is one tile if it fits.
  const uint64_t wholeSize = CountElements(whole) * elementSize;
  if (wholeSize <= kMaxTileSize && AlignBuffer(wholeSize) <= bankSize) {
    params.tile = whole;
    params.memTileSize = static_cast<uint32_t>(AlignBuffer(wholeSize));
    return true;
  }

  // Otherwise, cut the tensor into tiles. The bank must have room for two buffers, and each holds a
  // tile of up to kMaxTileSize bytes.
  const uint64_t memoryForBoth = std::min<uint64_t>(bankSize, 2 * kMaxTileSize);
  const uint64_t available = GetMaxSizeOfTwoBuffers(memoryForBoth);
  const Dims4 tile = CutTile(whole, /*keptAxes=*/0, available / elementSize);

  // CutTile() returns a tile of at least one element, even if `available` is too small for that. So
  // check whether two buffers for the tile fit into the bank.
  const uint64_t sizeOfBoth = 2 * AlignBuffer(CountElements(tile) * elementSize);
  if (sizeOfBoth > bankSize) return false;
  params.tile = tile;
  params.memTileSize = static_cast<uint32_t>(sizeOfBoth);
  return true;
}

}  // namespace

// Writes the command for a TransposeLayer, which changes the order of the axes, into `record`.
// Returns a message if this fails, for example because the order isn't constant, or because no tile
// fits into the DSP's memory.
Failure PlanTranspose(const Job& job, CommandRecord& record) {
  enum Operand : uint32_t { kInput, kPermutation };
  const Shape input = job.GetInput();
  const uint32_t rank = job.layer.GetInput(0)->shape.GetRank();
  const auto permutation = GetConstantValues<int32_t>(job.layer.GetInput(kPermutation));
  if (rank > 4 || permutation.size() != rank) {
    return "Transpose: Permutation must be constant tensor.";
  }
  if (input.type != DataType::UInt8Asymmetric && input.type != DataType::Float16) {
    return "Transpose: Unsupport data type.";
  }

  TransposeParams params;
  params.input = GetDims4(input);
  params.output = GetDims4(job.GetOutput());
  params.eleSize = GetDataTypeSize(input.type);

  // `permutation` tells for each axis of the result which axis of the operand it is. The layer
  // counts both from the outermost axis, but the record from the innermost one.
  const auto toRecordAxis = [&](uint32_t axis) { return rank - 1 - axis; };
  for (uint32_t resultAxis = 0; resultAxis < rank; ++resultAxis) {
    const uint32_t operandAxis = permutation[resultAxis];
    params.order[toRecordAxis(resultAxis)] = toRecordAxis(operandAxis);
  }
  for (uint32_t axis = rank; axis < 4; ++axis) params.order[axis] = axis;  // the tensor lacks these

  const auto& bank = job.memory.GetSmallerBank();
  params.bankInd = bank.index;
  if (!PlanTransposeTiles(bank.size, params)) return "Transpose: TileSetup fails.";
  SetOperation(record, OpType::TRANSPOSE, params);
  return {};
}

namespace {

// Returns the whole tensor as one tile if it fits into `capacity` bytes, or else the extents of a
// part that fits. Returns a tile with a single element if nothing fits.
Dims4 ChooseFillTile(const Dims4& whole, uint64_t elementSize, uint64_t capacity) {
  if (AlignBuffer(CountElements(whole) * elementSize) <= capacity) return whole;
  const uint64_t available = SubtractOrZero(capacity, kAlignmentReserve);
  return CutTile(whole, /*keptAxes=*/0, available / elementSize);
}

}  // namespace

// Writes the command for a FillLayer, which sets all elements of a tensor to one value, into
// `record`. Returns a message if no tile fits into the DSP's memory.
Failure PlanFill(const Job& job, CommandRecord& record) {
  enum Operand : uint32_t { kExtents, kValue };
  const Shape output = job.GetOutput();

  FillParams params;
  params.output = GetDims3(output);
  params.batchOut = output[0];
  params.elementSize = GetDataTypeSize(job.layer.GetInput(kValue)->shape.type);

  // The DSP's memory has two banks. If bank 1 begins where bank 0 ends, a tile can lie in both.
  // Otherwise, it must fit into the smaller one.
  const BanksInfo banks = job.memory.GetCapacity();
  const bool areContiguous = banks.banksMode == kContiguousBanks;
  const uint64_t sizeOfBoth = uint64_t{banks.bank0total} + banks.bank1total;
  const uint64_t capacity = areContiguous ? sizeOfBoth : job.memory.GetSmallerBank().size;
  const Dims4 tile = ChooseFillTile(GetDims4(output), params.elementSize, capacity);

  // Find a place for the tile, the only buffer of this command.
  const uint64_t tileSize = AlignBuffer(CountElements(tile) * params.elementSize);
  const auto place = AssignBanks({tileSize}, banks);
  if (!place) return "Fill: TileSetup fails.";
  params.outpTile = tile;
  params.banksInfo = *place;
  SetOperation(record, OpType::FILL, params);
  return {};
}

namespace {

using Extents = std::array<uint64_t, 3>;  // channels, columns, rows

Dims3 ToDims3(const Extents& extents) {
  return {static_cast<uint32_t>(extents[0]), static_cast<uint32_t>(extents[1]),
          static_cast<uint32_t>(extents[2])};
}

uint64_t CountElements(const Extents& extents) { return extents[0] * extents[1] * extents[2]; }

// Chooses the extents of a tile of up to `maxLines` lines, which lie side by side along two axes.
// The caller passes the extents of the whole tensor along these axes as `inner` and `outer`. This
// function replaces them with the extents of the tile. The tensor has at least `maxLines` lines.
//
// Cuts the inner axis first. For example, 10 x 4 lines (inner x outer) become tiles of 5 x 4 if up
// to 20 lines fit. Only if fewer than 4 lines fit, the outer axis is cut as well: if 3 lines fit,
// the tiles have 1 x 3 lines.
void CutLines(uint64_t maxLines, uint64_t& inner, uint64_t& outer) {
  inner = std::max<uint64_t>(1, maxLines / outer);
  outer = std::min(outer, maxLines / inner);
}

// Returns how many lines of a GatherLayer's operand fit into a tile. The operand has `lines` lines
// of `lineSize` bytes.
uint64_t GetMaxLines(uint64_t lines, uint64_t lineSize, uint32_t bankSize) {
  constexpr uint64_t kMaxMemory = 65535;  // bytes that tiles may take, even if the bank is larger
  const uint64_t memoryForTiles = std::min<uint64_t>(bankSize, kMaxMemory);
  if (lines * lineSize < memoryForTiles) return lines;

  // There are several tiles, so two buffers share the memory: the DSP loads the next tile while it
  // computes one.
  return memoryForTiles / 2 / lineSize;
}

// Returns the extents of the tiles into which the operand of a GatherLayer is cut, or std::nullopt
// if no tile fits into the bank. A tile consists of whole lines along `lineAxis`, the axis from
// which elements are gathered, because an index can lead to any place of the line.
std::optional<Extents> CutIntoLines(const Extents& whole, uint32_t lineAxis, uint32_t bankSize) {
  // A line has all elements along `lineAxis`. The lines lie side by side along the two remaining
  // axes, `inner` and `outer`.
  const uint32_t inner = lineAxis == 0 ? 1 : 0, outer = lineAxis == 2 ? 1 : 2;
  const uint64_t lines = whole[inner] * whole[outer];
  const uint64_t lineSize = whole[lineAxis];  // in bytes, too: elements have 8 bits

  const uint64_t maxLines = GetMaxLines(lines, lineSize, bankSize);
  if (maxLines == 0) return std::nullopt;
  Extents tile = whole;
  CutLines(maxLines, tile[inner], tile[outer]);
  return tile;
}

// Cuts the operand of a GatherLayer into tiles, and writes these into the record. Returns false if
// no tile fits, or if a number is too large for the record.
bool PlanGatherTiles(uint32_t bankSize, GatherParams& params) {
  const Extents operand = {params.input.d, params.input.w, params.input.h};
  const std::optional<Extents> tile = CutIntoLines(operand, params.axis, bankSize);
  if (!tile) return false;

  Extents tilesAlongAxis;
  for (uint32_t i = 0; i < 3; ++i) tilesAlongAxis[i] = DivideCeil(operand[i], (*tile)[i]);
  const uint64_t tileCount = CountElements(tilesAlongAxis);

  CheckedNarrowing narrow;
  params.tile = ToDims3(*tile);
  params.tileNo = ToDims3(tilesAlongAxis);
  params.totTiles = narrow(tileCount);
  params.maxInTileSize = narrow(CountElements(*tile));
  params.doubleBuf = tileCount > 1;

  // Along `params.axis`, the result has as many elements as the layer has indices. Its other
  // extents are those of the operand.
  Extents result = operand, resultOfTile = *tile;
  result[params.axis] = params.inIndexSize;
  resultOfTile[params.axis] = params.inIndexSize;

  // Despite their names, these fields have the sizes of the result and of the result of a tile.
  params.indexSize = narrow(CountElements(result));
  params.tileIndexSize = narrow(CountElements(resultOfTile));
  return narrow.allFit;
}

// Returns a message if one of the constant `indices` lies outside of an axis with this extent.
Failure CheckIndices(llvm::ArrayRef<int32_t> indices, uint32_t extent) {
  for (const int32_t index : indices) {
    if (index < 0 || static_cast<uint32_t>(index) >= extent) {
      return fmt::format("Gather: index {} lies outside its axis", index);
    }
  }
  return {};
}

}  // namespace

// Writes the command for a GatherLayer into `record`. The layer reads the elements along one axis
// in the order that a constant list of indices gives. Returns a message if an index lies outside of
// the axis, or if the DSP can't compute the layer.
Failure PlanGather(const Job& job, CommandRecord& record) {
  enum Operand : uint32_t { kInput, kIndices };
  const auto& layer = static_cast<const GatherLayer&>(job.layer);
  const Shape& input = layer.GetInput(kInput)->shape;
  const Dimensions input4D = NormalizeTo4D(input);  // as N, H, W and C, whatever the rank
  if (input4D[Dimensions::N] != 1) return "Gather: Only support single batch";

  // The layer counts axes from the outermost one, but the record from the innermost one. The DSP
  // can't gather along the record's axis 3, the batch.
  const uint32_t rank = input.GetRank();
  const uint32_t recordAxis = rank - 1 - layer.axis;
  if (layer.axis >= rank || recordAxis > 2) {
    return fmt::format("Gather: Invalid axis = {}. Gather: TileSetup fails.", recordAxis);
  }

  const auto indices = GetConstantValues<int32_t>(layer.GetInput(kIndices));
  if (Failure failure = CheckIndices(indices, input[layer.axis]); !failure.empty()) {
    return failure;
  }

  GatherParams params;
  params.input = GetDims3(input4D);
  params.batch = input4D[Dimensions::N];
  params.axis = recordAxis;
  params.inIndexSize = layer.GetInput(kIndices)->shape.GetNumElements();

  // Despite its name, `dramSize` has the sizes of both banks of the local memory.
  params.dramSize[0] = job.memory.GetBank(0).size;
  params.dramSize[1] = job.memory.GetBank(1).size;
  const auto& bank = job.memory.GetSmallerBank();
  params.bankInd = bank.index;
  if (!PlanGatherTiles(bank.size, params)) return "Gather: TileSetup fails.";
  SetOperation(record, OpType::GATHER, params);
  return {};
}

}  // namespace quiren::vpu
