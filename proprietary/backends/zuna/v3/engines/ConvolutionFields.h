#pragma once

#include "proprietary/backends/zuna/v3/engines/Encoders.h"

// Values of fields that the commands of a convolution and of its loader have in common.

namespace mlir::zuna::V3_0 {

// Returns how many columns and rows of the result the engine computes at once with this layout of
// the filter.
quiren::NNSize GetPixelsAtOnce(ConvWeightMode mode);

// Returns the DataFormat of the input. 16-bit data with an Int8 filter has a format of its own.
uint32_t GetInputMode(quiren::qir::DataType input, quiren::qir::DataType filter);
// Returns the number that stands for the filter's layout in commands.
uint32_t GetWeightModeCode(ConvWeightMode mode);
// Returns the number that stands for the note ActWorkMode or WgtWorkMode in commands.
uint32_t GetBufferMode(int64_t workMode);

// Returns the dilation of a dilated convolution, and the stride of any other. Commands have the
// same fields for both.
quiren::NNSize GetSteps(ConvOp convolution);
// Fails if the engines don't support this stride or dilation, with an error on `op`. `horizontal`
// is the word for the width in the error's text, in which engines differ.
LogicalResult CheckSteps(ConvOp convolution, Operation* op, StringRef horizontal);

}  // namespace mlir::zuna::V3_0
