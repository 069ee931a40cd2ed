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
  // `outputShape` has the extents before the reshape, and `reshapeShape` those behind it.
  const bool keepsChannels = reshape.outputShape.c == reshape.reshapeShape.c;
  if (!keepsChannels || source.shape.type != result.shape.type) return false;

  const uint32_t elementsPerPixel = commands.pitches.at(&source).c;  // with padding
  if (elementsPerPixel != commands.pitches.at(&result).c) return false;
  // If pixels take less than 16 bytes, there can be padding behind rows, which a reshape moves.
  return elementsPerPixel * GetElementByteSize(reshape.inputShape.type) >= 16;
}

// Returns whether the command only reshapes a tensor, and isn't needed: its result has the same
// bytes in memory as its source, so other commands can read the source instead.
bool IsRemovableReshape(const CommandInfoList& commands, const CommandInfo& command) {
  if (!command.layer->Is<qir::ReshapeLayer>()) return false;
  const qir::Tensor& result = *command.output().tensor;
  const bool writesPartOfOther = &result != command.layer->GetOutput();  // of a concatenation, say
  if (writesPartOfOther || result.shape.IsDynamic()) return false;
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

// Returns whether the padding behind rows or pixels could lie elsewhere in memory if the command
// didn't reshape its result.
bool MayMovePadding(const CommandInfo& command) {
  const bool hasPaddedRows = !IsRowDense(command.input()) || !IsRowDense(command.output());
  if (hasPaddedRows) return true;

  // If pixels keep their channels, they also keep the padding behind them.
  const bool keepsChannels = command.outputShape.c == command.reshapeShape.c;
  if (keepsChannels) return false;
  return GetPixelBytes(command.outputShape) % kPixelUnit != 0 || !IsChannelDense(command.output());
}

// Returns whether the command reshapes its result while it writes it, but would write the same
// bytes without the reshape.
bool ReshapesNeedlessly(const CommandInfo& command) {
  const bool isReshaped = command.reshapeShape.type != qir::DataType::Invalid;
  if (!isReshaped) return false;

  // DisableReshape sets new pitches. These can be wrong for a part of a larger tensor, and for
  // pixels of less than 16 bytes.
  const bool hasSmallPixels = GetPixelBytes(command.outputShape) < kPixelUnit ||
                              GetPixelBytes(command.reshapeShape) < kPixelUnit;
  if (WritesPart(command) || hasSmallPixels) return false;
  return !MayMovePadding(command);
}

// Lets the command write its result in the shape that it has before the reshape.
void DisableReshape(CommandInfo& command) {
  const CIShape& shape = command.outputShape;
  const uint32_t channelUnit = kPixelUnit / GetElementByteSize(shape.type);
  command.reshapeShape = {};  // stands for no reshape
  command.output().pitch = {shape.w, shape.h, uint32_t(AlignTo(shape.c, channelUnit))};
}

}  // namespace

// Returns whether the layer is a transpose for which the accelerator exchanges rows and columns
// while it writes the result. Also returns true for a transpose that has no permutation code, for
// example because it moves the batch. `layer` can be nullptr.
static bool SwapsRowsWhileWriting(const qir::Layer* layer) {
  const auto* transpose = layer ? layer->As<qir::TransposeLayer>() : nullptr;
  if (!transpose) return false;
  const auto steps = GetPermutationCode(*transpose);
  return !steps || (*steps & kSwapsRowsLast) != 0;
}

// Returns whether the command writes more channels than its result has, or may do so once the later
// pass RewriteInvalidCAndInvalidX has changed it.
static bool MayWriteExtraChannels(const CommandInfo& command) {
  // RewriteInvalidCAndInvalidX lets commands begin to read at a multiple of 16 bytes. So a command
  // that doesn't need the first channels of an input may then read, and write, some of them
  // nevertheless.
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
  // The new shape only has room for the channels of the result.
  return !MayWriteExtraChannels(writer);
}

// Returns whether the command `writer` can write its result in the shape that the command `reshape`
// would give to it. Then `reshape` isn't needed.
static bool CanReshapeResult(const CommandInfo& writer, const CommandInfo& reshape,
                             TargetId::Kind target) {
  const qir::Tensor &source = *reshape.input().tensor, &result = *reshape.output().tensor;
  // For example, a command that moves pixels to other places can't reshape its result as well.
  if (!CanReshapeWhileWriting(writer, source)) return false;

  // Both commands must divide the tensor into the same number of feature maps.
  if (writer.outputShape.n != reshape.inputShape.n) return false;

  // On ZUNA 1.5 and 1.7, `writer` can't replace `reshape` if the reshape may change the layout of
  // pixels. The layout can differ between tensors with 1 channel, with 2 to 4 channels, and with
  // more.
  const bool mayChangeLayout = target >= TargetId::ZUNA_2_0;
  return mayChangeLayout || HaveSimilarChannels(source, result);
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
// Both tensors must have the same bytes in memory. Only the lengths of their rows can differ.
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
  // This changes what other commands read, so it has to wait until all of them are checked.
  for (CommandInfo* reshape : removable) EraseReshape(commands, *reshape);
  return true;
}

// Returns whether ZUNA 1.5 and 1.7 can't leave out the padding of pixels with so few channels. In
// memory, a pixel has room for `channelPitch` elements.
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
