#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/Transpose.h"
#include "proprietary/backends/zuna/v1/ci/passes/CommandPasses.h"
#include "proprietary/backends/zuna/v1/ci/passes/Views.h"

// Passes that remove or simplify the commands of reshapes, and the padding of results.

namespace quiren::zuna::V1_X::ci {
namespace {

using compiler::TargetId;

// Returns whether the command moves blocks of pixels into channels or the batch, or back.
bool RearrangesBlocks(const CommandInfo& command) {
  return qir::FindLayer<qir::DepthToSpaceLayer>(*command.layer) ||
         qir::FindLayer<qir::SpaceToBatchLayer>(*command.layer) ||
         qir::FindLayer<qir::SpaceToDepthLayer>(*command.layer);
}

// Returns the narrowest mode in which a tensor with this number of channels can lie.
uint32_t GetNarrowestMode(uint32_t channels) {
  return channels == 1 ? k1C : channels <= 4 ? k4C : k16C;
}

// How many elements lie in memory from one column of a view to the next, and from one row to the
// next.
struct Distances {
  int64_t column, row;
};
Distances GetDistances(const TensorView& view) {
  const int64_t column = int64_t{view.pitch->c} * view.pitchMultiplier[2];
  const int64_t row = int64_t{view.pitch->w} * view.pitch->c * view.pitchMultiplier[0];
  return view.isTransposed ? Distances{row, column} : Distances{column, row};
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

// Returns whether the command only reshapes a tensor, and isn't needed: the commands that read its
// result can read its input instead, because both lie in memory in the same way.
bool IsRemovable(const CommandInfoList& commands, const CommandInfo& command) {
  if (!command.layer->Is<qir::ReshapeLayer>()) return false;
  const TensorView &read = command.input(), &written = command.output();
  const qir::Tensor &source = *read.tensor, &result = *written.tensor;
  if (&result != command.layer->GetOutput()) return false;  // it writes a part of another tensor

  // Other commands must read the result as data. A filter or a result of the network must stay.
  const bool isOnlyRead = !commands.ReadersOf(result).empty() &&
                          commands.WeightUsersOf(result).empty() && !result.IsGraphOutput();
  const bool areWholeTensors = IsAtOrigin(read) && IsAtOrigin(written) && IsUnstepped(read) &&
                               IsUnstepped(written) && !result.shape.IsDynamic();
  if (!isOnlyRead || !areWholeTensors) return false;

  // The reshape must keep the channels of each pixel, and pixels must take at least 16 bytes.
  const uint32_t pitch = commands.pitches.at(&source).c;
  return source.shape.type == result.shape.type &&
         command.outputShape.c == command.reshapeShape.c &&
         pitch == commands.pitches.at(&result).c &&
         pitch * GetElementByteSize(command.inputShape.type) >= 16;
}

// Two tensors with the pitches `from` and `to` lie at the same place in memory. Returns which
// offset in the second has the position in memory that `offset` has in the first.
std::array<uint32_t, 4> ConvertOffset(const std::array<uint32_t, 4>& offset,
                                      const TensorPitch& from, const TensorPitch& to) {
  const auto [n, h, w, c] = offset;
  const uint32_t element = ((n * from.h + h) * from.w + w) * from.c + c;
  const uint32_t pixel = element / to.c, row = pixel / to.w;
  return {row / to.h, row % to.h, pixel % to.w, element % to.c};
}

// Turns off the reshape of a command's result where it makes no difference. A command can reshape
// its result while it writes it, from `outputShape` to `reshapeShape`. Without padding that the
// reshape would move, it writes the same bytes in either shape.
void DisableReshapeIfEqual(CommandInfo& command) {
  constexpr uint32_t kMinPixelBytes = 16;
  const CIShape &from = command.outputShape, &to = command.reshapeShape;
  const uint32_t size = GetElementByteSize(from.type);

  // Pixels of fewer bytes have layouts of their own.
  if (from.c * size < kMinPixelBytes || to.c * GetElementByteSize(to.type) < kMinPixelBytes) return;

  // The results of these layers consist of parts, of which this command writes only one.
  const qir::Layer* producer = command.output().tensor->GetProducer();
  if (producer && producer->Is<qir::ConcatLayer, qir::StoreLayer>()) return;
  // No row may have padding and, if the reshape changes the number of channels, no pixel.
  if (!IsRowDense(command.input()) || !IsRowDense(command.output())) return;
  if (from.c != to.c && (from.c * size % 16 != 0 || !IsChannelDense(command.output()))) return;

  // An empty shape stands for no reshape. From now on, pixels take a multiple of 16 bytes.
  command.reshapeShape = {};
  command.output().pitch = {from.w, from.h, uint32_t(AlignTo(from.c, 16 / size))};
}

}  // namespace

// Returns whether the command `writer` can reshape its result while it writes it. Then the command
// `reshape` isn't needed, which only reshapes this result.
static bool CanReshapeResult(const CommandInfo& writer, const CommandInfo& reshape,
                             TargetId::Kind target) {
  const qir::Tensor& result = *reshape.input().tensor;
  const qir::Layer* producer = result.GetProducer();
  // A transpose that exchanges rows and columns while it writes can't reshape as well.
  const auto* transpose = producer ? producer->As<qir::TransposeLayer>() : nullptr;
  if (transpose && GetPermutationCode(*transpose).value_or(kSwapsRowsLast) & kSwapsRowsLast) {
    return false;
  }

  // The writer must read its operands from the first channel on, and compute as many feature maps
  // as the reshape reads. Some kinds of layers can't reshape, either.
  const bool readsFromFirstChannel = writer.input().offset[qir::Dimensions::C] == 0 &&
                                     writer.second().offset[qir::Dimensions::C] == 0;
  const bool keepsBatch = writer.outputShape.n == reshape.inputShape.n;
  if (!readsFromFirstChannel || !keepsBatch || RearrangesBlocks(writer) ||
      writer.layer->Is<qir::StoreLayer>() ||  // StoreLayerErasing may remove its commands
      WritesExtraChannels(writer)) {
    return false;
  }

  // On ZUNA 1.5 and 1.7, the reshape must keep the mode in which the tensor lies in memory. The
  // modes are for tensors of 1 channel, of up to 4, and of more.
  return target >= TargetId::ZUNA_2_0 ||
         GetNarrowestMode(GetChannels(result)) ==
             GetNarrowestMode(GetChannels(*reshape.output().tensor));
}

// Removes the commands of reshapes where the command before can reshape its result while it writes
// it.
bool ReshapeErasing(CommandInfoList& commands, PassContext&) {
  // Find these reshapes. One command must write the source, and nothing else may need it.
  std::vector<CommandInfo*> reshapes;
  for (CommandInfo& command : commands) {
    if (!command.layer->Is<qir::ReshapeLayer>()) continue;
    const qir::Tensor& source = *command.input().tensor;
    const auto writers = commands.WritersOf(source);
    const bool isOnlyReader = !source.IsGraphOutput() && writers.size() == 1 &&
                              commands.ReadersOf(source).size() == 1 &&
                              commands.WeightUsersOf(source).empty();
    if (isOnlyReader && CanReshapeResult(*writers[0], command, commands.target)) {
      reshapes.push_back(&command);
    }
  }

  // Let the command before write the reshaped tensor.
  for (CommandInfo* reshape : reshapes) {
    // Of several reshapes in a row, the first ones are gone by now.
    CommandInfo* writer = commands.WritersOf(*reshape->input().tensor)[0];
    writer->output().tensor = reshape->output().tensor;
    writer->reshapeShape = reshape->reshapeShape;
    commands.AddWriter(*writer);
    commands.Erase(*reshape);
  }
  return true;
}

// Removes reshapes that change nothing in memory: the commands behind them read the source of the
// reshape instead. Other commands that reshape their result stop doing so where it makes no
// difference.
bool ReshapeDisable(CommandInfoList& commands, PassContext&) {
  // Find the reshapes to remove.
  std::vector<CommandInfo*> removable;
  for (CommandInfo& command : commands) {
    if (IsRemovable(commands, command)) {
      removable.push_back(&command);
    } else if (command.reshapeShape.type != qir::DataType::Invalid) {
      DisableReshapeIfEqual(command);
    }
  }

  // Both tensors of such a reshape lie at the same place in memory, but have other extents. So a
  // command that reads a part of its result gets the offset that this part has in the source.
  for (CommandInfo* reshape : removable) {
    qir::Tensor& source = *reshape->input().tensor;
    const qir::Tensor& result = *reshape->output().tensor;
    const TensorPitch from = commands.pitches.at(&result), to = commands.pitches.at(&source);
    for (CommandInfo* reader : commands.ReadersOf(result).vec()) {
      RedirectInputs(commands, *reader, result, [&](TensorView& view) {
        view.offset = ConvertOffset(view.offset, from, to);
        view.tensor = &source;
      });
    }
    commands.Erase(*reshape);
  }
  return true;
}

// Rows are padded to multiples of 16 bytes. Pixels are padded to 4 channels in k4C, and to
// multiples of 16 bytes in k16C. Returns whether a tensor with this width and so many channels has
// padding that a command can leave out. `elementSize` is in bytes.
static bool HasAvoidablePadding(uint32_t width, uint32_t channels, uint32_t elementSize,
                                uint32_t channelPitch, TargetId::Kind target) {
  if (channelPitch == k1C) return width % (16 / elementSize) != 0;
  if (channelPitch == k4C) {
    if (channels == 1) return target >= TargetId::ZUNA_2_0;
    return channels < 4 || width % (4 / elementSize) != 0;
  }
  const bool arePixelsPadded = channels % (16 / elementSize) != 0;
  return arePixelsPadded && (target >= TargetId::ZUNA_2_0 || channels > 4);
}

// Returns whether the command leaves padding behind the pixels or rows of the tensor that it
// writes, and could leave it out. The application doesn't expect padding in the network's results.
// `channelPitch` is the number of elements from one pixel to the next.
bool IsPaddedBlockOutput(const CommandInfo& command, uint32_t channelPitch,
                         const qir::Tensor& tensor, TargetId::Kind target) {
  // Only commands that write their result as it is can leave out padding.
  if (command.input().leadingChannels != 0 || command.second().leadingChannels != 0 ||
      !IsUnstepped(command.output()) || RearrangesBlocks(command) || WritesExtraChannels(command)) {
    return false;
  }

  // Nor can it be left out in tensors that are put together from parts, in the results of
  // transposes, and in those of a fully connected layer with several rows.
  const qir::Layer* producer = tensor.GetProducer();
  if (producer && producer->Is<qir::ConcatLayer, qir::StoreLayer, qir::TransposeLayer>()) {
    return false;
  }
  if (producer && producer->Is<qir::FullyConnectedLayer>()) {
    const qir::Dimensions& dims = producer->GetOutput()->shape;
    const bool hasSeveralRows = dims.GetRank() > 1 && dims[dims.GetRank() - 2] != 1;
    if (hasSeveralRows) return false;
  }

  const qir::Dimensions dims = qir::NormalizeTo4D(command.layer->GetOutput()->shape);
  return HasAvoidablePadding(dims[qir::Dimensions::W], dims[qir::Dimensions::C],
                             GetElementByteSize(tensor.shape.type), channelPitch, target);
}

// Lets commands write tensors without padding, if they can, where no other command reads them. The
// application or another accelerator may read these tensors. Usually, commands leave padding behind
// the pixels and rows that they write.
bool ReshapePostprocessing(CommandInfoList& commands, PassContext&) {
  std::unordered_map<const qir::Tensor*, TensorPitch> densePitches;
  for (CommandInfo& command : commands) {
    const qir::Tensor& result = *command.output().tensor;
    if (!commands.ReadersOf(result).empty() || !commands.WeightUsersOf(result).empty()) continue;
    if (!IsPaddedBlockOutput(command, commands.pitches.at(&result).c, result, commands.target)) {
      continue;
    }

    // Without padding, the pitch, which is the room in memory along each axis, is the tensor's own
    // width, height and channels.
    const qir::Dimensions dims = qir::NormalizeTo4D(result.shape);
    const TensorPitch pitch{dims[2], dims[1], dims[3]};
    command.output().pitch = pitch;
    command.writesDensely = true;
    densePitches.emplace(&result, pitch);
  }

  // Only now, since several commands can write parts of one tensor, and each looks at its old
  // pitch.
  for (const auto& [tensor, pitch] : densePitches) commands.pitches[tensor] = pitch;
  return true;
}

}  // namespace quiren::zuna::V1_X::ci
