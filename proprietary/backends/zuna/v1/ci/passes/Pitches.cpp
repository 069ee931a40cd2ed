#include "common/Arithmetic.h"
#include "common/Log.h"
#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/v1/ci/passes/CommandPasses.h"
#include "proprietary/backends/zuna/v1/ci/passes/Views.h"
#include "proprietary/backends/zuna/v1/tiling/BlockConfigs.h"
#include "qir/Dump.h"

namespace quiren::zuna::V1_X::ci {
namespace {

template <typename... T>
bool Has(const CommandInfo& command) {
  return (qir::FindLayer<T>(*command.layer) || ...);
}

// Decides for each tensor how many channels lie side by side: as few as all its writers and readers
// can handle.
class TensorPitchAnalysis {
 public:
  // Unless `allowsNarrow`, only commands that can do nothing else get tensors of few channels.
  TensorPitchAnalysis(CommandInfoList& commands, const PassContext& context, bool allowsNarrow)
      : commands_(commands), context_(context), allowsNarrow_(allowsNarrow) {}

  bool Run() {
    for (auto command = commands_.end(); command != commands_.begin();) {
      if (!PlaceBackward(*--command)) return false;
    }
    if (changed_) PropagateForward();
    SetPitches();
    return true;
  }

 private:
  // The result's layout says nothing of the input's.
  static bool IsDecoupled(const CommandInfo& command) {
    return Has<qir::ReshapeLayer, qir::ConvolutionBase, qir::DepthToSpaceLayer,
               qir::SpaceToDepthLayer>(command);
  }
  static bool IsCopy(const CommandInfo& command) {
    return Has<qir::ConcatLayer, qir::LoadLayer, qir::StoreLayer>(command);
  }
  static uint32_t GetDefaultModes(const qir::Tensor& tensor) {
    return GetChannels(tensor) <= 4 ? k4C | k16C : k16C;
  }

  // Whether the engines can write blocks of so few channels here.
  bool CanTileWith(const CommandInfo& command, tile::Block::Id block) const {
    const auto info = tile::MakeTileLayerInfo(command);
    return info && tile::CanTile(context_.tiling, {*info},
                                 {.skipPitches = true, .block = static_cast<uint8_t>(block)});
  }

  uint32_t GetOutputModes(const CommandInfo& command) const {
    const qir::Tensor& result = *command.output().tensor;
    const uint32_t channels = GetChannels(result);
    if (channels > 4) return k16C;
    if (Has<qir::SpaceToDepthLayer, qir::DepthToSpaceLayer>(command)) {
      return channels == 4 ? k4C : k1C;
    }
    const uint32_t modes = QueryOutputTensorModes(commands_.target, *command.layer);
    const bool hasReshape = command.reshapeShape.type != qir::DataType::Invalid;
    if (hasReshape && commands_.target < compiler::TargetId::ZUNA_2_0) return modes;
    if (Has<qir::LoadLayer>(command)) return modes & GetDefaultModes(result);
    // A reader may have no other choice.
    const auto stored = modes_.find(&result);
    const bool mayBeNarrow = allowsNarrow_ || (stored != modes_.end() && !(stored->second & k16C));
    uint32_t possible = k16C;
    if (mayBeNarrow && channels == 1 && CanTileWith(command, tile::Block::W32H16C1)) {
      possible |= k1C;
    }
    if (mayBeNarrow && CanTileWith(command, tile::Block::W16H8C4)) possible |= k4C;
    return possible & modes & GetDefaultModes(result);
  }

  bool PlaceBackward(const CommandInfo& command) {
    changed_ |= IsCopy(command);
    const qir::Tensor& result = *command.output().tensor;
    const auto stored = modes_.find(&result);
    const uint32_t known = stored == modes_.end() ? ~0u : stored->second;
    if (!Place(result, GetOutputModes(command), known)) return false;
    const uint32_t modes = modes_[&result];
    if (!PlaceInput(command, command.input(), IsDecoupled(command) ? ~0u : modes, false)) {
      return false;
    }
    // No command may write the filter: the caller can give it in the order that it is read in.
    if (command.weight() && !Place(*command.weight().tensor, k16C, ~0u)) return false;
    return !command.second() || PlaceInput(command, command.second(), modes, true);
  }

  bool PlaceInput(const CommandInfo& command, const TensorView& view, uint32_t given,
                  bool isSecond) {
    uint32_t modes = QueryInputTensorModes(commands_.target, *command.layer, isSecond);
    if (!command.layer->Is<qir::ConvolutionBase>()) modes &= GetDefaultModes(*view.tensor);
    if (view.pitchMultiplier[2] != 1) modes &= k16C;
    return Place(*view.tensor, modes, given);
  }

  bool Place(const qir::Tensor& tensor, uint32_t modes, uint32_t given) {
    const auto [stored, isNew] = modes_.try_emplace(&tensor, ~0u);
    const uint32_t left = modes & given & stored->second;
    if (left == 0) {
      const qir::Layer* producer = tensor.GetProducer();
      LogError(
          "TPA::PlaceUniformTensorPitchInMap:\nCannot find pitch mode for the output of the "
          "layer\n{}",
          producer ? qir::GetLayerLabel(*producer) : "");
      return false;
    }
    changed_ |= left != modes || (given != ~0u && left != given);
    stored->second = left;
    return true;
  }

  void PropagateForward() {
    std::unordered_set<const CommandInfo*> visited;
    const auto isEnd = [](const CommandInfo& command) {
      return IsDecoupled(command) && !IsCopy(command);
    };
    for (const CommandInfo& start : commands_) {
      if (isEnd(start) || visited.contains(&start)) continue;
      llvm::SmallVector<const CommandInfo*, 8> stack = {&start};
      while (!stack.empty()) {
        const CommandInfo& command = *stack.pop_back_val();
        visited.insert(&command);
        uint32_t modes = modes_[command.input().tensor];
        if (command.second() && GetFirstLayer(*command.layer).Is<qir::ElementWiseBase>()) {
          modes &= modes_[command.second().tensor];
          modes_[command.input().tensor] = modes_[command.second().tensor] = modes;
        }
        uint32_t& result = modes_[command.output().tensor];
        if (result == modes) continue;
        uint32_t next = modes & result;
        if (IsCopy(command) && modes & (k1C | k4C)) {
          next = modes & k1C ? k1C | k4C | k16C : k4C | k16C;
        }
        if (next == 0 || next == result) continue;
        result = next;
        for (const CommandInfo* reader : commands_.ReadersOf(*command.output().tensor)) {
          if (!isEnd(*reader)) stack.push_back(reader);
        }
      }
    }
  }

  // A pixel is as wide as the narrowest mode, a row a multiple of 16 bytes.
  static TensorPitch MakePitch(const qir::Tensor& tensor, uint32_t modes) {
    const qir::Dimensions dims = qir::NormalizeTo4D(tensor.shape);
    const uint32_t channels = dims[3], unit = 16 / GetElementByteSize(tensor.shape.type);
    TensorPitch pitch{dims[2], dims[1], 0};
    if (modes & k1C && channels <= 1) {
      pitch.c = 1;
    } else if (modes & k4C && channels <= 4) {
      pitch.c = 4;
    } else {
      pitch.c = AlignTo(channels, unit);
    }
    if (pitch.w * pitch.c % unit != 0) pitch.w = AlignTo(pitch.w * pitch.c, unit) / pitch.c;
    return pitch;
  }

  void SetPitches() {
    commands_.pitches.clear();
    for (const auto& [tensor, modes] : modes_)
      commands_.pitches[tensor] = MakePitch(*tensor, modes);
    const auto set = [](TensorView& view, const TensorPitch& pitch) {
      view.pitch = pitch;
      view.pitchType = view.tensor->shape.type;
    };
    for (CommandInfo& command : commands_) {
      const TensorPitch& result = commands_.pitches[command.output().tensor];
      set(command.output(), GetOutputPitch(command, result));
      const TensorPitch& input = commands_.pitches[command.input().tensor];
      set(command.input(), GetInputPitch(command, input));
      if (command.second()) set(command.second(), commands_.pitches[command.second().tensor]);
    }
  }

  static TensorPitch GetInputPitch(const CommandInfo& command, const TensorPitch& pitch) {
    if (const auto* layer = qir::FindLayer<qir::FullyConnectedLayer>(*command.layer)) {
      const bool isRegrouped = layer->GetInput(0)->shape.Back() != layer->GetInput(1)->shape[1];
      return {1, 1, isRegrouped ? command.inputShape.c : pitch.c};
    }
    if (command.layer->Is<qir::ReshapeLayer>()) return {pitch.w, command.inputShape.h, pitch.c};
    return pitch;
  }

  CommandInfoList& commands_;
  const PassContext& context_;
  const bool allowsNarrow_;
  std::unordered_map<const qir::Tensor*, uint32_t> modes_;
  bool changed_ = false;
};

}  // namespace

bool CalculatePitch(CommandInfoList& commands, PassContext& context) {
  if (!TensorPitchAnalysis(commands, context, /*allowsNarrow=*/true).Run()) return false;
  const bool hasBlocks = llvm::all_of(commands, [&](const CommandInfo& command) {
    const auto info = tile::MakeTileLayerInfo(command);
    return info && !tile::GetValidBlockConfigs(commands.target, *info, {}).empty();
  });
  if (hasBlocks) return true;
  LogWarning("CalculatePitchPass: Fall back to 16C due to unavailable blocks.");
  return TensorPitchAnalysis(commands, context, /*allowsNarrow=*/false).Run();
}

// Reads begin at multiples of 16 bytes. One that doesn't goes back to the last such place, and says
// how many channels and columns of it aren't meant.
bool RewriteInvalidCAndInvalidX(CommandInfoList& commands, PassContext&) {
  for (CommandInfo& command : commands) {
    for (TensorView* view : {&command.input(), &command.second()}) {
      if (!*view || (view->offset[2] == 0 && view->offset[3] == 0)) continue;
      const uint32_t pitch = commands.pitches.at(view->tensor).c;
      const uint32_t size = GetElementByteSize(view->tensor->shape.type);
      const uint32_t start = view->offset[2] * pitch + view->offset[3];
      if (start * size % 16 == 0) continue;
      const uint32_t channels = start * size % std::min(size * pitch, 16u) / size;
      uint32_t columns = 0;
      if ((start - channels) * size % 16 != 0 && !Has<qir::ConvolutionBase>(command)) {
        columns = view->offset[2] % (size == 2 ? 2 : 4);
      }
      view->invalidC = channels;
      view->invalidX = columns;
      view->offset[2] -= columns;
      view->offset[3] -= channels;

      if (GetFirstLayer(*command.layer).Is<qir::ElementWiseBase>()) continue;
      command.inputShape.c += channels;
      if (WritesLeadingChannels(command)) command.outputShape.c += channels;
    }
  }
  return true;
}

}  // namespace quiren::zuna::V1_X::ci
