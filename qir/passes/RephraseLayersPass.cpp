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

}  // namespace

bool RephraseLayersPass::Run(Graph& graph) {
  const auto isTaken = [&](const Layer& layer) {
    Graph copy(graph.module);
    copy.PushBack(graph.GetContext().Clone(layer));
    return isSupported({}, copy);
  };
  bool hasChanged = false;
  for (auto position = graph.begin(); position != graph.end();) {
    Layer& layer = *position++;
    if (HasOpenExtents(layer)) continue;
    Graph candidate(graph.module);
    Rephraser rephraser(candidate);
    rephraser.Visit(layer);
    if (rephraser.results.empty() || isTaken(layer) || !isSupported(&layer, candidate)) continue;
    ReplaceLayerWith(layer, candidate, rephraser.results, /*copyAnnotations=*/true);
    graph.Erase(&layer);
    hasChanged = true;
  }
  if (!hasChanged) return true;
  // Reshapes meet now.
  return SimplifyGraphPass(isSupported).Run(graph) && (!next || next->Run(graph));
}

// A conversion by itself computes with 32-bit floats, too.
void Rephraser::VisitRequantizeLayer(const RequantizeLayer& layer) {
  const Shape& result = layer.GetOutput()->shape;
  const Shape floats(DataType::Float32, result);
  const auto* numbers = builder_.Create<DequantizeLayer>(floats, layer.GetInput(0));
  Finish(builder_.Create<QuantizeLayer>(result, numbers->GetOutput()), result);
}

// Each pixel of a picture is a row.
void Rephraser::VisitSoftMaxLayer(const SoftMaxLayer& layer) {
  const Shape& result = layer.GetOutput()->shape;
  if (layer.axis != result.GetRank() - 1) return;
  const Dimensions rows{result.GetNumElements() / result.Back(), result.Back()};
  Finish(builder_.Create<SoftMaxLayer>(WithDims(result, rows),
                                       Reshape(builder_, layer.GetInput(0), rows), layer.beta, 1u),
         result);
}

Tensor* Rephraser::MakeVector(llvm::ArrayRef<int32_t> values) {
  const Dimensions dims{static_cast<uint32_t>(values.size())};
  return builder_.context.CreateConstant<int32_t>({DataType::Int32, dims}, values);
}

void Rephraser::Finish(Layer* last, const Dimensions& dims) {
  results.push_back(Reshape(builder_, last->GetOutput(), dims));
}

}  // namespace quiren::qir
