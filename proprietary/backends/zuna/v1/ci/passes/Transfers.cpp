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
// Rounds up the channels of a pixel, or of a tap of a filter, as the estimates below count them. In
// memory, a pixel with few channels can also have room for 16 of them, or for only one.
uint32_t RoundChannels(uint32_t channels) { return AlignTo(channels, channels <= 4 ? 4 : 16); }

// Returns how many pixels of all tiles together are padding, which isn't read. Only the outer tiles
// reach into it.
uint64_t CountPaddedPixels(const tile::TileEncodeConfig& tiles) {
  const uint64_t columnsOfTiles = uint64_t{tiles.tileCount.w} * tiles.iTile.w;
  const uint64_t rowsOfTiles = uint64_t{tiles.tileCount.h} * tiles.iTile.h;
  const NNPadding& edge = tiles.iModifier;
  const uint64_t paddedRows = edge.top + edge.bottom, paddedColumns = edge.left + edge.right;
  return columnsOfTiles * paddedRows + paddedColumns * (rowsOfTiles - paddedRows);
}

// Returns how many bytes a convolution or a pool reads of its input, which it reads tile by tile.
// This can be more than the size of the input: tiles overlap where their windows do, and can be
// read again for other channels of the result. The number helps to decide which tensors should lie
// in fast memory.
uint64_t GetTiledBytes(const CommandInfo& command) {
  const tile::TileEncodeConfig& tiles = command.tiling->current();
  const TileSize& tile = tiles.iTile;
  const qir::Tensor& input = *command.input().tensor;
  const uint64_t channels = GetChannels(input);

  // The bytes of all rows and columns, if each tile is read once and without its padding.
  const uint32_t elementBytes = GetElementByteSize(command.layer->GetInput(0)->shape.type);
  const uint64_t tileBytes = uint64_t{tile.h} * tile.w * elementBytes * RoundChannels(tile.c);
  const uint64_t paddingBytes = CountPaddedPixels(tiles) * GetElementByteSize(input.shape.type) *
                                (tile.c != 0 ? tile.c : channels);
  const uint64_t tilesXY = uint64_t{tiles.tileCount.w} * tiles.tileCount.h;
  const uint64_t tilesC = tiles.tileCount.c;
  const uint64_t bytesOnce = tilesXY * tileBytes - paddingBytes;

  // Tiles are computed in several orders. If the channels are the outer loop, the input is read
  // again for each tile along the channels, unless all rows and columns are in one tile. Otherwise
  // it is read once.
  if (tiles.tileWalkMode >= TileWalkMode::BCXY) return bytesOnce;
  const uint64_t allBytes = tilesXY == 1 ? bytesOnce : bytesOnce * tilesC;
  if (qir::FindLayer<qir::ConvolutionBase>(*command.layer)) return allBytes;
  // The tiles of a pool read different channels, and the last ones can have fewer than the others.
  return static_cast<double>(allBytes) * channels / (double(tile.c) * tilesC);
}

// Returns the bytes that the command reads of its first input.
uint64_t GetInputBytes(const CommandInfo& command) {
  const qir::Layer& layer = *command.layer;
  const bool hasWindows =
      qir::FindLayer<qir::ConvolutionBase>(layer) || qir::FindLayer<qir::Pool2DBase>(layer);
  const bool isReadInTiles = command.tiling->current().actWorkMode == tile::kNextTileBeside;
  return hasWindows && isReadInTiles ? GetTiledBytes(command) : GetBytes(command.inputShape);
}

// Returns the bytes of a filter that the network computes.
uint64_t GetFilterBytes(const qir::Shape& shape) {
  using qir::Dimensions;
  const Dimensions filter = qir::NormalizeTo4D(shape);
  return uint64_t{RoundChannels(filter[Dimensions::C])} * filter[Dimensions::H] *
         filter[Dimensions::W] * GetElementByteSize(shape.type);
}

// Returns which tensors each command reads and writes, in the order of the commands, and adds the
// results of the commands to `objects`, with their sizes. An allocator places tensors by that. Two
// fused commands count as one, since they hand their common tensor on without memory.
OrderGraph DescribeTensorUses(const CommandInfoList& commands, dla::ObjectDeclTable& objects) {
  OrderGraph schedule;
  schedule.AddSequence();
  std::vector<uint64_t> read;  // ids of tensors
  for (const CommandInfo& command : commands) {
    // Collect what the command reads, or both fused ones: only tensors that a layer has computed.
    if (!command.isFusedWithPrevious) read.clear();
    for (const TensorView& view : command.views) {
      if (&view == &command.output() || !view || !view.tensor->GetProducer()) continue;
      if (&view == &command.input() && command.isFusedWithPrevious) continue;
      read.push_back(view.tensor->GetId());
    }

    // The first of two fused commands writes nothing to memory.
    if (command.isFusedWithNext) continue;
    const qir::Tensor& result = *command.output().tensor;
    objects.Add(result, commands.GetByteSize(result));
    OrderGraph::Command& scheduled = schedule.AppendInSequence();
    scheduled.inputs = read;
    scheduled.outputs = {result.GetId()};
  }
  return schedule;
}

}  // namespace

// Calculates how many bytes of each tensor all commands together read and write. The allocator puts
// tensors into fast memory by these numbers. Two fused commands run as one, and hand their common
// tensor on without memory, so its bytes don't count.
bool CalculateTensorTransfer(CommandInfoList& commands, PassContext& context) {
  context.transfers.clear();
  const auto getTransfer = [&](const TensorView& view) -> TensorTransfer& {
    return context.transfers[view.tensor->GetId()];
  };

  for (const CommandInfo& command : commands) {
    // What the command reads: its input, a second operand, and a filter that the network computes.
    if (!command.isFusedWithPrevious) getTransfer(command.input()).read += GetInputBytes(command);
    if (command.second()) getTransfer(command.second()).read += GetBytes(command.inputShape);
    if (command.weight()) {
      getTransfer(command.weight()).read += GetFilterBytes(command.weight().tensor->shape);
    }

    // What it writes to memory.
    if (command.isFusedWithNext) continue;
    // The bytes of a result with a single channel count four times.
    const uint64_t bytes = GetBytes(command.outputShape);
    getTransfer(command.output()).written += command.outputShape.c == 1 ? 4 * bytes : bytes;
  }
  return true;
}

// Finds out which tensors will probably lie in memory on the chip, since the best tiles of a
// command depend on that. This runs the same allocator that places the tensors later, and sets
// TensorView::isOnChip.
bool BufferMappingDrill(CommandInfoList& commands, PassContext& context) {
  if (context.options.l1Size == 0) return true;  // accelerators share no fast memory

  // Describe the tensors, the order in which commands use them, and how long it takes to move them
  // in and out of the memory that the allocator proposes.
  dla::ObjectDeclTable objects;
  const OrderGraph schedule = DescribeTensorUses(commands, objects);
  const compiler::CostFunction cost = [&](std::span<const compiler::ProposedObject> proposed,
                                          uint32_t weight) {
    return GetMemoryCost(context.transfers, context.options, proposed, weight);
  };
  const auto mapping = compiler::CreateBufferMapping(
      {.options = context.options, .objects = objects, .schedule = schedule, .cost = cost});
  const compiler::AllocationResult result = mapping->Allocate();

  // Note for each tensor that a command uses whether its buffer lies on the chip: in L1 or L2.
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

// Returns how long it takes to move the objects in and out of the places that an allocator proposes
// for them, multiplied by `weight`. The allocator compares its proposals by that.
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
