#include <algorithm>

#include "common/Log.h"
#include "proprietary/backends/zuna/OutputStage.h"
#include "proprietary/backends/zuna/legalization/Constants.h"
#include "proprietary/backends/zuna/v1/ci/passes/CommandPasses.h"
#include "proprietary/backends/zuna/v1/ci/passes/Views.h"
#include "qir/Dump.h"

namespace quiren::zuna::V1_X::ci {

// Gives convolutions with a window of one pixel the number of input channels that the accelerator
// needs at least: 3 of 8 bits, or 2 of 16 bits. Where a filter has fewer, this adds channels of
// zeros. The command then also reads the padding behind each pixel, and multiplies it by 0.
bool EnlargeConvIC(CommandInfoList& commands, PassContext& context) {
  constexpr uint32_t kFilter = 1, kBias = 2;  // operands

  // Gives a constant operand of the layer more channels. Layers that share a constant also share
  // the new one.
  std::map<std::pair<const qir::Tensor*, uint32_t>, qir::Constant*> widened;
  const auto widen = [&](qir::Layer& layer, uint32_t operand, uint32_t channels) {
    const qir::Constant* constant = AsConstant(layer.GetInput(operand));
    if (!constant) return;
    qir::Constant*& wide = widened[{constant, channels}];
    if (!wide) wide = WidenRows(context.context, *constant, channels);
    layer.SetInput(operand, wide);
  };

  for (CommandInfo& command : commands) {
    auto* layer = qir::FindLayer<qir::Conv2DBase>(*command.layer);
    if (!layer || layer->HasDynamicWeight()) continue;

    // Only filters of a single row and column need this, and only if the command doesn't read more
    // channels already.
    const qir::Shape& filter = layer->GetInput(kFilter)->shape;
    const uint32_t minChannels = qir::GetDataTypeSize(filter.type) == 1 ? 3 : 2;
    const bool hasOneTap = filter[qir::Dimensions::H] == 1 && filter[qir::Dimensions::W] == 1;
    const bool hasEnough =
        filter[qir::Dimensions::C] >= minChannels || command.inputShape.c > minChannels;
    if (hasEnough || !hasOneTap) continue;

    command.inputShape.c = minChannels;
    widen(*layer, kFilter, minChannels);

    // A depthwise convolution computes each channel on its own, so its result gets more, too.
    if (layer->Is<qir::DepthwiseConv2DLayer>()) {
      command.outputShape.c = minChannels;
      widen(*layer, kBias, minChannels);
    }
  }
  return true;
}

// Returns whether the command is a convolution by 1 that an earlier pass has inserted to change how
// a tensor lies in memory, but that turned out to change nothing.
static bool IsNeedlessDummy(const CommandInfoList& commands, const PassContext& context,
                            const CommandInfo& command) {
  if (!context.dummyConvolutions.contains(command.layer)) return false;

  // The input and the result must lie in memory in the same way, and nothing may read the result as
  // a filter.
  const TensorView &read = command.input(), &written = command.output();
  const bool haveSameLayout = read.pitch == written.pitch &&
                              read.pitchMultiplier == written.pitchMultiplier &&
                              read.tensor->shape == written.tensor->shape;
  const bool areWholeTensors = IsAtOrigin(read) && IsAtOrigin(written);
  const bool isFilter = !commands.WeightUsersOf(*written.tensor).empty();
  if (!haveSameLayout || !areWholeTensors || isFilter) return false;
  if (!written.tensor->IsGraphOutput()) return true;

  // Without this convolution, the command before it writes the network's result. It must be able
  // to leave out the padding that it has written so far.
  const auto writers = commands.WritersOf(*read.tensor);
  return writers.size() == 1 && IsPaddedBlockOutput(*writers[0], commands.pitches.at(read.tensor).c,
                                                    *read.tensor, commands.target);
}

// Removes commands that copy a tensor for nothing. Earlier passes have inserted convolutions that
// multiply by 1, and only change how a tensor lies in memory. Some of them have turned out to
// change nothing, since their input and their result lie in memory in the same way. Whatever reads
// the result of such a convolution reads its input instead.
bool DummyConvErasing(CommandInfoList& commands, PassContext& context) {
  for (auto position = commands.begin(); position != commands.end();) {
    CommandInfo& copy = *position++;
    if (!IsNeedlessDummy(commands, context, copy)) continue;

    // Redirect the commands that read the result, and the outputs of the network.
    qir::Tensor *source = copy.input().tensor, *result = copy.output().tensor;
    for (CommandInfo* reader : commands.ReadersOf(*result).vec()) {
      RedirectInputs(commands, *reader, *result, [&](TensorView& view) { view.tensor = source; });
    }
    for (qir::Layer* output : qir::GetOutputLayerUsers(*result)) output->SetInput(0, source);
    commands.Erase(copy);
  }
  return true;
}

// Finds convolutions of 16-bit integers whose sums of products can need more than 32 bits, and sets
// how far the accelerator shifts these sums to the right before it adds the bias. Warns if even 40
// bits aren't enough.
bool CalculateAcc40Bit(CommandInfoList& commands, PassContext&) {
  for (CommandInfo& command : commands) {
    const auto* layer = qir::FindLayer<qir::ConvolutionBase>(*command.layer);
    if (!layer) continue;
    const AccumulatorBits bits = ComputeAccumulatorExtraBits(
        layer->GetInput(0)->shape, layer->GetInput(1)->shape, layer->GetOutput()->shape);
    if (bits.overflows) {
      LogWarning("The result of {} may occur saturation.", qir::GetLayerLabel(*layer));
    }
    // These are the bits that the sums need beyond 32, but at most 8.
    if (bits.extraBits != 0) command.accumulatorShift = bits.extraBits;
  }
  return true;
}

}  // namespace quiren::zuna::V1_X::ci
