#include "proprietary/backends/vpu/engines/Engine.h"
#include "proprietary/backends/vpu/engines/PlanTiles.h"

// Layers that rearrange blocks of pixels. For example, with blocks of 2x2 pixels, a
// SpaceToBatchLayer turns an image of 8x8 pixels into four images of 4x4 pixels. A
// SpaceToDepthLayer turns it into one image of 4x4 pixels, which has four times as many channels.
// BatchToSpaceLayer and DepthToSpaceLayer do the opposite.

namespace quiren::vpu {

using namespace qir;

namespace {

enum Operand : uint32_t { kImage, kBlockSize, kPaddings };

// The values of the field `opType` of BatchNSpaceParams and DepthNSpaceParams. kFromSpace stands
// for a SpaceToBatchLayer or a SpaceToDepthLayer. kToSpace stands for a BatchToSpaceLayer or a
// DepthToSpaceLayer.
enum BlockOperation : uint8_t { kFromSpace = 0, kToSpace = 1 };

// Writes the command for a BatchToSpaceLayer or a SpaceToBatchLayer into `record`. The caller has
// set the fields of `params` in which these layers differ: `opType` and the paddings. `name` begins
// the messages about failures.
Failure PlanBatchBlocks(const Job& job, CommandRecord& record, BatchNSpaceParams params,
                        OpType type, const char* name) {
  const Shape input = job.GetInput();
  const auto block = GetConstantValues<int32_t>(job.layer.GetInput(kBlockSize));
  if (block.size() != 2) return std::string(name) + ": Block size should be non-null.";
  const auto& bank = job.memory.GetSmallerBank();

  params.input = GetDims4(input);
  params.output = GetDims4(job.GetOutput());
  params.blockSizeH = block[0];
  params.blockSizeW = block[1];
  params.zeroPtInput = input.GetZeroPoint();
  params.bankInd = bank.index;

  // PlanTiles() divides by the extents of a block, so they are checked first.
  if (block[0] < 1 || block[1] < 1 || !PlanTiles(params, bank.size)) {
    return std::string(name) + ": TileSetup fails.";
  }
  SetOperation(record, type, params);
  return {};
}

// Writes the command for a DepthToSpaceLayer or a SpaceToDepthLayer into `record`. The first one
// turns the channels of each pixel into a block of pixels. The second one does the opposite. A
// block has `blockSize` rows and as many columns. `name` begins the messages about failures.
Failure PlanChannelBlocks(const Job& job, CommandRecord& record, int32_t blockSize,
                          BlockOperation operation, const char* name) {
  const Shape input = job.GetInput();
  const auto& bank = job.memory.GetSmallerBank();

  DepthNSpaceParams params;
  params.input = GetDims3(input);
  params.output = GetDims3(job.GetOutput());
  params.blockSize = blockSize;
  params.batch = input[0];
  params.opType = operation;
  params.bankInd = bank.index;

  // PlanTiles() divides by `blockSize`, so it is checked first.
  if (blockSize < 1 || !PlanTiles(params, bank.size)) {
    return std::string(name) + ": TileSetup fails.";
  }
  SetOperation(record, OpType::DEPTHNSPACE, params);
  return {};
}

}  // namespace

Failure PlanBatchToSpace(const Job& job, CommandRecord& record) {
  BatchNSpaceParams params;
  params.opType = kToSpace;
  return PlanBatchBlocks(job, record, params, OpType::BATCH2SPACE, "BatchToSpace");
}

// Writes the command for a SpaceToBatchLayer into `record`. The layer can first add rows and
// columns around the image. Returns a message if this fails, for example because no tile fits into
// the DSP's memory.
Failure PlanSpaceToBatch(const Job& job, CommandRecord& record) {
  enum Padding { kRowsBefore, kRowsAfter, kColumnsBefore, kColumnsAfter, kPaddingValues };
  const auto padding = GetConstantValues<int32_t>(job.layer.GetInput(kPaddings));
  if (padding.size() != kPaddingValues) return "SpaceToBatch: Padding should be non-null.";

  BatchNSpaceParams params;
  params.opType = kFromSpace;  // from space to batch, not back

  // In the record, index 0 stands for the columns, and index 1 for the rows.
  CheckedNarrowing narrow;
  params.input_pad_low[0] = narrow(padding[kColumnsBefore]);
  params.input_pad_high[0] = narrow(padding[kColumnsAfter]);
  params.input_pad_low[1] = narrow(padding[kRowsBefore]);
  params.input_pad_high[1] = narrow(padding[kRowsAfter]);
  if (!narrow.allFit) return "SpaceToBatch: TileSetup fails.";

  // Adds the extents, the block size and the tiles to `params`, and writes the command.
  return PlanBatchBlocks(job, record, params, OpType::SPACE2BATCH, "SpaceToBatch");
}

Failure PlanDepthToSpace(const Job& job, CommandRecord& record) {
  const auto& layer = static_cast<const DepthToSpaceLayer&>(job.layer);
  return PlanChannelBlocks(job, record, layer.blockSize, kToSpace, "DepthToSpace");
}

Failure PlanSpaceToDepth(const Job& job, CommandRecord& record) {
  const auto& layer = static_cast<const SpaceToDepthLayer&>(job.layer);
  return PlanChannelBlocks(job, record, layer.blockSize, kFromSpace, "SpaceToDepth");
}

}  // namespace quiren::vpu
