#pragma once

#include "proprietary/backends/zuna/v1/ci/CommandInfo.h"
#include "proprietary/backends/zuna/v1/ci/TensorModes.h"
#include "qir/LayerQueries.h"

// What the passes over commands ask of tensors and views.

namespace quiren::zuna::V1_X::ci {

inline uint32_t GetChannels(const qir::Tensor& tensor) {
  return qir::NormalizeTo4D(tensor.shape)[3];
}

// How many channels lie side by side: 1, 4 or 16.
inline uint32_t GetChannelMode(const CommandInfoList& commands, const qir::Tensor& tensor) {
  const uint32_t channels = commands.pitches.at(&tensor).c;
  return channels == k1C || channels == k4C ? channels : k16C;
}

// The view of a result that goes into a tensor with this pitch. Written in another shape, its
// pictures have a height of their own. Else the rows of a fully connected layer are batches that
// follow each other without a gap.
inline TensorPitch GetOutputPitch(const CommandInfo& command, const TensorPitch& pitch) {
  if (command.reshapeShape.type != qir::DataType::Invalid) {
    return {pitch.w, command.reshapeShape.h, pitch.c};
  }
  const bool writesBatches = qir::FindLayer<qir::FullyConnectedLayer>(*command.layer);
  return writesBatches ? TensorPitch{1, 1, pitch.c} : pitch;
}

// Writes into another tensor, of which the view's own one becomes a part. Steps within steps
// multiply.
inline void RedirectOutput(CommandInfoList& commands, CommandInfo& command,
                           const TensorView& place) {
  TensorView& output = command.output();
  const auto [rows, batches, columns] = place.pitchMultiplier;
  const std::array<int32_t, 4> steps = {batches, rows, columns, 1};
  output.tensor = place.tensor;
  for (size_t i = 0; i < steps.size(); ++i) {
    output.offset[i] = place.offset[i] + output.offset[i] * steps[i];
  }
  output.pitchMultiplier[0] *= rows;
  output.pitchMultiplier[1] *= batches;
  output.pitchMultiplier[2] *= columns;
  commands.AddWriter(command);
  const auto pitch = commands.pitches.find(place.tensor);
  if (pitch != commands.pitches.end()) output.pitch = GetOutputPitch(command, pitch->second);
}

// Reads another tensor wherever it has read `from`.
inline void RedirectInputs(CommandInfoList& commands, CommandInfo& command, const qir::Tensor& from,
                           const std::function<void(TensorView&)>& edit) {
  for (TensorView* view : {&command.input(), &command.second()}) {
    if (view->tensor == &from) edit(*view);
  }
  commands.AddReaders(command);
}

// A convolution that was widened writes more channels than its result has. They need the room
// behind each pixel of a tensor of its own.
inline bool WritesExtraChannels(const CommandInfo& command) {
  return command.outputShape.c > GetChannels(*command.layer->GetOutput()) &&
         qir::FindLayer<qir::DepthwiseConv2DLayer>(*command.layer);
}

// Whether channels that are read before the first one are written, too. Convolutions that add all
// channels up leave them out.
inline bool WritesLeadingChannels(const CommandInfo& command) {
  const qir::Layer& first = GetFirstLayer(*command.layer);
  return first.Is<qir::DepthwiseConv2DLayer>() || !first.Is<qir::ConvolutionBase>();
}

inline bool IsUnstepped(const TensorView& view) {
  return view.pitchMultiplier == std::array<int32_t, 3>{1, 1, 1};
}
inline bool IsAtOrigin(const TensorView& view) { return view.offset == std::array<uint32_t, 4>{}; }

// Whether the result, in this pitch, has room between its pixels or rows that a caller doesn't know
// of, and the command could leave it out.
bool IsPaddedBlockOutput(const CommandInfo& command, uint32_t channelPitch,
                         const qir::Tensor& tensor, compiler::TargetId::Kind target);

}  // namespace quiren::zuna::V1_X::ci
