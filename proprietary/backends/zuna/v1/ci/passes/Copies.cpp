#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/Transpose.h"
#include "proprietary/backends/zuna/v1/ci/passes/CommandPasses.h"
#include "proprietary/backends/zuna/v1/ci/passes/Views.h"

// Copies that disappear: their readers read the source, or their writer writes the destination.

namespace quiren::zuna::V1_X::ci {
namespace {

// Whether a layer can begin to read anywhere in a tensor, and take steps.
bool CanReadWindow(const qir::Layer& layer) {
  using namespace qir;  // NOLINT: thirty kinds
  if (const auto* transpose = layer.As<TransposeLayer>()) {
    return !(GetPermutationCode(*transpose).value_or(kSwapsRowsFirst) & kSwapsRowsFirst);
  }
  return layer
      .Is<ReLULayer, ReLU1Layer, ReLU6Layer, SigmoidLayer, TanhLayer, ClipLayer, PReluLayer,
          Conv2DLayer, DepthwiseConv2DLayer, TransposeConv2DLayer, TransposeConv2DVariant,
          ElementWiseAddLayer, ElementWiseMaxLayer, ElementWiseMinLayer, ElementWiseMulLayer,
          ElementWiseRSubLayer, ElementWiseSubLayer, ChannelWiseBase, AvgPool2DLayer, L2Pool2DLayer,
          MaxPool2DLayer, MinPool2DLayer, ResizeLayer, AbsLayer, NegLayer>();
}

// What begins to read within a unit of 16 bytes reads all of that. Whether the command can leave
// out so many channels again, and has room for them.
bool CanSkipChannels(const CommandInfo& reader, uint32_t count, const PassContext& context) {
  const qir::Layer& first = GetFirstLayer(*reader.layer);
  if (const auto* convolution = first.As<qir::ConvolutionBase>()) {
    // One that was widened would read past the end.
    if (reader.inputShape.c > GetChannels(*convolution->GetInput(0))) return false;
    // Depthwise filters need a gap for them, which computed ones don't have. Of 8 bits, others hold
    // pairs of channels.
    const bool canSkip =
        convolution->Is<qir::DepthwiseConv2DLayer>()
            ? GetDepthMultiplier(*convolution) == 1 && !convolution->HasDynamicWeight()
            : GetElementByteSize(reader.inputShape.type) != 1 || count % 2 == 0;
    if (!canSkip) return false;
  }
  auto info = tile::MakeTileLayerInfo(reader);
  if (!info) return false;
  info->input.c += count;
  if (WritesLeadingChannels(reader)) info->output.c += count;
  info->invalidC = count;
  return tile::CanTile(context.tiling, {*info}, {.skipPitches = true});
}

// Whether the reader of a load can read the load's source itself.
bool AcceptsWindow(const CommandInfo& reader, const CommandInfo& load, const PassContext& context) {
  const qir::Tensor* result = load.output().tensor;
  const bool isFirst = reader.input().tensor == result, isSecond = reader.second().tensor == result;
  const qir::Layer& first = GetFirstLayer(*reader.layer);
  const auto* operation = qir::FindLayer<qir::ElementWiseBase>(*reader.layer);
  // Factors for the channels are taken from the start of their tensor.
  if (isSecond && !operation) return false;
  if (!isFirst && reader.layer->Is<qir::CompositeLayer>() &&
      context.tiling.target == compiler::TargetId::ZUNA_1_5) {
    return false;
  }
  if (!CanReadWindow(isFirst ? first : *operation)) return false;

  const uint32_t channel = load.input().offset[3];
  if (channel == 0) return true;
  // Convolutions to a few channels begin with the first one.
  if (!WritesLeadingChannels(reader) && GetChannels(*first.GetOutput()) < 5) return false;
  if (isSecond || operation == &first) return channel % 16 == 0;  // these skip none
  const uint32_t size = GetElementByteSize(result->shape.type);
  const uint32_t leading = channel * size % 16 / size;
  return leading == 0 || CanSkipChannels(reader, leading, context);
}

bool IsRemovableLoad(const CommandInfoList& commands, const CommandInfo& command,
                     const PassContext& context) {
  const auto* load = command.layer->As<qir::LoadLayer>();
  if (!load || load->volatility) return false;
  const qir::Tensor& result = *command.output().tensor;
  if (result.IsGraphOutput() || !commands.WeightUsersOf(result).empty() ||
      commands.WritersOf(result).size() != 1) {  // it has many pictures
    return false;
  }
  return llvm::all_of(commands.ReadersOf(result), [&](const CommandInfo* reader) {
    return AcceptsWindow(*reader, command, context);
  });
}

// A reshape folds rows, and has no pitch for a part of them.
bool TakesReshapedParts(const qir::Layer& copy) {
  const auto* concat = copy.As<qir::ConcatLayer>();
  return concat && concat->axis != 1;
}

// Lets whoever writes the source of a copy write its destination, where that is possible. The
// copies are those of layers that put a tensor together from parts.
template <typename T>
bool EraseWrites(CommandInfoList& commands) {
  std::vector<CommandInfo*> found;
  for (CommandInfo& command : commands) {
    const auto* layer = command.layer->As<T>();
    if (!layer) continue;
    const qir::Tensor &source = *command.input().tensor, &result = *command.output().tensor;
    const qir::Layer* producer = source.GetProducer();
    if (!producer || !source.HasSingleUse() || !commands.WeightUsersOf(source).empty()) continue;
    if (GetChannelMode(commands, source) != GetChannelMode(commands, result)) continue;
    if (producer->Is<qir::ReshapeLayer>() && !TakesReshapedParts(*layer)) continue;
    if (llvm::any_of(commands.WritersOf(source),
                     [](const CommandInfo* writer) { return WritesExtraChannels(*writer); })) {
      continue;
    }
    found.push_back(&command);
  }
  for (CommandInfo* copy : found) {
    // Once copies before it are gone, a reshape may write its source.
    if (!TakesReshapedParts(*copy->layer) &&
        llvm::any_of(commands.WritersOf(*copy->input().tensor), [](const CommandInfo* writer) {
          return writer->reshapeShape.type != qir::DataType::Invalid;
        })) {
      continue;
    }
    for (CommandInfo* writer : commands.WritersOf(*copy->input().tensor).vec()) {
      RedirectOutput(commands, *writer, copy->output());
    }
    commands.Erase(*copy);
  }
  return true;
}

}  // namespace

bool LoadElimination(CommandInfoList& commands, PassContext& context) {
  std::vector<CommandInfo*> loads;
  for (CommandInfo& command : commands) {
    if (IsRemovableLoad(commands, command, context)) loads.push_back(&command);
  }
  for (CommandInfo* load : loads) {
    const TensorView& source = load->input();
    const qir::Tensor& result = *load->output().tensor;
    for (CommandInfo* reader : commands.ReadersOf(result).vec()) {
      RedirectInputs(commands, *reader, result, [&](TensorView& view) {
        view.tensor = source.tensor;
        view.offset = source.offset;
        view.pitchMultiplier = source.pitchMultiplier;
      });
    }
    commands.Erase(*load);
  }
  return true;
}

bool ConcatErasing(CommandInfoList& commands, PassContext&) {
  return EraseWrites<qir::ConcatLayer>(commands);
}

bool StoreLayerErasing(CommandInfoList& commands, PassContext&) {
  return EraseWrites<qir::StoreLayer>(commands);
}

// Behind a reshape from many channels to a few, which writes the copy's result itself.
bool RemoveRedundantLoadAfterReshape(CommandInfoList& commands, PassContext&) {
  std::vector<std::pair<CommandInfo*, CommandInfo*>> copies;
  for (CommandInfo& command : commands) {
    const auto* load = command.layer->As<qir::LoadLayer>();
    const qir::Tensor& source = *command.input().tensor;
    if (!load || !load->volatility ||
        source.shape.dims() != command.output().tensor->shape.dims() ||
        !IsUnstepped(command.input())) {
      continue;  // it takes a part
    }
    const auto writers = commands.WritersOf(source);
    if (writers.size() != 1 || !writers[0]->layer->Is<qir::ReshapeLayer>()) continue;
    const qir::Layer& reshape = *writers[0]->layer;
    if (GetChannels(*reshape.GetInput(0)) < 5 || GetChannels(*reshape.GetOutput()) > 4) continue;
    if (commands.ReadersOf(source).size() != 1 || source.IsGraphOutput()) continue;
    if (commands.pitches.at(&source).c != commands.pitches.at(command.output().tensor).c) continue;
    copies.emplace_back(&command, writers[0]);
  }
  for (const auto& [copy, writer] : copies) {
    writer->output().offset = {};
    RedirectOutput(commands, *writer, copy->output());
    commands.Erase(*copy);
  }
  return true;
}

}  // namespace quiren::zuna::V1_X::ci
