#pragma once

#include <optional>

#include "proprietary/backends/zuna/legalization/BufferQuestions.h"
#include "proprietary/backends/zuna/v3/legalization/LayerFit.h"
#include "qir/Rewrite.h"

namespace quiren::zuna::V3_0 {

// Returns the answers of ZUNA 3.0 to what rewrites ask.
BufferQuestions MakeBufferQuestions(const LayerFit& fit);

// Returns the layers that must take the place of `layer` so that ZUNA 3.0 can run it. There are
// none if it can run as it is. Returns std::nullopt if it can't run at all. New layers, tensors and
// constants belong to `context`. `layer` itself isn't changed.
std::optional<qir::Expansion> Legalize(qir::Context& context, qir::Layer& layer,
                                       const CompilerOptions& options,
                                       const BufferQuestions& questions);

// Returns whether the compiler can convert the layer into operations of engines.
bool HasConversion(const qir::Layer& layer);

// Returns whether the padding of a side is too large for its field in commands.
bool HasLargePadding(const NNPadding& padding);

// Returns whether the engine computes the dilation of a convolution itself. If not, the layer is
// replaced by a plain convolution for each phase of the dilation.
bool IsDilationSupported(const qir::Conv2DBase& layer);

// Returns the smallest and the largest window that the pooling engine supports: the number of its
// elements if it covers the whole image (`global`), else its height and width.
std::pair<uint32_t, uint32_t> PoolWindowLimits(bool global, const qir::Layer& layer);

// Returns how many input channels a convolution can have.
uint32_t GetMaxInputChannels(qir::DataType input);

}  // namespace quiren::zuna::V3_0
