#include <fmt/format.h>
#include <llvm/Support/MathExtras.h>

#include "proprietary/backends/vpu/engines/Engine.h"
#include "proprietary/backends/vpu/engines/PlanTiles.h"

// Layers that move numbers without looking at them.

namespace quiren::vpu {

using namespace qir;

Failure PlanBatchToSpace(const Job& job, CommandRecord& record) {
  const Shape input = job.GetInput();
  const auto blocks = GetConstantValues<int32_t>(job.layer.GetInput(1));
  if (blocks.size() != 2) return "BatchToSpace: Block size should be non-null.";
  const auto& bank = job.memory.GetSmaller();

  BatchNSpaceParams params;
  params.input = GetDims4(input);
  params.output = GetDims4(job.GetOutput());
  params.blockSizeH = blocks[0];
  params.blockSizeW = blocks[1];
  params.opType = 1;
  params.zeroPtInput = input.GetZeroPoint();
  params.bankInd = bank.index;
  if (blocks[0] < 1 || blocks[1] < 1 || !PlanTiles(params, bank.size)) {
    return "BatchToSpace: TileSetup fails.";
  }
  SetOperation(record, OpType::BATCH2SPACE, params);
  return {};
}

Failure PlanDepthToSpace(const Job& job, CommandRecord& record) {
  const auto& layer = static_cast<const DepthToSpaceLayer&>(job.layer);
  const Shape input = job.GetInput();
  const auto& bank = job.memory.GetSmaller();

  DepthNSpaceParams params;
  params.input = GetDims3(input);
  params.output = GetDims3(job.GetOutput());
  params.blockSize = layer.blockSize;
  params.batch = input[0];
  params.opType = 1;
  params.bankInd = bank.index;
  if (layer.blockSize < 1 || !PlanTiles(params, bank.size)) {
    return "DepthToSpace: TileSetup fails.";
  }
  SetOperation(record, OpType::DEPTHNSPACE, params);
  return {};
}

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
    counts[i] = llvm::divideCeil(whole[i], tile[i]);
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

  GatherParams params;
  params.input = GetDims3(input);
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
