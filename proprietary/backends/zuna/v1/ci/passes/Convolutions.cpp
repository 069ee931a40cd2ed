#include <algorithm>

#include "common/Log.h"
#include "proprietary/backends/zuna/OutputStage.h"
#include "proprietary/backends/zuna/legalization/Constants.h"
#include "proprietary/backends/zuna/v1/ci/passes/CommandPasses.h"
#include "proprietary/backends/zuna/v1/ci/passes/Views.h"
#include "qir/Dump.h"

namespace quiren::zuna::V1_X::ci {

// Maps a constant and a number of channels to the copy of this constant that EnlargeConvIC has made
// with this many channels. Each copy is made only once, even if several layers need it.
using WidenedConstants = std::map<std::pair<const qir::Tensor*, uint32_t>, qir::Constant*>;

// If the layer's operand with the index `operand` is a constant, replaces it by a copy that has
// `channels` channels. The additional channels are zeros.
static void WidenConstant(qir::Layer& layer, uint32_t operand, uint32_t channels,
                          qir::Context& context, WidenedConstants& widened) {
  const qir::Constant* constant = AsConstant(layer.GetInput(operand));
  if (!constant) return;
  qir::Constant*& wide = widened[{constant, channels}];
  if (!wide) wide = WidenRows(context, *constant, channels);
  layer.SetInput(operand, wide);
}

// Lets the command read `channels` input channels, more than the layer's filter has. The filter
// gets weights of 0 for the additional channels.
static void EnlargeInput(CommandInfo& command, qir::Conv2DBase& layer, uint32_t channels,
                         qir::Context& context, WidenedConstants& widened) {
  constexpr uint32_t kFilter = 1, kBias = 2;  // operands
  command.inputShape.c = channels;
  WidenConstant(layer, kFilter, channels, context, widened);

  // A depthwise convolution computes each channel on its own, so its result gets the new channels,
  // too.
  if (layer.Is<qir::DepthwiseConv2DLayer>()) {
    command.outputShape.c = channels;
    WidenConstant(layer, kBias, channels, context, widened);
  }
}

// Lets convolutions with a constant 1x1 filter read at least as many channels as the accelerator
// needs: 3 channels of 8 bits, or 2 channels of more bits.
bool EnlargeConvIC(CommandInfoList& commands, PassContext& context) {
  WidenedConstants widened;
  for (CommandInfo& command : commands) {
    auto* convolution = qir::FindLayer<qir::Conv2DBase>(*command.layer);
    if (!convolution || convolution->HasDynamicWeight()) continue;

    const qir::Shape& filter = convolution->GetInput(1)->shape;
    const bool is1x1 = filter[qir::Dimensions::H] == 1 && filter[qir::Dimensions::W] == 1;
    const uint32_t minChannels = qir::GetDataTypeSize(filter.type) == 1 ? 3 : 2;
    const bool needsMoreChannels = is1x1 && filter[qir::Dimensions::C] < minChannels;
    if (!needsMoreChannels) continue;

    // Let the command read `minChannels` channels, unless it already reads more.
    if (command.inputShape.c <= minChannels) {
      EnlargeInput(command, *convolution, minChannels, context.context, widened);
    }
  }
  return true;
}

// A copy of `tensor` is a result of the network. Returns whether `tensor` can be this result
// itself, so that the copy isn't needed. For that, a single command must write `tensor`, and
// `tensor` must have padding behind its pixels or rows that this command can leave out. Without
// such padding, the copy stays.
static bool CanBecomeGraphOutput(const CommandInfoList& commands, const qir::Tensor& tensor) {
  const auto writers = commands.WritersOf(tensor);
  if (writers.size() != 1) return false;
  const uint32_t channelPitch = commands.pitches.at(&tensor).c;
  return IsPaddedBlockOutput(*writers[0], channelPitch, tensor, commands.target);
}

// Returns whether the tensor that the command writes lies in memory in the same way as the one that
// it reads.
static bool KeepsLayout(const CommandInfo& copy) {
  const TensorView &read = copy.input(), &written = copy.output();
  return read.tensor->shape == written.tensor->shape && read.pitch == written.pitch &&
         read.pitchMultiplier == written.pitchMultiplier && IsAtOrigin(read) && IsAtOrigin(written);
}

// Returns whether the command is a needless copy. Earlier passes insert copies where a tensor may
// have to lie in memory in another way. Only now is it known how it lies there.
static bool IsNeedlessDummy(const CommandInfoList& commands, const PassContext& context,
                            const CommandInfo& command) {
  const bool isInsertedCopy = context.dummyConvolutions.contains(command.layer);
  if (!isInsertedCopy || !KeepsLayout(command)) return false;

  // Whatever uses the copy must be able to use its source instead.
  const qir::Tensor &source = *command.input().tensor, &copy = *command.output().tensor;
  const bool isFilter = !commands.WeightUsersOf(copy).empty();
  if (isFilter) return false;  // DummyConvErasing only replaces other inputs
  return !copy.IsGraphOutput() || CanBecomeGraphOutput(commands, source);
}

// Lets all commands and output layers that have `from` as an input read `to` instead. A command
// that has `from` as its filter still reads `from`.
static void ReplaceReads(CommandInfoList& commands, const qir::Tensor& from, qir::Tensor& to) {
  const auto replaceTensor = [&](TensorView& view) { view.tensor = &to; };
  for (CommandInfo* reader : commands.ReadersOf(from).vec()) {
    RedirectInputs(commands, *reader, from, replaceTensor);
  }
  // The output layers of the network have no commands, so they aren't among these readers.
  for (qir::Layer* output : qir::GetOutputLayerUsers(from)) output->SetInput(0, &to);
}

// Removes inserted copies that turned out to change nothing. Some of these copies are convolutions
// that multiply by 1. Whatever reads a copy then reads its source instead.
bool DummyConvErasing(CommandInfoList& commands, PassContext& context) {
  for (auto position = commands.begin(); position != commands.end();) {
    CommandInfo& copy = *position++;
    if (!IsNeedlessDummy(commands, context, copy)) continue;

    qir::Tensor &source = *copy.input().tensor, &result = *copy.output().tensor;
    ReplaceReads(commands, /*from=*/result, /*to=*/source);
    commands.Erase(copy);
  }
  return true;
}

// Lets the accelerator shift the sums of 16-bit convolutions to the right before it adds the bias,
// if they can need more than 32 bits. Warns if they can need more than 40 bits, which is all that
// the accelerator has.
bool CalculateAcc40Bit(CommandInfoList& commands, PassContext&) {
  for (CommandInfo& command : commands) {
    const auto* layer = qir::FindLayer<qir::ConvolutionBase>(*command.layer);
    if (!layer) continue;
    const qir::Shape &input = layer->GetInput(0)->shape, &filter = layer->GetInput(1)->shape;
    const AccumulatorBits bits =
        ComputeAccumulatorExtraBits(input, filter, layer->GetOutput()->shape);
    command.accumulatorShift = bits.extraBits;  // 0 if 32 bits are enough
    if (bits.overflows) {
      LogWarning("The result of {} may occur saturation.", qir::GetLayerLabel(*layer));
    }
  }
  return true;
}

}  // namespace quiren::zuna::V1_X::ci
