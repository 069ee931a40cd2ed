#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/Transpose.h"
#include "proprietary/backends/zuna/v1/ci/passes/CommandPasses.h"
#include "proprietary/backends/zuna/v1/ci/passes/Views.h"

// Passes that remove copies. Either the commands that read the copy's result read its source
// instead, or the commands that write its source write the result instead.

namespace quiren::zuna::V1_X::ci {
namespace {

// Returns whether the layer can read a part of a tensor, which begins anywhere and can leave out
// rows or columns.
bool CanReadPart(const qir::Layer& layer) {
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

// Returns whether the command can read `count` channels more than it needs, and ignore them. Reads
// begin at a multiple of 16 bytes, so this is how a command reads a part that begins in between.
bool CanSkipChannels(const CommandInfo& reader, uint32_t count, const PassContext& context) {
  const qir::Layer& first = GetFirstLayer(*reader.layer);
  if (const auto* convolution = first.As<qir::ConvolutionBase>()) {
    // EnlargeConvIC has given the command more channels, which would lie behind the tensor's end.
    if (reader.inputShape.c > GetChannels(*convolution->GetInput(0))) return false;
    // A depthwise filter needs a gap for the skipped channels. That can be added only if the filter
    // is a constant. Other filters of 8 bits hold channels in pairs.
    const bool canSkip =
        convolution->Is<qir::DepthwiseConv2DLayer>()
            ? GetDepthMultiplier(*convolution) == 1 && !convolution->HasDynamicWeight()
            : GetElementByteSize(reader.inputShape.type) != 1 || count % 2 == 0;
    if (!canSkip) return false;
  }

  // The additional channels must fit the buffers.
  auto info = tile::MakeTileLayerInfo(reader);
  if (!info) return false;
  info->input.c += count;
  if (WritesLeadingChannels(reader)) info->output.c += count;
  info->invalidC = count;
  return tile::CanTile(context.tiling, {*info}, {.skipPitches = true});
}

// Returns whether a command that reads the result of a LoadLayer can read the load's source
// instead.
bool CanReadSource(const CommandInfo& reader, const CommandInfo& load, const PassContext& context) {
  const qir::Tensor* result = load.output().tensor;
  const bool isFirst = reader.input().tensor == result, isSecond = reader.second().tensor == result;
  const qir::Layer& first = GetFirstLayer(*reader.layer);
  const auto* operation = qir::FindLayer<qir::ElementWiseBase>(*reader.layer);
  // A second operand with a value for each channel is always read from the start of its tensor.
  if (isSecond && !operation) return false;
  if (!isFirst && reader.layer->Is<qir::CompositeLayer>() &&
      context.tiling.target == compiler::TargetId::ZUNA_1_5) {
    return false;
  }
  if (!CanReadPart(isFirst ? first : *operation)) return false;

  const uint32_t firstChannel = load.input().offset[qir::Dimensions::C];
  if (firstChannel == 0) return true;
  // Convolutions with up to 4 output channels can only read from the first channel on.
  if (!WritesLeadingChannels(reader) && GetChannels(*first.GetOutput()) < 5) return false;
  // Layers with two operands can't skip channels.
  if (isSecond || operation == &first) return firstChannel % 16 == 0;
  const uint32_t size = GetElementByteSize(result->shape.type);
  const uint32_t skipped = firstChannel * size % 16 / size;
  return skipped == 0 || CanSkipChannels(reader, skipped, context);
}

bool IsRemovableLoad(const CommandInfoList& commands, const CommandInfo& command,
                     const PassContext& context) {
  const auto* load = command.layer->As<qir::LoadLayer>();
  if (!load || load->volatility) return false;
  const qir::Tensor& result = *command.output().tensor;
  // A load with a large batch has several commands.
  if (result.IsGraphOutput() || !commands.WeightUsersOf(result).empty() ||
      commands.WritersOf(result).size() != 1) {
    return false;
  }
  return llvm::all_of(commands.ReadersOf(result), [&](const CommandInfo* reader) {
    return CanReadSource(*reader, command, context);
  });
}

// Returns whether a command that reshapes its result can write it into the part of a tensor that
// the copy fills. It can't if that is a part of the rows: the command divides the result into rows
// of its own, and couldn't skip the rows of the other parts.
bool TakesReshapedParts(const qir::Layer& copy) {
  const auto* concat = copy.As<qir::ConcatLayer>();
  return concat && concat->axis != 1;
}

// Removes the copies of the layers of kind T, which put a tensor together from parts. The commands
// that write the source of a copy write the part of the tensor instead, where they can.
template <typename T>
bool EraseCopiesOfParts(CommandInfoList& commands) {
  std::vector<CommandInfo*> copies;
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
    copies.push_back(&command);
  }

  for (CommandInfo* copy : copies) {
    // Removing an earlier copy can have made a command with a reshape write the source of this one.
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

// Removes the commands of a LoadLayer, which copies a part of a tensor, if all commands that read
// its result can read that part themselves.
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
  return EraseCopiesOfParts<qir::ConcatLayer>(commands);
}

bool StoreLayerErasing(CommandInfoList& commands, PassContext&) {
  return EraseCopiesOfParts<qir::StoreLayer>(commands);
}

// Removes a copy of a whole tensor that follows a reshape from 5 or more channels to fewer. The
// reshape writes the copy's result instead. This pass is only for volatile loads, which
// LoadElimination must keep.
bool RemoveRedundantLoadAfterReshape(CommandInfoList& commands, PassContext&) {
  std::vector<std::pair<CommandInfo*, CommandInfo*>> copies;
  for (CommandInfo& command : commands) {
    const auto* load = command.layer->As<qir::LoadLayer>();
    const qir::Tensor& source = *command.input().tensor;
    if (!load || !load->volatility) continue;
    const bool copiesWholeTensor = source.shape.dims() == command.output().tensor->shape.dims() &&
                                   IsUnstepped(command.input());
    if (!copiesWholeTensor) continue;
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
