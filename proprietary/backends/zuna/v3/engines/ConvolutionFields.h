#pragma once

#include "proprietary/backends/zuna/v3/engines/Encoders.h"

// What a convolution and the loader in front of it are told alike.

namespace mlir::zuna::V3_0 {

// How many pixels the engine computes at once with a filter of this layout.
quiren::NNSize GetPixelsAtOnce(ConvWeightMode mode);

// DataFormat of the input, with its own number for 16 bits with an Int8 filter.
uint32_t GetInputMode(quiren::qir::DataType input, quiren::qir::DataType filter);
// The layout's number in commands.
uint32_t GetWeightModeCode(ConvWeightMode mode);
// The number of "ActWorkMode" or "WgtWorkMode" in commands.
uint32_t GetBufferMode(int64_t workMode);

// The dilation, or else the stride.
quiren::NNSize GetSteps(ConvOp convolution);
// Engines take steps of 1, 2, 4 and 8, as a stride also 3. Reports others on `op`, in the words of
// its engine: `horizontal` is what it calls a width.
LogicalResult CheckSteps(ConvOp convolution, Operation* op, StringRef horizontal);

}  // namespace mlir::zuna::V3_0
