#include <algorithm>

#include "common/Log.h"
#include "proprietary/backends/zuna/OutputStage.h"
#include "proprietary/backends/zuna/legalization/Constants.h"
#include "proprietary/backends/zuna/v1/ci/passes/CommandPasses.h"
#include "proprietary/backends/zuna/v1/ci/passes/Views.h"
#include "qir/Dump.h"

namespace quiren::zuna::V1_X::ci {

// Widens filters with a single tap that have too few input channels for the accelerator: it needs 3
// channels of 8 bits, or 2 of 16 bits. The command then also reads the padding behind each pixel,
// and multiplies it by 0.
bool EnlargeConvIC(CommandInfoList& commands, PassContext& context) {
  constexpr uint32_t kFilter = 1, kBias = 2;  // operands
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
    const qir::Shape& filter = layer->GetInput(kFilter)->shape;
    const uint32_t minChannels = qir::GetDataTypeSize(filter.type) == 1 ? 3 : 2;
    const bool hasOneTap = filter[qir::Dimensions::H] == 1 && filter[qir::Dimensions::W] == 1;
    if (filter[qir::Dimensions::C] >= minChannels || !hasOneTap ||
        command.inputShape.c > minChannels) {
      continue;
    }
    command.inputShape.c = minChannels;
    widen(*layer, kFilter, minChannels);
    if (layer->Is<qir::DepthwiseConv2DLayer>()) {
      command.outputShape.c = minChannels;
      widen(*layer, kBias, minChannels);
    }
  }
  return true;
}

// Removes dummy layers that were inserted to change how a tensor lies in memory, but only copy it:
// it has turned out that their input and their result lie in memory in the same way.
bool DummyConvErasing(CommandInfoList& commands, PassContext& context) {
  const auto isErasable = [&](const CommandInfo& command) {
    const TensorView &read = command.input(), &written = command.output();
    if (!context.dummyConvolutions.contains(command.layer) || read.pitch != written.pitch ||
        read.pitchMultiplier != written.pitchMultiplier ||
        read.tensor->shape != written.tensor->shape || !IsAtOrigin(read) || !IsAtOrigin(written) ||
        !commands.WeightUsersOf(*written.tensor).empty()) {
      return false;
    }
    if (!written.tensor->IsGraphOutput()) return true;

    // The command before it would write the network's result instead, and must leave out padding.
    const auto writers = commands.WritersOf(*read.tensor);
    return writers.size() == 1 &&
           IsPaddedBlockOutput(*writers[0], commands.pitches.at(read.tensor).c, *read.tensor,
                               commands.target);
  };
  for (auto position = commands.begin(); position != commands.end();) {
    CommandInfo& copy = *position++;
    if (!isErasable(copy)) continue;
    qir::Tensor *source = copy.input().tensor, *result = copy.output().tensor;
    for (CommandInfo* reader : commands.ReadersOf(*result).vec()) {
      RedirectInputs(commands, *reader, *result, [&](TensorView& view) { view.tensor = source; });
    }
    for (qir::Layer* output : qir::GetOutputLayerUsers(*result)) output->SetInput(0, source);
    commands.Erase(copy);
  }
  return true;
}

// Finds convolutions whose sums need more than 32 bits, and sets how far these are shifted.
bool CalculateAcc40Bit(CommandInfoList& commands, PassContext&) {
  for (CommandInfo& command : commands) {
    const auto* layer = qir::FindLayer<qir::ConvolutionBase>(*command.layer);
    if (!layer) continue;
    const AccumulatorBits bits = ComputeAccumulatorExtraBits(
        layer->GetInput(0)->shape, layer->GetInput(1)->shape, layer->GetOutput()->shape);
    if (bits.overflows) {
      LogWarning("The result of {} may occur saturation.", qir::GetLayerLabel(*layer));
    }
    if (bits.extraBits != 0) command.accumulatorShift = bits.extraBits;
  }
  return true;
}

}  // namespace quiren::zuna::V1_X::ci
