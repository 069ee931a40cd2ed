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

// `expansion` has layers that a rewriter has just made. Replaces those that the rewriter can
// replace again: ExpandLayerRecursively makes their replacements, and calls this function for them.
static void ExpandNewLayers(LayerRewriter& rewriter, Expansion& expansion) {
  // If a new layer that computes some of `results` is replaced, these must be replaced, too. So
  // remember their positions for each new layer. There can be very many results, so searching them
  // for each new layer would take too long.
  std::vector<Tensor*>& results = expansion.results;
  std::map<const Layer*, llvm::SmallVector<size_t, 1>> resultsOf;
  for (size_t i = 0; i < results.size(); ++i) {
    if (const Layer* producer = results[i]->GetProducer()) resultsOf[producer].push_back(i);
  }

  for (auto position = expansion.layers.begin(); position != expansion.layers.end();) {
    Layer& newLayer = *position++;
    Expansion inner = ExpandLayerRecursively(rewriter, newLayer);
    const bool isReplaced =
        ReplaceLayerWith(newLayer, inner.layers, inner.results, /*copyAnnotations=*/false);
    if (!isReplaced) continue;

    // Put the tensors that replace the results of `newLayer` in their place.
    for (const size_t i : resultsOf[&newLayer]) {
      results[i] = inner.results[results[i]->GetOutputIndex()];
    }
    expansion.layers.Erase(&newLayer);
  }
}

// Returns the layers that replace `layer`, and for each of its results the tensor that replaces it.
// The rewriter makes these layers in its visit of `layer`. It may be able to replace some of them
// again, so this function is called for each of them, too.
Expansion ExpandLayerRecursively(LayerRewriter& rewriter, Layer& layer) {
  // If there are this many levels, the rewriter keeps replacing its own new layers, and would never
  // end.
  constexpr uint32_t kMaxLevels = 16;
  Expansion expansion;
  if (rewriter.level == kMaxLevels) {
    LogError("There is no end to what {} becomes", GetLayerLabel(layer));
    rewriter.hasFailed = true;
  }
  if (rewriter.hasFailed) return expansion;

  // Visit returns nothing. It adds the new layers and results to the Expansion to which
  // `rewriter.expansion` points, so each call of this function sets that pointer to its own.
  const llvm::SaveAndRestore level(rewriter.level, rewriter.level + 1);
  rewriter.expansion = &expansion;
  rewriter.Visit(layer);
  if (expansion.layers.empty()) return expansion;  // `layer` has no replacement

  // A visit needn't name the result if there is only one, and the last new layer computes it.
  if (layer.HasSingleOutput() && expansion.results.empty()) {
    expansion.results.push_back(expansion.layers.back().GetOutput(0));
  }
  ExpandNewLayers(rewriter, expansion);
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

// Moves a chain of `count` layers from their list to the end of a composite. Each layer of the
// chain is the first one that reads the result of the layer before it. Returns the position behind
// the last layer, in the list that it leaves.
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
