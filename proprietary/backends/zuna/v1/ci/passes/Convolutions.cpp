#include <algorithm>

#include "common/Log.h"
#include "proprietary/backends/zuna/OutputStage.h"
#include "proprietary/backends/zuna/legalization/Constants.h"
#include "proprietary/backends/zuna/v1/ci/passes/CommandPasses.h"
#include "proprietary/backends/zuna/v1/ci/passes/Views.h"
#include "qir/Dump.h"

namespace quiren::zuna::V1_X::ci {

// A filter of 1 x 1 wants at least 3 input channels of 8 bits, or 2 others. It reads the room
// behind each pixel, and ignores it.
bool EnlargeConvIC(CommandInfoList& commands, PassContext& context) {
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
    const qir::Shape& filter = layer->GetInput(1)->shape;
    const uint32_t least = qir::GetDataTypeSize(filter.type) == 1 ? 3 : 2;
    if (filter[3] >= least || filter[1] != 1 || filter[2] != 1 || command.inputShape.c > least) {
      continue;
    }
    command.inputShape.c = least;
    widen(*layer, 1, least);
    if (layer->Is<qir::DepthwiseConv2DLayer>()) {
      command.outputShape.c = least;
      widen(*layer, 2, least);
    }
  }
  return true;
}

// Convolutions by 1 that would only copy, because both sides have the same layout after all.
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
