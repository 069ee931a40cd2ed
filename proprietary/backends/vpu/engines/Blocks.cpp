#include "proprietary/backends/vpu/engines/Engine.h"
#include "proprietary/backends/vpu/engines/PlanTiles.h"

// Layers that trade rows and columns, a block at a time, for pictures or channels.

namespace quiren::vpu {

using namespace qir;

namespace {

Failure PlanBatch(const Job& job, CommandRecord& record, BatchNSpaceParams params, OpType type,
                  const char* name) {
  const Shape input = job.GetInput();
  const auto block = GetConstantValues<int32_t>(job.layer.GetInput(1));
  if (block.size() != 2) return std::string(name) + ": Block size should be non-null.";
  const auto& bank = job.memory.GetSmaller();

  params.input = GetDims4(input);
  params.output = GetDims4(job.GetOutput());
  params.blockSizeH = block[0];
  params.blockSizeW = block[1];
  params.zeroPtInput = input.GetZeroPoint();
  params.bankInd = bank.index;
  if (block[0] < 1 || block[1] < 1 || !PlanTiles(params, bank.size)) {
    return std::string(name) + ": TileSetup fails.";
  }
  SetOperation(record, type, params);
  return {};
}

Failure PlanDepth(const Job& job, CommandRecord& record, int32_t blockSize, bool isDepthToSpace,
                  const char* name) {
  const Shape input = job.GetInput();
  const auto& bank = job.memory.GetSmaller();

  DepthNSpaceParams params;
  params.input = GetDims3(input);
  params.output = GetDims3(job.GetOutput());
  params.blockSize = blockSize;
  params.batch = input[0];
  params.opType = isDepthToSpace;
  params.bankInd = bank.index;
  if (blockSize < 1 || !PlanTiles(params, bank.size)) {
    return std::string(name) + ": TileSetup fails.";
  }
  SetOperation(record, OpType::DEPTHNSPACE, params);
  return {};
}

}  // namespace

Failure PlanBatchToSpace(const Job& job, CommandRecord& record) {
  BatchNSpaceParams params;
  params.opType = 1;
  return PlanBatch(job, record, params, OpType::BATCH2SPACE, "BatchToSpace");
}

Failure PlanSpaceToBatch(const Job& job, CommandRecord& record) {
  const auto padding = GetConstantValues<int32_t>(job.layer.GetInput(2));
  if (padding.size() != 4) return "SpaceToBatch: Padding should be non-null.";
  BatchNSpaceParams params;
  FieldCheck fit;
  for (const size_t i : {0, 1}) {  // columns, rows
    params.input_pad_low[i] = fit(padding[2 - 2 * i]);
    params.input_pad_high[i] = fit(padding[3 - 2 * i]);
  }
  if (!fit.ok) return "SpaceToBatch: TileSetup fails.";
  return PlanBatch(job, record, params, OpType::SPACE2BATCH, "SpaceToBatch");
}

Failure PlanDepthToSpace(const Job& job, CommandRecord& record) {
  const auto& layer = static_cast<const DepthToSpaceLayer&>(job.layer);
  return PlanDepth(job, record, layer.blockSize, true, "DepthToSpace");
}

Failure PlanSpaceToDepth(const Job& job, CommandRecord& record) {
  const auto& layer = static_cast<const SpaceToDepthLayer&>(job.layer);
  return PlanDepth(job, record, layer.blockSize, false, "SpaceToDepth");
}

}  // namespace quiren::vpu
