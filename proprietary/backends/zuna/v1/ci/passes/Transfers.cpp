#include "common/Arithmetic.h"
#include "compiler/allocator/BufferMapping.h"
#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/v1/ci/passes/CommandPasses.h"
#include "proprietary/backends/zuna/v1/ci/passes/Views.h"

namespace quiren::zuna::V1_X::ci {
namespace {

uint64_t GetBytes(const CIShape& shape) {
  return uint64_t{shape.n} * shape.h * shape.w * shape.c * GetElementByteSize(shape.type);
}
uint32_t RoundChannels(uint32_t channels) { return AlignTo(channels, channels <= 4 ? 4 : 16); }

// Of what the tiles of a convolution or a pool read: neighbours overlap, and what lies in the
// padding isn't read.
uint64_t GetTiledBytes(const CommandInfo& command) {
  const tile::TileEncodeConfig& tiles = command.tiling->current();
  const uint32_t size = GetElementByteSize(command.layer->GetInput(0)->shape.type);
  const uint64_t x = tiles.tileCount.w, y = tiles.tileCount.h, c = tiles.tileCount.c;
  const uint64_t width = tiles.iTile.w, height = tiles.iTile.h;
  const uint64_t tile = height * width * size * RoundChannels(tiles.iTile.c);

  // Only the outer tiles reach into the padding.
  const NNPadding& edge = tiles.iModifier;
  const uint64_t rows = edge.top + edge.bottom, columns = edge.left + edge.right;
  const uint64_t channels = GetChannels(*command.input().tensor);
  const uint64_t padding = (x * width * rows + columns * (y * height - rows)) *
                           GetElementByteSize(command.input().tensor->shape.type) *
                           (tiles.iTile.c ? tiles.iTile.c : channels);

  if (tiles.tileWalkMode >= TileWalkMode::BCXY) return x * y * tile - padding;
  const uint64_t all = x * y == 1 ? tile - padding : (x * y * tile - padding) * c;
  if (qir::FindLayer<qir::ConvolutionBase>(*command.layer)) return all;
  return static_cast<double>(all) * channels / (double(tiles.iTile.c) * c);
}

uint64_t GetInputBytes(const CommandInfo& command) {
  const qir::Layer& layer = *command.layer;
  const bool hasWindows =
      qir::FindLayer<qir::ConvolutionBase>(layer) || qir::FindLayer<qir::Pool2DBase>(layer);
  if (!hasWindows || command.tiling->current().actWorkMode != 1)
    return GetBytes(command.inputShape);
  return GetTiledBytes(command);
}

}  // namespace

bool CalculateTensorTransfer(CommandInfoList& commands, PassContext& context) {
  context.transfers.clear();
  const auto at = [&](const TensorView& view) -> TensorTransfer& {
    return context.transfers[view.tensor->GetId()];
  };
  for (const CommandInfo& command : commands) {
    if (!command.isFusedWithPrevious) at(command.input()).read += GetInputBytes(command);
    if (command.second()) at(command.second()).read += GetBytes(command.inputShape);
    if (command.weight()) {
      const qir::Dimensions filter = qir::NormalizeTo4D(command.weight().tensor->shape);
      at(command.weight()).read += uint64_t{RoundChannels(filter[3])} * filter[1] * filter[2] *
                                   GetElementByteSize(command.weight().tensor->shape.type);
    }
    if (command.isFusedWithNext) continue;
    // Single channels are written one by one.
    const uint64_t bytes = GetBytes(command.outputShape);
    at(command.output()).written += command.outputShape.c == 1 ? 4 * bytes : bytes;
  }
  return true;
}

// Places the tensors once as a trial: which tiles are the best depends on it.
bool BufferMappingDrill(CommandInfoList& commands, PassContext& context) {
  if (context.options.l1Size == 0) return true;
  dla::ObjectDeclTable objects;
  OrderGraph schedule;
  schedule.AddSequence();
  std::vector<uint64_t> read;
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
      const dla::MemoryAffinity place = result.buffers[object->second.bufferId].memoryAffinity;
      view.isOnChip = place == dla::MemoryAffinity::kL1 || place == dla::MemoryAffinity::kL2;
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
