#include <cmath>

#include "common/Arithmetic.h"
#include "qir/LayerQueries.h"
#include "qir/passes/Passes.h"

namespace quiren::qir {
namespace {

// The value for a channel, from one for all or one for each.
template <typename T>
T ForChannel(llvm::ArrayRef<T> values, size_t channel) {
  return values.size() == 1 ? values[0] : values[channel];
}

bool HasValueForEach(size_t count, size_t channels) { return count == 1 || count >= channels; }

bool NeedsRescaling(const Layer& layer) {
  return layer.GetInput(0)->shape.IsQuantized() && layer.GetInput(1)->shape.IsQuantized() &&
         layer.GetInput(2)->shape.IsQuantized() && layer.GetOutput()->shape.IsQuantized() &&
         !IsBiasScaleExact(layer) && IsBiasScaleClose(layer);
}

Constant* RescaleBias(Context& context, const Layer& layer) {
  const Constant& bias = *layer.GetConstBias();
  const auto values = bias.GetValues<int32_t>();
  const auto scales = bias.shape.quant.GetScales();
  const auto zeroPoints = context.CopyArray(bias.shape.quant.GetZeroPoints());
  const auto filterScales = layer.GetInput(1)->shape.quant.GetScales();
  if (values.empty() || !HasValueForEach(scales.size(), values.size()) ||
      !HasValueForEach(zeroPoints.size(), values.size()) ||
      !HasValueForEach(filterScales.size(), values.size())) {
    return nullptr;
  }

  const float inputScale = layer.GetInput(0)->shape.GetScale();
  auto newScales = context.AllocateArray<float>(filterScales.size());
  llvm::transform(filterScales, newScales.begin(),
                  [&](float filterScale) { return inputScale * filterScale; });
  auto newValues = context.AllocateArray<int32_t>(values.size());
  for (size_t i = 0; i < values.size(); ++i) {
    const int64_t zeroPoint = ForChannel(zeroPoints, i);
    const float real = ForChannel(scales, i) * static_cast<float>(values[i] - zeroPoint);
    const double steps = std::round(real / ForChannel<float>(newScales, i));
    newValues[i] = SaturatingCast<int32_t>(steps + zeroPoint);
  }
  return context.CreateConstant(
      {DataType::Int32Symmetric, bias.shape, QuantInfo(newScales, zeroPoints)}, newValues.data());
}

}  // namespace

bool RelaxBiasScalePass::Run(Graph& graph) {
  for (Layer& layer : graph) {
    if (!layer.Is<ConvolutionBase>() || !NeedsRescaling(layer)) continue;
    if (Constant* bias = RescaleBias(graph.GetContext(), layer)) layer.SetInput(2, bias);
  }
  return true;
}

}  // namespace quiren::qir
