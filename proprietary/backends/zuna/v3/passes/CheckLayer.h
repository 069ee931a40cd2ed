#pragma once

#include <mlir/IR/MLIRContext.h>

#include <string_view>

#include "qir/Layer.h"

namespace quiren::zuna::V3_0 {

// Returns why ZUNA 3.0 can't run a layer, or an empty string if it can. It can if the layer has a
// conversion into flows, and if each flow has tiles that fit into the buffers on the chip.
// `context` grows with each call, since MLIR keeps all types and attributes that were ever created.
std::string_view CheckLayer(mlir::MLIRContext& context, const qir::Layer& layer);

}  // namespace quiren::zuna::V3_0
