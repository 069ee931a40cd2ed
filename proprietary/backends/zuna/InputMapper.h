#pragma once

#include "qir/Layers.h"

namespace quiren::zuna::InputMapper {

// The operands of a layer that are data, as opposed to filters, axes and other parameters. Of a
// composite those of its first member.
llvm::SmallVector<qir::Tensor*, 4> GetInputs(const qir::Layer& layer);

}  // namespace quiren::zuna::InputMapper
