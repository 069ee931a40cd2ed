#pragma once

#include "quiren/proprietary/kipu/Operation.h"

namespace quiren::kipu {

// A layer's operation, with copies of what it says of itself.
struct KipuOp {
  static void Release(Operation* operation) { operation->Release(); }

  Handle<Operation> operation{nullptr, Release};
  OperationContext* context = nullptr;  // the operation keeps it
  OpInfo info;
  OpTilingInfo tiling;
};

}  // namespace quiren::kipu
