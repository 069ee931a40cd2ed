#pragma once

#include <optional>

#include "proprietary/backends/zuna/legalization/BufferQuestions.h"
#include "proprietary/backends/zuna/v3/legalization/LayerFit.h"
#include "qir/Rewrite.h"

namespace quiren::zuna::V3_0 {

// Several ZUNA generations share the code that replaces layers by others. Returns functions by
// which this code finds out what ZUNA 3.0 can compute, for instance whether a layer fits on the
// chip.
BufferQuestions MakeBufferQuestions(const LayerFit& fit);

// Returns the layers by which `layer` should be replaced on ZUNA 3.0. Returns an empty expansion if
// it should stay as it is, and std::nullopt if there is no way to convert it to operations of the
// engines. New layers, tensors and constants belong to `context`. `layer` itself isn't changed.
std::optional<qir::Expansion> Legalize(qir::Context& context, qir::Layer& layer,
                                       const CompilerOptions& options,
                                       const BufferQuestions& questions);

// Returns whether there is a conversion of the layer to operations of ZUNA's engines. The
// conversion may still refuse the layer, for example because of its extents.
bool HasConversion(const qir::Layer& layer);

// Returns whether the padding of one of the sides is too large for its field in commands.
bool HasLargePadding(const NNPadding& padding);

// Returns whether the engine should compute the dilation of a convolution itself. If not, the layer
// is replaced by plain convolutions, one for each phase of the dilation, if that is possible.
bool ShouldEngineDilate(const qir::Conv2DBase& layer);

// Returns the smallest and the largest window that the pooling engine supports for a layer. If
// `global` is false, these limits apply to each extent of the window. If `global` is true, the
// window covers the whole image, and the limits apply to its number of pixels, height * width. If
// the window covers a whole volume, they apply to height * width, and separately to the depth.
std::pair<uint32_t, uint32_t> PoolWindowLimits(bool global, const qir::Layer& layer);

// Returns how many input channels the engine supports in a convolution.
uint32_t GetMaxInputChannels(qir::DataType input);

}  // namespace quiren::zuna::V3_0
