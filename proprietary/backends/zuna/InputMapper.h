#pragma once

#include "qir/Layers.h"

namespace quiren::zuna::InputMapper {

// Returns the operands of a layer that count as data, as opposed to parameters such as axes. For a
// composite, returns only those of its first member. Filters of convolutions and second operands of
// channel-wise layers never count, even if the network computes them. A few parameters do, such as
// weights of a fully connected layer that the network computes.
llvm::SmallVector<qir::Tensor*, 4> GetInputs(const qir::Layer& layer);

}  // namespace quiren::zuna::InputMapper
