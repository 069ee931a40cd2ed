#pragma once

#include "qir/Graph.h"

// Convolutions whose window covers the whole picture, and the fully connected layers that they are.

namespace quiren::zuna {

// Whether the layer is one, with weights known now, and sums up less than `limit` products for each
// output: 1,048,575 on ZUNA 1.5 to 2.1.
bool IsFullWindowConv(const qir::Conv2DBase& layer, uint32_t limit);

// The same numbers from a fully connected layer, in no list yet. It shares the filter's data, which
// must be a constant.
qir::LayerPtr<qir::FullyConnectedLayer> CreateEquivalentFullyConnected(
    qir::Context& context, const qir::Conv2DBase& layer);

// Puts such layers in the place of all convolutions that `isCandidate` picks, where `canRun` says
// yes to them.
void ConnectConvolutions(qir::Graph& graph,
                         llvm::function_ref<bool(const qir::Conv2DLayer&)> isCandidate,
                         llvm::function_ref<bool(qir::FullyConnectedLayer&)> canRun);

// The input as one pixel for each of the batch, however it is shaped.
qir::Shape MakeFullyConnectedInput4DType(const qir::FullyConnectedLayer& layer);

}  // namespace quiren::zuna
