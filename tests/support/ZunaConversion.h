#pragma once

#include "proprietary/backends/zuna/v3/conversion/QIRToZUNAPass.h"
#include "proprietary/backends/zuna/v3/dialect/Dialect.h"
#include "qir/mlir/Dialect.h"
#include "qir/mlir/MLIRImportVisitor.h"

namespace quiren::test {

// Returns whether the compiler can convert a layer into flows of ZUNA 3.0: chains of operations
// that its engines run.
inline bool HasZunaFlows(const qir::Layer& layer) {
  const auto context = qir::MakeContext();
  mlir::zuna::V3_0::LoadZunaDialects(*context);
  const auto module = qir::ImportLayer(*context, layer);
  return module && mlir::succeeded(zuna::V3_0::ConvertQIRToZUNA(*module, {}));
}

}  // namespace quiren::test
