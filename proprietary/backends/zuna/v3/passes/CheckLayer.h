#pragma once

#include <mlir/IR/MLIRContext.h>

#include <string_view>

#include "qir/Layer.h"

namespace quiren::zuna::V3_0 {

// Returns an empty string if ZUNA 3.0 can run the layer, or the reason why it can't. The layer must
// have a conversion to operations for the engines, and there must be tiles in which these fit on
// the chip. `context` grows with each call, since MLIR keeps all types and attributes that were
// ever created.
std::string_view CheckLayer(mlir::MLIRContext& context, const qir::Layer& layer);

}  // namespace quiren::zuna::V3_0
