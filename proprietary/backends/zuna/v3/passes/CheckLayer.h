#pragma once

#include <mlir/IR/MLIRContext.h>

#include <string_view>

#include "qir/Layer.h"

namespace quiren::zuna::V3_0 {

// Whether ZUNA 3.0 can run a layer: it becomes flows, and there are tiles of each that fit into the
// buffers on the chip. Empty if so, else the reason. The context keeps what was made for it.
std::string_view CheckLayer(mlir::MLIRContext& context, const qir::Layer& layer);

}  // namespace quiren::zuna::V3_0
