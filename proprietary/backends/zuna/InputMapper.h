#pragma once

#include "qir/Layers.h"

namespace quiren::zuna::InputMapper {

// Returns the operands of a layer that count as data, such as feature maps. Most parameters don't
// count: axes, for example, filters of convolutions, and all operands of channel-wise layers but
// the first. The weights of a fully connected layer count if the network computes them. For a
// composite, returns only the data of its first member.
llvm::SmallVector<qir::Tensor*, 4> GetInputs(const qir::Layer& layer);

}  // namespace quiren::zuna::InputMapper
