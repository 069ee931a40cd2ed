#include "common/Arithmetic.h"
#include "compiler/allocator/BufferMapping.h"
#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/v1/ci/passes/CommandPasses.h"
#include "proprietary/backends/zuna/v1/ci/passes/Views.h"

// How many bytes the commands move, and where their tensors will probably lie.

namespace quiren::zuna::V1_X::ci {
namespace {

uint64_t GetBytes(const CIShape& shape) {
  return uint64_t{shape.n} * shape.h * shape.w * shape.c * GetElementByteSize(shape.type);
}
// Returns the channels that a pixel has room for in memory.
uint32_t RoundChannels(uint32_t channels) { return AlignTo(channels, channels <= 4 ? 4 : 16); }

// Returns the bytes that all tiles of a convolution or a pool together read of the input. Tiles
// overlap where their windows do, and padding isn't read.
uint64_t GetTiledBytes(const CommandInfo& command) {
  const tile::TileEncodeConfig& tiles = command.tiling->current();
  const uint32_t size = GetElementByteSize(command.layer->GetInput(0)->shape.type);
  const uint64_t tilesX = tiles.tileCount.w, tilesY = tiles.tileCount.h;
  const uint64_t tilesC = tiles.tileCount.c;
  const uint64_t width = tiles.iTile.w, height = tiles.iTile.h;
  const uint64_t tileBytes = height * width * size * RoundChannels(tiles.iTile.c);

  // Only the outer tiles reach into the padding.
  const NNPadding& edge = tiles.iModifier;
  const uint64_t paddedRows = edge.top + edge.bottom, paddedColumns = edge.left + edge.right;
  const uint64_t paddedPixels =
      tilesX * width * paddedRows + paddedColumns * (tilesY * height - paddedRows);
  const uint64_t channels = GetChannels(*command.input().tensor);
  const uint64_t paddingBytes = paddedPixels *
                                GetElementByteSize(command.input().tensor->shape.type) *
                                (tiles.iTile.c ? tiles.iTile.c : channels);

  // If the channels are the outer loop, the input is read again for each tile along the channels,
  // unless all rows and columns are in one tile.
  const uint64_t bytesOnce = tilesX * tilesY * tileBytes - paddingBytes;
  if (tiles.tileWalkMode >= TileWalkMode::BCXY) return bytesOnce;
  const uint64_t allBytes = tilesX * tilesY == 1 ? bytesOnce : bytesOnce * tilesC;
  if (qir::FindLayer<qir::ConvolutionBase>(*command.layer)) return allBytes;
  // The tiles of a pool read different channels, and the last ones can have fewer than the others.
  return static_cast<double>(allBytes) * channels / (double(tiles.iTile.c) * tilesC);
}

// Returns the bytes that the command reads of its first input.
uint64_t GetInputBytes(const CommandInfo& command) {
  const qir::Layer& layer = *command.layer;
  const bool hasWindows =
      qir::FindLayer<qir::ConvolutionBase>(layer) || qir::FindLayer<qir::Pool2DBase>(layer);
  const bool isReadInTiles = command.tiling->current().actWorkMode == tile::kNextTileBeside;
  return hasWindows && isReadInTiles ? GetTiledBytes(command) : GetBytes(command.inputShape);
}

}  // namespace

// Calculates how many bytes of each tensor the commands read and write. Fused commands hand their
// common tensor on without memory.
bool CalculateTensorTransfer(CommandInfoList& commands, PassContext& context) {
  context.transfers.clear();
  const auto getTransfer = [&](const TensorView& view) -> TensorTransfer& {
    return context.transfers[view.tensor->GetId()];
  };
  for (const CommandInfo& command : commands) {
    if (!command.isFusedWithPrevious) getTransfer(command.input()).read += GetInputBytes(command);
    if (command.second()) getTransfer(command.second()).read += GetBytes(command.inputShape);
    if (command.weight()) {
      const qir::Shape& shape = command.weight().tensor->shape;
      const qir::Dimensions filter = qir::NormalizeTo4D(shape);
      getTransfer(command.weight()).read += uint64_t{RoundChannels(filter[3])} * filter[1] *
                                            filter[2] * GetElementByteSize(shape.type);
    }
    if (command.isFusedWithNext) continue;
    // The elements of a single channel are written one by one. That counts as four times the bytes.
    const uint64_t bytes = GetBytes(command.outputShape);
    getTransfer(command.output()).written += command.outputShape.c == 1 ? 4 * bytes : bytes;
  }
  return true;
}

// Finds out which tensors will probably lie in memory on the chip, for PostTiling. This runs the
// same allocator that places the tensors later, and sets TensorView::isOnChip.
bool BufferMappingDrill(CommandInfoList& commands, PassContext& context) {
  if (context.options.l1Size == 0) return true;

  // Describe what each command reads and writes. Two fused commands count as one.
  dla::ObjectDeclTable objects;
  OrderGraph schedule;
  schedule.AddSequence();
  std::vector<uint64_t> read;  // ids of tensors
  for (const CommandInfo& command : commands) {
    if (!command.isFusedWithPrevious) read.clear();
    for (const TensorView& view : command.views) {
      if (&view == &command.output() || !view || !view.tensor->GetProducer()) continue;
      if (&view == &command.input() && command.isFusedWithPrevious) continue;
      read.push_back(view.tensor->GetId());
    }
    if (command.isFusedWithNext) continue;
    const qir::Tensor& result = *command.output().tensor;
    objects.Add(result, commands.GetByteSize(result));
    OrderGraph::Step& step = schedule.AppendInSequence();
    step.inputs = read;
    step.outputs = {result.GetId()};
  }

  const compiler::CostFunction cost = [&](std::span<const compiler::ProposedObject> proposed,
                                          uint32_t weight) {
    return GetMemoryCost(context.transfers, context.options, proposed, weight);
  };
  const auto mapping = compiler::CreateBufferMapping(
      {.options = context.options, .objects = objects, .schedule = schedule, .cost = cost});
  const compiler::AllocationResult result = mapping->Allocate();

  for (CommandInfo& command : commands) {
    for (TensorView& view : command.views) {
      const auto object = view ? result.objects.find(view.tensor->GetId()) : result.objects.end();
      if (object == result.objects.end()) continue;
      const dla::MemoryAffinity memory = result.buffers[object->second.bufferId].memoryAffinity;
      view.isOnChip = memory == dla::MemoryAffinity::kL1 || memory == dla::MemoryAffinity::kL2;
    }
  }
  return true;
}

double GetMemoryCost(const TensorTransferMap& transfers, const CompilerOptions& options,
                     std::span<const compiler::ProposedObject> proposed, uint32_t weight) {
  double time = 0;
  for (const compiler::ProposedObject& object : proposed) {
    const auto transfer = transfers.find(object.id);
    if (transfer == transfers.end()) continue;
    const double bytes = transfer->second.read + transfer->second.written;
    time += bytes / std::max(1u, object.inL1 ? options.l1Bandwidth : options.zunaBandwidth);
  }
  return time * weight;
}

}  // namespace quiren::zuna::V1_X::ci
