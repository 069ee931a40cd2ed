#pragma once

#include <mlir/IR/BuiltinAttributes.h>
#include <mlir/IR/OpDefinition.h>
#include <mlir/IR/OpImplementation.h>

#include "mlir/qir/Attributes.h"
#include "mlir/qir/Types.h"

// An operation for each kind of layer: Conv2DLayerOp for a Conv2DLayer. They take two seconds to
// compile; code that names none of them does with Types.h and Attributes.h.

#define GET_OP_CLASSES
#include "mlir/qir/Ops.h.inc"
