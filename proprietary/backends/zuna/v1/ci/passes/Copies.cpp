#include "proprietary/backends/zuna/Transpose.h"
#include "proprietary/backends/zuna/v1/ci/passes/CommandPasses.h"
#include "proprietary/backends/zuna/v1/ci/passes/Views.h"

// Copies that disappear: their readers read the source, or their writer writes the destination.

namespace quiren::zuna::V1_X::ci {
namespace {

// Whether a layer can begin to read anywhere in a tensor, and take steps.
bool CanReadWindow(const qir::Layer& layer, bool isFirstInput) {
  using namespace qir;  // NOLINT: thirty kinds
  if (layer.Is<ChannelWiseBase>()) return isFirstInput;
  if (const auto* transpose = layer.As<TransposeLayer>()) {
    return !(GetPermutationCode(*transpose).value_or(kSwapsRowsFirst) & kSwapsRowsFirst);
  }
  return layer.Is<ReLULayer, ReLU1Layer, ReLU6Layer, SigmoidLayer, TanhLayer, ClipLayer, PReluLayer,
                  Conv2DLayer, DepthwiseConv2DLayer, TransposeConv2DLayer, TransposeConv2DVariant,
                  ElementWiseAddLayer, ElementWiseMaxLayer, ElementWiseMinLayer,
                  ElementWiseMulLayer, ElementWiseRSubLayer, ElementWiseSubLayer, AvgPool2DLayer,
                  L2Pool2DLayer, MaxPool2DLayer, MinPool2DLayer, ResizeLayer, AbsLayer, NegLayer>();
}

// What begins to read within a unit reads all of that, for which there may be no room.
bool FitsWithLeadingChannels(const CommandInfo& reader, uint32_t count,
                             const PassContext& context) {
  if (count == 0) return true;
  auto info = tile::MakeTileLayerInfo(reader);
  if (!info) return false;
  info->input.c += count;
  if (WritesLeadingChannels(reader)) info->output.c += count;
  info->invalidC = count;
  return tile::CanTile(context.tiling, {*info}, {.skipPitches = true});
}

// Whether the reader of a load can read the load's source itself.
bool AcceptsWindow(const CommandInfo& reader, const CommandInfo& load, const PassContext& context) {
  // Factors for the channels are taken from the start of their tensor.
  if (reader.second().tensor == load.output().tensor &&
      !qir::FindLayer<qir::ElementWiseBase>(*reader.layer)) {
    return false;
  }
  const bool isFirstInput = reader.input().tensor == load.output().tensor;
  const qir::Layer& first = GetFirstLayer(*reader.layer);
  const qir::Layer* layer = &first;
  if (reader.layer->Is<qir::CompositeLayer>() && !isFirstInput) {
    layer =
        context.isNewerThanZuna15 ? qir::FindLayer<qir::ElementWiseBase>(*reader.layer) : nullptr;
  }
  if (!layer || !CanReadWindow(*layer, isFirstInput)) return false;

  const uint32_t channel = load.input().offset[3];
  if (channel == 0) return true;
  if (first.Is<qir::ElementWiseBase>()) return channel % 16 == 0;
  const auto* convolution = first.As<qir::ConvolutionBase>();
  if (convolution && reader.inputShape.c > GetChannels(*load.output().tensor)) {
    return false;  // it was widened, and would read past the end
  }
  const uint32_t size = qir::GetDataTypeSize(load.output().tensor->shape.type);
  const uint32_t leading = channel * size % 16 / size;
  // What comes after the first layer has no place for them.
  if (leading != 0 && reader.second().tensor == load.output().tensor) return false;
  if (!FitsWithLeadingChannels(reader, leading, context)) return false;
  if (!convolution) return true;
  if (convolution->Is<qir::DepthwiseConv2DLayer>()) {
    // Only constant filters are packed behind gaps for them.
    return leading == 0 ||
           (GetDepthMultiplier(*convolution) == 1 && !convolution->HasDynamicWeight());
  }
  const uint32_t outputs = GetChannels(*convolution->GetOutput());
  return outputs >= 5 && (size == 2 || (size == 1 && channel % 2 == 0));
}

bool IsRemovableLoad(const CommandInfoList& commands, const CommandInfo& command,
                     const PassContext& context) {
  const auto* load = command.layer->As<qir::LoadLayer>();
  if (!load || load->volatility) return false;
  const qir::Tensor& result = *command.output().tensor;
  if (result.IsGraphOutput() || !commands.WeightUsersOf(result).empty()) return false;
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
