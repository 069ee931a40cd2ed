#include <fmt/format.h>

#include "common/Arithmetic.h"
#include "proprietary/backends/vpu/engines/Engine.h"
#include "proprietary/backends/vpu/engines/PlanTiles.h"

// Layers that copy elements to other places, or fill a tensor, and compute nothing. Records count
// axes from the innermost one: 0 is the channels, 3 the batch.

namespace quiren::vpu {

using namespace qir;

Failure PlanChannelShuffle(const Job& job, CommandRecord& record) {
  const auto& layer = static_cast<const ChannelShuffleLayer&>(job.layer);
  const uint32_t rank = layer.GetInput(0)->shape.GetRank();
  if (layer.axis >= rank || rank > 4) return "ChannelShuffle: TileSetup failed.";
  const auto& bank = job.memory.GetSmaller();

  ChannelShuffleParams params;
  params.input = GetDims4(job.GetInput());
  params.axis = rank - 1 - layer.axis;
  params.num_groups = layer.numGroups;
  params.mode = 1;
  params.bankInd = bank.index;
  Dims4 tile = params.input;
  if (AlignBuffer(CountElements(tile)) > bank.size) {
    // The DSP needs two buffers of this size. The shuffled axis has to stay whole.
    const uint64_t available = SubtractReserve(bank.size, 2 * kMaxPadding) / 2;
    tile = CutTile(tile, /*keptAxes=*/1 << params.axis, available);
    if (CountElements(tile) > available) return "ChannelShuffle: TileSetup failed.";
  }
  params.tile = tile;
  params.memTileSize = static_cast<uint32_t>(AlignBuffer(CountElements(tile)));
  SetOperation(record, OpType::SHUFFLE, params);
  return {};
}

// Plans a SliceLayer, or a StridedSliceLayer, which also has a stride for each axis.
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

  // The record has four axes. Those that the tensor lacks have an extent of 1.
  for (uint32_t axis = rank; axis < 4; ++axis) params.ends[axis] = params.strides[axis] = 1;
  FieldCheck toField;
  for (uint32_t i = 0; i < rank; ++i) {
    const size_t nhwcAxis = 4 - rank + i;
    const int64_t begin = begins[i], stride = hasStrides ? strides[i] : 1;
    const int64_t last = begin + (int64_t{output[nhwcAxis]} - 1) * stride;
    const auto isInside = [&](int64_t position) {
      return 0 <= position && position < input[nhwcAxis];
    };
    if (stride == 0 || !isInside(begin) || !isInside(last)) {
      return fmt::format("SliceBase: begin {} and stride {} lead outside axis {}", begin, stride,
                         i);
    }
    const uint32_t axis = rank - 1 - i;
    params.begins[axis] = toField(begin);
    params.ends[axis] = toField(std::max<int64_t>(last + stride, -1));
    params.strides[axis] = toField(stride);
  }

  // The DSP always needs two buffers, as for a batch of several images.
  const auto tiles = PlanInPlaceTiles(params.input, /*batch=*/2, job.memory.GetSmaller().size);
  if (!toField.ok || !tiles) return "SliceBase: TileSetup fails.";
  params.tile = tiles->tile;
  params.memTileSize = tiles->memTileSize;
  params.bankInd = job.memory.GetLarger().index;
  SetOperation(record, OpType::STRIDESLICE, params);
  return {};
}

Failure PlanSplit(const Job& job, CommandRecord& record) {
  const auto& layer = static_cast<const SplitLayer&>(job.layer);
  const uint32_t rank = layer.GetInput(0)->shape.GetRank(), count = layer.GetNumOutputs();
  SplitParams params;
  if (layer.axis >= rank || rank > 4 || count > std::size(params.output)) {
    return "Split: ParamSetup fails.";
  }
  const Dims4 input = GetDims4(job.GetInput());
  const uint32_t extents[] = {input.d, input.w, input.h, input.n};
  for (uint32_t i = 0; i < 4; ++i) params.input[i] = extents[i];
  params.numOutputs = count;
  params.axis = rank - 1 - layer.axis;
  for (uint32_t i = 0; i < count; ++i) params.output[i] = extents[params.axis] / count;
  SetOperation(record, OpType::SPLIT, params);
  return {};
}

// A tile of a TileLayer has some rows of the operand, which the DSP copies as often as the result
// repeats them.
Failure PlanTile(const Job& job, CommandRecord& record) {
  const Dims4 input = GetDims4(job.GetInput());
  const auto& bank = job.memory.GetSmaller();

  TileParams params;
  params.input = input;
  params.output = GetDims4(job.GetOutput());
  params.dramSize[0] = job.memory.GetBank(0).size;
  params.dramSize[1] = job.memory.GetBank(1).size;
  params.bankInd = bank.index;

  const uint64_t rowSize = uint64_t{input.d} * input.w;
  const auto rows = static_cast<uint32_t>(std::min<uint64_t>(input.h, bank.size / rowSize));
  if (rows == 0) return "Tile: TileSetup fails.";
  const uint32_t tilesOfImage = DivideCeil(input.h, rows);
  FieldCheck toField;
  params.tile = {input.d, input.w, rows};
  params.TileNo = {1, 1, tilesOfImage, input.n};
  params.MaxInTileSize = toField(rowSize * rows);
  params.TotTiles = toField(uint64_t{tilesOfImage} * input.n);
  params.doubleBuf = params.TotTiles > 1;
  if (!toField.ok) return "Tile: TileSetup fails.";
  SetOperation(record, OpType::TILE, params);
  return {};
}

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
  for (uint32_t axis = 0; axis < 4; ++axis) {
    params.order[axis] = axis < rank ? rank - 1 - permutation[rank - 1 - axis] : axis;
  }

  constexpr uint64_t kMaxTile = 64000;  // bytes
  const auto& bank = job.memory.GetSmaller();
  params.bankInd = bank.index;
  const auto getSize = [&](const Dims4& tile) { return CountElements(tile) * params.eleSize; };
  Dims4 tile = params.input;
  uint64_t needed = AlignBuffer(getSize(tile));
  if (getSize(tile) > kMaxTile || needed > bank.size) {
    // Two buffers of equal size.
    const uint64_t available =
        SubtractReserve(std::min<uint64_t>(bank.size, 2 * kMaxTile), 2 * kMaxPadding);
    tile = CutTile(tile, /*keptAxes=*/0, available / (2 * params.eleSize));
    needed = 2 * AlignBuffer(getSize(tile));
    if (getSize(tile) > kMaxTile || needed > bank.size) return "Transpose: TileSetup fails.";
  }
  params.tile = tile;
  params.memTileSize = static_cast<uint32_t>(needed);
  SetOperation(record, OpType::TRANSPOSE, params);
  return {};
}

Failure PlanFill(const Job& job, CommandRecord& record) {
  enum Operand : uint32_t { kExtents, kValue };
  const Shape output = job.GetOutput();

  FillParams params;
  params.output = GetDims3(output);
  params.batchOut = output[0];
  params.elementSize = GetDataTypeSize(job.layer.GetInput(kValue)->shape.type);

  const BanksInfo banks = job.memory.GetCapacity();
  const uint64_t capacity = banks.banksMode == kContiguousBanks
                                ? uint64_t{banks.bank0total} + banks.bank1total
                                : job.memory.GetSmaller().size;
  const auto getSize = [&](const Dims4& tile) {
    return AlignBuffer(CountElements(tile) * params.elementSize);
  };
  Dims4 tile = GetDims4(output);
  if (getSize(tile) > capacity) {
    tile =
        CutTile(tile, /*keptAxes=*/0, SubtractReserve(capacity, kMaxPadding) / params.elementSize);
  }
  const auto assigned = AssignBanks({getSize(tile)}, banks);
  if (!assigned) return "Fill: TileSetup fails.";
  params.outpTile = tile;
  params.banksInfo = *assigned;
  SetOperation(record, OpType::FILL, params);
  return {};
}

namespace {

// A tile has whole lines along the axis from which elements are gathered. Of the two other axes,
// the inner one is cut first.
bool PlanTiles(uint32_t bank, GatherParams& params) {
  constexpr uint64_t kMaxTile = 65535;  // bytes
  const std::array<uint64_t, 3> whole = {params.input.d, params.input.w, params.input.h};
  const uint32_t axis = params.axis;
  const uint64_t size = whole[0] * whole[1] * whole[2];
  uint64_t available = std::min<uint64_t>(bank, kMaxTile);
  if (available <= size) available /= 2;  // for double buffering
  const uint64_t lines = std::min(available / whole[axis], size / whole[axis]);
  if (lines == 0) return false;

  std::array<uint64_t, 3> tile = whole;
  const uint32_t inner = axis == 0 ? 1 : 0, outer = 3 - axis - inner;
  tile[inner] = std::max<uint64_t>(1, lines / whole[outer]);
  tile[outer] = std::min(whole[outer], lines / tile[inner]);

  // The result has as many elements along the axis as there are indices.
  uint64_t tiles = 1, tileSize = 1;
  uint64_t resultSize = params.inIndexSize, resultOfTile = resultSize;
  std::array<uint64_t, 3> counts;
  for (uint32_t i = 0; i < 3; ++i) {
    counts[i] = DivideCeil(whole[i], tile[i]);
    tiles *= counts[i];
    tileSize *= tile[i];
    if (i == axis) continue;
    resultSize *= whole[i];
    resultOfTile *= tile[i];
  }
  FieldCheck toField;
  params.tile = {static_cast<uint32_t>(tile[0]), static_cast<uint32_t>(tile[1]),
                 static_cast<uint32_t>(tile[2])};
  params.tileNo = {static_cast<uint32_t>(counts[0]), static_cast<uint32_t>(counts[1]),
                   static_cast<uint32_t>(counts[2])};
  params.totTiles = toField(tiles);
  params.maxInTileSize = toField(tileSize);
  params.indexSize = toField(resultSize);
  params.tileIndexSize = toField(resultOfTile);
  params.doubleBuf = tiles > 1;
  return toField.ok;
}

}  // namespace

Failure PlanGather(const Job& job, CommandRecord& record) {
  enum Operand : uint32_t { kInput, kIndices };
  const auto& layer = static_cast<const GatherLayer&>(job.layer);
  const Shape input = job.GetInput(kInput);
  if (input[0] != 1) return "Gather: Only support single batch";
  const uint32_t rank = layer.GetInput(kInput)->shape.GetRank(), axis = rank - 1 - layer.axis;
  if (layer.axis >= rank || axis > 2) {
    return fmt::format("Gather: Invalid axis = {}. Gather: TileSetup fails.", axis);
  }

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
  params.dramSize[0] = job.memory.GetBank(0).size;
  params.dramSize[1] = job.memory.GetBank(1).size;
  const auto& bank = job.memory.GetSmaller();
  params.bankInd = bank.index;
  if (!PlanTiles(bank.size, params)) return "Gather: TileSetup fails.";
  SetOperation(record, OpType::GATHER, params);
  return {};
}

}  // namespace quiren::vpu
