#include <fmt/format.h>

#include "common/Arithmetic.h"
#include "proprietary/backends/vpu/engines/Engine.h"
#include "proprietary/backends/vpu/engines/PlanTiles.h"

// Layers that copy elements to other places, or fill a tensor with a value. The records of their
// commands count axes from the innermost one: 0 is the channels, 3 the batch.

namespace quiren::vpu {

using namespace qir;

// Writes the command for a ChannelShuffleLayer into `record`. The layer divides an axis into
// groups, and then takes an element from each group in turn. Returns a message if no tile fits into
// the DSP's memory.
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
    const uint64_t available = SubtractOrZero(bank.size, 2 * kAlignmentReserve) / 2;
    tile = CutTile(tile, /*keptAxes=*/1 << params.axis, available);
    if (CountElements(tile) > available) return "ChannelShuffle: TileSetup failed.";
  }
  params.tile = tile;
  params.memTileSize = static_cast<uint32_t>(AlignBuffer(CountElements(tile)));
  SetOperation(record, OpType::SHUFFLE, params);
  return {};
}

namespace {

// Writes into the record which elements a slice takes along each axis: from `begins` to `ends`,
// every n-th one, where n is the stride. `begins` and `strides` have a number for each axis of the
// tensor, the outermost one first; without `strides`, all strides are 1. Returns a message if the
// slice reaches outside of the tensor, or if a number is too large for the record.
Failure SetSlicedPositions(const Shape& input, const Shape& output, llvm::ArrayRef<int32_t> begins,
                           llvm::ArrayRef<int32_t> strides, SliceParams& params) {
  // `input` and `output` have the four axes N, H, W and C. If the tensor has fewer, the first ones
  // are missing. They have an extent of 1, and the slice takes their only element.
  const uint32_t missingAxes = 4 - begins.size();
  int64_t firsts[4] = {0, 0, 0, 0};
  int64_t steps[4] = {1, 1, 1, 1};
  for (uint32_t i = 0; i < begins.size(); ++i) firsts[missingAxes + i] = begins[i];
  for (uint32_t i = 0; i < strides.size(); ++i) steps[missingAxes + i] = strides[i];

  CheckedNarrowing narrow;
  for (uint32_t axis = 0; axis < 4; ++axis) {
    // The positions of the first and the last element that the slice takes must lie in the input.
    const int64_t first = firsts[axis], step = steps[axis];
    const int64_t last = first + (int64_t{output[axis]} - 1) * step;
    const int64_t extent = input[axis];
    const bool isFirstInside = 0 <= first && first < extent;
    const bool isLastInside = 0 <= last && last < extent;
    if (step == 0 || !isFirstInside || !isLastInside) {
      return fmt::format("SliceBase: begin {} and stride {} lead outside axis {}", first, step,
                         axis - missingAxes);
    }

    // The end is where the next element would be. The DSP expects -1 if that lies before the first
    // element of the axis. For example, a slice of the elements 4, 2 and 0 ends at -1, not at -2.
    const int64_t end = std::max<int64_t>(last + step, -1);

    const uint32_t recordAxis = 3 - axis;  // the record has the innermost axis first
    params.begins[recordAxis] = narrow(first);
    params.ends[recordAxis] = narrow(end);
    params.strides[recordAxis] = narrow(step);
  }
  return narrow.allFit ? Failure() : "SliceBase: TileSetup fails.";
}

}  // namespace

// Writes the command for a SliceLayer or a StridedSliceLayer into `record`. Both copy a part of a
// tensor, from a given position on along each axis. A StridedSliceLayer copies only every n-th
// element of an axis, where n is its stride for this axis. Returns a message if this fails, for
// example because the part isn't inside of the tensor.
Failure PlanSlice(const Job& job, CommandRecord& record) {
  enum Operand : uint32_t { kInput, kBegins, kStrides };
  const Shape input = job.GetInput(), output = job.GetOutput();
  const uint32_t rank = job.layer.GetOutput()->shape.GetRank();
  const bool hasStrides = job.layer.Is<StridedSliceLayer>();
  const auto begins = GetConstantValues<int32_t>(job.layer.GetInput(kBegins));
  const auto strides = hasStrides ? GetConstantValues<int32_t>(job.layer.GetInput(kStrides))
                                  : llvm::ArrayRef<int32_t>();
  if (rank > 4 || begins.size() != rank || (hasStrides && strides.size() != rank)) {
    return hasStrides ? "StridedSlice must have non-null begins, strides, and ends."
                      : "Slice must have non-null begins.";
  }

  SliceParams params;
  params.input = GetDims3(input);
  params.batchIn = input[0];
  params.output = GetDims3(output);
  params.batchOut = output[0];

  if (Failure failure = SetSlicedPositions(input, output, begins, strides, params);
      !failure.empty()) {
    return failure;
  }

  // The tiles lie in the larger bank, but are planned for the size of the smaller one. There are
  // always two buffers for them, even if one tile is enough.
  params.bankInd = job.memory.GetLargerBank().index;
  const uint32_t maxSize = job.memory.GetSmallerBank().size;
  const auto tiles = PlanInPlaceTiles(params.input, /*buffersForImage=*/2, maxSize);
  if (!tiles) return "SliceBase: TileSetup fails.";
  params.tile = tiles->tile;
  params.memTileSize = tiles->memTileSize;
  SetOperation(record, OpType::STRIDESLICE, params);
  return {};
}

// Writes the command for a SplitLayer, which divides a tensor into equal parts along an axis, into
// `record`. The record has no fields for tiles.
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

  // A tile has as many whole rows of a single image as fit into the bank. No memory is left for a
  // second buffer, although the DSP uses double buffering if there are several tiles.
  const uint64_t rowSize = uint64_t{input.d} * input.w;
  const auto rows = static_cast<uint32_t>(std::min<uint64_t>(input.h, bank.size / rowSize));
  if (rows == 0) return "Tile: TileSetup fails.";
  const uint32_t tilesOfImage = DivideCeil(input.h, rows);
  CheckedNarrowing narrow;
  params.tile = {input.d, input.w, rows};
  params.TileNo = {1, 1, tilesOfImage, input.n};
  params.MaxInTileSize = narrow(rowSize * rows);
  params.TotTiles = narrow(uint64_t{tilesOfImage} * input.n);
  params.doubleBuf = params.TotTiles > 1;
  if (!narrow.allFit) return "Tile: TileSetup fails.";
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

  // Otherwise, it has to be cut, so that two buffers for tiles fit into the bank.
  const uint64_t memoryForBoth = std::min<uint64_t>(bankSize, 2 * kMaxTileSize);
  const uint64_t available = SubtractOrZero(memoryForBoth, 2 * kAlignmentReserve) / 2;
  const Dims4 tile = CutTile(whole, /*keptAxes=*/0, available / elementSize);

  // A tile has at least one element, even if there is no room for it.
  const uint64_t sizeOfBoth = 2 * AlignBuffer(CountElements(tile) * elementSize);
  if (sizeOfBoth > bankSize) return false;
  params.tile = tile;
  params.memTileSize = static_cast<uint32_t>(sizeOfBoth);
  return true;
}

}  // namespace

// Writes the command for a TransposeLayer, which changes the order of the axes, into `record`.
// Returns a message if the order isn't constant, if the DSP doesn't support the type, or if no tile
// fits into its memory.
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

  // The permutation of the layer counts axes from the outermost one, the record from the innermost
  // one. Axes that the tensor lacks stay where they are.
  for (uint32_t axis = 0; axis < 4; ++axis) {
    params.order[axis] = axis < rank ? rank - 1 - permutation[rank - 1 - axis] : axis;
  }

  const auto& bank = job.memory.GetSmallerBank();
  params.bankInd = bank.index;
  if (!PlanTransposeTiles(bank.size, params)) return "Transpose: TileSetup fails.";
  SetOperation(record, OpType::TRANSPOSE, params);
  return {};
}

// Writes the command for a FillLayer, which sets all elements of a tensor to one value, into
// `record`. Returns a message if no tile fits into the DSP's memory.
Failure PlanFill(const Job& job, CommandRecord& record) {
  enum Operand : uint32_t { kExtents, kValue };
  const Shape output = job.GetOutput();

  FillParams params;
  params.output = GetDims3(output);
  params.batchOut = output[0];
  params.elementSize = GetDataTypeSize(job.layer.GetInput(kValue)->shape.type);

  // The only buffer is that for the result. It may lie in both banks if one begins where the other
  // ends.
  const BanksInfo banks = job.memory.GetCapacity();
  const uint64_t capacity = banks.banksMode == kContiguousBanks
                                ? uint64_t{banks.bank0total} + banks.bank1total
                                : job.memory.GetSmallerBank().size;
  const auto getSize = [&](const Dims4& tile) {
    return AlignBuffer(CountElements(tile) * params.elementSize);
  };

  // A tile is the whole tensor if that fits, or else as large a part of it as fits.
  Dims4 tile = GetDims4(output);
  if (getSize(tile) > capacity) {
    tile = CutTile(tile, /*keptAxes=*/0,
                   SubtractOrZero(capacity, kAlignmentReserve) / params.elementSize);
  }
  const auto assigned = AssignBanks({getSize(tile)}, banks);
  if (!assigned) return "Fill: TileSetup fails.";
  params.outpTile = tile;
  params.banksInfo = *assigned;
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
// `outer` and `inner` are the extents along these axes. They are those of the whole tensor before,
// and those of the tile afterwards.
//
// Cuts the inner axis first. For example, 10 x 4 lines (inner x outer) become tiles of 5 x 4 if up
// to 20 lines fit. Only if fewer than 4 lines fit, the outer axis is cut as well: if 3 lines fit,
// the tiles have 1 x 3 lines.
void CutLines(uint64_t maxLines, uint64_t& inner, uint64_t& outer) {
  inner = std::max<uint64_t>(1, maxLines / outer);
  outer = std::min(outer, maxLines / inner);
}

// Cuts the operand of a GatherLayer into tiles, and writes these into the record. A tile consists
// of whole lines along the axis from which elements are gathered, because an index can lead to any
// place of the line. Returns false if no line fits, or if a number is too large for the record.
bool PlanGatherTiles(uint32_t bankSize, GatherParams& params) {
  const Extents whole = {params.input.d, params.input.w, params.input.h};
  const uint64_t wholeSize = CountElements(whole);  // in bytes, too: elements have 8 bits

  // The lines lie side by side along the two other axes, `inner` and `outer`.
  const uint32_t lineAxis = params.axis;
  const uint32_t inner = lineAxis == 0 ? 1 : 0, outer = lineAxis == 2 ? 1 : 2;
  const uint64_t lineLength = whole[lineAxis];

  // Find out how many lines fit into a tile. The DSP uses a single buffer only if the whole operand
  // is smaller than the memory for tiles. Otherwise, two buffers share this memory.
  constexpr uint64_t kMaxMemory = 65535;  // bytes
  const uint64_t memoryForTiles = std::min<uint64_t>(bankSize, kMaxMemory);
  const uint64_t bufferSize = wholeSize < memoryForTiles ? memoryForTiles : memoryForTiles / 2;
  const uint64_t maxLines = std::min(bufferSize, wholeSize) / lineLength;
  if (maxLines == 0) return false;

  Extents tile = whole;
  CutLines(maxLines, tile[inner], tile[outer]);

  Extents tilesAlongAxis;
  for (uint32_t i = 0; i < 3; ++i) tilesAlongAxis[i] = DivideCeil(whole[i], tile[i]);
  const uint64_t tileCount = CountElements(tilesAlongAxis);

  // In the result, each line has one element for each index. Despite their names, `indexSize` and
  // `tileIndexSize` have the sizes of the whole result and of the result of a tile.
  const uint64_t resultLineLength = params.inIndexSize;
  const uint64_t resultSize = resultLineLength * whole[inner] * whole[outer];
  const uint64_t resultSizeOfTile = resultLineLength * tile[inner] * tile[outer];
  CheckedNarrowing narrow;
  params.indexSize = narrow(resultSize);
  params.tileIndexSize = narrow(resultSizeOfTile);
  params.tile = ToDims3(tile);
  params.tileNo = ToDims3(tilesAlongAxis);
  params.totTiles = narrow(tileCount);
  params.maxInTileSize = narrow(CountElements(tile));
  params.doubleBuf = tileCount > 1;
  return narrow.allFit;
}

}  // namespace

// Writes the command for a GatherLayer into `record`. The layer reads the elements along one axis
// in the order that a constant list of indices gives. Returns a message if an index lies outside of
// the axis, or if the DSP can't compute the layer.
Failure PlanGather(const Job& job, CommandRecord& record) {
  enum Operand : uint32_t { kInput, kIndices };
  const auto& layer = static_cast<const GatherLayer&>(job.layer);
  const Shape input = job.GetInput(kInput);
  if (input[0] != 1) return "Gather: Only support single batch";
  const uint32_t rank = layer.GetInput(kInput)->shape.GetRank(), axis = rank - 1 - layer.axis;
  if (layer.axis >= rank || axis > 2) {
    return fmt::format("Gather: Invalid axis = {}. Gather: TileSetup fails.", axis);
  }

  // The indices are constant, so they can be checked here.
  const uint32_t extent = layer.GetInput(kInput)->shape[layer.axis];
  for (const int32_t index : GetConstantValues<int32_t>(layer.GetInput(kIndices))) {
    if (index < 0 || static_cast<uint32_t>(index) >= extent) {
      return fmt::format("Gather: index {} lies outside its axis", index);
    }
  }

  GatherParams params;
  params.input = GetDims3(input);
  params.batch = input[0];
  params.axis = axis;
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
