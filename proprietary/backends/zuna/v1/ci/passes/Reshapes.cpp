#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/Transpose.h"
#include "proprietary/backends/zuna/v1/ci/passes/CommandPasses.h"
#include "proprietary/backends/zuna/v1/ci/passes/Views.h"

// Passes that remove or simplify the commands of reshapes, and the padding of results.

namespace quiren::zuna::V1_X::ci {
namespace {

using compiler::TargetId;

// Returns whether the command moves pixels into channels or the batch, or channels into pixels.
bool RearrangesBlocks(const CommandInfo& command) {
  return qir::FindLayer<qir::DepthToSpaceLayer>(*command.layer) ||
         qir::FindLayer<qir::SpaceToBatchLayer>(*command.layer) ||
         qir::FindLayer<qir::SpaceToDepthLayer>(*command.layer);
}

// Returns whether two tensors both have 1 channel, both have 2 to 4 channels, or both have more.
// Pixels of these three kinds can take different room in memory.
bool HaveSimilarChannels(const qir::Tensor& a, const qir::Tensor& b) {
  const auto getSmallestRoom = [](uint32_t channels) {
    return channels == 1 ? k1C : channels <= 4 ? k4C : k16C;
  };
  return getSmallestRoom(GetChannels(a)) == getSmallestRoom(GetChannels(b));
}

// How many elements lie in memory from one column of a view to the next, and from one row to the
// next.
struct Distances {
  int64_t column, row;
};
Distances GetDistances(const TensorView& view) {
  return {.column = int64_t{view.pitch->c} * view.pitchMultiplier[2],
          .row = int64_t{view.pitch->w} * view.pitch->c * view.pitchMultiplier[0]};
}
// Returns whether the view has no padding behind its rows.
bool IsRowDense(const TensorView& view) {
  const Distances distances = GetDistances(view);
  const uint32_t width = qir::NormalizeTo4D(view.tensor->shape)[qir::Dimensions::W];
  return std::abs(distances.column) * width == std::abs(distances.row);
}
// Returns whether the view has no padding behind its pixels.
bool IsChannelDense(const TensorView& view) {
  return std::abs(GetDistances(view).column) == GetChannels(*view.tensor);
}

bool IsWholeTensor(const TensorView& view) { return IsAtOrigin(view) && IsUnstepped(view); }

// Returns whether commands read the tensor, but none of them as a filter, and the tensor isn't a
// result of the network.
bool IsOnlyReadAsData(const CommandInfoList& commands, const qir::Tensor& tensor) {
  return !commands.ReadersOf(tensor).empty() && commands.WeightUsersOf(tensor).empty() &&
         !tensor.IsGraphOutput();
}

// Returns whether the pixels of a reshape's source and result are the same, and lie in memory in
// the same way. Only their division into rows may differ.
bool KeepsPixelsInMemory(const CommandInfoList& commands, const CommandInfo& reshape) {
  const qir::Tensor &source = *reshape.input().tensor, &result = *reshape.output().tensor;
  // `outputShape` has the channels of the source, and `reshapeShape` has those of the result.
  const bool keepsChannels = reshape.outputShape.c == reshape.reshapeShape.c;
  if (!keepsChannels || source.shape.type != result.shape.type) return false;

  const uint32_t elementsPerPixel = commands.pitches.at(&source).c;  // with padding
  if (elementsPerPixel != commands.pitches.at(&result).c) return false;
  // Each row takes a multiple of 16 bytes. If a pixel takes less than 16, there can be padding
  // behind each row. Rows of another length then have their pixels at other places in memory.
  return elementsPerPixel * GetElementByteSize(reshape.inputShape.type) >= 16;
}

// Returns whether the command only reshapes a tensor, and isn't needed: its result has the same
// bytes in memory as its source, so other commands can read the source instead.
bool IsRemovableReshape(const CommandInfoList& commands, const CommandInfo& command) {
  if (!command.layer->Is<qir::ReshapeLayer>()) return false;
  const qir::Tensor& result = *command.output().tensor;
  // An earlier pass may have let the command write into another tensor than the layer's result, for
  // example directly into a concatenation.
  const bool writesOtherTensor = &result != command.layer->GetOutput();
  if (writesOtherTensor || result.shape.IsDynamic()) return false;
  if (!IsOnlyReadAsData(commands, result)) return false;
  return IsWholeTensor(command.input()) && IsWholeTensor(command.output()) &&
         KeepsPixelsInMemory(commands, command);
}

// Converts the offset of an element in a tensor with the pitch `from` into its offset in a tensor
// with the pitch `to`. Both tensors lie at the same place in memory.
std::array<uint32_t, 4> ConvertOffset(const std::array<uint32_t, 4>& offset,
                                      const TensorPitch& from, const TensorPitch& to) {
  const auto [n, h, w, c] = offset;
  const uint32_t element = ((n * from.h + h) * from.w + w) * from.c + c;
  const uint32_t pixel = element / to.c, row = pixel / to.w;
  return {row / to.h, row % to.h, pixel % to.w, element % to.c};
}

// In memory, each pixel is padded to a multiple of this number of bytes, unless it has few
// channels.
constexpr uint32_t kPixelUnit = 16;

// Returns whether the command writes a tensor that is put together from parts.
bool WritesPart(const CommandInfo& command) {
  const qir::Layer* producer = command.output().tensor->GetProducer();
  return producer && producer->Is<qir::ConcatLayer, qir::StoreLayer>();
}

uint32_t GetPixelBytes(const CIShape& shape) { return shape.c * GetElementByteSize(shape.type); }

// The command writes its result in `reshapeShape` instead of `outputShape`. There can be padding in
// memory behind each pixel and each row. Returns whether this padding may lie at other places than
// if the command wrote its result in `outputShape`.
bool MayMovePadding(const CommandInfo& command) {
  const bool hasPaddedRows = !IsRowDense(command.input()) || !IsRowDense(command.output());
  if (hasPaddedRows) return true;

  // Rows have no padding here, but pixels can have some. It stays where it is if the reshape
  // doesn't change the number of channels.
  const bool keepsChannels = command.outputShape.c == command.reshapeShape.c;
  if (keepsChannels) return false;
  return GetPixelBytes(command.outputShape) % kPixelUnit != 0 || !IsChannelDense(command.output());
}

// Returns whether the command reshapes its result while it writes it, but would write the same
// bytes without the reshape.
bool ReshapesNeedlessly(const CommandInfo& command) {
  const bool isReshaped = command.reshapeShape.type != qir::DataType::Invalid;
  if (!isReshaped) return false;

  // Without the reshape, the command would write with the pitch that DisableReshape sets, which
  // pads each pixel to a multiple of 16 bytes. This pitch can be wrong for pixels of less than 16
  // bytes, and for a part of a larger tensor. Such commands keep their reshape.
  const bool hasSmallPixels = GetPixelBytes(command.outputShape) < kPixelUnit ||
                              GetPixelBytes(command.reshapeShape) < kPixelUnit;
  if (WritesPart(command) || hasSmallPixels) return false;
  return !MayMovePadding(command);
}

// The command computes its result in `outputShape`, and reshapes it to `reshapeShape` while it
// writes it. Removes this reshape, so that the command writes the result in `outputShape`.
void DisableReshape(CommandInfo& command) {
  const CIShape& shape = command.outputShape;
  const uint32_t channelUnit = kPixelUnit / GetElementByteSize(shape.type);
  command.reshapeShape = {};  // stands for no reshape
  command.output().pitch = {shape.w, shape.h, uint32_t(AlignTo(shape.c, channelUnit))};
}

}  // namespace

// Returns whether the layer is a transpose for which the accelerator exchanges rows and columns
// while it writes the result. Also returns true if GetPermutationCode returns std::nullopt, for
// example because the transpose moves the batch. `layer` can be nullptr.
static bool SwapsRowsWhileWriting(const qir::Layer* layer) {
  const auto* transpose = layer ? layer->As<qir::TransposeLayer>() : nullptr;
  if (!transpose) return false;
  const auto steps = GetPermutationCode(*transpose);
  return !steps || (*steps & kSwapsRowsLast) != 0;
}

// Returns whether the command writes more channels than its result has, or may do so once the later
// pass RewriteInvalidCAndInvalidX has changed it.
static bool MayWriteExtraChannels(const CommandInfo& command) {
  // Reads should begin at a multiple of 16 bytes. So if a command needs an input from channel 3 on,
  // for example, RewriteInvalidCAndInvalidX lets it read from channel 0 on. Many commands then also
  // write a result for the additional channels.
  const bool skipsChannels = command.input().offset[qir::Dimensions::C] != 0 ||
                             command.second().offset[qir::Dimensions::C] != 0;
  return skipsChannels || WritesExtraChannels(command);
}

// Returns whether a command can reshape its result, `tensor`, while it writes it.
static bool CanReshapeWhileWriting(const CommandInfo& writer, const qir::Tensor& tensor) {
  // A later pass may remove the command of a StoreLayer, and the reshape with it.
  if (writer.layer->Is<qir::StoreLayer>()) return false;
  // A command can't reshape its result and also move pixels to other places.
  if (SwapsRowsWhileWriting(tensor.GetProducer()) || RearrangesBlocks(writer)) return false;
  // Some commands write more channels than their result has. Such a command can't reshape its
  // result, since the new shape has no room for the additional channels.
  return !MayWriteExtraChannels(writer);
}

// Returns whether the command `writer` can write its result in the shape that the command `reshape`
// would give to it. Then `reshape` isn't needed.
static bool CanReshapeResult(const CommandInfo& writer, const CommandInfo& reshape,
                             TargetId::Kind target) {
  const qir::Tensor &source = *reshape.input().tensor, &result = *reshape.output().tensor;
  // Some commands can't reshape their result, for example those that move pixels into channels.
  if (!CanReshapeWhileWriting(writer, source)) return false;

  // `writer` can't do the reshape if `reshape` reads another number of feature maps than `writer`
  // writes. For example, `writer` may write 2 feature maps with 6 rows each, which `reshape` reads
  // as a single one with 12 rows.
  if (writer.outputShape.n != reshape.inputShape.n) return false;

  // On ZUNA 1.5 and 1.7, `writer` can only do the reshape if `source` and `result` both have 1
  // channel, both have 2 to 4 channels, or both have more. Later versions have no such rule.
  const bool acceptsAnyChannels = target >= TargetId::ZUNA_2_0;
  return acceptsAnyChannels || HaveSimilarChannels(source, result);
}

// Returns whether the command only reshapes a tensor, which the command before it can do as well.
static bool IsErasableReshape(const CommandInfoList& commands, const CommandInfo& command) {
  if (!command.layer->Is<qir::ReshapeLayer>()) return false;
  const qir::Tensor& source = *command.input().tensor;
  const auto writers = commands.WritersOf(source);
  const bool isOnlyReader = !source.IsGraphOutput() && writers.size() == 1 &&
                            commands.ReadersOf(source).size() == 1 &&
                            commands.WeightUsersOf(source).empty();
  return isOnlyReader && CanReshapeResult(*writers[0], command, commands.target);
}

// Lets the command before the reshape write its result in the new shape, and removes the reshape.
static void LetWriterReshape(CommandInfoList& commands, CommandInfo& reshape) {
  // IsErasableReshape has made sure that a single command writes the source.
  CommandInfo& writer = *commands.WritersOf(*reshape.input().tensor)[0];
  writer.output().tensor = reshape.output().tensor;
  writer.reshapeShape = reshape.reshapeShape;
  commands.AddWriter(writer);  // updates the index that tells which commands write a tensor
  commands.Erase(reshape);
}

// Removes commands that only reshape the result of another command, if that command can write its
// result in the new shape itself.
bool ReshapeErasing(CommandInfoList& commands, PassContext&) {
  std::vector<CommandInfo*> reshapes;
  for (CommandInfo& command : commands) {
    if (IsErasableReshape(commands, command)) reshapes.push_back(&command);
  }

  for (CommandInfo* reshape : reshapes) LetWriterReshape(commands, *reshape);
  return true;
}

// Lets the commands that read the reshaped tensor read its source instead, and removes the reshape.
// Both tensors must have the same pixels at the same places in memory. Only the number of pixels
// that form a row can differ.
static void EraseReshape(CommandInfoList& commands, CommandInfo& reshape) {
  qir::Tensor& source = *reshape.input().tensor;
  const qir::Tensor& result = *reshape.output().tensor;
  const TensorPitch sourcePitch = commands.pitches.at(&source);
  const TensorPitch resultPitch = commands.pitches.at(&result);
  for (CommandInfo* reader : commands.ReadersOf(result).vec()) {
    RedirectInputs(commands, *reader, result, [&](TensorView& view) {
      // The reader begins at the same byte as before, but this can be in another row and column.
      view.offset = ConvertOffset(view.offset, /*from=*/resultPitch, /*to=*/sourcePitch);
      view.tensor = &source;
    });
  }
  commands.Erase(reshape);
}

// Removes reshapes that change nothing in memory. Some of them are commands of their own. Others
// are done by a command while it writes its result.
bool ReshapeDisable(CommandInfoList& commands, PassContext&) {
  std::vector<CommandInfo*> removable;
  for (CommandInfo& command : commands) {
    if (IsRemovableReshape(commands, command)) {
      removable.push_back(&command);
    } else if (ReshapesNeedlessly(command)) {
      DisableReshape(command);
    }
  }
  // EraseReshape changes what other commands read. So only call it now that the loop above has
  // checked all commands.
  for (CommandInfo* reshape : removable) EraseReshape(commands, *reshape);
  return true;
}

// In memory, each pixel of a tensor has room for `channelPitch` elements: for 1, for 4, or for as
// many as fill a multiple of 16 bytes. Returns whether ZUNA 1.5 and 1.7 must keep the tensor's
// padding. They must if the channels would also fit into a smaller pitch. For example, 3 channels
// fit into a pitch of 4, so the padding must stay if the pitch is 16.
static bool KeepsPadding(uint32_t channels, uint32_t channelPitch) {
  if (channelPitch == k1C) return false;
  return channelPitch == k4C ? channels == 1 : channels <= 4;
}

// Returns whether a tensor has padding behind its pixels or rows that a command can leave out. With
// padding, each pixel has room for `channelPitch` elements, and each row takes a multiple of 16
// bytes.
static bool HasAvoidablePadding(uint32_t width, uint32_t channels, uint32_t elementSize,
                                uint32_t channelPitch, TargetId::Kind target) {
  if (target < TargetId::ZUNA_2_0 && KeepsPadding(channels, channelPitch)) return false;
  const uint32_t elementsIn16Bytes = 16 / elementSize;
  if (channelPitch == k1C) return width % elementsIn16Bytes != 0;
  if (channelPitch == k4C) {
    const uint32_t pixelsIn16Bytes = elementsIn16Bytes / 4;
    return channels < 4 || width % pixelsIn16Bytes != 0;
  }
  return channels % elementsIn16Bytes != 0;
}

// Returns whether commands can leave out the padding in results of this layer. `layer` is nullptr
// for a tensor that no layer has computed.
static bool CanBeDense(const qir::Layer* layer) {
  if (!layer) return true;
  if (layer->Is<qir::ConcatLayer, qir::StoreLayer, qir::TransposeLayer>()) return false;
  if (!layer->Is<qir::FullyConnectedLayer>()) return true;
  const qir::Dimensions& dims = layer->GetOutput()->shape;
  const bool hasSeveralRows = dims.GetRank() > 1 && dims[dims.GetRank() - 2] != 1;
  return !hasSeveralRows;
}

// Returns whether the command writes the pixels of its result one after the other. It must skip
// none, move no blocks of pixels, read no leading channels, and write no additional ones.
static bool WritesPlainResult(const CommandInfo& command) {
  return command.input().leadingChannels == 0 && command.second().leadingChannels == 0 &&
         IsUnstepped(command.output()) && !RearrangesBlocks(command) &&
         !WritesExtraChannels(command);
}

// Returns whether the command's result, `tensor`, has padding that the command could leave out.
// `channelPitch` is the number of elements from one pixel to the next, with padding.
bool IsPaddedBlockOutput(const CommandInfo& command, uint32_t channelPitch,
                         const qir::Tensor& tensor, TargetId::Kind target) {
  if (!WritesPlainResult(command) || !CanBeDense(tensor.GetProducer())) return false;
  const qir::Dimensions dims = qir::NormalizeTo4D(command.layer->GetOutput()->shape);
  return HasAvoidablePadding(dims[qir::Dimensions::W], dims[qir::Dimensions::C],
                             GetElementByteSize(tensor.shape.type), channelPitch, target);
}

// Returns the pitch of a tensor without padding.
static TensorPitch GetDensePitch(const qir::Tensor& tensor) {
  using qir::Dimensions;
  const Dimensions dims = qir::NormalizeTo4D(tensor.shape);
  return {.w = dims[Dimensions::W], .h = dims[Dimensions::H], .c = dims[Dimensions::C]};
}

// Returns whether any command reads the result of this one.
static bool IsResultRead(const CommandInfoList& commands, const CommandInfo& command) {
  const qir::Tensor& result = *command.output().tensor;
  return !commands.ReadersOf(result).empty() || !commands.WeightUsersOf(result).empty();
}

// Returns whether the command's result has padding that the command can leave out.
static bool HasRemovablePadding(const CommandInfoList& commands, const CommandInfo& command) {
  const qir::Tensor& result = *command.output().tensor;
  return IsPaddedBlockOutput(command, commands.pitches.at(&result).c, result, commands.target);
}

// Lets commands write results without padding behind pixels and rows, if no other command reads
// them. The application may read them, and expects no padding.
bool WriteResultsDensely(CommandInfoList& commands, PassContext&) {
  // Several commands can write parts of one tensor, and HasRemovablePadding needs the tensor's old
  // pitch for each of them. So check all commands before any pitch changes.
  std::vector<CommandInfo*> paddedWriters;
  for (CommandInfo& command : commands) {
    if (IsResultRead(commands, command) || !HasRemovablePadding(commands, command)) continue;
    paddedWriters.push_back(&command);
  }

  for (CommandInfo* command : paddedWriters) {
    const qir::Tensor& result = *command->output().tensor;
    const TensorPitch densePitch = GetDensePitch(result);
    command->writesDensely = true;
    command->output().pitch = densePitch;
    commands.pitches[&result] = densePitch;
  }
  return true;
}

}  // namespace quiren::zuna::V1_X::ci
