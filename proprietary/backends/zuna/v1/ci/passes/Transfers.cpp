#include <functional>
#include <utility>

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
// Rounds `channels` up to 4, or to a multiple of 16 if there are more than 4. GetBytesOfOnePass and
// GetFilterBytes assume that each pixel has room for this many channels.
uint32_t RoundChannels(uint32_t channels) { return AlignTo(channels, channels <= 4 ? 4 : 16); }

// `iTile` is the size of a tile, but tiles at the edges of the input can be smaller. Returns how
// many pixels these smaller tiles lack in total. For example, a tile of 10 x 8 pixels lacks 20 if
// `iTile` has 10 x 10 pixels.
uint64_t CountPaddedPixels(const tile::TileEncodeConfig& tiles) {
  const uint64_t columnsOfTiles = uint64_t{tiles.tileCount.w} * tiles.iTile.w;
  const uint64_t rowsOfTiles = uint64_t{tiles.tileCount.h} * tiles.iTile.h;
  const NNPadding& edge = tiles.iModifier;
  const uint64_t paddedRows = edge.top + edge.bottom, paddedColumns = edge.left + edge.right;
  return columnsOfTiles * paddedRows + paddedColumns * (rowsOfTiles - paddedRows);
}

// Returns how many bytes a command reads if it goes once over all rows and columns of its input,
// tile by tile. Tiles overlap where their windows do, so some pixels count several times.
uint64_t GetBytesOfOnePass(const CommandInfo& command) {
  const tile::TileEncodeConfig& tiles = command.tiling->current();
  const TileSize& tile = tiles.iTile;  // what a tile reads of the input
  const uint32_t elementBytes = GetElementByteSize(command.layer->GetInput(0)->shape.type);
  const uint64_t tileBytes = uint64_t{tile.h} * tile.w * elementBytes * RoundChannels(tile.c);
  const uint64_t paddingBytes =
      CountPaddedPixels(tiles) * GetElementByteSize(command.input().tensor->shape.type) * tile.c;
  return uint64_t{tiles.tileCount.w} * tiles.tileCount.h * tileBytes - paddingBytes;
}

// Returns whether tiles in this order are computed channel by channel: all tiles along the rows and
// columns come before the next one along the channels.
bool AreChannelsOuterLoop(TileWalkMode order) {
  return order == TileWalkMode::XYBC || order == TileWalkMode::YXBC;  // the innermost axis is first
}

// All tiles together have `bytes` bytes, but the last tile along the channels can reach beyond the
// last channel of the input. Returns `bytes` without the share of these additional channels: three
// quarters of it, for example, if the tiles have 64 channels and the input has 48.
uint64_t LeaveOutPaddedChannels(uint64_t bytes, const CommandInfo& command) {
  const tile::TileEncodeConfig& tiles = command.tiling->current();
  const double channelsOfTiles = double(tiles.iTile.c) * tiles.tileCount.c;
  return static_cast<double>(bytes) * GetChannels(*command.input().tensor) / channelsOfTiles;
}

// Returns how many times GetTiledBytes counts the rows and columns of the input if the tiles are
// computed channel by channel: once for each tile along the channels. But if the input isn't cut
// along rows or columns, GetTiledBytes counts them only once in total.
uint32_t CountPasses(const TileSize& tileCount) {
  const bool hasAllPixelsInOneTile = tileCount.w == 1 && tileCount.h == 1;
  return hasAllPixelsInOneTile ? 1 : tileCount.c;
}

// Estimates how many bytes a convolution or a pool reads of its input, tile by tile.
uint64_t GetTiledBytes(const CommandInfo& command) {
  const tile::TileEncodeConfig& tiles = command.tiling->current();
  const uint64_t bytesOfOnePass = GetBytesOfOnePass(command);  // over all rows and columns
  if (!AreChannelsOuterLoop(tiles.tileWalkMode)) return bytesOfOnePass;

  // The command can go over all rows and columns again for each tile along the channels.
  const uint64_t bytes = bytesOfOnePass * CountPasses(tiles.tileCount);
  // The last tile can reach beyond the last channel of the input. The estimate only includes these
  // additional channels for convolutions.
  const bool isConvolution = qir::FindLayer<qir::ConvolutionBase>(*command.layer);
  return isConvolution ? bytes : LeaveOutPaddedChannels(bytes, command);
}

// Estimates how many bytes the command reads of its first input.
uint64_t GetInputBytes(const CommandInfo& command) {
  const qir::Layer& layer = *command.layer;
  const bool hasWindows =
      qir::FindLayer<qir::ConvolutionBase>(layer) || qir::FindLayer<qir::Pool2DBase>(layer);
  const bool isReadInTiles = command.tiling->current().actWorkMode == tile::kNextTileBeside;
  return hasWindows && isReadInTiles ? GetTiledBytes(command) : GetBytes(command.inputShape);
}

// Estimates how many bytes a command reads of a filter that isn't constant. If the filter has four
// axes, the estimate leaves out the first extent, which is normally the number of outputs. So it
// only counts the weights of a single output.
uint64_t GetFilterBytes(const qir::Shape& shape) {
  using qir::Dimensions;
  const Dimensions filter = qir::NormalizeTo4D(shape);
  return uint64_t{RoundChannels(filter[Dimensions::C])} * filter[Dimensions::H] *
         filter[Dimensions::W] * GetElementByteSize(shape.type);
}

// Estimates how many bytes the command writes: the size of its result, or four times this size if
// the result has a single channel.
uint64_t GetOutputBytes(const CommandInfo& command) {
  const uint64_t bytes = GetBytes(command.outputShape);
  return command.outputShape.c == 1 ? 4 * bytes : bytes;
}

// Appends the ids of the tensors that the command reads from memory to `ids`. Leaves out tensors
// that no layer has computed, such as constants.
void AppendTensorsReadFromMemory(const CommandInfo& command, std::vector<uint64_t>& ids) {
  const auto add = [&](const TensorView& view) {
    if (view && view.tensor->GetProducer()) ids.push_back(view.tensor->GetId());
  };
  // The second of two fused commands gets its input from the first one, without memory.
  if (!command.isFusedWithPrevious) add(command.input());
  add(command.second());
  add(command.weight());
}

// Returns the tensors that the commands write to memory, with their sizes.
dla::ObjectDeclTable ListWrittenTensors(const CommandInfoList& commands) {
  dla::ObjectDeclTable tensors;
  for (const CommandInfo& command : commands) {
    if (command.isFusedWithNext) continue;  // hands its result on without memory
    const qir::Tensor& result = *command.output().tensor;
    tensors.Add(result, commands.GetByteSize(result));
  }
  return tensors;
}

// Returns which tensors each command reads from memory and writes to memory, in the order in which
// the commands run. Two fused commands count as one: it reads all tensors that the first or the
// second command reads from memory, and writes the result of the second command.
OrderGraph ListMemoryAccesses(const CommandInfoList& commands) {
  OrderGraph schedule;
  schedule.AddSequence();
  std::vector<uint64_t> inputs;
  for (const CommandInfo& command : commands) {
    AppendTensorsReadFromMemory(command, inputs);
    if (command.isFusedWithNext) continue;  // the next command completes the pair

    OrderGraph::Command& scheduled = schedule.AppendInSequence();
    scheduled.inputs = std::exchange(inputs, {});
    scheduled.outputs = {command.output().tensor->GetId()};
  }
  return schedule;
}

// Sets `isOnChip` for the tensors that the commands use: to true if the allocator has put the
// tensor into L1 or L2, the memory on the chip, and to false if it has put the tensor elsewhere.
// Changes nothing for tensors that the allocator hasn't placed.
void SetIsOnChip(CommandInfoList& commands, const compiler::AllocationResult& result) {
  for (CommandInfo& command : commands) {
    for (TensorView& view : command.views) {
      if (!view) continue;  // the command has no such operand
      const auto object = result.objects.find(view.tensor->GetId());
      if (object == result.objects.end()) continue;
      const dla::MemoryAffinity memory = result.buffers[object->second.bufferId].memoryAffinity;
      view.isOnChip = memory == dla::MemoryAffinity::kL1 || memory == dla::MemoryAffinity::kL2;
    }
  }
}

}  // namespace

// Estimates how many bytes of each tensor all commands together read and write. The allocator puts
// tensors into fast memory by these numbers.
bool CalculateTensorTransfer(CommandInfoList& commands, PassContext& context) {
  context.transfers.clear();
  const auto getTransfer = [&](const TensorView& view) -> TensorTransfer& {
    return context.transfers[view.tensor->GetId()];
  };

  for (const CommandInfo& command : commands) {
    // Two fused commands hand their common tensor on without memory.
    if (!command.isFusedWithPrevious) getTransfer(command.input()).read += GetInputBytes(command);
    // The second operand counts as if it were as large as the first one.
    if (command.second()) getTransfer(command.second()).read += GetBytes(command.inputShape);
    if (command.weight()) {
      getTransfer(command.weight()).read += GetFilterBytes(command.weight().tensor->shape);
    }
    if (!command.isFusedWithNext) getTransfer(command.output()).written += GetOutputBytes(command);
  }
  return true;
}

// Finds out which tensors will probably lie in memory on the chip, since the best tiles of a
// command depend on that. This runs the same allocator that places the tensors later.
bool BufferMappingDrill(CommandInfoList& commands, PassContext& context) {
  if (context.options.l1Size == 0) return true;  // without L1, assume that none do
  const dla::ObjectDeclTable tensors = ListWrittenTensors(commands);
  const OrderGraph schedule = ListMemoryAccesses(commands);

  // `cost` estimates how long the commands take to read and write the tensors at the places that
  // the allocator proposes. The allocator only uses it for interval colouring.
  const compiler::CostFunction cost =
      std::bind_front(GetMemoryCost, std::cref(context.transfers), std::cref(context.options));
  const auto allocator = compiler::CreateBufferMapping(
      {.options = context.options, .objects = tensors, .schedule = schedule, .cost = cost});
  SetIsOnChip(commands, allocator->Allocate());
  return true;
}

// Returns how long it takes to move the objects in and out of the places that an allocator proposes
// for them, multiplied by `penalty`. The allocator compares its proposals by that.
double GetMemoryCost(const TensorTransferMap& transfers, const CompilerOptions& options,
                     std::span<const compiler::ProposedObject> proposed, uint32_t penalty) {
  double time = 0;
  for (const compiler::ProposedObject& object : proposed) {
    const auto transfer = transfers.find(object.id);
    if (transfer == transfers.end()) continue;
    const double bytes = transfer->second.read + transfer->second.written;
    time += bytes / std::max(1u, object.inL1 ? options.l1Bandwidth : options.zunaBandwidth);
  }
  return time * penalty;
}

}  // namespace quiren::zuna::V1_X::ci
