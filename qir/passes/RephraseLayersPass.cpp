#include <llvm/ADT/DenseSet.h>

#include "qir/LayerQueries.h"
#include "qir/Rewrite.h"
#include "qir/passes/Passes.h"
#include "qir/passes/Rephraser.h"

namespace quiren::qir {
namespace {

// Returns true if the extents of any operand or result are known only when the network runs.
bool HasDynamicExtents(const Layer& layer) {
  return layer.HasDynamicOutput() || llvm::any_of(layer.GetInputTensors(), [](const Tensor* input) {
           return input->shape.IsDynamic();
         });
}

// Returns the fully connected layers whose weights depend on an input of the network. Other weights
// that a layer computes, such as a transposed constant, normally become constant by constant
// folding.
llvm::DenseSet<const Layer*> FindComputedWeights(const Graph& graph) {
  llvm::DenseSet<const Tensor*> computed;  // all tensors so far that depend on an input
  const auto isComputed = [&](const Tensor* tensor) {
    return tensor->IsInput() || computed.contains(tensor);
  };
  llvm::DenseSet<const Layer*> found;
  for (const Layer& layer : graph) {
    if (llvm::none_of(layer.GetInputTensors(), isComputed)) continue;
    for (const OpResult& result : layer.GetOutputs()) computed.insert(&result);
    constexpr uint32_t kWeights = 1;  // operand of a FullyConnectedLayer
    if (layer.Is<FullyConnectedLayer>() && isComputed(layer.GetInput(kWeights))) {
      found.insert(&layer);
    }
  }
  return found;
}

}  // namespace

// If no target supports a layer, replaces it with others that compute the same and are supported,
// if the Rephraser knows any. Also replaces some concatenations and transposes that a target does
// support, if their replacement can run on a better target.
bool RephraseLayersPass::Run(Graph& graph) {
  // Returns true if `layer` can stay as it is, because a target supports it. `alternative` is the
  // last of the new layers that could replace it.
  //
  // Returns false for a ConcatLayer or TransposeLayer if `alternative` would run on a better
  // target. For example, the CPU supports a concatenation of five axes, but ZUNA doesn't. If ZUNA
  // supports `alternative`, a concatenation of three axes, this returns false.
  const auto canStay = [&](const Layer& layer, const Layer& alternative) {
    Graph copy(graph.module);
    copy.PushBack(graph.GetContext().Clone(layer));
    const bool mayHaveBetterTarget = layer.Is<ConcatLayer, TransposeLayer>();
    return isSupported({}, copy) && (!mayHaveBetterTarget || isSupported(&alternative, copy));
  };
  const auto computedWeights = FindComputedWeights(graph);

  // Replaces the layer if that is necessary and possible. Returns true if it did.
  const auto rephrase = [&](Layer& layer) {
    for (const bool isSecondTry : {false, true}) {
      Graph candidate(graph.module);
      Rephraser rephraser(candidate, computedWeights.contains(&layer), isSecondTry, isSupported);
      rephraser.Visit(layer);
      auto& results = rephraser.results;
      if (results.empty()) continue;
      if (canStay(layer, candidate.back())) return false;
      if (!isSupported(&layer, candidate)) continue;

      // Reshape the new results to the shapes of the old ones. Don't ask whether targets support
      // these reshapes, since they may not be needed for long: if a layer that reads a reshaped
      // result is replaced next, its replacement can read the result before the reshape.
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
    hasChanged |= !HasDynamicExtents(layer) && rephrase(layer);
  }
  if (!hasChanged) return true;

  // There can be reshapes now that follow each other. Remove those that aren't needed.
  return SimplifyGraphPass(isSupported).Run(graph) && (!next || next->Run(graph));
}

// Replaces a cast of quantised integers to floats with a DequantizeLayer. A cast ignores scale and
// zero point, so both compute the same only if the scale is 1 and the zero point is 0.
void Rephraser::VisitCastLayer(const CastLayer& layer) {
  const Shape &input = layer.GetInput(0)->shape, &result = layer.GetOutput()->shape;
  if (!input.IsQuantized() || input.GetScale() != 1 || input.GetZeroPoint() != 0) return;
  if (IsFloat(result.type)) Finish(builder_.Create<DequantizeLayer>(result, layer.GetInput(0)));
}

// Replaces a normalisation that has a factor and an offset for each channel. The new one has the
// factor 1 and the offset 0 for all channels. Layers behind it multiply by the factors and add the
// offsets.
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

// Replaces a conversion between two quantisations with one to Float32, and one from there to the
// new quantisation. The result is the same, since a RequantizeLayer computes with 32-bit floats as
// well.
void Rephraser::VisitRequantizeLayer(const RequantizeLayer& layer) {
  const Shape& result = layer.GetOutput()->shape;
  const Shape floats(DataType::Float32, result);
  const auto* numbers = builder_.Create<DequantizeLayer>(floats, layer.GetInput(0));
  Finish(builder_.Create<QuantizeLayer>(result, numbers->GetOutput()));
}

// Replaces a soft-max over the last axis with a soft-max of a matrix, which has a row for each
// pixel of an image.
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

Tensor* Rephraser::ReshapeOperand(Tensor* operand, const Dimensions& dims) {
  while (operand->shape.dims() != dims) {
    const Layer* producer = operand->GetProducer();
    if (!producer || !producer->Is<ReshapeLayer>()) return Reshape(builder_, operand, dims);
    operand = producer->GetInput(0);
  }
  return operand;
}

}  // namespace quiren::qir
