#include "qir/Rewrite.h"

#include <llvm/Support/SaveAndRestore.h>

#include <map>

#include "common/Log.h"
#include "qir/Dump.h"

namespace quiren::qir {

Tensor* Reshape(GraphBuilder& builder, Tensor* tensor, const Dimensions& dims) {
  if (tensor->shape.dims() == dims) return tensor;
  if (const Constant* constant = AsConstant(tensor); constant && constant->data) {
    return builder.context.CreateConstant(WithDims(tensor->shape, dims), constant->data);
  }
  return builder.Create<ReshapeLayer>(WithDims(tensor->shape, dims), tensor)->GetOutput();
}

Expansion ExpandLayerRecursively(LayerRewriter& rewriter, Layer& layer) {
  // Few layers need more than five levels. If there are this many, the rewriter replaces layers by
  // others that it replaces again, and would never end.
  constexpr uint32_t kMaxLevels = 16;
  Expansion expansion;
  if (rewriter.level == kMaxLevels) {
    LogError("There is no end to what {} becomes", GetLayerLabel(layer));
    rewriter.hasFailed = true;
  }
  if (rewriter.hasFailed) return expansion;

  const llvm::SaveAndRestore level(rewriter.level, rewriter.level + 1);
  rewriter.expansion = &expansion;
  rewriter.Visit(layer);
  LayerList& layers = expansion.layers;
  std::vector<Tensor*>& results = expansion.results;
  if (layers.empty()) return expansion;
  if (layer.HasSingleOutput() && results.empty()) results.push_back(layers.back().GetOutput(0));

  // The entries of `results` by the new layer that computes them. A layer can have very many
  // results, so they aren't searched for each new layer.
  std::map<const Layer*, llvm::SmallVector<Tensor**, 1>> resultsOf;
  for (Tensor*& result : results) {
    if (const Layer* producer = result->GetProducer()) resultsOf[producer].push_back(&result);
  }

  // Replace the new layers in turn, and in `results` the tensors that they compute.
  for (auto position = layers.begin(); position != layers.end();) {
    Layer& part = *position++;
    Expansion inner = ExpandLayerRecursively(rewriter, part);
    if (!ReplaceLayerWith(part, inner.layers, inner.results, /*copyAnnotations=*/false)) continue;
    if (const auto found = resultsOf.find(&part); found != resultsOf.end()) {
      for (Tensor** result : found->second) *result = inner.results[(*result)->GetOutputIndex()];
    }
    layers.Erase(&part);
  }
  return expansion;
}

bool ReplaceLayerWith(Layer& old, LayerList& layers, llvm::ArrayRef<Tensor*> results,
                      bool copyAnnotations) {
  if (layers.empty()) return false;
  for (Layer& layer : layers) {
    layer.origin = old.origin;
    if (copyAnnotations) CopyLayerAnnotations(old, layer);
  }
  old.GetOwner()->SpliceAll(PositionOf(&old), layers);
  for (OpResult& result : old.GetOutputs()) {
    Tensor* replacement = results[&result - old.GetOutput(0)];
    result.ReplaceAllUsesWith(replacement);
    if (copyAnnotations) CopyTensorAnnotations(result, *replacement);
  }
  return true;
}

void CopyLayerAnnotations(const Layer& source, Layer& destination) {
  destination.annotations.Merge(source.annotations);
}

void CopyTensorAnnotations(const Tensor& source, Tensor& destination) {
  destination.annotations.Merge(source.annotations);
}

LayerList::iterator SpliceLayers(CompositeLayer& composite, Layer& first, uint32_t count) {
  LayerList& source = *first.GetOwner();
  LayerList::iterator following = source.end();
  for (Layer* layer = &first; count != 0; --count) {
    Layer* next = count > 1 ? (*layer->GetOutput(0)->uses.begin()).user : nullptr;
    following = ++PositionOf(layer);
    composite.layers.MoveBefore(composite.layers.end(), source, layer);
    layer = next;
  }
  return following;
}

void SetBackPointers(CompositeLayer& composite) {
  for (InputLink& input : composite.GetInputs()) input.user = &composite;
  for (OpResult& result : composite.GetOutputs()) result.producer = &composite;
}

}  // namespace quiren::qir
