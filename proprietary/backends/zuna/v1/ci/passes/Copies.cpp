#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/Transpose.h"
#include "proprietary/backends/zuna/v1/ci/passes/CommandPasses.h"
#include "proprietary/backends/zuna/v1/ci/passes/Views.h"

// Passes that remove copies. Either the commands that read the copy's result read its source
// instead, or the commands that write its source write the result instead.

namespace quiren::zuna::V1_X::ci {
namespace {

// Returns whether a command for this layer can read a part of a tensor by itself, so that no other
// command has to copy the part beforehand. The part can begin at any row and column, and leave out
// rows or columns.
bool CanReadPart(const qir::Layer& layer) {
  using namespace qir;  // NOLINT: thirty kinds
  // A transpose can't if it exchanges rows and columns while it reads. One without a permutation
  // code counts as such.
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

// Returns whether the command can read `count` channels that lie before the first one it needs, and
// ignore them. Most reads begin at a multiple of 16 bytes, so this is how a command reads a part of
// a tensor that begins in between.
bool CanSkipChannels(const CommandInfo& reader, uint32_t count, const PassContext& context) {
  const qir::Layer& first = GetFirstLayer(*reader.layer);
  if (const auto* convolution = first.As<qir::ConvolutionBase>()) {
    // A command that EnlargeConvIC has given more channels than its tensor has can't read further
    // channels.
    if (reader.inputShape.c > GetChannels(*convolution->GetInput(0))) return false;
    // A depthwise filter must get weights for the skipped channels, too, which is only possible for
    // constants with one output for each channel. Other 8-bit filters hold channels in pairs, and
    // so can only skip an even number.
    const bool canSkip =
        convolution->Is<qir::DepthwiseConv2DLayer>()
            ? GetDepthMultiplier(*convolution) == 1 && !convolution->HasDynamicWeight()
            : GetElementByteSize(reader.inputShape.type) != 1 || count % 2 == 0;
    if (!canSkip) return false;
  }

  // The command must still have tiles that fit the accelerator's buffers. Describe it as it will be
  // with the additional channels, which it may also write.
  auto info = tile::MakeTileLayerInfo(reader);
  if (!info) return false;
  info->input.c += count;
  if (WritesLeadingChannels(reader)) info->output.c += count;
  info->leadingChannels = count;
  return tile::CanTile(context.tiling, {*info}, {.skipPitches = true});
}

// Returns whether the command `reader` can do without the command `load`, whose result it reads.
// That is a copy of a part of a tensor, and the reader must be able to read this part itself.
bool CanReadSource(const CommandInfo& reader, const CommandInfo& load, const PassContext& context) {
  const qir::Tensor* result = load.output().tensor;
  const bool isFirst = reader.input().tensor == result, isSecond = reader.second().tensor == result;
  const qir::Layer& first = GetFirstLayer(*reader.layer);
  const auto* operation = qir::FindLayer<qir::ElementWiseBase>(*reader.layer);

  // A second operand with a value for each channel is always read from the start of its tensor.
  if (isSecond && !operation) return false;
  // On ZUNA 1.5, a command of several layers has to read its whole second operand.
  if (!isFirst && reader.layer->Is<qir::CompositeLayer>() &&
      context.tiling.target == compiler::TargetId::ZUNA_1_5) {
    return false;
  }
  // The first layer of the command reads the first operand, and an element-wise layer the second.
  if (!CanReadPart(isFirst ? first : *operation)) return false;

  // The rest is about parts that don't begin at the first channel.
  const uint32_t firstChannel = load.input().offset[qir::Dimensions::C];
  if (firstChannel == 0) return true;
  // A convolution with up to 4 output channels can only read from the first channel on. A depthwise
  // one has no such limit.
  constexpr uint32_t kFewChannels = 4;
  const bool isConvolution = !WritesLeadingChannels(reader);
  if (isConvolution && GetChannels(*first.GetOutput()) <= kFewChannels) return false;
  // Layers with two operands can't skip channels, and so must begin at a multiple of 16.
  if (isSecond || operation == &first) return firstChannel % 16 == 0;

  // Others read from the last multiple of 16 bytes on, and must skip the channels in between.
  const uint32_t size = GetElementByteSize(result->shape.type);
  const uint32_t skipped = firstChannel * size % 16 / size;
  return skipped == 0 || CanSkipChannels(reader, skipped, context);
}

// Returns whether the command only copies a part of a tensor (a LoadLayer), and isn't needed, since
// all commands that read the copy can read that part of the tensor themselves.
bool IsRemovableLoad(const CommandInfoList& commands, const CommandInfo& command,
                     const PassContext& context) {
  const auto* load = command.layer->As<qir::LoadLayer>();
  if (!load || load->volatility) return false;  // volatile copies aren't removed here

  const qir::Tensor& result = *command.output().tensor;
  // The copy is needed if it is a result of the network or a filter. Nor can it be removed if
  // several commands make it, as for a large batch.
  if (result.IsGraphOutput() || !commands.WeightUsersOf(result).empty() ||
      commands.WritersOf(result).size() != 1) {
    return false;
  }
  return llvm::all_of(commands.ReadersOf(result), [&](const CommandInfo* reader) {
    return CanReadSource(*reader, command, context);
  });
}

// Returns whether a command that reshapes its result can write directly to the place to which
// `copy` would copy this result. It can if that is a part of a concatenation, and the parts aren't
// joined along axis 1, which is that of the rows.
bool TakesReshapedParts(const qir::Layer& copy) {
  const auto* concat = copy.As<qir::ConcatLayer>();
  return concat && concat->axis != 1;
}

// Returns the command of the reshape whose result `command` copies, if the copy isn't needed, and
// nullptr otherwise. Legalization inserts copies behind some reshapes, to change how the result
// lies in memory. They aren't needed if both tensors lie in memory in the same way, and nothing
// else reads the result of the reshape.
CommandInfo* FindReshapeBeforeNeedlessCopy(const CommandInfoList& commands,
                                           const CommandInfo& command) {
  // The copies that legalization inserts there are volatile loads.
  const auto* load = command.layer->As<qir::LoadLayer>();
  if (!load || !load->volatility) return nullptr;

  // The command must copy a whole tensor, which a single reshape has written.
  const qir::Tensor &source = *command.input().tensor, &result = *command.output().tensor;
  const bool copiesWholeTensor =
      source.shape.dims() == result.shape.dims() && IsUnstepped(command.input());
  const auto writers = commands.WritersOf(source);
  if (!copiesWholeTensor || writers.size() != 1 || !writers[0]->layer->Is<qir::ReshapeLayer>()) {
    return nullptr;
  }

  constexpr uint32_t kFewChannels = 4;  // up to this number, tensors have a layout of their own
  const qir::Layer& reshape = *writers[0]->layer;
  const bool dropsToFewChannels = GetChannels(*reshape.GetInput(0)) > kFewChannels &&
                                  GetChannels(*reshape.GetOutput()) <= kFewChannels;
  const bool isOnlyReader = commands.ReadersOf(source).size() == 1 && !source.IsGraphOutput();
  if (!dropsToFewChannels || !isOnlyReader) return nullptr;

  // The pitch `c` is the number of elements from one pixel to the next in memory.
  const bool haveSameLayout = commands.pitches.at(&source).c == commands.pitches.at(&result).c;
  return haveSameLayout ? writers[0] : nullptr;
}

// Returns whether the command `copy` isn't needed. It copies a tensor to its place in a larger one,
// which `layer` puts together from parts. The commands that compute the tensor must be able to
// write it to that place themselves.
bool CanWriteInPlace(const CommandInfoList& commands, const CommandInfo& copy,
                     const qir::Layer& layer) {
  const qir::Tensor &source = *copy.input().tensor, &result = *copy.output().tensor;
  // Only this copy may use the source, and a layer must have computed it.
  const qir::Layer* producer = source.GetProducer();
  if (!producer || !source.HasSingleUse() || !commands.WeightUsersOf(source).empty()) return false;
  // The pixels of the source and of the result must lie in memory in the same way.
  if (GetChannelMode(commands, source) != GetChannelMode(commands, result)) return false;
  // A command that reshapes its result can't write it to every place.
  if (producer->Is<qir::ReshapeLayer>() && !TakesReshapedParts(layer)) return false;
  // Nothing may be written beyond the place of this part.
  return llvm::none_of(commands.WritersOf(source),
                       [](const CommandInfo* writer) { return WritesExtraChannels(*writer); });
}

// Removes commands that copy a part of a tensor to its place, where the commands that compute the
// part can write it to that place themselves. T is ConcatLayer or StoreLayer: they put a tensor
// together from parts, and have such a command for each part.
template <typename T>
bool EraseCopiesOfParts(CommandInfoList& commands) {
  // Find the copies that can be removed.
  std::vector<CommandInfo*> copies;
  for (CommandInfo& command : commands) {
    const auto* layer = command.layer->As<T>();
    if (layer && CanWriteInPlace(commands, command, *layer)) copies.push_back(&command);
  }

  for (CommandInfo* copy : copies) {
    // Since an earlier copy was removed, a command with a reshape may now write the source of this
    // copy, which must then stay.
    const bool isReshapedNow =
        llvm::any_of(commands.WritersOf(*copy->input().tensor), [](const CommandInfo* writer) {
          return writer->reshapeShape.type != qir::DataType::Invalid;
        });
    if (isReshapedNow && !TakesReshapedParts(*copy->layer)) continue;

    for (CommandInfo* writer : commands.WritersOf(*copy->input().tensor).vec()) {
      RedirectOutput(commands, *writer, copy->output());
    }
    commands.Erase(*copy);
  }
  return true;
}

}  // namespace

// Removes commands that copy a part of a tensor (LoadLayers), where all commands that read the copy
// can read that part of the tensor themselves.
bool LoadElimination(CommandInfoList& commands, PassContext& context) {
  std::vector<CommandInfo*> loads;
  for (CommandInfo& command : commands) {
    if (IsRemovableLoad(commands, command, context)) loads.push_back(&command);
  }

  // Let the readers read the part: from its offset on, and with its steps over rows and columns
  // (`pitchMultiplier`).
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

// Removes copies behind reshapes where they change nothing, and lets the reshape write the copy's
// result. On ZUNA 1.5 and 1.7, legalization inserts copies behind reshapes from many channels to 4
// or fewer, to change how the tensor lies in memory.
bool RemoveRedundantLoadAfterReshape(CommandInfoList& commands, PassContext&) {
  std::vector<std::pair<CommandInfo*, CommandInfo*>> copies;  // each with the reshape before it
  for (CommandInfo& command : commands) {
    CommandInfo* reshape = FindReshapeBeforeNeedlessCopy(commands, command);
    if (reshape) copies.emplace_back(&command, reshape);
  }

  // The reshape writes its whole result to the place to which the copy has written.
  for (const auto& [copy, reshape] : copies) {
    reshape->output().offset = {};
    RedirectOutput(commands, *reshape, copy->output());
    commands.Erase(*copy);
  }
  return true;
}

}  // namespace quiren::zuna::V1_X::ci
