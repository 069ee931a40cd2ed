#pragma once

#include "quiren/proprietary/kipu/Operation.h"

namespace quiren::kipu {

// The operation that computes a layer: an object that an operation library has created. `info` and
// `tiling` are copies of the descriptions that its functions GetOpInfo() and GetTileInfo() return,
// if any.
struct KipuOp {
  static void Release(Operation* operation) { operation->Release(); }

  Handle<Operation> operation{nullptr, Release};
  OperationContext* context = nullptr;  // owned by the operation
  OpInfo info;
  OpTilingInfo tiling;
};

}  // namespace quiren::kipu
