#pragma once

#include "qir/Graph.h"

// A convolution whose window covers the whole feature map computes one pixel, and is the same as a
// fully connected layer.

namespace quiren::zuna {

// Returns whether the window of a Conv2DLayer covers the whole feature map, so that a fully
// connected layer can replace it. The layer must have constant weights, a batch of 1, and neither
// padding nor a stride or dilation. It must add up fewer than `limit` products for each output.
// Input and result must have the same element type, and the pixels of the input must lie in memory
// without gaps.
bool IsFullWindowConv(const qir::Conv2DBase& layer, uint32_t limit);

// Returns a new fully connected layer that computes the same as the convolution, whose window must
// cover the whole feature map. The new layer isn't in a graph yet. Its weights share the data of
// the convolution's filter, which must be a constant.
qir::LayerPtr<qir::FullyConnectedLayer> CreateEquivalentFullyConnected(
    qir::Context& context, const qir::Conv2DBase& layer);

// Replaces each Conv2DLayer that satisfies `isCandidate` by an equivalent fully connected layer, if
// the new layer satisfies `canRun`.
void ReplaceConvsByFullyConnected(qir::Graph& graph,
                                  llvm::function_ref<bool(const qir::Conv2DLayer&)> isCandidate,
                                  llvm::function_ref<bool(qir::FullyConnectedLayer&)> canRun);

// Returns the type of the layer's input with the extents (batch, 1, 1, inputs), whatever extents
// the input has itself.
qir::Shape MakeFullyConnectedInput4DType(const qir::FullyConnectedLayer& layer);

}  // namespace quiren::zuna
