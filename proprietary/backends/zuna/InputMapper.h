#pragma once

#include "qir/Layers.h"

namespace quiren::zuna::InputMapper {

// Returns the operands of a layer that hold data, as opposed to filters, axes and other parameters.
// For a composite, returns those of its first member. A few parameters count as data, too, such as
// weights of a fully connected layer that the network computes.
llvm::SmallVector<qir::Tensor*, 4> GetInputs(const qir::Layer& layer);

}  // namespace quiren::zuna::InputMapper
