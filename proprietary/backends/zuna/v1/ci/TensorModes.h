#pragma once

#include "common/TargetId.h"
#include "qir/Layers.h"

// How many channels lie side by side in memory: a pixel takes room for a multiple of 16 bytes, or
// for 4 channels, or for 1. The narrow modes are for tensors with few channels, and not every layer
// can read or write them.

namespace quiren::zuna::V1_X {

inline constexpr uint32_t k1C = 1, k4C = 4, k16C = 16;

// A sum of the modes in which the layer can write its result, or read its data.
uint32_t QueryOutputTensorModes(compiler::TargetId::Kind target, const qir::Layer& layer);
// The second input is that of an element-wise layer behind a convolution.
uint32_t QueryInputTensorModes(compiler::TargetId::Kind target, const qir::Layer& layer,
                               bool isSecondInput = false);

}  // namespace quiren::zuna::V1_X
