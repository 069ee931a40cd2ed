#include "qir/LayerQueries.h"
#include "qir/Numbers.h"
#include "qir/passes/Passes.h"

namespace quiren::qir {
namespace {

constexpr uint32_t kFilter = 1, kBias = 2;  // operands of a convolution

// Returns true if `count` scales or zero points are enough for so many channels. A single one is
// for all of them.
bool HasValueForEach(size_t count, size_t channels) { return count == 1 || count >= channels; }

// Returns true if input, filter and bias are quantised, and the bias is constant and has another
// scale than the products of input and filter. If the output is quantised, too, the scale must be
// close to that of the products: validation refuses others. IsBiasScaleClose tells what is close.
bool NeedsRescaling(const Layer& layer) {
  const auto isQuantized = [](const Tensor* tensor) { return tensor->shape.IsQuantized(); };
  if (!llvm::all_of(layer.GetInputTensors(), isQuantized) || IsBiasScaleExact(layer)) return false;
  return isQuantized(layer.GetOutput()) ? IsBiasScaleClose(layer) : layer.GetConstBias() != nullptr;
}

// Returns a new bias that stands for the same numbers, up to rounding, but whose scales are exactly
// input scale times filter scale. Then it can be added to sums of input times filter as it is.
// Returns nullptr if the bias lacks data, or if there are too few scales or zero points for its
// channels.
Constant* RescaleBias(Context& context, const Layer& layer) {
  const Constant& bias = *layer.GetConstBias();

  // The bias has an element for each channel. Scales and zero points are given for each channel,
  // too, or there is a single one for all.
  const size_t channels = bias.shape.GetNumElements();
  const auto scales = bias.shape.quant.GetScales();
  const auto zeroPoints = bias.shape.quant.GetZeroPoints();
  const auto filterScales = layer.GetInput(kFilter)->shape.quant.GetScales();
  if (!HasValueForEach(scales.size(), channels) || !HasValueForEach(zeroPoints.size(), channels) ||
      !HasValueForEach(filterScales.size(), channels)) {
    return nullptr;
  }

  const auto numbers = ReadNumbers(bias);  // scale * (element - zeroPoint) for each channel
  if (!numbers) return nullptr;

  // The new bias has new scales, but the old zero points, which are normally 0.
  const float inputScale = layer.GetInput(0)->shape.GetScale();
  auto newScales = context.AllocateArray<float>(filterScales.size());
  llvm::transform(filterScales, newScales.begin(),
                  [&](float filterScale) { return inputScale * filterScale; });
  const QuantInfo newQuantization(newScales, context.CopyArray(zeroPoints));
  return WriteNumbers(context, {DataType::Int32Symmetric, bias.shape, newQuantization}, *numbers);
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
