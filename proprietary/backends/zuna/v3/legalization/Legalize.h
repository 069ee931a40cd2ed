#pragma once

#include <optional>

#include "proprietary/backends/zuna/legalization/BufferQuestions.h"
#include "proprietary/backends/zuna/v3/legalization/LayerFit.h"
#include "qir/Rewrite.h"

namespace quiren::zuna::V3_0 {

// What rewrites ask of the accelerator.
BufferQuestions MakeBufferQuestions(const LayerFit& fit);

// What the layer becomes on ZUNA 3.0: no layers when it runs as it is, nothing when it can't run.
// New layers, tensors and constants belong to `context`; the layer itself isn't touched.
std::optional<qir::Expansion> Legalize(qir::Context& context, qir::Layer& layer,
                                       const CompilerOptions& options,
                                       const BufferQuestions& questions);

// Whether the compiler has a conversion for the layer.
bool HasConversion(const qir::Layer& layer);

// Whether there is more padding on a side than a command's field holds.
bool HasLargePadding(const NNPadding& padding);

// Whether a convolution runs with its dilation. If not, plain ones for its phases have to take its
// place.
bool IsDilationSupported(const qir::Conv2DBase& layer);

// The windows that the pooling engine takes.
std::pair<uint32_t, uint32_t> PoolWindowLimits(bool global, const qir::Layer& layer);

// The most input channels of a convolution.
uint32_t GetMaxInputChannels(qir::DataType input);

}  // namespace quiren::zuna::V3_0
