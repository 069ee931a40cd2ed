#pragma once

#include <mlir/IR/BuiltinAttributes.h>
#include <mlir/IR/OpDefinition.h>
#include <mlir/IR/OpImplementation.h>

#include "qir/mlir/Attributes.h"
#include "qir/mlir/Types.h"

// An operation for almost every kind of layer, for example Conv2DLayerOp for a Conv2DLayer.
//
// This header takes two seconds to compile. Code that names none of the operations should include
// Types.h and Attributes.h instead.

#define GET_OP_CLASSES
#include "qir/mlir/Ops.h.inc"
