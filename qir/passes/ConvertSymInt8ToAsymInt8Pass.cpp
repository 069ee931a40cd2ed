#include "qir/Graph.h"
#include "qir/passes/Passes.h"

namespace quiren::qir {

bool ConvertSymInt8ToAsymInt8Pass::Run(Graph& graph) {
  const auto convert = [](Tensor& tensor) {
    if (tensor.shape.type == DataType::Int8Symmetric) tensor.shape.type = DataType::Int8Asymmetric;
  };
  for (Layer& layer : graph) {
    for (const InputLink& input : layer.GetInputs()) {
      if (input.Get()) convert(*input.Get());
    }
    for (OpResult& result : layer.GetOutputs()) convert(result);
  }
  return true;
}

}  // namespace quiren::qir
