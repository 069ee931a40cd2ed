#include "qir/Graph.h"
#include "qir/passes/Int8Constant.h"
#include "qir/passes/Passes.h"

namespace quiren::qir {
namespace {

bool IsUInt8Convolution(const Layer& layer) {
  return layer.Is<ConvolutionBase>() && layer.GetInput(0)->shape.type == DataType::UInt8Asymmetric;
}

}  // namespace

bool LegalizeWeightPass::Run(Graph& graph) {
  for (Layer& layer : graph) {
    if (!IsUInt8Convolution(layer)) continue;
    Constant* filter = AsConstant(layer.GetInput(1));
    if (!filter || filter->shape.type != DataType::Int8Symmetric) continue;
    Constant* converted = ConvertInt8ToUInt8(graph.GetContext(), *filter,
                                             QuantInfo(filter->shape.quant.GetScales(), 128));
    if (!converted) continue;
    filter->ReplaceUsesIf(converted,
                          [](const InputLink& use) { return IsUInt8Convolution(*use.user); });
  }
  return true;
}

}  // namespace quiren::qir
