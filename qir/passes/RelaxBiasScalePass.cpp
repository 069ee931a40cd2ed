#include "qir/LayerQueries.h"
#include "qir/Numbers.h"
#include "qir/passes/Passes.h"

namespace quiren::qir {
namespace {

constexpr uint32_t kFilter = 1, kBias = 2;  // operands of a convolution

// Whether `count` scales or zero points suffice for so many channels: one can be for all of them.
bool HasValueForEach(size_t count, size_t channels) { return count == 1 || count >= channels; }

bool NeedsRescaling(const Layer& layer) {
  return layer.GetInput(0)->shape.IsQuantized() && layer.GetInput(kFilter)->shape.IsQuantized() &&
         layer.GetInput(kBias)->shape.IsQuantized() && layer.GetOutput()->shape.IsQuantized() &&
         !IsBiasScaleExact(layer) && IsBiasScaleClose(layer);
}

// Creates a bias with the same real numbers whose scales are exactly input scale times filter
// scale. Returns nullptr if the bias has no data, or too few scales or zero points for its
// channels.
Constant* RescaleBias(Context& context, const Layer& layer) {
  const Constant& bias = *layer.GetConstBias();
  const auto numbers = ReadNumbers(bias);
  const auto scales = bias.shape.quant.GetScales();
  const auto zeroPoints = context.CopyArray(bias.shape.quant.GetZeroPoints());
  const auto filterScales = layer.GetInput(kFilter)->shape.quant.GetScales();
  if (!numbers || !HasValueForEach(scales.size(), numbers->size()) ||
      !HasValueForEach(zeroPoints.size(), numbers->size()) ||
      !HasValueForEach(filterScales.size(), numbers->size())) {
    return nullptr;
  }

  const float inputScale = layer.GetInput(0)->shape.GetScale();
  auto newScales = context.AllocateArray<float>(filterScales.size());
  llvm::transform(filterScales, newScales.begin(),
                  [&](float filterScale) { return inputScale * filterScale; });
  return WriteNumbers(
      context, {DataType::Int32Symmetric, bias.shape, QuantInfo(newScales, zeroPoints)}, *numbers);
}

}  // namespace

bool RelaxBiasScalePass::Run(Graph& graph) {
  for (Layer& layer : graph) {
    if (!layer.Is<ConvolutionBase>() || !NeedsRescaling(layer)) continue;
    if (Constant* bias = RescaleBias(graph.GetContext(), layer)) layer.SetInput(kBias, bias);
  }
  return true;
}

}  // namespace quiren::qir
