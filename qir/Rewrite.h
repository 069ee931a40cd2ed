#pragma once

#include <vector>

#include "qir/GraphBuilder.h"
#include "qir/LayerVisitor.h"

// Functions by which passes and backends replace layers of a graph by others.

namespace quiren::qir {

// Returns the shape with other extents.
inline Shape WithDims(const Shape& shape, const Dimensions& dims) {
  return {shape.type, dims, shape.quant};
}

// Returns a tensor with the same elements but the extents `dims`: `tensor` itself if it has them
// already, a new constant if it is one, or else the result of a new ReshapeLayer.
Tensor* Reshape(GraphBuilder& builder, Tensor* tensor, const Dimensions& dims);

// The layers that replace a layer, and a tensor for each of its results.
struct Expansion {
  LayerList layers;
  std::vector<Tensor*> results;
};

// The base of visitors that replace layers by simpler ones: a HardSwishLayer, for example, by an
// addition, a ReLU6Layer and multiplications. The visit of a kind adds the new layers to
// `expansion`. It needn't set the results if there is only one and the last new layer computes it.
// A layer for which nothing is added stays.
class LayerRewriter : public LayerVisitor {
 public:
  explicit LayerRewriter(Context& rewriteContext) : context(rewriteContext) {}
  void VisitLayer(const Layer&) override {}

  Context& context;
  Expansion* expansion = nullptr;
  uint32_t level = 0;      // number of replacements that led to the visited layer
  bool hasFailed = false;  // set if a layer can't be replaced; no more layers are visited then
};

// Returns the layers that replace `layer`. Those that the rewriter can replace are replaced in
// turn, until none is left. The graph of `layer` doesn't change until ReplaceLayerWith inserts the
// result.
Expansion ExpandLayerRecursively(LayerRewriter& rewriter, Layer& layer);

// Inserts `layers` before `old`, and makes the users of its results read `results`, which has a
// tensor for each. `old` stays in the list; the caller can erase it. Returns false and changes
// nothing if `layers` is empty.
bool ReplaceLayerWith(Layer& old, LayerList& layers, llvm::ArrayRef<Tensor*> results,
                      bool copyAnnotations);

// Copy the annotations whose names `destination` doesn't have yet.
void CopyLayerAnnotations(const Layer& source, Layer& destination);
void CopyTensorAnnotations(const Tensor& source, Tensor& destination);

// Moves a chain of `count` layers from their list into a composite: `first`, the first user of its
// result, the first user of that one's result, and so on. Returns the position that followed the
// last of them. Call SetBackPointers afterwards.
LayerList::iterator SpliceLayers(CompositeLayer& composite, Layer& first, uint32_t count);

// Makes the composite, instead of the layers in it, the user of its operands and the producer of
// its results. So whoever walks through the graph from tensor to layer finds the composite.
void SetBackPointers(CompositeLayer& composite);

}  // namespace quiren::qir
