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

// Returns the pitch with which the command writes its result. Normally, that is `pitch`, the pitch
// of the tensor that it writes. If the command reshapes its result, the number of rows comes from
// `reshapeShape`. A fully connected layer writes images of a single pixel, so its pitch has one row
// and one column.
inline TensorPitch GetOutputPitch(const CommandInfo& command, const TensorPitch& pitch) {
  if (command.reshapeShape.type != qir::DataType::Invalid) {
    return {pitch.w, command.reshapeShape.h, pitch.c};
  }
  const bool isFullyConnected = qir::FindLayer<qir::FullyConnectedLayer>(*command.layer);
  return isFullyConnected ? TensorPitch{1, 1, pitch.c} : pitch;
}

// Makes the command write its result directly into `destination`, which is another tensor or a part
// of one. The caller then removes the command that used to copy the result there.
inline void RedirectOutput(CommandInfoList& commands, CommandInfo& command,
                           const TensorView& destination) {
  TensorView& output = command.output();
  const auto [rowStep, batchStep, columnStep] = destination.pitchMultiplier;
  const std::array<int32_t, 4> steps = {batchStep, rowStep, columnStep, 1};
  output.tensor = destination.tensor;

  // `output` still has the offsets and steps with which the command would have written its former
  // tensor. For example, a step of 2 rows stands for every second row. Combine these offsets and
  // steps with those of `destination`.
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
// to some depthwise convolutions. If the result is a whole tensor, the new channels go into the
// padding behind each pixel. If it is a part of a larger tensor, they could overwrite another part.
inline bool WritesExtraChannels(const CommandInfo& command) {
  return command.outputShape.c > GetChannels(*command.layer->GetOutput()) &&
         qir::FindLayer<qir::DepthwiseConv2DLayer>(*command.layer);
}

// Reads should begin at a multiple of 16 bytes. So a command that needs its input from channel 3
// on, for example, may read it from channel 0 on. Returns whether the command then also writes
// results for the channels 0 to 2. Convolutions don't do that, except for depthwise ones.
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

// Returns whether the command's result, `tensor`, has padding behind its pixels or rows that the
// command could leave out. The network's results should have no padding, since the application
// doesn't expect it. `channelPitch` is the number of elements from one pixel to the next.
bool IsPaddedBlockOutput(const CommandInfo& command, uint32_t channelPitch,
                         const qir::Tensor& tensor, compiler::TargetId::Kind target);

}  // namespace quiren::zuna::V1_X::ci
