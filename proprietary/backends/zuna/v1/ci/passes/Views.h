#pragma once

#include "proprietary/backends/zuna/v1/ci/CommandInfo.h"
#include "proprietary/backends/zuna/v1/ci/TensorModes.h"
#include "qir/LayerQueries.h"

// Functions that several passes over the commands use for tensors and views.

namespace quiren::zuna::V1_X::ci {

constexpr uint32_t kReadAlignment = 16;  // bytes: reads should begin at a multiple of it

inline uint32_t GetChannels(const qir::Tensor& tensor) {
  return qir::NormalizeTo4D(tensor.shape)[3];
}

// Returns how the tensor lies in memory: k1C, k4C or k16C.
inline uint32_t GetChannelMode(const CommandInfoList& commands, const qir::Tensor& tensor) {
  const uint32_t channels = commands.pitches.at(&tensor).c;
  return channels == k1C || channels == k4C ? channels : k16C;
}

// Returns the pitch with which the command writes its result into a tensor that has `pitch`. Two
// kinds of commands see the tensor's memory with other extents than the tensor has: those that
// reshape their result, and fully connected layers, for which each pixel is a batch element.
inline TensorPitch GetOutputPitch(const CommandInfo& command, const TensorPitch& pitch) {
  if (command.reshapeShape.type != qir::DataType::Invalid) {
    return {pitch.w, command.reshapeShape.h, pitch.c};
  }
  const bool isFullyConnected = qir::FindLayer<qir::FullyConnectedLayer>(*command.layer);
  return isFullyConnected ? TensorPitch{1, 1, pitch.c} : pitch;
}

// Makes the command write its result into `destination`, which is another tensor or a part of one.
// So far, a copy of the result has filled `destination`.
inline void RedirectOutput(CommandInfoList& commands, CommandInfo& command,
                           const TensorView& destination) {
  TensorView& output = command.output();
  const auto [rowStep, batchStep, columnStep] = destination.pitchMultiplier;
  const std::array<int32_t, 4> steps = {batchStep, rowStep, columnStep, 1};
  output.tensor = destination.tensor;

  // In its former tensor, the command may have begun at an offset, or written only every second
  // row, for example. Combine these offsets and steps with those of `destination`.
  for (size_t i = 0; i < steps.size(); ++i) {
    output.offset[i] = destination.offset[i] + output.offset[i] * steps[i];
  }
  output.pitchMultiplier[0] *= rowStep;
  output.pitchMultiplier[1] *= batchStep;
  output.pitchMultiplier[2] *= columnStep;

  commands.AddWriter(command);
  const auto pitch = commands.pitches.find(destination.tensor);
  if (pitch != commands.pitches.end()) output.pitch = GetOutputPitch(command, pitch->second);
}

// Calls `edit` for the command's first and second input, if they read the tensor `from`, to make
// them read another one. The command's filter, weight(), stays as it is, even if it is `from`.
inline void RedirectInputs(CommandInfoList& commands, CommandInfo& command, const qir::Tensor& from,
                           const std::function<void(TensorView&)>& edit) {
  for (TensorView* view : {&command.input(), &command.second()}) {
    if (view->tensor == &from) edit(*view);
  }
  commands.AddReaders(command);
}

// Returns whether the command writes more channels than its result has: EnlargeConvIC adds channels
// to some depthwise convolutions. These go into the padding behind each pixel, so the command can't
// write into a part of another tensor.
inline bool WritesExtraChannels(const CommandInfo& command) {
  return command.outputShape.c > GetChannels(*command.layer->GetOutput()) &&
         qir::FindLayer<qir::DepthwiseConv2DLayer>(*command.layer);
}

// Returns whether the command's result also has the channels that the command only reads because a
// read has to begin at a multiple of 16 bytes (leadingChannels). Only convolutions that add all
// channels up can leave them out.
inline bool WritesLeadingChannels(const CommandInfo& command) {
  const qir::Layer& first = GetFirstLayer(*command.layer);
  return first.Is<qir::DepthwiseConv2DLayer>() || !first.Is<qir::ConvolutionBase>();
}

// Returns whether the view takes adjacent rows, columns and elements of the batch, rather than, for
// example, every second row.
inline bool IsUnstepped(const TensorView& view) {
  return view.pitchMultiplier == std::array<int32_t, 3>{1, 1, 1};
}
inline bool IsAtOrigin(const TensorView& view) { return view.offset == std::array<uint32_t, 4>{}; }

// Returns whether the tensor that the command writes has padding behind its pixels or rows which
// the command could leave out. The network's results should have none, since the application
// doesn't expect it. `channelPitch` is the number of elements from one pixel to the next.
bool IsPaddedBlockOutput(const CommandInfo& command, uint32_t channelPitch,
                         const qir::Tensor& tensor, compiler::TargetId::Kind target);

}  // namespace quiren::zuna::V1_X::ci
