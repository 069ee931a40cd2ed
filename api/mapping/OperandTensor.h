#pragma once

#include "api/ModelBuilder.h"
#include "qir/Context.h"

namespace quiren {

// What an operand's tensor is. The type is Invalid for an operand that can't be one. Several scales
// are copied into the context.
qir::Shape ConvertOperandType(qir::Context& context, const OperandRecord& operand);

// A constant of this shape over the operand's value, which is copied only when it isn't aligned.
// Null when the operand has no value or too short a one, or when an extent isn't known.
qir::Constant* CreateConstant(qir::Context& context, const qir::Shape& shape,
                              const OperandRecord& operand);

}  // namespace quiren
