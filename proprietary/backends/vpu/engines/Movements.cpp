#include <fmt/format.h>

#include "common/Arithmetic.h"
#include "proprietary/backends/vpu/Tiles.h"
#include "proprietary/backends/vpu/engines/Engine.h"

// Layers that move numbers without looking at them.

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
    const uint64_t available = SubtractReserve(bank.size, 128) / 2;
    tile = CutTile(tile, 1 << params.axis, available);
    if (CountElements(tile) > available) return "ChannelShuffle: TileSetup failed.";
  }
  params.tile = tile;
  params.memTileSize = static_cast<uint32_t>(AlignBuffer(CountElements(tile)));
  SetOperation(record, OpType::SHUFFLE, params);
  return {};
}

Failure PlanSlice(const Job& job, CommandRecord& record) {
  const Shape input = job.GetInput(), output = job.GetOutput();
  const uint32_t rank = job.layer.GetOutput()->shape.GetRank();
  const bool hasStrides = job.layer.Is<StridedSliceLayer>();
  const auto begins = GetConstantValues<int32_t>(job.layer.GetInput(1));
  const auto strides =
      hasStrides ? GetConstantValues<int32_t>(job.layer.GetInput(2)) : llvm::ArrayRef<int32_t>();
  if (rank > 4 || begins.size() != rank || (hasStrides && strides.size() != rank)) {
    return hasStrides ? "StridedSlice must have non-null begins, strides, and ends."
                      : "Slice must have non-null begins.";
  }

  SliceParams params;
  params.input = GetDims3(input);
  params.batchIn = input[0];
  params.output = GetDims3(output);
  params.batchOut = output[0];
  for (uint32_t k = rank; k < 4; ++k) params.ends[k] = params.strides[k] = 1;
  FieldCheck fit;
  for (uint32_t i = 0; i < rank; ++i) {
    const size_t axis = 4 - rank + i;
    const int64_t begin = begins[i], stride = hasStrides ? strides[i] : 1;
    const int64_t last = begin + (int64_t{output[axis]} - 1) * stride;
    const auto isInside = [&](int64_t place) { return 0 <= place && place < input[axis]; };
    if (stride == 0 || !isInside(begin) || !isInside(last)) {
      return fmt::format("SliceBase: begin {} and stride {} lead outside axis {}", begin, stride,
                         i);
    }
    const uint32_t k = rank - 1 - i;
    params.begins[k] = fit(begin);
    params.ends[k] = fit(std::max<int64_t>(last + stride, -1));
    params.strides[k] = fit(stride);
  }

  // Always in two buffers, as several pictures are.
  const auto tiles = PlanInPlaceTiles(params.input, /*batch=*/2, job.memory.GetSmaller().size);
  if (!fit.ok || !tiles) return "SliceBase: TileSetup fails.";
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

Failure PlanTile(const Job& job, CommandRecord& record) {
  const Dims4 input = GetDims4(job.GetInput());
  const auto& bank = job.memory.GetSmaller();

  TileParams params;
  params.input = input;
  params.output = GetDims4(job.GetOutput());
  params.dramSize[0] = job.memory.GetBank(0).size;
  params.dramSize[1] = job.memory.GetBank(1).size;
  params.bankInd = bank.index;
  const uint64_t row = uint64_t{input.d} * input.w;
  const auto rows = static_cast<uint32_t>(std::min<uint64_t>(input.h, bank.size / row));
  if (rows == 0) return "Tile: TileSetup fails.";
  const uint32_t steps = DivideCeil(input.h, rows);
  FieldCheck fit;
  params.tile = {input.d, input.w, rows};
  params.TileNo = {1, 1, steps, input.n};
  params.MaxInTileSize = fit(row * rows);
  params.TotTiles = fit(uint64_t{steps} * input.n);
  params.doubleBuf = params.TotTiles > 1;
  if (!fit.ok) return "Tile: TileSetup fails.";
  SetOperation(record, OpType::TILE, params);
  return {};
}

Failure PlanTranspose(const Job& job, CommandRecord& record) {
  const Shape input = job.GetInput();
  const uint32_t rank = job.layer.GetInput(0)->shape.GetRank();
  const auto permutation = GetConstantValues<int32_t>(job.layer.GetInput(1));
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
  for (uint32_t k = 0; k < 4; ++k) {
    params.order[k] = k < rank ? rank - 1 - permutation[rank - 1 - k] : k;
  }

  constexpr uint64_t kMaxTile = 64000;
  const auto& bank = job.memory.GetSmaller();
  params.bankInd = bank.index;
  const auto getSize = [&](const Dims4& tile) { return CountElements(tile) * params.eleSize; };
  Dims4 tile = params.input;
  uint64_t needed = AlignBuffer(getSize(tile));
  if (getSize(tile) > kMaxTile || needed > bank.size) {
    const uint64_t available = SubtractReserve(std::min<uint64_t>(bank.size, 2 * kMaxTile), 128);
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
  const Shape output = job.GetOutput();

  FillParams params;
  params.output = GetDims3(output);
  params.batchOut = output[0];
  params.elementSize = GetDataTypeSize(job.layer.GetInput(1)->shape.type);

  const BanksInfo banks = job.memory.GetCapacity();
  const uint64_t capacity = banks.banksMode == kContiguousBanks
                                ? uint64_t{banks.bank0total} + banks.bank1total
                                : job.memory.GetSmaller().size;
  const auto getSize = [&](const Dims4& tile) {
    return AlignBuffer(CountElements(tile) * params.elementSize);
  };
  Dims4 tile = GetDims4(output);
  if (getSize(tile) > capacity) {
    tile = CutTile(tile, /*keptAxes=*/0, SubtractReserve(capacity, 64) / params.elementSize);
  }
  const auto found = AssignBanks({getSize(tile)}, banks);
  if (!found) return "Fill: TileSetup fails.";
  params.outpTile = tile;
  params.banksInfo = *found;
  SetOperation(record, OpType::FILL, params);
  return {};
}

namespace {

// The gathered axis stays whole. Of the two others, the outer one is cut first.
bool PlanTiles(uint32_t bank, GatherParams& params) {
  const std::array<uint64_t, 3> whole = {params.input.d, params.input.w, params.input.h};
  const uint32_t axis = params.axis;
  const uint64_t size = whole[0] * whole[1] * whole[2];
  uint64_t available = std::min<uint64_t>(bank, 65535);
  if (available <= size) available /= 2;
  const uint64_t lines = std::min(available / whole[axis], size / whole[axis]);
  if (lines == 0) return false;

  std::array<uint64_t, 3> tile = whole;
  const uint32_t first = axis == 0 ? 1 : 0, second = 3 - axis - first;
  tile[first] = std::max<uint64_t>(1, lines / whole[second]);
  tile[second] = std::min(whole[second], lines / tile[first]);

  uint64_t tiles = 1, tileSize = 1, indexed = params.inIndexSize, indexedInTile = indexed;
  std::array<uint64_t, 3> counts;
  for (uint32_t i = 0; i < 3; ++i) {
    counts[i] = DivideCeil(whole[i], tile[i]);
    tiles *= counts[i];
    tileSize *= tile[i];
    if (i == axis) continue;
    indexed *= whole[i];
    indexedInTile *= tile[i];
  }
  FieldCheck fit;
  params.tile = {static_cast<uint32_t>(tile[0]), static_cast<uint32_t>(tile[1]),
                 static_cast<uint32_t>(tile[2])};
  params.tileNo = {static_cast<uint32_t>(counts[0]), static_cast<uint32_t>(counts[1]),
                   static_cast<uint32_t>(counts[2])};
  params.totTiles = fit(tiles);
  params.maxInTileSize = fit(tileSize);
  params.indexSize = fit(indexed);
  params.tileIndexSize = fit(indexedInTile);
  params.doubleBuf = tiles > 1;
  return fit.ok;
}

}  // namespace

Failure PlanGather(const Job& job, CommandRecord& record) {
  const auto& layer = static_cast<const GatherLayer&>(job.layer);
  const Shape input = job.GetInput();
  if (input[0] != 1) return "Gather: Only support single batch";
  const uint32_t rank = layer.GetInput(0)->shape.GetRank(), axis = rank - 1 - layer.axis;
  if (layer.axis >= rank || axis > 2) {
    return fmt::format("Gather: Invalid axis = {}. Gather: TileSetup fails.", axis);
  }

  const uint32_t extent = layer.GetInput(0)->shape[layer.axis];
  for (const int32_t index : GetConstantValues<int32_t>(layer.GetInput(1))) {
    if (index < 0 || static_cast<uint32_t>(index) >= extent) {
      return fmt::format("Gather: index {} lies outside its axis", index);
    }
  }

  GatherParams params;
  params.input = GetDims3(input);
  params.batch = input[0];
  params.axis = axis;
  params.inIndexSize = layer.GetInput(1)->shape.GetNumElements();
  params.dramSize[0] = job.memory.GetBank(0).size;
  params.dramSize[1] = job.memory.GetBank(1).size;
  const auto& bank = job.memory.GetSmaller();
  params.bankInd = bank.index;
  if (!PlanTiles(bank.size, params)) return "Gather: TileSetup fails.";
  SetOperation(record, OpType::GATHER, params);
  return {};
}

}  // namespace quiren::vpu
