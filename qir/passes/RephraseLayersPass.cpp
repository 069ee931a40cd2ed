#include <llvm/ADT/DenseSet.h>

#include "qir/LayerQueries.h"
#include "qir/Rewrite.h"
#include "qir/passes/Passes.h"
#include "qir/passes/Rephraser.h"

namespace quiren::qir {
namespace {

bool HasOpenExtents(const Layer& layer) {
  return layer.HasDynamicOutput() || llvm::any_of(layer.GetInputTensors(), [](const Tensor* input) {
           return input->shape.IsDynamic();
         });
}

// Returns the fully connected layers whose weights depend on an input of the network. Other weights
// that a layer computes, such as a transposed constant, become constant by constant folding.
llvm::DenseSet<const Layer*> FindComputedWeights(const Graph& graph) {
  llvm::DenseSet<const Tensor*> computed;
  const auto isComputed = [&](const Tensor* tensor) {
    return tensor->IsInput() || computed.contains(tensor);
  };
  llvm::DenseSet<const Layer*> found;
  for (const Layer& layer : graph) {
    if (llvm::none_of(layer.GetInputTensors(), isComputed)) continue;
    for (const OpResult& result : layer.GetOutputs()) computed.insert(&result);
    if (layer.Is<FullyConnectedLayer>() && isComputed(layer.GetInput(1))) {
      found.insert(&layer);
    }
  }
  return found;
}

}  // namespace

bool RephraseLayersPass::Run(Graph& graph) {
  // Whether the layer can stay as it is, because a target supports it.
  //
  // The CPU supports concatenations of five axes, and the GPU transposes, while accelerators
  // support only four. So layers of these kinds stay only if `alternative`, the layer that could
  // replace them, wouldn't run on a better target.
  const auto canStay = [&](const Layer& layer, const Layer& alternative) {
    Graph copy(graph.module);
    copy.PushBack(graph.GetContext().Clone(layer));
    const bool mayHaveBetterTarget = layer.Is<ConcatLayer, TransposeLayer>();
    return isSupported({}, copy) && (!mayHaveBetterTarget || isSupported(&alternative, copy));
  };
  const auto computedWeights = FindComputedWeights(graph);

  // Replaces the layer if that is necessary and possible, and returns whether it did.
  const auto rephrase = [&](Layer& layer) {
    for (const bool isSecondTry : {false, true}) {
      Graph candidate(graph.module);
      Rephraser rephraser(candidate, computedWeights.contains(&layer), isSecondTry, isSupported);
      rephraser.Visit(layer);
      auto& results = rephraser.results;
      if (results.empty()) continue;
      if (canStay(layer, candidate.back())) return false;
      if (!isSupported(&layer, candidate)) continue;
      // Give the results their old shapes. Whether targets support these reshapes doesn't matter:
      // the layers that read them may be replaced next, by layers that don't need them.
      GraphBuilder builder(candidate);
      for (size_t i = 0; i < results.size(); ++i) {
        results[i] = Reshape(builder, results[i], layer.GetOutput(i)->shape);
      }
      ReplaceLayerWith(layer, candidate, results, /*copyAnnotations=*/true);
      graph.Erase(&layer);
      return true;
    }
    return false;
  };
  bool hasChanged = false;
  for (auto position = graph.begin(); position != graph.end();) {
    Layer& layer = *position++;
    hasChanged |= !HasOpenExtents(layer) && rephrase(layer);
  }
  if (!hasChanged) return true;
  // Remove reshapes that follow each other now.
  return SimplifyGraphPass(isSupported).Run(graph) && (!next || next->Run(graph));
}

// A cast returns the stored bytes as floats. If they have the scale 1 and the zero point 0, these
// are the numbers that the bytes stand for, as a DequantizeLayer computes them.
void Rephraser::VisitCastLayer(const CastLayer& layer) {
  const Shape &bytes = layer.GetInput(0)->shape, &result = layer.GetOutput()->shape;
  if (!bytes.IsQuantized() || bytes.GetScale() != 1 || bytes.GetZeroPoint() != 0) return;
  if (IsFloat(result.type)) Finish(builder_.Create<DequantizeLayer>(result, layer.GetInput(0)));
}

// Replaces a normalisation that has a factor and an offset for each channel. The new one has a
// single factor of 1 and offset of 0, and the factors and offsets are multiplied and added behind
// it.
void Rephraser::VisitInstanceNormLayer(const InstanceNormLayer& layer) {
  if (!layer.perChannel) return;
  const Shape& result = layer.GetOutput()->shape;
  const auto fill = [&](int32_t value) {
    return builder_.context.CreateFilledConstant({result.type, {}}, value);
  };
  Layer* last = builder_.Create<InstanceNormLayer>(result, {layer.GetInput(0), fill(1), fill(0)},
                                                   layer.epsilon);
  last = builder_.Create<ElementWiseMulLayer>(result, {last->GetOutput(), layer.GetInput(1)});
  Finish(builder_.Create<ElementWiseAddLayer>(result, {last->GetOutput(), layer.GetInput(2)}));
}

// Converts to Float32 and from there to the new quantisation. The result is the same, since a
// RequantizeLayer computes with 32-bit floats as well.
void Rephraser::VisitRequantizeLayer(const RequantizeLayer& layer) {
  const Shape& result = layer.GetOutput()->shape;
  const Shape floats(DataType::Float32, result);
  const auto* numbers = builder_.Create<DequantizeLayer>(floats, layer.GetInput(0));
  Finish(builder_.Create<QuantizeLayer>(result, numbers->GetOutput()));
}

// Reshapes the operand to {N, C}, with a row for each pixel of a picture. Only for a soft-max over
// the last axis.
void Rephraser::VisitSoftMaxLayer(const SoftMaxLayer& layer) {
  const Shape& result = layer.GetOutput()->shape;
  if (layer.axis != result.GetRank() - 1) return;
  const Dimensions rows{result.GetNumElements() / result.Back(), result.Back()};
  Finish(builder_.Create<SoftMaxLayer>(WithDims(result, rows),
                                       Reshape(builder_, layer.GetInput(0), rows), layer.beta,
                                       /*axis=*/1u));
}

Tensor* Rephraser::MakeVector(llvm::ArrayRef<int32_t> values) {
  const Dimensions dims{static_cast<uint32_t>(values.size())};
  return builder_.context.CreateConstant<int32_t>({DataType::Int32, dims}, values);
}

Tensor* Rephraser::ReadAs(Tensor* operand, const Dimensions& dims) {
  while (operand->shape.dims() != dims) {
    const Layer* producer = operand->GetProducer();
    if (!producer || !producer->Is<ReshapeLayer>()) return Reshape(builder_, operand, dims);
    operand = producer->GetInput(0);
  }
  return operand;
}

}  // namespace quiren::qir
