#pragma once

#include <vector>

#include "qir/GraphBuilder.h"
#include "qir/LayerVisitor.h"

// What passes and backends do to the structure of a graph.

namespace quiren::qir {

// A type with other extents.
inline Shape WithDims(const Shape& shape, const Dimensions& dims) {
  return {shape.type, dims, shape.quant};
}

// The same elements in other extents: the tensor itself when it has these, another constant, or the
// result of a new layer.
Tensor* Reshape(GraphBuilder& builder, Tensor* tensor, const Dimensions& dims);

// What a layer is replaced by: layers, and one tensor for each of its results.
struct Expansion {
  LayerList layers;
  std::vector<Tensor*> results;
};

// A visitor that spells some kinds out in simpler layers. A visit puts them into `expansion`; when
// it leaves the results out, those are the first result of the last layer.
class LayerRewriter : public LayerVisitor {
 public:
  explicit LayerRewriter(Context& rewriteContext) : context(rewriteContext) {}
  void VisitLayer(const Layer&) override {}  // stays as it is

  Context& context;
  Expansion* expansion = nullptr;
  uint32_t level = 0;      // how many expansions the visited layer comes from
  bool hasFailed = false;  // what was made until then is of no use, and nothing more is made
};

// Expands the layer, then what came out of it, until nothing changes. The graph isn't touched:
// ReplaceLayerWith puts the result in place.
Expansion ExpandLayerRecursively(LayerRewriter& rewriter, Layer& layer);

// Moves the layers before `old` and all uses of its results to `results`, one for each. `old`
// stays, without uses. False when there are no layers.
bool ReplaceLayerWith(Layer& old, LayerList& layers, llvm::ArrayRef<Tensor*> results,
                      bool copyAnnotations);

void CopyLayerAnnotations(const Layer& source, Layer& destination);
void CopyTensorAnnotations(const Tensor& source, Tensor& destination);

// Moves a chain of `count` layers, each the first user of the one before, into a composite. Answers
// the position behind the last one. SetBackPointers then makes the composite the user of the
// chain's operands and the producer of its results.
LayerList::iterator SpliceLayers(CompositeLayer& composite, Layer& first, uint32_t count);
void SetBackPointers(CompositeLayer& composite);

}  // namespace quiren::qir
