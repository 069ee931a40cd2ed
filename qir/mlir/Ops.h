#pragma once

#include <mlir/IR/BuiltinAttributes.h>
#include <mlir/IR/OpDefinition.h>
#include <mlir/IR/OpImplementation.h>

#include "qir/mlir/Attributes.h"
#include "qir/mlir/Types.h"

// An operation for each kind of layer: Conv2DLayerOp for a Conv2DLayer. They take two seconds to
// compile; code that names none of them does with Types.h and Attributes.h.

#define GET_OP_CLASSES
#include "qir/mlir/Ops.h.inc"
