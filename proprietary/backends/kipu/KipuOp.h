#pragma once

#include "quiren/proprietary/kipu/Operation.h"

namespace quiren::kipu {

// A layer's operation from the operation libraries, with copies of its own descriptions.
struct KipuOp {
  static void Release(Operation* operation) { operation->Release(); }

  Handle<Operation> operation{nullptr, Release};
  OperationContext* context = nullptr;  // owned by the operation
  OpInfo info;
  OpTilingInfo tiling;
};

}  // namespace quiren::kipu
