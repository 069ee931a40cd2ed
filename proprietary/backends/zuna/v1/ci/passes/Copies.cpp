#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/Transpose.h"
#include "proprietary/backends/zuna/v1/ci/passes/CommandPasses.h"
#include "proprietary/backends/zuna/v1/ci/passes/Views.h"

// Passes that remove copies. Either the commands that read the copy's result read its source
// instead, or the commands that write its source write the result instead.

namespace quiren::zuna::V1_X::ci {
namespace {

// Returns whether the accelerator exchanges rows and columns while it reads the input of the
// transpose. Also returns true if the accelerator can't compute the transpose: it has no
// permutation code then.
bool SwapsRowsWhileReading(const qir::TransposeLayer& transpose) {
  const auto steps = GetPermutationCode(transpose);
  return !steps || (*steps & kSwapsRowsFirst) != 0;
}

// Returns whether a command for this layer can read a part of a tensor by itself, so that no other
// command has to copy the part beforehand. The part can begin at any row and column, and leave out
// rows or columns.
bool CanReadPart(const qir::Layer& layer) {
  using namespace qir;  // NOLINT: thirty kinds
  if (const auto* transpose = layer.As<TransposeLayer>()) return !SwapsRowsWhileReading(*transpose);
  return layer
      .Is<ReLULayer, ReLU1Layer, ReLU6Layer, SigmoidLayer, TanhLayer, ClipLayer, PReluLayer,
          Conv2DLayer, DepthwiseConv2DLayer, TransposeConv2DLayer, TransposeConv2DVariant,
          ElementWiseAddLayer, ElementWiseMaxLayer, ElementWiseMinLayer, ElementWiseMulLayer,
          ElementWiseRSubLayer, ElementWiseSubLayer, ChannelWiseBase, AvgPool2DLayer, L2Pool2DLayer,
          MaxPool2DLayer, MinPool2DLayer, ResizeLayer, AbsLayer, NegLayer>();
}

// Returns whether the filter of the convolution can be changed so that it ignores `count` channels
// before those that it needs. `elementSize` is the size of an input element in bytes.
bool CanFilterSkipChannels(const qir::ConvolutionBase& convolution, uint32_t count,
                           uint32_t elementSize) {
  // A depthwise filter must get weights for the skipped channels, too, which is only possible for
  // constants with one output for each channel.
  if (convolution.Is<qir::DepthwiseConv2DLayer>()) {
    return GetDepthMultiplier(convolution) == 1 && !convolution.HasDynamicWeight();
  }
  // In other convolutions, 8-bit filters hold channels in pairs, so they can only skip an even
  // number.
  const bool holdsPairs = elementSize == 1;
  return !holdsPairs || count % 2 == 0;
}

// Returns whether the command has tiles that fit the buffers if it also reads `count` channels
// before the first one that it needs.
bool HasTilesWithLeadingChannels(const CommandInfo& reader, uint32_t count,
                                 const PassContext& context) {
  auto info = tile::MakeTileLayerInfo(reader);
  if (!info) return false;
  info->input.c += count;
  if (WritesLeadingChannels(reader)) info->output.c += count;
  info->leadingChannels = count;
  return tile::CanTile(context.tiling, {*info}, {.skipPitches = true});
}

// Returns whether the command can read `count` channels before the first one that it needs, and
// ignore them.
bool CanSkipChannels(const CommandInfo& reader, uint32_t count, const PassContext& context) {
  const qir::Layer& first = GetFirstLayer(*reader.layer);
  if (const auto* convolution = first.As<qir::ConvolutionBase>()) {
    const bool isEnlarged = reader.inputShape.c > GetChannels(*convolution->GetInput(0));
    const uint32_t elementSize = GetElementByteSize(reader.inputShape.type);
    if (isEnlarged || !CanFilterSkipChannels(*convolution, count, elementSize)) return false;
  }
  return HasTilesWithLeadingChannels(reader, count, context);
}

// Returns whether the layer is a convolution that can only read its input from the first channel
// on.
bool MustReadFirstChannel(const qir::Layer& layer) {
  constexpr uint32_t kFewChannels = 4;
  return layer.Is<qir::ConvolutionBase>() && !layer.Is<qir::DepthwiseConv2DLayer>() &&
         GetChannels(*layer.GetOutput()) <= kFewChannels;
}

// Returns whether the command can begin to read a tensor at the channel `firstChannel`. Reads begin
// at a multiple of 16 bytes, so the command may have to read some channels before, and skip them.
// `isSecond` says whether the tensor is its second operand.
bool CanReadFromChannel(const CommandInfo& reader, uint32_t firstChannel, bool isSecond,
                        uint32_t elementSize, const PassContext& context) {
  if (firstChannel == 0) return true;
  const qir::Layer& first = GetFirstLayer(*reader.layer);
  if (MustReadFirstChannel(first)) return false;

  // A layer with two operands can't skip channels, so the first channel that it reads must begin at
  // a multiple of 16 bytes. It does if a multiple of 16 channels lies before it, whatever the size
  // of an element.
  const bool belongsToLayerWithTwoOperands = isSecond || first.Is<qir::ElementWiseBase>();
  if (belongsToLayerWithTwoOperands) return firstChannel % 16 == 0;

  constexpr uint32_t kReadAlignment = 16;  // bytes
  const uint32_t skippedBytes = firstChannel * elementSize % kReadAlignment;
  const uint32_t skippedChannels = skippedBytes / elementSize;
  return skippedChannels == 0 || CanSkipChannels(reader, skippedChannels, context);
}

// Returns whether the command can read a part of a tensor as its second operand only, so that no
// other command has to copy the part beforehand. `operation` is the layer that has two operands.
bool CanReadPartAsSecond(const CommandInfo& reader, const qir::Layer& operation,
                         compiler::TargetId::Kind target) {
  // On ZUNA 1.5, a command of several layers has to read its whole second operand.
  const bool hasSeveralLayers = reader.layer->Is<qir::CompositeLayer>();
  if (hasSeveralLayers && target == compiler::TargetId::ZUNA_1_5) return false;
  return CanReadPart(operation);
}

// Returns whether the command `reader` can do without `load`, which copies a part of a tensor for
// it. The reader must be able to read this part itself.
bool CanReadSource(const CommandInfo& reader, const CommandInfo& load, const PassContext& context) {
  const qir::Tensor* copy = load.output().tensor;
  const bool isFirst = reader.input().tensor == copy, isSecond = reader.second().tensor == copy;

  // Only layers that combine two tensors can read a part of one as their second operand.
  const auto* operation = qir::FindLayer<qir::ElementWiseBase>(*reader.layer);
  if (isSecond && !operation) return false;

  // If the copy is both operands of the reader, `canReadPart` is about the first operand.
  const bool canReadPart = isFirst ? CanReadPart(GetFirstLayer(*reader.layer))
                                   : CanReadPartAsSecond(reader, *operation, context.tiling.target);
  return canReadPart && CanReadFromChannel(reader, load.input().offset[qir::Dimensions::C],
                                           isSecond, GetElementByteSize(copy->shape.type), context);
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

// Returns whether a command that reshapes its result can write it directly to its place in the
// tensor that `layer` puts together from parts. That is only possible for a concatenation, and only
// if the parts aren't joined along axis 1. If the tensor has four axes, axis 1 is the height.
bool TakesReshapedParts(const qir::Layer& layer) {
  const auto* concat = layer.As<qir::ConcatLayer>();
  return concat && concat->axis != 1;
}

// Returns whether the command is a copy that is marked as volatile, so that LoadElimination leaves
// it alone. Legalization marks some of the copies that it inserts.
bool IsVolatileCopy(const CommandInfo& command) {
  const auto* load = command.layer->As<qir::LoadLayer>();
  return load && load->volatility;
}

// Returns whether the reshape turns more than 4 channels into 4 or fewer. Up to 4 channels, tensors
// have layouts of their own.
bool DropsToFewChannels(const qir::ReshapeLayer& reshape) {
  constexpr uint32_t kFewChannels = 4;
  return GetChannels(*reshape.GetInput(0)) > kFewChannels &&
         GetChannels(*reshape.GetOutput()) <= kFewChannels;
}

// Returns whether the command copies a whole tensor that nothing else reads.
bool CopiesPrivateTensor(const CommandInfoList& commands, const CommandInfo& command) {
  const qir::Tensor &source = *command.input().tensor, &result = *command.output().tensor;
  const bool copiesWholeTensor =
      source.shape.dims() == result.shape.dims() && IsUnstepped(command.input());
  return copiesWholeTensor && commands.ReadersOf(source).size() == 1 && !source.IsGraphOutput();
}

// On ZUNA 1.5 and 1.7, legalization inserts copies behind reshapes from many channels to 4 or
// fewer, to change how their result lies in memory. If `command` is such a copy, but changes
// nothing, returns the command of the reshape. Else returns nullptr.
CommandInfo* FindReshapeBeforeNeedlessCopy(const CommandInfoList& commands,
                                           const CommandInfo& command) {
  if (!IsVolatileCopy(command) || !CopiesPrivateTensor(commands, command)) return nullptr;
  const qir::Tensor &source = *command.input().tensor, &result = *command.output().tensor;
  const auto writers = commands.WritersOf(source);
  if (writers.size() != 1) return nullptr;
  const auto* reshape = writers[0]->layer->As<qir::ReshapeLayer>();
  if (!reshape || !DropsToFewChannels(*reshape)) return nullptr;

  // Both tensors have the same extents, so only the room for the channels of a pixel can differ.
  const bool haveSameLayout = commands.pitches.at(&source).c == commands.pitches.at(&result).c;
  return haveSameLayout ? writers[0] : nullptr;
}

// Returns whether the command `copy` isn't needed. It copies a tensor to its place in a larger one,
// but the commands that compute the tensor can write it there themselves.
bool IsNeedlessCopyOfPart(const CommandInfoList& commands, const CommandInfo& copy) {
  const qir::Tensor &source = *copy.input().tensor, &result = *copy.output().tensor;
  const qir::Layer* producer = source.GetProducer();
  const bool isOnlyUser = source.HasSingleUse() && commands.WeightUsersOf(source).empty();
  if (!producer || !isOnlyUser) return false;
  if (GetChannelMode(commands, source) != GetChannelMode(commands, result)) return false;

  // A reshape can only write its result into some concatenations.
  const bool isReshaped = producer->Is<qir::ReshapeLayer>();
  if (isReshaped && !TakesReshapedParts(*copy.layer)) return false;

  // Nothing may be written beyond the place of this part.
  return llvm::none_of(commands.WritersOf(source),
                       [](const CommandInfo* writer) { return WritesExtraChannels(*writer); });
}

// Returns whether the commands that write the copy's source can write its result instead. Commands
// that reshape what they write can only write into some concatenations.
bool CanWritersReplaceCopy(const CommandInfoList& commands, const CommandInfo& copy) {
  const bool isSourceReshaped =
      llvm::any_of(commands.WritersOf(*copy.input().tensor), [](const CommandInfo* writer) {
        return writer->reshapeShape.type != qir::DataType::Invalid;
      });
  return !isSourceReshaped || TakesReshapedParts(*copy.layer);
}

// Lets the commands that write the copy's source write its result instead, and removes the copy.
void EraseCopyOfPart(CommandInfoList& commands, CommandInfo& copy) {
  for (CommandInfo* writer : commands.WritersOf(*copy.input().tensor).vec()) {
    RedirectOutput(commands, *writer, copy.output());
  }
  commands.Erase(copy);
}

// Removes needless copies that belong to layers of type T: ConcatLayer or StoreLayer. Such a layer
// puts a tensor together from parts, and has a command for each part, which copies it.
template <typename T>
void EraseCopiesOfParts(CommandInfoList& commands) {
  std::vector<CommandInfo*> copies;
  for (CommandInfo& command : commands) {
    if (command.layer->Is<T>() && IsNeedlessCopyOfPart(commands, command)) {
      copies.push_back(&command);
    }
  }

  // The result of a copy can be the source of another one. Removing the first copy changes which
  // commands write the source of the second, so look at these commands only now.
  for (CommandInfo* copy : copies) {
    if (CanWritersReplaceCopy(commands, *copy)) EraseCopyOfPart(commands, *copy);
  }
}

}  // namespace

// Lets the commands that read the copy read its source instead, and removes the copy.
static void EraseLoad(CommandInfoList& commands, CommandInfo& load) {
  const TensorView& source = load.input();
  const qir::Tensor& result = *load.output().tensor;
  for (CommandInfo* reader : commands.ReadersOf(result).vec()) {
    // The reader begins with the first element of the copy, so it has no offset of its own.
    RedirectInputs(commands, *reader, result, [&](TensorView& view) {
      view.tensor = source.tensor;
      view.offset = source.offset;
      view.pitchMultiplier = source.pitchMultiplier;
    });
  }
  commands.Erase(load);
}

// Removes commands that copy a part of a tensor, where all commands that read the copy can read
// that part of the tensor themselves.
bool LoadElimination(CommandInfoList& commands, PassContext& context) {
  std::vector<CommandInfo*> loads;
  for (CommandInfo& command : commands) {
    if (IsRemovableLoad(commands, command, context)) loads.push_back(&command);
  }
  for (CommandInfo* load : loads) EraseLoad(commands, *load);
  return true;
}

bool ConcatErasing(CommandInfoList& commands, PassContext&) {
  EraseCopiesOfParts<qir::ConcatLayer>(commands);
  return true;
}

bool StoreLayerErasing(CommandInfoList& commands, PassContext&) {
  EraseCopiesOfParts<qir::StoreLayer>(commands);
  return true;
}

// Removes copies behind reshapes where they change nothing, and lets the reshape write the copy's
// result.
bool RemoveRedundantLoadAfterReshape(CommandInfoList& commands, PassContext&) {
  std::vector<std::pair<CommandInfo*, CommandInfo*>> copies;  // each with the reshape before it
  for (CommandInfo& command : commands) {
    CommandInfo* reshape = FindReshapeBeforeNeedlessCopy(commands, command);
    if (reshape) copies.emplace_back(&command, reshape);
  }

  for (const auto& [copy, reshape] : copies) {
    // Let the reshape write exactly where the copy did. Its own offset must be 0 for that, since
    // RedirectOutput adds it to the offset of the copy.
    reshape->output().offset = {};
    RedirectOutput(commands, *reshape, copy->output());
    commands.Erase(*copy);
  }
  return true;
}

}  // namespace quiren::zuna::V1_X::ci
