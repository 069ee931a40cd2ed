#include "qir/LayerQueries.h"
#include "qir/passes/Passes.h"
#include "qir/passes/ResultConversion.h"

namespace quiren::qir {
namespace {

// Returns true if the layer only quantises, dequantises or requantises its operand.
bool OnlyConverts(const Layer& layer) {
  // The ZUNA backend adds convolutions with this annotation to convert a tensor.
  return layer.Is<DequantizeLayer, QuantizeLayer, RequantizeLayer>() ||
         layer.annotations.Find("IsDummyConv");
}

// Returns true if the accelerator's output stage, which converts the sums of a convolution to the
// type of its result, can write the type `result`.
bool CanWriteType(const OutputStage& outputStage, const Layer& convolution, const Shape& result) {
  constexpr uint32_t kFilter = 1;  // operand of a convolution
  const Shape& input = convolution.GetInput(0)->shape;
  const Shape& filter = convolution.GetInput(kFilter)->shape;
  return outputStage.canRequantize(input, filter, result) &&
         !outputStage.exceedsAccumulator(input, filter, result);
}

}  // namespace

// Removes conversions behind convolutions and fully connected layers, if the accelerator can
// convert the result while it computes the layer. The layer then writes its result in the type of
// the conversion's result.
bool MergeQuantizationRelatedOpsIntoConvPass::Run(Graph& graph) {
  for (Layer& layer : graph) {
    // CanConvertResult tells whether the accelerator can convert results of this kind of layer at
    // all. CanWriteType, which is called below, then checks the type that the result would get.
    if (!CanConvertResult(layer, target) || !layer.GetOutput()->HasSingleUse()) continue;
    Tensor& result = *layer.GetOutput();
    Layer& reader = *result.uses.begin()->user;
    if (!OnlyConverts(reader)) continue;

    // The range of the present type can be a limit on which the network relies: a range from 0 to 6
    // acts as a ReLU6. If the new type has a larger range, that limit would be lost.
    const Shape& converted = reader.GetOutput()->shape;
    const bool keepsLimits = IsWithinRange(/*inner=*/converted, /*outer=*/result.shape);
    if (!keepsLimits) continue;

    // `outputStage` tells which conversions the accelerator can do.
    if (CanWriteType(outputStage, layer, converted)) AbsorbConversion(result, reader);
  }
  return true;
}

}  // namespace quiren::qir
