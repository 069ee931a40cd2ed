// The stages in which ZUNA 1.5 to 2.1 executes a command, one function for each. A stage reads its
// own fields of the command, and most tables to which they point. If a stage finds an impossible
// value, it throws an exception, normally a CommandError.
//
//   input -> Convolve -> Pool -> ApplyElementWise <-> Activate -> Pool -> Rearrange -> output
//
// A command can leave out any stage. It pools at most once, at one of the two places, and its
// fields say whether ApplyElementWise or Activate comes first.
#pragma once

#include "host/zuna/Command.h"
#include "host/zuna/Functions.h"
#include "host/zuna/WindowSums.h"

namespace quiren::host::zuna {

// Applies the convolution, with its filter, its bias and its scaling.
Tensor Convolve(const Command& command, const Tensor& input);

// Returns which windows of its input the convolution multiplies with the filter: their padding,
// stride, dilation and size.
Windows GetConvolutionWindows(const Command& command);

// Pools or resizes `input`. The result has `rows` rows and `columns` columns, or one row and one
// column if the command pools the whole image.
Tensor Pool(const Command& command, const Tensor& input, uint32_t rows, uint32_t columns);

// Return where the rows or columns of a resized image lie in the source, which has `extent` rows or
// columns. The result has `results` of them.
std::vector<SourcePosition> GetSourceRows(const Command& command, uint32_t extent,
                                          uint32_t results);
std::vector<SourcePosition> GetSourceColumns(const Command& command, uint32_t extent,
                                             uint32_t results);

// Returns how many rows of the source lie between two rows of a resized image: 0.5 if the image
// becomes twice as high. The number has kPositionFractionBits bits behind the binary point.
int64_t GetScaleOfRows(const Command& command);

// Applies the element-wise operation. `second` is its second operand or its table of factors, which
// is as large as `input` or has one value for each channel. It is nullptr if the operation has
// neither.
Tensor ApplyElementWise(const Command& command, const Tensor& input, const Tensor* second,
                        Type resultType);

// Applies the activation function.
Tensor Activate(const Command& command, const Tensor& input, Type result);

// Moves columns or channels of `input` to another axis, such as columns into batches. The result
// has the extents `output`. `input` must have the extents that GetExtentsToRearrange returns, and
// as many elements as the result.
Tensor Rearrange(const Command& command, const Tensor& input, const Extents& output);

// Returns the extents that the input of Rearrange must have, so that the result has the extents
// `output`. The required extents can depend on how many batches and channels the input has, so the
// caller passes these two numbers.
Extents GetExtentsToRearrange(const Command& command, uint32_t batches, uint32_t channels,
                              const Extents& output);

}  // namespace quiren::host::zuna
