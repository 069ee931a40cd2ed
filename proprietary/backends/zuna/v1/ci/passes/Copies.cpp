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
  using namespace qir;  // NOLINT: many kinds of layers are named below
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
  // A depthwise convolution also computes results for the channels that nobody needs, so its filter
  // needs additional weights for these channels. Only a constant filter with one output for each
  // input channel can get these weights.
  if (convolution.Is<qir::DepthwiseConv2DLayer>()) {
    return GetDepthMultiplier(convolution) == 1 && !convolution.HasDynamicWeight();
  }
  // Any other convolution can skip any number of 16-bit input channels, but only an even number of
  // 8-bit ones.
  const bool is8Bit = elementSize == 1;
  return !is8Bit || count % 2 == 0;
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
  // A command that also writes results for these channels counts them among the channels of its
  // result. But a transpose would turn them into columns or rows.
  const bool isTransposed = qir::FindLayer<qir::TransposeLayer>(*reader.layer);
  if (isTransposed && WritesLeadingChannels(reader)) return false;

  const qir::Layer& first = GetFirstLayer(*reader.layer);
  if (const auto* convolution = first.As<qir::ConvolutionBase>()) {
    const bool isEnlarged = reader.inputShape.c > GetChannels(*convolution->GetInput(0));
    const uint32_t elementSize = GetElementByteSize(reader.inputShape.type);
    if (isEnlarged || !CanFilterSkipChannels(*convolution, count, elementSize)) return false;
  }
  return HasTilesWithLeadingChannels(reader, count, context);
}

// Returns whether the layer must read its input from the first channel on. Convolutions with 4 or
// fewer output channels must do that, unless they are depthwise.
bool MustReadFirstChannel(const qir::Layer& layer) {
  constexpr uint32_t kFewChannels = 4;
  return layer.Is<qir::ConvolutionBase>() && !layer.Is<qir::DepthwiseConv2DLayer>() &&
         GetChannels(*layer.GetOutput()) <= kFewChannels;
}

// Returns how many channels before `firstChannel` a command must also read, since each read begins
// at a multiple of 16 bytes: 3 channels before channel 19, for example, if elements have 8 bits.
uint32_t CountLeadingChannels(uint32_t firstChannel, uint32_t elementSize) {
  const uint32_t leadingBytes = firstChannel * elementSize % kReadAlignment;
  return leadingBytes / elementSize;
}

// Returns whether the command can read a tensor from the channel `firstChannel` on. `isSecond` says
// whether the tensor is its second operand.
bool CanReadFromChannel(const CommandInfo& reader, uint32_t firstChannel, bool isSecond,
                        uint32_t elementSize, const PassContext& context) {
  if (firstChannel == 0) return true;
  const qir::Layer& first = GetFirstLayer(*reader.layer);
  if (MustReadFirstChannel(first)) return false;

  // A layer that combines two tensors can only begin to read at every 16th channel.
  const bool hasTwoOperands = isSecond || first.Is<qir::ElementWiseBase>();
  if (hasTwoOperands) return firstChannel % 16 == 0;

  // Reads should begin at a multiple of 16 bytes. So the command may also have to read some
  // channels before `firstChannel`, and must then be able to skip them.
  const uint32_t skippedChannels = CountLeadingChannels(firstChannel, elementSize);
  return skippedChannels == 0 || CanSkipChannels(reader, skippedChannels, context);
}

// Returns whether the command can read a part of a tensor as its second operand, so that no other
// command has to copy the part beforehand. `isAlsoFirst` says whether the part is its first
// operand, too.
bool CanReadPartAsSecond(const CommandInfo& reader, bool isAlsoFirst,
                         compiler::TargetId::Kind target) {
  // Only element-wise layers with two operands can read a part of a tensor as their second operand.
  const auto* operation = qir::FindLayer<qir::ElementWiseBase>(*reader.layer);
  if (!operation) return false;
  // A command can read the same part as both operands, for example to add the part to itself.
  // CanReadSource has then already checked the first operand, and the rules below don't count.
  if (isAlsoFirst) return true;

  // On ZUNA 1.5, a command of several layers has to read its whole second operand.
  const bool hasSeveralLayers = reader.layer->Is<qir::CompositeLayer>();
  if (hasSeveralLayers && target == compiler::TargetId::ZUNA_1_5) return false;
  return CanReadPart(*operation);
}

// Returns whether the command `reader` can do without `load`, which copies a part of a tensor for
// it. The reader must be able to read this part itself.
bool CanReadSource(const CommandInfo& reader, const CommandInfo& load, const PassContext& context) {
  // The reader can have the copy as its first operand, as its second one, or as both.
  const qir::Tensor* copy = load.output().tensor;
  const bool isFirst = reader.input().tensor == copy;
  const bool isSecond = reader.second().tensor == copy;
  if (isFirst && !CanReadPart(GetFirstLayer(*reader.layer))) return false;
  if (isSecond && !CanReadPartAsSecond(reader, /*isAlsoFirst=*/isFirst, context.tiling.target)) {
    return false;
  }

  // Only some commands can read a part that begins behind the tensor's first channel.
  const uint32_t firstChannel = load.input().offset[qir::Dimensions::C];
  const uint32_t elementSize = GetElementByteSize(copy->shape.type);
  return CanReadFromChannel(reader, firstChannel, isSecond, elementSize, context);
}

// Returns whether the command only copies a part of a tensor (a LoadLayer), and isn't needed, since
// all commands that read the copy can read that part of the tensor themselves.
bool IsRemovableLoad(const CommandInfoList& commands, const CommandInfo& command,
                     const PassContext& context) {
  const auto* load = command.layer->As<qir::LoadLayer>();
  if (!load || load->volatility) return false;  // volatile copies aren't removed here

  const qir::Tensor& result = *command.output().tensor;
  // The copy is needed if it is a result of the network, or if a command uses it as a filter. It
  // also stays if several commands write it, because the batch is too large for one command.
  if (result.IsGraphOutput() || !commands.WeightUsersOf(result).empty() ||
      commands.WritersOf(result).size() != 1) {
    return false;
  }
  return llvm::all_of(commands.ReadersOf(result), [&](const CommandInfo* reader) {
    return CanReadSource(*reader, command, context);
  });
}

// `layer` puts a tensor together from parts. Returns whether a command that computes and reshapes a
// part can write it directly into this tensor. That only works for a ConcatLayer that joins the
// parts along another axis than axis 1, which is the height if the tensor has four axes.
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

// Returns whether the command copies a whole tensor, not only a part of it.
bool CopiesWholeTensor(const CommandInfo& copy) {
  return copy.input().tensor->shape.dims() == copy.output().tensor->shape.dims() &&
         IsUnstepped(copy.input());
}

// Returns the command that writes the tensor if it is a reshape from more than 4 channels to 4 or
// fewer. Returns nullptr for any other command, and if several commands write the tensor.
CommandInfo* FindReshapeToFewChannels(const CommandInfoList& commands, const qir::Tensor& tensor) {
  const auto writers = commands.WritersOf(tensor);
  if (writers.size() != 1) return nullptr;
  const auto* reshape = writers[0]->layer->As<qir::ReshapeLayer>();
  return reshape && DropsToFewChannels(*reshape) ? writers[0] : nullptr;
}

// Returns whether the command `copy` changes nothing: it copies a whole tensor, which is neither a
// result of the network nor an input of another command, to memory with the same layout. Doesn't
// check whether a command uses the tensor as a filter.
bool IsNeedlessCopyOfWhole(const CommandInfoList& commands, const CommandInfo& copy) {
  const qir::Tensor &source = *copy.input().tensor, &result = *copy.output().tensor;
  const bool isOnlyReader = commands.ReadersOf(source).size() == 1 && !source.IsGraphOutput();
  if (!isOnlyReader || !CopiesWholeTensor(copy)) return false;
  // Both tensors have the same extents, so only the room for the channels of a pixel can differ.
  return commands.pitches.at(&source).c == commands.pitches.at(&result).c;
}

// Legalization inserts copies behind some reshapes, and marks them as volatile. If `command` is
// such a copy, but isn't needed, returns the command of the reshape. Otherwise returns nullptr.
CommandInfo* FindReshapeBeforeNeedlessCopy(const CommandInfoList& commands,
                                           const CommandInfo& command) {
  if (!IsVolatileCopy(command)) return nullptr;
  CommandInfo* reshape = FindReshapeToFewChannels(commands, *command.input().tensor);
  return reshape && IsNeedlessCopyOfWhole(commands, command) ? reshape : nullptr;
}

// Returns whether the command `copy` isn't needed: it copies a tensor to its place in a larger one,
// but the commands that compute the tensor can write it there themselves. Doesn't check
// IsNeededBehindReshape: the caller must do that before it removes the copy.
bool IsNeedlessCopyOfPart(const CommandInfoList& commands, const CommandInfo& copy) {
  const qir::Tensor &source = *copy.input().tensor, &result = *copy.output().tensor;
  const qir::Layer* producer = source.GetProducer();
  if (!producer) return false;  // no command computes an input of the network, or a constant

  // Without the copy, the commands that write `source` write to `result` instead. `source` then has
  // no data, so nothing else may use it.
  const bool isOnlyUser = source.HasSingleUse() && commands.WeightUsersOf(source).empty();
  if (!isOnlyUser) return false;

  // Both tensors must lie in memory in the same mode: k1C, k4C or k16C.
  const bool haveSameMode = GetChannelMode(commands, source) == GetChannelMode(commands, result);
  if (!haveSameMode) return false;

  // A reshape can only write its result into some concatenations.
  const bool isReshaped = producer->Is<qir::ReshapeLayer>();
  if (isReshaped && !TakesReshapedParts(*copy.layer)) return false;

  // Some commands write more channels than their result has. In `result`, which is put together
  // from several parts, the additional channels could overwrite another part.
  return llvm::none_of(commands.WritersOf(source),
                       [](const CommandInfo* writer) { return WritesExtraChannels(*writer); });
}

// Returns whether a command that writes the tensor also reshapes it.
bool IsReshapedByWriter(const CommandInfoList& commands, const qir::Tensor& tensor) {
  return llvm::any_of(commands.WritersOf(tensor), [](const CommandInfo* writer) {
    return writer->reshapeShape.type != qir::DataType::Invalid;
  });
}

// The command `copy` copies one tensor into another. Lets the commands that write the first tensor
// write directly into the second one, and removes `copy`.
void EraseCopyOfPart(CommandInfoList& commands, CommandInfo& copy) {
  for (CommandInfo* writer : commands.WritersOf(*copy.input().tensor).vec()) {
    RedirectOutput(commands, *writer, copy.output());
  }
  commands.Erase(copy);
}

// The command `copy` copies a tensor into a larger one. Returns whether `copy` must stay because of
// a reshape: a command that computes and reshapes the tensor can't always write it directly into
// the larger one, see TakesReshapedParts.
bool IsNeededBehindReshape(const CommandInfoList& commands, const CommandInfo& copy) {
  return IsReshapedByWriter(commands, *copy.input().tensor) && !TakesReshapedParts(*copy.layer);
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

  for (CommandInfo* copy : copies) {
    // Call IsNeededBehindReshape only now, not in the loop above. It depends on which commands
    // write the source of `copy`, and removing an earlier copy can have changed that.
    if (!IsNeededBehindReshape(commands, *copy)) EraseCopyOfPart(commands, *copy);
  }
}

}  // namespace

// The command `load` copies a part of a tensor. Removes it, and lets the commands that read the
// copy read that part of the tensor itself.
static void EraseLoad(CommandInfoList& commands, CommandInfo& load) {
  const TensorView& source = load.input();
  const qir::Tensor& result = *load.output().tensor;
  for (CommandInfo* reader : commands.ReadersOf(result).vec()) {
    // `view` says what `reader` reads. So far, that was the whole result of `load`. Now it is the
    // part of `source.tensor` that `load` used to copy.
    RedirectInputs(commands, *reader, result, [&](TensorView& view) {
      view.tensor = source.tensor;
      view.offset = source.offset;
      view.pitchMultiplier = source.pitchMultiplier;
    });
  }
  commands.Erase(load);
}

// Removes needless commands that copy a part of a tensor. The commands that read the copy then read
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
