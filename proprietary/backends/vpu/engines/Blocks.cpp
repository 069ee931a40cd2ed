#include "proprietary/backends/vpu/engines/Engine.h"
#include "proprietary/backends/vpu/engines/PlanTiles.h"

// Layers that move blocks of pixels: from columns and rows to the batch or to the channels, or
// back.

namespace quiren::vpu {

using namespace qir;

namespace {

enum Operand : uint32_t { kImage, kBlockSize, kPaddings };

// Plans a layer that moves blocks to the batch or back. `name` is the layer's name in messages.
Failure PlanBatchBlocks(const Job& job, CommandRecord& record, BatchNSpaceParams params,
                        OpType type, const char* name) {
  const Shape input = job.GetInput();
  const auto block = GetConstantValues<int32_t>(job.layer.GetInput(kBlockSize));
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

// Plans a layer that moves blocks to the channels or back.
Failure PlanChannelBlocks(const Job& job, CommandRecord& record, int32_t blockSize,
                          bool isDepthToSpace, const char* name) {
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
  params.opType = 1;  // 0 for SpaceToBatchLayer
  return PlanBatchBlocks(job, record, params, OpType::BATCH2SPACE, "BatchToSpace");
}

Failure PlanSpaceToBatch(const Job& job, CommandRecord& record) {
  // The numbers of rows to add before and after the image, then those of columns.
  const auto padding = GetConstantValues<int32_t>(job.layer.GetInput(kPaddings));
  if (padding.size() != 4) return "SpaceToBatch: Padding should be non-null.";
  BatchNSpaceParams params;
  FieldCheck toField;
  params.input_pad_low[0] = toField(padding[2]);
  params.input_pad_high[0] = toField(padding[3]);
  params.input_pad_low[1] = toField(padding[0]);
  params.input_pad_high[1] = toField(padding[1]);
  if (!toField.ok) return "SpaceToBatch: TileSetup fails.";
  return PlanBatchBlocks(job, record, params, OpType::SPACE2BATCH, "SpaceToBatch");
}

Failure PlanDepthToSpace(const Job& job, CommandRecord& record) {
  const auto& layer = static_cast<const DepthToSpaceLayer&>(job.layer);
  return PlanChannelBlocks(job, record, layer.blockSize, /*isDepthToSpace=*/true, "DepthToSpace");
}

Failure PlanSpaceToDepth(const Job& job, CommandRecord& record) {
  const auto& layer = static_cast<const SpaceToDepthLayer&>(job.layer);
  return PlanChannelBlocks(job, record, layer.blockSize, /*isDepthToSpace=*/false, "SpaceToDepth");
}

}  // namespace quiren::vpu
