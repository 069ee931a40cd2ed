#include "common/Arithmetic.h"
#include "common/Log.h"
#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/v1/ci/passes/CommandPasses.h"
#include "proprietary/backends/zuna/v1/ci/passes/Views.h"
#include "proprietary/backends/zuna/v1/tiling/BlockConfigs.h"
#include "qir/Dump.h"

namespace quiren::zuna::V1_X::ci {
namespace {

// Returns whether the command runs a layer of one of these kinds or families.
template <typename... T>
bool Has(const CommandInfo& command) {
  return (qir::FindLayer<T>(*command.layer) || ...);
}

// Decides how each tensor lies in memory. TensorModes.h explains the modes. Each tensor gets the
// one that takes the least room and that all commands which write or read the tensor can handle.
//
// The analysis keeps a set of possible modes for each tensor. It walks over the commands from the
// last to the first, and removes the modes that they can't handle. Where that isn't enough, it then
// goes forward, and brings the modes of results in line with those of the inputs.
class TensorPitchAnalysis {
 public:
  // Without `allowsNarrow`, most commands write their result in k16C. GetOutputModes has the
  // exceptions.
  TensorPitchAnalysis(CommandInfoList& commands, const PassContext& context, bool allowsNarrow)
      : commands_(commands), context_(context), allowsNarrow_(allowsNarrow) {}

  // Returns false if no possible mode is left for a tensor.
  bool Run() {
    for (auto command = commands_.end(); command != commands_.begin();) {
      if (!RestrictOperands(*--command)) return false;
    }
    if (changed_) PropagateForward();
    SetPitches();
    return true;
  }

 private:
  static constexpr uint32_t kAllModes = ~0u;

  // Whether the modes of the command's input are chosen regardless of those of its result.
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

  // Returns whether the command can be cut into tiles if the engines work in blocks of this shape.
  bool CanTileWith(const CommandInfo& command, tile::Block::Id block) const {
    const auto info = tile::MakeTileLayerInfo(command);
    return info && tile::CanTile(context_.tiling, {*info},
                                 {.skipPitches = true, .block = static_cast<uint8_t>(block)});
  }

  // Returns whether the command can be cut into tiles if its result has the mode k16C. All commands
  // can, except for some resizes.
  bool HasTilesFor16C(const CommandInfo& command) const {
    return !Has<qir::ResizeBase>(command) || CanTileWith(command, tile::Block::W8H4C16);
  }

  // Returns those modes for the command's result with which the command can be cut into tiles. A
  // result of one channel, for example, can have k1C if there are tiles with blocks of 1 channel.
  uint32_t GetModesWithTiles(const CommandInfo& command, uint32_t channels) const {
    uint32_t modes = HasTilesFor16C(command) ? k16C : 0;
    if (channels == 1 && CanTileWith(command, tile::Block::W32H16C1)) modes |= k1C;
    if (CanTileWith(command, tile::Block::W16H8C4)) modes |= k4C;
    return modes;
  }

  // Returns whether the command that writes the tensor may use a mode narrower than k16C. It may if
  // the analysis prefers such modes, or if k16C is already ruled out for the tensor.
  bool MayBeNarrow(const qir::Tensor& tensor) const {
    if (allowsNarrow_) return true;
    const auto readableModes = modes_.find(&tensor);
    return readableModes != modes_.end() && !(readableModes->second & k16C);
  }

  // Returns the modes in which the command can write its result. A mode says how much room a pixel
  // takes: that of 1 channel (k1C), of 4 channels (k4C), or a multiple of 16 bytes (k16C).
  uint32_t GetOutputModes(const CommandInfo& command) const {
    const qir::Tensor& result = *command.output().tensor;
    const uint32_t channels = GetChannels(result);
    if (channels > 4) return k16C;
    if (Has<qir::SpaceToDepthLayer, qir::DepthToSpaceLayer>(command)) {
      return channels == 4 ? k4C : k1C;
    }

    // Most commands can only write in k4C or k1C if they can be cut into tiles for this mode, which
    // is checked below. Two kinds of commands aren't checked: commands that reshape their result on
    // ZUNA 1.5 and 1.7, and commands that copy a part of a tensor.
    const uint32_t modes = QueryOutputTensorModes(commands_.target, *command.layer);
    const bool hasReshape = command.reshapeShape.type != qir::DataType::Invalid;
    if (hasReshape && commands_.target < compiler::TargetId::ZUNA_2_0) return modes;
    if (Has<qir::LoadLayer>(command)) return modes & GetDefaultModes(result);

    // GetModesWithTiles searches for tiles. That isn't needed if the result should have k16C, and
    // can have it.
    const bool mayBeNarrow = MayBeNarrow(result) || !HasTilesFor16C(command);
    const uint32_t modesWithTiles = mayBeNarrow ? GetModesWithTiles(command, channels) : k16C;
    return modesWithTiles & modes & GetDefaultModes(result);
  }

  // Each tensor has a set of possible modes. Removes those in which the command can't write its
  // result or read its operands. Returns false if no mode is left for a tensor.
  bool RestrictOperands(const CommandInfo& command) {
    // Run only calls PropagateForward if `changed_` is true. Copies need this call, because
    // PropagateForward can add modes to the result of a copy.
    changed_ |= IsCopy(command);
    const qir::Tensor& result = *command.output().tensor;
    const auto stored = modes_.find(&result);
    const uint32_t readable = stored == modes_.end() ? kAllModes : stored->second;
    if (!RestrictModes(result, GetOutputModes(command), readable)) return false;

    // Some commands can read their input in another mode than they write their result in.
    const uint32_t resultModes = modes_[&result];
    const uint32_t inputModes = IsDecoupled(command) ? kAllModes : resultModes;
    if (!RestrictInput(command, command.input(), inputModes, /*isSecond=*/false)) return false;
    // A filter that isn't constant always has the mode k16C.
    if (command.weight() && !RestrictModes(*command.weight().tensor, k16C, kAllModes)) {
      return false;
    }
    return !command.second() ||
           RestrictInput(command, command.second(), resultModes, /*isSecond=*/true);
  }

  // The command reads the tensor of `view`, which has a set of possible modes. Removes from this
  // set the modes in which the command can't read the tensor, and the modes that aren't in
  // `allowed`. Returns false if no mode is left.
  bool RestrictInput(const CommandInfo& command, const TensorView& view, uint32_t allowed,
                     bool isSecond) {
    uint32_t modes = QueryInputTensorModes(commands_.target, *command.layer, isSecond);
    if (!command.layer->Is<qir::ConvolutionBase>()) modes &= GetDefaultModes(*view.tensor);
    // `pitchMultiplier[2]` is the step from one column to the next. Any step but 1, for example 2
    // for every second column, is only possible in the mode k16C.
    if (view.pitchMultiplier[2] != 1) modes &= k16C;
    return RestrictModes(*view.tensor, modes, allowed);
  }

  // Each tensor has a set of possible modes. Removes from the set of this tensor all modes that are
  // missing in `modes` or in `allowed`. Returns false if no mode would be left.
  bool RestrictModes(const qir::Tensor& tensor, uint32_t modes, uint32_t allowed) {
    const auto [stored, isNew] = modes_.try_emplace(&tensor, kAllModes);
    const uint32_t left = modes & allowed & stored->second;
    if (left == 0) {
      const qir::Layer* producer = tensor.GetProducer();
      LogError(
          "TPA::PlaceUniformTensorPitchInMap:\nCannot find pitch mode for the output of the "
          "layer\n{}",
          producer ? qir::GetLayerLabel(*producer) : "");
      return false;
    }
    changed_ |= left != modes || (allowed != kAllModes && left != allowed);
    stored->second = left;
    return true;
  }

  // Returns whether the modes of the command's result don't depend on those of its input, so that
  // PropagateForward ends there.
  static bool EndsPropagation(const CommandInfo& command) {
    return IsDecoupled(command) && !IsCopy(command);
  }

  // Adapts the modes of each command's result to the modes of the command's input, unless
  // EndsPropagation returns true for the command. Run has gone from the last command to the first.
  // So Run may have removed modes of an input after it had set the modes of the result, for example
  // because the command that writes this input doesn't support them.
  void PropagateForward() {
    std::unordered_set<const CommandInfo*> visited;
    for (const CommandInfo& start : commands_) {
      if (EndsPropagation(start) || visited.contains(&start)) continue;
      llvm::SmallVector<const CommandInfo*, 8> pending = {&start};
      while (!pending.empty()) {
        const CommandInfo& command = *pending.pop_back_val();
        visited.insert(&command);
        if (!AdaptResultToInput(command)) continue;
        for (const CommandInfo* reader : commands_.ReadersOf(*command.output().tensor)) {
          if (!EndsPropagation(*reader)) pending.push_back(reader);
        }
      }
    }
  }

  // Removes the modes of the command's result that the command's input doesn't have. Changes
  // nothing in the result if no mode would be left. The result of a copy can also get additional
  // modes. Returns whether the modes of the result have changed.
  bool AdaptResultToInput(const CommandInfo& command) {
    // A command that begins with an element-wise layer reads both operands in the same mode. So
    // each operand loses the modes that the other one doesn't have.
    uint32_t inputModes = modes_[command.input().tensor];
    if (command.second() && GetFirstLayer(*command.layer).Is<qir::ElementWiseBase>()) {
      inputModes &= modes_[command.second().tensor];
      modes_[command.input().tensor] = modes_[command.second().tensor] = inputModes;
    }

    uint32_t& resultModes = modes_[command.output().tensor];
    if (resultModes == inputModes) return false;
    uint32_t newModes = inputModes & resultModes;
    // A copy can also write in a wider mode than it reads. For example, if the narrowest mode of
    // its input is k4C, the result can have k4C or k16C.
    if (IsCopy(command) && inputModes & (k1C | k4C)) {
      newModes = inputModes & k1C ? k1C | k4C | k16C : k4C | k16C;
    }
    if (newModes == 0 || newModes == resultModes) return false;
    resultModes = newModes;
    return true;
  }

  // Returns the pitch for the narrowest of the modes that have room for all channels, or for k16C
  // if there is none. Each row takes a multiple of 16 bytes.
  static TensorPitch MakePitch(const qir::Tensor& tensor, uint32_t modes) {
    const qir::Dimensions dims = qir::NormalizeTo4D(tensor.shape);
    const uint32_t channels = dims[qir::Dimensions::C];
    const uint32_t unit = 16 / GetElementByteSize(tensor.shape.type);  // elements in 16 bytes
    TensorPitch pitch{.w = dims[qir::Dimensions::W], .h = dims[qir::Dimensions::H]};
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

  // Sets the pitches of all tensors, and the pitches with which the commands read and write them.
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

  // Returns the pitch with which the command reads an input that has `pitch`.
  static TensorPitch GetInputPitch(const CommandInfo& command, const TensorPitch& pitch) {
    if (const auto* layer = qir::FindLayer<qir::FullyConnectedLayer>(*command.layer)) {
      // A fully connected layer reads images of a single pixel, which has as many channels as the
      // filter. If the tensor's pixels have another number of channels, the command regroups them.
      // For example, it reads 4 pixels of 8 channels as one pixel of 32 channels.
      const bool isRegrouped = layer->GetInput(0)->shape.Back() != layer->GetInput(1)->shape[1];
      return {1, 1, isRegrouped ? command.inputShape.c : pitch.c};
    }
    if (command.layer->Is<qir::ReshapeLayer>()) return {pitch.w, command.inputShape.h, pitch.c};
    return pitch;
  }

  CommandInfoList& commands_;
  const PassContext& context_;
  const bool allowsNarrow_;
  std::unordered_map<const qir::Tensor*, uint32_t> modes_;  // a sum of modes for each tensor
  bool changed_ = false;  // whether PropagateForward may have something to do
};

// How many channels and columns a command reads before the first element that it needs.
struct Lead {
  uint32_t channels = 0, columns = 0;
};

// Returns how many columns before `column` a command begins to read. The command begins at a
// multiple of 4 columns, or of 2 columns for 16-bit elements. For example, a command that needs
// column 7 begins 3 columns earlier, at column 4. With 8-bit elements, column 4 begins at a
// multiple of 16 bytes if pixels have room for 4 channels, but not if they have room for only 1.
uint32_t CountLeadingColumns(uint32_t column, uint32_t elementBytes) {
  const uint32_t columnAlignment = elementBytes == 2 ? 2 : 4;
  return column % columnAlignment;
}

// A command needs a tensor from `column` and `channel` on. Returns how many channels and columns
// earlier the command should begin to read. This function is for tensors whose pixels take less
// than 16 bytes. The command reads whole pixels, so it begins with channel 0. Reads should also
// begin at a multiple of 16 bytes. If pixels take 4 bytes, for example, column 3 begins at byte 12,
// so most commands begin to read at column 0.
Lead GetLeadBeforeSmallPixel(const CommandInfo& command, uint32_t column, uint32_t channel,
                             uint32_t elementBytes) {
  // Convolutions always begin to read at `column` itself. Other commands may begin some columns
  // earlier.
  const bool isConvolution = Has<qir::ConvolutionBase>(command);
  return {.channels = channel,
          .columns = isConvolution ? 0 : CountLeadingColumns(column, elementBytes)};
}

// Reads should begin at a multiple of 16 bytes. If the part of `operand` that the command needs
// doesn't, this returns how many channels and columns earlier the command should begin to read.
Lead GetLead(const CommandInfoList& commands, const CommandInfo& command,
             const TensorView& operand) {
  const uint32_t column = operand.offset[qir::Dimensions::W];
  const uint32_t channel = operand.offset[qir::Dimensions::C];
  if (column == 0 && channel == 0) return {};  // rows begin at a multiple of 16 bytes

  const uint32_t elementBytes = GetElementByteSize(operand.tensor->shape.type);
  const uint32_t pixelBytes = commands.pitches.at(operand.tensor).c * elementBytes;
  const uint32_t startByte = column * pixelBytes + channel * elementBytes;  // in its row
  const uint32_t excessBytes = startByte % kReadAlignment;
  if (excessBytes == 0) return {};

  if (pixelBytes < kReadAlignment) {
    return GetLeadBeforeSmallPixel(command, column, channel, elementBytes);
  }
  // Here, each pixel begins at a multiple of 16 bytes. So the command begins to read at an earlier
  // channel of the same pixel, for example at channel 16 instead of 19.
  return {.channels = excessBytes / elementBytes};
}

// Reads should begin at a multiple of 16 bytes, so a command may also read some channels before the
// first one that it needs. Returns whether `inputShape` must include these leading channels. It
// must not if the command begins with a layer that combines two tensors, such as an addition.
bool CountsLeadingChannels(const CommandInfo& command) {
  return !GetFirstLayer(*command.layer).Is<qir::ElementWiseBase>();
}

// Lets the command begin to read the operand some channels and columns earlier than it needs to,
// because reads should begin at a multiple of 16 bytes.
void BeginEarlier(CommandInfo& command, TensorView& operand, const Lead& lead) {
  operand.offset[qir::Dimensions::C] -= lead.channels;
  operand.offset[qir::Dimensions::W] -= lead.columns;
  operand.leadingChannels = lead.channels;
  operand.leadingColumns = lead.columns;

  if (CountsLeadingChannels(command)) {
    command.inputShape.c += lead.channels;
    if (WritesLeadingChannels(command)) command.outputShape.c += lead.channels;
  }
}

}  // namespace

// Decides how all tensors lie in memory. Those with few channels get a narrow mode if their
// commands can handle it. If that leaves any command without blocks in which the engines can
// compute it, this decides again for all tensors, and prefers k16C.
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

// Lets commands begin to read at a multiple of 16 bytes, as far as they can. Where a command needs
// a part of a tensor that begins in between, it also reads some channels (C) or columns (X) before
// that part.
bool RewriteInvalidCAndInvalidX(CommandInfoList& commands, PassContext&) {
  for (CommandInfo& command : commands) {
    for (TensorView* operand : {&command.input(), &command.second()}) {
      if (!*operand) continue;  // the command has no second operand
      const Lead lead = GetLead(commands, command, *operand);
      if (lead.channels != 0 || lead.columns != 0) BeginEarlier(command, *operand, lead);
    }
  }
  return true;
}

}  // namespace quiren::zuna::V1_X::ci
