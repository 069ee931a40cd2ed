#pragma once

#include "proprietary/backends/zuna/v3/engines/Encoders.h"

// The convolution engine, and the loader of its input and filter, have commands with similar
// fields. These functions help to compute them.

namespace mlir::zuna::V3_0 {

// Returns how many columns and rows of the result the engine computes at once with this layout of
// the filter.
quiren::NNSize GetPixelsAtOnce(ConvWeightMode mode);

// Returns the number that stands for the input's type, a quiren::zuna3::DataFormat. 16-bit
// integers have another number if the filter has symmetric 8-bit weights.
uint32_t GetInputMode(quiren::qir::DataType input, quiren::qir::DataType filter);
// Returns the number by which commands tell the layout of the filter.
uint32_t GetWeightModeCode(ConvWeightMode mode);
// Returns the number by which commands tell how tiles share the convolution buffer. `workMode` is
// the value of the annotation ActWorkMode or WgtWorkMode.
uint32_t GetBufferMode(int64_t workMode);

// Returns the dilation of a dilated convolution, and the stride of any other one. Commands have the
// same fields for both.
quiren::NNSize GetSteps(ConvOp convolution);
// Reports an error on `op` and fails if the engines don't support the convolution's stride or
// dilation. `horizontal` is the word for the width in the error's text.
LogicalResult CheckSteps(ConvOp convolution, Operation* op, StringRef horizontal);

}  // namespace mlir::zuna::V3_0
