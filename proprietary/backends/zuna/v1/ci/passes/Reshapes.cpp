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

// Elements in memory from one column of a view to the next, and from one row to the next.
struct Steps {
  int64_t column, row;
};
Steps GetSteps(const TensorView& view) {
  const int64_t column = int64_t{view.pitch->c} * view.pitchMultiplier[2];
  const int64_t row = int64_t{view.pitch->w} * view.pitch->c * view.pitchMultiplier[0];
  return view.isTransposed ? Steps{row, column} : Steps{column, row};
}
// Returns whether the view has no padding behind its rows.
bool IsRowDense(const TensorView& view) {
  const Steps steps = GetSteps(view);
  return std::abs(steps.column) * qir::NormalizeTo4D(view.tensor->shape)[2] == std::abs(steps.row);
}
// Returns whether the view has no padding behind its pixels.
bool IsChannelDense(const TensorView& view) {
  return std::abs(GetSteps(view).column) == GetChannels(*view.tensor);
}

// Returns whether the command only reshapes, and the commands that read its result could read its
// input instead, because the same elements lie in memory in the same way.
bool IsRemovable(const CommandInfoList& commands, const CommandInfo& command) {
  if (!command.layer->Is<qir::ReshapeLayer>()) return false;
  const TensorView &read = command.input(), &written = command.output();
  const qir::Tensor &source = *read.tensor, &result = *written.tensor;
  if (&result != command.layer->GetOutput()) return false;  // it writes a part of another tensor
  const bool isOnlyRead = !commands.ReadersOf(result).empty() &&
                          commands.WeightUsersOf(result).empty() && !result.IsGraphOutput();
  const bool areWholeTensors = IsAtOrigin(read) && IsAtOrigin(written) && IsUnstepped(read) &&
                               IsUnstepped(written) && !result.shape.IsDynamic();
  if (!isOnlyRead || !areWholeTensors) return false;

  // The pixels must be the same on both sides, with at least 16 bytes each.
  const uint32_t pitch = commands.pitches.at(&source).c;
  return source.shape.type == result.shape.type &&
         command.outputShape.c == command.reshapeShape.c &&
         pitch == commands.pitches.at(&result).c &&
         pitch * GetElementByteSize(command.inputShape.type) >= 16;
}

// Replaces a reshape by a plain copy if both write the same bytes. The command then writes its
// result with the extents of its input.
void MakePlainCopy(CommandInfo& command) {
  const CIShape &from = command.outputShape, &to = command.reshapeShape;
  const uint32_t size = GetElementByteSize(from.type);
  const qir::Layer* producer = command.output().tensor->GetProducer();
  if (from.c * size < 16 || to.c * GetElementByteSize(to.type) < 16) return;
  // Such a command writes only a part of its tensor.
  if (producer && producer->Is<qir::ConcatLayer, qir::StoreLayer>()) return;
  if (!IsRowDense(command.input()) || !IsRowDense(command.output())) return;
  // Pixels of another size only fit if the pixels on both sides follow each other without padding.
  if (from.c != to.c && (from.c * size % 16 != 0 || !IsChannelDense(command.output()))) return;
  command.reshapeShape = {};
  command.output().pitch = {from.w, from.h, uint32_t(AlignTo(from.c, 16 / size))};
}

}  // namespace

// Removes the commands of reshapes whose input is written by a single command that can reshape its
// result itself.
bool ReshapeErasing(CommandInfoList& commands, PassContext&) {
  std::vector<CommandInfo*> reshapes;
  for (CommandInfo& command : commands) {
    if (!command.layer->Is<qir::ReshapeLayer>()) continue;
    const qir::Tensor& source = *command.input().tensor;
    const auto writers = commands.WritersOf(source);
    if (source.IsGraphOutput() || writers.size() != 1 || commands.ReadersOf(source).size() != 1 ||
        !commands.WeightUsersOf(source).empty()) {
      continue;
    }

    // Some commands can't reshape what they write.
    const CommandInfo& writer = *writers[0];
    const qir::Layer* producer = source.GetProducer();
    const auto* transpose = producer ? producer->As<qir::TransposeLayer>() : nullptr;
    if (transpose && GetPermutationCode(*transpose).value_or(kSwapsRowsLast) & kSwapsRowsLast) {
      continue;
    }
    if (writer.input().offset[3] != 0 || writer.second().offset[3] != 0 ||
        writer.outputShape.n != command.inputShape.n || RearrangesBlocks(writer) ||
        writer.layer->Is<qir::StoreLayer>() ||  // StoreLayerErasing may remove its commands
        WritesExtraChannels(writer)) {
      continue;
    }
    // ZUNA 1.5 and 1.7 can't change the mode in which channels lie in memory on the way.
    if (commands.target < TargetId::ZUNA_2_0 &&
        GetNarrowestMode(GetChannels(source)) !=
            GetNarrowestMode(GetChannels(*command.output().tensor))) {
      continue;
    }
    reshapes.push_back(&command);
  }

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

// Removes the commands of reshapes that change nothing in memory, and turns others into plain
// copies.
bool ReshapeDisable(CommandInfoList& commands, PassContext&) {
  std::vector<CommandInfo*> removable;
  for (CommandInfo& command : commands) {
    if (IsRemovable(commands, command)) {
      removable.push_back(&command);
    } else if (command.reshapeShape.type != qir::DataType::Invalid) {
      MakePlainCopy(command);
    }
  }

  for (CommandInfo* reshape : removable) {
    qir::Tensor& source = *reshape->input().tensor;
    const qir::Tensor& result = *reshape->output().tensor;
    const TensorPitch from = commands.pitches.at(&result), to = commands.pitches.at(&source);
    for (CommandInfo* reader : commands.ReadersOf(result).vec()) {
      RedirectInputs(commands, *reader, result, [&](TensorView& view) {
        // Find the same position in memory, counted in elements, with the extents of `source`.
        auto& [n, h, w, c] = view.offset;
        uint32_t position = ((n * from.h + h) * from.w + w) * from.c + c;
        c = position % to.c;
        position /= to.c;
        w = position % to.w;
        position /= to.w;
        h = position % to.h;
        n = position / to.h;
        view.tensor = &source;
      });
    }
    commands.Erase(*reshape);
  }
  return true;
}

bool IsPaddedBlockOutput(const CommandInfo& command, uint32_t channelPitch,
                         const qir::Tensor& tensor, TargetId::Kind target) {
  // Only commands that write their result as it is can leave out padding.
  if (command.input().invalidC != 0 || command.second().invalidC != 0 ||
      !IsUnstepped(command.output()) || RearrangesBlocks(command) || WritesExtraChannels(command)) {
    return false;
  }
  const qir::Layer* producer = tensor.GetProducer();
  if (producer && producer->Is<qir::ConcatLayer, qir::StoreLayer, qir::TransposeLayer>()) {
    return false;
  }
  if (producer && producer->Is<qir::FullyConnectedLayer>()) {
    const qir::Dimensions& dims = producer->GetOutput()->shape;
    if (dims.GetRank() > 1 && dims[dims.GetRank() - 2] != 1) return false;
  }

  // Rows are padded to multiples of 16 bytes, and pixels too unless they have few channels.
  const qir::Dimensions dims = qir::NormalizeTo4D(command.layer->GetOutput()->shape);
  const uint32_t width = dims[2], channels = dims[3], size = GetElementByteSize(tensor.shape.type);
  if (channelPitch == k1C) return width % (16 / size) != 0;
  if (channelPitch == k4C) {
    if (channels == 1) return target >= TargetId::ZUNA_2_0;
    return channels < 4 || width % (4 / size) != 0;
  }
  return channels % (16 / size) != 0 && (target >= TargetId::ZUNA_2_0 || channels > 4);
}

// Removes the padding behind the pixels and rows of tensors that no command reads, where the
// accelerator can write them without. These tensors are results for the application or for another
// accelerator.
bool ReshapePostprocessing(CommandInfoList& commands, PassContext&) {
  std::unordered_map<const qir::Tensor*, TensorPitch> densePitches;
  for (CommandInfo& command : commands) {
    const qir::Tensor& result = *command.output().tensor;
    if (!commands.ReadersOf(result).empty() || !commands.WeightUsersOf(result).empty()) continue;
    if (!IsPaddedBlockOutput(command, commands.pitches.at(&result).c, result, commands.target)) {
      continue;
    }
    const qir::Dimensions dims = qir::NormalizeTo4D(result.shape);
    const TensorPitch pitch{dims[2], dims[1], dims[3]};
    command.output().pitch = pitch;
    command.writesDensely = true;
    densePitches.emplace(&result, pitch);
  }
  for (const auto& [tensor, pitch] : densePitches) commands.pitches[tensor] = pitch;
  return true;
}

}  // namespace quiren::zuna::V1_X::ci
