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
// Returns the shape of an image with another height and width.
inline Shape WithPlane(Shape image, NNSize plane) {
  image[Dimensions::H] = plane.height;
  image[Dimensions::W] = plane.width;
  return image;
}

// Returns a tensor with the elements of `tensor` and the extents `dims`. That is `tensor` itself if
// it has these extents, a new constant if `tensor` is a constant with data, or else the result of a
// new ReshapeLayer.
Tensor* Reshape(GraphBuilder& builder, Tensor* tensor, const Dimensions& dims);

// The layers that replace another layer, and for each of its results the tensor that replaces it.
struct Expansion {
  LayerList layers;
  std::vector<Tensor*> results;
};

// The base of visitors that replace layers by simpler ones, for example a HardSwishLayer by an
// addition, a ReLU6Layer and multiplications. The visit of a layer adds the new layers to
// `expansion->layers`. It can leave `expansion->results` empty if the old layer has a single result
// and the last new layer computes it. If a visit adds no layers, the old layer stays.
class LayerRewriter : public LayerVisitor {
 public:
  explicit LayerRewriter(Context& rewriteContext) : context(rewriteContext) {}
  void VisitLayer(const Layer&) override {}

  Context& context;
  Expansion* expansion = nullptr;
  uint32_t level = 0;      // 1 for the layer to replace, 2 for its replacements, and so on
  bool hasFailed = false;  // set if replacing a layer fails; no more layers are visited then
};

// Returns the layers that replace `layer`. If the rewriter can replace some of them again, it does
// so, until none is left that it replaces or `hasFailed` is set. The graph of `layer` doesn't
// change: ReplaceLayerWith inserts the new layers.
Expansion ExpandLayerRecursively(LayerRewriter& rewriter, Layer& layer);

// Inserts `layers` before `old`. Layers that read the results of `old` read the tensors in
// `results` instead, of which there is one for each result. `old` stays in its list, and the caller
// can erase it. Returns false and changes nothing if `layers` is empty.
bool ReplaceLayerWith(Layer& old, LayerList& layers, llvm::ArrayRef<Tensor*> results,
                      bool copyAnnotations);

// Copy the annotations of `source` to `destination`, except those that `destination` has already.
void CopyLayerAnnotations(const Layer& source, Layer& destination);
void CopyTensorAnnotations(const Tensor& source, Tensor& destination);

// Moves a chain of `count` layers from their list to the end of a composite. The chain begins with
// `first`. Each further layer must be the only one that reads the result of the layer before it.
// Returns the position in the old list that followed the last layer of the chain. Call
// SetBackPointers afterwards.
LayerList::iterator SpliceLayers(CompositeLayer& composite, Layer& first, uint32_t count);

// Sets the `user` of the first layer's operands and the `producer` of the last layer's results to
// the composite that holds these layers. So a pass that goes from a tensor to its users or to its
// producer finds the composite.
//
// Operands of later layers keep their `user`. For example, if an addition follows a convolution,
// the addition stays the user of its second operand.
void SetBackPointers(CompositeLayer& composite);

}  // namespace quiren::qir
