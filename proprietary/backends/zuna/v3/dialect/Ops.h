#pragma once

#include <mlir/IR/Builders.h>
#include <mlir/IR/BuiltinAttributes.h>
#include <mlir/IR/BuiltinTypes.h>
#include <mlir/IR/PatternMatch.h>

#include "proprietary/backends/zuna/v3/dialect/Dialect.h"
#include "proprietary/backends/zuna/v3/dialect/Interfaces.h"
#include "qir/mlir/Attributes.h"
#include "qir/mlir/Types.h"

#define GET_OP_CLASSES
#include "proprietary/backends/zuna/v3/dialect/Ops.h.inc"
