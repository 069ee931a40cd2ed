#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/Transpose.h"
#include "proprietary/backends/zuna/v1/ci/passes/CommandPasses.h"
#include "proprietary/backends/zuna/v1/ci/passes/Views.h"

namespace quiren::zuna::V1_X::ci {
namespace {

using compiler::TargetId;

bool RearrangesBlocks(const CommandInfo& command) {
  return qir::FindLayer<qir::DepthToSpaceLayer>(*command.layer) ||
         qir::FindLayer<qir::SpaceToBatchLayer>(*command.layer) ||
         qir::FindLayer<qir::SpaceToDepthLayer>(*command.layer);
}

// Old generations don't regroup channels of one layout into another.
uint32_t GetChannelClass(uint32_t channels) { return channels == 1 ? 0 : channels < 5 ? 1 : 2; }

struct Steps {
  int64_t column, row;
};
Steps GetSteps(const TensorView& view) {
  const int64_t column = int64_t{view.pitch->c} * view.pitchMultiplier[2];
  const int64_t row = int64_t{view.pitch->w} * view.pitch->c * view.pitchMultiplier[0];
  return view.isTransposed ? Steps{row, column} : Steps{column, row};
}
bool IsRowDense(const TensorView& view) {
  const Steps steps = GetSteps(view);
  return std::abs(steps.column) * qir::NormalizeTo4D(view.tensor->shape)[2] == std::abs(steps.row);
}
bool IsChannelDense(const TensorView& view) {
  return std::abs(GetSteps(view).column) == GetChannels(*view.tensor);
}

// Whether both sides lie in memory in the same way, and everybody can read the input.
bool IsRemovable(const CommandInfoList& commands, const CommandInfo& command) {
  if (!command.layer->Is<qir::ReshapeLayer>()) return false;
  const TensorView &read = command.input(), &written = command.output();
  const qir::Tensor &source = *read.tensor, &result = *written.tensor;
  if (&result != command.layer->GetOutput()) return false;  // it writes a part of another tensor
  const uint32_t pitch = commands.pitches.at(&source).c;
  return command.outputShape.c == command.reshapeShape.c && !commands.ReadersOf(result).empty() &&
         commands.WeightUsersOf(result).empty() && !result.IsGraphOutput() &&
         !result.shape.IsDynamic() && source.shape.type == result.shape.type && IsAtOrigin(read) &&
         IsAtOrigin(written) && IsUnstepped(read) && IsUnstepped(written) &&
         pitch == commands.pitches.at(&result).c &&
         pitch * GetElementByteSize(command.inputShape.type) >= 16;
}

// A reshape that leaves every pixel whole can be a copy from the start to the end.
void MakePlainCopy(CommandInfo& command) {
  const CIShape &from = command.outputShape, &to = command.reshapeShape;
  const uint32_t size = GetElementByteSize(from.type);
  const qir::Layer* producer = command.output().tensor->GetProducer();
  if (from.c * size < 16 || to.c * GetElementByteSize(to.type) < 16) return;
  if (producer && producer->Is<qir::ConcatLayer, qir::StoreLayer>()) return;  // it writes a part
  if (!IsRowDense(command.input()) || !IsRowDense(command.output())) return;
  // Where the channels differ there may be no gap behind those that are written.
  if (from.c != to.c && (from.c * size % 16 != 0 || !IsChannelDense(command.output()))) return;
  command.reshapeShape = {};
  command.output().pitch = {from.w, from.h, uint32_t(AlignTo(from.c, 16 / size))};
}

}  // namespace

// Whoever computes the input of a reshape can write it in its new shape.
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
    const CommandInfo& writer = *writers[0];
    const qir::Layer* producer = source.GetProducer();
    const auto* transpose = producer ? producer->As<qir::TransposeLayer>() : nullptr;
    if (transpose && GetPermutationCode(*transpose).value_or(kSwapsRowsLast) & kSwapsRowsLast) {
      continue;
    }
    if (writer.input().offset[3] != 0 || writer.second().offset[3] != 0 ||
        writer.outputShape.n != command.inputShape.n || RearrangesBlocks(writer) ||
        writer.layer->Is<qir::StoreLayer>() ||  // whose commands may vanish
        WritesExtraChannels(writer)) {
      continue;
    }
    if (commands.target < TargetId::ZUNA_2_0 &&
        GetChannelClass(GetChannels(source)) !=
            GetChannelClass(GetChannels(*command.output().tensor))) {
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
        // The same place, in the extents of the other tensor.
        auto& [n, h, w, c] = view.offset;
        uint32_t place = ((n * from.h + h) * from.w + w) * from.c + c;
        c = place % to.c;
        place /= to.c;
        w = place % to.w;
        place /= to.w;
        h = place % to.h;
        n = place / to.h;
        view.tensor = &source;
      });
    }
    commands.Erase(*reshape);
  }
  return true;
}

bool IsPaddedBlockOutput(const CommandInfo& command, uint32_t channelPitch,
                         const qir::Tensor& tensor, TargetId::Kind target) {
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
  const qir::Dimensions dims = qir::NormalizeTo4D(command.layer->GetOutput()->shape);
  const uint32_t width = dims[2], channels = dims[3], size = GetElementByteSize(tensor.shape.type);
  if (channelPitch == k1C) return width % (16 / size) != 0;
  if (channelPitch == k4C) {
    if (channels == 1) return target >= TargetId::ZUNA_2_0;
    return channels < 4 || width % (4 / size) != 0;
  }
  return channels % (16 / size) != 0 && (target >= TargetId::ZUNA_2_0 || channels > 4);
}

// What leaves the commands needs no room between pixels, where the accelerator can do without.
bool ReshapePostprocessing(CommandInfoList& commands, PassContext&) {
  std::unordered_map<const qir::Tensor*, TensorPitch> dense;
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
    dense.emplace(&result, pitch);
  }
  for (const auto& [tensor, pitch] : dense) commands.pitches[tensor] = pitch;
  return true;
}

}  // namespace quiren::zuna::V1_X::ci
