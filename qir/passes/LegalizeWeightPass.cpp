#include "qir/Graph.h"
#include "qir/passes/Int8Constant.h"
#include "qir/passes/Passes.h"

namespace quiren::qir {
namespace {

constexpr uint32_t kFilter = 1;  // operand of a convolution

bool IsUInt8Convolution(const Layer& layer) {
  return layer.Is<ConvolutionBase>() && layer.GetInput(0)->shape.type == DataType::UInt8Asymmetric;
}

}  // namespace

// Some convolutions and fully connected layers read UInt8 data, but have constant weights of the
// type Int8Symmetric. Converts these weights to UInt8, so that data and weights have the same type.
bool LegalizeWeightPass::Run(Graph& graph) {
  for (Layer& layer : graph) {
    if (!IsUInt8Convolution(layer)) continue;
    Constant* filter = AsConstant(layer.GetInput(kFilter));
    if (!filter || filter->shape.type != DataType::Int8Symmetric) continue;
    Constant* converted = ConvertInt8ToUInt8(
        graph.GetContext(), *filter, QuantInfo(filter->shape.quant.GetScales(), kUInt8Offset));
    if (!converted) continue;
    // Other convolutions may use the same filter for data of another type. They keep the old one.
    filter->ReplaceUsesIf(converted,
                          [](const InputLink& use) { return IsUInt8Convolution(*use.user); });
  }
  return true;
}

}  // namespace quiren::qir
