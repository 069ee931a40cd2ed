#include "qir/Rewrite.h"

#include <llvm/ADT/DenseMap.h>
#include <llvm/Support/SaveAndRestore.h>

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

// Lets the rewriter fail if `layer` is the replacement of a replacement, and so on, for more than
// 16 levels. The rewriter then probably keeps replacing its own new layers, and would never end.
static void StopIfEndless(LayerRewriter& rewriter, const Layer& layer) {
  constexpr uint32_t kMaxLevels = 16;
  if (rewriter.level <= kMaxLevels) return;
  LogError("There is no end to what {} becomes", GetLayerLabel(layer));
  rewriter.hasFailed = true;
}

// Lets the rewriter visit `layer`. Returns the layers that it makes to replace `layer`, if any, and
// for each result of `layer` the tensor that replaces it.
static Expansion GetReplacement(LayerRewriter& rewriter, const Layer& layer) {
  Expansion replacement;
  rewriter.expansion = &replacement;  // the visit adds the new layers there
  rewriter.Visit(layer);

  // If `layer` has a single result, the visit may leave `replacement.results` empty. The result of
  // the last new layer then replaces that of `layer`.
  const bool isReplaced = !replacement.layers.empty();
  if (isReplaced && replacement.results.empty() && layer.HasSingleOutput()) {
    replacement.results.push_back(replacement.layers.back().GetOutput(0));
  }
  return replacement;
}

// Maps each result of an erased layer to the tensor that replaces it. This is a map because a layer
// can have very many results.
using TensorSubstitutes = llvm::DenseMap<const Tensor*, Tensor*>;

// The rewriter has made `newLayers` to replace another layer. If it can also replace one of
// `newLayers`, this function erases that layer from the list, and inserts the layers that replace
// it at the same position. Returns the tensors that replace the results of the erased layers.
static TensorSubstitutes ReplaceLayersInList(LayerRewriter& rewriter, LayerList& newLayers) {
  TensorSubstitutes substitutes;
  for (auto position = newLayers.begin(); position != newLayers.end();) {
    Layer& newLayer = *position++;  // goes on to the next one first, since this one may be erased
    Expansion expansion = ExpandLayerRecursively(rewriter, newLayer);
    if (expansion.layers.empty()) continue;

    for (uint32_t i = 0; i < newLayer.GetNumOutputs(); ++i) {
      substitutes[newLayer.GetOutput(i)] = expansion.results[i];
    }
    ReplaceLayerWith(newLayer, expansion.layers, expansion.results, /*copyAnnotations=*/false);
    newLayers.Erase(&newLayer);
  }
  return substitutes;
}

// Returns the layers that replace `layer`, and for each of its results the tensor that replaces it.
// If the rewriter can replace some of the new layers again, their replacements take their place.
Expansion ExpandLayerRecursively(LayerRewriter& rewriter, Layer& layer) {
  const llvm::SaveAndRestore level(rewriter.level, rewriter.level + 1);  // until this returns
  StopIfEndless(rewriter, layer);
  if (rewriter.hasFailed) return {};

  Expansion expansion = GetReplacement(rewriter, layer);

  // The rewriter may be able to replace some of the new layers, too. Put the replacements of these
  // layers into the list instead. This calls ExpandLayerRecursively for each layer in the list.
  const TensorSubstitutes substitutes = ReplaceLayersInList(rewriter, expansion.layers);

  // ReplaceLayersInList has erased some layers with their results. Where `expansion.results` has
  // such a result, put the tensor that replaces it.
  for (Tensor*& result : expansion.results) {
    if (Tensor* substitute = substitutes.lookup(result)) result = substitute;
  }
  return expansion;
}

// Inserts `layers` before `old` and lets them do its work: layers that read a result of `old` now
// read the tensor at the same position in `results`. The caller can then erase `old`. Returns false
// if `layers` is empty, which means that `old` has no replacement.
bool ReplaceLayerWith(Layer& old, LayerList& layers, llvm::ArrayRef<Tensor*> results,
                      bool copyAnnotations) {
  if (layers.empty()) return false;
  for (Layer& layer : layers) {
    layer.origin = old.origin;
    if (copyAnnotations) CopyLayerAnnotations(old, layer);
  }
  old.GetOwner()->SpliceAll(PositionOf(&old), layers);
  for (uint32_t i = 0; i < old.GetNumOutputs(); ++i) {
    old.GetOutput(i)->ReplaceAllUsesWith(results[i]);
    if (copyAnnotations) CopyTensorAnnotations(*old.GetOutput(i), *results[i]);
  }
  return true;
}

void CopyLayerAnnotations(const Layer& source, Layer& destination) {
  destination.annotations.Merge(source.annotations);
}

void CopyTensorAnnotations(const Tensor& source, Tensor& destination) {
  destination.annotations.Merge(source.annotations);
}

// Moves a chain of `count` layers from their list, `source`, to the end of a composite. The chain
// begins with `first`. Each further layer must be the only one that reads the result of the layer
// before it. Returns the position in `source` that followed the last layer of the chain.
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
