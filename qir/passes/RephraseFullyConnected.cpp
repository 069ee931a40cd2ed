#include "qir/Rewrite.h"
#include "qir/passes/Rephraser.h"

namespace quiren::qir {

// Weights with a scale for each result are the filter of a convolution, whose pixels are the rows.
void Rephraser::VisitFullyConnectedLayer(const FullyConnectedLayer& layer) {
  Tensor* weights = layer.GetInput(1);
  if (!weights->IsConstant() || !layer.UsePerChannelQuant()) return;
  const Shape& result = layer.GetOutput()->shape;
  const uint32_t channels = weights->shape[0], rows = result.GetNumElements() / channels;
  Tensor* image = Reshape(builder_, layer.GetInput(0), {1, rows, 1, weights->shape[1]});
  Tensor* filter = Reshape(builder_, weights, {channels, 1, 1, weights->shape[1]});
  Finish(builder_.Create<Conv2DLayer>(WithDims(result, {1, rows, 1, channels}),
                                      {image, filter, layer.GetInput(2)}, NNSize{1, 1}, NNPadding(),
                                      NNSize{1, 1}));
}

}  // namespace quiren::qir
