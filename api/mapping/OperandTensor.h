#pragma once

#include "api/ModelBuilder.h"
#include "qir/Context.h"

namespace quiren {

// Returns the element type, dimensions and quantisation of the tensor that stands for the operand
// in a graph. The element type is Invalid if the operand is another model. If the operand has a
// scale for each channel, `context` keeps a copy of these scales.
qir::Shape ConvertOperandType(qir::Context& context, const OperandRecord& operand);

// Creates a constant with the value of the operand. The constant refers to the operand's own bytes,
// or to a copy if they aren't aligned to an element. Returns nullptr if the operand has no value,
// if that is too short for `shape`, or if `shape` has a dynamic dimension or the type Invalid.
qir::Constant* CreateConstant(qir::Context& context, const qir::Shape& shape,
                              const OperandRecord& operand);

}  // namespace quiren
