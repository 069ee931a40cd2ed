#pragma once

#include <mlir/IR/Builders.h>
#include <mlir/IR/BuiltinAttributes.h>
#include <mlir/IR/BuiltinTypes.h>
#include <mlir/IR/PatternMatch.h>

#include "mlir/qir/Attributes.h"
#include "mlir/qir/Types.h"
#include "mlir/zuna/Dialect.h"
#include "mlir/zuna/Interfaces.h"
#include "mlir/zuna/Records.h.inc"

#define GET_OP_CLASSES
#include "mlir/zuna/Ops.h.inc"
