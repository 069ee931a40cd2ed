#pragma once

#include "quiren/proprietary/kipu/Operation.h"

namespace quiren::kipu {

// The object from the operation libraries that computes a layer, and copies of what it says about
// itself.
struct KipuOp {
  static void Release(Operation* operation) { operation->Release(); }

  Handle<Operation> operation{nullptr, Release};
  OperationContext* context = nullptr;  // owned by the operation
  OpInfo info;
  OpTilingInfo tiling;
};

}  // namespace quiren::kipu
