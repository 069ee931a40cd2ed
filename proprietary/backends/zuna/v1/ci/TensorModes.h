#pragma once

#include "common/TargetId.h"
#include "qir/Layers.h"

// The modes in which a tensor can lie in memory. They differ in how much room a pixel takes: that
// of 1 channel, of 4 channels, or a multiple of 16 bytes. The first two save memory for tensors
// with few channels, but not every layer can read or write them.

namespace quiren::zuna::V1_X {

// The modes are bits, so that their sum stands for a set of modes.
inline constexpr uint32_t k1C = 1, k4C = 4, k16C = 16;

// Returns the modes in which the layer can write its result.
uint32_t QueryOutputTensorModes(compiler::TargetId::Kind target, const qir::Layer& layer);
// Returns the modes in which the layer can read its input. `isSecondInput` only matters for a
// CompositeLayer with two inputs: a convolution reads the first one, and an addition, for example,
// adds the second one to the convolution's result. If `isSecondInput` is true, returns the modes
// for the second input, otherwise those for the first.
uint32_t QueryInputTensorModes(compiler::TargetId::Kind target, const qir::Layer& layer,
                               bool isSecondInput = false);

}  // namespace quiren::zuna::V1_X
