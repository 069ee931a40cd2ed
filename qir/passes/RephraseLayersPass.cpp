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

// The layers whose weights the network computes. Others that aren't constant, such as transposed
// ones, will be once they are folded.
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
  // The processor joins five axes, and the GPU turns them. That is no reason to keep them from
  // accelerators for four.
  const auto isTaken = [&](const Layer& layer, const Layer& other) {
    Graph copy(graph.module);
    copy.PushBack(graph.GetContext().Clone(layer));
    const bool canMove = layer.Is<ConcatLayer, TransposeLayer>();
    return isSupported({}, copy) && (!canMove || isSupported(&other, copy));
  };
  const auto computedWeights = FindComputedWeights(graph);
  const auto rephrase = [&](Layer& layer) {
    for (const bool isSecondTry : {false, true}) {
      Graph candidate(graph.module);
      Rephraser rephraser(candidate, computedWeights.contains(&layer), isSecondTry);
      rephraser.Visit(layer);
      auto& results = rephraser.results;
      if (results.empty()) continue;
      if (isTaken(layer, candidate.back())) return false;
      if (!isSupported(&layer, candidate)) continue;
      // Nobody asks about these reshapes: what reads them may give way to layers that need none.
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
  // Reshapes meet now.
  return SimplifyGraphPass(isSupported).Run(graph) && (!next || next->Run(graph));
}

// Bytes that are their own numbers.
void Rephraser::VisitCastLayer(const CastLayer& layer) {
  const Shape &bytes = layer.GetInput(0)->shape, &result = layer.GetOutput()->shape;
  if (!bytes.IsQuantized() || bytes.GetScale() != 1 || bytes.GetZeroPoint() != 0) return;
  if (IsFloat(result.type)) Finish(builder_.Create<DequantizeLayer>(result, layer.GetInput(0)));
}

// A factor and an offset for each channel come behind a normalisation that has one for all.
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

// A conversion by itself computes with 32-bit floats, too.
void Rephraser::VisitRequantizeLayer(const RequantizeLayer& layer) {
  const Shape& result = layer.GetOutput()->shape;
  const Shape floats(DataType::Float32, result);
  const auto* numbers = builder_.Create<DequantizeLayer>(floats, layer.GetInput(0));
  Finish(builder_.Create<QuantizeLayer>(result, numbers->GetOutput()));
}

// Each pixel of a picture is a row.
void Rephraser::VisitSoftMaxLayer(const SoftMaxLayer& layer) {
  const Shape& result = layer.GetOutput()->shape;
  if (layer.axis != result.GetRank() - 1) return;
  const Dimensions rows{result.GetNumElements() / result.Back(), result.Back()};
  Finish(builder_.Create<SoftMaxLayer>(WithDims(result, rows),
                                       Reshape(builder_, layer.GetInput(0), rows), layer.beta, 1u));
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
