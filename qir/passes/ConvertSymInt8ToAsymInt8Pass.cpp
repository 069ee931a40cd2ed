#include "qir/Graph.h"
#include "qir/passes/Passes.h"

namespace quiren::qir {

// Declares symmetric Int8 tensors as asymmetric, for backends that know only that type. Their data
// stays as it is: a symmetric tensor is an asymmetric one whose zero point is 0.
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
